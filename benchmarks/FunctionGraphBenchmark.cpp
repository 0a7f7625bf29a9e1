// The equations of a chain of hinged rods, written in the function graph and as plain C++.

#include <benchmark/benchmark.h>

#include <vector>

#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/VEQDynFunctions.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

namespace {

constexpr int nbRods = 20;
constexpr double mass = 1.5, gravity = 9.81;
const VEQTYV3Vector halfRod(0, 0, -0.5);  // from the joint to the centre, in the rod's frame
const VEQTYV3x3Matrix inertia = VEQTYV3x3Matrix::Diagonal(0.13, 0.13, 0.01);

using Function = VEQDynFunctionPtr<VEQDynRealFunction>;
using VectorFunction = VEQDynFunctionPtr<VEQDynVector3Function>;
using MatrixFunction = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;

// The pairs of overloads from here on give numbers and functions the same names, so that Energy
// can be written once for both.
VEQTYV3Vector CrossOf(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return Cross(a, b);
}
VectorFunction CrossOf(const VectorFunction& a, const VectorFunction& b) {
    return a ^ b;
}
double DotOf(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return Dot(a, b);
}
Function DotOf(const VectorFunction& a, const VectorFunction& b) {
    return a * b;
}
VEQTYV3x3Matrix TransposeOf(const VEQTYV3x3Matrix& m) {
    return m.Transpose();
}
MatrixFunction TransposeOf(const MatrixFunction& m) {
    return Transpose(m);
}

/// Rods alternate between hinges about x and about y. `Real` and the others are numbers or functions.
template <class Real, class Vector, class Matrix3x3, class MakeConstant, class TurnAbout>
Real Energy(const std::vector<Real>& angles, const std::vector<Real>& speeds, MakeConstant constant,
            TurnAbout turnAbout) {
    Matrix3x3 rotation = constant(VEQTYV3x3Matrix());
    Vector joint = constant(VEQTYV3Vector()), jointVelocity = joint, spin = joint;
    Real energy = constant(0.0);
    for (int i = 0; i < nbRods; ++i) {
        const auto k = static_cast<std::size_t>(i);
        // Even rods turn about x, odd ones about y, in the frame of the rod before.
        const Vector axis = constant(i % 2 ? VEQTYV3Vector(0, 1, 0) : VEQTYV3Vector(1, 0, 0));
        // `rotation` is still that of the former rod. The rod's own turn would not change the
        // result, as it leaves its axis where it is.
        spin = spin + speeds[k] * (rotation * axis);
        rotation = rotation * turnAbout(i % 2, angles[k]);
        const Vector arm = rotation * constant(halfRod);
        const Vector armVelocity = CrossOf(spin, arm);
        const Vector velocity = jointVelocity + armVelocity;
        // The spin is taken into the rod's frame, since the inertia is constant and diagonal only
        // there.
        const Vector ownSpin = TransposeOf(rotation) * spin;
        // Energy of the moving centre, energy of the spin, and weight times height of the centre.
        energy = energy + 0.5 * mass * DotOf(velocity, velocity) + 0.5 * DotOf(ownSpin, constant(inertia) * ownSpin) +
                 mass * gravity * DotOf(joint + arm, constant(VEQTYV3Vector(0, 0, 1)));
        // The centre is halfway along the rod, so the next joint is two arms from this one. Its
        // velocity likewise gets the share of the arm twice, once in `velocity` and once more
        // below.
        joint = joint + 2.0 * arm;
        jointVelocity = velocity + armVelocity;
    }
    return energy;
}

double PlainEnergy(const std::vector<double>& angles, const std::vector<double>& speeds) {
    // Numbers need no wrapping, so `constant` hands its value back. The matrices must have the
    // same entries as those in Chain, or the check in Evaluate fails.
    return Energy<double, VEQTYV3Vector, VEQTYV3x3Matrix>(
        angles, speeds, [](const auto& value) { return value; },
        [](bool aboutY, double q) {
            const double c = std::cos(q), s = std::sin(q);
            return aboutY ? VEQTYV3x3Matrix(c, 0, s, 0, 1, 0, -s, 0, c) : VEQTYV3x3Matrix(1, 0, 0, 0, c, -s, 0, s, c);
        });
}

struct Chain {
    Chain() {
        std::vector<Function> angles, speeds;
        // The first 20 variables are the angles, the next 20 the speeds. Variable i starts at 0.1
        // * i, so the speed of rod 3 is variable 23 and starts at 2.3.
        for (int i = 0; i < 2 * nbRods; ++i) {
            variables.push_back(CreateVariable(factory, 0.1 * i, TYVDynDim_Angle));
            (i < nbRods ? angles : speeds).push_back(variables.back());
        }
        // Runs the same template as PlainEnergy, but here each operation makes functions, and the
        // result is the graph of the whole energy.
        energy = Energy<Function, VectorFunction, MatrixFunction>(
            angles, speeds, [this](const auto& value) { return Constant(factory, value); },
            [this](bool aboutY, const Function& q) {
                const Function c = cos(q), s = sin(q), zero = Constant(factory, 0), one = Constant(factory, 1);
                return aboutY ? Matrix({{c, zero, s}, {zero, one, zero}, {-s, zero, c}})
                              : Matrix({{one, zero, zero}, {zero, c, -s}, {zero, s, c}});
            });
    }
    // Runs before the members are destroyed, so the factory, the variables and the energy still
    // exist here.
    ~Chain() { factory.ClearCache(); }

    // One derivative for each of the 40 variables, in their order.
    VEQDynFunctionFactory::Functions Derivatives() const {
        VEQDynFunctionFactory::Functions derivatives;
        for (const auto& x : variables)
            derivatives.Append(energy->Differentiate(x));
        return derivatives;
    }
    /// Moves every variable a little.
    void Disturb(int step) {
        // The offset goes from 0.001 to 1 and starts over after 1,000 steps, so the values stay
        // bounded, yet every variable changes from one step to the next: step 999 adds 1.0 and
        // step 1,000 adds 0.001.
        for (std::size_t i = 0; i < variables.size(); ++i)
            variables[i]->SetResult(0.1 * static_cast<double>(i) + 1e-3 * (step % 1000 + 1));
    }

    VEQMemAllocator& allocator = *VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);
    // The order of the members matters, as they are destroyed from the last to the first: the
    // energy and the variables go first, then this owner releases the factory that made them, and
    // at last the allocator that the factory lives in.
    struct Owner {
        VEQMemAllocator* allocator;
        VEQDynFunctionFactory* factory;
        ~Owner() {
            factory->Release();
            allocator->Release();
        }
    } owner{&allocator, new (allocator) VEQDynFunctionFactory(allocator)};
    VEQDynFunctionFactory& factory = *owner.factory;
    std::vector<VEQDynFunctionPtr<VEQDynRealVariableFunction>> variables;
    Function energy;
};

// The time includes destroying the chain at the end of each pass.
void Build(benchmark::State& state) {
    for (auto _ : state)
        Chain chain;
}
BENCHMARK(Build)->Unit(benchmark::kMicrosecond);

void EvaluatePlainCode(benchmark::State& state) {
    std::vector<double> angles(nbRods), speeds(nbRods);
    int step = 0;
    for (auto _ : state) {
        ++step;
        for (std::size_t i = 0; i < nbRods; ++i) {
            angles[i] = 0.1 * static_cast<double>(i) + 1e-3 * (step % 1000 + 1);
            // Variable i + 20 in Chain is 0.1 * 20 larger than variable i, so this code works on
            // the same numbers as Disturb sets.
            speeds[i] = angles[i] + 0.1 * nbRods;
        }
        benchmark::DoNotOptimize(PlainEnergy(angles, speeds));
    }
}
BENCHMARK(EvaluatePlainCode)->Unit(benchmark::kMicrosecond);

void Evaluate(benchmark::State& state) {
    Chain chain;
    int step = 0;
    for (auto _ : state) {
        chain.Disturb(++step);
        benchmark::DoNotOptimize(chain.energy->GetCurrentResult());
    }
    std::vector<double> angles, speeds;
    for (std::size_t i = 0; i < 2 * nbRods; ++i)
        (i < nbRods ? angles : speeds).push_back(chain.variables[i]->GetResult());
    // Compares the graph with the plain code at the variables of the last pass; a difference marks
    // the run as failed instead of reporting its time.
    if (std::abs(chain.energy->GetResult() - PlainEnergy(angles, speeds)) > 1e-6) state.SkipWithError("wrong energy");
    state.counters["functions"] = chain.factory.GetNbFunctions();
}
BENCHMARK(Evaluate)->Unit(benchmark::kMicrosecond);

void EvaluateInAList(benchmark::State& state) {
    Chain chain;
    VEQDynFunctionFactory::Functions roots;
    roots.Append(chain.energy);
    // Built once from the roots, outside the timing. In the loop, Update has to come between
    // changing the variables and reading the result.
    VEQDynEvaluationList list(roots);
    int step = 0;
    for (auto _ : state) {
        chain.Disturb(++step);
        list.Update();
        benchmark::DoNotOptimize(chain.energy->GetResult());
    }
}
BENCHMARK(EvaluateInAList)->Unit(benchmark::kMicrosecond);

void EvaluateAfterOneChange(benchmark::State& state) {
    Chain chain;
    VEQDynFunctionFactory::Functions roots;
    roots.Append(chain.energy);
    VEQDynEvaluationList list(roots);
    int step = 0;
    for (auto _ : state) {
        // The last variable is the speed of the last rod, which enters only the terms of that rod,
        // so little of the graph depends on it. Counting up gives it a new value in each pass.
        chain.variables.back()->SetResult(++step);
        list.Update();
        benchmark::DoNotOptimize(chain.energy->GetResult());
    }
}
BENCHMARK(EvaluateAfterOneChange)->Unit(benchmark::kMicrosecond);

void BuildAllFirstDerivatives(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        {
            // The block ends while the timing is paused, which leaves out the destruction of the
            // chain. That of the returned list is timed, as it dies with the statement.
            Chain chain;
            state.ResumeTiming();
            benchmark::DoNotOptimize(chain.Derivatives());
            state.PauseTiming();
        }
        state.ResumeTiming();
    }
}
BENCHMARK(BuildAllFirstDerivatives)->Unit(benchmark::kMillisecond);

void EvaluateAllFirstDerivatives(benchmark::State& state) {
    Chain chain;
    const VEQDynFunctionFactory::Functions derivatives = chain.Derivatives();
    // The roots are all 40 derivatives, so one Update brings the whole gradient up to date.
    VEQDynEvaluationList list(derivatives);
    int step = 0;
    for (auto _ : state) {
        chain.Disturb(++step);
        list.Update();
    }
    state.counters["functions"] = chain.factory.GetNbFunctions();
}
BENCHMARK(EvaluateAllFirstDerivatives)->Unit(benchmark::kMicrosecond);

}  // namespace

/*
 * Turns the host's formulas into functions of the equations and feeds their variables. Writing a
 * formula sorts its inputs into three lists: time, what follows the motion of the bodies, and the
 * rest; an input with a formula of its own is written out in its place. Each list is then filled
 * by its own method: `Refresh` for the rest, `SetElapsedTime` for time, and `FollowMotion`, which
 * moves the model to the state of the equations, measures there and moves it back.
 */
#include "Equations/InnerFormulas.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "Frame/VEQDynExpressionManager.h"
#include "FunctionGraph/HostFormulas.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynParamController.h"

namespace {

/// Whether it changes with the motion of the bodies, and is known as soon as that is.
bool IsOfMotion(const VEQDynInputForExpression& input) {
    // The comparison tells an output, which is measured, from a parameter with the same id, which
    // is set. What is known only after the forces counts for springs alone, as they can work out
    // their loads from the motion.
    const VEQDynImplClass* owner = input.GetOwner();
    const TYVDynOutputParamEnum id = input.GetOutputParam();
    return owner && owner->FindInputForExpression(id) == &input && id != O_Time &&
           (owner->IsSpring() || !VEQDynExpressionManager::IsKnownAfterForces(id));
}

/// Lets a spring tell its loads where the bodies are now, and puts them back.
class PresentLoads {
public:
    // `kept_` is filled before the constructor's body runs, so it holds the loads as they were
    // before `ComputeWholeForces`.
    explicit PresentLoads(VEQDynSpringBase& spring) : kept_{Keep(spring.GetForceA()), Keep(spring.GetForceB())} {
        isKnown_ = spring.ComputeWholeForces();
    }
    ~PresentLoads() {
        for (const auto& [end, force, torque] : kept_) {
            end->SetForce(force);
            end->SetTorque(torque);
        }
    }
    PresentLoads(const PresentLoads&) = delete;
    PresentLoads& operator=(const PresentLoads&) = delete;

    bool AreKnown() const { return isKnown_; }

private:
    struct Kept {
        VEQDynForce* end;
        VEQTYV3Vector force, torque;
    };
    static Kept Keep(VEQDynForce& end) { return {&end, end.GetForce(), end.GetTorque()}; }

    Kept kept_[2];
    bool isKnown_;
};

/// That drives a parameter inside the equations; null for anything else.
VEQDynExpression* FindFormula(const VEQDynInputForExpression& input) {
    const VEQDynImplClass* owner = input.GetOwner();
    const TYVDynOutputParamEnum id = input.GetOutputParam();
    return owner && owner->FindParameterForExpression(id) == &input ? InnerFormulas::Find(*owner, id) : nullptr;
}

void Measure(VEQDynInputForExpression& input) {
    VEQDynImplClass* owner = input.GetOwner();
    if (!owner) return;
    if (!VEQDynExpressionManager::IsKnownAfterForces(input.GetOutputParam()))
        return owner->UpdateOutputParamValue(nullptr, &input);
    // The cast holds because the inputs measured here have passed `IsOfMotion`, which lets those
    // known after the forces through only when a spring owns them. If the spring cannot tell its
    // loads, the input keeps its value.
    const PresentLoads loads(static_cast<VEQDynSpringBase&>(*owner));
    if (loads.AreKnown()) owner->UpdateOutputParamValue(nullptr, &input);
}

/// That an object holds on to, or is.
void AddBodies(VEQDynImplClass& object, std::vector<VEQDynPhysical*>& bodies) {
    if (object.IsJoint()) {
        static_cast<VEQDynJoint&>(object).ForEachBody([&](VEQDynPhysical& body) { bodies.push_back(&body); });
    } else if (object.IsSpring()) {
        auto& spring = static_cast<VEQDynSpringBase&>(object);
        bodies.insert(bodies.end(), {&spring.GetBodyA(), &spring.GetBodyB()});
    } else if (auto* force = dynamic_cast<VEQDynForce*>(&object)) {
        if (force->GetPhysical()) bodies.push_back(force->GetPhysical());
    } else if (auto* place = dynamic_cast<VEQDynParentPositionableNode*>(&object)) {
        // A frame stands for the body at the top of its chain of parents; an object without a
        // parent is that top itself.
        while (place->GetParent())
            place = place->GetParent();
        if (auto* body = dynamic_cast<VEQDynPhysical*>(place)) bodies.push_back(body);
    }
}

}  // namespace

VEQDynExpression* InnerFormulas::Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id) {
    const VEQDynParameterForExpression* parameter = owner.FindParameterForExpression(id);
    const auto* controller = parameter ? static_cast<VEQDynParamController*>(parameter->GetController()) : nullptr;
    if (!controller || !controller->GetSolver()) return nullptr;
    // Relies on the ids of forces and torques standing side by side in the host's enumeration.
    const bool isOfForce = id >= P_Fx && id <= P_Tz;
    return isOfForce || controller->IsInternal() ? controller->GetExpression() : nullptr;
}

std::vector<VEQDynPhysical*> InnerFormulas::FindTiedBodies(const VEQDynParameterForExpression& driven) {
    std::vector<VEQDynPhysical*> bodies;
    if (!FindFormula(driven)) return bodies;
    AddBodies(*driven.GetOwner(), bodies);
    if (bodies.empty()) return bodies;
    bool isConstant = true;
    std::vector<const VEQDynInputForExpression*> read = {&driven};
    // By index, as `push_back` may move the elements. Each input is listed once, which also ends
    // the search when formulas read each other in a circle.
    for (std::size_t i = 0; i < read.size(); ++i) {  // which may get more
        const VEQDynInputForExpression& input = *read[i];
        if (const VEQDynExpression* formula = FindFormula(input)) {
            for (const auto& next : formula->GetInputs()) {
                if (std::ranges::find(read, next.Get()) == read.end()) read.push_back(next.Get());
            }
        } else if (IsOfMotion(input)) {
            const std::size_t nbBodies = bodies.size();
            AddBodies(*input.GetOwner(), bodies);
            // A force on body 1 that reads the place of body 2 ties both. If it reads only what
            // the host sets, it stays constant and ties none. A body may be listed more than once,
            // and even then it counts as motion.
            isConstant &= bodies.size() == nbBodies;
        } else {
            isConstant &= input.GetOutputParam() != O_Time;
        }
    }
    return isConstant ? std::vector<VEQDynPhysical*>() : bodies;
}

RealPtr InnerFormulas::Write(const VEQDynImplClass& owner, TYVDynOutputParamEnum id, int distancePower, int massPower) {
    // `Find` must have given a formula for this parameter, as the pointer is not tested. With
    // powers 2 and 1, a length scale of 100 and a mass scale of 1, the host's 3 becomes 30000.
    VEQDynInputForExpression& driven = *owner.FindParameterForExpression(id);
    const TYVDynFactory& host = driven.GetExpressionManager()->GetFactory();
    return std::pow(host.GetScaleDistance(), distancePower) * std::pow(host.GetScaleMass(), massPower) *
           WriteFormula(driven);
}

/// In the host's units.
RealPtr InnerFormulas::WriteFormula(VEQDynInputForExpression& driven) {
    const VEQDynRef<VEQDynExpression> formula(FindFormula(driven));
    // An index and no reference: reading the inputs may write further formulas, and `formulas_`
    // may move as it grows.
    const std::size_t number = formulas_.size();
    formulas_.push_back({VEQDynRef<VEQDynInputForExpression>(&driven), formula});
    std::vector<RealPtr> values;
    for (const auto& input : formula->GetInputs())
        values.push_back(Read(*input));
    const std::vector<VEQKJVariable*>& variables = formula->GetKJExpression()->GetPresentVariables();
    // Variable i stands for input i, so both lists of the expression must have the same order.
    for (std::size_t i = 0; i < variables.size(); ++i)
        factory_.MapVariable(*variables[i], values[i]);
    formulas_[number].isBeingWritten = false;
    const RealPtr value = CreateKJxEvaluator(factory_, formula->GetKJExpression());
    // False for NaN too, as comparisons with it fail. The variable that then steps in is in
    // `others_`, so it changes only with `Refresh`.
    const auto isFinite = abs(value) <= std::numeric_limits<double>::max();
    return IfThenElse(isFinite, value, ReadFrom(driven, others_));
}

bool InnerFormulas::IsUpToDate() const {
    return std::ranges::all_of(formulas_,
                               [](const Formula& known) { return known.formula == FindFormula(*known.driven); });
}

RealPtr InnerFormulas::Read(VEQDynInputForExpression& input) {
    const bool isBeingWritten = std::ranges::any_of(
        formulas_, [&](const Formula& known) { return known.isBeingWritten && known.driven == &input; });
    // Ends the recursion when formulas form a circle: if A reads B and B reads A, then B gets a
    // plain variable for A instead of A's formula again.
    if (FindFormula(input) && !isBeingWritten) return WriteFormula(input);
    return ReadFrom(input, input.GetOutputParam() == O_Time ? times_ : IsOfMotion(input) ? ofMotion_ : others_);
}

RealPtr InnerFormulas::ReadFrom(VEQDynInputForExpression& input, Inputs& inputs) {
    const auto known = std::ranges::find_if(inputs, [&](const auto& entry) { return entry.second == &input; });
    if (known != inputs.end()) return known->first;
    inputs.emplace_back(CreateVariable(factory_, input.GetValue(), TYVDynDim_Unknown), &input);
    return inputs.back().first;
}

void InnerFormulas::Refresh(double timePassed) {
    timePassed_ = timePassed;
    for (const auto& [variable, input] : others_)
        variable->SetResult(input->GetValue());
    SetElapsedTime(0.0);
}

void InnerFormulas::SetElapsedTime(double time) const {
    for (const auto& [variable, input] : times_)
        variable->SetResult(input->GetValue() + timePassed_ + time);
}

void InnerFormulas::FollowMotion() {
    if (ofMotion_.empty()) return;
    const std::vector<TreeParts::Link>& parts = equations_.GetParts().links;
    kept_.clear();
    for (std::size_t i = 0; i < parts.size(); ++i) {
        VEQDynPhysical& body = *parts[i].body;
        if (parts[i].isPart || body.IsFixed()) continue;
        kept_.emplace_back(&body, body.GetMotion());
        const auto [placement, velocity] = equations_.GetBodyMotion(i);
        body.TakeOverMotion(placement, velocity, 0.0);
    }
    // Bodies and joints must all be at the new state before the first input is measured, since one
    // input may depend on several of them.
    KeepJoints();
    for (const auto& [variable, input] : ofMotion_) {
        Measure(*input);
        variable->SetResult(input->GetValue());
    }
    for (const auto& [body, motion] : kept_)
        body->SetMotion(motion);
    for (const KeptDof& dof : keptDofs_)
        dof.joint->SetDofValues(dof.number, dof.values);
}

/// Joints count their turns on from where they have been last: for now that is where the coordinates say.
void InnerFormulas::KeepJoints() {
    keptDofs_.clear();
    const auto keep = [&](VEQDynJoint* joint) {
        for (int i = 0; joint && i < joint->GetNbDof(); ++i) {
            VEQDynDofValues values;
            joint->GetDofValues(i, values);
            // Kept before `values` is changed below, and also for a dof that has no coordinate in
            // the equations.
            keptDofs_.push_back({joint, i, values});
            const int index = equations_.FindDof(*joint, i, true);
            if (index < 0) continue;
            // A turn of 13 rad stays 13 for the joint, where the placement alone would only tell
            // 13 − 4π ≈ 0.43.
            values.value = equations_.positions[index]->GetCurrentResult();
            joint->SetDofValues(i, values);
        }
    };
    for (const TreeParts::Link& part : equations_.GetParts().links)
        keep(part.joint);
    for (const auto& loop : equations_.GetParts().loops)
        keep(loop.joint);
}

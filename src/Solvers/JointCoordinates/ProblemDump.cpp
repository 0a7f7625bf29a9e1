/*
 * Prints the equations of one mechanism as text for diagnosis. `ProblemLines` collects a line for
 * each degree of freedom, relation, controller and loop condition, with its factors, solution and
 * bounds. The order of the lines matters: those of the degrees of freedom come first, so that the
 * place of such a line is also its index in the `factors` of all others. `PrintNumbers` then makes
 * three matrices of them: the full one, one without controllers and redundant ties, and one of the
 * controllers among each other.
 */
#include <TYVDynamics/TYVDynEnumerationTexts.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "Joint/Controllers/VEQDynDofController.h"
#include "Numerics/NumberLists.h"
#include "Numerics/VEQDynMathMatrixHelper.h"
#include "Solvers/JointCoordinates/TreeDumps.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

/// Of the matrix: first come the degrees of freedom, then relations, controllers and loops.
struct Line {
    // A redundant tie keeps its line in the full matrix but is left out of the reduced one, where
    // it would add a dependent row.
    enum Kind { eDof, eTie, eRedundantTie, eController };

    Kind kind;
    std::string meaning;
    // For a degree of freedom this is its row of the mass matrix, for the other kinds the
    // derivatives of the condition.
    std::vector<double> factors;  // of the accelerations
    double solution;
    // Bounds are filled in for controllers; the other kinds print zeros.
    double lower = 0.0, upper = 0.0;
    std::vector<double> response = {};  // of the mechanism; its square is what the line makes of itself
};

std::string Describe(const VEQDynJoint& joint) {
    return GetName(joint) + "(" + TYVDynGetStringTYVDynJointTypeEnum(joint.GetJointType()) + ")";
}
std::string DescribeWithOrigin(VEQDynJoint& joint) {
    return Describe(joint) + ";" + Describe(joint.GetOriginalJoint(false));
}

// The constructor does all the work. `AddDofs` has to run first, since it sets `nbDof_`, by which
// the other lines size their factors.
class ProblemLines {
public:
    explicit ProblemLines(VEQDynRRTree& tree)
        : tree_(tree), equations_(tree.GetEquations()), parts_(equations_.GetParts()) {
        AddDofs();
        // The rows of relations stand at the end of the equations, behind those of the loops. With
        // 14 rows and 2 relations they are 12 and 13, while `AddLoops` counts from 0.
        auto row = static_cast<int>(equations_.GetRows().size() - parts_.relations.size());
        for (const DofRelation& relation : parts_.relations)
            AddTie(row++, DescribeWithOrigin(*relation.coupling) + ";-1");
        AddControllers();
        AddLoops();
    }

    // Moves the lines out, so it can be called once.
    std::vector<Line> Take() { return std::move(lines_); }

private:
    void AddDofs() {
        std::vector<double> accelerations;
        // Solved once for all lines; the result is read below by the number of the degree of
        // freedom.
        tree_.GetStep().SolveAgain(accelerations);
        for (std::size_t i = 0; i < parts_.links.size(); ++i) {
            const TreeParts::Link& link = parts_.links[i];
            const std::string text = link.joint ? DescribeWithOrigin(*link.joint) : GetName(*link.body);
            for (int k = 0; k < equations_.GetLinks()[i].nbVelocities; ++k) {
                // An acceleration of one along a single degree of freedom, turned into momenta in
                // place, gives a column of the mass matrix. As that matrix is symmetric, it serves
                // as the row.
                std::vector<double> momenta(accelerations.size(), 0.0);
                momenta[lines_.size()] = 1.0;
                tree_.GetDynamics().GetTree().FindMomenta(momenta.data());
                // Nothing but degrees of freedom has been added so far, so the count of lines is
                // the number of this one. It is read before the new line goes in.
                lines_.push_back({Line::eDof, text + ";" + std::to_string(k), momenta, accelerations[lines_.size()]});
            }
        }
        nbDof_ = lines_.size();
    }

    void AddTie(int number, const std::string& meaning) {
        const TreeDynamics& dynamics = tree_.GetDynamics();
        const bool isRedundant = dynamics.GetRowChoice().roles[number] == TreeDynamics::eIsRedundant;
        // The multiplier is entered with its sign turned, just as the force of a controller is
        // below.
        Line line{isRedundant ? Line::eRedundantTie : Line::eTie, meaning, std::vector<double>(nbDof_),
                  -dynamics.GetMultipliers()[number]};
        // The row lists just the degrees of freedom that it depends on; the rest keep their zeros.
        for (const auto& [dof, derivative] : equations_.GetRows()[number].jacobian)
            line.factors[dof] = derivative->GetCurrentResult();
        // Worked out in place on a copy, because the factors themselves are still needed for the
        // matrix.
        line.response = line.factors;
        dynamics.GetTree().FindChanges(line.response.data());
        lines_.push_back(std::move(line));
    }

    void AddControllers() {
        // A joint made of parts can appear at several links, each leading to the same original
        // joint. This list keeps its controllers from being added again.
        std::vector<const VEQDynDofController*> known;
        for (const TreeParts::Link& link : parts_.links) {
            if (!link.joint) continue;
            for (const VEQDynDofController* controller : link.joint->GetOriginalJoint(false).dofControllers) {
                // A controller that another solver handles has no line in this system.
                if (controller->GetSolver() != link.body->GetSolver()) continue;
                if (std::ranges::find(known, controller) != known.end()) continue;
                known.push_back(controller);
                AddController(*controller);
            }
        }
    }

    void AddController(const VEQDynDofController& controller) {
        const VEQDynJoint& joint = *controller.GetJoint();
        int dof = controller.GetDofIndex();
        // `dof` goes in as the number within the whole joint and stands afterwards for the one
        // within `owner`. The text names both, so it asks the controller again for the first.
        const VEQDynJoint& owner = joint.GetElementaryJointOfDof(dof);
        const std::string text = GetName(controller) + "(" + GetName(joint) + ":" +
                                 std::to_string(controller.GetDofIndex()) + ");(" + GetName(owner) + ":" +
                                 std::to_string(dof) + ");";
        Line line{Line::eController, text, std::vector<double>(nbDof_), -controller.GetLastAction().force};
        // If the mechanism has no such coordinate, all factors stay zero and the line is printed
        // nonetheless.
        if (const int index = equations_.FindDof(owner, dof, false); index >= 0) line.factors[index] = 1.0;
        if (controller.GetControllerType() == eTYVDynDofMotorController) {
            // A motor pushes both ways: a greatest force of 50 gives bounds of −50 and 50.
            line.upper = static_cast<const VEQDynDofMotorController&>(controller).GetMaxForce();
            line.lower = -line.upper;
        } else {
            // A limit pushes one way, and the other bound stays 0: a lower limit ranges from 0 to
            // infinity, an upper one from minus infinity to 0.
            const bool isLower = static_cast<const VEQDynDofLimitController&>(controller).IsLower();
            (isLower ? line.upper : line.lower) = isLower ? HUGE_VAL : -HUGE_VAL;
        }
        line.response = line.factors;
        // Takes the answer from the dynamics as a whole, unlike `AddTie`, which asks the tree
        // inside them.
        tree_.GetDynamics().ComputeResponse(line.response);
        lines_.push_back(std::move(line));
    }

    void AddLoops() {
        const char* const directions[] = {"WX", "WY", "WZ", "TX", "TY", "TZ"};
        // Runs on through all loops: if the first has 5 conditions, it takes rows 0 to 4 and the
        // next begins at 5.
        int row = 0;
        for (std::size_t i = 0; i < parts_.loops.size(); ++i) {
            // Null stands for a loop that no joint closes, and the text then says weld.
            VEQDynJoint* joint = parts_.loops[i].joint;
            std::string text = "Weld;Weld(loop_";
            if (joint) {
                const VEQDynJoint& whole = joint->GetOriginalJoint(false);
                text = Describe(*joint) + ";" + GetName(whole) + "(loop_" +
                       TYVDynGetStringTYVDynJointTypeEnum(whole.GetJointType()) + "_on_";
            }
            // The names follow the order of the conditions. From the seventh on, a condition would
            // get no direction in its text.
            for (std::size_t k = 0; k < equations_.GetConditions(i).size(); ++k)
                AddTie(row++, text + (k < std::size(directions) ? directions[k] : "") + ");");
        }
    }

    VEQDynRRTree& tree_;
    const TreeEquations& equations_;
    const TreeParts& parts_;
    std::vector<Line> lines_;
    std::size_t nbDof_ = 0;
};

int CountKeyframes(const TreeParts& parts) {
    int count = 0;
    for (const TreeParts::Link& link : parts.links)
        count += static_cast<int>(std::ranges::count_if(link.body->constraints, [](const auto* constraint) {
            return constraint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
        }));
    return count;
}

/// Of some lines among each other.
template <class GetEntry>
VEQTYVMatrix MakeMatrix(const std::vector<const Line*>& lines, GetEntry getEntry) {
    // `getEntry` receives the original lines and not copies. `PrintNumbers` depends on that, since
    // it finds the number of a line from its address.
    const int n = lines.size();
    VEQTYVMatrix matrix(n, n);
    for (int i = 0; i < n; ++i) {
        for (int k = 0; k < n; ++k)
            matrix(i, k) = getEntry(*lines[i], *lines[k]);
    }
    return matrix;
}

void PrintNumbers(const std::vector<Line>& lines) {
    std::vector<const Line*> all, independent, controllers;
    std::vector<double> solution, lower, upper, rightSide;
    // Read at the first call and kept for the rest of the run. The variable just has to exist,
    // whatever its value.
    static const bool isUnscaled = std::getenv(Listed("VEQDynDiagMatrix")) != nullptr;
    PrintOut("\nDiagonalisation coeff\n");
    for (const Line& line : lines) {
        // Each line is added to `all` further down, so its size is the number of this line and
        // picks the diagonal entry of the mass matrix. Other kinds have the square of their
        // response there. A diagonal of 4 prints 0.5; zero prints 1 and so avoids a division by
        // zero.
        const double diagonal = line.kind == Line::eDof ? line.factors[all.size()] : SquareNorm(line.response);
        PrintOut("%f,", diagonal > 0.0 && !isUnscaled ? 1.0 / std::sqrt(diagonal) : 1.0);
        all.push_back(&line);
        if (line.kind == Line::eDof || line.kind == Line::eTie) independent.push_back(&line);
        if (line.kind == Line::eController) controllers.push_back(&line);
        solution.push_back(line.solution);
        lower.push_back(line.lower);
        upper.push_back(line.upper);
    }
    // The matrix is symmetric: if either line is a degree of freedom, the factor is read from the
    // other one at its number. Two lines that are both something else have 0 between them. The
    // subtraction of addresses needs references into `lines`.
    const auto getEntry = [&](const Line& row, const Line& column) {
        if (column.kind == Line::eDof) return row.factors[&column - lines.data()];
        return row.kind == Line::eDof ? column.factors[&row - lines.data()] : 0.0;
    };
    const VEQTYVMatrix matrix = MakeMatrix(all, getEntry), reduced = MakeMatrix(independent, getEntry);
    for (int i = 0; i < std::ssize(lines); ++i) {
        // The right side is not read from the mechanism but multiplied out from matrix and
        // solution, so the printed system agrees with the printed result. The reference stays
        // valid, as nothing is appended until the sum is done.
        double& sum = rightSide.emplace_back(0.0);
        for (int k = 0; k < std::ssize(lines); ++k)
            sum += matrix(i, k) * solution[k];
    }
    PrintOut("\n");
    VEQDynMathMatrixHelper::PrintSystem(matrix, rightSide.data(), nullptr, nullptr);
    PrintOut("mA:\n");
    VEQDynMathMatrixHelper::PrintSystem(matrix, solution.data(), lower.data(), upper.data());
    PrintOut("\nReduce problem for LCP\nH");
    VEQDynMathMatrixHelper::PrintSystem(reduced, nullptr, nullptr, nullptr);
    VEQTYVMatrix u, v;
    std::vector<double> singularValues;
    // Singular values close to zero show that the remaining lines still depend on each other, or
    // nearly so.
    reduced.FactorisationSVD(u, singularValues, v);
    PrintOut("SVD value:\n");
    for (const double value : singularValues)
        PrintOut("%.10E;", value);
    PrintOut("\n\nAlcp");
    // The product of two responses tells how much one controller moves the other; for a line with
    // itself it is the square used for the scaling above.
    const auto getAnswer = [](const Line& a, const Line& b) { return Dot(a.response, b.response); };
    VEQDynMathMatrixHelper::PrintSystem(MakeMatrix(controllers, getAnswer), nullptr, nullptr, nullptr);
}

}  // namespace

void DumpProblem(VEQDynRRTree& tree, double step) {
    const std::vector<Line> lines = ProblemLines(tree).Take();
    const TreeParts& parts = tree.GetEquations().GetParts();
    // The count beside the number of loops is `n - nbDof`, which takes in relations and
    // controllers too: 12 lines with 7 degrees of freedom print 5.
    const int n = lines.size(), nbDof = tree.GetEquations().GetNbVelocities();
    PrintOut("/* ---------------------------------------------------------\n");
    PrintOut("Global info size of proble [%dx%d] : \n", n, n);
    PrintOut("\tVariableDof : %d, System Dof : %d\n", nbDof, tree.GetDynamics().GetNbFreeDofs());
    PrintOut("\tNbLoop,DofLoop : %d,%d\n", static_cast<int>(parts.loops.size()), n - nbDof);
    PrintOut("\t\tGearEquation : %d\n", static_cast<int>(parts.relations.size()));
    PrintOut("\t\tNbDofControl : %d\n", static_cast<int>(std::ranges::count(lines, Line::eController, &Line::kind)));
    PrintOut("\t\tNbDofKeyframe : %d\n", CountKeyframes(parts));
    PrintOut("    ForImpulseTest : 0\n    _DeltaTimeStep : %f\n", step);
    PrintOut("Global Matrix and Result (mA:B mA:X) : \nData about the matrix line :\n");
    PrintOut("First lines (%d) are about Dof (joint description )\n", nbDof);
    PrintOut("Then gear equation (joint description )\n");
    PrintOut("Then dof controller equation (dofcontroller description )\n");
    PrintOut("Then loop (joint description )\n");
    PrintOut("ObjectName(Type);OriginalObjectName(OriginalType);other:\n");
    for (const Line& line : lines)
        PrintOut("%s\n", line.meaning.c_str());
    // The numbers follow the descriptions in the same order, so a row of the matrix is found by
    // counting the texts. `lines` has to stay alive and unmoved meanwhile, since `PrintNumbers`
    // works with pointers into it.
    PrintNumbers(lines);
    PrintOut("----------------------------------------------------------*/\n");
    // Pushes out what waits in the buffer of stdout, so that it is not lost if the program ends
    // abruptly afterwards.
    std::fflush(stdout);
}

#include "Solvers/JointCoordinates/ProblemDump.h"

#include <TYVDynamics/TYVDynEnumerationTexts.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <string>
#include <vector>

#include "Joint/Controllers/VEQDynDofController.h"
#include "Numerics/VEQDynMathMatrixHelper.h"
#include "Solvers/JointCoordinates/TreeDumps.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

/// What stands behind the degrees of freedom, in the order of the matrix.
struct Row {
    std::vector<double> factors;  // of the accelerations
    double force = 0.0, lower = 0.0, upper = 0.0;
    bool isController = false;
    bool isRedundant = false;
};

class ProblemDump {
public:
    explicit ProblemDump(VEQDynRRTree& tree)
        : tree_(tree), equations_(tree.GetEquations()), nbDof_(equations_.GetNbVelocities()) {
        tree.GetStep().SolveAgain(solution_);
        FindControllers();
        const int nbRelations = equations_.GetParts().relations.size();
        const int nbRows = equations_.GetRows().size();
        for (int i = nbRows - nbRelations; i < nbRows; ++i)
            AddRow(i);
        for (const VEQDynDofController* controller : controllers_)
            AddController(*controller);
        for (int i = 0; i < nbRows - nbRelations; ++i)
            AddRow(i);
        FillMatrix();
    }

    void Print(double step) const {
        const int n = matrix_.GetNbRows(), nbLoops = equations_.GetParts().loops.size();
        PrintOut("/* ---------------------------------------------------------\n");
        PrintOut("Global info size of proble [%dx%d] : \n", n, n);
        PrintOut("\tVariableDof : %d, System Dof : %d\n", nbDof_, tree_.GetDynamics().GetNbFreeDofs());
        PrintOut("\tNbLoop,DofLoop : %d,%d\n", nbLoops, n - nbDof_);
        PrintOut("\t\tGearEquation : %d\n", static_cast<int>(equations_.GetParts().relations.size()));
        PrintOut("\t\tNbDofControl : %d\n", static_cast<int>(controllers_.size()));
        PrintOut("\t\tNbDofKeyframe : %d\n", CountKeyframes());
        PrintOut("    ForImpulseTest : 0\n    _DeltaTimeStep : %f\n", step);
        PrintOut("Global Matrix and Result (mA:B mA:X) : \nData about the matrix line :\n");
        PrintOut("First lines (%d) are about Dof (joint description )\n", nbDof_);
        PrintOut("Then gear equation (joint description )\n");
        PrintOut("Then dof controller equation (dofcontroller description )\n");
        PrintOut("Then loop (joint description )\n");
        PrintOut("ObjectName(Type);OriginalObjectName(OriginalType);other:\n");
        PrintMeanings();
        PrintNumbers();
        PrintOut("----------------------------------------------------------*/\n");
        std::fflush(stdout);
    }

private:
    static std::string Describe(const VEQDynJoint& joint) {
        return GetName(joint) + "(" + TYVDynGetStringTYVDynJointTypeEnum(joint.GetJointType()) + ")";
    }

    void FindControllers() {
        for (const TreeParts::Link& link : equations_.GetParts().links) {
            if (!link.joint) continue;
            for (const VEQDynDofController* controller : link.joint->GetOriginalJoint(false).dofControllers) {
                const bool acts = controller->GetSolver() == link.body->GetSolver();
                if (acts && std::ranges::find(controllers_, controller) == controllers_.end())
                    controllers_.push_back(controller);
            }
        }
    }

    int CountKeyframes() const {
        int count = 0;
        for (const TreeParts::Link& link : equations_.GetParts().links)
            count += static_cast<int>(std::ranges::count_if(link.body->constraints, [](const auto* constraint) {
                return constraint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
            }));
        return count;
    }

    void AddRow(int number) {
        const std::size_t i = number;
        Row row{.factors = std::vector<double>(nbDof_)};
        for (const auto& [dof, derivative] : equations_.GetRows()[i].jacobian)
            row.factors[dof] = derivative->GetCurrentResult();
        row.force = tree_.GetDynamics().GetMultipliers()[i];
        row.isRedundant = tree_.GetDynamics().GetIndependentRows()[i] == 0;
        rows_.push_back(std::move(row));
    }

    void AddController(const VEQDynDofController& controller) {
        Row row{.factors = std::vector<double>(nbDof_), .isController = true};
        int dof = controller.GetDofIndex();
        const VEQDynJoint& owner = controller.GetJoint()->GetElementaryJointOfDof(dof);
        if (const int index = equations_.FindDof(owner, dof, false); index >= 0) row.factors[index] = 1.0;
        row.force = controller.GetLastAction().force;
        if (controller.GetControllerType() == eTYVDynDofMotorController) {
            row.upper = static_cast<const VEQDynDofMotorController&>(controller).GetMaxForce();
            row.lower = -row.upper;
        } else {
            const bool isLower = static_cast<const VEQDynDofLimitController&>(controller).IsLower();
            (isLower ? row.upper : row.lower) = isLower ? HUGE_VAL : -HUGE_VAL;
        }
        rows_.push_back(std::move(row));
    }

    void FillMatrix() {
        const int n = nbDof_ + static_cast<int>(rows_.size());
        matrix_ = VEQTYVMatrix(n, n);
        for (int i = 0; i < nbDof_; ++i) {
            std::vector<double> momenta(nbDof_, 0.0);
            momenta[i] = 1.0;
            tree_.GetDynamics().GetTree().FindMomenta(momenta.data());
            for (int k = 0; k < nbDof_; ++k)
                matrix_(i, k) = momenta[k];
        }
        for (int r = nbDof_; r < n; ++r) {
            const Row& row = rows_[r - nbDof_];
            for (int i = 0; i < nbDof_; ++i)
                matrix_(r, i) = matrix_(i, r) = row.factors[i];
            solution_.push_back(-row.force);
        }
    }

    void PrintMeanings() const {
        for (std::size_t i = 0; i < equations_.GetLinks().size(); ++i) {
            const VEQDynJoint* joint = equations_.GetParts().links[i].joint;
            for (int k = 0; k < equations_.GetLinks()[i].nbVelocities; ++k) {
                if (joint) {
                    PrintOut("%s;%s;%d\n", Describe(*joint).c_str(), Describe(joint->GetOriginalJoint(false)).c_str(),
                             k);
                } else {
                    PrintOut("%s;%d\n", GetName(*equations_.GetParts().links[i].body).c_str(), k);
                }
            }
        }
        for (const DofRelation& relation : equations_.GetParts().relations)
            PrintOut("%s;%s;-1\n", Describe(*relation.coupling).c_str(),
                     Describe(relation.coupling->GetOriginalJoint(false)).c_str());
        for (const VEQDynDofController* controller : controllers_) {
            int dof = controller->GetDofIndex();
            const VEQDynJoint& owner = controller->GetJoint()->GetElementaryJointOfDof(dof);
            PrintOut("%s(%s:%d);(%s:%d);\n", GetName(*controller).c_str(), GetName(*controller->GetJoint()).c_str(),
                     controller->GetDofIndex(), GetName(owner).c_str(), dof);
        }
        const char* const directions[] = {"WX", "WY", "WZ", "TX", "TY", "TZ"};
        for (std::size_t i = 0; i < equations_.GetParts().loops.size(); ++i) {
            const VEQDynJoint* joint = equations_.GetParts().loops[i].joint;
            for (std::size_t k = 0; k < equations_.GetConditions(i).size(); ++k) {
                const char* direction = k < std::size(directions) ? directions[k] : "";
                if (!joint) {
                    PrintOut("Weld;Weld(loop_%s);\n", direction);
                    continue;
                }
                const VEQDynJoint& whole = joint->GetOriginalJoint(false);
                PrintOut("%s;%s(loop_%s_on_%s);\n", Describe(*joint).c_str(), GetName(whole).c_str(),
                         TYVDynGetStringTYVDynJointTypeEnum(whole.GetJointType()), direction);
            }
        }
    }

    void PrintNumbers() const {
        const int n = matrix_.GetNbRows();
        std::vector<double> rightSide(n), lower(rightSide), upper(rightSide);
        for (int i = 0; i < n; ++i) {
            for (int k = 0; k < n; ++k)
                rightSide[i] += matrix_(i, k) * solution_[k];
        }
        for (std::size_t i = 0; i < rows_.size(); ++i) {
            lower[nbDof_ + i] = rows_[i].lower;
            upper[nbDof_ + i] = rows_[i].upper;
        }
        std::vector<std::vector<double>> responses;  // of the rows
        for (const Row& row : rows_) {
            responses.push_back(row.factors);
            row.isController ? tree_.GetDynamics().ComputeResponse(responses.back())
                             : tree_.GetDynamics().GetTree().FindChanges(responses.back().data());
        }
        const auto multiply = [](const std::vector<double>& a, const std::vector<double>& b) {
            return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
        };
        PrintOut("\nDiagonalisation coeff\n");
        static const bool isUnscaled = std::getenv(Listed("VEQDynDiagMatrix")) != nullptr;
        const auto printFactor = [](double diagonal) {
            PrintOut("%f,", diagonal > 0.0 && !isUnscaled ? 1.0 / std::sqrt(diagonal) : 1.0);
        };
        for (int i = 0; i < nbDof_; ++i)
            printFactor(matrix_(i, i));
        for (const std::vector<double>& response : responses)
            printFactor(multiply(response, response));
        PrintOut("\n");
        VEQDynMathMatrixHelper::PrintSystem(matrix_, rightSide.data(), nullptr, nullptr);
        PrintOut("mA:\n");
        VEQDynMathMatrixHelper::PrintSystem(matrix_, solution_.data(), lower.data(), upper.data());

        std::vector<int> kept(nbDof_);
        std::iota(kept.begin(), kept.end(), 0);
        std::vector<std::size_t> controllers;
        for (std::size_t i = 0; i < rows_.size(); ++i) {
            if (rows_[i].isController) controllers.push_back(i);
            if (!rows_[i].isController && !rows_[i].isRedundant) kept.push_back(nbDof_ + static_cast<int>(i));
        }
        const auto print = [](std::size_t size, auto getEntry) {
            const int nb = size;
            VEQTYVMatrix m(nb, nb);
            for (int i = 0; i < nb; ++i) {
                for (int k = 0; k < nb; ++k)
                    m(i, k) = getEntry(i, k);
            }
            VEQDynMathMatrixHelper::PrintSystem(m, nullptr, nullptr, nullptr);
            return m;
        };
        PrintOut("\nReduce problem for LCP\nH");
        const VEQTYVMatrix reduced =
            print(kept.size(), [&](std::size_t i, std::size_t k) { return matrix_(kept[i], kept[k]); });
        VEQTYVMatrix u, v;
        std::vector<double> singularValues;
        reduced.FactorisationSVD(u, singularValues, v);
        PrintOut("SVD value:\n");
        for (const double value : singularValues)
            PrintOut("%.10E;", value);
        PrintOut("\n\nAlcp");
        print(controllers.size(), [&](std::size_t i, std::size_t k) {
            return multiply(responses[controllers[i]], responses[controllers[k]]);
        });
    }

    VEQDynRRTree& tree_;
    const TreeEquations& equations_;
    int nbDof_;
    std::vector<const VEQDynDofController*> controllers_;
    std::vector<Row> rows_;
    VEQTYVMatrix matrix_;
    std::vector<double> solution_;
};

}  // namespace

void DumpProblem(VEQDynRRTree& tree, double step) {
    ProblemDump(tree).Print(step);
}

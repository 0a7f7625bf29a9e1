#include "Equations/InnerFormulas.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <cmath>

#include "Frame/VEQDynExpressionManager.h"
#include "FunctionGraph/HostFormulas.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynParamController.h"

VEQDynExpression* InnerFormulas::Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id) {
    const VEQDynParameterForExpression* parameter = owner.FindParameterForExpression(id);
    const auto* controller = parameter ? static_cast<VEQDynParamController*>(parameter->GetController()) : nullptr;
    return controller && controller->IsInternal() && controller->GetSolver() ? controller->GetExpression() : nullptr;
}

RealPtr InnerFormulas::Write(const VEQDynExpression& formula, int distancePower, int massPower) {
    const std::vector<VEQKJVariable*>& variables = formula.GetKJExpression()->GetPresentVariables();
    for (std::size_t i = 0; i < variables.size(); ++i)
        factory_.MapVariable(*variables[i], Read(*formula.GetInputs()[i]));
    const TYVDynFactory& host = formula.GetExpressionManager()->GetFactory();
    return std::pow(host.GetScaleDistance(), distancePower) * std::pow(host.GetScaleMass(), massPower) *
           CreateKJxEvaluator(factory_, formula.GetKJExpression());
}

RealPtr InnerFormulas::Read(VEQDynInputForExpression& input) {
    const int id = input.GetOutputParam() - O_Dof0;
    if (input.GetOwner() && input.GetOwner()->IsJoint() && id >= 0 && id < 18 && id % 3 < 2) {
        int dof = id / 3;
        const bool isPosition = id % 3 == 0;
        const VEQDynJoint& joint = static_cast<VEQDynJoint*>(input.GetOwner())->GetElementaryJointOfDof(dof);
        const int place = HasCoordinate(joint, dof) ? equations_.FindDof(joint, dof, isPosition) : -1;
        if (place >= 0) {
            const TYVDynFactory& host = input.GetExpressionManager()->GetFactory();
            const double unit = joint.GetDofKind(dof) == DOF_TRANSLATE ? 1.0 / host.GetScaleDistance() : 1.0;
            return unit * (isPosition ? equations_.positions : equations_.velocities)[static_cast<std::size_t>(place)];
        }
    }
    others_.emplace_back(CreateVariable(factory_, input.GetValue(), TYVDynDim_Unknown), &input);
    return others_.back().first;
}

void InnerFormulas::Refresh() const {
    for (const auto& [variable, input] : others_)
        variable->SetResult(input->GetValue());
}

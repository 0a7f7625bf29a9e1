#include "Equations/InnerFormulas.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "Frame/UnitScaling.h"
#include "Frame/VEQDynExpressionManager.h"
#include "FunctionGraph/HostFormulas.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "Joint/VEQDynDofSpring.h"
#include "Model/Controllers/VEQDynParamController.h"
#include "Model/Forces/VEQDynTorsionSpring.h"

VEQDynExpression* InnerFormulas::Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id) {
    const VEQDynParameterForExpression* parameter = owner.FindParameterForExpression(id);
    const auto* controller = parameter ? static_cast<VEQDynParamController*>(parameter->GetController()) : nullptr;
    if (!controller || !controller->GetSolver()) return nullptr;
    const bool isOfForce = id >= P_Fx && id <= P_Tz;
    return isOfForce || controller->IsInternal() ? controller->GetExpression() : nullptr;
}

RealPtr InnerFormulas::Write(const VEQDynImplClass& owner, TYVDynOutputParamEnum id, int distancePower, int massPower) {
    const VEQDynExpression& formula = *Find(owner, id);
    const std::vector<VEQKJVariable*>& variables = formula.GetKJExpression()->GetPresentVariables();
    for (std::size_t i = 0; i < variables.size(); ++i)
        factory_.MapVariable(*variables[i], Read(*formula.GetInputs()[i]));
    const TYVDynFactory& host = formula.GetExpressionManager()->GetFactory();
    const RealPtr value = CreateKJxEvaluator(factory_, formula.GetKJExpression());
    const auto isFinite = abs(value) <= std::numeric_limits<double>::max();
    return std::pow(host.GetScaleDistance(), distancePower) * std::pow(host.GetScaleMass(), massPower) *
           IfThenElse(isFinite, value, ReadAtBeginning(*owner.FindParameterForExpression(id)));
}

RealPtr InnerFormulas::Read(VEQDynInputForExpression& input) {
    if (const VEQDynImplClass* owner = input.GetOwner()) {
        const RealPtr function = owner->IsJoint()        ? ReadJoint(input)
                                 : owner->IsSpring()     ? ReadSpring(input)
                                 : owner->IsCollidable() ? ReadBody(input)
                                                         : nullptr;
        if (function) return function;
    }
    return ReadAtBeginning(input);
}

/// Only the time goes on.
RealPtr InnerFormulas::ReadAtBeginning(VEQDynInputForExpression& input) {
    Inputs& inputs = input.GetOutputParam() == O_Time ? times_ : others_;
    inputs.emplace_back(CreateVariable(factory_, input.GetValue(), TYVDynDim_Unknown), &input);
    return inputs.back().first;
}

RealPtr InnerFormulas::ReadJoint(const VEQDynInputForExpression& input) const {
    const int id = input.GetOutputParam() - O_Dof0;
    if (id < 0 || id >= 18 || id % 3 == 2) return nullptr;
    return ReadDof(*static_cast<VEQDynJoint*>(input.GetOwner()), id / 3, id % 3 == 0);
}

RealPtr InnerFormulas::ReadDof(const VEQDynJoint& whole, int dof, bool isPosition) const {
    const VEQDynJoint& joint = whole.GetElementaryJointOfDof(dof);
    const int place = HasCoordinate(joint, dof) ? equations_.FindDof(joint, dof, isPosition) : -1;
    if (place < 0) return nullptr;
    const TYVDynFactory& host = whole.GetExpressionManager()->GetFactory();
    const double unit = joint.GetDofKind(dof) == DOF_TRANSLATE ? 1.0 / host.GetScaleDistance() : 1.0;
    return unit * (isPosition ? equations_.positions : equations_.velocities)[static_cast<std::size_t>(place)];
}

RealPtr InnerFormulas::ReadBody(const VEQDynInputForExpression& input) const {
    const VEQDynPhysical* body = static_cast<VEQDynCollidable*>(input.GetOwner())->AsPhysical();
    const TreeEquations::Link* link = body ? FindLink(*body) : nullptr;
    if (!link) return nullptr;
    TYVDynFactory& host = input.GetExpressionManager()->GetFactory();
    const double unit = 1.0 / host.GetScaleDistance();
    const VEQTYV3Vector origin = GetTranslateOriginVector(host);
    const auto tellPlace = [&](const VEQTYV3Point& point, int component) {
        return unit * (FindPoint(*body, point).position[component] - origin[component]);
    };
    const VEQTYV3Point center = link->frame * VEQTYV3Point(link->inertia.GetCoG());
    const TYVDynOutputParamEnum id = input.GetOutputParam();
    if (id >= O_Gx && id <= O_Gz) return tellPlace(center, id - O_Gx);
    if (id >= O_dGx && id <= O_dGz) return unit * FindPoint(*body, center).velocity[id - O_dGx];
    if (id >= O_dGWx && id <= O_dGWz) return (link->inWorld->GetRotation() * link->velocity->GetW())[id - O_dGWx];
    if (id >= O_Ox && id <= O_Oz) return tellPlace({}, id - O_Ox);
    if (id >= O_GRx && id <= O_GRz && body->GetInertia()) {
        const VEQTYV3x3Matrix axes =
            link->frame.GetMatrix().Transpose() * body->GetInertia()->GetPrincipalAxes().GetMatrix();
        RealPtr angles[3];
        ExportAngles(link->inWorld->GetRotation() * Constant(factory_, axes), angles);
        return angles[id - O_GRx];
    }
    return nullptr;
}

RealPtr InnerFormulas::ReadSpring(const VEQDynInputForExpression& input) const {
    const auto& spring = *static_cast<const VEQDynSpringBase*>(input.GetOwner());
    if (!FindLink(spring.GetBodyA()) && !FindLink(spring.GetBodyB())) return nullptr;
    const bool isLength = input.GetOutputParam() == O_SpringLength;
    if (spring.GetSpringType() == eTorsionSpring && input.GetOutputParam() == O_SpringAngle)
        return MeasureTurn(static_cast<const VEQDynTorsionSpring&>(spring)).angle;
    if (!isLength && input.GetOutputParam() != O_SpringVelocity) return nullptr;
    if (spring.GetSpringType() == eDofSpring) {
        const auto& ofDof = static_cast<const VEQDynDofSpring&>(spring);
        return ReadDof(ofDof.GetJoint(), ofDof.GetDofIndex(), isLength);
    }
    if (spring.GetSpringType() != eSpring) return nullptr;
    const auto find = [&](const VEQDynForce& force) {
        const VEQDynPhysical& body = *force.GetPhysical();
        return FindPoint(body, body.GetTransformationRef().Inverse() * VEQTYV3Point(force.GetApplicationPoint()));
    };
    const Point a = find(spring.GetForceA()), b = find(spring.GetForceB());
    const Vector way = b.position - a.position;
    const double unit = 1.0 / input.GetExpressionManager()->GetFactory().GetScaleDistance();
    return unit * (isLength ? way->GetNorm() : Normalized(way) * (b.velocity - a.velocity));
}

const TreeEquations::Link* InnerFormulas::FindLink(const VEQDynPhysical& body) const {
    const auto& parts = equations_.GetParts().links;
    const auto found =
        std::ranges::find_if(parts, [&](const TreeParts::Link& part) { return part.body == &body && !part.isPart; });
    return found == parts.end() ? nullptr : &equations_.GetLinks()[static_cast<std::size_t>(found - parts.begin())];
}

InnerFormulas::Point InnerFormulas::FindPoint(const VEQDynPhysical& body, const VEQTYV3Point& point) const {
    const TreeEquations::Link* link = FindLink(body);
    if (!link) {
        return {Constant(factory_, VEQTYV3Vector(body.GetTransformationRef() * point)),
                Constant(factory_, VEQTYV3Vector())};
    }
    const Vector arm = Constant(factory_, VEQTYV3Vector(link->frame.Inverse() * point));
    const auto axes = link->inWorld->GetRotation();
    return {link->inWorld->GetTranslation() + axes * arm,
            axes * (link->velocity->GetV() + (link->velocity->GetW() ^ arm))};
}

InnerFormulas::Vector InnerFormulas::FindDirection(const VEQDynPhysical& body, const VEQTYV3Vector& direction) const {
    const TreeEquations::Link* link = FindLink(body);
    if (!link) return Constant(factory_, body.GetTransformationRef() * direction);
    return link->inWorld->GetRotation() * Constant(factory_, link->frame.GetMatrix().MultTranspose(direction));
}

InnerFormulas::Turn InnerFormulas::MeasureTurn(const VEQDynTorsionSpring& spring) const {
    const VEQDynTorsionSpring::Geometry& geometry = spring.GetGeometry();
    const Vector axisA = FindDirection(spring.GetBodyA(), geometry.a.axis),
                 axisB = FindDirection(spring.GetBodyB(), geometry.b.axis);
    if (geometry.isBetweenAxes) {
        const Vector across = axisA ^ axisB;
        return {atan2(across->GetNorm(), axisA * axisB), Normalized(across)};
    }
    const Vector reference = FindDirection(spring.GetBodyA(), geometry.a.reference);
    return {atan2(reference * axisB, axisA * axisB), axisA ^ reference};
}

void InnerFormulas::Refresh() const {
    for (const auto& [variable, input] : others_)
        variable->SetResult(input->GetValue());
    SetElapsedTime(0.0);
}

void InnerFormulas::SetElapsedTime(double time) const {
    for (const auto& [variable, input] : times_)
        variable->SetResult(input->GetValue() + time);
}

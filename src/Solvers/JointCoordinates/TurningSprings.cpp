#include "Solvers/JointCoordinates/TurningSprings.h"

#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

/// Where a link stands; what is fixed stands in the world.
struct TurningSprings::Carrier {
    VEQTYVTransformation frame;
    VEQTYV3Point center = {};   // of mass
    VEQDynTwist velocity = {};  // of that, in world axes

    VEQTYV3Vector GetVelocity(const VEQTYV3Point& point) const {
        return velocity.linear + Cross(velocity.angular, point - center);
    }
};

TurningSprings::Carrier TurningSprings::GetCarrier(int link) const {
    if (link == TreeParts::ground) return {};
    return {dynamics_.GetPlacement(link), dynamics_.GetCenter(link), dynamics_.GetVelocity(link)};
}

/// Its place now, for a load of one: the line between two points turns, everything else goes with body A.
TurningSprings::PlacedRow TurningSprings::Place(const Row& row) const {
    const Carrier a = GetCarrier(row.a), b = GetCarrier(row.b);
    PlacedRow placed{b.frame * row.pointB, {a.frame * row.onB.force, a.frame * row.onB.torque}, 0.0};
    if (row.line != VEQTYV3Vector()) {
        VEQTYV3Vector line = placed.point - a.frame * row.pointA;
        line.Normalize();
        const VEQTYV3Vector former = a.frame * row.line;
        placed.onB.force += Dot(placed.onB.force, former) * (line - former);
    }
    placed.speed = Dot(placed.onB.force, b.GetVelocity(placed.point) - a.GetVelocity(placed.point)) +
                   Dot(placed.onB.torque, b.velocity.angular - a.velocity.angular);
    return placed;
}

int TurningSprings::Add(const VEQDynElasticJoint& joint, const double* jacobian) {
    const VEQDynPhysical &bodyA = joint.GetBodyA(), &bodyB = joint.GetBodyB();
    const auto getLink = [this](const VEQDynPhysical& body) {  // it may belong to another mechanism, or solver
        return body.tree && &body.tree->GetDynamics() == &dynamics_ ? body.link : TreeParts::ground;
    };
    Row row{getLink(bodyA), getLink(bodyB), {}, {}, {}, {}, 0.0};
    const VEQTYVTransformation toA = GetCarrier(row.a).frame.Inverse(), toB = GetCarrier(row.b).frame.Inverse();
    const VEQTYV3Point pointA = (bodyA.GetTransformationRef() * joint.GetFrameAPlacement()).GetVector(),
                       pointB = (bodyB.GetTransformationRef() * joint.GetFrameBPlacement()).GetVector();
    const VEQTYV3Vector force(jacobian[6], jacobian[7], jacobian[8]), torque(jacobian[9], jacobian[10], jacobian[11]);
    row.pointA = toA * pointA;
    row.pointB = toB * pointB;
    row.onB = {toA * force, toA * (torque - Cross(pointB - bodyB.GetState().comPosition, force))};
    if (joint.IsLine()) {
        VEQTYV3Vector line = pointB - pointA;
        line.Normalize();
        row.line = toA * line;
    }
    rows_.push_back(row);
    return static_cast<int>(rows_.size()) - 1;
}

void TurningSprings::AddLoads(std::vector<VEQDynWrench>& loads) const {
    for (const Row& row : rows_) {
        if (row.pull == 0.0) continue;
        const PlacedRow placed = Place(row);
        for (const int link : {row.a, row.b}) {
            if (link == TreeParts::ground) continue;
            const double factor = link == row.b ? row.pull : -row.pull;
            const VEQTYV3Vector force = factor * placed.onB.force;
            loads[link] += VEQDynWrench{
                force, factor * placed.onB.torque + Cross(placed.point - dynamics_.GetCenter(link), force)};
        }
    }
}

void TurningSprings::MeasureEndSpeeds() {
    for (Row& row : rows_)
        row.endSpeed = Place(row).speed;
}

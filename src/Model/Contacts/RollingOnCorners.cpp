#include "Model/Contacts/RollingOnCorners.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Model/Contacts/TouchedShape.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// A body as seen along the axis about which it turns.
struct Profile {
    const VEQDynPhysical& body;
    VEQTYV3Vector down, forward;  // unit

    VEQTYV3Vector GetDirection(double ahead) const { return std::cos(ahead) * down + std::sin(ahead) * forward; }
    /// Of the surface, from the centre of mass.
    double GetReach(double ahead) const {
        const VEQTYV3Vector axis = GetDirection(ahead);
        return body.GetScaleDistance() * body.GetShape()->GetExtent(GetRotation().MultTranspose(axis), 0.0).upper -
               Dot(axis, GetCentre());
    }
    /// Of the corner that is farthest in a direction.
    struct Corner {
        double radius, angle;
    };
    Corner FindCorner(double ahead) const {
        VEQDynSupportMappingData farthest;
        body.GetShape()->SupportMapping(GetRotation(), GetDirection(ahead), farthest);
        const VEQTYV3Vector arm = GetRotation() * (body.GetScaleDistance() * farthest.point) - GetCentre();
        const double x = Dot(arm, down), y = Dot(arm, forward);
        return {std::hypot(x, y), std::atan2(y, x)};
    }

private:
    const VEQTYV3x3Matrix& GetRotation() const { return body.GetTransformationRef().GetMatrix(); }
    VEQTYV3Vector GetCentre() const { return body.GetState().comPosition - body.GetTransformationRef().GetVector(); }
};

/// A wheel that is a fine mesh stands for a round one that touches its sides from within, or each side that comes down
/// would take a part of its speed.
struct RoundWheel {
    double radius, side;  // the angle of the longest side
};

/// Nothing for one that is too slow to get over the next corner: it comes to rest on a side.
std::optional<RoundWheel> FindRoundWheel(const Profile& profile, double speedOfTurn) {
    constexpr double longestSide = 0.3, equal = 1e-3;  // radians, share of the radius
    constexpr int mostLooks = 50;                      // halving the angle takes few; corners may be in no order
    const Profile::Corner lowest = profile.FindCorner(0.0);
    const auto areSame = [](const auto& a, const auto& b) { return std::abs(a.angle - b.angle) < 0.01 * longestSide; };
    double side = 0.0;
    for (const double ahead : {-0.5 * longestSide, 0.5 * longestSide}) {
        Profile::Corner next = lowest, between = profile.FindCorner(lowest.angle + ahead);
        for (int i = 0; !areSame(between, next) && !areSame(between, lowest); ++i) {
            if (i == mostLooks) return {};
            next = between;
            if (std::abs(next.radius - lowest.radius) > equal * lowest.radius) return {};
            between = profile.FindCorner(0.5 * (lowest.angle + next.angle));
        }
        if (areSame(next, lowest)) return {};
        side = std::max(side, std::abs(next.angle - lowest.angle));
    }
    const VEQDynWorld* world = profile.body.GetWorld();
    const double speed = lowest.radius * speedOfTurn, height = (1.0 - std::cos(0.5 * side)) * lowest.radius;
    if (world && speed * speed < 2.0 * height * world->GetGravity().Norm()) return {};
    return RoundWheel{lowest.radius - height, side};
}

/// Whether it may get over all of its corners. Of n corners, two that follow each other are 2π/n apart at least, and a
/// side between them has to be lifted by about r (π/n)² / 2.
bool MayRollOn(const VEQDynPhysical& body, double speedOfTurn) {
    const double angle = std::numbers::pi / static_cast<const VEQDynMesh&>(*body.GetShape()).GetNbVertices(),
                 weight = body.GetWorld() ? body.GetWorld()->GetGravity().Norm() : 0.0;
    return speedOfTurn * speedOfTurn * body.GetRadius() >= angle * angle * weight;
}

}  // namespace

std::optional<RollingOnCorners> FindRollingOnCorners(const VEQDynCollidable& collidable, const VEQTYV3Vector& down,
                                                     const VEQTYV3Vector& touched) {
    constexpr double least = 0.01, most = 0.7, fine = 0.1;  // radians; a cube looks round after a quarter of a turn
    const VEQDynPhysical* body = collidable.AsPhysical();
    const bool isMesh = body && !body->IsFixed() && body->GetShape() && body->GetShape()->GetKind() == eMesh;
    if (!isMesh || !body->GetSolver()) return {};
    VEQTYV3Vector forward = Cross(down, body->GetState().angularVelocity);
    const double speed = forward.Normalize(), turn = body->GetSolver()->GetStep() * speed;
    if (!(turn > 0.0 && turn < most) || !(turn > least || MayRollOn(*body, speed))) return {};
    if (TouchedShape(*body).IsWheel()) return {};
    const Profile profile{*body, down, forward};
    const double below = Dot(touched - body->GetState().comPosition, down);
    if (const auto wheel = FindRoundWheel(profile, speed)) {
        const double farthest = 1.5 * wheel->side + turn;  // of the corners that come down in the step
        if (below > std::cos(farthest) * wheel->radius) return RollingOnCorners{forward, wheel->radius, 0.0};
    }
    if (!(turn > least)) return {};
    const double angle = std::max(turn, fine), now = profile.GetReach(0.0),
                 single = 2.0 * (1.0 - std::cos(angle)) * now;
    if (!(now > 0.0) || now - below > single) return {};  // between teeth
    const double next = profile.GetReach(angle), later = profile.GetReach(2.0 * angle);
    if (std::abs(next - now) > 0.25 * single || std::abs(now + later - 2.0 * next) > 0.5 * single) return {};
    return RollingOnCorners{forward, now, ((turn < angle ? profile.GetReach(turn) : next) - now) / turn};
}

/*
 * Finds the place on a surface that is nearest to a point and expresses it as the distance along
 * the normal and the way that both parameters have gone, with slopes and their rates. Follow
 * drives the search: Project evaluates the surface at a place, Refine improves it by Newton steps,
 * and a search over the whole surface steps in when following fails or LookAround has asked for
 * it. One track remembers the place for FindPlace and another that for the equations, so trial
 * points do not disturb the bodies' place. Without a sound place, errors and slopes are zero.
 */
#include "Joint/Curves/SkinFollower.h"

#include <cmath>
#include <utility>

#include "Model/VEQDynPhysical.h"

void SkinFollower::SetSkin(VEQDynSkin* skin, const VEQDynPhysical& carrier) {
    skin_ = VEQDynRef<VEQDynSkin>(skin);
    carrier_ = &carrier;
    // Former places are given in the parameters of the former surface, so both tracks lose them.
    SetStart(nullptr);
    if (skin) skin->SetPlacement(carrier.GetTransformationRef());
    IncrementVersion();
}

void SkinFollower::SetStart(const TYVDynSkinParam* place) {
    for (Track* track : {&ofBodies_, &ofEquations_}) {
        *track = {};
        // Each track owns a copy, as the two move on from the start independently.
        if (place) track->place.place = place->Clone();
    }
}

// Cramer's rule for a symmetric system whose right side comes in u and v. With uu = 2, uv = 1, vv
// = 2 and (3, 0), the determinant is 3 and the result (2, −1). On failure u and v still hold the
// right side, so callers must not use them as a solution.
bool SkinFollower::Form::Solve(double& u, double& v) const {
    // The parameters may have scales of their own.
    const double determinant = uu * vv - uv * uv;
    if (!(determinant > 1e-12 * std::abs(uu * vv))) return false;
    const double formerU = u;
    u = (vv * u - uv * v) / determinant;
    v = (uu * v - uv * formerU) / determinant;
    return true;
}

SkinFollower::Form SkinFollower::Projection::GetLengths() const {
    return {skin.du.SquareNorm(), Dot(skin.du, skin.dv), skin.dv.SquareNorm()};
}

SkinFollower::Form SkinFollower::Projection::GetCurvature(const VEQTYV3Vector& direction) const {
    return {Dot(skin.duu, direction), Dot(skin.duv, direction), Dot(skin.dvv, direction)};
}

// Second derivatives of half the squared distance by the parameters: tangent products less the
// surface's bend along the offset. They are the matrix of the Newton steps and of the parameters'
// slopes.
SkinFollower::Form SkinFollower::Projection::GetDistanceCurvature() const {
    const Form lengths = GetLengths(), curvature = GetCurvature(offset);
    return {lengths.uu - curvature.uu, lengths.uv - curvature.uv, lengths.vv - curvature.vv};
}

bool SkinFollower::Projection::IsNearest() const {
    const auto [uu, uv, vv] = GetDistanceCurvature();
    constexpr double rounding = 1e-12;
    // A nearest place has no direction in which the distance falls. The small allowance lets a
    // determinant pass that rounding has pushed just below zero.
    return uu >= 0.0 && vv >= 0.0 && uu * vv - uv * uv >= -rounding * uu * vv;
}

// How fast the nearest place moves in the parameters when the point has this velocity. With the
// offset in place of the velocity, the result is one Newton step, which is how Refine uses it.
// Where the system has no solution, the place is taken to stand still.
void SkinFollower::Projection::ComputeRates(const VEQTYV3Vector& velocity, double& u, double& v) const {
    u = Dot(velocity, skin.du);
    v = Dot(velocity, skin.dv);
    if (!GetDistanceCurvature().Solve(u, v)) u = v = 0.0;
}

bool SkinFollower::Projection::IsBeyondBorder() const {
    constexpr double rounding = 1e-9;
    // A flat part of the offset remains where the search was stopped by the border. Places with
    // slack stand beside a pole and do not count.
    return slack == 0.0 && (offset - Dot(offset, normal) * normal).Norm() > rounding;
}

/// The normal; but beyond a border, along which the surface may be twisted, the flat part turns with the nearest place.
/// That goes along by the one parameter whose line is the border; from a corner it does not move.
VEQTYV3Vector SkinFollower::Projection::GetSlopeOfDistance() const {
    if (!IsBeyondBorder()) return normal;
    constexpr double slight = 1e-6;  // cosine
    const VEQTYV3Vector beside = offset - Dot(offset, normal) * normal;
    const Form curvature = GetCurvature(normal);
    double u = Dot(beside, skin.du), v = Dot(beside, skin.dv);
    // The flat part is square to the border, so the tangent that it has no share in is the
    // border's direction. If neither tangent qualifies, the place is at a corner.
    const bool isAlongU = std::abs(u) <= slight * beside.Norm() * skin.du.Norm(),
               isAlongV = std::abs(v) <= slight * beside.Norm() * skin.dv.Norm();
    if (isAlongU == isAlongV || !GetLengths().Solve(u, v)) return normal;
    const VEQTYV3Vector& along = isAlongU ? skin.du : skin.dv;
    // As the place moves along the border, the normal's change multiplied by the flat part gives
    // −twist, and the parameter moves by velocity · along / way. Their product is the correction
    // to the normal.
    const double twist = isAlongU ? u * curvature.uu + v * curvature.uv : u * curvature.uv + v * curvature.vv,
                 way = isAlongU ? GetDistanceCurvature().uu : GetDistanceCurvature().vv;
    return way > 0.0 ? normal - twist / way * along : normal;
}

std::pair<VEQTYV3Vector, VEQTYV3Vector> SkinFollower::Projection::Solve(VEQTYV3Vector ofU, VEQTYV3Vector ofV) const {
    const Form form = GetDistanceCurvature();
    for (int i = 0; i < 3; ++i) {
        if (!form.Solve(ofU[i], ofV[i])) return {};
    }
    return {ofU, ofV};
}

SkinFollower::Projection SkinFollower::Project(const VEQTYV3Point& point,
                                               VEQDynClonablePtr<TYVDynSkinParam> place) const {
    Projection projection;
    if (!place) return projection;
    projection.skin = skin_->Evaluate(*place, 2);
    projection.normal = Cross(projection.skin.du, projection.skin.dv);
    // At a pole of the parameters the surface has no normal, but beside it.
    const Form lengths = projection.GetLengths();
    constexpr double beside = 1e-7;
    // Steps off the pole in both parameters, forwards and, if the normal still vanishes against
    // the tangents, backwards. Elsewhere the first test ends the loop.
    for (const double step : {beside, -beside}) {
        const double largest = std::max(lengths.uu, lengths.vv);
        if (!(projection.normal.SquareNorm() <= 1e-20 * largest * largest)) break;
        VEQDynClonablePtr<TYVDynSkinParam> other = skin_->GetClosePoint(*place, step, step, eStopAtBoundary);
        if (!other) break;
        const VEQTYV3Point pole = projection.skin.point;
        projection.skin = skin_->Evaluate(*other, 2);
        // Twice the shift, so that the sideways offset which the shift alone causes lies within
        // it.
        projection.slack = 2.0 * (projection.skin.point - pole).Norm();
        projection.normal = Cross(projection.skin.du, projection.skin.dv);
    }
    projection.normal.Normalize();
    projection.offset = point - projection.skin.point;
    const VEQTYV3Vector upright = Dot(projection.offset, projection.normal) * projection.normal;
    if ((projection.offset - upright).Norm() <= projection.slack) projection.offset = upright;
    // NaN fails these comparisons, and so does a normal that could not be brought to length 1.
    projection.isSound = std::isfinite(projection.offset.SquareNorm()) &&
                         std::abs(projection.normal.SquareNorm() - 1.0) < 0.1 &&
                         std::isfinite(projection.GetCurvature(projection.normal).uu) &&
                         std::isfinite(projection.GetCurvature(projection.normal).vv);
    // Keeps the place that was asked for, even if the surface was evaluated beside it.
    projection.place = std::move(place);
    return projection;
}

/// Newton's method for an offset across both tangents. False where it leads astray, such as to the farthest place.
bool SkinFollower::Refine(const VEQTYV3Point& point, Projection& place) const {
    constexpr int nbSteps = 20;
    constexpr double exact = 1e-14;
    double former = HUGE_VAL;
    for (int step = 0; step < nbSteps && place.isSound; ++step) {
        double u, v;
        place.ComputeRates(place.offset, u, v);
        const double way = (u * place.skin.du + v * place.skin.dv).Norm();
        const double across = (place.offset - Dot(place.offset, place.normal) * place.normal).Norm();
        if (across <= exact) return place.IsNearest();
        // Next to a pole the steps in the parameters are no guide, so the search over the whole
        // surface has to decide.
        if (place.slack > 0.0) return false;
        // Steps have to shrink. When they no longer do, rounding may be the reason, and a sideways
        // offset up to 1e-10 is accepted. At a border, which GetClosePoint does not cross, the
        // same step comes again and the result is false.
        if (way == 0.0 || !(way < former)) return across <= 1e-10 && place.IsNearest();
        former = way;
        // Project starts a new projection, so the ways gone are carried over by hand. They add up
        // the steps and do not depend on how the surface numbers its places.
        const double ways[] = {place.u + u, place.v + v};
        place = Project(point, skin_->GetClosePoint(*place.place, u, v, eStopAtBoundary));
        place.u = ways[0];
        place.v = ways[1];
    }
    return false;
}

void SkinFollower::Follow(const VEQTYV3Point& point, Track& track) const {
    // The request is meant for both tracks, but one is followed at a time; its own flag keeps it
    // for the other.
    if (std::exchange(looksAround_, false)) ofBodies_.looksAround = ofEquations_.looksAround = true;
    const bool looksAround = std::exchange(track.looksAround, false);
    if (!skin_ || (track.isPlaced && !looksAround && point == track.point)) return;
    const Projection& last = track.place;
    Projection place = Project(point, last.place);
    place.u = last.u;
    place.v = last.v;
    const bool isFollowed = Refine(point, place);
    if (!isFollowed || looksAround) {
        Projection other = Project(point, skin_->ProjectPointInFrame(point)), refined = other;
        if (Refine(point, refined) && refined.offset.SquareNorm() <= other.offset.SquareNorm())
            other = std::move(refined);
        other.u = isFollowed ? place.u : last.u;  // nobody knows the way there
        other.v = isFollowed ? place.v : last.v;
        constexpr double rounding = 1e-9;
        // A place that was followed gives way only to a sound one that is nearer by more than
        // rounding, which keeps equally near places from alternating.
        if (!isFollowed || (other.isSound && other.offset.Norm() + rounding < place.offset.Norm()))
            place = std::move(other);
    }
    track.isPlaced = place.isSound;
    // last refers to track.place, so it has to be read before the new place is moved there. An
    // unsound result leaves the former place as the start of the next search, though isPlaced is
    // false.
    if (!last.isSound) place.u = place.v = 0.0;  // they count from the first place
    if (track.isPlaced) track.place = std::move(place);
    track.point = point;
}

SkinFollower::Place SkinFollower::FindPlace(const VEQTYV3Point& worldPoint) const {
    if (!skin_) return {worldPoint, {}};
    const VEQTYVTransformation& placement = carrier_->GetTransformationRef();
    Follow(placement.Inverse() * worldPoint, ofBodies_);
    if (!ofBodies_.isPlaced) return {worldPoint, {}};
    return {placement * ofBodies_.place.skin.point, placement * ofBodies_.place.normal};
}

void SkinFollower::ComputeParameterRates(const VEQTYV3Vector& worldVelocity, double& u, double& v) const {
    u = v = 0.0;
    if (!ofBodies_.isPlaced) return;
    // The carrier's placement counts as fixed here, so the velocity has to be relative to the
    // carrier.
    ofBodies_.place.ComputeRates(carrier_->GetTransformationRef().GetMatrix().MultTranspose(worldVelocity), u, v);
}

// The equations: the distance from the surface, and then how far the parameters have gone.

VEQTYV3Vector SkinFollower::ComputeErrors(const VEQTYV3Point& point) const {
    Follow(point, ofEquations_);
    const Projection& place = ofEquations_.place;
    if (!ofEquations_.isPlaced) return {};
    return {Dot(place.offset, place.normal), place.u, place.v};
}

VEQTYV3x3Matrix SkinFollower::ComputeSlopes(const VEQTYV3Point& point) const {
    Follow(point, ofEquations_);
    if (!ofEquations_.isPlaced) return VEQTYV3x3Matrix(0.0);
    const auto [ofU, ofV] = ofEquations_.place.GetSlopes();
    return VEQTYV3x3Matrix::FromColumns(ofEquations_.place.GetSlopeOfDistance(), ofU, ofV).Transpose();
}

/// Rate of the slope of the distance.
VEQTYV3Vector SkinFollower::MeasureBendBeyondBorder(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const {
    constexpr double little = 1e-4;  // seconds
    VEQTYV3Vector bend;
    for (const double time : {little, -little}) {
        const VEQTYV3Point other = point + time * velocity;
        const Projection place = Project(other, skin_->ProjectPointInFrame(other));
        if (!place.isSound) return {};
        // The factors are 5000 and −5000, so the sum is the central difference over twice the
        // time.
        bend += 0.5 / time * place.GetSlopeOfDistance();
    }
    return bend;
}

/// How the curvature along the offset changes while the place moves on. Surfaces give no third derivatives, which count
/// only for points that are off them.
SkinFollower::Form SkinFollower::MeasureCurvatureRates(const Projection& place, double u, double v) const {
    constexpr double little = 1e-4, slight = 1e-6;  // seconds; share of the lengths
    const Form lengths = place.GetLengths(), curvature = place.GetCurvature(place.offset);
    // For a point close to the surface the curvature term is negligible against the lengths, which
    // spares two evaluations.
    if (std::abs(curvature.uu) <= slight * lengths.uu && std::abs(curvature.vv) <= slight * lengths.vv) return {};
    Form rates{};
    for (const double time : {little, -little}) {
        const VEQDynClonablePtr<TYVDynSkinParam> other =
            skin_->GetClosePoint(*place.place, time * u, time * v, eStopAtBoundary);
        if (!other) return {};
        const VEQDynSkin::Point skin = skin_->Evaluate(*other, 2);
        // The offset is held fixed here; its own change enters ComputeSlopeRates as ofLift.
        rates.uu += 0.5 / time * Dot(skin.duu, place.offset);
        rates.uv += 0.5 / time * Dot(skin.duv, place.offset);
        rates.vv += 0.5 / time * Dot(skin.dvv, place.offset);
    }
    return rates;
}

VEQTYV3x3Matrix SkinFollower::ComputeSlopeRates(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const {
    Follow(point, ofEquations_);
    if (!ofEquations_.isPlaced) return VEQTYV3x3Matrix(0.0);
    const Projection& place = ofEquations_.place;
    double u, v;
    place.ComputeRates(velocity, u, v);
    const VEQDynSkin::Point& skin = place.skin;
    // The normal stays across the tangents, which turn.
    const Form curvature = place.GetCurvature(place.normal);
    double du = -(curvature.uu * u + curvature.uv * v), dv = -(curvature.uv * u + curvature.vv * v);
    // Turns the products with the tangents into coefficients of the tangents, so that the normal's
    // rate is du · skin.du + dv · skin.dv.
    if (!place.GetLengths().Solve(du, dv)) return VEQTYV3x3Matrix(0.0);
    // With g the derivatives of the parameters and M the curvature of the distance, M g is (du, dv) at any place.
    const VEQTYV3Vector turnU = u * skin.duu + v * skin.duv, turnV = u * skin.duv + v * skin.dvv;
    const Form ofLift = place.GetCurvature(velocity - u * skin.du - v * skin.dv),
               ofWay = MeasureCurvatureRates(place, u, v);
    // The entries of M's rate by the product rule: the tangents turn, the offset changes, and the
    // second derivatives change along the way.
    const double uu = 2.0 * Dot(skin.du, turnU) - ofLift.uu - ofWay.uu,
                 vv = 2.0 * Dot(skin.dv, turnV) - ofLift.vv - ofWay.vv,
                 uv = Dot(turnU, skin.dv) + Dot(skin.du, turnV) - ofLift.uv - ofWay.uv;
    const auto [ofU, ofV] = place.GetSlopes();
    // Differentiating M g gives M g' = turn − M' g, so the same matrix is solved once more with
    // this right side.
    const auto [rateU, rateV] = place.Solve(turnU - uu * ofU - uv * ofV, turnV - uv * ofU - vv * ofV);
    const VEQTYV3Vector bend =
        place.IsBeyondBorder() ? MeasureBendBeyondBorder(point, velocity) : du * skin.du + dv * skin.dv;
    return VEQTYV3x3Matrix::FromColumns(bend, rateU, rateV).Transpose();
}

#pragma once

#include <utility>

#include "Frame/VEQDynRef.h"
#include "Joint/Curves/PointGuide.h"
#include "Shapes/Curves/VEQDynSkin.h"
#include "Support/VEQDynClonablePtr.h"

class VEQDynPhysical;

/// Plane that touches a surface, in the frame of the surface's body. Its two coordinates tell places on the surface by
/// the nearest ones in the plane: unlike the host's parameters they never stand still.
struct TangentPlane {
    VEQTYV3Point origin;
    VEQTYV3Vector normal, along;  // unit vectors
    double a = 0.0, b = 0.0;      // coordinates of the origin
    double unit = 1.0;            // length of a coordinate of one; the surface's radius, so that it stands for an angle

    VEQTYV3Point GetPoint(double atA, double atB) const {
        return origin + unit * ((atA - a) * along + (atB - b) * Cross(normal, along));
    }
};

/// Holds a point on a surface that a body carries. Beyond its border the surface goes on flat. Where the host gives no
/// finite numbers, nothing is held.
class SkinFollower final : public PointGuide {
public:
    /// The surface is told in the world as the body stands now; null is allowed.
    void SetSkin(VEQDynSkin* skin, const VEQDynPhysical& carrier);
    /// Where to look first; null: anywhere.
    void SetStart(const TYVDynSkinParam* place);
    VEQDynSkin* GetSkin() const { return skin_.Get(); }
    /// Lengths have another unit now.
    void ConvertUnits() { ofBodies_.isPlaced = ofEquations_.isPlaced = false; }

    /// The place on the surface that is nearest to a point, near the former place if there is one. World coordinates.
    struct Place {
        VEQTYV3Point point;
        VEQTYV3Vector normal;  // 0 where nothing is held
    };
    Place FindPlace(const VEQTYV3Point& worldPoint) const;
    /// Rates of the surface's two parameters at the last place, for a point with this velocity; world.
    void ComputeParameterRates(const VEQTYV3Vector& worldVelocity, double& u, double& v) const;
    /// How far they have gone to the last place, from where the bodies were when it was asked for first.
    void GetParameterWays(double& u, double& v) const {
        u = ofBodies_.place.u;
        v = ofBodies_.place.v;
    }
    void SetParameterWays(double u, double v) const {
        ofBodies_.place.u = u;
        ofBodies_.place.v = v;
    }

    void CountFromBodies() const override { ofEquations_ = ofBodies_; }

    int GetNbConditions() const override { return 1; }
    VEQTYV3Vector ComputeErrors(const VEQTYV3Point& point) const override;
    VEQTYV3x3Matrix ComputeSlopes(const VEQTYV3Point& point) const override;
    VEQTYV3x3Matrix ComputeSlopeRates(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const override;

private:
    /// Symmetric 2 × 2 matrix.
    struct Form {
        double uu, uv, vv;

        /// False when it is singular.
        bool Solve(double& u, double& v) const;
    };
    struct Projection {
        VEQDynClonablePtr<TYVDynSkinParam> place;
        VEQDynSkin::Point skin;
        VEQTYV3Vector offset;  // from the surface to the point
        VEQTYV3Vector normal;
        double slack = 0.0;       // by which the place may miss the nearest one, at a pole of the parameters
        double u = 0.0, v = 0.0;  // how far the parameters have gone
        bool isSound = false;

        Form GetLengths() const;
        /// Second fundamental form, by this direction in place of the normal.
        Form GetCurvature(const VEQTYV3Vector& direction) const;
        /// How half the squared distance from the point grows around the place, along the parameters.
        Form GetDistanceCurvature() const;
        /// And not the farthest place, where the offset is upright as well.
        bool IsNearest() const;
        /// Of the parameters of the nearest place, while the point moves.
        void ComputeRates(const VEQTYV3Vector& velocity, double& u, double& v) const;
        /// How the distance from the surface grows with the point's coordinates.
        VEQTYV3Vector GetSlopeOfDistance() const;
        /// Whether the nearest place is on a border, where it cannot follow the point.
        bool IsBeyondBorder() const;
        /// Derivatives of these by the point's coordinates.
        std::pair<VEQTYV3Vector, VEQTYV3Vector> GetSlopes() const { return Solve(skin.du, skin.dv); }
        /// Where the distance curves by these along the parameters; 0 where it has no lowest place.
        std::pair<VEQTYV3Vector, VEQTYV3Vector> Solve(VEQTYV3Vector ofU, VEQTYV3Vector ofV) const;
    };
    /// One goes with the bodies; the equations are asked for places where these never are.
    struct Track {
        Projection place;
        VEQTYV3Point point;
        bool isPlaced = false;
        bool looksAround = false;
    };
    void Follow(const VEQTYV3Point& point, Track& track) const;
    Projection Project(const VEQTYV3Point& point, VEQDynClonablePtr<TYVDynSkinParam> place) const;
    bool Refine(const VEQTYV3Point& point, Projection& place) const;
    Form MeasureCurvatureRates(const Projection& place, double u, double v) const;
    VEQTYV3Vector MeasureBendBeyondBorder(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const;

    VEQDynRef<VEQDynSkin> skin_;
    const VEQDynPhysical* carrier_ = nullptr;

    mutable Track ofBodies_, ofEquations_;
};

/*
 * Lets the rigid bodies that hold a soft body give way to its pull, by a small linear system with
 * six unknowns per body: displacement and turn. Prepare solves the soft system for how far each
 * vertex follows each body. BeginStep joins this with the placements, masses and inertias of the
 * step and factors the result. Yield solves it for the positions of an iteration and shifts them,
 * and EndStep turns the last solution into pushes. Rows of matrix_ and motion_ go by the order of
 * carriers_, six each.
 */
#include "Deformables/SoftBodyCarriers.h"

#include <algorithm>

namespace {

Eigen::Vector3d Export(const VEQTYV3Vector& v) {
    return {v.x, v.y, v.z};
}

VEQTYV3Vector Import(const Eigen::Vector3d& v) {
    return {v.x(), v.y(), v.z()};
}

Eigen::Matrix3d Export(const VEQTYV3x3Matrix& m) {
    // Eigen stores by columns by default; without RowMajor the same buffer would give the
    // transpose.
    return Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(m.GetBuffer());
}

/// Turns into the displacement of a place at the end of the arm.
Eigen::Matrix3d MakeLever(const VEQTYV3Vector& arm) {
    // turn × arm equals −arm × turn, so the negated arm gives a matrix that can stand to the left
    // of the turn.
    return Export(VEQTYV3x3Matrix::CrossProduct(-arm));
}

// Factors of A and of the columns of B in A + B p: the place (2, 0, 5) gives {1, 2, 0, 5}.
std::array<double, 4> GetColumns(const VEQTYV3Vector& place) {
    return {1.0, place.x, place.y, place.z};
}

}  // namespace

// Has to run again when fixes, strengths or the system's matrix change, as the later steps only
// reuse follows and stiffness_.
void SoftBodyCarriers::Prepare(const FixConstraints& fixes, ProjectiveSystem& system, VertexVectors& pulls) {
    carriers_.clear();
    for (int i = 0; i < fixes.GetNb(); ++i) {
        VEQDynPhysical* body = fixes.GetBody(i);
        if (!body) continue;
        auto carrier = std::ranges::find(carriers_, body, &Carrier::body);
        // Fixes on the same body share one carrier; those without a body get none.
        if (carrier == carriers_.end()) carrier = carriers_.insert(carrier, {body, {}, {}, {}, {}, {}});
        carrier->fixes.push_back(i);
    }
    VertexVectors follows(pulls);
    for (Carrier& carrier : carriers_) {
        carrier.follows.resize(pulls.size());
        const auto solve = [&](auto getPull) {
            std::fill(pulls.begin(), pulls.end(), VEQTYV3Vector());
            std::fill(follows.begin(), follows.end(), VEQTYV3Vector());
            for (const int i : carrier.fixes)
                pulls[static_cast<std::size_t>(fixes.GetVertices(i)[0])] += fixes.GetStrength(i) * getPull(i);
            system.Solve(pulls, follows);
        };
        // A unit shift along x is enough for A: the share is a plain number that Yield applies to
        // all three coordinates.
        solve([](int) { return VEQTYV3Vector(1, 0, 0); });
        for (std::size_t v = 0; v < follows.size(); ++v)
            carrier.follows[v][0] = follows[v].x;
        // The three coordinates of the body point serve as separate right sides, so one solve
        // gives the shares for all columns of B.
        solve([&](int i) { return fixes.GetBodyPoint(i); });
        for (std::size_t v = 0; v < follows.size(); ++v)
            std::copy_n(&follows[v].x, 3, &carrier.follows[v][1]);
    }

    // One block for each ordered pair of carriers, row by row; BeginStep reads them in the same
    // nesting.
    stiffness_.assign(carriers_.size() * carriers_.size(), Eigen::Matrix4d::Zero());
    auto block = stiffness_.begin();
    for (const Carrier& carrier : carriers_) {
        for (const Carrier& other : carriers_) {
            for (const int i : carrier.fixes) {
                const std::array<double, nbColumns> own = GetColumns(fixes.GetBodyPoint(i));
                const auto& follow = other.follows[static_cast<std::size_t>(fixes.GetVertices(i)[0])];
                for (std::size_t a = 0; a < nbColumns; ++a) {
                    for (std::size_t b = 0; b < nbColumns; ++b) {
                        // What is left of the stretch after the soft body has followed. With
                        // strength 10, own factors of 1 and a share of 0.75, the carrier's own
                        // block gets 10 · (1 − 0.75) = 2.5; for another carrier with share 0.25 it
                        // is −2.5.
                        const double stretch = (&other == &carrier ? own[b] : 0.0) - follow[b];
                        (*block)(static_cast<int>(a), static_cast<int>(b)) += fixes.GetStrength(i) * own[a] * stretch;
                    }
                }
            }
            ++block;
        }
    }
}

void SoftBodyCarriers::BeginStep(const DeformableView& view, double h) {
    const auto isPushable = [](const Carrier& carrier) { return DeformableView::IsPushable(carrier.body); };
    isActive_ = std::ranges::any_of(carriers_, isPushable);
    if (!isActive_) return;
    for (Carrier& carrier : carriers_) {
        carrier.placement = view.See(*carrier.body);
        carrier.centre = view.FromWorld(carrier.body->GetState().comPosition);
        for (std::size_t c = 0; c < nbColumns; ++c) {
            // A place R p + t moves by the displacement plus turn × (t − centre) plus p's
            // coordinates times turn × the columns of R. This is linear in the turn, so it holds
            // for small turns.
            const VEQTYV3Vector arm = c == 0 ? carrier.placement.GetVector() - carrier.centre
                                             : carrier.placement.GetMatrix().GetColumn(static_cast<int>(c) - 1);
            carrier.columns[c].leftCols<3>() = (c == 0 ? 1.0 : 0.0) * Eigen::Matrix3d::Identity();
            carrier.columns[c].rightCols<3>() = MakeLever(arm);
        }
    }

    const auto size = static_cast<Eigen::Index>(6 * carriers_.size());
    matrix_.setZero(size, size);
    const Eigen::Matrix4d* stiffness = stiffness_.data();
    Eigen::Index row = 0;
    for (const Carrier& carrier : carriers_) {
        Eigen::Index column = 0;
        for (const Carrier& other : carriers_) {
            for (std::size_t a = 0; a < nbColumns; ++a) {
                for (std::size_t b = 0; b < nbColumns; ++b) {
                    matrix_.block<6, 6>(row, column) += (*stiffness)(static_cast<int>(a), static_cast<int>(b)) *
                                                        carrier.columns[a].transpose() * other.columns[b];
                }
            }
            column += 6;
            ++stiffness;
        }
        row += 6;
    }
    row = 0;
    for (const Carrier& carrier : carriers_) {
        if (isPushable(carrier)) {
            // Inertia as a stiffness over the step: mass 2 and h = 0.1 add 200 to the diagonal.
            matrix_.block<3, 3>(row, row) += view.GetMass(*carrier.body) / (h * h) * Eigen::Matrix3d::Identity();
            matrix_.block<3, 3>(row + 3, row + 3) += Export(view.GetInertia(*carrier.body)) / (h * h);
        } else {
            // A body that can't be pushed keeps its six rows, so that offsets stay valid. With the
            // identity here and zeros on the right side its motion comes out as 0; clearing the
            // columns too keeps the matrix symmetric for the Cholesky factor.
            matrix_.middleRows<6>(row).setZero();
            matrix_.middleCols<6>(row).setZero();
            matrix_.block<6, 6>(row, row).setIdentity();
        }
        row += 6;
    }
    factor_.compute(matrix_);
    // When factoring fails, Yield and EndStep leave everything as it is for this step.
    isActive_ = factor_.info() == Eigen::Success;
}

// Expects positions solved with the bodies at their placements from BeginStep. The motion is
// therefore counted from the start of the step and found anew in each call, not summed up.
void SoftBodyCarriers::Yield(const FixConstraints& fixes, VertexVectors& x) {
    if (!isActive_) return;
    motion_.setZero(matrix_.rows());
    Eigen::Index row = 0;
    for (const Carrier& carrier : carriers_) {
        for (const int i : carrier.fixes) {
            if (!DeformableView::IsPushable(carrier.body)) break;
            const VEQTYV3Vector place = carrier.placement * fixes.GetBodyPoint(i);
            const VEQTYV3Vector pull =
                fixes.GetStrength(i) * (x[static_cast<std::size_t>(fixes.GetVertices(i)[0])] - place);
            motion_.segment<3>(row) += Export(pull);
            // The turning part is taken about the centre of mass, as the levers in BeginStep are.
            motion_.segment<3>(row + 3) += Export(Cross(place - carrier.centre, pull));
        }
        row += 6;
    }
    factor_.solveInPlace(motion_);
    row = 0;
    for (const Carrier& carrier : carriers_) {
        VEQTYV3Vector moves[nbColumns];
        for (std::size_t c = 0; c < nbColumns; ++c)
            moves[c] = Import(carrier.columns[c] * motion_.segment<6>(row));
        // Goes through all vertices, not only the fixed ones, since the whole soft body follows a
        // moved carrier.
        for (std::size_t v = 0; v < x.size(); ++v) {
            for (std::size_t c = 0; c < nbColumns; ++c)
                x[v] += carrier.follows[v][c] * moves[c];
        }
        row += 6;
    }
}

// Needs a Yield since BeginStep, because motion_ is renewed only there.
void SoftBodyCarriers::EndStep(const DeformableView& view, double h) {
    Eigen::Index row = 0;
    for (const Carrier& carrier : carriers_) {
        if (isActive_ && DeformableView::IsPushable(carrier.body)) {
            const VEQTYV3Vector way = Import(motion_.segment<3>(row)), turn = Import(motion_.segment<3>(row + 3));
            // Way over h is a velocity, so this is a momentum: mass 2 moved by 0.01 in h = 0.02
            // gives 1.
            view.Push(*carrier.body, {view.GetMass(*carrier.body) / h * way, view.GetInertia(*carrier.body) * turn / h},
                      h);
        }
        row += 6;
    }
}

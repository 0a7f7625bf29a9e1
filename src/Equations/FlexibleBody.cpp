/*
 * Holds the inertia, stiffness, damping and node shapes of a deformable body in implementation
 * units and turns them into the forces that a given motion takes. Make copies the descriptor's
 * matrices once, and IsUpToDate tells later whether that copy still matches its sources.
 * ComputeForces first has ComputeInertia work out what depends on the mode amplitudes q, then adds
 * up the equations of the body and of its modes. Nodes have the same kinematics twice: as numbers
 * in GetPlacement and ComputeTwists, and as function graphs in BuildNodeMotion. The free function
 * FlexibleForces at the end puts ComputeForces into the function graph as a single node with exact
 * derivatives.
 */
#include "Equations/FlexibleBody.h"

#include <algorithm>

#include <TYVDynamics/TYVDynObject.h>

#include "Frame/UnitScaling.h"
#include "FunctionGraph/VEQDynOperatorNode.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/VEQDynPhysical.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

using Descriptor = VEQDynFlexibleDescriptor;

VEQTYV3Vector ReadRow(const VEQDynMathDenseMatrix& m, int row, int firstColumn = 0) {
    return {m(row, firstColumn), m(row, firstColumn + 1), m(row, firstColumn + 2)};
}

/// The form C with ω · C ω = c · (ωx², ωy², ωz², ωx ωy, ωy ωz, ωz ωx).
VEQTYV3x3Matrix ReadForm(const VEQDynMathDenseMatrix& m, int row, int firstColumn = 0) {
    // The mixed terms are halved because a symmetric matrix counts each of them twice: a
    // coefficient 4 of ωx ωy becomes 2 at (0, 1) and 2 at (1, 0), which add up to 4 again in ω · C
    // ω.
    const auto c = [&](int k) { return k < 3 ? m(row, firstColumn + k) : 0.5 * m(row, firstColumn + k); };
    return {c(0), c(3), c(5), c(3), c(1), c(4), c(5), c(4), c(2)};
}

// A block without a constant part has no size at all, so this also serves as the null test before
// m0 is read.
bool HasSize(const VEQRealTaylorMatrix& matrix, int rows, int columns) {
    return matrix.m0 && matrix.m0->GetMatrix().GetNbRows() == rows && matrix.m0->GetMatrix().GetNbColumns() == columns;
}

// Pointer and revision together show both a matrix that was replaced and one that was changed in
// place. A missing matrix is listed too, with a null pointer, so that one added later makes a
// difference. The order of the entries must stay fixed, since IsUpToDate compares the lists
// element by element.
std::vector<std::pair<const void*, Revision>> ListSources(const VEQDynFlexibleDescriptor& descriptor) {
    std::vector<std::pair<const void*, Revision>> sources;
    const auto add = [&](const VEQDynRealMatrix* matrix) {
        sources.emplace_back(matrix, matrix ? matrix->GetRevision() : Revision());
    };
    const auto addBoth = [&](const VEQRealTaylorMatrix& matrix) {
        add(matrix.m0.Get());
        add(matrix.m1.Get());
    };
    for (int i = 0; i < Descriptor::nbBlocks; ++i)
        addBoth(descriptor.GetBlock(static_cast<Descriptor::Block>(i)));
    for (int i = 0; i < descriptor.GetNbNodes(); ++i) {
        addBoth(descriptor.GetNode(i)->GetPhi());
        addBoth(descriptor.GetNode(i)->GetPsi());
    }
    sources.emplace_back(nullptr, descriptor.GetStructuralRevision());
    return sources;
}

/// Lengths and masses of the host in implementation units.
std::pair<double, double> GetUnits(const VEQDynFlexibleDescriptor& descriptor) {
    // A descriptor without a public object has no factory to ask for scales, so its numbers are
    // taken as they are.
    const TYVDynObject* object = descriptor.GetPublicObject();
    return object
               ? std::pair(object->GetTYVDynFactory()->GetScaleDistance(), object->GetTYVDynFactory()->GetScaleMass())
               : std::pair(1.0, 1.0);
}

}  // namespace

// Make reads the constant parts of the blocks without testing them for null, so it relies on this
// check of the sizes coming first.
bool FlexibleBody::IsFlexible(const VEQDynPhysical& physical) {
    const VEQDynFlexibleDescriptor* descriptor = physical.GetFlexibleDescriptor();
    return descriptor && descriptor->GetNbModes() > 0 && descriptor->HasSizesFor(descriptor->GetNbModes());
}

// Null for a body that is not flexible. The result is a snapshot: later changes in the descriptor
// do not reach it, and a new one has to be made when IsUpToDate says false.
std::shared_ptr<const FlexibleBody> FlexibleBody::Make(const VEQDynPhysical& physical) {
    if (!IsFlexible(physical)) return nullptr;
    const VEQDynFlexibleDescriptor* descriptor = physical.GetFlexibleDescriptor();
    std::shared_ptr<FlexibleBody> body(new FlexibleBody);
    const int n = body->nbModes_ = descriptor->GetNbModes();
    const auto& [length, massUnit] = GetUnits(*descriptor);
    body->length_ = length;
    body->massUnit_ = massUnit;
    body->mass_ = massUnit * descriptor->GetMass();
    body->sources_ = ListSources(*descriptor);

    // Each coefficient is scaled by its mass and length units and divided by the mode unit once
    // per mode it belongs to. With length 0.01, mass unit 2 and mode unit 0.5, mode is 2, moment
    // 0.02 and energy 0.0002; this gives momentOfMode 0.04, energyOfMode 0.0004 and energyOfPair
    // 0.0008.
    const double mode = 1.0 / body->GetModeUnit(), moment = massUnit * length, energy = moment * length;
    const double momentOfMode = moment * mode, energyOfMode = energy * mode, energyOfPair = energyOfMode * mode;
    const auto block = [&](Descriptor::Block which) -> const VEQRealTaylorMatrix& {
        return descriptor->GetBlock(which);
    };
    const auto constant = [&](Descriptor::Block which) -> const VEQDynMathDenseMatrix& {
        return block(which).m0->GetMatrix();
    };
    for (int i = 0; i < n; ++i) {
        Mode own{momentOfMode * ReadRow(constant(Descriptor::eCt), i),
                 energyOfMode * ReadRow(constant(Descriptor::eCr), i), VEQTYV3x3Matrix(0.0),
                 energyOfMode * ReadForm(constant(Descriptor::eOe), i)};
        // The block has three rows and three columns for each mode, side by side. For mode i = 2,
        // k = 5 reads row 1, column 8 into element (1, 2).
        for (int k = 0; k < 9; ++k)
            own.gyroscopic(k / 3, k % 3) = energyOfMode * constant(Descriptor::eGr)(k / 3, 3 * i + k % 3);
        body->modes_.push_back(own);
        // Pairs are stored row by row, j running fastest. ComputeInertia and ComputeForces step
        // through them with one running pointer, so their loops must keep this order.
        for (int j = 0; j < n; ++j) {
            Pair pair{energyOfPair * constant(Descriptor::eMe)(i, j),
                      energyOfPair * constant(Descriptor::eKe)(i, j),
                      energyOfPair * constant(Descriptor::eDe)(i, j),
                      {},
                      {},
                      energyOfPair * ReadRow(constant(Descriptor::eGe), i, 3 * j),
                      VEQTYV3x3Matrix(0.0)};
            // The first-order parts are optional. Where one is missing, its terms stay zero, and
            // the deformation does not change that coefficient. Their columns come in groups for
            // each mode j: three for a vector, six for a form.
            if (const auto& m1 = block(Descriptor::eCt).m1)
                pair.momentum = momentOfMode * mode * ReadRow(m1->GetMatrix(), i, 3 * j);
            if (const auto& m1 = block(Descriptor::eCr).m1)
                pair.spin = energyOfPair * ReadRow(m1->GetMatrix(), i, 3 * j);
            if (const auto& m1 = block(Descriptor::eOe).m1)
                pair.centrifugal = energyOfPair * ReadForm(m1->GetMatrix(), i, 6 * j);
            body->pairs_.push_back(pair);
        }
    }
    // ReadInertia has to come after the loops above, because without any moments of inertia it
    // rewrites the modes and pairs filled there.
    body->ReadNodes(*descriptor);
    body->ReadInertia(physical);
    // The bits are read once for each body made, so a change of the variable does not affect
    // bodies that exist already.
    body->leftOut_ = VEQTYVGetEnvI(Listed("VEQDynDisableFlexMatrix"));
    body->TellLeftOut();
    return body;
}

// Whether ReadInertia finds moments of inertia or has to treat the mass as a single point. Without
// an inertia object the body must have a descriptor, which is not tested here.
bool FlexibleBody::HasInertia(const VEQDynPhysical& physical) {
    return physical.GetInertia() || HasSize(physical.GetFlexibleDescriptor()->GetBlock(Descriptor::eJ), 3, 3);
}

// Mass moment and moments of inertia of the undeformed body, about the origin of its frame. Each
// is taken from the descriptor's block if that has the right size, otherwise from the inertia
// object. Block values are scaled from host units; those of the inertia object are used unscaled.
void FlexibleBody::ReadInertia(const VEQDynPhysical& physical) {
    const Descriptor& descriptor = *physical.GetFlexibleDescriptor();
    const VEQDynInertia* inertia = physical.GetInertia();
    const double moment = massUnit_ * length_, energy = moment * length_;
    // Moments of inertia of a point mass about the origin, m (|r|² 1 - r rᵀ). A mass of 2 at (3,
    // 0, 0) gives 18 · 1 minus 18 at (0, 0), that is the diagonal (0, 18, 18).
    const auto addPoint = [this](double mass, const VEQTYV3Vector& at) {
        const double square = mass * at.SquareNorm();
        inertia_ += VEQTYV3x3Matrix::Diagonal(square, square, square) - VEQTYV3x3Matrix::OuterProduct(mass * at, at);
    };
    if (HasSize(descriptor.GetBlock(Descriptor::eMdCM), 3, 1)) {
        const VEQDynMathDenseMatrix& m = descriptor.GetBlock(Descriptor::eMdCM).m0->GetMatrix();
        moment_ = moment * VEQTYV3Vector(m(0, 0), m(1, 0), m(2, 0));
    } else if (inertia) {
        moment_ = mass_ * inertia->GetCenterOfGravity();
    }
    if (HasSize(descriptor.GetBlock(Descriptor::eJ), 3, 3)) {
        const VEQDynMathDenseMatrix& m = descriptor.GetBlock(Descriptor::eJ).m0->GetMatrix();
        for (int k = 0; k < 9; ++k)
            inertia_(k / 3, k % 3) = energy * m(k / 3, k % 3);
    } else if (inertia) {
        // The principal moments are turned from their own axes into those of the body, and then
        // moved from the center of gravity to the origin by adding the whole mass as a point
        // there.
        const VEQTYV3x3Matrix axes = inertia->GetPrincipalAxes().GetMatrix();
        const VEQTYV3Vector& moments = inertia->GetPrincipalMoments();
        inertia_ = axes * VEQTYV3x3Matrix::Diagonal(moments.x, moments.y, moments.z) * axes.Transpose();
        addPoint(inertia->GetMass(), inertia->GetCenterOfGravity());
    } else {
        // Modes that make a point spin would have it turn with less than no energy.
        const VEQTYV3Vector place = moment_ / mass_;
        // With the mass in one point, the spin of a mode follows from its momentum as place ×
        // momentum. Gyroscopic and centrifugal terms become zero, so ComputeInertia leaves the
        // moments of inertia as they are under deformation. The division needs a mass other than
        // zero.
        const VEQTYV3x3Matrix none(0.0);
        addPoint(mass_, place);
        for (Mode& mode : modes_)
            mode = {mode.momentum, Cross(place, mode.momentum), none, none};
        for (Pair& pair : pairs_)
            pair = {pair.mass, pair.stiffness, pair.damping, pair.momentum, Cross(place, pair.momentum), {}, none};
    }
}

// A term is reported when one of its bits is set. The first three share their mask, so either of
// eOnModes and eOnBody prints all three names.
void FlexibleBody::TellLeftOut() const {
    const std::pair<int, const char*> terms[] = {{eOnModes | eOnBody, "CtdvCrdw"},  {eOnModes | eOnBody, "Ct_T_qeV3"},
                                                 {eOnModes | eOnBody, "Cr_T_qeV3"}, {eCoriolis, "wtildeCtTdqe"},
                                                 {eGyroscopicOnBody, "GrwV3"},      {eGyroscopicOnModes, "Gedqew"},
                                                 {eCentrifugal, "OeOMEGA"}};
    for (const auto& [term, name] : terms) {
        if (leftOut_ & term) PrintOut("[info] Disable the flex force part %s\n", name);
    }
}

// The exact comparison of floating-point numbers works because Make forms the same products from
// the same inputs. The null test must come first, as everything after it reads the descriptor.
bool FlexibleBody::IsUpToDate(const VEQDynPhysical& physical) const {
    const VEQDynFlexibleDescriptor* descriptor = physical.GetFlexibleDescriptor();
    if (!descriptor || descriptor->GetNbModes() != nbModes_ || GetUnits(*descriptor) != std::pair(length_, massUnit_) ||
        descriptor->GetMass() * massUnit_ != mass_ || ListSources(*descriptor) != sources_)
        return false;
    return std::ranges::all_of(nodes_, [](const Node& node) { return node.node->GetRestPlacement() == node.rest; });
}

/// Everything here follows from u = Σ φ_i q_i, the displacement of the mass: what changes the moments of inertia is
/// what the centrifugal forces come from.
void FlexibleBody::ComputeInertia(const double* q, Inertia& result) const {
    // The factor ½ in the mass moment makes its derivative by q_i equal to momenta[i] when the
    // pairs are symmetric. With one mode of momentum 3, a pair momentum of 4 and q = 0.5,
    // momenta[0] is 3 + 2 = 5, while the moment grows by 0.5 · (3 + 1) = 2.
    result.moment = moment_;
    result.inertia = inertia_;
    result.momenta.resize(modes_.size());
    result.spins.resize(modes_.size());
    const Pair* pair = pairs_.data();
    for (std::size_t i = 0; i < modes_.size(); ++i) {
        const Mode& mode = modes_[i];
        VEQTYV3Vector momentum, spin;
        VEQTYV3x3Matrix centrifugal = mode.centrifugal;
        for (int j = 0; j < nbModes_; ++j, ++pair) {
            momentum += q[j] * pair->momentum;
            spin += q[j] * pair->spin;
            centrifugal += 0.5 * q[j] * pair->centrifugal;
        }
        result.momenta[i] = mode.momentum + momentum;
        result.spins[i] = mode.spin + spin;
        result.moment += q[i] * (mode.momentum + 0.5 * momentum);
        // The inertia falls by 2 q_i (C_i + ½ Σ C_ij q_j). Half its derivative by q_i, with the
        // sign turned, is the form that ComputeForces puts between w and w as the centrifugal
        // force, so both must use the same sign and factors.
        result.inertia -= 2.0 * q[i] * centrifugal;
    }
}

// Forces needed for a given motion. The input holds angular velocity, velocity, angular
// acceleration and acceleration of the body's frame, three numbers each, then from firstMode on
// the amplitudes, rates and accelerations of the modes. The output must have room for 6 + nbModes_
// numbers: torque, force, then one for each mode. Intermediate results go into work_, so calls on
// the same body must not overlap.
void FlexibleBody::ComputeForces(const double* motion, double* forces) const {
    const auto read = [&](int first) { return VEQTYV3Vector(motion[first], motion[first + 1], motion[first + 2]); };
    // The acceleration comes in as the derivative of the velocity's components in the moving
    // frame; w × v makes it the acceleration of the origin itself.
    const VEQTYV3Vector w = read(0), v = read(3), turning = read(6), a = read(9) + Cross(w, v);
    const double *q = motion + firstMode, *rates = q + nbModes_, *accelerations = rates + nbModes_;
    ComputeInertia(q, work_);
    // Switched-off terms are multiplied by 0 instead of being skipped, which keeps a single path
    // through the sums below.
    const auto keep = [this](int term) { return leftOut_ & term ? 0.0 : 1.0; };
    const double coupling = AreModesCoupled() ? 1.0 : 0.0, coriolis = 2.0 * keep(eCoriolis),
                 onBody = keep(eGyroscopicOnBody), onModes = keep(eGyroscopicOnModes), spread = keep(eCentrifugal);

    // The share of a rigid body with the current mass moment and inertia: both are taken about the
    // frame's origin, which need not be the center of gravity, hence the terms that couple force
    // with turning and torque with a.
    VEQTYV3Vector force = mass_ * a + Cross(turning, work_.moment) + Cross(w, Cross(w, work_.moment)),
                  torque = Cross(work_.moment, a) + work_.inertia * turning + Cross(w, work_.inertia * w);
    const Pair* pair = pairs_.data();
    for (int i = 0; i < nbModes_; ++i) {
        const Mode& mode = modes_[i];
        const VEQTYV3Vector &momentum = work_.momenta[i], &spin = work_.spins[i];
        // What the motion of the frame asks of this mode. Inertia, stiffness and damping between
        // the modes are added in the inner loop and are not subject to any switch.
        double sum = coupling * (Dot(momentum, a) + Dot(spin, turning)) + spread * Dot(w, mode.centrifugal * w);
        VEQTYV3Vector change;
        for (int j = 0; j < nbModes_; ++j, ++pair) {
            const VEQTYV3Vector centrifugal = pair->centrifugal * w;
            sum += pair->mass * accelerations[j] + pair->stiffness * q[j] + pair->damping * rates[j] +
                   onModes * rates[j] * Dot(pair->gyroscopic, w) + spread * q[j] * Dot(w, centrifugal);
            // Rate at which the deformation changes this mode's momentum. Multiplied by rates[i]
            // below, it gives the part of the force that is quadratic in the rates.
            change += rates[j] * pair->momentum;
            // What the deformation itself adds to the gyroscopic torque.
            torque -= (rates[i] * q[j] + q[i] * rates[j]) * centrifugal;
        }
        // The cross product in the torque takes just what the deformation has added to the spin, Σ
        // q_j pair->spin; it is zero in the undeformed body.
        force += coupling * accelerations[i] * momentum + rates[i] * (coriolis * Cross(w, momentum) + change);
        torque +=
            coupling * accelerations[i] * spin + onBody * rates[i] * (mode.gyroscopic * w + Cross(w, spin - mode.spin));
        forces[6 + i] = sum;
    }
    // Torque goes before force, in the order of the spatial vectors from which the motion was
    // read.
    std::copy_n(&torque.x, 3, forces);
    std::copy_n(&force.x, 3, forces + 3);
}

// Nodes

void FlexibleBody::ReadNodes(const VEQDynFlexibleDescriptor& descriptor) {
    for (int i = 0; i < descriptor.GetNbNodes(); ++i) {
        const VEQDynFlexibleNode* node = descriptor.GetNode(i);
        // A node counts as still until some mode moves or turns it. Its two empty lists get one
        // entry for each mode, in mode order.
        nodes_.push_back({node, node->GetRestPlacement(), {}, {}, true});
        for (int k = 0; k < nbModes_; ++k) {
            const auto read = [&](const VEQRealTaylorMatrix& shapes) {
                const VEQDynMathDenseMatrix& m = shapes.m0->GetMatrix();
                return VEQTYV3Vector(m(0, k), m(1, k), m(2, k));
            };
            // Displacements are lengths and are scaled as such; turns are angles and need the mode
            // unit only.
            nodes_.back().displacements.push_back(length_ / GetModeUnit() * read(node->GetPhi()));
            nodes_.back().turns.push_back(1.0 / GetModeUnit() * read(node->GetPsi()));
            nodes_.back().isStill &=
                nodes_.back().displacements.back() == VEQTYV3Vector() && nodes_.back().turns.back() == VEQTYV3Vector();
        }
    }
}

// Index for the other node methods, or -1. A node that no mode moves gives -1 as well, so callers
// can treat it like any frame fixed to the body.
int FlexibleBody::FindNode(const VEQDynPositionableNode* frame) const {
    const auto found = std::ranges::find_if(nodes_, [&](const Node& node) { return node.node == frame; });
    return found == nodes_.end() || found->isStill ? -1 : static_cast<int>(found - nodes_.begin());
}

// Half the turn that the modes add up to, as a Rodrigues vector: its length is the tangent of half
// the angle of rotation.
VEQTYV3Vector FlexibleBody::GetTurn(const Node& node, const double* q) const {
    VEQTYV3Vector g;
    for (std::size_t k = 0; k < modes_.size(); ++k)
        g += 0.5 * q[k] * node.turns[k];
    return g;
}

VEQTYVTransformation FlexibleBody::GetPlacement(int number, const double* q) const {
    const Node& node = nodes_[number];
    const VEQTYV3Vector g = GetTurn(node, q);
    const VEQTYV3x3Matrix cross = VEQTYV3x3Matrix::CrossProduct(g);
    VEQTYV3Vector position = node.rest.GetVector();
    for (std::size_t k = 0; k < modes_.size(); ++k)
        position += q[k] * node.displacements[k];
    // The default matrix is the identity. For g = (0, 0, 1) the factor is 1 and the result takes x
    // to y and y to -x, a quarter turn about z. The formula gives a true rotation for any g,
    // without sines or a special case at zero.
    const VEQTYV3x3Matrix turn = VEQTYV3x3Matrix() + 2.0 / (1.0 + g.SquareNorm()) * (cross + cross * cross);
    return {position, turn * node.rest.GetMatrix()};
}

// Measured from the rest placement and in the host's length unit. Multiplying by the transposed
// rest matrix leaves just the turn due to the modes, from which the Euler angles are taken.
std::array<double, 6> FlexibleBody::GetDisplacement(int number, const double* q) const {
    const VEQTYVTransformation& rest = GetRestPlacement(number);
    const VEQTYVTransformation placement = GetPlacement(number, q);
    const VEQTYV3Vector way = (placement.GetVector() - rest.GetVector()) / length_;
    std::array<double, 6> displacement{way.x, way.y, way.z};
    (placement.GetMatrix() * rest.GetMatrix().Transpose())
        .GetEulerAngles(displacement[3], displacement[4], displacement[5]);
    return displacement;
}

// Angular velocity and velocity of the node for a rate of one in each mode, in the axes of the
// body. The angular part is 2 / (1 + g²) · (g' + g × g') with g' = ½ ψ, which is why the scale has
// no 2 here. BuildNodeMotion has a minus before the cross product because it uses the node's own
// axes.
void FlexibleBody::ComputeTwists(int number, const double* q, std::vector<Twist>& twists) const {
    const Node& node = nodes_[number];
    const VEQTYV3Vector g = GetTurn(node, q);
    const double scale = 1.0 / (1.0 + g.SquareNorm());
    twists.clear();
    for (std::size_t k = 0; k < modes_.size(); ++k)
        twists.push_back({scale * (node.turns[k] + Cross(g, node.turns[k])), node.displacements[k]});
}

// Relative to the body and in its axes. The amplitudes are not needed, since the displacement is
// linear in them.
VEQTYV3Vector FlexibleBody::GetVelocity(int node, const double* rates) const {
    VEQTYV3Vector velocity;
    for (std::size_t k = 0; k < modes_.size(); ++k)
        velocity += rates[k] * nodes_[node].displacements[k];
    return velocity;
}

// Each mode is looked at alone, as the root of its diagonal stiffness over its mass: 400 and 4
// give 10. Coupling between modes is ignored, so this is an estimate when the matrices are not
// diagonal. Without any positive ratio the result is 0.
double FlexibleBody::GetFastestRate() const {
    double square = 0.0;
    for (int i = 0; i < nbModes_; ++i)
        square = std::max(square, pairs_[Index(i, i)].stiffness / pairs_[Index(i, i)].mass);
    return std::sqrt(square);
}

// The angle to first order, 2 |g|. It exceeds the angle of the rotation actually applied, 2 atan
// |g|: for |g| = 1 it gives 2 instead of about 1.57.
double FlexibleBody::GetLargestTurn(const double* q) const {
    double largest = 0.0;
    for (const Node& node : nodes_)
        largest = std::max(largest, 2.0 * GetTurn(node, q).Norm());
    return largest;
}

// Largest effect of a unit amplitude on any node, with lengths and angles compared as plain
// numbers. Zero when the body has no nodes.
double FlexibleBody::GetModeSize(int mode) const {
    double largest = 0.0;
    for (const Node& node : nodes_) {
        const std::size_t k = mode;
        largest = std::max({largest, node.displacements[k].Norm(), node.turns[k].Norm()});
    }
    return largest;
}

namespace {

using VectorPtr = VEQDynFunctionPtr<VEQDynVector3Function>;

// Zero vectors are left out to keep the graph small; if none is left, the sum is the constant
// zero. There must be a factor for each vector.
VectorPtr Sum(VEQDynFunctionFactory& factory, const std::vector<VEQTYV3Vector>& vectors, const VariablePtr* factors) {
    VectorPtr sum = Constant(factory, VEQTYV3Vector());
    for (std::size_t i = 0; i < vectors.size(); ++i) {
        if (!(vectors[i] == VEQTYV3Vector())) sum += factors[i] * Constant(factory, vectors[i]);
    }
    return sum;
}

}  // namespace

/// The turn is the rotation with the Rodrigues vector g = ½ Σ ψ_i q_i: to first order what the modes say, and a
/// rotation for any deformation.
JointMotion FlexibleBody::BuildNodeMotion(VEQDynFunctionFactory& factory, int number, const VariablePtr* positions,
                                          const VariablePtr* rates) const {
    // Unlike GetPlacement, this gives the motion relative to the node's rest placement. Shapes are
    // therefore turned into the rest axes first, and the ½ of g is already contained in turns.
    const Node& node = nodes_[number];
    std::vector<VEQTYV3Vector> displacements, turns;
    for (std::size_t k = 0; k < modes_.size(); ++k) {
        displacements.push_back(node.rest.GetMatrix().MultTranspose(node.displacements[k]));
        turns.push_back(0.5 * node.rest.GetMatrix().MultTranspose(node.turns[k]));
    }
    const VectorPtr g = Sum(factory, turns, positions), gRate = Sum(factory, turns, rates);
    const RealPtr scale = 2.0 / (1.0 + g * g);
    // Applies the rotation of GetPlacement to one vector, with g × (g × e) in place of the squared
    // matrix. The images of the three unit axes make up the rotation.
    const auto turn = [&](const VEQTYV3Vector& axis) {
        const VectorPtr e = Constant(factory, axis), across = g ^ e;
        return e + scale * (across + (g ^ across));
    };
    const auto rotation = Matrix(turn({1, 0, 0}), turn({0, 1, 0}), turn({0, 0, 1}));
    const auto back = Transpose(rotation);
    JointMotion motion{Placement(rotation, Sum(factory, displacements, positions)), {}, nullptr, nullptr};
    motion.placement->SetName("nodeplacement." + node.node->GetUniqueStringId());
    constexpr auto eMotion = VEQDynRRSpatialVector::eMotion;
    // One axis for each mode: the node's motion at a rate of one, in its own turned axes. Weighted
    // with the rates, the axes add up to the velocity formed below, so the two must be changed
    // together.
    for (std::size_t k = 0; k < modes_.size(); ++k) {
        const VectorPtr half = Constant(factory, turns[k]);
        motion.axes.push_back(
            SpatialVector(scale * (half - (g ^ half)), back * Constant(factory, displacements[k]), eMotion));
    }
    const VectorPtr spin = scale * (gRate - (g ^ gRate)), velocity = back * Sum(factory, displacements, rates);
    motion.velocity = SpatialVector(spin, velocity, eMotion);
    // The acceleration that remains when the modes do not accelerate. As g' × g' is zero, the spin
    // changes only through scale, whose derivative is -scale² (g · g'); the velocity changes
    // because the axes it is expressed in turn with the node.
    motion.bias = SpatialVector(-(scale * (g * gRate)) * spin, -(spin ^ velocity), eMotion);
    return motion;
}

namespace Operation {

namespace {

struct FlexibleForces : StarRule<eCurveEvaluator, MathDenseVector, Real> {
    std::shared_ptr<const FlexibleBody> body;

    explicit FlexibleForces(std::shared_ptr<const FlexibleBody> b) : body(std::move(b)) {}
    // Operators on the same body count as equal. The shared pointer keeps the body alive, so its
    // address cannot pass to another one while this key is in use.
    auto Key() const { return std::tuple(static_cast<const void*>(body.get())); }
    static VEQTYVString Name() { return "FlexibleForces"; }
    void Value(const VEQDynValues<Real>& values, VEQDynMathDenseVector& result) const {
        motion_.resize(values.Size());
        for (int i = 0; i < values.Size(); ++i)
            motion_[i] = values[i];
        if (result.GetSize() == 0) result.Init(6 + body->GetNbModes());
        body->ComputeForces(motion_.data(), result.GetBuffer());
    }
    /// The forces are polynomials of the fourth degree, of which differences of fourth order give the exact
    /// derivatives.
    Ptr<MathDenseVector> Derivative(const Ptr<MathDenseVector>& self, std::span<const Ptr<Real>> motion,
                                    std::span<const Ptr<Real>> change) const {
        // The steps can be as large as 1 because the formula has no error up to the fourth degree.
        // For f = h, near is 2 and far is 4, giving 4/3 - 1/3 = 1; for f = h³, they are 2 and 16,
        // giving 4/3 - 4/3 = 0, the derivative at h = 0.
        const auto at = [&](double h) {
            std::vector<Ptr<Real>> moved;
            for (std::size_t i = 0; i < motion.size(); ++i)
                moved.push_back(motion[i] + h * change[i]);
            return CreateStarOperatorNode(self->GetFactory(), *this, std::span<const Ptr<Real>>(moved));
        };
        const Ptr<MathDenseVector> near = at(1.0) - at(-1.0), far = at(2.0) - at(-2.0);
        VEQTYVArray<Ptr<Real>> derivatives;
        for (int i = 0; i < 6 + body->GetNbModes(); ++i)
            derivatives.Append(2.0 / 3.0 * near[i] - 1.0 / 12.0 * far[i]);
        return ::MathDenseVector(derivatives);
    }

private:
    mutable std::vector<double> motion_;  // work space
};

}  // namespace

}  // namespace Operation

// Torque, force and mode forces as separate functions that share one node, so the forces are
// computed together. The modes must hold all amplitudes, then all rates, then all accelerations.
std::vector<RealPtr> FlexibleForces(const std::shared_ptr<const FlexibleBody>& body, const SpatialPtr& velocity,
                                    const SpatialPtr& acceleration, const std::vector<RealPtr>& modes) {
    std::vector<RealPtr> motion;
    // This order has to match the offsets that ComputeForces reads: for velocity and then
    // acceleration, the angular part before the linear one.
    for (const SpatialPtr& part : {velocity, acceleration}) {
        for (const VectorPtr& vector : {part->GetW(), part->GetV()}) {
            for (int i = 0; i < 3; ++i)
                motion.push_back(vector[i]);
        }
    }
    motion.insert(motion.end(), modes.begin(), modes.end());
    const auto forces = CreateStarOperatorNode(velocity->GetFactory(), Operation::FlexibleForces(body),
                                               std::span<const RealPtr>(motion));
    std::vector<RealPtr> result;
    for (int i = 0; i < 6 + body->GetNbModes(); ++i)
        result.push_back(forces[i]);
    return result;
}

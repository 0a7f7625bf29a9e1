#include "Solvers/Snapshots/GraphDataStream.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <istream>
#include <iterator>
#include <optional>
#include <ostream>
#include <string>
#include <type_traits>

#include "Frame/Memory/Shortage.h"
#include "Solvers/Snapshots/VEQDynGraphDataModel.h"

namespace {

// Bytes

class ByteWriter {
public:
    static constexpr bool isReading = false;

    template <class T>
    void Number(const T& value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof(T));
    }
    void Require(bool) const {}
    bool HasMore(bool hasMore) const { return hasMore; }
    bool IsSound() const { return true; }

    std::string bytes;
};

/// After the first thing that cannot be right, everything stays as it is.
class ByteReader {
public:
    static constexpr bool isReading = true;

    ByteReader(const char* bytes, std::size_t size) : next_(bytes), end_(bytes + size) {}

    template <class T>
    void Number(T& value) {
        Require(sizeof(T) <= GetNbBytesLeft());
        if (!isSound_) return;
        std::memcpy(&value, next_, sizeof(T));
        next_ += sizeof(T);
    }
    void Require(bool condition) { isSound_ &= condition; }
    bool HasMore(bool) const { return isSound_ && next_ != end_; }
    bool IsSound() const { return isSound_; }
    std::size_t GetNbBytesLeft() const { return end_ - next_; }

private:
    const char* next_;
    const char* end_;
    bool isSound_ = true;
};

/// Of the bytes before it; changes with every one of them (Fowler, Noll and Vo).
std::uint64_t ComputeSeal(const char* bytes, std::size_t size) {
    std::uint64_t seal = 0xcbf29ce484222325;
    for (std::size_t i = 0; i < size; ++i)
        seal = (seal ^ static_cast<unsigned char>(bytes[i])) * 0x100000001b3;
    return seal;
}

// The layout. Reader and writer both run it, so they cannot differ.

template <class Bytes, class... Fields>
void Visit(Bytes& bytes, Fields&... fields) {
    (Field(bytes, fields), ...);
}

template <class Bytes, class Number>
requires std::is_arithmetic_v<Number>
void Field(Bytes& bytes, Number& value) {
    bytes.Number(value);
}
template <class Bytes>
void Field(Bytes& bytes, bool& value) {
    char byte = value;
    bytes.Number(byte);
    bytes.Require(byte == 0 || byte == 1);
    value = byte == 1;
}
template <class Bytes, class Enumeration>
requires std::is_enum_v<Enumeration>
void Field(Bytes& bytes, Enumeration& value) {
    int number = value;
    bytes.Number(number);
    value = static_cast<Enumeration>(number);
}

/// What the layout has and this simulation does not.
template <class Bytes, class T>
void Unused(Bytes& bytes, T value, int count = 1) {
    for (int i = 0; i < count; ++i)
        Field(bytes, value);
}

template <class Bytes, class T>
void Field(Bytes& bytes, std::vector<T>& list) {
    int count = list.size();
    Field(bytes, count);
    if constexpr (Bytes::isReading) {
        list.clear();
        bytes.Require(count >= 0 && static_cast<std::size_t>(count) <= bytes.GetNbBytesLeft());
        for (int i = 0; i < count && bytes.IsSound(); ++i)
            Field(bytes, list.emplace_back());
    } else {
        for (T& entry : list)
            Field(bytes, entry);
    }
}
template <class Bytes, class T, std::size_t size>
void Field(Bytes& bytes, std::array<T, size>& values) {
    for (T& value : values)
        Field(bytes, value);
}
template <class Bytes, class T, std::size_t size>
void Field(Bytes& bytes, T (&values)[size]) {
    for (T& value : values)
        Field(bytes, value);
}
template <class Bytes>
void Field(Bytes& bytes, VEQTYVString& text) {
    std::vector<char> characters(text.GetText().begin(), text.GetText().end());
    Field(bytes, characters);
    if (Bytes::isReading) text = std::string(characters.begin(), characters.end());
}
template <class Bytes, class T>
void Field(Bytes& bytes, std::optional<T>& value) {
    bool exists = value.has_value();
    Field(bytes, exists);
    if (exists && !value) value.emplace();
    if (exists) Field(bytes, *value);
}

template <class Bytes>
void Field(Bytes& bytes, VEQTYV3Vector& v) {
    Visit(bytes, v.x, v.y, v.z);
}
template <class Bytes>
void Field(Bytes& bytes, VEQTYVQuaternion& q) {
    for (int i = 0; i < 4; ++i)
        Field(bytes, q[i]);
}
template <class Bytes>
void Field(Bytes& bytes, VEQTYV3x3Matrix& m) {
    double coefficients[9];
    m.GetCoef(coefficients);
    Field(bytes, coefficients);
    m.SetCoef(coefficients);
}
template <class Bytes>
void Field(Bytes& bytes, VEQTYVTransformation& placement) {
    VEQTYV3x3Matrix rotation = placement.GetMatrix();
    VEQTYV3Vector translation = placement.GetVector();
    Visit(bytes, rotation, translation);
    placement = {translation, rotation};
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynWrench& load) {
    Visit(bytes, load.force, load.torque);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynTwist& motion) {
    Visit(bytes, motion.linear, motion.angular);
}
template <class Bytes>
void Field(Bytes& bytes, VEQTYVMatrix& matrix) {
    int rows = matrix.GetNbRows(), columns = matrix.GetNbColumns();
    Visit(bytes, rows, columns);
    const long long size = static_cast<long long>(rows) * columns;
    if constexpr (Bytes::isReading) {
        bytes.Require(rows >= 0 && columns >= 0 && size <= static_cast<long long>(bytes.GetNbBytesLeft() / 8));
        if (!bytes.IsSound()) return;
        matrix = VEQTYVMatrix(rows, columns);
    }
    for (long long i = 0; i < size; ++i)
        Field(bytes, matrix.GetBuffer()[i]);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::Node& node) {
    Visit(bytes, node.name, node.fixed, node.placement);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynJointDataModel& joint) {
    Visit(bytes, joint.name, joint.jointType, joint.bodyA, joint.bodyB, joint.reversed, joint.jointFlag);
    Visit(bytes, joint.frameA, joint.frameB, joint.nbDof, joint.dofValues0, joint.dofValues1, joint.dofValues2);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::Parameter& parameter) {
    Visit(bytes, parameter.name, parameter.coefficient);
    Visit(bytes, parameter.jointA, parameter.dofA, parameter.jointB, parameter.dofB);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynPrecomputedMatrixProblem& problem) {
    Visit(bytes, problem.numbers, problem.matrix, problem.tables);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynIntegratorDataModel& integrator) {
    VEQDynRRDataForIntegrator& state = integrator.state;
    Visit(bytes, integrator.name, state.time);
    int nbPositions = state.positions.size(), nbVelocities = state.velocities.size();
    int nbLinks = static_cast<int>(integrator.positionOffsets.size()) - 1;
    Visit(bytes, nbPositions, nbVelocities);
    Unused(bytes, 0, 2);
    Visit(bytes, nbLinks, integrator.positionOffsets, integrator.velocityOffsets);
    Visit(bytes, state.positions, state.velocities, state.accelerations);
    Unused(bytes, std::vector<double>(), 2);
}

/// The names are those of `VEQDynDAEIntegratorData`.
template <class Bytes>
void Field(Bytes& bytes, VEQDynDAEDataModel& dae) {
    VEQDynDAEIntegratorData d = dae.data ? *dae.data : VEQDynDAEIntegratorData();
    std::vector<double>& y = d.phi[0];
    int nbEquations = y.size();
    Visit(bytes, dae.name, nbEquations);
    Unused(bytes, 1e-12);
    Unused(bytes, false, 2);
    Unused(bytes, 2);  // tolerances of each variable
    Unused(bytes, true);
    Unused(bytes, false, 2);
    Field(bytes, dae.maxOrder);
    Unused(bytes, 500);
    Unused(bytes, 0.0, 2);  // longest step, first step
    Unused(bytes, 0.33);
    Unused(bytes, 10, 2);
    Unused(bytes, 4);
    Visit(bytes, d.phi, d.psi, d.alpha, d.beta, d.beta, d.sigma, d.gamma);
    Field(bytes, d.c);
    Unused(bytes, false);  // stop time
    Unused(bytes, 0.0);
    int isStarting = d.isStarting;
    Visit(bytes, d.order, d.orderUsed, d.nbEqualSteps, isStarting, d.nbSteps);
    d.isStarting = isStarting != 0;
    Unused(bytes, 0.0);   // first step
    Unused(bytes, 1e-5);  // shortest step
    Visit(bytes, d.factorizedC, d.h, d.hUsed, d.t, d.rateFactor);
    Unused(bytes, 0.0, 7);
    Field(bytes, d.rootTime);
    Visit(bytes, d.nbResiduals, d.nbFactorizations, d.nbCorrectorFailures, d.nbErrorTestFailures);
    Visit(bytes, d.nbRootEvaluations);
    Unused(bytes, 0);
    Unused(bytes, 0.0);
    Unused(bytes, VEQDynDAEIntegratorData::maxOrder);
    Field(bytes, d.wantsMatrix);
    Unused(bytes, false);  // ranges of variables
    Unused(bytes, 0);
    Unused(bytes, 0.0, 5);
    Unused(bytes, 2);
    Unused(bytes, 0, 2);
    Unused(bytes, 1);
    Field(bytes, d.rootValues);
    Unused(bytes, std::vector<double>(), 2);
    Unused(bytes, std::vector<char>());
    Unused(bytes, std::vector<int>(), 2);
    Visit(bytes, dae.relativeTolerances, dae.absoluteTolerances);
    Unused(bytes, std::vector<double>(), 12);
    Unused(bytes, std::vector<int>());
    Unused(bytes, std::vector<double>());
    Unused(bytes, std::vector<int>());
    Field(bytes, dae.formulation);
    Unused(bytes, std::vector<double>(y.size(), 1.0));
    if (Bytes::isReading) dae.data = std::make_shared<VEQDynDAEIntegratorData>(std::move(d));
}

/// The part of a mechanism that every reader of this layout knows.
template <class Bytes>
void CommonFields(Bytes& bytes, VEQDynIslandDataModel& island, int integratorType) {
    Visit(bytes, island.matrixProblem1, island.matrixProblem2, island.indexTables, island.integrator);
    if (integratorType == TYVDyn_DASSL) Field(bytes, island.dae);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynRRDataForIntegrator& state) {
    Visit(bytes, state.time, state.positions, state.velocities, state.accelerations);
}
template <class Bytes>
void Field(Bytes& bytes, std::size_t& value) {
    unsigned number = static_cast<unsigned>(value);
    Field(bytes, number);
    value = number;
}
template <class Bytes>
void Field(Bytes& bytes, MechanismIntegration::Damping& damping) {
    Visit(bytes, damping.linear, damping.angular);
}
template <class Bytes>
void Field(Bytes& bytes, MechanismIntegration::CarriedLoad& carried) {
    Visit(bytes, carried.link, carried.arm, carried.load, carried.isInLink);
}
template <class Bytes>
void Field(Bytes& bytes, FollowedDrives::Drive::Term& term) {
    Visit(bytes, term.position, term.velocity, term.factor);
}
/// Its joint is found again when the next step begins.
template <class Bytes>
void Field(Bytes& bytes, FollowedDrives::Drive& drive) {
    Visit(bytes, drive.row, drive.terms, drive.isStop, drive.isSpring, drive.target, drive.restitution);
    Visit(bytes, drive.stiffness, drive.damping, drive.lower, drive.upper, drive.manner, drive.force, drive.hasArrived,
          drive.hitTime, drive.rebound);
}
template <class Bytes>
void FurtherFields(Bytes& bytes, VEQDynIslandDataModel& island) {
    VEQDynTimeIntegrator::Memory& steps = island.steps;
    Visit(bytes, steps.former, steps.hasFormer, steps.probes, steps.nbChoices, steps.isTooFast, steps.nbFailures);
    MechanismIntegration::Memory& exact = island.exactSteps;
    Visit(bytes, exact.actions.loads, exact.actions.carriedLoads, exact.actions.damping, exact.drives);
    Visit(bytes, exact.left, exact.isStarted, exact.isStiff);
    Visit(bytes, exact.byVelocity, exact.byPosition, exact.matrix);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynContactData& contact) {
    Visit(bytes, contact.indexA, contact.indexB, contact.featureA, contact.featureB);
    Visit(bytes, contact.point, contact.normal, contact.depth, contact.area);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::ContactMemory& contact) {
    Visit(bytes, contact.a, contact.b, contact.contact, contact.force, contact.friction);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::TouchMemory& touch) {
    Visit(bytes, touch.other, touch.age, touch.contacts);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynPhysical::Motion& motion) {
    VEQDynBodyState& state = motion.state;
    Visit(bytes, motion.placement, state.comPosition, state.comOrientation, state.linearVelocity);
    if (Bytes::isReading) state.principalAxes = state.comOrientation.GetMatrix();
    Visit(bytes, state.angularVelocity, state.worldInverseInertia, state.inverseMass);
    Visit(bytes, motion.previous.comPosition, motion.previous.comOrientation, motion.previous.velocity);
    Visit(bytes, motion.acceleration, motion.appliedImpulse, motion.contactImpulse, motion.appliedTorque);
    motion.rest.VisitMemory([&](auto&... fields) { Visit(bytes, fields...); });
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::BodyMemory& body) {
    Visit(bytes, body.motionIndex, body.mode, body.isAwake, body.isOutsideWorld, body.motion, body.touches);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynDofValues& dof) {
    Visit(bytes, dof.value, dof.rate, dof.acceleration);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::JointMemory& joint) {
    Visit(bytes, joint.frameA, joint.frameB, joint.dofs, joint.reactionOnA, joint.reactionOnB);
    Field(bytes, joint.constraintWrench);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::SleepMemory& sleepers) {
    Visit(bytes, sleepers.bodies, sleepers.supports);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynSpringBase::ElasticMemory& spring) {
    Visit(bytes, spring.isElastic, spring.onA, spring.onB, spring.formerRates, spring.hasFormerRates);
}
template <class Bytes>
void Field(Bytes& bytes, WheelState& wheel) {
    Visit(bytes, wheel.suspensionPosition, wheel.suspensionVelocity, wheel.angularSpeed, wheel.spinAngle);
    Visit(bytes, wheel.isInContact, wheel.isSliding, wheel.isForceLimited, wheel.worldSuspensionDirection);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::VehicleMemory& vehicle) {
    Visit(bytes, vehicle.body, vehicle.stepForce, vehicle.wheels);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynKeyframedController::Hold& hold) {
    VEQTYV3Vector point = hold.target.point, position = hold.target.position.value_or(VEQTYV3Point());
    bool hasPosition = hold.target.position.has_value();
    Visit(bytes, point, hasPosition, position, hold.target.rotation, hold.target.freeDirection);
    Visit(bytes, hold.maximumForce, hold.maximumTorque);
    hold.target.point = VEQTYV3Point(point);
    if (hasPosition) hold.target.position = VEQTYV3Point(position);
}
template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel::MoveMemory& move) {
    Visit(bytes, move.body, move.kind, move.point, move.position, move.orientation, move.maximumForce);
    Visit(bytes, move.maximumTorque, move.freeDirection, move.isFinished, move.hold);
}

/// Where gears and drives have begun.
template <class Visitor>
void ForEachBeginning(VEQDynGraphDataModel& m, Visitor visit) {
    for (VEQDynGraphDataModel::JointMemory& joint : m.jointMemories)
        visit(joint.references);
    for (std::size_t i = 0; i <= m.furtherIslands.size(); ++i) {
        for (FollowedDrives::Drive& drive : m.GetIsland(i).exactSteps.drives)
            visit(drive.head);
    }
}

bool IsSlack(const VEQTYV3x3Matrix& body) {
    return body == VEQTYV3x3Matrix(0.0);
}
bool IsSlack(const std::vector<VEQTYV3x3Matrix>& links) {
    return std::ranges::all_of(links, [](const VEQTYV3x3Matrix& link) { return IsSlack(link); });
}

/// Of the joints that hold the bodies.
template <class Visitor>
void ForEachTension(VEQDynGraphDataModel& m, Visitor visit) {
    for (std::size_t i = 0; i <= m.furtherIslands.size(); ++i)
        visit(m.GetIsland(i).tension);
    for (VEQDynGraphDataModel::BodyMemory& body : m.bodyMemories)
        visit(body.motion.tension);
}

template <class Bytes>
void Field(Bytes& bytes, VEQDynGraphDataModel& m) {
    int version = 0;
    Field(bytes, version);
    bytes.Require(version == 0);
    Visit(bytes, m.nodes, m.islandRoots, m.joints, m.parameters);
    Visit(bytes, m.timeStep, m.integratorType, m.stepSetting1, m.stepSetting2, m.stepFactor);
    CommonFields(bytes, m.firstIsland, m.integratorType);

    // Readers that want no more than the first mechanism stop here.
    int nbFurther = m.furtherIslands.size();
    Field(bytes, nbFurther);
    for (int i = 0; i < nbFurther && bytes.IsSound(); ++i) {
        if (Bytes::isReading) m.furtherIslands.emplace_back();
        CommonFields(bytes, m.furtherIslands[i], m.integratorType);
    }
    FurtherFields(bytes, m.firstIsland);
    for (VEQDynIslandDataModel& island : m.furtherIslands)
        FurtherFields(bytes, island);
    Visit(bytes, m.units, m.time, m.newmarkBeta, m.newmarkGamma);
    Visit(bytes, m.stepping.outputStep, m.stepping.maximumStep, m.stepping.substep);
    m.stepping.variableStep.VisitMemory([&](auto&... fields) { Visit(bytes, fields...); });
    Visit(bytes, m.bodyMemories, m.jointMemories, m.contacts, m.latestContacts, m.sleepers, m.states);
    // Older files end here, and so do those of models that need no more, for older readers.
    const bool hasCargo = std::ranges::any_of(m.vehicles, [](const auto& vehicle) {
        return vehicle.cargo.force != VEQTYV3Vector() || vehicle.cargo.torque != VEQTYV3Vector();
    });
    const bool isAnyOff = hasCargo || std::ranges::any_of(m.jointMemories, &VEQDynGraphDataModel::JointMemory::isOff);
    const bool hasTurns = isAnyOff || std::ranges::any_of(m.turns, [](double turn) { return turn != 0.0; });
    const bool isSettling = hasTurns || std::ranges::any_of(m.bodyMemories, [](const auto& body) {
                                return body.motion.rest.HasMeasurements();
                            });
    bool hasTension = isSettling;
    ForEachTension(m, [&](const auto& tension) { hasTension |= !IsSlack(tension); });
    bool hasBeginnings = hasTension;
    ForEachBeginning(m,
                     [&](const auto& beginning) { hasBeginnings |= beginning != std::decay_t<decltype(beginning)>(); });
    const bool hasSprings =
        hasBeginnings || std::ranges::any_of(m.springs, &VEQDynSpringBase::ElasticMemory::isElastic);
    if (bytes.HasMore(!m.vehicles.empty() || !m.moves.empty() || hasSprings)) Visit(bytes, m.vehicles, m.moves);
    if (bytes.HasMore(hasSprings)) Visit(bytes, m.springs);
    if (bytes.HasMore(hasBeginnings)) ForEachBeginning(m, [&](auto& beginning) { Field(bytes, beginning); });
    if (bytes.HasMore(hasTension)) ForEachTension(m, [&](auto& tension) { Field(bytes, tension); });
    if (!bytes.HasMore(isSettling)) return;
    for (VEQDynGraphDataModel::BodyMemory& body : m.bodyMemories)
        body.motion.rest.VisitMeasurements([&](auto&... fields) { Visit(bytes, fields...); });
    if (bytes.HasMore(hasTurns)) Field(bytes, m.turns);
    if (!bytes.HasMore(isAnyOff)) return;
    for (VEQDynGraphDataModel::JointMemory& joint : m.jointMemories)
        Field(bytes, joint.isOff);
    if (!bytes.HasMore(hasCargo)) return;
    for (VEQDynGraphDataModel::VehicleMemory& vehicle : m.vehicles)
        Field(bytes, vehicle.cargo);
}

}  // namespace

void WriteGraphDataModel(std::ostream& stream, const VEQDynGraphDataModel& model) {
    VEQDynGraphDataModel copy = model;  // the layout also serves the reader, who changes what it visits
    ByteWriter writer;
    Field(writer, copy);
    writer.Number(ComputeSeal(writer.bytes.data(), writer.bytes.size()));
    stream.write(writer.bytes.data(), static_cast<std::streamsize>(writer.bytes.size()));
}

bool ReadGraphDataModel(std::istream& stream, VEQDynGraphDataModel& model) {
    return DoOrGiveUp(false, [&] {
        const std::string bytes{std::istreambuf_iterator<char>(stream), {}};
        std::uint64_t seal;
        if (bytes.size() < sizeof(seal)) return false;
        const std::size_t size = bytes.size() - sizeof(seal);
        std::memcpy(&seal, bytes.data() + size, sizeof(seal));
        if (seal != ComputeSeal(bytes.data(), size)) return false;
        ByteReader reader(bytes.data(), size);
        Field(reader, model);
        return reader.IsSound() && reader.GetNbBytesLeft() == 0;
    });
}

#pragma once

#include <array>
#include <optional>

#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"

class VEQDynElasticJoint;

/// Linear law of a stiff element in its present place. It pulls A, and pushes B back, by
/// preload + stiffness · displacement + damping · velocity: of B relative to A at a point, along three axes and then
/// about them.
struct VEQDynElasticLaw {
    /// Some elements work along a single motion, as rows tell it; the first axis then stands for it.
    bool hasMotion = false;
    double motion[12];
    VEQTYV3Point point;  // in the world, carried by B
    VEQTYV3x3Matrix axes;
    double displacement[6] = {};
    double preload[6] = {}, energy = 0.0;         // what else is stored, and how it pulls
    double stiffness[36] = {}, damping[36] = {};  // row by row
    int freeAxis = -1;                            // about which alone B spins freely, whatever way that stands
    double side = 0.0;                            // +1, −1: it acts only where the displacement has this sign
};

/// Element that pushes two bodies against each other, by a law over their placements and velocities. The load on each
/// body is a force of its own, whose application node is the element's frame on that body.
///
/// A force that is computed once a step cannot be stiff. Each element therefore tells its law (`ComputeLaw`). Where it
/// is stiff for a step, the motion solver finds its load together with those of the joints (`IsElastic`), and
/// `ComputeForces` writes only what is constant.
class VEQDynSpringBase : public VEQDynForceElement {
public:
    bool IsSpring() const override { return true; }
    virtual TYVDynSpringTypeEnum GetSpringType() const = 0;
    /// False when there was not enough memory.
    bool IsComplete() const;

    VEQDynPhysical& GetBodyA() const { return *bodyA_; }
    VEQDynPhysical& GetBodyB() const { return *bodyB_; }
    /// A third body that may feel it; null: none.
    virtual VEQDynPhysical* GetReferenceBody() const { return nullptr; }
    VEQDynForce& GetForceA() const { return *forceA_; }
    VEQDynForce& GetForceB() const { return *forceB_; }
    void WakeBodies() override;

    /// Whether the element acts on both sides of its rest value, or only beyond it or below it.
    TYVDynSpringStateEnum GetSpringState() const { return state_; }
    void SetSpringState(TYVDynSpringStateEnum state) { Change(*this, state_, state); }

    /// Writes the loads that a step of this length begins with.
    void BeginStep(double step);
    using Velocities = std::array<VEQDynTwist, 2>;  // of A and B
    /// Dampers feel how fast the host takes fixed bodies from place to place, which have no speed otherwise.
    void FollowGround(const std::optional<Velocities>& velocities);
    /// What that adds to the loads on A and B throughout the steps to come.
    const std::optional<std::array<VEQDynWrench, 2>>& GetDrag() const { return drag_; }
    /// Writes the loads that belong to the present state of the bodies.
    virtual void ComputeForces() = 0;
    virtual double ComputePotentialEnergy() const { return 0.0; }
    /// The same by the law, which all elements have.
    double MeasureElasticEnergy() const;
    /// How fast it grows, as the bodies move now.
    double MeasureElasticPower() const;

    /// What the law does to A and B where they are now, at the frames that hold them.
    std::array<VEQDynWrench, 2> ComputeElasticLoads() const;

    /// What a stiff element looks like to the motion solver; null for the others.
    VEQDynElasticJoint* GetElasticJoint() const { return isElastic_ ? elasticJoint_.Get() : nullptr; }
    virtual VEQDynElasticLaw ComputeLaw() const = 0;
    /// It begins or ends to act.
    virtual void SetActing(bool /*acts*/) {}
    /// The solver begins a step, or a part of it: turns count on.
    virtual void CountOn() const {}
    /// Its bodies may have turned while nothing counted.
    virtual void CountFromHere() const {}
    /// Where it stands by that; 0 for elements that do not count.
    virtual double GetCountedTurn() const { return 0.0; }
    virtual void SetCountedTurn(double /*turn*/) const {}
    /// Whether it pushes along a part of a turn in any direction, which soon points elsewhere when its bodies tumble.
    virtual bool IsOnPartOfTurn() const { return false; }
    /// Whether the solver finds its load in this step. Some elements are always treated so,
    /// unless equations of motion hold them.
    bool IsElastic() const { return isElastic_; }
    bool IsAlwaysElastic() const { return isAlwaysElastic_; }
    void SetElastic(bool elastic);
    /// Whether others than its two bodies feel it. Then it stands in the equations of motion, or nowhere.
    virtual bool PushesOthers() const { return false; }
    /// What a step leaves for the next one.
    struct ElasticMemory {
        bool isElastic = false;
        VEQDynWrench onA, onB;  // that the solver has found
        std::array<double, 6> formerRates = {};
        bool hasFormerRates = false;
    };
    ElasticMemory GetElasticMemory() const;
    void SetElasticMemory(const ElasticMemory& memory);
    /// How far its bodies would swing in a step if they were free, in radians, or which share of their speed they would
    /// lose, whatever is more; and the force by which it pushes B as they stand.
    struct Liveliness {
        double change = 0.0;
        VEQTYV3Vector force;
    };
    /// A change that is surely below `noticeable` may be told as more than it is, but stays below.
    Liveliness MeasureLiveliness(double step, double noticeable = 0.0) const;
    /// A load that changes by more cannot be taken as constant.
    static constexpr double mostChange = 0.5;
    /// Whether it holds its resting bodies back by its damping: one that creeps towards its rest value is not there
    /// yet.
    bool IsCreeping() const;
    /// After a step has been solved, for those who read the loads: what has pushed the bodies in it, or what belongs to
    /// where they are now.
    void TellForces(bool areOfNow);
    /// As soon as the step holds.
    void EndStep();
    /// Writes the loads of the law where the bodies are now. False, and nothing, when the element is too stiff for the
    /// step to go by that: it would change by more than this.
    bool ComputeWholeForces(double most = mostChange);

protected:
    VEQDynSpringBase(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, bool isAlwaysElastic = false);
    ~VEQDynSpringBase() override;

    /// Whether a one-sided element acts at this length or angle.
    bool ActsAt(double measure, double rest) const;
    static double GetValue(const VEQDynElementParameter& parameter) { return parameter.holder.GetValue(); }
    /// A soft body moves by itself, after the others, so that no load can be solved together with its motion.
    bool HoldsSoftBody() const;
    /// By how much a pull of one along a line through the ends, or about it, changes the rate, if nothing else holds
    /// the bodies. All that push the same body share its mass, so that together they never push it too far.
    double MeasureResponse(const VEQTYV3Vector& direction, bool turns) const;
    struct Stretch {
        double displacement, rate;  // beyond the rest value
        double stiffness, damping;
        double response;  // of the rate to a pull
    };
    /// Pull on a soft body, which is constant over the step. It is the one at the end of the step.
    double ComputeSoftPull(const Stretch& stretch);
    /// All that pulls in this step; nothing while the element doesn't act.
    void RememberSoftPull(std::optional<double> pull) { soft_.pull = pull; }
    double GetStep() const { return step_; }
    /// On one of the bodies, where it is held.
    VEQDynWrench ComputeElasticLoad(const VEQDynElasticLaw& law, const VEQDynForce& end) const;

private:
    void TellElasticForces(bool areOfNow);
    void TellBeamForces(const VEQDynElasticLaw& law, const VEQDynWrench& found);
    void AddToForces(const std::array<VEQDynWrench, 2>& loads);
    /// How fast B moves relative to A, in the directions of the law, if they have these velocities.
    std::array<double, 6> MeasureRates(const VEQDynElasticLaw& law, const Velocities& velocities) const;
    std::array<double, 6> MeasureRates(const VEQDynElasticLaw& law) const {
        return MeasureRates(law, {bodyA_->GetVelocity(), bodyB_->GetVelocity()});
    }
    /// What pulls along the directions of the law do to one of the bodies, where it is held.
    VEQDynWrench ComputeLoad(const VEQDynElasticLaw& law, const double (&pulls)[6], const VEQDynForce& end) const;

    double step_ = 0.0;
    std::optional<std::array<VEQDynWrench, 2>> drag_;
    VEQDynPublicRef<VEQDynPhysical> bodyA_;
    VEQDynPublicRef<VEQDynPhysical> bodyB_;
    VEQDynRef<VEQDynForce> forceA_;
    VEQDynRef<VEQDynForce> forceB_;
    bool isAlwaysElastic_, isElastic_;
    /// On A and on B, when the step began: what is told of an element that is not stiff, however its load is solved.
    std::optional<std::array<VEQDynWrench, 2>> startLoads_;
    VEQDynRef<VEQDynElasticJoint> elasticJoint_;
    TYVDynSpringStateEnum state_ = eUnknown;

    /// What an element on a soft body goes by.
    struct SoftMemory {
        std::optional<double> pull;
        double rate = 0.0, step = 0.0;
        double outerAcceleration = 0.0;  // of the rate, by all that pulls the bodies but the element
    };
    SoftMemory formerSoft_, soft_;  // of the last step that held, and of the one that is tried
};

/// Spring, damper and actuator along the line between two points. All pull for positive values.
class VEQDynSpring final : public VEQDynSpringBase {
public:
    VEQDynSpring(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSpringBase(allocator, a, b) {}

    TYVDynSpringTypeEnum GetSpringType() const override { return eSpring; }
    void ComputeForces() override;
    VEQDynElasticLaw ComputeLaw() const override;
    double ComputePotentialEnergy() const override;
    std::span<VEQDynElementParameter> GetParameters() override { return parameters_; }

private:
    ~VEQDynSpring() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;

    struct Line {
        VEQTYV3Vector direction;  // from A to B; zero where the points meet
        double length;
        double rate;
        VEQTYV3Point end;  // on B
    };
    Line MeasureLine() const;
    double ComputeElasticPull(const Line& line);

    std::array<VEQDynElementParameter, 4> parameters_{
        {{P_Stiffness, 0, 1}, {P_Damping, 0, 1}, {P_RestLength, 1, 0}, {P_Actuator, 1, 1}}};
};

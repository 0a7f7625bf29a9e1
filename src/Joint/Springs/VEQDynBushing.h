#pragma once

#include "Joint/Springs/VEQDynSpringBase.h"

/// Elastic and damping connection of two frames in all six directions. Along and about each axis of frame A it has a
/// stiffness and a damping; six actuator values, in world axes, are added. Turns may be as large as they like
/// (`BushingTurn`): about an axis without stiffness bodies spin as in a bearing.
class VEQDynBushing final : public VEQDynSpringBase {
public:
    VEQDynBushing(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSpringBase(allocator, a, b) {}

    TYVDynSpringTypeEnum GetSpringType() const override { return eBushing; }
    void ComputeForces() override;
    VEQDynElasticLaw ComputeLaw() const override;
    /// Stiffnesses, dampings, then actuator values: each for x, y and z, then about x, y and z.
    std::span<VEQDynElementParameter> GetParameters() override { return parameters_; }

private:
    ~VEQDynBushing() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;

    /// Of frame B against frame A, along and about the axes of A.
    struct Displacement {
        double position[6];
        double velocity[6];
    };
    Displacement MeasureDisplacement() const;
    void AddTurn(const VEQTYVQuaternion& turn, VEQDynElasticLaw& law) const;

    std::array<VEQDynElementParameter, 18> parameters_{{{P_Stiffness_TX, 0, 1},
                                                        {P_Stiffness_TY, 0, 1},
                                                        {P_Stiffness_TZ, 0, 1},
                                                        {P_Stiffness_RX, 2, 1},
                                                        {P_Stiffness_RY, 2, 1},
                                                        {P_Stiffness_RZ, 2, 1},
                                                        {P_Damping_TX, 0, 1},
                                                        {P_Damping_TY, 0, 1},
                                                        {P_Damping_TZ, 0, 1},
                                                        {P_Damping_RX, 2, 1},
                                                        {P_Damping_RY, 2, 1},
                                                        {P_Damping_RZ, 2, 1},
                                                        {P_Actuator_TX, 1, 1},
                                                        {P_Actuator_TY, 1, 1},
                                                        {P_Actuator_TZ, 1, 1},
                                                        {P_Actuator_RX, 2, 1},
                                                        {P_Actuator_RY, 2, 1},
                                                        {P_Actuator_RZ, 2, 1}}};
};

#pragma once

// Public enumerations. Numbers and names are part of the interface; TYVDynEnumerationTexts.h turns one into the other.

/// Whether collision filters name faces or parts.
enum CollisionFilterType : int {
    eFaces = 0,
    eParts,
};

/// Kind of response created for a colliding pair.
enum TYVDynCollisionModelType : int {
    CollisionModelConstraint = 0,
    CollisionModelImpact,
    CollisionModelRestitution,
    CollisionModelArea,
};

/// What a collision rule does with its pairs.
enum TYVDynCollisionRuleType : int {
    DefaultCollision = 0,
    CollisionReaction,
    CollisionNoReaction,  ///< contacts are only told; two fixed bodies are never tested against each other
    NoCollisionNoReaction,
    CollisionReactionOnlyOnSpecifiedFaces,
    CollisionReactionExceptOnSpecifiedFaces,
};

/// Kind of a controller.
enum TYVDynControllerType : int {
    eTYVDynController = 0,
    eTYVDynKeyframedController,
    eTYVDynDofController,
    eTYVDynDofMotorController,
    eTYVDynDofLimitController,
    eTYVDynPhysicalController,
    eTYVDynPhysicalMotorController,
    eTYVDynPhysicalLimitController,
    eTYVDynParamController,
    eTYVDynStateController,
};

/// Bounds of a variable in the integrator.
enum TYVDynDAEConstraintType : int {
    TYVDyn_NOConstraint = 0,
    TYVDyn_MinConstraint,
    TYVDyn_MaxConstraint,
    TYVDyn_MinMaxConstraint,
};

/// Which derivatives of the constraints the equations of motion hold.
enum TYVDynDAEFormulationEnum : int {
    TYVDynDAEFormulation_AccelerationCst = 0,
    TYVDynDAEFormulation_VelocityCst,
    TYVDynDAEFormulation_PositionCst,
    TYVDynDAEFormulation_PositionVelocityCst,
    TYVDynDAEFormulationCount,
};

/// Degrees of freedom, as a set of bits.
enum TYVDynDofTypeEnum : int {
    eDofType_Tx = 1,
    eDofType_Ty = 2,
    eDofType_Tz = 4,
    eDofType_AllTranslation = 7,
    eDofType_Rx = 8,
    eDofType_Ry = 16,
    eDofType_Rz = 32,
    eDofType_AllRotation = 56,
    eDofType_All = 63,
};

/// Value, first or second derivative of a degree of freedom.
enum TYVDynDofValueType : int {
    TYVDynDofValueType_DOF = 0,
    TYVDynDofValueType_DDOF,
    TYVDynDofValueType_DDDOF,
};

/// When a pair generates collision events.
enum TYVDynEventGenerationMode : int {
    TYVDynEventGenerationMode_Always = 0,
    TYVDynEventGenerationMode_Never,
    TYVDynEventGenerationMode_Default,
};

/// What the expression of a motor prescribes.
enum TYVDynExpressionType : int {
    TYVDyn_VelocityMotor = 1,
    TYVDyn_PositionMotor,
};

/// Which terms of a spring's force take part.
enum TYVDynForceModeEnum : int {
    eFullExpansion = 0,
    eDampingExpansion,
    eElasticExpansion,
};

/// Method that advances the model in time.
enum TYVDynIntegratorType : int {
    TYVDyn_Euler = 1,
    TYVDyn_Symplectic_Euler,
    TYVDyn_MidPoint,
    TYVDyn_RK4,
    TYVDyn_Verlet,
    TYVDyn_DOPRI45,
    TYVDyn_Newmark,
    TYVDyn_ImplicitEuler,
    TYVDyn_BDF2Gear,
    TYVDyn_DASSL,
};

/// Kind of a joint.
enum TYVDynJointTypeEnum : int {
    eJoint = 0,
    eHinge,
    eSlider,
    ePointToPoint,
    e6DoF,
    e1DoF,
    eRigid,
    eScrew,
    eGear,
    eRack,
    eCable,
    eUniversal,
    eConstantVelocity,
    ePlanar,
    eCylindrical,
    eCone,
    ePointCurve,
    ePointSkin,
    eKeyFramed,
    eSlideCurveOnCurve,
    eSlideCurve,
    eTranslateOnCurve,
    eAngularTangentCurve,
    eTranslateOnSkin,
    eEquationParameter,
    ePointPointDistance,
    eLineLineAngle,
    ePointPlaneCoincidence,
    ePointSphereCoincidence,
    ePointConeCoincidence,
    ePointLineCoincidence,
    ePointPlaneDistance,
    ePointLineDistance,
    ePlaneLineDistance,
    eLineLineDistance,
    ePlaneCylinderTangency,
    eConeCircleTangency,
    eCylinderCylinderTangency,
    eConeConeTangency,
    ePlaneSkinTangency,
    eLineSkinAntitangency,
    ePointPointSymmetry,
    eLineLineSymmetry,
    eAxisAxisSymmetry,
    eSkinSkinTangency,
    ePointLineCoincidence2D,
    ePointCircleCoincidence2D,
    ePointPointSymmetry2D,
    eLineLineAngle2D,
    eLineLineSymmetry2D,
    eCircleCircleSymmetry2D,
    ePointCurve2D,
    eSlideCurve2D,
    eSlotJoint,
    ePointCircleCoincidence,
    ePointToPointFromHinge,
    eLineLineParallel,
};

/// How the coefficients of two touching materials are combined.
enum TYVDynMaterialOperator : int {
    TYVDynArithmeticAverage = 1,
    TYVDynGeometricAverage,
    TYVDynMinimum,
    TYVDynMultiply,
    TYVDynAddition,
    TYVDynMaximum,
};

/// What a message is about.
enum TYVDynMessageID : int {
    TYVDynMessageID_BAD_INPUT_INERTIA = 0,
    TYVDynMessageID_INVALID_INERTIA,
    TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT,
    TYVDynMessageID_BAD_INPUT_DOF_INDEX,
    TYVDynMessageID_BAD_INPUT_UNKNOWN_VAR,
    TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN,
    TYVDynMessageID_SOLVER_LCP_CANNOT_FIND_A_SOLUTION,
    TYVDynMessageID_SOLVER_COLLISION_CANNOT_FIND_A_SOLUTION_WITH_FRICTION,
    TYVDynMessageID_SOLVER_COLLISION_CANNOT_FIND_A_SOLUTION,
    TYVDynMessageID_SOLVER_COLLISION_CANNOT_FIND_A_SOLUTION_QK,
    TYVDynMessageID_SOLVER_TOO_MUCH_COLLISION,
    TYVDynMessageID_SOLVER_RANK_WARNING,
    TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX,
    TYVDynMessageID_SOLVER_PRESOLVE_VELOCITY_FAILED,
    TYVDynMessageID_SOLVER_MOTOR_MAXFORCE,
    TYVDynMessageID_SOLVER_DASSL_CONVERGENCE_FAILED,
    TYVDynMessageID_SOLVER_STOP_EVENT,
    TYVDynMessageID_SOLVER_FAILED,
    TYVDynMessageID_DEV_CALL_DEFAULT_METHOD,
    TYVDynMessageID_DEV_NULL_POINTER,
    TYVDynMessageID_INTEGRATOR,
    TYVDynMessageID_UNDEFINE,
    TYVDynMessageID_SOLVER_RUN_INITIALCONDITIONS_FAILED,
};

/// How grave a message is.
enum TYVDynMessageLevel : int {
    TYVDynMessageLevel_FATAL = 0,
    TYVDynMessageLevel_ERROR,
    TYVDynMessageLevel_WARNING,
    TYVDynMessageLevel_INFO,
    TYVDynMessageLevel_DEBUG,
};

/// Quantities of model objects that expressions can use: outputs ("O_") are read from the object, parameters ("P_")
/// are set on it. All objects have `O_UID`. Besides, by the parts of their names:
///
/// - solver: `O_NbRun` to `O_Energy`, `O_MaxDepth`, `O_NbDof`, times of computing, `O_MaxErrorAng`, `O_MaxErrorLin`
/// - frame, collidable, body: place in what it stands on, `O_Ox` to `O_ORz`, and in the world, `..._InWCS`
/// - body, of its centre of mass: place `O_Gx` to `O_GRz`, velocity `O_dG...`, acceleration `O_ddG...`, and the load on
///   the body, `O_GFx` to `O_GTz`
/// - cloth: `O_Cloth...`
/// - force: `P_Fx` to `P_Tz`
/// - spring, also on a degree of freedom: `P_Stiffness`, `P_Damping`, `P_RestLength`, `P_Actuator`, `O_SpringForce`,
///   `O_SpringLength`, `O_SpringVelocity`
/// - torsion spring: `P_Stiffness`, `P_Damping`, `P_RestAngle`, `P_Actuator`, `O_SpringForce`, `O_SpringAngle`
/// - bushing: `P_Stiffness_...`, `P_Damping_...`, `P_Actuator_...`, `O_Bushing...`
/// - beam: `O_Beam...`
/// - joint: value, rate and acceleration of each degree of freedom, `O_Dof...`, `O_dDof...`, `O_ddDof...`; gaps
///   `O_JointError...`; the load on A, `O_Fx_FromB_InA` to `O_Tz_FromB_InA`; `P_ActiveForce_...`,
///   `P_FrictionForce_...`, `P_Enabled`
/// - motor or limit of a degree of freedom: `P_Enabled`, `P_Target`, `O_DeltaTarget`, `O_ForceUsed`; the motor
///   `P_ForceMax`, the limit `P_Stiffness` and `P_Damping`
/// - motor between bodies: `P_Target`, `P_ForceMax`, `O_ForceUsed`
/// - state controller: `P_State`, `P_Condition`, `O_State`
/// - collision rule: `O_NbCollision`, `O_CollisionArea`, `O_MaxDepth`, `O_Fx_FromB_InA` to `O_Tz_FromB_InA`
///
/// Where `P_Enabled` is 0, a joint lets go of its bodies and a controller does nothing. A joint that is switched on
/// again holds them where they are then. It works in joint coordinates.
enum TYVDynOutputParamEnum : int {
    O_UID = 0,
    O_NbCollision,
    O_CollisionArea,
    O_NbRun,
    O_NbRunRejected,
    O_NbCallJac,
    O_NbCallRes,
    O_NbCallJacFrame,
    O_NbCallResFrame,
    O_Time,
    O_DeltaTime,
    O_EnergyKinematic,
    O_EnergyGravity,
    O_EnergySpring,
    O_Energy,
    O_MaxDepth,
    O_NbDof,
    O_SolverCollisionComputationTime,
    O_SolverMotionComputationTime,
    O_SolverCollisionResponseTime,
    O_Gx,
    O_Gy,
    O_Gz,
    O_GRx,
    O_GRy,
    O_GRz,
    O_dGx,
    O_dGy,
    O_dGz,
    O_dGWx,
    O_dGWy,
    O_dGWz,
    O_ddGx,
    O_ddGy,
    O_ddGz,
    O_ddGWx,
    O_ddGWy,
    O_ddGWz,
    O_GFx,
    O_GFy,
    O_GFz,
    O_GTx,
    O_GTy,
    O_GTz,
    O_ClothIterations,
    O_ClothActiveSprings,
    O_ClothSelfCollisions,
    P_Fx,
    P_Fy,
    P_Fz,
    P_Tx,
    P_Ty,
    P_Tz,
    P_Damping,
    P_Damping_TX,
    P_Damping_TY,
    P_Damping_TZ,
    P_Damping_RX,
    P_Damping_RY,
    P_Damping_RZ,
    P_Stiffness,
    P_Stiffness_TX,
    P_Stiffness_TY,
    P_Stiffness_TZ,
    P_Stiffness_RX,
    P_Stiffness_RY,
    P_Stiffness_RZ,
    P_Actuator_TX,
    P_Actuator_TY,
    P_Actuator_TZ,
    P_Actuator_RX,
    P_Actuator_RY,
    P_Actuator_RZ,
    P_RestLength,
    P_RestAngle,
    P_Actuator,
    O_SpringForce,
    O_SpringLength,
    O_SpringAngle,
    O_SpringVelocity,
    O_BushingForce,
    O_BushingForceTorque,
    O_BushingLength,
    O_BushingLength_TX,
    O_BushingLength_TY,
    O_BushingLength_TZ,
    O_BushingAngle_RX,
    O_BushingAngle_RY,
    O_BushingAngle_RZ,
    O_BushingVelocity_TX,
    O_BushingVelocity_TY,
    O_BushingVelocity_TZ,
    O_BushingVelocity_RX,
    O_BushingVelocity_RY,
    O_BushingVelocity_RZ,
    O_BeamLength,
    O_BeamTranslation_TX,
    O_BeamTranslation_TY,
    O_BeamTranslation_TZ,
    O_BeamAngle_RX,
    O_BeamAngle_RY,
    O_BeamAngle_RZ,
    O_BeamVelocity_TX,
    O_BeamVelocity_TY,
    O_BeamVelocity_TZ,
    O_BeamVelocity_RX,
    O_BeamVelocity_RY,
    O_BeamVelocity_RZ,
    O_BeamForce_X,
    O_BeamForce_Y,
    O_BeamForce_Z,
    O_BeamTorque_X,
    O_BeamTorque_Y,
    O_BeamTorque_Z,
    O_BeamForceInA_X,
    O_BeamForceInA_Y,
    O_BeamForceInA_Z,
    O_BeamTorqueInA_X,
    O_BeamTorqueInA_Y,
    O_BeamTorqueInA_Z,
    O_BeamForceInB_X,
    O_BeamForceInB_Y,
    O_BeamForceInB_Z,
    O_BeamTorqueInB_X,
    O_BeamTorqueInB_Y,
    O_BeamTorqueInB_Z,
    O_Dof0,
    O_dDof0,
    O_ddDof0,
    O_Dof1,
    O_dDof1,
    O_ddDof1,
    O_Dof2,
    O_dDof2,
    O_ddDof2,
    O_Dof3,
    O_dDof3,
    O_ddDof3,
    O_Dof4,
    O_dDof4,
    O_ddDof4,
    O_Dof5,
    O_dDof5,
    O_ddDof5,
    O_JointError0,
    O_JointError1,
    O_JointError2,
    O_JointError3,
    O_JointError4,
    O_JointError5,
    O_MaxErrorAng,
    O_MaxErrorLin,
    O_Fx_FromB_InA,
    O_Fy_FromB_InA,
    O_Fz_FromB_InA,
    O_Tx_FromB_InA,
    O_Ty_FromB_InA,
    O_Tz_FromB_InA,
    P_ActiveForce_Dof0,
    P_ActiveForce_Dof1,
    P_ActiveForce_Dof2,
    P_ActiveForce_Dof3,
    P_ActiveForce_Dof4,
    P_ActiveForce_Dof5,
    P_FrictionForce_Dof0,
    P_FrictionForce_Dof1,
    P_FrictionForce_Dof2,
    P_FrictionForce_Dof3,
    P_FrictionForce_Dof4,
    P_FrictionForce_Dof5,
    P_Enabled,
    P_Target,
    P_ForceMax,
    O_DeltaTarget,
    O_ForceUsed,
    P_State,
    P_Condition,
    O_State,
    O_Ox,
    O_Oy,
    O_Oz,
    O_ORx,
    O_ORy,
    O_ORz,
    O_Ox_InWCS,
    O_Oy_InWCS,
    O_Oz_InWCS,
    O_ORx_InWCS,
    O_ORy_InWCS,
    O_ORz_InWCS,
    P_NOT_DEFINED,
};

/// Kind of a shape.
enum TYVDynShapeEnum : int {
    eShape = 0,
    eCompound,
    eSphere,
    eBox,
    eCylinder,
    eCapsule,
    eMesh,
    eSphereSet,
    ePlane,
    eHeightField,
    ePoint,
    eTriangle,
    eSubMesh,
    eVirtualShape,
    eBVHTree,
    eLine,
    eCurve,
    eQuadMesh,
    eClothMesh,
    eCustom,
    eShapeThreshold,
};

/// Whether a spring pulls or pushes.
enum TYVDynSpringStateEnum : int {
    eUnknown = 0,
    eExtension,
    eCompression,
};

/// Kind of a spring.
enum TYVDynSpringTypeEnum : int {
    eSpring = 0,
    eTorsionSpring,
    eBushing,
    eDofSpring,
    eBeam,
};

/// What a static analysis may change in a joint.
enum TYVDynStaticEquilibriumJointStateEnum : int {
    sSEPositionVelocity = 0,
    sSEPosition,
    sSEVelocity,
    sSENone,
};

/// Method of the static analysis.
enum TYVDynStaticEquilibriumMethodEnum : int {
    eSEDefault = 0,
    eSENewton,
    eSESymplecticEuler,
};

/// Physical dimension of a variable.
enum TYVDynVarDimensionEnum : int {
    TYVDynDim_Unknown = 0,
    TYVDynDim_None,
    TYVDynDim_Boolean,
    TYVDynDim_Dist,
    TYVDynDim_Angle,
    TYVDynDim_Mass,
    TYVDynDim_Time,
    TYVDynDim_Dist2,
    TYVDynDim_Dist3,
    TYVDynDim_Dist_Time,
    TYVDynDim_Angle_Time,
    TYVDynDim_Unknown_Time,
    TYVDynDim_Dist_Time2,
    TYVDynDim_Angle_Time2,
    TYVDynDim_Unknown_Time2,
    TYVDynDim_MassxDist_Time2,
    TYVDynDim_MassxDist2_Time2,
    TYVDynDim_MassxDist_Time,
    TYVDynDim_MassxDist2_Time,
    TYVDynDim_LAST,
};

/// Whether a wheel may slide on the ground.
enum TYVDynWheelSlidingMode : int {
    Sliding = 0,
    NotSliding,
};

/// Whether a degree of freedom turns or shifts.
enum VEQDynDofKind : int {
    DOF_TRANSLATE = 0,
    DOF_ROTATE,
    DOF_UNKNOW,
};

/// Whether a body stands still, follows keyframes or is moved by the motion solver.
enum VEQDynMotionModeEnum : int {
    eFixed = 0,
    eKeyFrame,
    eMS,
};

/// Kind of a collidable.
enum VEQDynObjectTypeEnum : int {
    eCollidable = 0,
    eRigidBody,
    ePhantom,
    eSoft,
    eCloth,
};

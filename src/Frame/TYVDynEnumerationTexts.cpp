/*
 * Expands one macro for each listed enumeration, giving it the type and two of its enumerators;
 * there is no other code here. The macro comes from Frame/EnumerationTexts.h, and what the two
 * enumerators mean to it is settled there, so read it before changing a pair.
 */
#include <TYVDynamics/TYVDynEnumerationTexts.h>

#include "Frame/EnumerationTexts.h"

// The invocations stand at file level without a semicolon, so each expansion has to be complete by
// itself.
TYVDYN_DEFINE_ENUMERATION_TEXTS(CollisionFilterType, eFaces, eParts)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynCollisionModelType, CollisionModelConstraint, CollisionModelArea)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynCollisionRuleType, DefaultCollision, CollisionReactionExceptOnSpecifiedFaces)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynControllerType, eTYVDynController, eTYVDynStateController)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynDAEConstraintType, TYVDyn_NOConstraint, TYVDyn_MinMaxConstraint)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynDAEFlagEnum, TYVDynDAEFlagBAD_DKY, TYVDynDAEFlagEvent)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynDAEFormulationEnum, TYVDynDAEFormulation_AccelerationCst,
                                TYVDynDAEFormulationCount)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynDofTypeEnum, eDofType_Tx, eDofType_All)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynDofValueType, TYVDynDofValueType_DOF, TYVDynDofValueType_DDDOF)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynEventGenerationMode, TYVDynEventGenerationMode_Always,
                                TYVDynEventGenerationMode_Default)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynExpressionType, TYVDyn_VelocityMotor, TYVDyn_PositionMotor)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynForceModeEnum, eFullExpansion, eElasticExpansion)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynIntegratorType, TYVDyn_Euler, TYVDyn_DASSL)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynJointTypeEnum, eJoint, eLineLineParallel)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynMaterialOperator, TYVDynArithmeticAverage, TYVDynMaximum)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynMessageID, TYVDynMessageID_BAD_INPUT_INERTIA,
                                TYVDynMessageID_SOLVER_RUN_INITIALCONDITIONS_FAILED)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynMessageLevel, TYVDynMessageLevel_FATAL, TYVDynMessageLevel_DEBUG)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynOutputParamEnum, O_UID, P_NOT_DEFINED)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynShapeEnum, eShape, eShapeThreshold)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynSpringStateEnum, eUnknown, eCompression)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynSpringTypeEnum, eSpring, eBeam)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynStaticEquilibriumJointStateEnum, sSEPositionVelocity, sSENone)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynStaticEquilibriumMethodEnum, eSEDefault, eSESymplecticEuler)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynVarDimensionEnum, TYVDynDim_Unknown, TYVDynDim_LAST)
TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynWheelSlidingMode, Sliding, NotSliding)
TYVDYN_DEFINE_ENUMERATION_TEXTS(VEQDynDofKind, DOF_TRANSLATE, DOF_UNKNOW)
TYVDYN_DEFINE_ENUMERATION_TEXTS(VEQDynMotionModeEnum, eFixed, eMS)
TYVDYN_DEFINE_ENUMERATION_TEXTS(VEQDynObjectTypeEnum, eCollidable, eCloth)

/*
 * Declares a pair of conversions for each public enumeration, one from text to value and one back,
 * so that a host can store or show values by name. The pairs share no state and can be called in
 * any order. A text is known exactly when converting it to a value and back yields the same text;
 * the value alone can't tell, since 0 is often an enumerator too.
 */
#pragma once

#include <TYVDynamics/TYVDynDAEFlagEnum.h>
#include <TYVDynamics/TYVDynEnumerations.h>

// Texts of the public enumerations: the text of a value is its enumerator's name.
//
// `EFromString` compares whole texts, letter case included; any other text gives 0, also where 0 is no enumerator.
// `TYVDynGetStringE` gives a static text; for a number without an enumerator it says "Bad value for enum E".

extern "C" {
// C linkage rules out overloading, so each function carries its enumeration's name.
CollisionFilterType CollisionFilterTypeFromString(const char* text);
const char* TYVDynGetStringCollisionFilterType(CollisionFilterType value);

TYVDynCollisionModelType TYVDynCollisionModelTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynCollisionModelType(TYVDynCollisionModelType value);

TYVDynCollisionRuleType TYVDynCollisionRuleTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynCollisionRuleType(TYVDynCollisionRuleType value);

TYVDynControllerType TYVDynControllerTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynControllerType(TYVDynControllerType value);

TYVDynDAEConstraintType TYVDynDAEConstraintTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynDAEConstraintType(TYVDynDAEConstraintType value);

// Unknown text gives 0, which here is `TYVDynDAEFlagSUCCESS`.
TYVDynDAEFlagEnum TYVDynDAEFlagEnumFromString(const char* text);
// The numbers have gaps: 1, 3 and -16 to -19, for example, give the "Bad value" text.
const char* TYVDynGetStringTYVDynDAEFlagEnum(TYVDynDAEFlagEnum value);

TYVDynDAEFormulationEnum TYVDynDAEFormulationEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynDAEFormulationEnum(TYVDynDAEFormulationEnum value);

// Reads one name, not a combination: "eDofType_Tx|eDofType_Ty" gives 0, the empty set.
TYVDynDofTypeEnum TYVDynDofTypeEnumFromString(const char* text);
// Sets of bits have a text only where an enumerator equals the whole set: 7 gives
// "eDofType_AllTranslation", but 3, x and y together, gives the "Bad value" text.
const char* TYVDynGetStringTYVDynDofTypeEnum(TYVDynDofTypeEnum value);

TYVDynDofValueType TYVDynDofValueTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynDofValueType(TYVDynDofValueType value);

TYVDynEventGenerationMode TYVDynEventGenerationModeFromString(const char* text);
const char* TYVDynGetStringTYVDynEventGenerationMode(TYVDynEventGenerationMode value);

// The enumerators start at 1, so 0 can only mean that the text was unknown.
TYVDynExpressionType TYVDynExpressionTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynExpressionType(TYVDynExpressionType value);

TYVDynForceModeEnum TYVDynForceModeEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynForceModeEnum(TYVDynForceModeEnum value);

// Here too 0 is no integrator, since `TYVDyn_Euler` is 1.
TYVDynIntegratorType TYVDynIntegratorTypeFromString(const char* text);
const char* TYVDynGetStringTYVDynIntegratorType(TYVDynIntegratorType value);

TYVDynJointTypeEnum TYVDynJointTypeEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynJointTypeEnum(TYVDynJointTypeEnum value);

TYVDynMaterialOperator TYVDynMaterialOperatorFromString(const char* text);
const char* TYVDynGetStringTYVDynMaterialOperator(TYVDynMaterialOperator value);

// Unknown text gives `TYVDynMessageID_BAD_INPUT_INERTIA`, not `TYVDynMessageID_UNDEFINE`, which is
// 21.
TYVDynMessageID TYVDynMessageIDFromString(const char* text);
const char* TYVDynGetStringTYVDynMessageID(TYVDynMessageID value);

// Unknown text gives the gravest level, `TYVDynMessageLevel_FATAL`.
TYVDynMessageLevel TYVDynMessageLevelFromString(const char* text);
const char* TYVDynGetStringTYVDynMessageLevel(TYVDynMessageLevel value);

// A misspelt quantity gives `O_UID`, which all objects have, and not `P_NOT_DEFINED`.
TYVDynOutputParamEnum TYVDynOutputParamEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynOutputParamEnum(TYVDynOutputParamEnum value);

TYVDynShapeEnum TYVDynShapeEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynShapeEnum(TYVDynShapeEnum value);

TYVDynSpringStateEnum TYVDynSpringStateEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynSpringStateEnum(TYVDynSpringStateEnum value);

TYVDynSpringTypeEnum TYVDynSpringTypeEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynSpringTypeEnum(TYVDynSpringTypeEnum value);

// Unknown text gives `sSEPositionVelocity`, not `sSENone`.
TYVDynStaticEquilibriumJointStateEnum TYVDynStaticEquilibriumJointStateEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynStaticEquilibriumJointStateEnum(TYVDynStaticEquilibriumJointStateEnum value);

TYVDynStaticEquilibriumMethodEnum TYVDynStaticEquilibriumMethodEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynStaticEquilibriumMethodEnum(TYVDynStaticEquilibriumMethodEnum value);

TYVDynVarDimensionEnum TYVDynVarDimensionEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynVarDimensionEnum(TYVDynVarDimensionEnum value);

TYVDynWheelSlidingMode TYVDynWheelSlidingModeFromString(const char* text);
const char* TYVDynGetStringTYVDynWheelSlidingMode(TYVDynWheelSlidingMode value);

// Unknown text gives `DOF_TRANSLATE`; `DOF_UNKNOW` comes only from its own text, spelt just so.
VEQDynDofKind VEQDynDofKindFromString(const char* text);
const char* TYVDynGetStringVEQDynDofKind(VEQDynDofKind value);

// Unknown text gives `eFixed`, a body that stands still.
VEQDynMotionModeEnum VEQDynMotionModeEnumFromString(const char* text);
const char* TYVDynGetStringVEQDynMotionModeEnum(VEQDynMotionModeEnum value);

VEQDynObjectTypeEnum VEQDynObjectTypeEnumFromString(const char* text);
const char* TYVDynGetStringVEQDynObjectTypeEnum(VEQDynObjectTypeEnum value);
}

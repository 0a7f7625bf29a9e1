/*
 * Converts the two enumerations of the function graph, value types and operations, to text and
 * back. Each enumeration has one table of names, in which the position of a name is the numeric
 * value it stands for. Going to text is a bounds-checked index into the table, and going back is a
 * linear search through the same table, so the two directions cannot disagree about a name.
 * Neither direction reports an error: a value outside the table yields a fixed message, and a text
 * that is not found yields the value 0. Nothing here changes at run time, so there is no order of
 * calls to keep.
 */
#include "FunctionGraph/VEQDynFunctionEnumerations.h"

#include <cstring>
#include <iterator>

namespace {

// The order is the contract with the enumeration: entry i must be the name of the type whose value
// is i, counted from 0 without gaps. The compiler doesn't check this. If "eMatrix" were dropped,
// for example, value 2 would read "eQuaternion" instead of "eMatrix3x3", and every later name
// would shift in the same way. A new type therefore needs its name at the matching position.
constexpr const char* typeNames[] = {"eReal",
                                     "eMatrix",
                                     "eMatrix3x3",
                                     "eQuaternion",
                                     "eVector3",
                                     "ePlacement",
                                     "eVector",
                                     "eMathDenseVector",
                                     "eSpatialVector",
                                     "eInertia",
                                     "eArticulatedInertia",
                                     "eForce",
                                     "eBoolean",
                                     "eDAEFormulationEnum",
                                     "ePair",
                                     "eTuple",
                                     "eArray",
                                     "eMathDenseMatrix",
                                     "eSkinParam"};

// The same contract as for the type names: position equals value, so "eNone" is 0 and "eSum" is
// 25. An operation inserted in the middle of the enumeration needs its name inserted at the same
// place here, or all that follow are mislabelled in both directions.
constexpr const char* operationNames[] = {"eNone",
                                          "eFirst",
                                          "eSecond",
                                          "eMakePair",
                                          "eAssert",
                                          "eMakeTuple",
                                          "eTupleGet0",
                                          "eTupleGet1",
                                          "eTupleGet2",
                                          "eTupleGet3",
                                          "eTupleGet4",
                                          "eTupleGet5",
                                          "eTupleGet6",
                                          "eTupleGet7",
                                          "eTupleGet8",
                                          "eTupleGet9",
                                          "eArrayGet",
                                          "eCreateArray",
                                          "eConstant",
                                          "eParameter",
                                          "eConstantParameter",
                                          "eKJxParameter",
                                          "eVariable",
                                          "eProduct",
                                          "eDivision",
                                          "eSum",
                                          "eDifference",
                                          "eCross",
                                          "eMinus",
                                          "eOuterProduct",
                                          "eInverse",
                                          "eTranspose",
                                          "eS",
                                          "eCast",
                                          "eCurveEvaluator",
                                          "eSkinEvaluator",
                                          "eSkinParamGetClosePoint",
                                          "eComputeDofValuesFromRRDof",
                                          "eCollisionSum",
                                          "eCollisionGet",
                                          "eGetRow",
                                          "eMultLeftBy",
                                          "eMatrixCoefficient",
                                          "eMatrixFromBlocks",
                                          "eMatrixFromColumns",
                                          "eMatrixFromCoefficients",
                                          "eVectornCoefficient",
                                          "eVectorFromCoefficients",
                                          "eVectornVariableCoefficient",
                                          "eMathDenseVectornCoefficient",
                                          "eMathDenseVectorFromCoefficients",
                                          "eMathDenseVectornVariableCoefficient",
                                          "eMathDenseMatrixFromCoefficients",
                                          "eMatrix3x3Line",
                                          "eMatrix3x3FromCoefficients",
                                          "eMatrix3x3Coefficient",
                                          "eQuaternionCoefficient",
                                          "eQuaternionFromCoefficients",
                                          "eCompositeVector3",
                                          "eVector3Coefficient",
                                          "eVector3Norm",
                                          "eRotationTranslationPlacement",
                                          "eRotation",
                                          "eTranslation",
                                          "eWVSpatialVector",
                                          "eV",
                                          "eW",
                                          "eCompositeInertia",
                                          "eInertiaM",
                                          "eInertiaCoG",
                                          "eInertiaI",
                                          "eCompositeArticulatedInertia",
                                          "eArticulatedInertiaH",
                                          "eArticulatedInertiaI",
                                          "eArticulatedInertiaM",
                                          "eAsMatrix",
                                          "eApplicationPoint",
                                          "eForceComponent",
                                          "eTorqueComponent",
                                          "eCompositeForce",
                                          "eEqual",
                                          "eLower",
                                          "eLowerOrEqual",
                                          "eNot",
                                          "eAnd",
                                          "eOr",
                                          "eIfThenElse",
                                          "eKJx",
                                          "ePow",
                                          "eSqrt",
                                          "eLn",
                                          "eCos",
                                          "eSin",
                                          "eTan",
                                          "eAcos",
                                          "eAsin",
                                          "eAtan2",
                                          "eAbs",
                                          "eMod",
                                          "eValidate"};

// The array is taken by reference so that `count` is deduced from the table itself. A longer table
// is searched to its end without a number to maintain.
template <int count>
int IndexOf(const char* text, const char* const (&names)[count]) {
    // The test for null stands in the loop condition because `strcmp` must not be given a null
    // pointer; a null text skips the loop and gets the same answer as an unknown one.
    for (int i = 0; text && i < count; ++i) {
        // The whole text must match, including upper and lower case: "esum" or "eSum " with a
        // trailing blank is not found. The first match wins, so names within one table have to be
        // distinct.
        if (std::strcmp(text, names[i]) == 0) return i;
    }
    // 0 is also the position of the first name, so the result alone does not tell "not found" from
    // a real match with that name.
    return 0;
}

}  // namespace

// The text is a literal that lives as long as the program; the caller neither copies nor frees it.
const char* TYVDynGetStringVEQDynFunctionTypeEnum(VEQDynFunctionTypeEnum value) {
    // The cast to unsigned lets one comparison cover both ends: a value of -1 becomes the largest
    // unsigned number and fails the test just as 19 does, the first position past the 19 names.
    return static_cast<unsigned>(value) < std::size(typeNames) ? typeNames[value]
                                                               : "Bad value for enum VEQDynFunctionTypeEnum";
}

// Works like its counterpart for types, with the operation table as the bound. The message for a
// bad value is not a name in the table, so reading it back gives `eNone`'s position, 0.
const char* TYVDynGetStringVEQDynOperationEnum(VEQDynOperationEnum value) {
    return static_cast<unsigned>(value) < std::size(operationNames) ? operationNames[value]
                                                                    : "Bad value for enum VEQDynOperationEnum";
}

// Null, empty and unknown texts all come back as value 0, whose name is "eReal". A caller that has
// to tell them from a real "eReal" must look at the text itself.
VEQDynFunctionTypeEnum VEQDynFunctionTypeEnumFromString(const char* text) {
    return static_cast<VEQDynFunctionTypeEnum>(IndexOf(text, typeNames));
}

// Here the fallback value 0 carries the name "eNone"; "eProduct", by contrast, is found at
// position 23 and returned as that value.
VEQDynOperationEnum VEQDynOperationEnumFromString(const char* text) {
    return static_cast<VEQDynOperationEnum>(IndexOf(text, operationNames));
}

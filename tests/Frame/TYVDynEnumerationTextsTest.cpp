/*
 * Checks the translation between enumerators and their texts in both directions. The texts are the
 * enumerator names themselves. A number without a name yields a fixed "Bad value" text, and a text
 * without a match yields a fallback value.
 */
#include <TYVDynamics/TYVDynEnumerationTexts.h>
#include <gtest/gtest.h>

namespace {

TEST(EnumerationTexts, AreTheNamesOfTheEnumerators) {
    EXPECT_STREQ(TYVDynGetStringTYVDynJointTypeEnum(eHinge), "eHinge");
    EXPECT_STREQ(TYVDynGetStringTYVDynOutputParamEnum(P_NOT_DEFINED), "P_NOT_DEFINED");
    EXPECT_STREQ(TYVDynGetStringVEQDynDofKind(DOF_UNKNOW), "DOF_UNKNOW");
    EXPECT_STREQ(TYVDynGetStringTYVDynDofTypeEnum(eDofType_AllRotation), "eDofType_AllRotation");
    // The numbers from 0 to P_NOT_DEFINED have no gaps: each needs a text of its own, or the way
    // back could not return the same number.
    for (int i = 0; i <= P_NOT_DEFINED; ++i) {
        const auto value = static_cast<TYVDynOutputParamEnum>(i);
        EXPECT_EQ(TYVDynOutputParamEnumFromString(TYVDynGetStringTYVDynOutputParamEnum(value)), value);
    }
}

TEST(EnumerationTexts, TellNumbersThatAreNoEnumerators) {
    for (const int i : {-1, 191, 1 << 31}) {
        EXPECT_STREQ(TYVDynGetStringTYVDynOutputParamEnum(static_cast<TYVDynOutputParamEnum>(i)),
                     "Bad value for enum TYVDynOutputParamEnum");
    }
    // Two of the three translations are a valid set, but have no name.
    EXPECT_STREQ(TYVDynGetStringTYVDynDofTypeEnum(static_cast<TYVDynDofTypeEnum>(eDofType_Tx | eDofType_Ty)),
                 "Bad value for enum TYVDynDofTypeEnum");
    // The fallback for an unknown integrator text is itself a value without a name.
    EXPECT_STREQ(TYVDynGetStringTYVDynIntegratorType(TYVDynIntegratorTypeFromString("none of them")),
                 "Bad value for enum TYVDynIntegratorType");
}

TEST(EnumerationTexts, AreComparedAsAWhole) {
    EXPECT_EQ(TYVDynJointTypeEnumFromString("eHinge"), eHinge);
    // Wrong case, a trailing blank, a missing last letter, an empty text and null all count as no
    // match and give eJoint.
    for (const char* text : {"ehinge", "eHinge ", "eHing", "", static_cast<const char*>(nullptr)})
        EXPECT_EQ(TYVDynJointTypeEnumFromString(text), eJoint);
}

}  // namespace

#pragma once

/// How far the integrator for differential-algebraic equations (DAE) has got.
enum TYVDynDAEFlagEnum : int {
    TYVDynDAEFlagSUCCESS = 0,
    TYVDynDAEFlagRootFound = 2,  ///< an event function has passed 0
    TYVDynDAEFlagEvent = 4,
    TYVDynDAEFlagTOO_MUCH_WORK = -1,
    TYVDynDAEFlagTOO_MUCH_ACC = -2,  ///< more accuracy than numbers have
    TYVDynDAEFlagERR_FAIL = -3,      ///< even the shortest step is not exact enough
    TYVDynDAEFlagCONV_FAIL = -4,     ///< no solution found for the shortest step
    TYVDynDAEFlagLINIT_FAIL = -5,
    TYVDynDAEFlagLSETUP_FAIL = -6,
    TYVDynDAEFlagLSOLVE_FAIL = -7,
    TYVDynDAEFlagRES_FAIL = -8,
    TYVDynDAEFlagREP_RES_ERR = -9,
    TYVDynDAEFlagRTFUNC_FAIL = -10,
    TYVDynDAEFlagCONSTR_FAIL = -11,
    TYVDynDAEFlagFIRST_RES_FAIL = -12,
    TYVDynDAEFlagLINESEARCH_FAIL = -13,
    TYVDynDAEFlagNO_RECOVERY = -14,
    TYVDynDAEFlagJACFUNC_FAILED = -15,
    TYVDynDAEFlagMEM_NULL = -20,
    TYVDynDAEFlagMEM_FAIL = -21,
    TYVDynDAEFlagILL_INPUT = -22,
    TYVDynDAEFlagNO_MALLOC = -23,
    TYVDynDAEFlagBAD_EWT = -24,
    TYVDynDAEFlagBAD_K = -25,
    TYVDynDAEFlagBAD_T = -26,
    TYVDynDAEFlagBAD_DKY = -27,
};

#pragma once

/// What a geometric joint may know, by the body that carries it.
enum class TYVDynGeometricElement : int {
    ePointOfA,
    eSecondPointOfA,
    ePointOfB,
    eDirectionOfA,
    eSecondDirectionOfA,
    eDirectionOfB,
    eSecondDirectionOfB,
    eDirectionOfReference,  // of a third body
};

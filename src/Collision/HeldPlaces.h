#pragma once

#include <vector>

#include "Model/VEQDynWrench.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynPhysical;

/// Finds the least ways by which two bodies get out of each other that have come too deep: as if they had been held at
/// some places while they came. A post that has tipped over into the ground turns about its foot. All is in
/// implementation units and world axes.
class HeldPlaces {
public:
    struct Side {
        const VEQDynPhysical* body;
        bool canMove;
        bool canTurn;
    };
    HeldPlaces(const Side& a, const Side& b) : sides_{a, b} {}

    /// Where a body gets to.
    VEQTYVTransformation GetPlacement(int side) const;
    const VEQDynTwist& GetWay(int side) const { return ways_[side]; }
    /// Where both have got to, the places of A and B that touch, and a unit normal towards A. There they must not be
    /// deeper than this in each other.
    void Add(const VEQTYV3Point& onA, const VEQTYV3Point& onB, const VEQTYV3Vector& normal, double deepest);
    /// Lets the bodies go so far that this holds.
    void Push();

private:
    struct Place {
        VEQTYV3Vector arms[2];  // as the bodies stand without these ways
        VEQTYV3Vector normal;   // likewise, of B
        double deepest;
        double push = 0.0;
    };
    VEQTYV3x3Matrix GetTurn(int side) const;
    bool Push(Place& place);

    Side sides_[2];
    VEQDynTwist ways_[2];
    std::vector<Place> places_;
};

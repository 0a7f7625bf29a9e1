#pragma once

#include <limits>
#include <span>
#include <vector>

#include "Deformables/SurfaceSpot.h"
#include "Support/VEQTYV3Vector.h"

/// How stiff contacts have to be for what is light between heavy things, such as a cloth between a table and a pot, to
/// pass their load on within a few iterations.
///
/// Contacts come to hold by adding, in each iteration, their stiffness times the way that is missing to what they
/// carry. Against a heavy body a stiffness as small as that of a light vertex adds next to nothing; what is left for
/// later steps then comes too late, and throws the load up. So every contact between two heavy things resists as much
/// as the lighter one of them, whatever lies in between.
class LoadPaths {
public:
    static constexpr double immovable = std::numeric_limits<double>::infinity();

    explicit LoadPaths(int nbVertices) : linksOfVertex_(nbVertices) {}
    using Corner = SurfaceSpot::Corner;
    /// Contact that pushes some vertices along the normal, and others, if any, to the other side. What resists there
    /// besides: force for each unit of displacement.
    void Add(std::span<const Corner> corners, std::span<const Corner> others, const VEQTYV3Vector& normal,
             double resistance = 0.0);
    void Find();
    /// By how much a contact has to be stiffer than its vertices alone demand, in the order in which they were added.
    double GetAddition(std::size_t link) const;

private:
    struct Link {
        VEQTYV3Vector normal;
        std::vector<Corner> corners[2];  // pushed along the normal, and against it
        double resistances[2];           // of what lies beyond them
    };
    struct End {
        std::size_t link;
        bool isSecond;
        double share;
    };
    double FindResistance(const Link& link, bool ofSecond) const;

    std::vector<Link> links_;
    std::vector<std::vector<End>> linksOfVertex_;
};

#include <algorithm>
#include <array>
#include <numeric>
#include <span>

#include "Model/VEQDynPhysical.h"
#include "Solvers/BodyValues.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

/// More of them would be so thin that their seams share bodies.
constexpr int nbSlices = 4, nbSeams = nbSlices - 1, nbSections = nbSlices + nbSeams;

/// The axis along which the bodies reach farthest.
int FindLongestSide(std::span<VEQDynPhysical* const> bodies) {
    VEQTYV3Vector least = bodies.front()->GetState().comPosition, most = least;
    for (const VEQDynPhysical* body : bodies) {
        for (int axis = 0; axis < 3; ++axis) {
            const double place = body->GetState().comPosition[axis];
            least[axis] = std::min(least[axis], place);
            most[axis] = std::max(most[axis], place);
        }
    }
    const VEQTYV3Vector size = most - least;
    return size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
}

/// Cuts across an axis, so that each slice has as many bodies. Gives the slice of each of them.
std::vector<int> FindSlices(std::span<VEQDynPhysical* const> bodies, int axis) {
    std::vector<double> places;
    for (const VEQDynPhysical* body : bodies)
        places.push_back(body->GetState().comPosition[axis]);
    std::vector<double> sorted = places;
    std::array<double, nbSeams> cuts;
    for (int i = 0; i < nbSeams; ++i) {
        const auto cut = sorted.begin() + (i + 1) * sorted.size() / nbSlices;
        std::ranges::nth_element(sorted, cut);
        cuts[i] = *cut;
    }
    std::vector<int> slices;
    for (const double place : places)
        slices.push_back(std::ranges::upper_bound(cuts, place) - cuts.begin());
    return slices;
}

/// Some neighbours among the slices or seams.
struct Range {
    int first = nbSections, last = -1;
    void Add(int from, int to) {
        first = std::min(first, from);
        last = std::max(last, to);
    }
};

/// To which section each contact belongs: a slice, or behind these a seam. Seams that share a body are one.
std::vector<int> FindSections(std::span<VEQDynCollision* const> contacts, std::span<const int> slices) {
    std::vector<int> sections;
    std::vector<Range> seamsOfBodies(slices.size());
    for (const VEQDynCollision* contact : contacts) {
        const auto visitBodies = [contact](const auto& visit) {
            for (const int side : {0, 1}) {
                const VEQDynPhysical* body = GetBody(*contact, side);
                if (body && body->IsActive()) visit(body->solverIndex);
            }
        };
        Range met;
        visitBodies([&](int body) { met.Add(slices[body], slices[body]); });
        const bool isWithinSlice = met.first == met.last;
        sections.push_back(isWithinSlice ? met.first : nbSlices + met.first);
        if (isWithinSlice) continue;
        visitBodies([&](int body) { seamsOfBodies[body].Add(nbSlices + met.first, nbSlices + met.last - 1); });
    }
    std::array<int, nbSections> joined;
    std::iota(joined.begin(), joined.end(), 0);
    for (const Range& seams : seamsOfBodies) {
        for (int seam = seams.first + 1; seam <= seams.last; ++seam)
            joined[seam] = seam - 1;
    }
    for (int& section : joined)
        section = joined[section];
    for (int& section : sections)
        section = joined[section];
    return sections;
}

/// Puts those of each section side by side, otherwise in the order in which they stand. Gives where each one ends.
template <class T>
std::array<std::size_t, nbSections + 1> Sort(std::vector<T*>& all, std::span<const int> sections) {
    std::array<std::size_t, nbSections + 1> ends{};
    for (const int section : sections)
        ++ends[section + 1];
    for (int section = 0; section < nbSections; ++section)
        ends[section + 1] += ends[section];
    const std::vector<T*> unsorted = all;
    for (std::size_t i = 0; i < all.size(); ++i)
        all[ends[sections[i]]++] = unsorted[i];
    return ends;
}

}  // namespace

bool VEQDynMSSimuIsland::IsLargeHeap() const {
    constexpr std::size_t least = 750;  // contacts of a slice: they take as long as threads take to meet in each sweep
    return joints_.empty() && contacts_.size() >= nbSlices * least;
}

void VEQDynMSSimuIsland::Divide() {
    sections_.clear();
    if (!IsLargeHeap()) return;
    const std::vector<int> slices = FindSlices(bodies_, FindLongestSide(bodies_));
    for (int i = 0; i < std::ssize(bodies_); ++i)
        bodies_[i]->solverIndex = i;
    const std::vector<int> sections = FindSections(contacts_, slices);
    const auto endsOfBodies = Sort(bodies_, slices), endsOfContacts = Sort(contacts_, sections);
    for (int section = 0; section < nbSections; ++section)
        sections_.push_back({section >= nbSlices, endsOfBodies[section], endsOfContacts[section]});
}

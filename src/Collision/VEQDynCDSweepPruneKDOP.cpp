#include "Collision/VEQDynCDSweepPruneKDOP.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace {

constexpr const char* methodNames[] = {"NO",         "BASIC",      "SP6DOP_F",   "SP12DOP_E",   "SP8DOP_V",
                                       "SP18DOP_FE", "SP14DOP_FV", "SP20DOP_EV", "SP26DOP_FEV", "SP4DOP",
                                       "SP12DOP",    "SP6DOP",     "RUVClash"};

std::vector<VEQTYV3Vector> MakeDirections(VEQDynBroadPhaseMethod method) {
    const double s = std::sqrt(1.0 / 2.0), c = std::sqrt(1.0 / 3.0);
    const std::vector<VEQTYV3Vector> faces = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const std::vector<VEQTYV3Vector> edges = {{s, -s, 0}, {s, s, 0}, {-s, 0, s}, {s, 0, s}, {0, s, -s}, {0, s, s}};
    const std::vector<VEQTYV3Vector> vertices = {{c, c, c}, {c, -c, c}, {-c, c, c}, {-c, -c, c}};
    const auto join = [](std::vector<VEQTYV3Vector> a, const std::vector<VEQTYV3Vector>& b) {
        a.insert(a.end(), b.begin(), b.end());
        return a;
    };
    switch (static_cast<int>(method)) {
        case 2:
            return faces;
        case 3:
            return edges;
        case 4:
            return vertices;
        case 5:
            return join(faces, edges);
        case 6:
            return join(faces, vertices);
        case 7:
            return join(edges, vertices);
        case 8:
            return join(join(faces, edges), vertices);
        case 9:
            return {{1, 0, 0}, {0, 1, 0}};
        case 10:
            return join(vertices, {{1, 0, 0}, {0, 1, 0}});
        case 11:  // an orthonormal frame whose axes make equal angles with z
            return {{std::sqrt(2.0) * c, 0, c}, {-s * c, s, c}, {-s * c, -s, c}};
        default:
            return {};
    }
}

}  // namespace

VEQDynBroadPhaseMethod GetBroadPhaseMethod(const char* name) {
    for (int method = 0; name && method <= eBroadPhaseNoDetector; ++method) {
        if (std::strcmp(name, methodNames[method]) == 0) return static_cast<VEQDynBroadPhaseMethod>(method);
    }
    return eBroadPhaseDefault;
}

VEQDynCDSweepPruneKDOP::VEQDynCDSweepPruneKDOP(VEQDynBroadPhaseMethod method)
    : directions_(MakeDirections(method)), order_(directions_.size()) {}

void VEQDynCDSweepPruneKDOP::SetObjects(std::vector<const VEQDynKDOP*> bounds, std::span<const int> newNumbers) {
    constexpr std::size_t few = 10;  // newcomers that are sorted in one by one
    const std::size_t nbFormer = bounds_.size();
    const std::size_t nbStaying = nbFormer - static_cast<std::size_t>(std::ranges::count(
                                                 newNumbers.first(std::min(nbFormer, newNumbers.size())), -1));
    bounds_ = std::move(bounds);
    areObjectsNew_ = true;
    for (auto* intervals : {&intervals_, &next_})
        intervals->resize(std::max(bounds_.size(), nbFormer) * directions_.size());
    built_ = built_ && newNumbers.size() >= nbFormer && bounds_.size() <= nbStaying + few &&
             bounds_.size() <= 2 * nbWhenBuilt_ + few;
    if (built_) Renumber(newNumbers.first(nbFormer));
}

/// Those that stay keep their places in the lists; new ones come in with the next update.
void VEQDynCDSweepPruneKDOP::Renumber(std::span<const int> newNumbers) {
    const auto find = [&](int object) { return newNumbers[object]; };
    pairs_.Renumber(newNumbers, bounds_.size());
    for (int object = 0; object < std::ssize(newNumbers); ++object) {
        if (find(object) >= 0 && find(object) != object)
            std::copy_n(GetIntervals(object), directions_.size(), GetIntervals(find(object)));
    }
    for (Axis& axis : axes_) {
        std::erase_if(axis, [&](const Endpoint& end) { return find(end.object) < 0; });
        for (Endpoint& end : axis)
            end.object = find(end.object);
    }
    firstNewcomer_ -= std::ranges::count(newNumbers.first(firstNewcomer_), -1);
}

void VEQDynCDSweepPruneKDOP::Update(std::span<const unsigned char> haveChanged) {
    const bool isAnyoneElsewhere = haveChanged.empty() || std::ranges::find(haveChanged, 1) != haveChanged.end();
    const bool areObjectsNew = std::exchange(areObjectsNew_, false);
    if (!areObjectsNew && !isAnyoneElsewhere) return;
    if (!built_) {
        haveChanged = {};
        Build();
    } else {
        if (haveChanged.empty()) TakeOverAllBounds();
        for (int d = 0; d < std::ssize(axes_); ++d) {
            const Range changed = Refresh(d, haveChanged);
            // Who has left may have kept others out of order, if his place was no number.
            Sort(d, areObjectsNew ? Range{0, axes_[d].size()} : changed);
        }
        for (int object = firstNewcomer_; object < std::ssize(bounds_); ++object) {
            if (bounds_[object]) SortIn(object);
        }
    }
    firstNewcomer_ = bounds_.size();
    const bool areAllSorted = axes_.size() == directions_.size();
    pairs_.ChoosePairs([&](int i, int j, bool haveOverlapped) {
        if (areAllSorted) return true;
        const bool areSame = !haveChanged.empty() && !haveChanged[i] && !haveChanged[j];
        return areSame ? haveOverlapped : OverlapAside(i, j);
    });
}

/// By how far the middle half of all objects is spread out on them.
void VEQDynCDSweepPruneKDOP::OrderDirections() {
    std::vector<double> spreads, ends;
    for (int d = 0; d < std::ssize(directions_); ++d) {
        order_[d] = d;
        ends.clear();
        for (const VEQDynKDOP* bounds : bounds_) {
            if (bounds && bounds->GetNbAxes() > d && std::isfinite((*bounds)[d].lower))
                ends.push_back((*bounds)[d].lower);
        }
        const auto find = [&](std::ptrdiff_t quarters) {
            const auto place = ends.begin() + quarters * std::ssize(ends) / 4;
            std::ranges::nth_element(ends, place);
            return *place;
        };
        spreads.push_back(ends.empty() ? 0.0 : find(3) - find(1));
    }
    std::ranges::stable_sort(order_, [&](int a, int b) { return spreads[a] > spreads[b]; });
}

void VEQDynCDSweepPruneKDOP::Build() {
    constexpr int many = 2000;  // from there on the exchanges on a third list take longer than comparing the pairs
    const int nbObjects = bounds_.size();
    pairs_.Reset(nbObjects);
    OrderDirections();
    axes_.resize(nbObjects < many ? directions_.size() : std::min<std::size_t>(2, directions_.size()));
    TakeOverAllBounds();
    for (int d = 0; d < std::ssize(axes_); ++d) {
        Axis& axis = axes_[d];
        axis.clear();
        for (int object = 0; object < nbObjects; ++object) {
            if (!bounds_[object]) continue;
            axis.push_back({0.0, object, false});
            axis.push_back({0.0, object, true});
        }
        Refresh(d, {});
        std::stable_sort(axis.begin(), axis.end(), IsBefore);
    }
    built_ = true;
    nbWhenBuilt_ = bounds_.size();

    std::vector<int> open;  // objects whose interval on the first direction has begun and not ended
    for (const Endpoint& end : axes_.empty() ? Axis() : axes_.front()) {
        if (end.isUpper) {
            std::erase(open, end.object);
            continue;
        }
        for (const int other : open) {
            if (Overlap(other, end.object)) pairs_.AddCandidate(other, end.object);
        }
        open.push_back(end.object);
    }
}

void VEQDynCDSweepPruneKDOP::TakeOverBounds(int object) {
    VEQDynInterval *intervals = GetIntervals(object), *next = next_.data() + object * directions_.size();
    for (int d = 0; d < bounds_[object]->GetNbAxes(); ++d)
        (d < std::ssize(axes_) ? next : intervals)[d] = (*bounds_[object])[order_[d]];
}

void VEQDynCDSweepPruneKDOP::TakeOverAllBounds() {
    for (int object = 0; object < std::ssize(bounds_); ++object) {
        if (bounds_[object]) TakeOverBounds(object);
    }
}

VEQDynCDSweepPruneKDOP::Range VEQDynCDSweepPruneKDOP::Refresh(int direction,
                                                              std::span<const unsigned char> haveChanged) {
    Axis& axis = axes_[direction];
    Range changed{axis.size(), 0};
    for (std::size_t i = 0; i < axis.size(); ++i) {
        Endpoint& end = axis[i];
        if (!haveChanged.empty() && !haveChanged[end.object]) continue;
        VEQDynInterval& interval = GetIntervals(end.object)[direction];
        interval = next_[end.object * directions_.size() + direction];
        end.value = end.isUpper ? interval.upper : interval.lower;
        changed = {std::min(changed.first, i), i};
    }
    return changed;
}

/// Insertion sort: linear for a list that is nearly in order. Beyond the ends that have changed, it is done once one
/// stays where it is.
void VEQDynCDSweepPruneKDOP::Sort(int direction, const Range& changed) {
    Axis& axis = axes_[direction];
    for (std::size_t i = std::max<std::size_t>(changed.first, 1); i < axis.size(); ++i) {
        if (i > changed.last + 1 && !IsBefore(axis[i], axis[i - 1])) break;
        const Endpoint end = axis[i];
        std::size_t k = i;
        for (; k > 0 && IsBefore(end, axis[k - 1]); --k) {
            const Endpoint& passed = axis[k - 1];
            if (passed.isUpper && !end.isUpper) {
                if (Overlap(passed.object, end.object)) pairs_.AddCandidate(passed.object, end.object);
            } else if (!passed.isUpper && end.isUpper) {
                if (OverlapBeside(passed.object, end.object, direction))
                    pairs_.RemoveCandidate(passed.object, end.object);
            }
            axis[k] = passed;
        }
        axis[k] = end;
    }
}

/// Whom a newcomer meets, he learns by asking all who were there before him: one by one they would have to let him
/// pass.
void VEQDynCDSweepPruneKDOP::SortIn(int newcomer) {
    for (int d = 0; d < std::ssize(axes_); ++d) {
        const VEQDynInterval& interval = GetIntervals(newcomer)[d] = next_[newcomer * directions_.size() + d];
        for (const Endpoint& end :
             {Endpoint{interval.lower, newcomer, false}, Endpoint{interval.upper, newcomer, true}})
            axes_[d].insert(std::ranges::upper_bound(axes_[d], end, IsBefore), end);
    }
    for (int other = 0; other < newcomer; ++other) {
        if (bounds_[other] && Overlap(other, newcomer)) pairs_.AddCandidate(other, newcomer);
    }
}

/// On all directions with lists.
bool VEQDynCDSweepPruneKDOP::Overlap(int i, int j) const {
    return std::equal(GetIntervals(i), GetIntervals(i) + axes_.size(), GetIntervals(j),
                      [](const VEQDynInterval& a, const VEQDynInterval& b) { return a.Meets(b); });
}

/// Likewise but for one of them: only such a pair may have been a candidate.
bool VEQDynCDSweepPruneKDOP::OverlapBeside(int i, int j, int direction) const {
    for (int d = 0; d < std::ssize(axes_); ++d) {
        if (d != direction && !GetIntervals(i)[d].Meets(GetIntervals(j)[d])) return false;
    }
    return true;
}

/// On those without lists. All are compared, so that the processor need not guess.
bool VEQDynCDSweepPruneKDOP::OverlapAside(int i, int j) const {
    const VEQDynInterval *a = GetIntervals(i), *b = GetIntervals(j);
    bool overlap = true;
    for (std::size_t d = axes_.size(); d < directions_.size(); ++d)
        overlap &= static_cast<int>(a[d].lower <= b[d].upper) & static_cast<int>(b[d].lower <= a[d].upper);
    return overlap;
}

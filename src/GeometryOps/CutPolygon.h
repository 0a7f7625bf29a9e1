#pragma once

#include <algorithm>

#include "Support/VEQTYV3Vector.h"

/// Convex piece that planes have left of a triangle. Each cut adds one corner at most. There is room for nine cuts;
/// rounding may make some more corners of a sliver, and they don't matter.
struct CutPolygon {
    static constexpr int mostCorners = 12;
    VEQTYV3Vector corners[mostCorners];
    int size = 0;

    void Add(const VEQTYV3Vector& corner) {
        if (size < mostCorners) corners[size++] = corner;
    }
};

/// Cuts along the zero line of a linear function. What lies on the line as a whole counts as below.
template <class Height>
void SplitPolygon(const CutPolygon& polygon, Height getHeight, CutPolygon& below, CutPolygon& above) {
    double heights[CutPolygon::mostCorners], highest = 0.0, lowest = 0.0;
    for (int i = 0; i < polygon.size; ++i) {
        heights[i] = getHeight(polygon.corners[i]);
        highest = std::max(highest, heights[i]);
        lowest = std::min(lowest, heights[i]);
    }
    const CutPolygon whole = polygon;  // may be one of the results
    below.size = above.size = 0;
    if (highest <= 0.0) {
        below = whole;
        return;
    }
    if (lowest >= 0.0) {
        above = whole;
        return;
    }
    for (int i = 0; i < whole.size; ++i) {
        const int j = (i + 1) % whole.size;
        if (heights[i] <= 0.0) below.Add(whole.corners[i]);
        if (heights[i] >= 0.0) above.Add(whole.corners[i]);
        if (!(heights[i] * heights[j] < 0.0)) continue;
        const VEQTYV3Vector crossing =
            whole.corners[i] + heights[i] / (heights[i] - heights[j]) * (whole.corners[j] - whole.corners[i]);
        below.Add(crossing);
        above.Add(crossing);
    }
}

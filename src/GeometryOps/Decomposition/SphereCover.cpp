#include "GeometryOps/Decomposition/SphereCover.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "Frame/VEQDynMatrix3D.h"

namespace {

/// Replaces the values f(p) along a line of cells by the least f(q) + (p − q)² (P. Felzenszwalb and D. Huttenlocher,
/// Distance transforms of sampled functions, 2012).
class LineTransform {
public:
    explicit LineTransform(int size) : lowest_(size), ends_(size), result_(size) {}

    void Run(std::vector<float>& f) {
        const int n = f.size();
        int last = -1;  // of the parabolas that are the lowest somewhere, in order; each is so up to its end
        for (int q = 0; q < n; ++q) {
            const auto meet = [&](int p) { return 0.5F * ((f[q] - f[p]) / float(q - p) + float(q + p)); };
            while (last > 0 && meet(lowest_[last]) <= ends_[last - 1])
                --last;
            if (last >= 0) ends_[last] = meet(lowest_[last]);
            lowest_[++last] = q;
        }
        ends_[last] = std::numeric_limits<float>::infinity();
        for (int p = 0, i = 0; p < n; ++p) {
            while (ends_[i] < float(p))
                ++i;
            const float shift = float(p - lowest_[i]);
            result_[p] = f[lowest_[i]] + shift * shift;
        }
        f.swap(result_);
    }

private:
    std::vector<int> lowest_;
    std::vector<float> ends_, result_;
};

}  // namespace

SphereCover::SphereCover(const VEQDynMatrix3D& surface) : size_(surface.GetSize(0) + 2) {
    depths_.resize(static_cast<std::size_t>(size_) * size_ * size_);
    for (int i = 0; i < surface.GetSize(0); ++i) {
        for (int j = 0; j < surface.GetSize(1); ++j) {
            for (int k = 0; k < surface.GetSize(2); ++k)
                depths_[GetIndex(i, j, k)] = surface(i, j, k) != 0 ? 1.0F : 0.0F;
        }
    }
    FindSolid();
    MeasureDepths();
    std::ranges::stable_sort(solid_, std::ranges::greater(), [&](int cell) { return depths_[cell]; });
}

/// All cells that are not reached from a corner of the grid without crossing the surface.
void SphereCover::FindSolid() {
    constexpr float outside = -1.0F, far = 1e9F;
    const int nbCells = depths_.size();
    std::vector<int> reached{0};
    depths_[0] = outside;
    while (!reached.empty()) {
        const int cell = reached.back();
        reached.pop_back();
        for (const int step : {1, size_, size_ * size_}) {  // beyond a margin lies the margin on the other side
            for (const int next : {cell - step, cell + step}) {
                if (next < 0 || next >= nbCells || depths_[next] != 0.0F) continue;
                depths_[next] = outside;
                reached.push_back(next);
            }
        }
    }
    for (int cell = 0; cell < nbCells; ++cell) {
        const bool isSolid = depths_[cell] != outside;
        depths_[cell] = isSolid ? far : 0.0F;
        if (isSolid) solid_.push_back(cell);
    }
}

void SphereCover::MeasureDepths() {
    LineTransform transform(size_);
    std::vector<float> line(size_);
    for (const int step : {1, size_, size_ * size_}) {
        for (int row = 0; row < size_ * size_; ++row) {
            const int start = row / step * step * size_ + row % step;
            for (int p = 0; p < size_; ++p)
                line[p] = depths_[start + p * step];
            transform.Run(line);
            for (int p = 0; p < size_; ++p)
                depths_[start + p * step] = line[p];
        }
    }
    for (const int cell : solid_)
        depths_[cell] = std::sqrt(depths_[cell]);
}

/// Puts a ball around the deepest cell that is still free, again and again. Stops when there are too many.
SphereCover::Placement SphereCover::Place(double slack, std::size_t mostBalls) const {
    Placement placement{{}, std::vector<int>(depths_.size())};
    for (const int cell : solid_) {
        if (placement.owners[cell] != 0) continue;
        if (placement.balls.size() > mostBalls) break;
        const BoundingBall ball{GetCentre(cell), depths_[cell] - 0.5 + slack};
        placement.balls.push_back(ball);
        const int number = placement.balls.size();

        // The cells whose farthest corner lies in the ball, column by column.
        const auto getRange = [&](double centre, double square) {
            const double reach = std::sqrt(square) - 0.5;
            return std::pair(std::max(static_cast<int>(std::ceil(centre - reach)), 0),
                             std::min(static_cast<int>(std::floor(centre + reach)), size_ - 3));
        };
        const auto getSquare = [](double distance) { return (std::abs(distance) + 0.5) * (std::abs(distance) + 0.5); };
        const auto [firstI, lastI] = getRange(ball.centre.x, ball.radius * ball.radius);
        for (int i = firstI; i <= lastI; ++i) {
            const double inPlane = ball.radius * ball.radius - getSquare(i - ball.centre.x);
            const auto [firstJ, lastJ] = getRange(ball.centre.y, inPlane);
            for (int j = firstJ; j <= lastJ; ++j) {
                const double inColumn = inPlane - getSquare(j - ball.centre.y);
                if (inColumn < 0.25) continue;
                const auto [firstK, lastK] = getRange(ball.centre.z, inColumn);
                for (int k = firstK; k <= lastK; ++k) {
                    int& owner = placement.owners[GetIndex(i, j, k)];
                    if (owner == 0) owner = number;
                }
            }
        }
    }
    return placement;
}

/// Fits every ball anew around the cells that it holds as the first one.
std::vector<BoundingBall> SphereCover::Tighten(const Placement& placement) const {
    std::vector<std::vector<VEQTYV3Point>> borders(placement.balls.size());
    for (const int cell : solid_) {
        const int owner = placement.owners[cell];
        const auto isSame = [&](int other) { return depths_[other] > 0.0F && placement.owners[other] == owner; };
        const int row = size_, plane = size_ * size_;
        if (isSame(cell - 1) && isSame(cell + 1) && isSame(cell - row) && isSame(cell + row) && isSame(cell - plane) &&
            isSame(cell + plane))
            continue;
        borders[owner - 1].push_back(GetCentre(cell));
    }
    std::vector<BoundingBall> balls;
    for (std::size_t i = 0; i < borders.size(); ++i) {
        BoundingBall ball = *FindBoundingBall(borders[i]);
        ball.radius += std::numbers::sqrt3 / 2.0;  // from the centre of a cell to its corners
        balls.push_back(ball.radius < placement.balls[i].radius ? ball : placement.balls[i]);
    }
    return balls;
}

std::vector<BoundingBall> SphereCover::Cover(double slack) const {
    return Tighten(Place(slack, solid_.size()));
}

std::vector<BoundingBall> SphereCover::CoverWith(int count) const {
    const std::size_t mostBalls = count;
    double low = 1.0, high = 2.0 * size_;  // there one ball will do
    Placement best = Place(low, mostBalls);
    if (best.balls.size() <= mostBalls) return Tighten(best);
    while (high > 1.02 * low) {
        const double slack = std::sqrt(low * high);
        Placement placement = Place(slack, mostBalls);
        const bool isEnough = placement.balls.size() <= mostBalls;
        (isEnough ? high : low) = slack;
        if (isEnough) best = std::move(placement);
    }
    return Tighten(best);
}

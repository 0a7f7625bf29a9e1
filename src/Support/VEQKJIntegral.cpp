#include "Support/VEQKJIntegral.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

// Nodes and weights of the 15-point Kronrod rule on [−1, 1], from the end to the middle; every second node belongs to
// the 7-point Gauss rule.
constexpr std::array<double, 8> nodes = {
    0.991455371120812639, 0.949107912342758525, 0.864864423359769073, 0.741531185599394440,
    0.586087235467691130, 0.405845151377397167, 0.207784955007898468, 0.0};
constexpr std::array<double, 8> kronrodWeights = {0.022935322010529225, 0.063092092629978553, 0.104790010322250184,
                                                  0.140653259715525919, 0.169004726639267903, 0.190350578064785410,
                                                  0.204432940075298892, 0.209482141084727828};
constexpr std::array<double, 4> gaussWeights = {0.129484966168869693, 0.279705391489276668, 0.381830050505118945,
                                                0.417959183673469388};

/// Node i of the 15, from −1 to 1.
constexpr double GetNode(std::size_t i) {
    return i < 7 ? -nodes[i] : nodes[14 - i];
}

/// What the polynomial through the 15 values makes of each of them at 1.
constexpr std::array<double, 15> weightsAtEnd = [] {
    std::array<double, 15> weights{};
    for (std::size_t i = 0; i < weights.size(); ++i) {
        weights[i] = 1.0;
        for (std::size_t k = 0; k < weights.size(); ++k) {
            if (k != i) weights[i] *= (1.0 - GetNode(k)) / (GetNode(i) - GetNode(k));
        }
    }
    return weights;
}();

// The two rules may differ by this part of the whole. The Kronrod value, which is used, is then far more accurate for a
// smooth function, and about so accurate across a jump.
constexpr double tolerance = 1e-11;
constexpr int maxIntervals = 2000;  // in one panel
constexpr double maxPanels = 1024.0;

}  // namespace

struct VEQKJIntegral::Samples {
    std::array<double, 15> weighted;  // values times weights, from the lower limit to the upper one
    double error;                     // difference between the two rules, or what they cannot see
    double size;                      // integral of the absolute value
};

VEQKJIntegral::VEQKJIntegral(VEQKJFactory& factory, VEQKJExpression* integrand, VEQKJVariable* variable,
                             VEQKJExpression* limit, int times)
    : VEQKJExpression(factory, eKJIntegral, {limit}),
      integrand_(integrand),
      variable_(variable),
      times_(times),
      parameters_(integrand->GetPresentVariables()),
      integrals_(times) {
    std::erase(parameters_, variable);
    parameterValues_.resize(parameters_.size());
}

double VEQKJIntegral::Compute(double limit) const {
    if (!std::isfinite(limit)) return std::numeric_limits<double>::quiet_NaN();

    double width = 1.0;
    while (std::abs(limit) > maxPanels * width)
        width *= 2.0;
    width = std::copysign(width, limit);
    bool valid = width == width_;
    for (std::size_t i = 0; i < parameters_.size(); ++i) {
        valid &= parameterValues_[i] == parameters_[i]->GetValue();
        parameterValues_[i] = parameters_[i]->GetValue();
    }
    if (!valid) ForgetPanels(width);

    // The integrand may contain an integral over the same variable.
    const double outerValue = variable_->GetValue();
    const std::size_t times = times_;
    const std::size_t panel = limit / width;
    for (std::size_t known = panelEnds_.size() / times; known <= panel; ++known) {
        std::copy(panelEnds_.end() - times_, panelEnds_.end(), integrals_.begin());
        Advance(static_cast<double>(known - 1) * width, static_cast<double>(known) * width);
        panelEnds_.insert(panelEnds_.end(), integrals_.begin(), integrals_.end());
    }
    std::copy_n(panelEnds_.begin() + static_cast<std::ptrdiff_t>(panel * times), times, integrals_.begin());
    Advance(static_cast<double>(panel) * width, limit);
    variable_->SetValue(outerValue);
    return integrals_.back();
}

void VEQKJIntegral::ForgetPanels(double width) const {
    width_ = width;
    panelEnds_.assign(times_, 0.0);
}

/// Takes the integrals from one place to another, in steps that are halved until the two rules agree.
void VEQKJIntegral::Advance(double from, double to) const {
    if (from == to) return;
    std::array<double, 64> ends;  // of the steps that are still to do, the nearest one last
    std::size_t nbEnds = 1;
    ends[0] = to;
    double size = 0.0;
    for (int intervals = 0; nbEnds > 0; ++intervals) {
        const double end = ends[nbEnds - 1];
        const Samples samples = Sample(from, end);
        if (intervals == 0) size = samples.size;
        const bool differ = samples.error > tolerance * size;  // false for NaN, which no step mends
        if (differ && nbEnds < ends.size() && intervals < maxIntervals) {
            ends[nbEnds++] = 0.5 * (from + end);
        } else {
            AddToIntegrals(samples, from, end);
            from = end;
            --nbEnds;
        }
    }
}

VEQKJIntegral::Samples VEQKJIntegral::Sample(double from, double to) const {
    const double half = 0.5 * (to - from);
    const double middle = 0.5 * (from + to);
    const auto integrandAt = [&](double place) {
        variable_->SetValue(middle + half * place);
        return half * integrand_->Eval();
    };
    Samples samples{};
    double difference = 0.0;
    double expectedAtStart = 0.0, expectedAtEnd = 0.0;
    for (std::size_t i = 0; i < samples.weighted.size(); ++i) {
        const std::size_t node = std::min(i, 14 - i);
        const double value = integrandAt(GetNode(i));
        samples.weighted[i] = kronrodWeights[node] * value;
        samples.size += std::abs(samples.weighted[i]);
        difference += samples.weighted[i] - (node % 2 ? gaussWeights[node / 2] * value : 0.0);
        expectedAtStart += weightsAtEnd[14 - i] * value;
        expectedAtEnd += weightsAtEnd[i] * value;
    }
    // A jump between the last node and the end changes neither rule; the value there gives it away. A jump at the very
    // end is none of this step's, and an infinite value there is no sign of one.
    constexpr double nearlyOne = 1.0 - 1e-12;
    const double surprise =
        std::abs(integrandAt(-nearlyOne) - expectedAtStart) + std::abs(integrandAt(nearlyOne) - expectedAtEnd);
    samples.error = std::abs(difference);
    if (std::isfinite(surprise)) samples.error = std::max(samples.error, surprise * (1.0 - nodes[0]));
    return samples;
}

/// With h the length of the step, the n-fold integral grows to Σₖ hⁿ⁻ᵏ / (n − k)! Iₖ + ∫ (to − s)ⁿ⁻¹ / (n − 1)! f(s)
/// ds.
void VEQKJIntegral::AddToIntegrals(const Samples& samples, double from, double to) const {
    const double half = 0.5 * (to - from);
    for (int n = times_; n >= 1; --n) {
        double sum = 0.0;
        double weight = 1.0;  // hⁿ⁻ᵏ / (n − k)!
        for (int k = n; k >= 1; --k) {
            sum += weight * integrals_[k - 1];
            weight *= (to - from) / (n - k + 1);
        }
        for (std::size_t i = 0; i < samples.weighted.size(); ++i) {
            double kernel = 1.0;
            for (int k = 1; k < n; ++k)
                kernel *= half * (1.0 - GetNode(i)) / k;
            sum += kernel * samples.weighted[i];
        }
        integrals_[n - 1] = sum;
    }
}

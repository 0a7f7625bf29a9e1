#include "Numerics/Trees/LinkTree.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "Numerics/FourRows.h"

namespace {

constexpr std::integral_constant<int, LinkTree::width> rigid;

/// Most links have the velocity of a body alone, and loops of known length take a third of the time.
template <class Visit>
[[gnu::always_inline]] inline void WithSize(int nbValues, const Visit& visit) {
    if (nbValues == LinkTree::width) return visit(rigid);
    visit(nbValues);
}

/// What a body has of the velocity of a link.
[[gnu::always_inline]] inline void AddBody(const Four* link, Four* to) {
    to[0] += link[0];
    to[1] += Four{link[1][0], link[1][1]};
}

}  // namespace

void LinkTree::Clear() {
    links_.clear();
    nbFours_ = 0;
    mostFours_ = CountFours(width);
    nbFoursOfValues_ = 0;
    values_.Clear();
}

LinkTree::Link& LinkTree::Add(int parent, int nbValues, int nbSeen, int mostMotions) {
    Link& link = links_.emplace_back(Link{parent, nbValues, nbSeen, mostMotions});
    link.firstFour = nbFours_;
    link.values = nbFoursOfValues_;
    nbFours_ += CountFours(nbValues);
    mostFours_ = std::max(mostFours_, CountFours(nbValues));
    nbFoursOfValues_ = GetCarrierIndex(link) + nbValues * CountFours(nbSeen);
    return link;
}

void LinkTree::Factorize(std::size_t i, const Resistance* resistances) {
    DoFast([this, i, resistances] {
        const Link& link = links_[i];
        WithSize(
            link.nbValues, [&](auto nbValues) __attribute__((always_inline)) {
                TakeOutMotions(link, nbValues, resistances);
                if (link.parent != ground) PassInertiaOn(link, nbValues);
            });
    });
}

/// One after the other, so that the next ones find what is left of the inertia. Where nobody asks for their rates, they
/// are changed until none feels another, and each has a mass of one.
template <class Size>
void LinkTree::TakeOutMotions(const Link& link, Size nbValues, const Resistance* resistances) {
    const int n = CountFours(nbValues);
    Four* inertia = GetInertiaRows(link);
    double* perRoots = ToNumbers(&values_[GetRootIndex(link)]);
    for (int i = link.nbMotions; i-- > 0;) {
        Four *motion = GetMotionFours(link, i), *momentum = motion + n;
        for (int k = i + 1; !resistances && k < link.nbMotions; ++k)
            AddMultiple(n, -Multiply(n, GetMomentum(link, k), motion), GetMotionFours(link, k), motion);
        std::fill_n(momentum, n, Four{});
        AddRows(nbValues, n, ToNumbers(motion), inertia, momentum);  // it is symmetric
        double mass = Multiply(n, momentum, motion);
        if (resistances) {
            constexpr double rounding = 1e-6;  // of the least
            mass += resistances[i].own;
            if (!(mass > rounding * resistances[i].least)) mass = resistances[i].least;
        }
        perRoots[i] = 1.0 / std::sqrt(mass);
        for (int c = 0; c < n; ++c) {
            momentum[c] *= perRoots[i];
            if (!resistances) motion[c] *= perRoots[i];
        }
        if (!resistances && link.IsFree()) continue;
        for (int c = 0; c < nbValues; ++c)
            AddMultiple(n, -ToNumbers(momentum)[c], momentum, inertia + n * c);
    }
}

/// What moves is felt by the parent as far as that carries it.
template <class Size>
void LinkTree::PassInertiaOn(const Link& link, Size nbValues) {
    const int n = CountFours(nbValues), nbOfParent = CountFours(links_[link.parent]);
    const Four* inertia = GetInertiaRows(link);
    Four* sum = GetInertiaRows(links_[link.parent]);
    if (link.nbSeen == 0) {
        for (int c = 0; c < width; ++c)
            AddBody(inertia + n * c, sum + nbOfParent * c);
        return;
    }
    WithSize(
        link.nbSeen, [&](auto nbSeen) __attribute__((always_inline)) {
            const int m = CountFours(nbSeen);
            const Four* carrier = GetCarrierRows(link);
            const auto isZero = [](double share) { return share == 0.0; };
            int nbCarried = nbValues;  // modes and springs may have nothing to do with the parent
            while (nbCarried > width && std::all_of(ToNumbers(carrier + m * (nbCarried - 1)),
                                                    ToNumbers(carrier + m * (nbCarried - 1)) + nbSeen, isZero))
                --nbCarried;
            momenta_.SetZero(m * nbCarried);
            Four* const momenta = &momenta_[0];
            for (int c = 0; c < nbCarried; ++c)
                AddRows(nbCarried, m, ToNumbers(inertia + n * c), carrier, momenta + m * c);
            for (int r = 0; r < nbSeen; ++r) {
                for (int i = 0; i < m; ++i) {
                    Four felt = sum[nbOfParent * r + i];
                    for (int c = 0; c < nbCarried; ++c)
                        felt += ToNumbers(carrier + m * c)[r] * momenta[m * c + i];
                    sum[nbOfParent * r + i] = felt;
                }
            }
        });
}

template <class Size>
void LinkTree::PassOn(const Link& link, Size nbValues, const Four* push, Four* onParent) const {
    if (link.nbSeen == 0) return AddBody(push, onParent);
    WithSize(
        link.nbSeen, [&](auto nbSeen) __attribute__((always_inline)) {
            AddRows(nbValues, CountFours(nbSeen), ToNumbers(push), GetCarrierRows(link), onParent);
        });
}

template <class Size>
void LinkTree::GoAlong(const Link& link, Size nbValues, const Four* parent, Four* velocity) const {
    if (link.parent == ground || link.nbSeen == 0) {
        std::fill_n(velocity, CountFours(nbValues), Four{});
        if (link.parent != ground) AddBody(parent, velocity);
        return;
    }
    WithSize(
        link.nbSeen, [&](auto nbSeen) __attribute__((always_inline)) {
            MultiplyRows(nbValues, CountFours(nbSeen), GetCarrierRows(link), parent, velocity);
        });
}

void LinkTree::FindChanges(double* forces) const {
    DoFast([this, forces] {
        pushes_.Resize(nbFours_);
        arePushed_.assign(links_.size(), 0);
        const auto getPush = [this](int i) __attribute__((always_inline)) {
            Four* push = &pushes_[links_[i].firstFour];
            if (!std::exchange(arePushed_[i], 1)) std::fill_n(push, CountFours(links_[i]), Four{});
            return push;
        };
        for (int i = static_cast<int>(links_.size()); i-- > 0;) {
            const Link& link = links_[i];
            double* changes = forces + link.firstMotion;
            const auto isZero = [](double value) { return value == 0.0; };
            if (!arePushed_[i] && std::all_of(changes, changes + link.nbMotions, isZero)) continue;
            Four* push = getPush(i);
            WithSize(
                link.nbValues, [&](auto nbValues) __attribute__((always_inline)) {
                    const int n = CountFours(nbValues);
                    for (int k = link.nbMotions; k-- > 0;) {
                        changes[k] = (changes[k] + Multiply(n, GetMotionFours(link, k), push)) * GetPerRoots(link)[k];
                        AddMultiple(n, -changes[k], GetMomentum(link, k), push);
                    }
                    if (link.parent != ground) PassOn(link, nbValues, push, getPush(link.parent));
                });
        }
    });
}

void LinkTree::FindRates(double* changes) const {
    DoFast([this, changes] {
        velocities_.Resize(nbFours_);
        for (const Link& link : links_) {
            const Four* parent = link.parent == ground ? nullptr : &velocities_[links_[link.parent].firstFour];
            WithSize(
                link.nbValues, [&](auto nbValues) __attribute__((always_inline)) {
                    const int n = CountFours(nbValues);
                    Four* velocity = &velocities_[link.firstFour];
                    double* rates = changes + link.firstMotion;
                    GoAlong(link, nbValues, parent, velocity);
                    for (int k = 0; k < link.nbMotions; ++k) {
                        rates[k] = (rates[k] - Multiply(n, GetMomentum(link, k), velocity)) * GetPerRoots(link)[k];
                        AddMultiple(n, rates[k], GetMotionFours(link, k), velocity);
                    }
                });
        }
    });
}

void LinkTree::FindMomenta(double* rates) const {
    velocities_.Resize(nbFours_);
    for (const Link& link : links_) {
        const int n = CountFours(link);
        Four* velocity = &velocities_[link.firstFour];
        GoAlong(link, link.nbValues, link.parent == ground ? nullptr : &velocities_[links_[link.parent].firstFour],
                velocity);
        for (int i = 0; i < link.nbMotions; ++i) {
            double& rate = rates[link.firstMotion + i];
            const double own = rate;
            rate = rate / GetPerRoots(link)[i] + Multiply(n, GetMomentum(link, i), velocity);
            AddMultiple(n, own, GetMotionFours(link, i), velocity);
        }
    }
    pushes_.SetZero(nbFours_);  // that the changes hold against
    for (std::size_t k = links_.size(); k-- > 0;) {
        const Link& link = links_[k];
        const int n = CountFours(link);
        Four* push = &pushes_[link.firstFour];
        for (int i = link.nbMotions; i-- > 0;) {
            double& change = rates[link.firstMotion + i];
            const double own = change;
            change = change / GetPerRoots(link)[i] + Multiply(n, GetMotionFours(link, i), push);
            AddMultiple(n, own, GetMomentum(link, i), push);
        }
        if (link.parent != ground) PassOn(link, link.nbValues, push, &pushes_[links_[link.parent].firstFour]);
    }
}

void LinkTree::Hold(std::span<const int> links, Four* pushes, Four* velocities) {
    changes_.Resize(nbFours_);  // there are no more motions than values
    velocities_.Resize(2 * mostFours_);
    DoFast([this, links, pushes, velocities] {
        for (std::size_t i = links.size(); i-- > 0;) {
            const Link& link = links_[links[i]];
            Four *push = pushes + link.firstFour, *given = velocities + link.firstFour;
            WithSize(
                link.nbValues, [&](auto nbValues) __attribute__((always_inline)) {
                    const int n = CountFours(nbValues);
                    double* changes = ToNumbers(&changes_[link.firstFour]);
                    for (int k = 0; k < link.nbMotions; ++k)
                        changes[k] = Multiply(n, GetMotionFours(link, k), push);
                    if (!link.IsFree()) {
                        Four* const held = &velocities_[0];
                        std::fill_n(held, n, Four{});
                        AddRows(nbValues, n, ToNumbers(given), GetInertiaRows(link), held);
                        for (int k = 0; k < link.nbMotions; ++k)
                            AddMultiple(n, changes[k], GetMomentum(link, k), held);
                        AddMultiple(n, -1.0, held, push);
                    }
                    if (link.parent != ground) PassOn(link, nbValues, push, pushes + links_[link.parent].firstFour);
                });
        }
        Four *carried = &velocities_[0], *momentum = carried + mostFours_;
        for (const int i : links) {
            const Link& link = links_[i];
            Four *push = pushes + link.firstFour, *velocity = velocities + link.firstFour;
            WithSize(
                link.nbValues, [&](auto nbValues) __attribute__((always_inline)) {
                    const int n = CountFours(nbValues);
                    if (link.parent != ground) {
                        GoAlong(link, nbValues, velocities + links_[link.parent].firstFour, carried);
                        std::fill_n(momentum, n, Four{});
                        AddRows(nbValues, n, ToNumbers(carried), GetInertiaRows(link), momentum);
                        AddMultiple(n, -1.0, momentum, push);
                        AddMultiple(n, 1.0, carried, velocity);
                    }
                    double* changes = ToNumbers(&changes_[link.firstFour]);
                    for (int k = 0; k < link.nbMotions; ++k)  // they do not feel each other
                        changes[k] -= Multiply(n, GetMomentum(link, k), velocity);
                    for (int k = 0; k < link.nbMotions; ++k)
                        AddMultiple(n, changes[k], GetMotionFours(link, k), velocity);
                });
        }
    });
}

int LinkTree::NumberMotions() {
    int next = 0;
    for (int i = 0; i < static_cast<int>(links_.size()); ++i) {
        if (links_[i].parent != i - 1) next = Pad(next);
        links_[i].firstMotion = next;
        next += links_[i].nbMotions;
    }
    answers_.assign(links_.size(), Answer());
    answerBlocks_.clear();
    return CountFours(next);
}

/// Who asks a link asks all up to its root as well: what a push on it changes there is what gets through to its parent.
LinkTree::Answer LinkTree::GetAnswer(int link) {
    if (link == ground) return {};
    asked_.clear();
    for (int i = link; i != ground && answers_[i].end == 0; i = links_[i].parent)
        asked_.push_back(i);
    for (; !asked_.empty(); asked_.pop_back())
        FindAnswer(asked_.back());
    return answers_[link];
}

/// What of six pushes on the body of a link gets to its parent: the carrier, less what the motions take.
void LinkTree::FindPassage(const Link& link, Four* passage) const {
    constexpr int m = CountFours(width);
    const Four* carrier = GetCarrierRows(link);
    std::copy_n(carrier, m * width, passage);
    for (int i = 0; i < link.nbMotions; ++i) {
        alignas(alignmentOfFour) Four taken[m] = {};
        AddRows(link.nbValues, m, ToNumbers(GetMomentum(link, i)), carrier, taken);
        for (int push = 0; push < width; ++push)
            AddMultiple(m, -GetMotion(link, i)[push], taken, passage + m * push);
    }
}

void LinkTree::FindAnswer(int i) {
    DoFast([this, i] {
        const Link& link = links_[i];
        const std::size_t first = answerBlocks_.size();
        for (int end = link.firstMotion + link.nbMotions, k = end; k > link.firstMotion; k = k / 4 * 4) {
            AnswerBlock& block = answerBlocks_.emplace_back(--k / 4 * 4);
            static constexpr double none[width] = {};
            const double* motions[4];
            for (int lane = 0; lane < 4; ++lane) {
                const int motion = block.index + lane;
                motions[lane] =
                    motion >= link.firstMotion && motion < end ? GetMotion(link, motion - link.firstMotion) : none;
            }
            for (int push = 0; push < width; ++push)
                block.changes[push] = Four{motions[0][push], motions[1][push], motions[2][push], motions[3][push]};
        }
        if (link.parent != ground) {
            alignas(alignmentOfFour) Four passage[CountFours(width) * width];
            FindPassage(link, passage);
            const Answer ofParent = answers_[link.parent];
            for (std::size_t k = ofParent.first; k < ofParent.end; ++k) {
                const int index = answerBlocks_[k].index;
                if (answerBlocks_.size() == first || answerBlocks_.back().index != index)
                    answerBlocks_.emplace_back(index);
                for (int push = 0; push < width; ++push)
                    AddRows(width, 1, ToNumbers(passage + CountFours(width) * push), answerBlocks_[k].changes,
                            &answerBlocks_.back().changes[push]);
            }
        }
        answers_[i] = {first, answerBlocks_.size()};
    });
}

void LinkTree::Respond(int a, int b, const double (*rows)[2 * width], int nbRows, std::vector<ImpulseBlock>& blocks) {
    const Answer answers[] = {GetAnswer(a), GetAnswer(b)};
    const auto respond = [&](auto count) __attribute__((always_inline)) {
        std::size_t next[] = {answers[0].first, answers[1].first};
        const auto getIndex = [&](int side) {
            return next[side] < answers[side].end ? answerBlocks_[next[side]].index : -1;
        };
        for (int index; (index = std::max(getIndex(0), getIndex(1))) >= 0;) {
            ImpulseBlock& block = blocks.emplace_back(index);
            for (const int side : {0, 1}) {
                if (getIndex(side) != index) continue;
                const AnswerBlock& answer = answerBlocks_[next[side]++];
                for (int r = 0; r < count; ++r)
                    AddRows(width, 1, rows[r] + width * side, answer.changes, &block.rows[r]);
            }
        }
    };
    DoFast([&] {
        if (nbRows == 1) return respond(std::integral_constant<int, 1>());
        if (nbRows == 3) return respond(std::integral_constant<int, 3>());
        respond(nbRows);
    });
}

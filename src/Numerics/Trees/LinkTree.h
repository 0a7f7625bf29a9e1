#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "Numerics/FourRows.h"
#include "Numerics/Trees/ImpulseBlock.h"

/// Links that hang on each other, and how they answer pushes.
///
/// A link goes along with its parent, and moves besides. Each is seen with all that hangs on it: how its motions answer
/// a push, and what of the push goes on to its parent (articulated bodies: R. Featherstone, 1983; G. Rodriguez, A.
/// Jain, K. Kreutz-Delgado, A spatial operator algebra for manipulator modeling and control, 1991). So everything takes
/// time in proportion to the number of links.
///
/// What pushes change is told by one number for each motion, such that the kinetic energy is half the sum of their
/// squares: the mass matrix of the motions is M = Lᵀ L, and the changes are L times the rates.
class LinkTree {
public:
    static constexpr int ground = -1;
    static constexpr int width = 6;  // values of a body's velocity

    /// Values stand in fours, and the last ones are filled up with zeros.
    static constexpr int CountFours(int nbValues) { return (nbValues + 3) / 4; }
    static constexpr int Pad(int nbValues) { return 4 * CountFours(nbValues); }

    struct Link {
        int parent;       // has a smaller number
        int nbValues;     // of its velocity: those of its body, and one for each spring or deformation within
        int nbSeen;       // values of the parent's velocity that carry it; 0: it goes along as if both were one body
        int mostMotions;  // for which there is room
        int nbMotions = 0;
        int firstMotion = 0;     // among all
        int firstFour = 0;       // of its velocity among those of all links, in fours
        std::size_t values = 0;  // in `values_`

        /// From one row of the inertia or of the carrier to the next one.
        int GetStride() const { return Pad(nbValues); }
        int GetCarrierStride() const { return Pad(nbSeen); }

        /// Whether nothing holds it.
        bool IsFree() const { return parent == ground && nbMotions == nbValues; }
    };
    /// Of a motion: the inertia that it has by itself, and the one that it gets when it moves next to nothing.
    struct Resistance {
        double own = 0.0, least = 0.0;
    };

    void Clear();
    /// Who adds links writes what belongs to them, once all have been added and there is room for it: their motions and
    /// the numbers of these, too.
    Link& Add(int parent, int nbValues, int nbSeen, int mostMotions);
    void MakeRoom() { values_.Resize(nbFoursOfValues_); }
    Link& GetLink(std::size_t i) { return links_[i]; }
    const std::vector<Link>& GetLinks() const { return links_; }
    /// Of the velocities of all links.
    std::size_t GetNbFours() const { return nbFours_; }

    /// Square matrix, that of the link alone before it is factorised.
    double* GetInertia(const Link& link) { return ToNumbers(GetInertiaRows(link)); }
    /// The same before it is written anew: zero, so that nothing of another state stays.
    double* ResetInertia(const Link& link) {
        std::fill_n(GetInertiaRows(link), CountFours(link) * link.nbValues, Four{});
        return GetInertia(link);
    }
    /// Mass, first moment, and moments and products of inertia of a rigid body, about the point that everything is
    /// written about.
    struct RigidInertia {
        double mass, x, y, z;
        double xx, yy, zz, xy, xz, yz;
    };
    /// Writes what a link's body resists as a whole. In fours, as it is read.
    [[gnu::always_inline]] void SetInertia(const Link& link, const RigidInertia& inertia) {
        const auto& [m, x, y, z, xx, yy, zz, xy, xz, yz] = inertia;
        const int n = CountFours(link);
        Four* row = GetInertiaRows(link);
        const auto write = [&](const Four& first, const Four& last) __attribute__((always_inline)) {
            row[0] = first;
            row[1] = last;
            row += n;
        };
        write(Four{m}, Four{z, -y});
        write(Four{0.0, m, 0.0, -z}, Four{0.0, x});
        write(Four{0.0, 0.0, m, y}, Four{-x});
        write(Four{0.0, -z, y, xx}, Four{xy, xz});
        write(Four{z, 0.0, -x, xy}, Four{yy, yz});
        write(Four{-y, x, 0.0, xz}, Four{yz, zz});
    }
    /// Velocity at a rate of one.
    double* GetMotion(const Link& link, int i) { return ToNumbers(GetMotionFours(link, i)); }
    const double* GetMotion(const Link& link, int i) const { return ToNumbers(GetMotionFours(link, i)); }
    Four* GetMotionFours(const Link& link, int i) { return &values_[GetMotionIndex(link, i)]; }
    /// A row for each value of the velocity, with its share of what is seen of the parent.
    double* GetCarrier(const Link& link) { return ToNumbers(GetCarrierRows(link)); }
    Four* GetCarrierRow(const Link& link, int value) { return GetCarrierRows(link) + CountFours(link.nbSeen) * value; }

    /// From the last link to the first. The resistances are those of its motions. Null: nobody will ask for forces and
    /// rates along them; then they may change.
    void Factorize(std::size_t i, const Resistance* resistances = nullptr);

    /// From forces along the motions to what they change, and from there to the rates; in place.
    void FindChanges(double* forces) const;
    void FindRates(double* changes) const;
    /// The velocity of a link that belongs to the rates found last.
    const double* GetVelocity(std::size_t i) const { return ToNumbers(&velocities_[links_[i].firstFour]); }
    /// From rates to M times these, in place.
    void FindMomenta(double* rates) const;
    /// What has been written and factorised, for who comes back there.
    const Fours& GetValues() const { return values_; }
    void ExchangeValues(Fours& values) { std::swap(values_, values); }

    /// Links are pushed, and go along with their parents but for given velocities: finds how they move, and which part
    /// of the pushes has to be held against for that. All that hang together take part, in their order.
    void Hold(std::span<const int> links, Four* pushes, Four* velocities);

    /// Gives the motions their numbers, once all links have been factorised. Those of a link share a block of four with
    /// its parent's where that comes just before it. Returns how many blocks there are.
    int NumberMotions();
    /// Appends what impulses of one along up to three rows between two links change of these, the last blocks first.
    void Respond(int a, int b, const double (*rows)[2 * width], int nbRows, std::vector<ImpulseBlock>& blocks);

private:
    static int CountFours(const Link& link) { return CountFours(link.nbValues); }

    // What belongs to a link, one after the other; the motions each with their momentum.
    Four* GetInertiaRows(const Link& link) { return &values_[link.values]; }
    std::size_t GetMotionIndex(const Link& link, int i) const {
        return link.values + CountFours(link) * (link.nbValues + 2 * i);
    }
    std::size_t GetRootIndex(const Link& link) const { return GetMotionIndex(link, link.mostMotions); }
    std::size_t GetCarrierIndex(const Link& link) const { return GetRootIndex(link) + CountFours(link.mostMotions); }
    const Four* GetMotionFours(const Link& link, int i) const { return &values_[GetMotionIndex(link, i)]; }
    const Four* GetMomentum(const Link& link, int i) const { return GetMotionFours(link, i) + CountFours(link); }
    const double* GetPerRoots(const Link& link) const { return ToNumbers(&values_[GetRootIndex(link)]); }
    Four* GetCarrierRows(const Link& link) { return &values_[GetCarrierIndex(link)]; }
    const Four* GetCarrierRows(const Link& link) const { return &values_[GetCarrierIndex(link)]; }

    template <class Size>
    [[gnu::always_inline]] inline void TakeOutMotions(const Link& link, Size nbValues, const Resistance* resistances);
    template <class Size>
    [[gnu::always_inline]] inline void PassInertiaOn(const Link& link, Size nbValues);
    template <class Size>
    [[gnu::always_inline]] inline void PassOn(const Link& link, Size nbValues, const Four* push, Four* onParent) const;
    template <class Size>
    [[gnu::always_inline]] inline void GoAlong(const Link& link, Size nbValues, const Four* parent,
                                               Four* velocity) const;

    /// What each of six pushes on the body of a link changes of a block: of its own motions, or of others on the way to
    /// the root. It is found once, however many rows push there.
    struct AnswerBlock {
        int index;
        alignas(alignmentOfFour) Four changes[width] = {};
    };
    struct Answer {
        std::size_t first = 0, end = 0;  // in `answerBlocks_`; 0: nobody has asked for it
    };
    Answer GetAnswer(int link);
    void FindAnswer(int link);
    [[gnu::always_inline]] inline void FindPassage(const Link& link, Four* passage) const;

    std::vector<Link> links_;
    std::vector<Answer> answers_;  // of the links
    std::vector<AnswerBlock> answerBlocks_;
    std::vector<int> asked_;  // links, work space
    std::size_t nbFours_ = 0;
    int mostFours_ = 0;
    std::size_t nbFoursOfValues_ = 0;
    Fours values_;
    mutable Fours pushes_, velocities_, changes_;  // work space
    mutable std::vector<char> arePushed_;          // links, likewise
    Fours momenta_;                                // likewise
};

#pragma once

#include <cstddef>
#include <vector>

/// Which joints of some bodies make trees, and which are left over and close loops.
///
/// The trees grow from everything that is fixed at once, so a rope between two posts is cut in its middle; those that
/// nothing holds grow from their own middle. That keeps the ways to the roots short. The more a joint holds, the
/// earlier it comes, so that what is left over holds little.
class TreeFromJoints {
public:
    static constexpr int ground = -1;
    /// Rows that may hold a body to its parent.
    static constexpr int mostRowsBeside = 12;

    /// A joint with its rows; the bodies are numbers or `ground`.
    struct Joint {
        int a, b;
        int firstRow, nbRows;
        int nbSoftRows = 0;  // of them
        /// Rows between four bodies are told as those of two joints, one after the other, for two bodies each. They
        /// close loops.
        enum Part : char { eWhole, eFirstHalf, eSecondHalf } part = eWhole;

        friend bool operator==(const Joint&, const Joint&) = default;
    };
    /// A body and what holds it in its tree.
    struct Link {
        int body;
        int parent;  // its link, or `ground`
        int joint;   // to the parent; −1: none. `GetNextBeside` gives the others.
    };

    /// Joints that are marked as loose hold no body in its tree.
    void Plan(const std::vector<Joint>& joints, const std::vector<char>& isLoose, int nbBodies);

    /// In the order of a walk that goes down the largest branch first.
    const std::vector<Link>& GetLinks() const { return links_; }
    int GetLinkOf(int body) const { return body == ground ? ground : linkOf_[body]; }
    /// Another joint between the same two links; −1: none.
    int GetNextBeside(int joint) const { return nextBeside_[joint]; }
    /// Joints that are left over.
    const std::vector<int>& GetLoops() const { return loops_; }

private:
    static constexpr int unknown = -2;
    static constexpr int none = -1;
    struct Body {
        int parent = unknown;  // body
        int joint = none, lastBeside = none;
        int nbRows = 0;     // of all joints to the parent
        int size = 1;       // of its branch
        int heir = none;    // root of the largest branch below
        int nextIndex = 0;  // for the other branches
    };

    void ListJoints(const std::vector<Joint>& joints, const std::vector<char>& isLoose);
    void Reach(const std::vector<Joint>& joints, int body, int parent, int joint);
    void Grow(const std::vector<Joint>& joints);
    int FindMiddle(const std::vector<Joint>& joints, int body);
    int FindFarthest(const std::vector<Joint>& joints, int body);
    void PlaceOtherJoints(const std::vector<Joint>& joints, const std::vector<char>& isLoose);
    void NumberLinks();
    int GetPartner(const Joint& joint, int body) const {
        const int partner = (joint.a == ground ? ground_ : joint.a) == body ? joint.b : joint.a;
        return partner == ground ? ground_ : partner;
    }

    std::vector<Link> links_;
    std::vector<int> linkOf_, nextBeside_, loops_;

    // Work space
    int ground_ = 0;  // the last body
    std::vector<Body> bodies_;
    std::vector<int> firstJoints_, jointsOfBodies_;
    std::vector<int> order_;       // in which the bodies have been reached
    std::vector<int> waiting_[7];  // joints of these bodies, by how much they hold
    std::size_t nbTaken_[7] = {};
    std::vector<int> from_, distant_;  // of a search: where each body has been reached from, and in which order
};

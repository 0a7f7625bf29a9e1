#pragma once

#include <functional>
#include <span>
#include <vector>

#include "Numerics/Trees/BodyTree.h"
#include "Numerics/Trees/ImpulseBlock.h"
#include "Solvers/Impulses/Impulses.h"
#include "Solvers/Mechanisms/JointedBodies.h"

/// Holds bodies apart while joints close. A light one between a heavy one and what it is pressed against would give way
/// to the joints, and go through that: a rope would cut into the edge that it hangs over. So contacts push meanwhile,
/// but let bodies as near to each other as loads may press them.
class ContactsOnWay {
public:
    using Values = JointedBodies::Values;
    using Loads = JointedBodies::Loads;
    /// What such loads on the bodies of a contact do to mechanisms, and by how much that gives way by itself.
    struct Answer {
        std::span<const ImpulseBlock> response;
        double softness;
    };
    /// Given the number of the contact.
    using Ask = std::function<Answer(std::size_t contact, const Loads& loads)>;

    void Clear();
    /// The bodies of a contact begin their way, on which loads may press them nearer by so much.
    void Add(const JointedBodies& jointed, const VEQDynCollision& contact, double pressed);
    /// They have gone a way besides, and may come back by that.
    void MayGoBack(const JointedBodies& jointed);

    /// The joints begin to close.
    void BeginClosing();
    /// Where a pass would take bodies nearer than that, replaces their ways by what pushes them apart: the joints have
    /// to close anew beside it. False: there is no need.
    bool KeepApart(const JointedBodies& jointed, const BodyTree& tree, const Ask& ask, double slight, Values& ways);
    /// The pass only goes this share of its way.
    void Shorten(double share);
    /// There, or back again.
    void Go(double sign);

    /// Visits the contacts that have pushed in all passes: their number, their impulse, and its loads for one of 1.
    template <class Visit>
    void ForEachPush(const Visit& visit) const {
        for (std::size_t i = 0; i < contacts_.size(); ++i) {
            if (contacts_[i].push != 0.0) visit(i, contacts_[i].push, *contacts_[i].contact, contacts_[i].apart);
        }
    }

private:
    struct Contact {
        const VEQDynCollision* contact;
        Loads apart;                       // of a push of one, where the bodies begin their way
        double room;                       // that is left between them
        double missing = 0.0;              // of the room, in the last pass
        double wayPush = 0.0, push = 0.0;  // in that, and in all passes
    };
    static Loads GetPushApart(const JointedBodies& jointed, const VEQDynCollision& contact);
    void AskAll(const BodyTree& tree, const Ask& ask);
    void FindPushes();

    std::vector<Contact> contacts_;
    Impulses pushes_;
    int asked_ = -1;  // version of the tree that has told what these do; −1: none
};

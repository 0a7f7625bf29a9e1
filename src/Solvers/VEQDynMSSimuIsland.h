#pragma once

#include <memory>
#include <vector>

#include "Model/Contacts/VEQDynCollision.h"
#include "Numerics/Trees/BodyTree.h"
#include "Numerics/Trees/YieldingJoints.h"
#include "Support/WaitingMessages.h"

class VEQDynConstraintSolverSimulator;
class VEQDynJoint;
class VEQDynPhysical;

/// Connected group of bodies that is advanced as a unit, with the constraints between them. Holds no references: the
/// motion solver's lists do. Islands are pooled and filled anew when the model or its contacts change.
class VEQDynMSSimuIsland {
public:
    /// Every body once.
    void AddBody(VEQDynPhysical& body) { bodies_.push_back(&body); }
    void AddJoint(VEQDynJoint& joint) { joints_.push_back(&joint); }
    /// It takes part if it pushes the bodies apart.
    void AddContact(VEQDynCollision& contact) {
        if (contact.PushesApart()) contacts_.push_back(&contact);
    }
    void RemoveJoint(const VEQDynJoint& joint) { std::erase(joints_, &joint); }
    void Reset();

    /// Of a heap: slices across its longest side, then the seams between them. No contact of one touches a body of
    /// another one of its kind, so several threads may solve them side by side.
    struct Section {
        bool isSeam;
        std::size_t endBodies, endContacts;  // behind the last one
    };
    /// Whether there are so many contacts that it is worth while to divide them.
    bool IsLargeHeap() const;
    /// Divides a large heap, and puts its bodies and contacts in the order of the sections: these depend on itself
    /// alone, and so does what becomes of it.
    void Divide();
    const std::vector<Section>& GetSections() const { return sections_; }

    /// Lets the processor fetch what the island begins with: it is moved soon.
    void FetchFirst() const;
    /// Moves the island by one step. It keeps to itself what came of that, so that several threads may move islands.
    void Advance(VEQDynConstraintSolverSimulator& simulator, double step);
    /// In the host's own thread: tells the host what there was to tell. False: some bodies could not be moved.
    bool TellOutcome();
    /// Whether the last step could follow everything that acts, where the motion is followed to a tolerance.
    bool isFollowed = true;
    /// Whether its contacts could be solved, and all its bodies moved, without too much work. Where they contradict
    /// each other, it is no use to find out when in a step its bodies have met.
    bool hasSolution = true;
    /// Whether it has more motors, brakes and end stops than could be solved exactly, and they do not hold.
    bool hasTooManyDrives = false;
    /// Multiplications that may still go into contacts that have jammed, in all that is left of the host's step: many
    /// of its parts and trials may have some.
    double jamWorkLeft = 0.0;
    /// Length of the part of a step that came before this one, if this one is not divided any more; 0: not known.
    double formerPart = 0.0;
    /// When the step should have ended, for an end stop: it has held something that throws another body
    /// (`ActingRows::FindEndOfThrow`), or a joint has got past it. Or a rope has snapped taut under a motor.
    double endAtStop = HUGE_VAL;
    void NoteEndAtStop(double time) { endAtStop = std::min(endAtStop, time); }
    bool mayGoFar = false;  // loads may take some of its bodies far
    /// Whether the host has changed the model, or moved one of its bodies, since the last step.
    bool isChanged = false;
    /// Joints that could not be closed when the step began.
    std::vector<const VEQDynJoint*> openJoints;

    bool HasJoints() const { return !joints_.empty(); }
    /// Whether some of its bodies rebound in the step.
    bool HasBlows(double h) const;

    const std::vector<VEQDynPhysical*>& GetBodies() const { return bodies_; }
    const std::vector<VEQDynCollision*>& GetContacts() const { return contacts_; }
    /// With what only takes bodies to a place.
    const std::vector<VEQDynJoint*>& GetJoints() const { return joints_; }
    /// What its joints hold, as the last step has left it.
    BodyTree& GetTree();
    /// The same joints, while those that hold the same share their load.
    YieldingJoints& GetYieldingJoints();

private:
    std::vector<VEQDynPhysical*> bodies_;
    std::vector<VEQDynCollision*> contacts_;
    std::vector<VEQDynJoint*> joints_;
    std::vector<Section> sections_;  // empty: it is not divided
    bool hasArrived_ = true;
    WaitingMessages messages_;
    std::unique_ptr<BodyTree> tree_;                  // null until somebody asks: loose bodies need none
    std::unique_ptr<YieldingJoints> yieldingJoints_;  // likewise
};

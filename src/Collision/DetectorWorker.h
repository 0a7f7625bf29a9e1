#pragma once

#include <vector>

#include "Collision/SupportFaceClipper.h"
#include "Collision/VEQDynCollisionDetection.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Support/Fetch.h"

/// As a share of the step: what a blow brings together elsewhere by then touches now.
inline constexpr double atOnce = 0.1;

/// Responses without a rule, which one thread makes. They serve again once nobody else needs them, so that a steady
/// simulation makes none.
class VEQDynCollisionDetection::ResponsePool {
public:
    explicit ResponsePool(VEQMemAllocator& allocator) : allocator_(allocator) {}

    void BeginPass() { nbTried_ = 0; }
    /// Null without memory.
    VEQDynRef<VEQDynCollision> Make(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact,
                                    const VEQDynContactLaw& law) {
        for (; nbTried_ < responses_.size(); ++nbTried_) {
            VEQDynRef<VEQDynCollision>& response = responses_[next_];
            if (++next_ == responses_.size()) next_ = 0;
            Fetch(*responses_[next_]);
            if (response->GetNbRef() > 1) continue;
            ++nbTried_;
            response->Renew(a, b, contact, law);
            return response;
        }
        auto response =
            VEQDynRef<VEQDynCollision>::Adopt(new (allocator_) VEQDynCollision(allocator_, a, b, contact, law));
        if (!response) return response;
        responses_.push_back(response);
        ++nbTried_;
        return response;
    }

private:
    VEQMemAllocator& allocator_;
    std::vector<VEQDynRef<VEQDynCollision>> responses_;
    std::size_t next_ = 0;     // after the one that has been taken last
    std::size_t nbTried_ = 0;  // in this pass
};

/// What one thread works with, and what it has found.
struct VEQDynCollisionDetection::Worker {
    struct Response {
        VEQDynRef<VEQDynCollision> contact;  // null where the next order stands for it
        bool areApart;                       // the bodies
    };
    /// What a response is made of that is left to the caller's thread: rules are counted by one at a time.
    struct Order {
        VEQDynContactData data;
        VEQDynContactLaw law;
    };

    explicit Worker(VEQMemAllocator& client) : narrowPhase(client), pool(client) {}

    VEQDynNarrowPhase narrowPhase;
    SupportFaceClipper clipper;
    std::vector<VEQDynCDContact> searched;  // of all pairs, as their shapes tell; in the host's units
    std::vector<VEQDynCDContact> found;     // of the pair in hand: those that count
    std::vector<VEQDynCDContact> corners;   // of the same, besides those that touch
    std::vector<Response> responses;
    std::vector<Order> orders;
    ResponsePool pool;
};

/// What each pass reads of a collidable, pair after pair. These stand side by side, so that they stay at hand in large
/// heaps. Shapes are in the host's units.
struct alignas(64) VEQDynCollisionDetection::Placed {
    VEQTYVTransformation placement;
    const VEQDynShape* shape = nullptr;
    double reach = 0.0;    // how far loads may take it in the step
    VEQTYV3Vector drift;   // where its speed takes it besides
    double leap = 0.0;     // how far what has changed its speed in the last step takes it in this one
    VEQTYV3Vector stride;  // where its speed takes it in the step
    double margin = 0.0;   // of a gap that is surely one
    double radius = 0.0;   // of a ball around the origin of its frame that holds it
    double gone = 0.0;     // at least as far as any of its points has gone from pass to pass
    bool isConvex = false;
    bool isPlain = false;  // something may be kept of the pairs that it belongs to
    bool isRound = false;  // it touches with other points as it turns
    bool waits = false;    // for a blow, where it has met somebody
    const VEQDynCollidable* carrier = nullptr;

    VEQDynNarrowPhase::Operand GetOperand() const { return {shape, placement, 0, 0, carrier}; }
};

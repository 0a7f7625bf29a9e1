#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "Support/WaitingMessages.h"

class ThreadTeam;
class VEQDynPositionable;

/// Cloths and soft bodies on their way through a step. Each sets out in its turn, and leaves what takes long to a part
/// of the step. Parts that have nothing to do with each other go side by side, on several threads; whoever meets one of
/// them waits for it. So all ends as if one had gone after the other.
class DeformableTeam {
public:
    class Part {
    public:
        virtual ~Part() = default;
        /// From any thread: changes nothing but what moves with this part.
        virtual void Go() = 0;
        /// In turn, in the host's own thread.
        virtual void PushOthers() = 0;
        /// As `Go`, once all others have been pushed.
        virtual void Arrive() {}
    };

    /// Whom a part has to do with. Null is nobody.
    class Company {
    public:
        /// Who moves in this part, and the mesh with him.
        void AddMoved(VEQDynPositionable* one);
        /// Whom others push if that moves him.
        void AddPushed(VEQDynPositionable* one);
        void AddSeen(VEQDynPositionable* one);

    private:
        friend class DeformableTeam;
        std::vector<const void*> moved_, seen_;  // any address that stands for somebody
    };

    /// Null: one goes after the other.
    explicit DeformableTeam(ThreadTeam* threads) : threads_(threads) {}

    /// To be called before anybody of the company is moved or looked at.
    void WaitFor(const Company& company);
    void Add(const Company& company, std::unique_ptr<Part> part);
    /// All that are on their way arrive.
    void Finish();

private:
    struct OnTheWay {
        std::unique_ptr<Part> part;
        WaitingMessages messages;
    };

    ThreadTeam* threads_;
    std::vector<OnTheWay> parts_;
    std::unordered_set<const void*> moved_, seen_;
};

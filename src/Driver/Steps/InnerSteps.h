#pragma once

#include <vector>

#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"

class TYVDynInternalFrameObserver;
class VEQDynSolver;

/// Lets the host's own object see every step within one of the host's, where motions are followed. It sees only those
/// that hold (`TYVDynInternalFrameObserver`).
class InnerSteps {
public:
    using Contacts = std::vector<VEQDynRef<VEQDynCollision>>;

    explicit InnerSteps(VEQDynSolver& solver) : solver_(solver) {}

    /// Whether the host has set such an object, and asked for it.
    bool AreWatched() const;
    /// All bodies set out together, with these contacts. From now on mechanisms show the steps that they take by
    /// themselves.
    void Begin(const Contacts& contacts);
    /// All have arrived.
    void End(double time, const Contacts& contacts);
    /// Mechanisms show nothing any more.
    void Stop();

    // Of mechanisms

    bool AreShown() const { return areShown_; }
    void BeginOwn(double time) const;
    void EndOwn(double time) const { Show(time, contacts_); }

private:
    TYVDynInternalFrameObserver& GetObserver() const;
    void Show(double time, const Contacts& contacts) const;

    VEQDynSolver& solver_;
    bool areShown_ = false;
    Contacts contacts_;
};

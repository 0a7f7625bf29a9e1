#pragma once

#include <memory>

#include "Frame/VEQDynPublicRef.h"
#include "Model/VEQDynCollidable.h"

/// Tells those who hold on to a cloth or a soft body when it is gone. One of its last members, so that it still has its
/// placement then.
class DeformableLife {
public:
    explicit DeformableLife(VEQDynCollidable& body) : state_(std::make_shared<State>(State{&body, {}})) {}
    ~DeformableLife() {
        state_->placement = state_->body->GetTransformation();
        state_->body = nullptr;
    }
    DeformableLife(const DeformableLife&) = delete;
    DeformableLife& operator=(const DeformableLife&) = delete;

private:
    friend class CollidableHold;
    struct State {
        VEQDynCollidable* body;
        VEQTYVTransformation placement;  // the last one
    };
    std::shared_ptr<State> state_;
};

/// Hold of a cloth or a soft body on something that it touches or hangs on. Two of them that kept each other alive
/// would never be freed, so they only know each other for as long as they live.
class CollidableHold {
public:
    CollidableHold() = default;
    explicit CollidableHold(VEQDynCollidable* collidable);

    /// Whether there has been anything to hold on to.
    explicit operator bool() const { return held_ || known_; }
    /// Null when it is gone.
    VEQDynCollidable* Get() const { return known_ ? known_->body : held_.Get(); }
    /// The last one, of something that is gone.
    VEQTYVTransformation GetPlacement() const { return Get() ? Get()->GetTransformation() : known_->placement; }

private:
    VEQDynPublicRef<VEQDynCollidable> held_;
    std::shared_ptr<const DeformableLife::State> known_;
};

#include "Deformables/DeformableTeam.h"

#include <algorithm>
#include <utility>

#include "Deformables/DeformableView.h"
#include "Support/ThreadTeam.h"

namespace {

/// What takes a frame along, or the object itself.
VEQDynParentPositionableNode* FindTop(VEQDynPositionable* one) {
    auto* top = dynamic_cast<VEQDynParentPositionableNode*>(one);
    while (top && top->GetParent())
        top = top->GetParent();
    return top;
}

const VEQDynShape* FindShape(const VEQDynPositionable* one) {
    return one && one->IsCollidable() ? static_cast<const VEQDynCollidable*>(one)->GetShape() : nullptr;
}

}  // namespace

void DeformableTeam::Company::AddMoved(VEQDynPositionable* one) {
    const auto* top = FindTop(one);
    moved_.insert(moved_.end(), {top, FindShape(top)});
}

void DeformableTeam::Company::AddPushed(VEQDynPositionable* one) {
    AddSeen(one);
    auto* top = FindTop(one);
    const VEQDynPhysical* body = top ? top->FindCarrier() : nullptr;
    if (!DeformableView::IsPushable(body)) return;
    // What lies on others feels a push in its next step: in this one nobody sees anything of that.
    if (DeformableView::IsHeldByOthers(*body) && body->IsActive() && body->constraints.empty() && !body->tree) return;
    // A push wakes all that sleep together, and is noted by the whole mechanism.
    moved_.insert(moved_.end(), {body, body->proximityIsland, body->tree});
}

void DeformableTeam::Company::AddSeen(VEQDynPositionable* one) {
    const auto* top = FindTop(one);
    seen_.insert(seen_.end(), {top, FindShape(top)});
}

void DeformableTeam::WaitFor(const Company& company) {
    if (parts_.empty()) return;
    const auto isMoved = [this](const void* one) { return moved_.contains(one); };
    const auto isKnown = [&](const void* one) { return isMoved(one) || seen_.contains(one); };
    if (std::ranges::any_of(company.moved_, isKnown) || std::ranges::any_of(company.seen_, isMoved)) Finish();
}

void DeformableTeam::Add(const Company& company, std::unique_ptr<Part> part) {
    WaitFor(company);
    parts_.push_back({std::move(part), WaitingMessages()});
    if (!threads_) return Finish();
    moved_.insert(company.moved_.begin(), company.moved_.end());
    seen_.insert(company.seen_.begin(), company.seen_.end());
    moved_.erase(nullptr);
    seen_.erase(nullptr);
}

void DeformableTeam::Finish() {
    std::vector<OnTheWay> parts = std::exchange(parts_, {});
    moved_.clear();
    seen_.clear();
    const auto let = [](OnTheWay& one, void (Part::*act)()) {
        const WaitingMessages::Scope scope(one.messages);
        ((*one.part).*act)();
    };
    const auto letAll = [&](void (Part::*act)()) {
        if (parts.size() > 1) {
            threads_->Run(static_cast<int>(parts.size()), 1, [&](int i, int) { let(parts[i], act); });
        } else if (!parts.empty()) {
            let(parts.front(), act);
        }
    };
    letAll(&Part::Go);
    for (OnTheWay& one : parts)
        let(one, &Part::PushOthers);
    letAll(&Part::Arrive);
    for (OnTheWay& one : parts)
        one.messages.Tell();
}

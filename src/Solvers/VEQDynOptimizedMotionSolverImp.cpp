#include "Solvers/VEQDynOptimizedMotionSolverImp.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numeric>

#include "Driver/VEQDynSolver.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"
#include "Solvers/VEQDynMSSingleBodySimulator.h"

namespace {

/// Feature id of contacts that stand for a pair as a whole.
constexpr unsigned noFeature = ~0u;

/// Cosine between the normals of two contacts up to which they still count as the same one.
constexpr double sameNormalCosine = 0.6;

VEQDynPhysical* BodyOf(VEQDynCollidable* collidable) {
    return collidable ? collidable->AsPhysical() : nullptr;
}

/// Steps for which bodies remember a contact that has gone.
int GetFreezeLife(double outputStep) {
    static const int configured = [] {
        const char* text = std::getenv("VEQDynFreezeLife");
        int life = 0;
        return text && std::sscanf(text, "%d", &life) == 1 ? life : 0;
    }();
    // Five steps of a hundredth of a second, at least two.
    return configured != 0 ? configured : std::max(2, static_cast<int>(outputStep * 5.0 / 0.01f));
}

int FindRoot(std::vector<int>& parents, int i) {
    while (parents[static_cast<std::size_t>(i)] != i) {
        int& parent = parents[static_cast<std::size_t>(i)];
        parent = parents[static_cast<std::size_t>(parent)];
        i = parent;
    }
    return i;
}

}  // namespace

VEQDynOptimizedMotionSolverImp::VEQDynOptimizedMotionSolverImp(VEQDynSolver& solver)
    : VEQDynMotionSolverImp(solver, std::make_unique<VEQDynMSOptimizedConstraintSolverSimulator>()) {}

VEQDynOptimizedMotionSolverImp::~VEQDynOptimizedMotionSolverImp() = default;

void VEQDynOptimizedMotionSolverImp::SetTimeStep(double step) {
    recomputeDamping_ |= step != GetStep();
    VEQDynMotionSolverImp::SetTimeStep(step);
}

void VEQDynOptimizedMotionSolverImp::RemovePhysical(VEQDynPhysical* physical, bool removeJoints, bool markModified) {
    VEQDynMotionSolverImp::RemovePhysical(physical, removeJoints, markModified);
    if (!physical) return;
    for (auto& island : asleep_)
        island->RemoveBody(*physical);
    std::erase_if(asleep_, [](const auto& island) { return !island->IsAsleep(); });
}

// Contacts

void VEQDynOptimizedMotionSolverImp::AddCollisionResponses(const VEQDynCollisionList& responses) {
    VEQDynMotionSolverImp::AddCollisionResponses(responses);

    // Both lists are in the order of `Compare`, so equal contacts are found in one walk.
    auto previous = previousContacts_.begin();
    for (const VEQDynRef<VEQDynCollision>& current : currentContacts_) {
        while (previous != previousContacts_.end() && VEQDynCollision::Compare(**previous, *current) < 0)
            ++previous;
        if (previous == previousContacts_.end()) break;
        if (VEQDynCollision::Compare(**previous, *current) != 0) continue;
        const double cosine = Dot((*previous)->GetContactInfo().normal, current->GetContactInfo().normal);
        if (std::abs(cosine) > sameNormalCosine) {
            std::copy_n((*previous)->GetRowMultipliers(), 3, current->GetRowMultipliers());
        }
        ++previous;
    }
}

void VEQDynOptimizedMotionSolverImp::ResetBodyImpulses(VEQDynPhysical& body) {
    for (const VEQDynRef<VEQDynCollision>& contact : previousContacts_) {
        if (contact->Involves(&body)) std::fill_n(contact->GetRowMultipliers(), 3, 0.0);
    }
}

void VEQDynOptimizedMotionSolverImp::RememberContacts() {
    for (const VEQDynRef<VEQDynCollision>& contact : currentContacts_) {
        if (contact->GetContactInfo().featureA == noFeature) continue;
        VEQDynPhysical* a = BodyOf(contact->GetCollidableA());
        VEQDynPhysical* b = BodyOf(contact->GetCollidableB());
        if (!a || !b) continue;
        if (!a->IsFixed()) a->AddCollisionToMap(*b, *contact);
        if (!b->IsFixed()) b->AddCollisionToMap(*a, *contact);
    }
}

// Sleep

void VEQDynOptimizedMotionSolverImp::UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& changed) {
    for (VEQDynCollidable* collidable : changed) {
        VEQDynPhysical* body = BodyOf(collidable);
        if (!body || body->GetObjectType() != eRigidBody) continue;
        if (body->IsFrozen()) {
            RemovePhysical(body, false, true);
        } else if (body->IsActive()) {
            AddPhysical(body, false);
            body->ComputeDampingFactors(GetStep());
        }
    }
}

void VEQDynOptimizedMotionSolverImp::Wake(VEQDynMSProximityIsland& island) {
    // The detector did not look at the sleeping pairs in this step; nothing has moved since they fell asleep.
    currentContacts_.insert(currentContacts_.end(), island.GetContacts().begin(), island.GetContacts().end());
    island.WakeUp();
}

void VEQDynOptimizedMotionSolverImp::WakeHitIslands() {
    const std::size_t nbHits = currentContacts_.size();  // waking appends contacts
    for (std::size_t i = 0; i < nbHits; ++i) {
        const VEQDynCollision& contact = *currentContacts_[i];
        VEQDynPhysical* bodies[2] = {BodyOf(contact.GetCollidableA()), BodyOf(contact.GetCollidableB())};
        if (!bodies[0] || !bodies[1]) continue;
        for (int side = 0; side < 2; ++side) {
            const VEQDynPhysical& moving = *bodies[side];
            VEQDynPhysical& sleeper = *bodies[1 - side];
            if (!moving.IsActive() || !sleeper.proximityIsland) continue;
            const double threshold = moving.GetSleepVelocityThreshold();
            const bool deep = contact.GetContactInfo().depth >= 10.0 * threshold * solver_.GetOutputTimeStep();
            if (deep || contact.GetBodyPointVelocity(side).Norm() >= threshold) Wake(*sleeper.proximityIsland);
        }
    }
}

void VEQDynOptimizedMotionSolverImp::WakeDisturbedIslands() {
    for (auto& island : asleep_) {
        if (island->IsAsleep() && island->IsDisturbed()) Wake(*island);
    }
    std::erase_if(asleep_, [](const auto& island) { return !island->IsAsleep(); });
}

/// When the model has changed, the detector reports sleepers that touch: they belong together from now on.
void VEQDynOptimizedMotionSolverImp::MergeTouchingSleepers() {
    for (const VEQDynRef<VEQDynCollision>& contact : currentContacts_) {
        if (contact->GetContactInfo().featureA != noFeature) continue;
        const VEQDynPhysical* a = BodyOf(contact->GetCollidableA());
        const VEQDynPhysical* b = BodyOf(contact->GetCollidableB());
        if (!a || !b || !a->proximityIsland || !b->proximityIsland) continue;
        if (a->proximityIsland != b->proximityIsland) a->proximityIsland->Absorb(*b->proximityIsland);
    }
}

/// Groups the awake bodies that touched within the last steps, and puts each group to sleep that rests on something
/// fixed and whose bodies have all been at rest for their sleep time.
void VEQDynOptimizedMotionSolverImp::FreezeRestingGroups() {
    const int nbBodies = static_cast<int>(physicals_.size());
    groupOf_.resize(physicals_.size());
    std::iota(groupOf_.begin(), groupOf_.end(), 0);
    for (int i = 0; i < nbBodies; ++i)
        physicals_[static_cast<std::size_t>(i)]->solverIndex = i;

    const auto mayRest = [](const VEQDynPhysical& body) {
        return body.IsActive() && body.GetRestTime() > body.GetSleepTimeThreshold();
    };
    bool anyRests = false;
    for (VEQDynPhysical* body : physicals_) {
        if (!body->IsActive()) continue;
        anyRests |= mayRest(*body);
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            const VEQDynPhysical* other = BodyOf(item.GetOther());
            if (other && other->IsActive()) {
                groupOf_[static_cast<std::size_t>(FindRoot(groupOf_, body->solverIndex))] =
                    FindRoot(groupOf_, other->solverIndex);
            }
        }
    }
    if (!anyRests) return;

    struct Group {
        bool rests = true;
        std::vector<VEQDynPhysical*> bodies;
        std::vector<VEQDynPhysical*> supports;
        std::vector<VEQDynRef<VEQDynCollision>> contacts;
    };
    std::vector<int> groupAt(physicals_.size(), -1);
    std::vector<Group> groups;
    for (int pass = 0; pass < 2; ++pass) {  // first who rests, then what they rest on
        for (VEQDynPhysical* body : physicals_) {
            if (!body->IsActive()) continue;
            int& place = groupAt[static_cast<std::size_t>(FindRoot(groupOf_, body->solverIndex))];
            if (place < 0) {
                place = static_cast<int>(groups.size());
                groups.emplace_back();
            }
            Group& group = groups[static_cast<std::size_t>(place)];
            if (pass == 0) {
                group.rests &= mayRest(*body);
                continue;
            }
            if (!group.rests) continue;
            group.bodies.push_back(body);
            for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
                VEQDynPhysical* other = BodyOf(item.GetOther());
                const bool isSupport = other && other->IsFixed();
                if (isSupport) group.supports.push_back(other);
                // Contacts between two bodies stand in both maps; the first body's entry counts.
                if (!isSupport && !(other && body->solverIndex < other->solverIndex)) continue;
                group.contacts.insert(group.contacts.end(), item.GetCollisions().begin(), item.GetCollisions().end());
            }
        }
    }
    for (Group& group : groups) {
        if (!group.rests || group.supports.empty()) continue;
        asleep_.push_back(std::make_unique<VEQDynMSProximityIsland>(std::move(group.bodies), std::move(group.supports),
                                                                    std::move(group.contacts)));
    }
}

// The step

int VEQDynOptimizedMotionSolverImp::UpdateFrozenIslands() {
    WakeHitIslands();
    WakeDisturbedIslands();
    RememberContacts();
    MergeTouchingSleepers();
    BuildIslands();
    const int status = StepIslands();

    const int life = GetFreezeLife(solver_.GetOutputTimeStep());
    for (VEQDynPhysical* body : physicals_)
        body->AgeCollisionMap(-life);
    FreezeRestingGroups();
    for (VEQDynPhysical* body : physicals_) {
        body->ResetForces();
        body->ComputeResultantForce(GetStep());
    }
    UpdateCollisionRules();
    return status;
}

void VEQDynOptimizedMotionSolverImp::BuildIslands() {
    ResetIslands();
    for (VEQDynPhysical* body : physicals_) {
        body->islandIndex = -1;
        body->visited = false;
    }
    for (const VEQDynRef<VEQDynCollision>& contact : currentContacts_) {
        contact->visited = false;
        for (VEQDynCollidable* collidable : {contact->GetCollidableA(), contact->GetCollidableB()}) {
            VEQDynPhysical* body = BodyOf(collidable);
            if (body && body->IsActive()) body->constraints.push_back(contact.Get());
        }
    }
    for (VEQDynPhysical* body : physicals_) {
        if (!body->IsActive() || body->visited || body->constraints.empty()) continue;  // free bodies stay alone
        FillIsland(*body, static_cast<int>(islands_.size()));
    }
    modified_ = false;
}

void VEQDynOptimizedMotionSolverImp::FillIsland(VEQDynPhysical& seed, int index) {
    VEQDynMSSimuIsland& island = NewIsland();
    const auto visit = [&](VEQDynPhysical* body) {
        if (!body || body->visited || !body->IsActive()) return;
        body->visited = true;
        stack_.push_back(body);
    };
    visit(&seed);
    while (!stack_.empty()) {
        VEQDynPhysical* body = stack_.back();
        stack_.pop_back();
        island.AddBody(*body);
        body->islandIndex = index;
        for (VEQDynConstraint* relation : body->constraints) {
            if (relation->visited) continue;
            relation->visited = true;
            island.AddConstraint(relation);
            visit(BodyOf(relation->GetCollidableA()));
            visit(BodyOf(relation->GetCollidableB()));
        }
    }
}

int VEQDynOptimizedMotionSolverImp::StepIslands() {
    if (recomputeDamping_) {
        for (VEQDynPhysical* body : physicals_)
            body->ComputeDampingFactors(GetStep());
        recomputeDamping_ = false;
    }
    for (VEQDynPhysical* body : physicals_)
        body->UpdateForces(GetStep());
    StepFreeBodies();
    return VEQDynMotionSolverImp::StepIslands();
}

void VEQDynOptimizedMotionSolverImp::StepFreeBodies() {
    for (VEQDynPhysical* body : physicals_) {
        if (!body->IsActive() || body->islandIndex != -1) continue;
        VEQDynMSSingleBodySimulator simulator(*body);
        simulator.SetIntegratorType(GetIntegratorType());
        simulator.Advance(GetStep());
    }
}

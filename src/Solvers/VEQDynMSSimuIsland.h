#pragma once

#include <vector>

#include "Model/Contacts/VEQDynCollision.h"

class VEQDynPhysical;

/// Connected group of bodies that is advanced as a unit, with the constraints between them. Holds no references: the
/// motion solver's lists do. Islands are pooled and filled anew when the model or its contacts change.
class VEQDynMSSimuIsland {
public:
    /// Every body once.
    void AddBody(VEQDynPhysical& body) { bodies_.push_back(&body); }
    /// Files the relation by the way it is solved.
    void AddConstraint(VEQDynConstraint* relation);
    void RemoveJoint(const VEQDynConstraint* relation);
    int CountContacts() const;
    void Reset();

    bool HasJoints() const;
    /// A lone body without joints.
    bool IsTrivial() const { return bodies_.size() == 1 && relations_.empty(); }

    const std::vector<VEQDynPhysical*>& GetBodies() const { return bodies_; }
    /// Contacts with a normal and two friction rows that the normal one limits.
    const std::vector<VEQDynCollision*>& GetFrictionContacts() const { return frictionContacts_; }
    const std::vector<VEQDynConstraint*>& GetRelations() const { return relations_; }

private:
    std::vector<VEQDynPhysical*> bodies_;
    std::vector<VEQDynCollision*> frictionContacts_;
    std::vector<VEQDynConstraint*> relations_;
};

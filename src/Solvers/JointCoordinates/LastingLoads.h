#pragma once

#include <vector>

#include "Model/VEQDynWrench.h"
#include "Support/VEQTYV3x3Matrix.h"

class TreeDynamics;
class VEQDynPositionableNode;

/// What pushes a mechanism within bounds throughout a step, while it turns.
///
/// Contacts go on in their directions in the world, as the weights do that they carry. What drives, stops or rubs a
/// joint pushes along its degrees of freedom, and holds on against the contacts however these come to turn it. What is
/// pressed together would buckle within the step although it stands firmly, so its joints hold on, too.
class LastingLoads {
public:
    explicit LastingLoads(TreeDynamics& dynamics) : dynamics_(dynamics) {}

    void Clear();
    bool IsEmpty() const { return forces_.empty(); }
    /// On a link's body, in world axes, about its centre of mass. From a joint, which may hold a flexible body by one
    /// of its nodes; as the mechanism stands now.
    void AddOfJoint(int link, const VEQDynWrench& load, const VEQDynPositionableNode* node = nullptr);
    /// The same from a contact.
    void AddOfContact(int link, const VEQDynWrench& load);

    /// The mechanism stands as it does when they begin to push. Joints with such a tension, by link, hold where they
    /// are pressed; empty: it is not known, and the contacts alone tell.
    void Begin(const std::vector<VEQTYV3x3Matrix>& tension);
    /// The same, but everything goes on to push along the degrees of freedom: by these forces.
    std::vector<double>& HoldAll();
    /// What they do along the degrees of freedom where the mechanism stands now.
    void AddForces(std::vector<double>& forces);

private:
    void Reserve();
    std::vector<double> MeasurePullsOfContacts() const;

    TreeDynamics& dynamics_;
    std::vector<double> forces_;          // that stay, along the degrees of freedom; empty: nothing pushes
    std::vector<double> sizes_;           // of what they are the sums of
    std::vector<VEQDynWrench> contacts_;  // on the links; empty: none
    std::vector<char> isHeld_;            // for each degree of freedom: the contacts, too, are among the forces
    std::vector<double> work_;
};

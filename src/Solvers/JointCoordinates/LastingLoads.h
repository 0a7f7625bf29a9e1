#pragma once

#include <vector>

#include "Model/VEQDynWrench.h"

class TreeDynamics;

/// What pushes a mechanism within bounds throughout a step, while it turns.
///
/// Contacts go on in their directions in the world, as the weights do that they carry. What drives, stops or rubs a
/// joint pushes along its degrees of freedom, and holds on against the contacts however these come to turn it.
class LastingLoads {
public:
    explicit LastingLoads(TreeDynamics& dynamics) : dynamics_(dynamics) {}

    void Clear();
    bool IsEmpty() const { return forces_.empty(); }
    /// What a joint does along the degrees of freedom, as the mechanism stands now.
    void AddOfJoint(const std::vector<double>& forces);
    /// What a contact does to a link's body, in world axes, about its centre of mass.
    void AddOfContact(int link, const VEQDynWrench& load);

    /// The mechanism stands as it does when they begin to push.
    void Begin();
    /// The same, but everything goes on to push along the degrees of freedom: by these forces.
    std::vector<double>& HoldAll();
    /// What they do along the degrees of freedom where the mechanism stands now.
    void AddForces(std::vector<double>& forces);

private:
    void Reserve();

    TreeDynamics& dynamics_;
    std::vector<double> forces_;          // that stay, along the degrees of freedom; empty: nothing pushes
    std::vector<double> sizes_;           // of what they are the sums of
    std::vector<VEQDynWrench> contacts_;  // on the links; empty: none
    std::vector<char> isHeld_;            // for each degree of freedom: the contacts, too, are among the forces
    std::vector<double> work_;
};

#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Solvers/VEQDynMotionSolverImp.h"

class VEQDynController;

/// Keeps the mechanisms of a model in joint coordinates: each is a tree whose joints hold exactly, with equations of
/// motion in the function graph. They follow whatever the host does to the model.
class MechanismTrees : public VEQDynMotionSolverImp {
public:
    ~MechanismTrees() override;

    const std::vector<std::unique_ptr<VEQDynRRTree>>& GetTrees() const { return trees_; }
    void RemovePhysical(VEQDynPhysical* physical, bool removeJoints) override;
    /// Builds the equations of what has changed, and follows what the host has done to bodies.
    void Prepare();
    /// The same for a step, which may be one of the default mode: it needs no closed loops (`VEQDynRRTree::CloseUp`).
    void PrepareStep();
    /// Whether mechanisms are followed to the tolerances of the configuration. Contacts and events are then met where
    /// they happen.
    bool FollowsMotion() const { return GetIntegratorType() == TYVDyn_DASSL; }

protected:
    using VEQDynMotionSolverImp::VEQDynMotionSolverImp;

    /// As `PrepareStep`, but formulas switch no joint on or off.
    void PrepareAsSwitched();
    /// A spring may hold on to other bodies, too, which this solver does not move.
    bool IsMember(const VEQDynPhysical& body) const;
    /// Whether equations can hold the beams of a mechanism.
    virtual bool CanFollowBeams(const TreeParts& parts) const = 0;

    std::vector<std::unique_ptr<VEQDynRRTree>> trees_;

private:
    /// Where bodies were before.
    struct FormerLink {
        std::unique_ptr<VEQDynRRTree>* tree;
        int link;
    };
    using FormerLinks = std::unordered_map<const VEQDynPhysical*, FormerLink>;
    /// Bodies that a formula makes one mechanism.
    struct FormulaTie {
        VEQDynController* driver;
        std::vector<VEQDynPhysical*> bodies;

        friend bool operator==(const FormulaTie&, const FormulaTie&) = default;
    };

    void CoupleAnew(const std::vector<const VEQDynJoint*>& switched);
    void FindRelations();
    std::vector<FormulaTie> FindFormulaTies() const;
    bool AreTreesUpToDate() const;
    /// Calls `visit` with each joint and spring and its bodies.
    template <class Visit>
    void ForEachTie(Visit visit) const;
    void BuildTrees();
    void ForgetTrees();
    std::vector<std::vector<VEQDynImplClass*>> FindMechanisms() const;
    void BuildTree(const std::vector<VEQDynImplClass*>& group, const FormerLinks& formerLinks);
    std::unique_ptr<VEQDynRRTree> MakeTree(const TreeParts& parts) const;
    void CheckInertias() const;
    void ReportIdleCouplings() const;  // MechanismMessages.cpp
    void ReadBodies();
    void CountDofs();

    std::vector<DofRelation> relations_;   // that the trees were made for
    std::vector<FormulaTie> formulaTies_;  // likewise
};

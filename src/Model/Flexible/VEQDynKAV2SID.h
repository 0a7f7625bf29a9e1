#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/VEQTYVString.h>

#include <utility>

#include "Model/Flexible/VEQDynKAVStruct.h"
#include "Model/Flexible/VEQDynSID.h"
#include "Support/VEQTYVTransformation.h"

/// Makes the modal data of a flexible body from a structural model: holds one node, finds the modes of vibration,
/// selects those of the wanted frequencies, and projects the model on them.
class VEQDynKAV2SID {
public:
    /// Besides those of `EigenproblemStatus`.
    static constexpr int cannotWriteFile = 6;

    // Settings

    double lowerCutOff = 1e-100;  // Hz
    double upperCutOff = 1e100;
    double writeTolerance = 1e-10;  // smaller entries of a file count as zero
    int firstMode = -1;             // indices among the eigenvalues from 0: the first one that counts
    int modeLimit = -1;             // and the first one that does not; negative: no limit
    std::vector<std::pair<double, double>> frequencyBands;  // in Hz; empty: all between the cut-offs
    /// How the damping of the modes is found: from that of the structure and its mass and stiffness, from that of the
    /// structure alone, from mass and stiffness alone, as a share of the critical damping, or not at all.
    enum DampingModel { eStructureAndRayleigh, eStructure, eRayleigh, eModal, eNone };
    int dampingModel = eStructureAndRayleigh;
    double alpha = 0.0;  // times the mass
    double beta = 0.0;   // times the stiffness; the share of the critical damping

    void SetKav(const VEQDynKAVStruct& model);

    /// Writes the data of a body whose frame stands at a place in the model. Along its axes the reference node is held,
    /// except for the dofs given as bits of `TYVDynDofTypeEnum`. Lengths are multiplied by `a` and modal masses by `b`.
    /// 0: written. Any other status leaves no new file.
    int GenerateSID(int referenceNode, const VEQTYV3Vector& origin, const VEQTYV3x3Matrix& rotation,
                    TYVDynDofTypeEnum freeDofs, const VEQTYVString& fileName, const VEQTYVString& name, double a,
                    double b);
    /// The same, kept in memory.
    int BuildSID(int referenceNode, const VEQTYV3Vector& origin, const VEQTYV3x3Matrix& rotation, int freeDofs,
                 VEQDynSID& sid) {
        return BuildSID(referenceNode, rotation, freeDofs, {origin, rotation}, sid);
    }
    /// With other axes for the frame than those along which the node is held.
    int BuildSID(int referenceNode, const VEQTYV3x3Matrix& heldAxes, int freeDofs, const VEQTYVTransformation& frame,
                 VEQDynSID& sid);

private:
    /// The matrices keep the axes of the model; those of the frame come in with the rigid modes.
    VEQTYVMatrix ComputeRigidModes(const VEQTYVTransformation& frame) const;
    /// Columns that take what the held node leaves free to all degrees of freedom.
    VEQTYVMatrix ComputeFreedom(int referenceNode, const VEQTYV3x3Matrix& heldAxes, int freeDofs) const;
    int FindModes(const VEQTYVMatrix& freedom, VEQDynSID& sid);
    bool IsSelected(int index, double frequency) const;
    void WriteNodes(const VEQTYVTransformation& frame, VEQDynSID& sid) const;
    void WriteInertia(const VEQTYVTransformation& frame, VEQDynSID& sid) const;
    void WriteIntegrals(const VEQTYVTransformation& frame, VEQDynSID& sid) const;
    VEQTYVMatrix ComputeDamping(const VEQDynSID& sid) const;
    /// Φᵀ m, and Φᵀ m Φ.
    VEQTYVMatrix ProjectLeft(const VEQTYVMatrix& m) const { return transposedModes_ * m; }
    VEQTYVMatrix Project(const VEQTYVMatrix& m) const { return transposedModes_ * m * modes_; }

    VEQDynKAVStruct model_;
    int nbActiveDofs_ = 0;
    VEQTYVMatrix modes_, transposedModes_;  // Φ: a column for each mode, over all degrees of freedom
};

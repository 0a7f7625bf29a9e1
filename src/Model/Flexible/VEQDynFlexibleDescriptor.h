#pragma once

#include <array>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Model/VEQDynPositionable.h"
#include "Numerics/VEQDynRealMatrix.h"
#include "Support/VEQTYVMatrix.h"

/// Matrix that changes with the modal coordinates q: m0 + Σ q_i m1_i. The blocks m1_i stand side by side in m1, one for
/// each mode and each as wide as m0. Either may be missing.
struct VEQRealTaylorMatrix {
    VEQDynPublicRef<VEQDynRealMatrix> m0, m1;

    void Set(VEQDynRealMatrix* constant, VEQDynRealMatrix* derivatives) {
        m0 = VEQDynPublicRef<VEQDynRealMatrix>(constant);
        m1 = VEQDynPublicRef<VEQDynRealMatrix>(derivatives);
    }
    /// Whether the constant part has this size, and the derivatives fit it or are missing.
    bool HasSize(int rows, int columns, int nbModes) const;
};

/// Place on a flexible body that moves with its deformation, where joints and forces can hold on. Its modes say how, in
/// the body's axes and the host's units.
class VEQDynFlexibleNode final : public VEQDynPositionableNode {
public:
    static constexpr int allDofs = 63;

    explicit VEQDynFlexibleNode(VEQMemAllocator& allocator) : VEQDynPositionableNode(allocator) {}

    int GetDofMask() const { return dofMask_; }
    void SetDofMask(int mask) { dofMask_ = mask; }

    /// Displacement of the node for each mode, a column each.
    const VEQRealTaylorMatrix& GetPhi() const { return phi_; }
    void SetPhi(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { phi_.Set(m0, m1); }
    /// Turn of the node for each mode, likewise.
    const VEQRealTaylorMatrix& GetPsi() const { return psi_; }
    void SetPsi(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { psi_.Set(m0, m1); }

    /// The same once more for whoever draws the body; motion follows phi and psi.
    void SetTranslationShapes(VEQDynRealMatrix* shapes) { translationShapes_ = Hold(shapes); }
    /// A cross-product matrix of three columns for each mode.
    void SetRotationBlocks(VEQDynRealMatrix* blocks) { rotationBlocks_ = Hold(blocks); }
    /// Zero without shapes.
    VEQTYV3Vector GetModeTranslation(int mode) const;
    VEQTYV3x3Matrix GetModeRotation(int mode) const;

    /// Last displacement that a solver has found: three lengths and three angles.
    void SetNodeData(const std::array<double, 6>& data) { data_ = data; }
    const std::array<double, 6>& GetNodeData() const { return data_; }

    /// Placement in the body without any deformation: the last one that was set.
    const VEQTYVTransformation& GetRestPlacement() const { return restPlacement_; }
    void SetRestPlacement(const VEQTYVTransformation& placement) { SetTransformation(placement); }
    /// Where the node is as the body is deformed.
    void Deform(const VEQTYVTransformation& placement) { transformation_ = placement; }

private:
    static VEQDynPublicRef<VEQDynRealMatrix> Hold(VEQDynRealMatrix* matrix) {
        return VEQDynPublicRef<VEQDynRealMatrix>(matrix);
    }
    void PlacementChanged() override {
        restPlacement_ = transformation_;
        FrameMoved();
    }
    bool StandsStill() const override { return restPlacement_ == transformation_; }

    int dofMask_ = allDofs;
    VEQDynPublicRef<VEQDynRealMatrix> translationShapes_, rotationBlocks_;
    VEQRealTaylorMatrix phi_, psi_;
    std::array<double, 6> data_{};
    VEQTYVTransformation restPlacement_;
};

/// What makes a body flexible in joint coordinates: its modes of vibration with their masses, stiffness and damping,
/// and how they couple with its motion as a whole ("standard input data", Wallrapp, 1994). All matrices are written in
/// the body's axes, about its origin, in the host's units.
///
/// The data come from the host, or from the structural matrices below and a mesh. `CheckMatrices` has to accept them
/// before the body moves.
class VEQDynFlexibleDescriptor final : public VEQDynImplClass {
public:
    explicit VEQDynFlexibleDescriptor(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    /// Returns how many nodes there were.
    int AddNode(VEQDynFlexibleNode* node);
    int GetNbNodes() const { return nodes_.size(); }
    /// Null outside the list.
    VEQDynFlexibleNode* GetNode(int i) const;
    /// The node at the body's origin, once the matrices have been checked.
    VEQDynFlexibleNode* GetReferenceNode() const { return referenceNode_.Get(); }
    /// The body that the nodes are children of, also those that come later; null for none.
    VEQDynParentPositionableNode* GetCarrier() const { return carrier_; }
    void SetCarrier(VEQDynParentPositionableNode* body) { carrier_ = body; }

    // Structural model: matrices over six degrees of freedom for each node, and the points that the mass is lumped in,
    // a column each: mass, two numbers that do not count, then Ixx, Ixy, Iyy, Ixz, Iyz, Izz about the point

    enum StructuralData { eStructuralMass, eStructuralStiffness, eStructuralDamping, eLumpedData };
    void SetStructuralData(StructuralData which, VEQDynRealMatrix* matrix) {
        structuralData_[which] = VEQDynPublicRef<VEQDynRealMatrix>(matrix);
        heldBy_.reset();
    }
    VEQDynRealMatrix* GetStructuralData(StructuralData which) const { return structuralData_[which].Get(); }
    Revision GetStructuralRevision() const;
    void SetStructuralMass(VEQDynRealMatrix* matrix) { SetStructuralData(eStructuralMass, matrix); }
    void SetStructuralStiffness(VEQDynRealMatrix* matrix) { SetStructuralData(eStructuralStiffness, matrix); }
    void SetStructuralDamping(VEQDynRealMatrix* matrix) { SetStructuralData(eStructuralDamping, matrix); }
    void SetLumpedData(VEQDynRealMatrix* matrix) { SetStructuralData(eLumpedData, matrix); }

    // Modal data. With n modes:

    enum Block {
        eMe,    // n × n: mass
        eKe,    // n × n: stiffness
        eDe,    // n × n: damping
        eCt,    // n × 3: momentum of the modes
        eCr,    // n × 3: their angular momentum
        eGr,    // 3 × 3n: gyroscopic torque, three columns for each mode
        eGe,    // n × 3n: gyroscopic forces on the modes, likewise
        eOe,    // n × 6: centrifugal forces, by ωx², ωy², ωz², ωx ωy, ωy ωz, ωz ωx
        eMdCM,  // 3 × 1: mass times centre of mass
        eJ,     // 3 × 3: moments of inertia
        nbBlocks
    };
    void SetBlock(Block which, VEQDynRealMatrix* m0, VEQDynRealMatrix* m1 = nullptr) { blocks_[which].Set(m0, m1); }
    const VEQRealTaylorMatrix& GetBlock(Block which) const { return blocks_[which]; }
    void SetMe(VEQDynRealMatrix* m0) { SetBlock(eMe, m0); }
    void SetKe(VEQDynRealMatrix* m0) { SetBlock(eKe, m0); }
    void SetDe(VEQDynRealMatrix* m0) { SetBlock(eDe, m0); }
    void SetCt(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eCt, m0, m1); }
    void SetCr(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eCr, m0, m1); }
    void SetGr(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eGr, m0, m1); }
    void SetGe(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eGe, m0, m1); }
    void SetOe(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eOe, m0, m1); }
    void SetMdCM(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eMdCM, m0, m1); }
    void SetJ(VEQDynRealMatrix* m0, VEQDynRealMatrix* m1) { SetBlock(eJ, m0, m1); }

    double GetMass() const { return mass_; }
    void SetMass(double mass) { mass_ = mass; }
    /// Frequencies in Hz between which modes are taken from the structural model.
    double GetLowerCutOff() const { return lowerCutOff_; }
    void SetLowerCutOff(double frequency) {
        lowerCutOff_ = frequency;
        heldBy_.reset();
    }
    double GetUpperCutOff() const { return upperCutOff_; }
    void SetUpperCutOff(double frequency) {
        upperCutOff_ = frequency;
        heldBy_.reset();
    }
    /// A number of the host's.
    double GetScalarD() const { return scalarD_; }
    void SetScalarD(double value) { scalarD_ = value; }
    /// In Hz, of the modes that were taken from the structural model.
    int GetNbFrequencies() const { return frequencies_.size(); }
    double GetFrequency(int i) const { return frequencies_[i]; }

    const VEQTYVString& GetFilenameId() const { return filenameId_; }
    void SetFilenameId(const VEQTYVString& id) { filenameId_ = id; }

    /// Whether all sizes fit; the host is told of the first one that does not. The modes then begin at rest, and the
    /// node at the origin becomes the reference node. Where there is none, a new one does that stays where it is.
    bool CheckMatrices();
    /// Whether the sizes fit this number of modes; nobody is told.
    bool HasSizesFor(int nbModes) const { return CheckSizes(nbModes, false); }

    // Motion of the modes

    int GetNbModes() const { return modes_.size(); }
    /// Coordinate, rate and acceleration. Numbers outside the list are ignored, and values that are not finite.
    void GetModeData(int i, double& position, double& velocity, double& acceleration) const;
    void SetModeData(int i, double position, double velocity, double acceleration);
    /// The host has moved modes.
    void CountChange() { revision_.Count(); }
    /// Of all that the host has changed in place: what was at rest may no longer be.
    Revision GetRevision() const;

    /// Makes the modal data from the structural model. The body hangs on one of the nodes by a joint, which leaves it
    /// the dofs that are given as bits of `TYVDynDofTypeEnum`; null for a body that moves freely. The interpolation has
    /// three rows for each vertex of the body's mesh, which tell how it follows the nodes; the coordinates have one row
    /// for each. False without such a node, and where no modes can be found; the descriptor then stays as it was.
    bool FillFromStructuralModel(const VEQDynPositionableNode* jointFrame, int freeDofs,
                                 const VEQDynRealMatrix& interpolation, const VEQTYVMatrix& coordinates);

private:
    bool CheckSizes(int nbModes, bool complains) const;
    void ComplainAboutSize(const char* name, const VEQRealTaylorMatrix& matrix, int rows, int columns) const;

    struct Mode {
        double position = 0.0, velocity = 0.0, acceleration = 0.0;
    };

    VEQTYVString filenameId_;
    std::vector<VEQDynPublicRef<VEQDynFlexibleNode>> nodes_;
    VEQDynPublicRef<VEQDynFlexibleNode> referenceNode_;
    VEQDynParentPositionableNode* carrier_ = nullptr;  // takes itself out at its end
    std::array<VEQDynPublicRef<VEQDynRealMatrix>, 4> structuralData_;
    std::vector<double> frequencies_;
    std::array<VEQRealTaylorMatrix, nbBlocks> blocks_;
    double mass_ = 0.0;
    std::vector<Mode> modes_;
    double lowerCutOff_ = 0.01;
    double upperCutOff_ = 1e16;
    double scalarD_ = 0.02;
    /// What the modes were found for: the joint, and the revision of the structural data.
    std::optional<std::tuple<const VEQDynPositionableNode*, int, Revision>> heldBy_;
    Revision revision_;  // of the modes' motion, by the host
};

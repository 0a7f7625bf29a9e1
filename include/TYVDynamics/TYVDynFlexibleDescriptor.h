#pragma once

#include <TYVDynamics/TYVDynPositionable.h>

class TYVDynRealMatrix;
class VEQDynFlexibleDescriptor;
class VEQDynFlexibleNode;

/// Place on a flexible body that moves with its deformation. A joint or force whose frame it is holds on to the
/// deformed body; every other frame of the body stays where it is.
///
/// Set its position before the simulation; afterwards it tells where the node is, in the frame of the body.
class TYVDynFlexibleNode final : public TYVDynPositionableNode {
public:
    using Implementation = VEQDynFlexibleNode;
    TYVDynFlexibleNode(VEQDynFlexibleNode& implementation, TYVDynFactory& factory);

    void ScaleDistance(double factor) override;

    /// `TYVDynDofTypeEnum` bits; 63 at first, which is all.
    virtual void SetDofMask(int mask);
    virtual int GetDofMask() const;
    /// For whoever draws the body: displacement for each mode (3 × n), and cross-product matrix of the turn for each
    /// mode (3 × 3n). Null for none.
    virtual void SetFirstLinkedObject(TYVDynObject* matrix);
    virtual void SetSecondLinkedObject(TYVDynObject* matrix);
    /// Mode shapes, a column for each mode: displacement and turn of the node, in the body's axes and the host's units.
    virtual void SetFirstMatrix(TYVDynRealMatrix* displacements);
    virtual void SetSecondMatrix(TYVDynRealMatrix* turns);
    virtual VEQDynFlexibleNode& GetTYVDynFlexibleNodeImpl() const;
    /// Displacement of the last step (x, y, z), in the host's units, and angles about x, y and z in radians.
    virtual void GetNodeData(double data[6]) const;
};

/// Modes of vibration that make a body flexible, for `TYVDynRigidBody::SetFlexibleDescriptor`: what modal analysis
/// tells of it ("standard input data" of a flexible body). It moves in joint coordinates only.
///
/// All matrices are written in the axes of the body, about its origin, and in the host's units; they are kept as they
/// are given. Let n be the number of modes. Where a matrix changes with the deformation, a second one holds its
/// derivatives by the modal coordinates: one block for each mode, side by side, each as wide as the matrix itself.
///
/// A body that has a mesh may have its modes computed from a structural model instead: give objects A to D, and to the
/// mesh, as its first linked object, the matrix that takes the displacements of the nodes to those of the vertices.
class TYVDynFlexibleDescriptor final : public TYVDynObject {
public:
    using Implementation = VEQDynFlexibleDescriptor;
    TYVDynFlexibleDescriptor(VEQDynFlexibleDescriptor& implementation, TYVDynFactory& factory);

    // Modal data know no units.
    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    virtual int GetNbNodes() const;
    /// Null outside the list.
    virtual TYVDynFlexibleNode* GetNode(int i) const;
    /// Returns the number of the node. Null adds nothing.
    virtual int AddNode(TYVDynFlexibleNode* node);

    /// Mass of the body; it must not be 0.
    virtual void SetScalarA(double mass);
    virtual double GetScalarA() const;

    /// Matrices of the structural model, six rows and columns for each node (displacement, then turn): A mass, B
    /// stiffness, C damping. D has a column for each vertex of the mesh: its mass, two numbers that do not count, and
    /// its own moments of inertia Ixx, Ixy, Iyy, Ixz, Iyz, Izz. Null for none; nothing but matrices is kept.
    virtual void SetObjectA(TYVDynObject* mass);
    virtual void SetObjectB(TYVDynObject* stiffness);
    virtual void SetObjectC(TYVDynObject* damping);
    virtual void SetObjectD(TYVDynObject* lumpedMasses);
    virtual TYVDynObject* GetObject() const;
    virtual TYVDynObject* GetObject2() const;
    virtual TYVDynObject* GetObject3() const;
    virtual TYVDynObject* GetObject4() const;

    /// B and C: lowest and highest frequency in Hz of the modes taken from the structural model. D: a number of the
    /// host's. Without a highest frequency all modes count, and a step takes the longer, the more there are, far more
    /// than in proportion: a few of them are mostly enough.
    virtual void SetScalarB(double lowestFrequency);
    virtual void SetScalarC(double highestFrequency);
    virtual double GetScalarB() const;
    virtual double GetScalarC() const;
    virtual void SetScalarD(double value);
    virtual double GetScalarD() const;

    /// Frequencies in Hz of the modes taken from the structural model.
    virtual int GetNbValues() const;
    /// 0 outside the list.
    virtual double GetValue(int i) const;

    /// Mass times centre of mass (3 × 1). Left out, it follows from the inertia of the body.
    virtual void SetAuxiliaryMatrixA(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    virtual TYVDynRealMatrix* GetAuxiliaryMatrixA() const;
    /// Null unless it has derivatives.
    virtual TYVDynRealMatrix* GetAuxiliaryMatrixAOrNull() const;
    /// Moments of inertia about the origin (3 × 3). Left out, they follow from the inertia of the body.
    virtual void SetAuxiliaryMatrixB(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    virtual TYVDynRealMatrix* GetAuxiliaryMatrixB() const;
    virtual TYVDynRealMatrix* GetAuxiliaryMatrixBOrNull() const;

    /// n × n.
    virtual void SetMassMatrix(TYVDynRealMatrix* matrix);
    virtual void SetStiffnessMatrix(TYVDynRealMatrix* matrix);
    virtual void SetDampingMatrix(TYVDynRealMatrix* matrix);
    /// Momentum and angular momentum of each mode (n × 3).
    virtual void SetTranslationCouplingMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    virtual void SetRotationCouplingMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    /// Gyroscopic torque on the body (3 × 3n) and gyroscopic forces on the modes (n × 3n): three columns for each mode.
    virtual void SetGrMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    virtual void SetGeMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);
    /// Centrifugal forces on the modes (n × 6), by ωx², ωy², ωz², ωx ωy, ωy ωz and ωz ωx.
    virtual void SetOeMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives);

    /// Whether all sizes fit, also those of the nodes' mode shapes; call it when all is set. Without it, or when it
    /// fails, the body has no modes.
    virtual bool CheckMatrices();
    virtual int GetNbModes() const;
    /// Coordinate, rate and acceleration of a mode. A number outside the list does nothing.
    virtual void GetModeData(int i, double* position, double* velocity, double* acceleration) const;
    virtual void SetModeData(int i, double position, double velocity, double acceleration);

    /// A text of the host's.
    virtual void SetFilenameId(VEQTYVString id);
    virtual VEQTYVString GetFilenameId() const;
    virtual VEQDynFlexibleDescriptor& GetTYVDynFlexibleDescriptorImpl() const;
};

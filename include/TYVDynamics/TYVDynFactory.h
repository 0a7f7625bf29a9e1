#pragma once

#include <cstdint>
#include <initializer_list>
#include <source_location>
#include <vector>

#include <TYVDynamics/VEQMemAllocator.h>
#include <TYVDynamics/VEQTYVString.h>

class TYVDyn6DoFJoint;
class TYVDynARAP;
class TYVDynAreaCollisionModel;
class TYVDynAxisAxisSymmetryJoint;
class TYVDynBeam;
class TYVDynBeamSectionCircular;
class TYVDynBeamSectionElliptical;
class TYVDynBeamSectionHollowRectangular;
class TYVDynBeamSectionIBeam;
class TYVDynBeamSectionRectangular;
class TYVDynBeamSectionTBeam;
class TYVDynBeamSectionThickWallTube;
class TYVDynBeamSectionThinWallTube;
class TYVDynBox;
class TYVDynBuoyancy;
class TYVDynBushing;
class TYVDynCVJoint;
class TYVDynCableJoint;
class TYVDynCapsule;
class TYVDynCircleCircleSymmetryJoint2D;
class TYVDynCloth;
class TYVDynClothProperties;
class TYVDynCollidable;
class TYVDynCollisionLayer;
class TYVDynCompound;
class TYVDynConeCircleTangencyJoint;
class TYVDynConeConeTangencyJoint;
class TYVDynConeJoint;
class TYVDynConstantVelocityJoint;
class TYVDynConstraintCollisionModel;
class TYVDynCustomShape;
class TYVDynCylinder;
class TYVDynCylinderCylinderTangencyJoint;
class TYVDynCylindricalJoint;
class TYVDynDofLimitController;
class TYVDynDofMotorController;
class TYVDynDofSpring;
class TYVDynEquationParameterJoint;
class TYVDynExpression;
class TYVDynFactory;
class TYVDynFlexibleDescriptor;
class TYVDynFlexibleNode;
class TYVDynForce;
class TYVDynForceField;
class TYVDynGearJoint;
class TYVDynHeightField;
class TYVDynHingeJoint;
class TYVDynImpactCollisionModel;
class TYVDynInertia;
class TYVDynInitialConditions;
class TYVDynInputForExpression;
class TYVDynJoint;
class TYVDynLine;
class TYVDynLineLineAngleJoint2D;
class TYVDynLineLineAngleJoint;
class TYVDynLineLineDistanceJoint;
class TYVDynLineLineSymmetryJoint2D;
class TYVDynLineLineSymmetryJoint;
class TYVDynLineSkinAntitangencyJoint;
class TYVDynMaterial;
class TYVDynMesh;
class TYVDynMessageReceiverInterface;
class TYVDynObject;
class TYVDynOptimizerRedundantConstraints;
class TYVDynOptimizerRemodeling;
class TYVDynOptimizerRigidification;
class TYVDynParameterForExpression;
class TYVDynParamController;
class TYVDynPhysical;
class TYVDynPhysicalMotorController;
class TYVDynPlanarJoint;
class TYVDynPlane;
class TYVDynPlaneCylinderTangencyJoint;
class TYVDynPlaneLineDistanceJoint;
class TYVDynPlaneSkinTangencyJoint;
class TYVDynPointCircleCoincidenceJoint2D;
class TYVDynPointCircleCoincidenceJoint;
class TYVDynPointConeCoincidenceJoint;
class TYVDynPointCurveJoint;
class TYVDynPointLineCoincidenceJoint2D;
class TYVDynPointLineCoincidenceJoint;
class TYVDynPointLineDistanceJoint;
class TYVDynPointPlaneCoincidenceJoint;
class TYVDynPointPointDistanceJoint;
class TYVDynPointPointSymmetryJoint2D;
class TYVDynPointPointSymmetryJoint;
class TYVDynPointSphereCoincidenceJoint;
class TYVDynPointCurveJoint2D;
class TYVDynPointSkinJoint;
class TYVDynPointToPointJoint;
class TYVDynPositionableNode;
class TYVDynQuadMesh;
class TYVDynRackJoint;
class TYVDynRealMatrix;
class TYVDynRestitutionCollisionModel;
class TYVDynRigidBody;
class TYVDynRigidJoint;
class TYVDynScrewJoint;
class TYVDynShape;
class TYVDynSlideCurveJoint;
class TYVDynSlideCurveJoint2D;
class TYVDynSlideCurveOnCurveJoint;
class TYVDynSliderJoint;
class TYVDynSoftBody;
class TYVDynSolver;
class TYVDynSolverConfig;
class TYVDynSphere;
class TYVDynSphereSet;
class TYVDynSpring;
class TYVDynStateController;
class TYVDynStateMachine;
class TYVDynStaticAnalysisSolver;
class TYVDynTorsionSpring;
class TYVDynUniversalJoint;
class TYVDynVehicle;
class TYVDynWheel;
class TYVDynWorld;
class VEQDynExpressionManager;
class VEQDynImplClass;
struct VEQDynMeasuredBody;
class VEQKJExpression;
class VEQTYVExternalShape;

extern "C" {
/// Makes the factory with which a host begins; the host removes it when all its objects have been released.
/// The interface level is the one that the host was built against. The error may be left out: 0 success, or no memory
/// when the result is null; 1 the host is too old; 4 no allocator.
///
/// The environment can put a plug-in between the host and the library, which then makes the factory that the host gets.
TYVDynFactory* TYVDynCreateFactory(VEQMemAllocator* allocator, int hostInterfaceLevel, int* error);
/// The same for a host that creates and releases objects on several threads, each factory on one at a time: units are
/// those of the host and no list of living objects is kept.
TYVDynFactory* TYVDynCreateThreadSafeFactory(VEQMemAllocator* allocator, int hostInterfaceLevel, int* error);
/// Null is ignored.
void TYVDynRemoveFactory(TYVDynFactory* factory);
int GetTYVDynInterfaceLevel();

/// Loads the debug plug-in: 0 success, 1 there is no such library, 2 or 4 it does not answer, 5 called before.
int VEQDynInitDebug();
int VEQDynInitInertiaReplay();
}

/// Takes down what a host does with a model; implemented by the host or a plug-in.
class TYVDynRecorderInterface {
public:
    virtual ~TYVDynRecorderInterface() = default;
    virtual void SetRecordFile(const char* fileName) = 0;
    virtual void EndRecording() = 0;
};

/// Why a create operation gives null.
enum TYVDynCreateError : int {
    TYVDynCreateError_None = 0,       // created, or no memory when the result is null
    TYVDynCreateError_TooSmall,       // a dimension below `TYVDynFactory::GetMinimumDimension`, or an infinite one
    TYVDynCreateError_BadCount,       // a count or size that is not positive, or too large to build
    TYVDynCreateError_NotBuilt,       // vertices and triangles that make no mesh; no memory for a custom shape
    TYVDynCreateError_Missing,        // a required argument is null
    TYVDynCreateError_BadCoefficient  // outside [0, 1]; a negative density or stiffness
};

/// The host's one handle on a model: it makes all objects, counts their references and knows the units.
///
/// Units. The library computes best with numbers around one. A factory has a distance scale, a mass scale and an
/// origin that turn the host's numbers into the library's. The host may set each of them once; what it leaves free is
/// chosen from the bodies of the model just before the first simulation, and fixed from then on.
///
/// Create operations return null when they fail; the message receiver hears why. Where they have an error argument,
/// which may be null, it receives a `TYVDynCreateError`.
///
/// One thread at a time.
class TYVDynFactory {
public:
    /// Receives the messages of all objects made from now on. Set it first: without it most errors are silent.
    virtual void SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver);

    virtual TYVDynSolver* CreateSolver(TYVDynSolverConfig* configuration, int* error = nullptr);
    virtual TYVDynSolverConfig* CreateSolverConfig(int* error = nullptr);
    /// The host's length unit in metres (0.001 for millimetres): it sets the gravity and the size of the world, beyond
    /// which nothing moves. Nothing else knows the unit. A host in millimetres sets besides what is a length and begins
    /// as that of a host in metres:
    /// - `TYVDynSolverConfig::SetLinearTolerance(1.0)`, `SetMaxPenetrationDepth(10.0)` and, for `TYVDyn_DASSL`, the
    ///   absolute tolerances of translations, times 1,000;
    /// - `TYVDynCloth::SetThickness`, and the thickness and distance of self-collision;
    /// - sizes of bearings and guides before joints rub by their load (`SetSpringParameters`).
    virtual TYVDynWorld* CreateWorld(int* error = nullptr, double lengthUnit = 1.0);

    // Shapes. Any number of bodies may share them. Sizes h are half ones: a box of (0.5, 0.5, 0.5) has sides of 1.

    virtual TYVDynLine* CreateLine(int* error = nullptr);
    virtual TYVDynPlane* CreatePlane(int* error = nullptr);
    virtual TYVDynSphere* CreateSphere(double radius, int* error = nullptr);
    virtual TYVDynBox* CreateBox(double hx, double hy, double hz, int* error = nullptr);
    virtual TYVDynCylinder* CreateCylinder(double halfHeight, double radius, int* error = nullptr);
    virtual TYVDynCapsule* CreateCapsule(double halfLength, double radius1, double radius2, int* error = nullptr);
    virtual TYVDynSphereSet* CreateSphereSet(int n, const double* x, const double* y, const double* z,
                                             const double* radii, int* error = nullptr);
    /// nx × ny heights, along x first; null makes a flat field.
    virtual TYVDynHeightField* CreateHeightField(int nx, int ny, double hx, double hy, const double* heights,
                                                 int* error = nullptr);
    /// Three coordinates a vertex and four vertices a quad.
    virtual TYVDynQuadMesh* CreateQuadMesh(int nbVertices, int nbQuads, const double* vertices, const int* quads,
                                           int* error = nullptr);
    /// Square in the plane z = 0, from the origin to (size, size, 0); its sides are halved so many times, up to 14.
    virtual TYVDynQuadMesh* CreateSquareQuadMesh(double size, int nbHalvings, int* error = nullptr);
    /// Three coordinates a vertex, and three vertices a triangle, counter-clockwise seen from outside. The mesh counts
    /// as convex until `SetConvex(false)`.
    virtual TYVDynMesh* CreateMesh(int nbVertices, int nbTriangles, const double* vertices, const int* triangles,
                                   int* error = nullptr);
    virtual TYVDynCompound* CreateCompound(int expectedParts, int* error = nullptr);

    // Bodies and what they are made of

    /// Both coefficients lie between 0 and 1; the restitution may be allowed to exceed 1. Others give no material but
    /// `TYVDynCreateError_BadCoefficient`: look at the result, because a body without a material touches like one with
    /// 0.5 for both.
    virtual TYVDynMaterial* CreateMaterial(double restitution, double friction, int* error = nullptr,
                                           bool allowRestitutionAboveOne = false);
    virtual TYVDynPositionableNode* CreatePositionableNode();
    virtual TYVDynFlexibleDescriptor* CreateFlexibleDescriptor();
    virtual TYVDynFlexibleNode* CreateFlexibleNode();
    /// Anything may be left out. Without an inertia the body has mass 1 and moments of inertia 1, whatever its shape.
    virtual TYVDynRigidBody* CreateRigidBody(TYVDynShape* shape, TYVDynMaterial* material = nullptr,
                                             TYVDynInertia* inertia = nullptr, int* error = nullptr);
    /// Stiffness and damping along edges, across quads and for bending; the density is the mass of an area of 1.
    virtual TYVDynClothProperties* CreateClothProperties(double surfaceDensity, double structuralStiffness,
                                                         double structuralDamping, double shearStiffness,
                                                         double shearDamping, double bendingStiffness,
                                                         double bendingDamping, int* error = nullptr);
    /// The mesh becomes the cloth's: it moves with it.
    virtual TYVDynCloth* CreateCloth(TYVDynMesh* mesh, TYVDynClothProperties* properties, int* error = nullptr);
    virtual TYVDynCloth* CreateQuadMeshCloth(TYVDynQuadMesh* mesh, TYVDynClothProperties* properties,
                                             int* error = nullptr);
    /// The mesh becomes the body's: it moves with it. The density is the mass of an area of 1.
    virtual TYVDynSoftBody* CreateSoftBody(TYVDynMesh* mesh, double density, int* error = nullptr);
    /// Both meshes have the same vertices and triangles.
    virtual TYVDynARAP* CreateARAP(TYVDynMesh* mesh, TYVDynMesh* flatMesh, double lengthUnit, double flatnessTolerance,
                                   int* error = nullptr);
    virtual TYVDynInertia* CreateInertia(int* error = nullptr);
    virtual TYVDynInitialConditions* CreateInitialConditions();
    virtual TYVDynCollidable* CreateCollidable(TYVDynShape* shape, int* error = nullptr);
    /// Null without a body.
    virtual TYVDynVehicle* CreateVehicle(TYVDynRigidBody* chassis, int* error = nullptr);
    virtual TYVDynWheel* CreateWheel(TYVDynRigidBody* body, int* error = nullptr);

    /// Null, with a message, when the expression is null or has a variable that is bound to no object.
    virtual TYVDynExpression* CreateExpression(VEQKJExpression* expression);

    // Elements that push bodies; null when a body is missing

    virtual TYVDynSpring* CreateSpring(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynTorsionSpring* CreateTorsionSpring(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynBushing* CreateBushing(TYVDynPhysical* a, TYVDynPhysical* b);
    /// On one of the joint's degrees of freedom.
    virtual TYVDynDofSpring* CreateDofSpring(TYVDynJoint* joint, int dof);
    virtual TYVDynBeam* CreateBeam(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynBeamSectionCircular* CreateBeamSectionCircular();
    virtual TYVDynBeamSectionElliptical* CreateBeamSectionElliptical();
    virtual TYVDynBeamSectionRectangular* CreateBeamSectionRectangular();
    virtual TYVDynBeamSectionHollowRectangular* CreateBeamSectionHollowRectangular();
    virtual TYVDynBeamSectionIBeam* CreateBeamSectionIBeam();
    virtual TYVDynBeamSectionTBeam* CreateBeamSectionTBeam();
    virtual TYVDynBeamSectionThickWallTube* CreateBeamSectionThickWallTube();
    virtual TYVDynBeamSectionThinWallTube* CreateBeamSectionThinWallTube();
    virtual TYVDynForce* CreateForce(TYVDynPhysical* body);
    virtual TYVDynBuoyancy* CreateBuoyancy(double fluidDensity, double factor);
    virtual TYVDynForceField* CreateForceField();

    // Joints; null when a body is missing. What holds on to the world is joined with a fixed body

    virtual TYVDynHingeJoint* CreateHingeJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynRigidJoint* CreateRigidJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynSliderJoint* CreateSliderJoint(TYVDynPhysical* a, TYVDynPhysical* b);  // end stops: see the class
    virtual TYVDynCylindricalJoint* CreateCylindricalJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointToPointJoint* CreatePointToPointJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPlanarJoint* CreatePlanarJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDyn6DoFJoint* Create6DoFJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynScrewJoint* CreateScrewJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynCVJoint* CreateCVJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynConeJoint* CreateConeJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynGearJoint* CreateGearJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynRackJoint* CreateRackJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynCableJoint* CreateCableJoint(TYVDynPhysical* a, TYVDynPhysical* b);

    virtual TYVDynUniversalJoint* CreateUniversalJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynConstantVelocityJoint* CreateConstantVelocityJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynEquationParameterJoint* CreateEquationParameterJoint(TYVDynPhysical* a, TYVDynPhysical* b);

    // Joints that hold A on a curve or a surface of B

    virtual TYVDynPointCurveJoint* CreatePointCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointCurveJoint2D* CreatePointCurveJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynSlideCurveJoint* CreateSlideCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynSlideCurveJoint2D* CreateSlideCurveJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynSlideCurveOnCurveJoint* CreateSlideCurveOnCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointSkinJoint* CreatePointSkinJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPlaneSkinTangencyJoint* CreatePlaneSkinTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynLineSkinAntitangencyJoint* CreateLineSkinAntitangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b);

    // Geometric joints: A and B carry one element each

    virtual TYVDynPointPlaneCoincidenceJoint* CreatePointPlaneCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointLineCoincidenceJoint* CreatePointLineCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointConeCoincidenceJoint* CreatePointConeCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointSphereCoincidenceJoint* CreatePointSphereCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointCircleCoincidenceJoint* CreatePointCircleCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointPointSymmetryJoint* CreatePointPointSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynLineLineSymmetryJoint* CreateLineLineSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynAxisAxisSymmetryJoint* CreateAxisAxisSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynLineLineSymmetryJoint2D* CreateLineLineSymmetryJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynCircleCircleSymmetryJoint2D* CreateCircleCircleSymmetryJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointPointSymmetryJoint2D* CreatePointPointSymmetryJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointLineCoincidenceJoint2D* CreatePointLineCoincidenceJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPointCircleCoincidenceJoint2D* CreatePointCircleCoincidenceJoint2D(TYVDynPhysical* a,
                                                                                     TYVDynPhysical* b);
    virtual TYVDynPointPointDistanceJoint* CreatePointPointDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                         bool useCurrentDistance);
    virtual TYVDynPointLineDistanceJoint* CreatePointLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                       bool useCurrentDistance);
    virtual TYVDynPlaneLineDistanceJoint* CreatePlaneLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                       bool useCurrentDistance);
    virtual TYVDynLineLineDistanceJoint* CreateLineLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                     bool useCurrentDistance);
    virtual TYVDynLineLineAngleJoint* CreateLineLineAngleJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynLineLineAngleJoint2D* CreateLineLineAngleJoint2D(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynPlaneCylinderTangencyJoint* CreatePlaneCylinderTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynConeCircleTangencyJoint* CreateConeCircleTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b);
    virtual TYVDynCylinderCylinderTangencyJoint* CreateCylinderCylinderTangencyJoint(TYVDynPhysical* a,
                                                                                     TYVDynPhysical* b);
    virtual TYVDynConeConeTangencyJoint* CreateConeConeTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b);

    // Controllers; they begin without anything to act on

    virtual TYVDynDofLimitController* CreateDofLimitController();
    virtual TYVDynDofMotorController* CreateDofMotorController();
    virtual TYVDynPhysicalMotorController* CreatePhysicalMotorController();
    virtual TYVDynParamController* CreateParamController();
    virtual TYVDynStateController* CreateStateController();
    virtual TYVDynStateMachine* CreateStateMachine();

    virtual TYVDynStaticAnalysisSolver* CreateStaticAnalysisSolver(TYVDynSolver* solver);

    // Optimizers of a model's joints

    virtual TYVDynOptimizerRigidification* CreateOptimizerRigidification();
    virtual TYVDynOptimizerRedundantConstraints* CreateOptimizerRedundantConstraints();
    virtual TYVDynOptimizerRemodeling* CreateOptimizerRemodeling();

    virtual TYVDynCollisionLayer* CreateCollisionLayer(int* error = nullptr);

    /// Smallest dimension of a shape that is accepted.
    virtual double GetMinimumDimension() const { return 1e-6; }

    virtual TYVDynConstraintCollisionModel* CreateConstraintCollisionModel();
    virtual TYVDynRestitutionCollisionModel* CreateRestitutionCollisionModel();
    virtual TYVDynAreaCollisionModel* CreateAreaCollisionModel();
    virtual TYVDynImpactCollisionModel* CreateImpactCollisionModel();

    // Units: model value = scale · host value. Each is set once; later calls change nothing, nor do scales that are not
    // positive and finite, or an infinite origin. They count for what is made from then on: a host begins with them.

    virtual void GetTranslateOrigin(double* x, double* y, double* z) const;
    /// Shift in the host's units. Fixes the distance scale too.
    virtual void SetTranslateOrigin(double x, double y, double z);
    virtual double GetScaleDistance() const { return scaleDistance_.value; }
    virtual void SetScaleDistance(double scale);
    virtual double GetScaleMass() const { return scaleMass_.value; }
    virtual void SetScaleMass(double scale);
    /// Whether nothing is left to choose.
    virtual bool IsScalingFixed() const;

    // Objects begin with one reference, the host's; the last release destroys them. Null is ignored.

    virtual void AddRef(TYVDynObject* object);
    virtual void Release(TYVDynObject* object);

    virtual VEQMemAllocator* GetMemAllocator() const { return &allocator_; }
    virtual void ResetMaxTag();

    virtual ~TYVDynFactory();
    TYVDynFactory(const TYVDynFactory&) = delete;
    TYVDynFactory& operator=(const TYVDynFactory&) = delete;

    /// Handle on the output or parameter that is bound to the variable of this name; null when there is none.
    virtual TYVDynInputForExpression* FindVarForExpression(const VEQTYVString& name) const;
    virtual TYVDynParameterForExpression* FindParamVarForExpression(const VEQTYVString& name) const;

    virtual void* GetUserData() const { return userData_; }
    virtual void SetUserData(void* data) { userData_ = data; }

    /// The recorder is told its file when a record mode is on and a file name has been set.
    virtual void SetRecorder(TYVDynRecorderInterface* recorder);
    virtual void StopRecording();
    virtual TYVDynRecorderInterface* GetRecorder() const { return recorder_; }

    virtual void SetUserValue(std::intptr_t value) { userValue_ = value; }
    virtual std::intptr_t GetUserValue() const { return userValue_; }

    /// Takes over the string, made with `new`.
    virtual void SetFileName(VEQTYVString* fileName);

    /// Called by objects when they are made and destroyed.
    virtual void RegisterObject(TYVDynObject* object, VEQDynImplClass* implementation);
    virtual void UnregisterObject(TYVDynObject* object);

    /// The contact tolerance is that of the host's shape, which may be null. The error is written on failure only.
    virtual TYVDynCustomShape* CreateCustomShape(VEQTYVExternalShape* externalShape, int* error = nullptr);

    /// Values row by row; null gives zeros. Null for a size that is negative or too large.
    virtual TYVDynRealMatrix* CreateRealMatrix(int rows, int columns, const double* values = nullptr);

    /// Chooses the units that are still free from the bodies of a model, and converts the objects made so far.
    void DetectAutomaticScale(const std::vector<VEQDynMeasuredBody>& bodies);
    /// Takes over the units of another model instead, with its origin as `GetTranslateOrigin` tells it. False when
    /// others hold already or they are no sound ones; nothing has changed then.
    bool TakeOverUnits(double scaleDistance, double scaleMass, const double* origin);

    /// Puts a public object over a new implementation, whose reference it takes over. See src/Frame/PublishObject.h.
    template <class Public, class... Arguments>
    Public* Publish(typename Public::Implementation* implementation, Arguments&&... arguments);

    VEQDynExpressionManager* GetExpressionManager() const { return expressionManager_; }
    TYVDynMessageReceiverInterface* GetTYVDynMessageReceiver() const { return receiver_; }

protected:
    explicit TYVDynFactory(VEQMemAllocator& allocator);

private:
    friend TYVDynFactory* TYVDynCreateFactory(VEQMemAllocator*, int, int*);
    friend TYVDynFactory* TYVDynCreateThreadSafeFactory(VEQMemAllocator*, int, int*);

    static TYVDynFactory* MakeFactory(VEQMemAllocator& allocator);
    struct Scale {
        double value = 1.0;
        bool isFixed = false;
        void Fix(double newValue);
    };

    /// The common steps of all create operations; see src/Frame/PublishObject.h.
    template <class Public, class... Arguments>
    Public* Create(Arguments&&... arguments);
    /// Writes the error, and answers whether there is one. The host also gets a message.
    bool Refuse(int* error, TYVDynCreateError reason,
                const std::source_location& operation = std::source_location::current()) const;
    /// `TYVDynCreateError_TooSmall` when one of them lies below the minimum dimension or is infinite.
    TYVDynCreateError CheckDimensions(std::initializer_list<double> dimensions) const;

    /// Living objects, oldest first.
    std::vector<TYVDynObject*> GetObjects() const;
    bool IsRegistered(const TYVDynObject* object) const;

    VEQMemAllocator& allocator_;
    TYVDynMessageReceiverInterface* receiver_ = nullptr;
    void* userData_ = nullptr;
    TYVDynRecorderInterface* recorder_ = nullptr;
    std::intptr_t userValue_ = 0;
    VEQTYVString* fileName_ = nullptr;
    VEQDynExpressionManager* expressionManager_ = nullptr;
    bool isThreadSafe_ = false;  // keeps no registry
    TYVDynObject* firstObject_ = nullptr;
    TYVDynObject* lastObject_ = nullptr;
    bool isOriginFixed_ = false;
    double origin_[3] = {0.0, 0.0, 0.0};  // model units
    Scale scaleDistance_;
    Scale scaleMass_;
};

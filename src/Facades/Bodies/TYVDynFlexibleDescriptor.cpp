#include <TYVDynamics/TYVDynFlexibleDescriptor.h>

#include <algorithm>

#include <TYVDynamics/TYVDynRealMatrix.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Support/PrintOut.h"

using Descriptor = VEQDynFlexibleDescriptor;

namespace {

VEQDynRealMatrix* GetMatrix(TYVDynObject* object) {
    auto* matrix = dynamic_cast<TYVDynRealMatrix*>(object);
    return matrix ? matrix->GetTYVDynRealMatrixImpl() : nullptr;
}

TYVDynRealMatrix* GetPublicMatrix(const VEQDynRealMatrix* matrix) {
    return matrix ? static_cast<TYVDynRealMatrix*>(matrix->GetPublicObject()) : nullptr;
}

}  // namespace

// Nodes

TYVDynFlexibleNode* TYVDynFactory::CreateFlexibleNode() {
    return Create<TYVDynFlexibleNode>(allocator_);
}

TYVDynFlexibleNode::TYVDynFlexibleNode(VEQDynFlexibleNode& implementation, TYVDynFactory& factory)
    : TYVDynPositionableNode(implementation, factory) {}

VEQDynFlexibleNode& TYVDynFlexibleNode::GetTYVDynFlexibleNodeImpl() const {
    return static_cast<VEQDynFlexibleNode&>(*GetImplementation());
}

void TYVDynFlexibleNode::ScaleDistance(double factor) {
    VEQTYVTransformation placement = GetTYVDynFlexibleNodeImpl().GetRestPlacement();
    placement.SetVector(placement.GetVector() * factor);
    GetTYVDynFlexibleNodeImpl().SetRestPlacement(placement);
}

void TYVDynFlexibleNode::SetDofMask(int mask) {
    GetTYVDynFlexibleNodeImpl().SetDofMask(mask);
}
int TYVDynFlexibleNode::GetDofMask() const {
    return GetTYVDynFlexibleNodeImpl().GetDofMask();
}
void TYVDynFlexibleNode::SetFirstLinkedObject(TYVDynObject* matrix) {
    GetTYVDynFlexibleNodeImpl().SetTranslationShapes(GetMatrix(matrix));
}
void TYVDynFlexibleNode::SetSecondLinkedObject(TYVDynObject* matrix) {
    GetTYVDynFlexibleNodeImpl().SetRotationBlocks(GetMatrix(matrix));
}
void TYVDynFlexibleNode::SetFirstMatrix(TYVDynRealMatrix* displacements) {
    GetTYVDynFlexibleNodeImpl().SetPhi(GetMatrix(displacements), nullptr);
}
void TYVDynFlexibleNode::SetSecondMatrix(TYVDynRealMatrix* turns) {
    GetTYVDynFlexibleNodeImpl().SetPsi(GetMatrix(turns), nullptr);
}
void TYVDynFlexibleNode::GetNodeData(double data[6]) const {
    std::ranges::copy(GetTYVDynFlexibleNodeImpl().GetNodeData(), data);
}

// Modal data

TYVDynFlexibleDescriptor* TYVDynFactory::CreateFlexibleDescriptor() {
    return Create<TYVDynFlexibleDescriptor>(allocator_);
}

TYVDynFlexibleDescriptor::TYVDynFlexibleDescriptor(VEQDynFlexibleDescriptor& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynFlexibleDescriptor& TYVDynFlexibleDescriptor::GetTYVDynFlexibleDescriptorImpl() const {
    return static_cast<VEQDynFlexibleDescriptor&>(*GetImplementation());
}

void TYVDynFlexibleDescriptor::ScaleMass(double) {
    PrintOut("TYVDynFlexibleDescriptor::ScaleMass ToDo\n");
}
void TYVDynFlexibleDescriptor::ScaleDistance(double) {
    PrintOut("TYVDynFlexibleDescriptor::ScaleDistance ToDo\n");
}

int TYVDynFlexibleDescriptor::GetNbNodes() const {
    return GetTYVDynFlexibleDescriptorImpl().GetNbNodes();
}
TYVDynFlexibleNode* TYVDynFlexibleDescriptor::GetNode(int i) const {
    const VEQDynFlexibleNode* node = GetTYVDynFlexibleDescriptorImpl().GetNode(i);
    return node ? static_cast<TYVDynFlexibleNode*>(node->GetPublicObject()) : nullptr;
}
int TYVDynFlexibleDescriptor::AddNode(TYVDynFlexibleNode* node) {
    return GetTYVDynFlexibleDescriptorImpl().AddNode(node ? &node->GetTYVDynFlexibleNodeImpl() : nullptr);
}

void TYVDynFlexibleDescriptor::SetScalarA(double mass) {
    if (RefuseBadNumbers(*this, mass)) return;
    GetTYVDynFlexibleDescriptorImpl().SetMass(mass);
}
double TYVDynFlexibleDescriptor::GetScalarA() const {
    return GetTYVDynFlexibleDescriptorImpl().GetMass();
}
void TYVDynFlexibleDescriptor::SetScalarB(double lowestFrequency) {
    if (RefuseBadNumbers(*this, lowestFrequency)) return;
    GetTYVDynFlexibleDescriptorImpl().SetLowerCutOff(lowestFrequency);
}
double TYVDynFlexibleDescriptor::GetScalarB() const {
    return GetTYVDynFlexibleDescriptorImpl().GetLowerCutOff();
}
void TYVDynFlexibleDescriptor::SetScalarC(double highestFrequency) {
    if (RefuseBadNumbers(*this, highestFrequency)) return;
    GetTYVDynFlexibleDescriptorImpl().SetUpperCutOff(highestFrequency);
}
double TYVDynFlexibleDescriptor::GetScalarC() const {
    return GetTYVDynFlexibleDescriptorImpl().GetUpperCutOff();
}
void TYVDynFlexibleDescriptor::SetScalarD(double value) {
    if (RefuseBadNumbers(*this, value)) return;
    GetTYVDynFlexibleDescriptorImpl().SetScalarD(value);
}
double TYVDynFlexibleDescriptor::GetScalarD() const {
    return GetTYVDynFlexibleDescriptorImpl().GetScalarD();
}

void TYVDynFlexibleDescriptor::SetObjectA(TYVDynObject* mass) {
    GetTYVDynFlexibleDescriptorImpl().SetStructuralMass(GetMatrix(mass));
}
void TYVDynFlexibleDescriptor::SetObjectB(TYVDynObject* stiffness) {
    GetTYVDynFlexibleDescriptorImpl().SetStructuralStiffness(GetMatrix(stiffness));
}
void TYVDynFlexibleDescriptor::SetObjectC(TYVDynObject* damping) {
    GetTYVDynFlexibleDescriptorImpl().SetStructuralDamping(GetMatrix(damping));
}
void TYVDynFlexibleDescriptor::SetObjectD(TYVDynObject* lumpedMasses) {
    GetTYVDynFlexibleDescriptorImpl().SetLumpedData(GetMatrix(lumpedMasses));
}
TYVDynObject* TYVDynFlexibleDescriptor::GetObject() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetStructuralData(Descriptor::eStructuralMass));
}
TYVDynObject* TYVDynFlexibleDescriptor::GetObject2() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetStructuralData(Descriptor::eStructuralStiffness));
}
TYVDynObject* TYVDynFlexibleDescriptor::GetObject3() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetStructuralData(Descriptor::eStructuralDamping));
}
TYVDynObject* TYVDynFlexibleDescriptor::GetObject4() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetStructuralData(Descriptor::eLumpedData));
}

int TYVDynFlexibleDescriptor::GetNbValues() const {
    return GetTYVDynFlexibleDescriptorImpl().GetNbFrequencies();
}
double TYVDynFlexibleDescriptor::GetValue(int i) const {
    return i >= 0 && i < GetNbValues() ? GetTYVDynFlexibleDescriptorImpl().GetFrequency(i) : 0.0;
}

void TYVDynFlexibleDescriptor::SetAuxiliaryMatrixA(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetMdCM(GetMatrix(matrix), GetMatrix(derivatives));
}
TYVDynRealMatrix* TYVDynFlexibleDescriptor::GetAuxiliaryMatrixA() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetBlock(Descriptor::eMdCM).m0.Get());
}
TYVDynRealMatrix* TYVDynFlexibleDescriptor::GetAuxiliaryMatrixAOrNull() const {
    return GetTYVDynFlexibleDescriptorImpl().GetBlock(Descriptor::eMdCM).m1 ? GetAuxiliaryMatrixA() : nullptr;
}
void TYVDynFlexibleDescriptor::SetAuxiliaryMatrixB(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetJ(GetMatrix(matrix), GetMatrix(derivatives));
}
TYVDynRealMatrix* TYVDynFlexibleDescriptor::GetAuxiliaryMatrixB() const {
    return GetPublicMatrix(GetTYVDynFlexibleDescriptorImpl().GetBlock(Descriptor::eJ).m0.Get());
}
TYVDynRealMatrix* TYVDynFlexibleDescriptor::GetAuxiliaryMatrixBOrNull() const {
    return GetTYVDynFlexibleDescriptorImpl().GetBlock(Descriptor::eJ).m1 ? GetAuxiliaryMatrixB() : nullptr;
}

void TYVDynFlexibleDescriptor::SetMassMatrix(TYVDynRealMatrix* matrix) {
    GetTYVDynFlexibleDescriptorImpl().SetMe(GetMatrix(matrix));
}
void TYVDynFlexibleDescriptor::SetStiffnessMatrix(TYVDynRealMatrix* matrix) {
    GetTYVDynFlexibleDescriptorImpl().SetKe(GetMatrix(matrix));
}
void TYVDynFlexibleDescriptor::SetDampingMatrix(TYVDynRealMatrix* matrix) {
    GetTYVDynFlexibleDescriptorImpl().SetDe(GetMatrix(matrix));
}
void TYVDynFlexibleDescriptor::SetTranslationCouplingMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetCt(GetMatrix(matrix), GetMatrix(derivatives));
}
void TYVDynFlexibleDescriptor::SetRotationCouplingMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetCr(GetMatrix(matrix), GetMatrix(derivatives));
}
void TYVDynFlexibleDescriptor::SetGrMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetGr(GetMatrix(matrix), GetMatrix(derivatives));
}
void TYVDynFlexibleDescriptor::SetGeMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetGe(GetMatrix(matrix), GetMatrix(derivatives));
}
void TYVDynFlexibleDescriptor::SetOeMatrix(TYVDynRealMatrix* matrix, TYVDynObject* derivatives) {
    GetTYVDynFlexibleDescriptorImpl().SetOe(GetMatrix(matrix), GetMatrix(derivatives));
}

bool TYVDynFlexibleDescriptor::CheckMatrices() {
    return GetTYVDynFlexibleDescriptorImpl().CheckMatrices();
}
int TYVDynFlexibleDescriptor::GetNbModes() const {
    return GetTYVDynFlexibleDescriptorImpl().GetNbModes();
}
void TYVDynFlexibleDescriptor::GetModeData(int i, double* position, double* velocity, double* acceleration) const {
    GetTYVDynFlexibleDescriptorImpl().GetModeData(i, *position, *velocity, *acceleration);
}
void TYVDynFlexibleDescriptor::SetModeData(int i, double position, double velocity, double acceleration) {
    if (RefuseBadNumbers(*this, position, velocity, acceleration)) return;
    GetTYVDynFlexibleDescriptorImpl().SetModeData(i, position, velocity, acceleration);
    GetTYVDynFlexibleDescriptorImpl().CountChange();
}

void TYVDynFlexibleDescriptor::SetFilenameId(VEQTYVString id) {
    GetTYVDynFlexibleDescriptorImpl().SetFilenameId(id);
}
VEQTYVString TYVDynFlexibleDescriptor::GetFilenameId() const {
    return GetTYVDynFlexibleDescriptorImpl().GetFilenameId();
}

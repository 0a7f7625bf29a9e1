/*
 * Computes the mass, volume, centre of gravity and principal inertia of a shape from a density.
 * Shape and density are handed to the operation in Work, Run computes, and the getters read the
 * results, which can also be copied into an inertia object or sent to a writer. When a record mode
 * is set, the creating function tries to wrap the computer with a plug-in.
 */
#include <TYVDynamics/TYVDynInertiaComputer.h>

#include <TYVDynamics/TYVDynInertia.h>
#include <TYVDynamics/TYVDynShape.h>

#include "Facades/HostValues.h"
#include "Facades/Tools/ToolMemory.h"
#include "Frame/EntryFunctions.h"
#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "Shapes/VEQDynShape.h"
#include "Support/PrintOut.h"

struct TYVDynInertiaComputer::Work {
    Work(VEQMemAllocator& allocator, double density) : op(allocator, nullptr, density) {}

    // Holds the shape for the operation, which is given a bare pointer. Being declared first, it
    // is released after the operation is gone.
    VEQDynPublicRef<VEQDynShape> shape;
    VEQDynMassPropertiesOp op;
};

TYVDynInertiaComputer* TYVDynCreateInertiaComputer(VEQMemAllocator& allocator, int* isPlain, TYVDynShape* shape,
                                                   double density) {
    auto* computer = MakeTool<TYVDynInertiaComputer>(allocator, shape, density);
    if (computer && ReadRecordMode() != RecordMode::None) {
        // Modes other than Record, the viewer's included, use the dump file plug-in.
        const char* name = ReadRecordMode() == RecordMode::Record ? "TYVDynamicsRecord" : "TYVDynamicsDumpFile";
        PrintOut("Loading ... %s\n", name);
        const PlugInLibrary plugIn(name);
        const auto wrap =
            FindOrReport<TYVDynInertiaComputer*(void*, VEQMemAllocator&, TYVDynInertiaComputer*, TYVDynShape*, double)>(
                plugIn, "TYVDynCreateDebugInertiaComputer");
        // This is the same dictionary that the factory's recorder uses. If the entry point or the
        // dictionary cannot be had, the plain computer is returned below.
        void* dictionary = wrap ? LoadDebugDictionary(plugIn, &allocator) : nullptr;
        if (dictionary) return wrap(dictionary, allocator, computer, shape, density);
    }
    // Written only for the plain computer. When a wrapped one is returned, the host's variable
    // keeps its value, so it should be set beforehand.
    if (isPlain) *isPlain = 1;
    return computer;
}

TYVDynInertiaComputer::TYVDynInertiaComputer(VEQMemAllocator& allocator, TYVDynShape* shape, double density)
    : TYVDynToolsOp(allocator), work_(std::make_unique<Work>(allocator, density)) {
    // Going through SetShape sets the held reference and the operation's pointer together; they
    // must name the same shape.
    TYVDynInertiaComputer::SetShape(shape);
}

TYVDynInertiaComputer::~TYVDynInertiaComputer() = default;

void TYVDynInertiaComputer::SetShape(TYVDynShape* shape) {
    work_->shape = VEQDynPublicRef<VEQDynShape>(shape ? shape->GetTYVDynShapeImpl() : nullptr);
    work_->op.SetShape(work_->shape.Get());
}

void TYVDynInertiaComputer::SetVolumicMass(double density) {
    work_->op.SetDensity(density);
}

bool TYVDynInertiaComputer::Run() {
    return RunTool(work_->op) == TYVDynSuccess;
}

double TYVDynInertiaComputer::GetMass() const {
    return work_->op.GetMass();
}

void TYVDynInertiaComputer::GetCoG(double centre[3]) const {
    WriteVector(work_->op.GetCenterOfMass(), centre);
}

void TYVDynInertiaComputer::GetPrincipalInertia(double moments[3], double quaternion[4]) const {
    VEQTYV3Vector principalMoments;
    VEQTYVQuaternion axes;
    work_->op.GetInertia(principalMoments, axes);
    WriteVector(principalMoments, moments);
    WriteQuaternion(axes, quaternion);
}

double TYVDynInertiaComputer::GetVolume() const {
    return work_->op.GetVolume();
}

void TYVDynInertiaComputer::ApplyToInertiaObject(TYVDynInertia* inertia) const {
    if (!inertia) return;
    double centre[3], moments[3], quaternion[4];
    // Run is not called from here, so the results must already have been computed.
    GetCoG(centre);
    GetPrincipalInertia(moments, quaternion);
    inertia->SetMass(GetMass());
    inertia->SetCenterOfGravity(centre[0], centre[1], centre[2]);
    inertia->SetPrincipalInertia(moments, quaternion);
}

void TYVDynInertiaComputer::WriteInput(TYVDynInertiaWriter& writer) const {
    writer.WriteShape(work_->shape.Get(), GetMemAllocator());
    writer.WriteVolumicMass(work_->op.GetDensity());
}

void TYVDynInertiaComputer::WriteOutput(TYVDynInertiaWriter& writer) const {
    double centre[3], moments[3], quaternion[4];
    GetCoG(centre);
    GetPrincipalInertia(moments, quaternion);
    writer.WriteMass(GetMass());
    writer.WriteVolume(GetVolume());
    writer.WriteCoG(centre);
    writer.WritePrincipalInertia(moments, quaternion);
}

#include "Solvers/JointCoordinates/FlexibleLinks.h"

#include <string>

#include "Equations/TreeParts.h"
#include "Frame/HostMessages.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Null: it moves freely.
void FindModes(VEQDynPhysical& body, const VEQDynPositionableNode* frame, int freeDofs) {
    VEQDynFlexibleDescriptor* descriptor = body.GetFlexibleDescriptor();
    if (!descriptor || !descriptor->GetStructuralData(VEQDynFlexibleDescriptor::eStructuralMass)) return;
    const auto* mesh = dynamic_cast<const VEQDynMesh*>(body.GetShape());
    const auto* interpolation = mesh ? dynamic_cast<const VEQDynRealMatrix*>(mesh->GetFirstLinkedObject()) : nullptr;
    if (!interpolation) return;
    VEQTYVMatrix coordinates(mesh->GetNbVertices(), 3);  // in the host's units, like the modal data
    mesh->GetVertexArray(coordinates.GetBuffer());
    if (descriptor->FillFromStructuralModel(frame, freeDofs, *interpolation, coordinates) || !body.GetSolver()) return;
    const std::string text = AddName(
        "A flexible body stays rigid: its joint holds on to none of its nodes, or its structural data do not "
        "fit each other",
        body);
    body.GetSolver()->SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE, text.c_str());
}

}  // namespace

void FindModesOfLinks(const TreeParts& parts) {
    for (const TreeParts::Link& link : parts.links) {
        if (link.isPart || link.isInner || link.body->IsFixed()) continue;
        if (link.joint) {
            FindModes(*link.body, link.isReversed ? link.joint->GetFrameA() : link.joint->GetFrameB(),
                      link.joint->GetFreedom().GetDofTypes());
        } else {
            FindModes(*link.body, nullptr, eDofType_All);
        }
    }
}

void FindModesOfLooseBody(VEQDynPhysical& body) {
    FindModes(body, nullptr, eJoint);
}

void FindModesOfFixedBody(VEQDynPhysical& body) {
    const VEQDynFlexibleDescriptor* descriptor = body.GetFlexibleDescriptor();
    for (int i = 0; descriptor && i < descriptor->GetNbNodes(); ++i) {
        if (descriptor->GetNode(i)->GetRestPlacement().GetVector() == VEQTYV3Vector())
            return FindModes(body, descriptor->GetNode(i), 0);
    }
}

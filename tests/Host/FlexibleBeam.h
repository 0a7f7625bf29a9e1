#pragma once

#include <vector>

#include "tests/Host/Scene.h"
#include "tests/Support/BeamModel.h"

/// A flexible body as a host makes it from finite elements: a mesh that follows the nodes, and the structural matrices.
/// The solver finds the modes when it knows how the body is held.
struct FlexibleBeam {
    /// Along x from a place on, in metres; the scene's units are the host's. No mode is faster than the given rate in
    /// Hz.
    FlexibleBeam(Scene& scene, BeamModel beam, const Vector& at, double fastest = 1e16) : nbNodes(beam.GetNbNodes()) {
        const double metre = scene.GetMetre();
        beam.length *= metre;
        beam.side *= metre;
        beam.density /= metre * metre * metre;
        beam.modulus /= metre;
        beam.Build();
        TYVDynFactory& factory = scene.Factory();
        const auto make = [&](const BeamModel::Matrix& m) {
            return scene.Keep(factory.CreateRealMatrix(m.nbRows, m.nbColumns, m.values.data()));
        };
        const int triangles[] = {0, 1, 2, 0, 2, 3};
        TYVDynMesh* mesh = factory.CreateMesh(beam.GetNbPoints(), 2, beam.positions.values.data(), triangles);
        mesh->SetLinkedObjects(make(beam.interpolation), nullptr);
        body = scene.Body(mesh, beam.GetMass(), {1.0, 1.0, 1.0}, at);
        body->SetAngularDamping(0.0);
        descriptor = scene.Keep(factory.CreateFlexibleDescriptor());
        for (int i = 0; i < nbNodes; ++i) {
            nodes.push_back(scene.Keep(factory.CreateFlexibleNode()));
            nodes.back()->SetPosition(beam.length * i / beam.nbElements, 0.0, 0.0);
            descriptor->AddNode(nodes.back());
        }
        descriptor->SetObjectA(make(beam.mass));
        descriptor->SetObjectB(make(beam.stiffness));
        descriptor->SetObjectD(make(beam.lumped));
        descriptor->SetScalarC(fastest);
        body->SetFlexibleDescriptor(descriptor);
    }

    /// Of a node, in metres.
    Vector GetNodePosition(const Scene& scene, int i) const {
        Vector p;
        nodes[static_cast<std::size_t>(i)]->GetWorldPosition(p.x, p.y, p.z);
        return 1.0 / scene.GetMetre() * p;
    }
    Vector GetTip(const Scene& scene) const { return GetNodePosition(scene, nbNodes - 1); }

    int nbNodes;
    TYVDynRigidBody* body;
    TYVDynFlexibleDescriptor* descriptor;
    std::vector<TYVDynFlexibleNode*> nodes;
};

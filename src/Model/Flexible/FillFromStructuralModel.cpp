#include <TYVDynamics/TYVDynRealMatrix.h>

#include <span>

#include "Frame/HostMessages.h"
#include "Frame/MakeObject.h"
#include "Frame/UnitScaling.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/Flexible/VEQDynKAV2SID.h"
#include "Numerics/ModalAlgebra.h"

// How a flexible body gets its modes from the structural model that the host has given.

namespace {

VEQTYVMatrix Read(const VEQDynRealMatrix* matrix) {
    if (!matrix) return {};
    const VEQDynMathDenseMatrix& m = matrix->GetMatrix();
    VEQTYVMatrix result(m.GetNbRows(), m.GetNbColumns());
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < m.GetNbColumns(); ++j)
            result(i, j) = m(i, j);
    }
    return result;
}

/// Derivatives of a block, from one matrix for each column to one block for each mode.
VEQTYVMatrix ArrangeByMode(std::span<const VEQTYVMatrix> columns) {
    const int width = columns.size(), nbModes = columns[0].GetNbColumns();
    VEQTYVMatrix result(columns[0].GetNbRows(), width * nbModes);
    for (int b = 0; b < width; ++b) {
        for (int i = 0; i < nbModes; ++i)
            result.SetSubMatrix(0, width * i + b, columns[b].GetSubMatrix(0, i, result.GetNbRows(), 1));
    }
    return result;
}

/// The same for a matrix that has all modes for the first axis, then for the second and the third.
VEQTYVMatrix ArrangeByMode(const VEQTYVMatrix& m) {
    const int nbModes = m.GetNbColumns() / 3;
    const auto part = [&](int axis) { return m.GetSubMatrix(0, axis * nbModes, m.GetNbRows(), nbModes); };
    const VEQTYVMatrix axes[] = {part(0), part(1), part(2)};
    return ArrangeByMode(axes);
}

/// Symmetric tensors from their components xx, yy, zz, xy, xz, yz, side by side.
VEQTYVMatrix MakeTensors(const VEQTYVMatrix& components) {
    constexpr int componentOf[3][3] = {{0, 3, 4}, {3, 1, 5}, {4, 5, 2}};
    VEQTYVMatrix tensors(3, 3 * components.GetNbColumns());
    for (int k = 0; k < components.GetNbColumns(); ++k) {
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j)
                tensors(i, 3 * k + j) = components(componentOf[i][j], k);
        }
    }
    return tensors;
}

VEQTYVMatrix MakeCrossProducts(const VEQTYVMatrix& turns) {
    VEQTYVMatrix blocks(3, 3 * turns.GetNbColumns());
    for (int k = 0; k < turns.GetNbColumns(); ++k) {
        const VEQTYV3x3Matrix cross = VEQTYV3x3Matrix::CrossProduct({turns(0, k), turns(1, k), turns(2, k)});
        blocks.SetSubMatrix(0, 3 * k, VEQTYVMatrix(cross));
    }
    return blocks;
}

}  // namespace

bool VEQDynFlexibleDescriptor::FillFromStructuralModel(const VEQDynPositionableNode* jointFrame, int freeDofs,
                                                       const VEQDynRealMatrix& interpolation,
                                                       const VEQTYVMatrix& coordinates) {
    const std::tuple holding(jointFrame, freeDofs, GetStructuralRevision());
    if (heldBy_ == holding) return true;
    int reference = -1;
    for (int i = 0; i < GetNbNodes(); ++i) {
        if (GetNode(i) == jointFrame) reference = i;
    }
    if (nodes_.empty() || (jointFrame && reference < 0)) return false;

    VEQDynKAVStruct model;
    model.nbNodes = GetNbNodes();
    model.dofMasks.assign(nodes_.size(), VEQDynFlexibleNode::allDofs);
    model.massMatrix = Read(GetStructuralData(eStructuralMass));
    model.stiffness = Read(GetStructuralData(eStructuralStiffness));
    model.damping = Read(GetStructuralData(eStructuralDamping));
    model.lumpedData = Read(GetStructuralData(eLumpedData));
    model.lumpedPositions = coordinates;
    const VEQTYVMatrix follow = Read(&interpolation);
    const int nbDofs = 6 * model.nbNodes, nbPoints = coordinates.GetNbRows();
    const auto hasSize = [](const VEQTYVMatrix& m, int rows, int columns) {
        return m.GetNbRows() == rows && m.GetNbColumns() == columns;
    };
    if (!hasSize(model.massMatrix, nbDofs, nbDofs) || !hasSize(model.stiffness, nbDofs, nbDofs) ||
        !(IsEmptyMatrix(model.damping) || hasSize(model.damping, nbDofs, nbDofs)) ||
        !hasSize(model.lumpedData, 9, nbPoints) || !hasSize(follow, 3 * nbPoints, nbDofs) ||
        !hasSize(coordinates, nbPoints, 3))
        return false;

    // Modal data stand in the host's units.
    const double unit = GetPublicObject() ? GetPublicObject()->GetTYVDynFactory()->GetScaleDistance() : 1.0;
    model.nodePositions = VEQTYVMatrix(model.nbNodes, 3);
    for (int i = 0; i < model.nbNodes; ++i) {
        const VEQTYV3Vector position = GetNode(i)->GetRestPlacement().GetVector() / unit;
        model.nodePositions.SetSubMatrix(i, 0, VEQTYVMatrix(1, 3, &position.x));
        model.nodeNumbers.push_back(nbPoints - model.nbNodes + 1 + i);  // the last vertices are the nodes
    }
    model.ComputeMassInertia(model.lumpedPositions, model.lumpedData);
    model.ComputeSIDBaseFromLumped(follow, model.lumpedData);

    VEQDynKAV2SID reduction;
    reduction.SetKav(model);
    reduction.lowerCutOff = lowerCutOff_;
    reduction.upperCutOff = upperCutOff_;
    VEQDynSID sid;
    const VEQTYV3x3Matrix heldAxes =
        jointFrame ? GetNode(reference)->GetRestPlacement().GetMatrix() : VEQTYV3x3Matrix();
    if (reduction.BuildSID(reference, heldAxes, freeDofs, {}, sid) != 0) return false;
    if (sid.frequencies.empty()) {
        Complain(*this, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
                 "\n *** WARNING: No eigen value are generated check min and max cutting frequency!!!");
    }

    // The host can read them.
    const auto make = [this](const VEQTYVMatrix& values) {
        const int rows = values.GetNbRows(), columns = values.GetNbColumns();
        if (GetPublicObject()) {
            TYVDynFactory& factory = *GetPublicObject()->GetTYVDynFactory();
            TYVDynRealMatrix* matrix = factory.CreateRealMatrix(rows, columns, values.GetBuffer());
            VEQDynPublicRef<VEQDynRealMatrix> held(matrix ? matrix->GetTYVDynRealMatrixImpl() : nullptr);
            factory.Release(matrix);
            return held;
        }
        auto matrix = VEQDynPublicRef<VEQDynRealMatrix>::Adopt(
            MakeObject<VEQDynRealMatrix>(GetMemAllocator(), GetMemAllocator(), rows, columns));
        for (int i = 0; matrix && i < rows * columns; ++i)
            matrix->GetMatrix()(i / columns, i % columns) = values.GetBuffer()[i];
        return matrix;
    };
    const std::pair<Block, VEQTYVMatrix> constants[] = {{eMdCM, sid.mdCM},
                                                        {eJ, MakeTensors(sid.j)},
                                                        {eCt, sid.ct},
                                                        {eMe, sid.me},
                                                        {eKe, sid.ke},
                                                        {eDe, sid.de},
                                                        {eGr, ArrangeByMode(sid.gr)},
                                                        {eGe, ArrangeByMode(sid.ge)},
                                                        {eCr, sid.cr},
                                                        {eOe, sid.oe}};
    for (const auto& [which, values] : constants)
        SetBlock(which, make(values).Get());
    const std::pair<Block, VEQTYVMatrix> derivatives[] = {
        {eMdCM, sid.mdCM1}, {eJ, MakeTensors(sid.j1)}, {eCr, ArrangeByMode(sid.cr1)}, {eOe, ArrangeByMode(sid.oe1)}};
    for (const auto& [which, values] : derivatives)
        blocks_[which].m1 = make(values);
    mass_ = sid.mass;
    frequencies_ = sid.frequencies;
    for (int i = 0; i < GetNbNodes(); ++i) {
        const VEQDynSID::Node& record = sid.nodes[i];
        const auto shapes = make(record.phi);
        GetNode(i)->SetTranslationShapes(shapes.Get());
        GetNode(i)->SetPhi(shapes.Get(), nullptr);
        GetNode(i)->SetPsi(make(record.psi).Get(), nullptr);
        GetNode(i)->SetRotationBlocks(make(MakeCrossProducts(record.psi)).Get());
    }
    if (!CheckMatrices()) return false;
    heldBy_ = holding;
    return true;
}

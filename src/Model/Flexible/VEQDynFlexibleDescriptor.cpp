#include "Model/Flexible/VEQDynFlexibleDescriptor.h"

#include <algorithm>
#include <cmath>

#include "Frame/HostMessages.h"
#include "Frame/MakeObject.h"

namespace {

bool Contains(const VEQDynMathDenseMatrix& matrix, int rows, int columns) {
    return matrix.GetNbRows() >= rows && matrix.GetNbColumns() >= columns;
}

}  // namespace

bool VEQRealTaylorMatrix::HasSize(int rows, int columns, int nbModes) const {
    const auto has = [&](const VEQDynRealMatrix& matrix, int width) {
        return matrix.GetMatrix().GetNbRows() == rows && matrix.GetMatrix().GetNbColumns() == width;
    };
    return m0 && has(*m0, columns) && (!m1 || has(*m1, columns * nbModes));
}

VEQTYV3Vector VEQDynFlexibleNode::GetModeTranslation(int mode) const {
    if (!translationShapes_ || mode < 0) return {};
    const VEQDynMathDenseMatrix& m = translationShapes_->GetMatrix();
    if (!Contains(m, 3, mode + 1)) return {};
    return {m(0, mode), m(1, mode), m(2, mode)};
}

VEQTYV3x3Matrix VEQDynFlexibleNode::GetModeRotation(int mode) const {
    VEQTYV3x3Matrix rotation(0.0);
    if (!rotationBlocks_ || mode < 0) return rotation;
    const VEQDynMathDenseMatrix& m = rotationBlocks_->GetMatrix();
    if (!Contains(m, 3, 3 * mode + 3)) return rotation;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j)
            rotation(i, j) = m(i, 3 * mode + j);
    }
    return rotation;
}

int VEQDynFlexibleDescriptor::AddNode(VEQDynFlexibleNode* node) {
    const int count = GetNbNodes();
    if (!node) return count;
    nodes_.emplace_back(node);
    if (carrier_) carrier_->AddChild(node);
    heldBy_.reset();
    return count;
}

Revision VEQDynFlexibleDescriptor::GetStructuralRevision() const {
    Revision latest;
    for (const auto& matrix : structuralData_) {
        if (matrix) latest = std::max(latest, matrix->GetRevision());
    }
    return latest;
}

Revision VEQDynFlexibleDescriptor::GetRevision() const {
    Revision latest = std::max(revision_, GetStructuralRevision());
    for (const VEQRealTaylorMatrix& block : blocks_) {
        for (const VEQDynRealMatrix* matrix : {block.m0.Get(), block.m1.Get()}) {
            if (matrix) latest = std::max(latest, matrix->GetRevision());
        }
    }
    return latest;
}

VEQDynFlexibleNode* VEQDynFlexibleDescriptor::GetNode(int i) const {
    return i >= 0 && i < GetNbNodes() ? nodes_[i].Get() : nullptr;
}

void VEQDynFlexibleDescriptor::GetModeData(int i, double& position, double& velocity, double& acceleration) const {
    if (i < 0 || i >= GetNbModes()) return;
    const Mode& mode = modes_[i];
    position = mode.position;
    velocity = mode.velocity;
    acceleration = mode.acceleration;
}

void VEQDynFlexibleDescriptor::SetModeData(int i, double position, double velocity, double acceleration) {
    const bool isFinite = std::isfinite(position) && std::isfinite(velocity) && std::isfinite(acceleration);
    if (i >= 0 && i < GetNbModes() && isFinite) modes_[i] = {position, velocity, acceleration};
}

bool VEQDynFlexibleDescriptor::CheckSizes(int n, bool complains) const {
    const auto check = [&](const char* name, const VEQRealTaylorMatrix& matrix, int rows, int columns) {
        const bool fits = matrix.HasSize(rows, columns, n);
        if (!fits && complains) ComplainAboutSize(name, matrix, rows, columns * n);
        return fits;
    };
    const struct {
        const char* name;
        Block which;
        int rows, columns;
    } sizes[] = {{"_Me", eMe, n, n}, {"_Ke", eKe, n, n},     {"_De", eDe, n, n},     {"_Ct", eCt, n, 3},
                 {"_Cr", eCr, n, 3}, {"_Gr", eGr, 3, 3 * n}, {"_Ge", eGe, n, 3 * n}, {"_Oe", eOe, n, 6}};
    return std::ranges::all_of(sizes,
                               [&](const auto& b) { return check(b.name, GetBlock(b.which), b.rows, b.columns); }) &&
           std::ranges::all_of(nodes_, [&](const auto& node) {
               return check("psi", node->GetPsi(), 3, n) && check("phi", node->GetPhi(), 3, n);
           });
}

/// The derivatives' size is the one that hosts are told of, whichever part is wrong.
void VEQDynFlexibleDescriptor::ComplainAboutSize(const char* name, const VEQRealTaylorMatrix& matrix, int rows,
                                                 int columns) const {
    const auto write = [](int m, int n) { return std::to_string(m) + "x" + std::to_string(n); };
    const std::string found =
        matrix.m1 ? write(matrix.m1->GetMatrix().GetNbRows(), matrix.m1->GetMatrix().GetNbColumns()) : write(0, 0);
    Complain(
        *this, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE,
        std::string("Matrix ") + name + " have not the correct size " + write(rows, columns) + " vs " + found + " !!!");
}

bool VEQDynFlexibleDescriptor::CheckMatrices() {
    if (mass_ == 0.0) return false;
    modes_.clear();
    if (nodes_.empty() || !nodes_.front()->GetPsi().m0) return false;
    const int n = nodes_.front()->GetPsi().m0->GetMatrix().GetNbColumns();
    if (!CheckSizes(n, true)) return false;
    VEQDynPublicRef<VEQDynFlexibleNode> reference;
    for (const auto& node : nodes_) {
        if (node->GetRestPlacement().GetVector() == VEQTYV3Vector()) reference = node;
    }
    if (!reference) {
        reference = VEQDynPublicRef<VEQDynFlexibleNode>::Adopt(
            MakeObject<VEQDynFlexibleNode>(GetMemAllocator(), GetMemAllocator()));
        const auto still = VEQDynPublicRef<VEQDynRealMatrix>::Adopt(
            MakeObject<VEQDynRealMatrix>(GetMemAllocator(), GetMemAllocator(), 3, n));
        if (!reference || !still) return false;
        reference->SetUniqueStringId(GetUniqueStringId() + "RefNode");
        reference->SetPhi(still.Get(), nullptr);
        reference->SetPsi(still.Get(), nullptr);
    }
    if (carrier_) {
        carrier_->RemoveChild(referenceNode_.Get());
        carrier_->AddChild(reference.Get());
    }
    referenceNode_ = reference;
    modes_.resize(n);
    return true;
}

#include "Collision/VEQDynCDOpCompoundCompound.h"

#include "Collision/OperatorRecords.h"
#include "Shapes/VEQDynCompound.h"

namespace {

/// Calls `visit` for the parts of a compound that have a shape; false for other shapes.
template <class Visit>
bool VisitParts(const VEQDynCDLeafPair::Leaf& leaf, Visit visit) {
    if (leaf.shape->GetKind() != eCompound) return false;
    int index = 0;
    for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound*>(leaf.shape)->GetParts()) {
        if (part.shape) visit({part.shape.Get(), index, leaf.placement * part.placement});
        ++index;
    }
    return true;
}

void WriteLeaf(VEQDynOperatorRecordWriter& writer, const VEQDynCDLeafPair::Leaf& leaf) {
    writer.Write(leaf.shape);
    WriteRecord(writer, leaf.placement);
}

}  // namespace

VEQDynCDOpCompoundCompound::VEQDynCDOpCompoundCompound(VEQMemAllocator& allocator, const VEQDynCompound& a,
                                                       const VEQDynCompound& b)
    : VEQDynPolyMeshOp(allocator), a_{&a, 0, {}}, b_{&b, 0, {}}, narrowPhase_(allocator) {}

TYVDynHRESULT VEQDynCDOpCompoundCompound::Compute() {
    pairs_.clear();
    Collect(a_, b_);
    return TYVDynSuccess;
}

void VEQDynCDOpCompoundCompound::Collect(const Leaf& a, const Leaf& b) {
    if (!narrowPhase_.PassesBoundingShapes({a.shape, a.placement}, {b.shape, b.placement})) return;
    if (VisitParts(a, [&](const Leaf& part) { Collect(part, b); })) return;
    if (VisitParts(b, [&](const Leaf& part) { Collect(a, part); })) return;
    pairs_.push_back({a, b});
}

void VEQDynCDOpCompoundCompound::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    WriteLeaf(writer, a_);
    WriteLeaf(writer, b_);
}

void VEQDynCDOpCompoundCompound::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    for (const auto& [a, b] : pairs_) {
        WriteLeaf(writer, a);
        WriteLeaf(writer, b);
    }
    writer.Write(-1);
}

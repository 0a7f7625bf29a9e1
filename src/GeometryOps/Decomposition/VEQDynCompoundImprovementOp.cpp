/*
 * Walks a compound from the inside out and stores a bounding shape and its placement in the
 * metadata of the shapes it meets, the compound itself last. The first part that cannot be handled
 * ends the walk, and the run fails.
 */
#include "GeometryOps/Decomposition/VEQDynCompoundImprovementOp.h"

#include "GeometryOps/Bounds/VEQDynBoundingShapeOp.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/VEQDynCompound.h"

bool VEQDynCompoundImprovementOp::SetBoundingShape(VEQDynShape& shape) {
    VEQDynBoundingVolumeOp bounding(allocator_, shape);
    if (bounding.Run() != TYVDynSuccess) return false;
    shape.GetMetaData().SetBoundingShape(bounding.GetResultShape());
    shape.GetMetaData().SetBoundingShapePlacement(bounding.GetResultPlacement());
    return true;
}

bool VEQDynCompoundImprovementOp::ImproveParts(const VEQDynCompound& compound) {
    for (const VEQDynCompound::Part& part : compound.GetParts()) {
        if (!part.shape) continue;
        if (const VEQDynShape* bounding = part.shape->GetBoundingShape()) {
            // A part that has a bounding shape is left as it is. If it is a compound, the walk
            // does not go down into it either.
            if (bounding->GetKind() != eSphere && bounding->GetKind() != eBox) return false;
            continue;
        }
        if (part.shape->GetKind() == eCompound && !ImproveParts(static_cast<const VEQDynCompound&>(*part.shape)))
            return false;
        if (!SetBoundingShape(*part.shape)) return false;
    }
    return true;
}

TYVDynHRESULT VEQDynCompoundImprovementOp::Compute() {
    // The compound gets a new bounding shape even if it had one.
    return ImproveParts(compound_) && SetBoundingShape(compound_) ? TYVDynSuccess : TYVDynFailure;
}

void VEQDynCompoundImprovementOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(&compound_);
}

void VEQDynCompoundImprovementOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(&compound_);
}

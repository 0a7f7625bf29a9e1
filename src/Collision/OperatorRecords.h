#pragma once

#include <span>

#include "Collision/VEQDynCDContact.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Support/VEQTYVTransformation.h"

// What all collision operators tell the recorder of the debug plug-in, in the order that it knows.

inline void WriteRecord(VEQDynOperatorRecordWriter& writer, const VEQTYV3Vector& v) {
    const double components[] = {v.x, v.y, v.z};
    writer.Write(components);
}

/// The place, then the rows of the rotation.
inline void WriteRecord(VEQDynOperatorRecordWriter& writer, const VEQTYVTransformation& placement) {
    WriteRecord(writer, placement.GetVector());
    for (int i = 0; i < 3; ++i)
        WriteRecord(writer, placement.GetMatrix().GetRow(i));
}

inline void WriteRecord(VEQDynOperatorRecordWriter& writer, std::span<const VEQDynCDContact> contacts) {
    int index = 0;
    for (const VEQDynCDContact& contact : contacts) {
        writer.Write(index++);
        writer.Write(static_cast<int>(contact.elementA));
        writer.Write(static_cast<int>(contact.elementB));
        WriteRecord(writer, contact.point);
        WriteRecord(writer, contact.normal);
        writer.Write(contact.depth);
    }
    writer.Write(index);
}

/*
 * Sets or turns the rotation of a placement from quaternions of any usable length, and writes
 * placements as text.
 */
#include "Support/VEQTYVTransformation.h"

#include "Support/VEQTYVStream.h"

void VEQTYVTransformation::SetOrientation(double w, double x, double y, double z) {
    VEQTYVQuaternion orientation(w, x, y, z);
    if (orientation.Normalize()) orientation.ExportMatrix(rotation_);
}

void VEQTYVTransformation::Rotate(double w, double x, double y, double z) {
    VEQTYVQuaternion turn(w, x, y, z);
    if (turn.Normalize()) rotation_.MultFromLeftBy(turn.GetMatrix());
}

// Unlike the stream's own operator, this adds no outer brackets or comma.
void VEQTYVTransformation::Write(VEQTYVStream& stream) const {
    stream << rotation_ << translation_;
}

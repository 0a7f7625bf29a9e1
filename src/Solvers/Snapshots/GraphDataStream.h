#pragma once

#include <iosfwd>

struct SimulationSnapshot;

// Snapshots as files. Numbers stand one after the other as the machine has them (little-endian); a text or a list
// begins with its length, an int of four bytes. The function in the source file that visits all fields is the
// definition of the layout.

void WriteGraphDataModel(std::ostream& stream, const SimulationSnapshot& model);
/// False when the stream holds no sound snapshot; the model is then of no use. What another program has written ends
/// with the first mechanism: then there are no memories of bodies.
bool ReadGraphDataModel(std::istream& stream, SimulationSnapshot& model);

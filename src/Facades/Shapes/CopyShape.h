#pragma once

class TYVDynFactory;
class TYVDynMesh;
class TYVDynShape;
class VEQDynMesh;
class VEQDynShape;

/// Null without memory.
TYVDynMesh* CopyMesh(TYVDynFactory& factory, const VEQDynMesh& mesh);

/// New public shape like the result of an operator, which is a sphere set, a mesh or a compound of such, with its
/// bounding boxes and spheres. Null for other kinds, when the factory refuses a part, and without
/// memory.
TYVDynShape* CopyShape(TYVDynFactory& factory, const VEQDynShape& shape);

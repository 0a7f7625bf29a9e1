#include "Shapes/Meshes/VEQDynIPolyMesh.h"

#include <gmock/gmock.h>

#include "Frame/Memory/Shortage.h"
#include "Frame/VEQDynRef.h"
#include "Shapes/Queries/VEQDynAABB.h"
#include "tests/CountingAllocator.h"

using testing::ElementsAre;

namespace {

class PolyMesh : public testing::Test {
protected:
    std::vector<int> LiveTriangles() const {
        std::vector<int> live;
        for (VEQDynPolyMeshTriangleCursor t(*mesh_); !t.IsEnd(); t.Next())
            live.push_back(t.index);
        return live;
    }

    CountingAllocator allocator_;
    VEQIPolyMeshCreator creator_{allocator_.Get()};
    VEQDynRef<VEQDynIPolyMesh> mesh_ = VEQDynRef<VEQDynIPolyMesh>::Adopt(creator_.CreatePolyMesh(100, 0));
};

TEST_F(PolyMesh, KeepsTheIndicesOfTheOthersWhenATriangleGoes) {
    for (int i = 0; i < 3; ++i)
        mesh_->AddTriangle(i, i + 1, i + 2);
    EXPECT_EQ(mesh_->RemoveTriangle(1, 1), TYVDynFailure);
    EXPECT_EQ(mesh_->RemoveTriangle(1), TYVDynSuccess);
    EXPECT_EQ(mesh_->RemoveTriangle(1), TYVDynFailure);
    EXPECT_EQ(mesh_->GetNbTriangles(), 2);
    EXPECT_THAT(LiveTriangles(), ElementsAre(0, 2));

    int v[3] = {7, 7, 7};
    EXPECT_EQ(mesh_->GetTriangle(1, v), TYVDynFailure);
    EXPECT_THAT(v, ElementsAre(7, 7, 7));
    EXPECT_EQ(mesh_->GetTriangle(2, v), TYVDynSuccess);
    EXPECT_THAT(v, ElementsAre(2, 3, 4));
    for (const int t : {-1, 3, 1 << 30})
        EXPECT_EQ(mesh_->GetTriangle(t, v), TYVDynFailure);
}

TEST_F(PolyMesh, BoundsItsUsedVertices) {
    VEQDynAABB box{{5, 5, 5}, {6, 6, 6}};
    EXPECT_EQ(VEQDynComputePolyMeshBoundingBox(*mesh_, box), TYVDynFailure);
    EXPECT_EQ(box.min.x, 5);

    mesh_->AddVertex({100, 100, 100});
    mesh_->AddVertex({NAN, NAN, NAN});
    mesh_->AddVertex({1, 2, 3});
    mesh_->AddVertex({-1, 5, 0});
    EXPECT_EQ(mesh_->RemoveVertex(0), TYVDynSuccess);
    EXPECT_EQ(mesh_->RemoveVertex(0), TYVDynFailure);
    EXPECT_EQ(VEQDynComputePolyMeshBoundingBox(*mesh_, box), TYVDynSuccess);
    EXPECT_EQ(box.min, VEQTYV3Vector(-1, 2, 0));
    EXPECT_EQ(box.max, VEQTYV3Vector(1, 5, 3));
}

TEST_F(PolyMesh, OutlivesItsCreatorWhileALayerReadsIt) {
    const int v = mesh_->AddVertex({1, 2, 3});
    VEQDynIPolySurfaceVertexPositionLayer* positions = nullptr;
    VEQDynIPolySurfaceVertexNormalLayer* normals = nullptr;
    ASSERT_EQ(mesh_->GetVertexPositionLayer(positions), TYVDynSuccess);
    ASSERT_EQ(mesh_->GetVertexNormalLayer(normals), TYVDynSuccess);
    mesh_.Reset();

    double x, y, z;
    positions->GetPosition(v, x, y, z);
    EXPECT_EQ(VEQTYV3Vector(x, y, z), VEQTYV3Vector(1, 2, 3));
    VEQTYV3Vector n;
    EXPECT_EQ(normals->GetNormal(v, n), TYVDynFailure);
    EXPECT_EQ(normals->SetNormal(v, {0, 0, 1}), TYVDynSuccess);
    EXPECT_EQ(normals->GetNormal(v, n), TYVDynSuccess);
    EXPECT_EQ(n, VEQTYV3Vector(0, 0, 1));
    positions->Release();
    normals->Release();
}

TEST_F(PolyMesh, ReportsMissingMemory) {
    const ShortageGuard guard;
    allocator_.FailAfter(0);
    VEQDynIPolyMeshTriangleIterator* iterator;
    EXPECT_EQ(mesh_->CreateTriangleIterator(iterator), TYVDynFailure);
    EXPECT_EQ(iterator, nullptr);
    EXPECT_EQ(creator_.CreatePolyMesh(0, 0), nullptr);
    allocator_.FailAfter(-1);
}

}  // namespace

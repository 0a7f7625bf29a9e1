// Weighs a part and takes it apart into convex ones, ready for a simulation.
//
//     ConvexParts Bracket.obj parts.obj
//
// The files hold lines "v x y z", a vertex, and "f a b c", a triangle of vertices that count from 1.

#include <TYVDynamics/TYVDynamics.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace {

// Collects all vertices and triangles and builds the mesh in one call. A file that cannot be
// opened simply yields no lines, so CreateMesh then gets zero counts. The result is passed on as
// it is: the caller has to test it for null and release it.
TYVDynMesh* ReadMesh(TYVDynFactory& factory, const char* path) {
    std::ifstream file(path);
    std::vector<double> vertices;
    std::vector<int> triangles;
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string kind;
        words >> kind;
        // The whole first word is compared, so lines such as "vn" or "vt", comments and empty
        // lines are skipped.
        if (kind == "v") {
            double x = 0, y = 0, z = 0;
            words >> x >> y >> z;
            vertices.insert(vertices.end(), {x, y, z});
        } else if (kind == "f") {
            int a = 0, b = 0, c = 0;
            words >> a >> b >> c;
            // Shifts the indices to count from 0: "f 1 2 3" is stored as 0, 1, 2. Only the first
            // three indices of a line are read.
            triangles.insert(triangles.end(), {a - 1, b - 1, c - 1});
        }
    }
    return factory.CreateMesh(static_cast<int>(vertices.size() / 3), static_cast<int>(triangles.size() / 3),
                              vertices.data(), triangles.data());
}

void PrintMassProperties(VEQMemAllocator& allocator, TYVDynMesh& mesh) {
    const double density = 7850;  // steel, kg/m³
    // Mass follows from volume and density, so the mesh has to be in metres: a litre, 0.001 m³,
    // weighs 7.85 kg. If Run fails, nothing is printed, but the computer is removed all the same.
    TYVDynInertiaComputer* computer = TYVDynCreateInertiaComputer(allocator, nullptr, &mesh, density);
    if (computer->Run()) {
        double centre[3], moments[3], axes[4];
        computer->GetCoG(centre);
        computer->GetPrincipalInertia(moments, axes);
        std::printf("volume             %g m³\n", computer->GetVolume());
        std::printf("mass               %g kg\n", computer->GetMass());
        std::printf("centre of gravity  %g %g %g m\n", centre[0], centre[1], centre[2]);
        std::printf("principal moments  %g %g %g kg m²\n", moments[0], moments[1], moments[2]);
    }
    TYVDynRemoveToolOp(computer);
}

// Appends one mesh to a file that may already hold others. Indices count through the whole file,
// so `firstVertex` is the number of this mesh's first vertex and is moved on at the end. If the
// first part has 8 vertices, it goes from 1 to 9, and vertex 0 of the next part is written as 9.
void WriteMesh(std::ostream& file, const TYVDynMesh& mesh, int& firstVertex) {
    for (int i = 0; i < mesh.GetNbVertices(); ++i) {
        double p[3];
        mesh.GetVertex(i, p);
        file << "v " << p[0] << ' ' << p[1] << ' ' << p[2] << '\n';
    }
    for (int i = 0; i < mesh.GetNbTriangles(); ++i) {
        int v[3];
        mesh.GetTriangle(i, v);
        file << "f " << firstVertex + v[0] << ' ' << firstVertex + v[1] << ' ' << firstVertex + v[2] << '\n';
    }
    firstVertex += mesh.GetNbVertices();
}

// Returns the state of the output stream, so a path that cannot be opened gives false. The number
// of parts has no influence on the result.
bool WriteConvexParts(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh, const char* path) {
    TYVDynApproxConvexDecompOp* decomposition = TYVDynCreateApproxConvexDecompOp(allocator, factory, mesh);
    decomposition->Run();
    std::printf("convex parts       %d\n", decomposition->GetNbParts());
    std::ofstream file(path);
    int firstVertex = 1;
    for (int i = 0; i < decomposition->GetNbParts(); ++i) {
        TYVDynMesh* part = decomposition->GetPart(i);
        file << "o part" << i + 1 << '\n';
        WriteMesh(file, *part, firstVertex);
        // The part is the caller's to give back, and is no longer needed once its text is written.
        factory.Release(part);
    }
    TYVDynRemoveToolOp(decomposition);
    return file.good();
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::printf("usage: ConvexParts <mesh> <file for the parts>\n");
        return 1;
    }
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error = 0;
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
    if (!factory) return 1;

    bool isDone = false;
    // Without a mesh both steps are skipped and `isDone` stays false, so the one message below
    // covers failed reading and failed writing alike.
    if (TYVDynMesh* mesh = ReadMesh(*factory, argv[1])) {
        PrintMassProperties(*allocator, *mesh);
        isDone = WriteConvexParts(*allocator, *factory, *mesh, argv[2]);
        factory->Release(mesh);
    }
    if (!isDone) std::printf("could not read %s or write %s\n", argv[1], argv[2]);

    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return isDone ? 0 : 1;
}

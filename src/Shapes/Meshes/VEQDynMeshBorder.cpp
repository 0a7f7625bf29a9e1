/*
 * Measures the open border of the mesh, made of the edges without a second triangle (t2 < 0), and
 * numbers its loops. ComputeBorderLoops walks from border vertex to border vertex and keeps one
 * label per vertex slot, with 1 for the longest loop. GetBorderLoopOfVertex reads these labels, so
 * it answers -1 until they are computed.
 */
#include "Shapes/Meshes/VEQDynMesh.h"

double VEQDynMesh::ComputeBorderLength() const {
    double length = 0.0;
    for (const VEQDynMeshTopology::Edge& edge : GetTopology().GetEdges()) {
        if (edge.t2 < 0) length += (polyMesh_->GetPosition(edge.a) - polyMesh_->GetPosition(edge.b)).Norm();
    }
    return length;
}

void VEQDynMesh::ComputeBorderLoops() {
    if (!borderLabels_.empty()) return;
    enum : int { Inside = 0, Waiting = -1 };
    ModelArray<int> labels(polyMesh_->GetNbVertexSlots(), Inside, GetMemAllocator());
    std::vector<int> border;  // in the order in which the edges name the vertices
    for (const VEQDynMeshTopology::Edge& edge : GetTopology().GetEdges()) {
        for (const int i : {edge.a, edge.b}) {
            if (edge.t2 >= 0 || labels[i] == Waiting) continue;
            labels[i] = Waiting;
            border.push_back(i);
        }
    }

    // Two border vertices can also be joined by an inner edge, which the walk must not follow.
    const auto isBorderEdge = [&](int a, int b) {
        return GetTopology().GetEdges()[GetTopology().FindEdge(a, b)].t2 < 0;
    };
    int longest = 0;
    double greatestLength = -1.0;
    nbBorderLoops_ = 0;
    for (const int start : border) {
        if (labels[start] != Waiting) continue;
        const int loop = ++nbBorderLoops_;
        labels[start] = loop;
        double length = 0.0;
        int nbSteps = 1;
        for (int current = start, next = -1; next != start; current = next) {
            next = start;  // where the loop is closed, or left open when no vertex follows
            for (const int i : GetVertexNeighborsOfVertex(current)) {
                // At the second vertex nbSteps is 2 and the start is a neighbor over the edge just
                // walked; from the third vertex on, the loop may close.
                const bool closes = i == start && nbSteps > 2;
                if ((closes || labels[i] == Waiting) && isBorderEdge(current, i)) {
                    next = i;
                    length += (polyMesh_->GetPosition(current) - polyMesh_->GetPosition(i)).Norm();
                    break;
                }
            }
            labels[next] = loop;
            ++nbSteps;
        }
        if (length > greatestLength) {
            greatestLength = length;
            longest = loop;
        }
    }

    for (int& label : labels) {
        // Moves the longest loop to the front and keeps the order of the others: if loop 3 is
        // longest, 3 becomes 1, 1 becomes 2, 2 becomes 3, and 4 stays.
        if (label > 0 && label <= longest) label = label == longest ? 1 : label + 1;
    }
    borderLabels_ = std::move(labels);
}

int VEQDynMesh::GetBorderLoopOfVertex(int i) const {
    return i >= 0 && i < std::ssize(borderLabels_) ? borderLabels_[i] : -1;
}

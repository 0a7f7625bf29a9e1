/*
 * Decomposes a mesh by growing a tree of pieces whose leaves are the parts. `Compute` lets
 * `Decompose` fill `tree_` with solids, symmetric halves and further cuts, then `BuildResult`
 * turns the hulls into meshes and compounds. The steps depend on their order: cutting needs the
 * surfaces of the leaves, while the images made by `RestoreSymmetries` have hulls only, so they
 * come last. `tree_.concavity` changes on the way, and further cuts need a core operator made
 * after the change. The nodes outlive the run without their pieces, because `GetId` reads the
 * tree.
 */
#include "GeometryOps/Decomposition/VEQDynConvexDecompositionOp.h"

#include <algorithm>
#include <exception>
#include <map>
#include <set>

#include "Frame/VEQDynDebugGlobals.h"
#include "Frame/VEQDynWorkerThreadSet.h"
#include "GeometryOps/Bounds/VEQDynBoundingShapeOp.h"
#include "GeometryOps/Decomposition/VEQDynSymmetryDetectionOp.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Support/PrintOut.h"

/// Piece of the mesh, and the pieces into which it was cut.
struct VEQDynConvexDecompositionOp::Node {
    // −1 for the root, which is where `GetId` stops climbing.
    int parent;
    VEQDynACDPiece piece;  // only the hull remains once it is cut
    std::vector<int> children{};
    std::optional<CuttingPlane> mirror{};  // its children are what lies behind, and once restored, their images too
};

namespace {

// Has to match the initial value of `threshold_`, or `RefineParts` may skip runs that keep the
// default.
constexpr double defaultThreshold = 0.9;

/// Cuts pieces on other threads before their turn comes. A cut gives the same whenever it is made, so the parts are the
/// same as without threads.
class CutAhead {
public:
    /// The calling thread counts as one.
    CutAhead(const VEQDynACDCoreOperator& core, int nbThreads)
        : core_(core), nbOthers_(std::clamp(nbThreads, 1, 32) - 1), threads_(Run, nbOthers_) {}

    /// How many pieces there is any use in starting.
    int GetReach() const { return 2 * nbOthers_; }

    /// Begins when a thread is free and the piece is worth it. The piece must stay where it is until it is taken.
    void Start(int node, const VEQDynACDPiece& piece) {
        constexpr std::size_t worthAThread = 200;  // triangles
        // A piece that waits for several turns is offered again on each of them, hence the look
        // into `tasks_`.
        if (piece.surface.GetTriangles().size() < worthAThread || tasks_.count(node) > 0) return;
        for (int slot = -1; threads_.FindFinishedThread(slot);)
            threads_.CloseThread(slot);
        int slot = -1;
        if (!threads_.FindFreeSlot(slot)) return;
        // The slot may have belonged to a task that is finished but whose pieces nobody has taken
        // yet. That task has to forget the slot, or `Take` would close the thread of the new task
        // instead.
        for (auto& [other, task] : tasks_) {
            if (task.slot == slot) task.slot = -1;
        }
        Task& task = tasks_[node];
        task = {&core_, &piece, slot, {}, {}};
        // Without a thread there must be no task either: `Take` then finds none and makes the cut
        // itself.
        if (!threads_.StartThread(slot, &task)) tasks_.erase(node);
    }

    /// What the piece falls into.
    std::vector<VEQDynACDPiece> Take(int node, const VEQDynACDPiece& piece) {
        const auto task = tasks_.find(node);
        if (task == tasks_.end()) return core_.Split(piece);
        threads_.CloseThread(task->second.slot);
        // An exception from the other thread comes up here, when the turn of the piece has come,
        // just as if the cut had been made by the caller.
        if (task->second.exception) std::rethrow_exception(task->second.exception);
        std::vector<VEQDynACDPiece> pieces = std::move(task->second.pieces);
        tasks_.erase(task);
        return pieces;
    }

private:
    struct Task {
        const VEQDynACDCoreOperator* core;
        const VEQDynACDPiece* piece;
        int slot;  // −1 once another task has it
        std::vector<VEQDynACDPiece> pieces;
        std::exception_ptr exception;
    };
    static unsigned Run(void* argument) {
        Task& task = *static_cast<Task*>(argument);
        // An exception must not leave the function of a thread, so it is kept for `Take`.
        try {
            task.pieces = task.core->Split(*task.piece);
        } catch (...) {
            task.exception = std::current_exception();
        }
        return 0;
    }

    const VEQDynACDCoreOperator& core_;
    int nbOthers_;
    // Threads hold pointers to their tasks, which a map leaves in place while others are added and
    // erased.
    std::map<int, Task> tasks_;  // by node
    // Declared last so that it is destroyed first, while the tasks still exist.
    VEQDynWorkerThreadSet threads_;
};

// The hull needs at least one vertex, as the first one serves as the reference point.
double GetVolume(const SolidHull& hull) {
    return GetEnclosedVolume(hull.vertices, hull.triangles, hull.vertices[0]);
}

}  // namespace

VEQDynConvexDecompositionOp::VEQDynConvexDecompositionOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator,
                                                         VEQDynMesh& mesh)
    : VEQDynPolyMeshOp(allocator), creator_(creator), mesh_(&mesh) {
    // Replaces the initial single thread; a later `SetNbThreads` still prevails.
    if (gpDebugGlobals) nbThreads_ = gpDebugGlobals->GetNbThreadsForACD();
}

// Defined here because `tree_` owns nodes by `unique_ptr`, and `Node` is complete only in this
// file.
VEQDynConvexDecompositionOp::~VEQDynConvexDecompositionOp() = default;

TYVDynHRESULT VEQDynConvexDecompositionOp::Compute() {
    tree_ = {};
    result_ = {};
    // Files often hold coordinates of six digits. Where that leaves hollows filled, the mesh may be rougher.
    Decompose(1e-5);
    if (tree_.nodes.empty()) return TYVDynFailure;
    // With solids of volume 100, parts of 135 in all are above the factor of 1.3 and lead to a
    // second try. If that fails the test too, the first tree, made with the finer roughness, is
    // put back. An open mesh has a solid volume of 0 and passes.
    if (!tree_.KeepsVolume()) {
        Tree first = std::exchange(tree_, {});
        Decompose(1e-4);
        if (!tree_.KeepsVolume()) std::swap(tree_, first);
    }
    const TYVDynHRESULT status = BuildResult();
    // Surfaces and hulls are no longer needed, but parents and children are, for `GetId`.
    for (const auto& node : tree_.nodes)
        node->piece = {};
    return status == TYVDynSuccess && !tree_.KeepsVolume() ? VolumeNotKept : status;
}

/// The roughness is a fraction of the size of the mesh, within which places are the same.
void VEQDynConvexDecompositionOp::Decompose(double roughness) {
    SurfacePiece surface(*mesh_, roughness);
    if (surface.IsEmpty()) return;
    surface.CloseHoles();
    const VEQDynAABB box = surface.GetBox();
    // A box with a diagonal of 2000 and a roughness of 1e-5 give at least 0.02. The concavity may
    // not be finer than this, whatever the caller asked for.
    tree_.distanceTolerance = std::max(surface.GetRoundingTolerance(), roughness * (box.max - box.min).Norm());
    tree_.concavity = std::max(concavityTolerance_, tree_.distanceTolerance);

    // Made before the threshold raises the concavity, so that solids are measured and halved with
    // the finest tolerance of this run.
    const VEQDynACDCoreOperator anyConcavity = MakeCore();
    AddSolids(anyConcavity, surface);
    // Taken before the symmetric cuts, since these may remove the deepest folds and the threshold
    // refers to the whole solids.
    double largest = 0.0;
    for (const auto& node : tree_.nodes)
        largest = std::max(largest, node->piece.GetConcavity());
    SplitBySymmetries(anyConcavity);
    // With a threshold of 0.9 and a deepest fold of 50, edges may be concave by 5, unless one of
    // the other bounds is larger.
    tree_.concavity = std::max({tree_.concavity, (1.0 - threshold_) * largest, tree_.nodes[0]->piece.hull.accuracy});

    RunSplits(MakeCore());
    RefineParts();
    RestoreSymmetries();
    // Has to wait for the images, because `solidVolume` counts both sides of a symmetric solid.
    tree_.partsVolume = GetPartsVolume();
}

/// With the default threshold or a finer one, goes on where folds that are shallow, compared with the deepest one,
/// still hold much room.
void VEQDynConvexDecompositionOp::RefineParts() {
    constexpr int mostRounds = 5;
    // `RunSplits` counts its cuts from zero at each call, so with a limit on them further rounds
    // would exceed it.
    if (threshold_ < defaultThreshold || maxSplits_ > 0) return;
    for (int round = 0; round < mostRounds; ++round) {
        double solidVolume = 0.0;
        for (const auto& node : tree_.nodes) {
            // Only leaves count, and their surfaces are compared with their own hulls. Halves
            // whose images do not exist yet are therefore judged correctly, which
            // `tree_.solidVolume` would not allow.
            if (!node->children.empty()) continue;
            if (!node->piece.surface.IsClosed()) return;
            solidVolume += node->piece.surface.GetVolume();
        }
        // Five rounds can take a concavity of 5 down to 5 / 32, about 0.16, if no tolerance stops
        // them before.
        const double finer = 0.5 * tree_.concavity;
        if (GetPartsVolume() <= mostVolume * solidVolume ||
            finer < std::max(concavityTolerance_, tree_.distanceTolerance))
            return;
        tree_.concavity = finer;
        const VEQDynACDCoreOperator core = MakeCore();
        for (const auto& node : tree_.nodes) {
            // `RunSplits` has pruned the candidates by the coarser concavity, so the leaves are
            // measured anew to find the shallower folds.
            if (node->children.empty()) node->piece = core.Measure(std::move(node->piece.surface));
        }
        RunSplits(core);
    }
}

double VEQDynConvexDecompositionOp::GetPartsVolume() const {
    double volume = 0.0;
    for (const auto& node : tree_.nodes) {
        if (node->children.empty()) volume += GetVolume(node->piece.hull);
    }
    return volume;
}

int VEQDynConvexDecompositionOp::AddNode(int parent, VEQDynACDPiece piece) {
    const int node = tree_.nodes.size();
    // Each node has its own allocation, so references to pieces, also those held by other threads,
    // survive the growth of the vector.
    tree_.nodes.push_back(std::make_unique<Node>(Node{parent, std::move(piece)}));
    if (parent >= 0) tree_.nodes[parent]->children.push_back(node);
    return node;
}

/// Of a piece that falls apart only the hull is kept.
void VEQDynConvexDecompositionOp::AddChildren(int node, std::vector<VEQDynACDPiece> pieces) {
    for (VEQDynACDPiece& piece : pieces)
        AddNode(node, std::move(piece));
    // Without candidates the node is passed over when `RunSplits` later goes through the whole
    // tree.
    tree_.nodes[node]->piece = {{}, std::move(tree_.nodes[node]->piece.hull), {}, {}};
}

void VEQDynConvexDecompositionOp::AddSolids(const VEQDynACDCoreOperator& core, const SurfacePiece& surface) {
    std::vector<SurfacePiece> solids = surface.SeparateComponents();
    // One open solid is enough to leave the volume at 0, which turns the volume test off for the
    // whole mesh.
    const bool areClosed =
        std::all_of(solids.begin(), solids.end(), [](const SurfacePiece& solid) { return solid.IsClosed(); });
    for (const SurfacePiece& solid : solids)
        tree_.solidVolume += areClosed ? solid.GetVolume() : 0.0;
    if (solids.size() == 1) {
        AddNode(-1, core.Measure(std::move(solids[0])));
        return;
    }
    // Three solids become nodes 1 to 3 below a root that has a hull but nothing to cut. A single
    // solid is the root itself, which saves a level in the tree result.
    AddNode(-1, {{}, SolidHull::Around(surface.GetVertices()), {}, {}});
    for (SurfacePiece& solid : solids)
        AddNode(0, core.Measure(std::move(solid)));
}

void VEQDynConvexDecompositionOp::SplitBySymmetries(const VEQDynACDCoreOperator& core) {
    constexpr std::size_t fewestVertices = 11;  // simpler solids are not worth it
    if (!(symmetryTolerance_ > 0.0) || (gpDebugGlobals && !gpDebugGlobals->UseSymmetryForACD())) return;
    // Fixed beforehand, as the loop adds halves to the same vector and these are not to be tested
    // again.
    const int nbSolids = tree_.nodes.size();
    for (int solid = 0; solid < nbSolids; ++solid) {
        const VEQDynACDPiece& piece = tree_.nodes[solid]->piece;
        if (piece.candidates.empty() || piece.surface.GetVertices().size() < fewestVertices) continue;
        const auto mesh = piece.surface.MakeMesh(allocator_, creator_);
        if (!mesh) continue;
        VEQDynSymmetryDetectionOp detection(allocator_, *mesh);
        detection.SetTests(VEQDynSymmetryDetectionOp::Mirrors);
        detection.SetTolerance(symmetryTolerance_);
        if (detection.Run() != TYVDynSuccess) continue;
        // Each mirror cuts all that the former ones have left: two of them take a solid to a half
        // and then to a quarter. A piece that a mirror does not cut stays in the list as it is.
        std::vector<int> halves{solid};
        for (const VEQDynSymmetry& symmetry : detection.GetSymmetries()) {
            tree_.symmetryError = std::max(tree_.symmetryError, detection.GetEffectiveTolerance());
            const CuttingPlane mirror = CuttingPlane::Through(symmetry.point, symmetry.direction);
            std::vector<int> smaller;
            for (const int half : halves) {
                std::vector<VEQDynACDPiece> behind = core.Cut(tree_.nodes[half]->piece.surface, mirror, false);
                if (behind.empty()) {
                    smaller.push_back(half);
                    continue;
                }
                AddChildren(half, std::move(behind));
                // Marks the node for `RestoreSymmetries`, which adds the other side.
                tree_.nodes[half]->mirror = mirror;
                smaller.insert(smaller.end(), tree_.nodes[half]->children.begin(), tree_.nodes[half]->children.end());
            }
            halves = std::move(smaller);
        }
    }
}

void VEQDynConvexDecompositionOp::RunSplits(const VEQDynACDCoreOperator& core) {
    // Equal concavities are ordered by node, so the sequence of cuts, and with it the numbering of
    // nodes, is fixed. Node 1 with 5 comes before nodes 2 and 4 with 3 each.
    std::set<std::pair<double, int>> waiting;  // by concavity, negative so that the most concave comes first
    const auto enter = [&](int node) {
        VEQDynACDPiece& piece = tree_.nodes[node]->piece;
        piece.PruneCandidates(tree_.concavity);
        if (!piece.candidates.empty()) waiting.insert({-piece.GetConcavity(), node});
    };
    for (int node = 0; node < std::ssize(tree_.nodes); ++node)
        enter(node);

    // Created after the pieces above are pruned, since threads read them from then on. Later calls
    // of `enter` change only new children, which no thread has yet.
    CutAhead cuts(core, nbThreads_);
    for (int nbSplits = 0; !waiting.empty() && (maxSplits_ <= 0 || nbSplits < maxSplits_); ++nbSplits) {
        auto next = waiting.begin();
        const int node = next->second;
        // Looks at the pieces next in line, up to 6 with four threads. With one thread the reach
        // is 0 and `Take` makes each cut.
        for (int i = 0; i < cuts.GetReach() && ++next != waiting.end(); ++i)
            cuts.Start(next->second, tree_.nodes[next->second]->piece);
        waiting.erase(waiting.begin());
        std::vector<VEQDynACDPiece> pieces = cuts.Take(node, tree_.nodes[node]->piece);
        // The piece remains a part. It has left the queue, but the attempt counts towards
        // `maxSplits_`.
        if (pieces.empty()) continue;
        AddChildren(node, std::move(pieces));
        for (const int child : tree_.nodes[node]->children)
            enter(child);
    }
}

void VEQDynConvexDecompositionOp::RestoreSymmetries() {
    bool isRestored = false;
    // Nested cuts have higher numbers, so a half is complete before it is mirrored as a whole. The
    // images added meanwhile carry no mirror and need no visit.
    for (int node = static_cast<int>(tree_.nodes.size()) - 1; node >= 0; --node) {  // the last cut is restored first
        if (!tree_.nodes[node]->mirror) continue;
        isRestored = true;
        // A copy, because `MirrorSubtree` adds the images to the children of this very node.
        const std::vector<int> halves = tree_.nodes[node]->children;
        for (const int half : halves)
            MirrorSubtree(half, node, *tree_.nodes[node]->mirror);
    }
    // Images and grown parts reach beyond the old hulls of the nodes above them. Children have
    // higher numbers than their parents, so going backwards finds their hulls already renewed.
    for (int node = static_cast<int>(tree_.nodes.size()) - 1; isRestored && node >= 0; --node) {
        if (tree_.nodes[node]->children.empty()) continue;
        std::vector<VEQTYV3Vector> vertices;
        for (const int child : tree_.nodes[node]->children) {
            const std::vector<VEQTYV3Vector>& added = tree_.nodes[child]->piece.hull.vertices;
            vertices.insert(vertices.end(), added.begin(), added.end());
        }
        tree_.nodes[node]->piece.hull = SolidHull::Around(std::move(vertices));
    }
    // Images may be off by this much, so no finer concavity can be reported.
    tree_.concavity = std::max(tree_.concavity, tree_.symmetryError);
}

/// Mirrors a subtree. A part that makes one convex solid with its image grows over the plane instead.
void VEQDynConvexDecompositionOp::MirrorSubtree(int node, int parent, const CuttingPlane& mirror) {
    constexpr double gap = 1e-3;  // part of the volume that a joint hull may add
    const SolidHull& hull = tree_.nodes[node]->piece.hull;
    std::vector<VEQTYV3Vector> image;
    for (const VEQTYV3Vector& vertex : hull.vertices)
        image.push_back(mirror.Mirror(vertex));
    if (tree_.nodes[node]->children.empty()) {
        std::vector<VEQTYV3Vector> both = image;
        both.insert(both.end(), hull.vertices.begin(), hull.vertices.end());
        SolidHull joint = SolidHull::Around(std::move(both));
        // A part of volume 10 grows if the joint hull has at most 20.02. If it stands clear of the
        // plane and the joint hull has 25, it gets a separate image.
        if (GetVolume(joint) <= (1.0 + gap) * 2.0 * GetVolume(hull)) {
            tree_.nodes[node]->piece.hull = std::move(joint);
            return;
        }
    }
    const int imageNode = AddNode(parent, {{}, SolidHull::Around(std::move(image)), {}, {}});
    const std::vector<int> children = tree_.nodes[node]->children;
    for (const int child : children)
        MirrorSubtree(child, imageNode, mirror);
    // An image without children would count as a part of its own and cover the grown ones again.
    // Since none of its children remain, it is the last node and the last child of its parent, so
    // popping both removes it.
    if (!children.empty() && tree_.nodes[imageNode]->children.empty()) {  // all have grown: nothing stands there
        tree_.nodes.pop_back();
        tree_.nodes[parent]->children.pop_back();
    }
}

/// It is there when it is complete.
TYVDynHRESULT VEQDynConvexDecompositionOp::BuildResult() {
    Result result;
    std::vector<VEQDynPublicRef<VEQDynShape>> shapes(tree_.nodes.size());
    VEQDynPublicRef<VEQDynMesh> whole;
    for (int i = static_cast<int>(tree_.nodes.size()) - 1; i >= 0; --i) {  // children before parents
        const Node& node = *tree_.nodes[i];
        whole = MakeHull(node.piece.hull);
        if (!whole) return TYVDynFailure;
        if (node.children.empty()) {
            shapes[i] = VEQDynPublicRef<VEQDynShape>(whole.Get());
            result.parts.push_back(whole);
            result.partNodes.push_back(i);
            continue;
        }
        const auto compound = MakeCompound(node.children.size(), *whole);
        if (!compound) return TYVDynFailure;
        // The compound takes its parts in the order of `children`, on which the indices from
        // `GetId` rely.
        for (const int child : node.children)
            compound->AddPart(std::exchange(shapes[child], {}).Get(), {}, nullptr);
        shapes[i] = VEQDynPublicRef<VEQDynShape>(compound.Get());
    }
    // They were gathered from the last node to the first; both lists are turned so that they keep
    // matching.
    std::reverse(result.parts.begin(), result.parts.end());
    std::reverse(result.partNodes.begin(), result.partNodes.end());
    result.tree = shapes[0];

    // The loop ended with node 0, so `whole` is now the hull of the entire mesh and bounds the
    // flat compound too.
    result.flat = VEQDynPublicRef<VEQDynCompound>(MakeCompound(result.parts.size(), *whole).Get());
    if (!result.flat) return TYVDynFailure;
    for (const VEQDynPublicRef<VEQDynMesh>& part : result.parts)
        result.flat->AddPart(part.Get(), {}, nullptr);
    result_ = std::move(result);
    return TYVDynSuccess;
}

/// With its bounding shape, unless there is none.
VEQDynPublicRef<VEQDynMesh> VEQDynConvexDecompositionOp::MakeHull(const SolidHull& hull) const {
    const auto mesh = hull.Simplify(tree_.distanceTolerance).MakeMesh(allocator_, creator_);
    if (!mesh) return {};
    const auto bound = [&](VEQDynBoundingShapeOp&& operation) {
        // A failure here is not one of the run: the hull stays without a bounding shape, and so
        // does a compound made from it.
        if (operation.Run() != TYVDynSuccess) return;
        mesh->GetMetaData().SetBoundingShape(operation.GetResultShape());
        mesh->GetMetaData().SetBoundingShapePlacement(operation.GetResultPlacement());
    };
    if (boundingShapeKind_ == OrientedBox) {
        bound(VEQDynBoundingBoxOp(allocator_, *mesh));
    } else {
        bound(VEQDynBoundingSphereOp(allocator_, *mesh));
    }
    return VEQDynPublicRef<VEQDynMesh>(mesh.Get());
}

/// Empty compound with the bounding shape of the hull around it.
VEQDynRef<VEQDynCompound> VEQDynConvexDecompositionOp::MakeCompound(int nbParts, const VEQDynMesh& hull) const {
    auto compound = VEQDynRef<VEQDynCompound>::Adopt(new (allocator_) VEQDynCompound(allocator_, nbParts));
    if (compound && hull.GetBoundingShape()) {
        compound->GetMetaData().SetBoundingShape(hull.GetBoundingShape());
        compound->GetMetaData().SetBoundingShapePlacement(*hull.GetBoundingShapePlacement());
    }
    return compound;
}

void VEQDynConvexDecompositionOp::GetId(int part, VEQTYVArray<int>& indices) const {
    indices.RemoveAll();
    if (part < 0 || part >= GetNbParts()) return;
    std::vector<int> path;
    // If the root has children 1 and 2, and node 2 has 3 and 4, the part at node 4 gets 1, 1 and
    // the part at node 1 gets 0. A part that is the root gets an empty list.
    for (int node = result_.partNodes[part]; tree_.nodes[node]->parent >= 0; node = tree_.nodes[node]->parent) {
        const std::vector<int>& siblings = tree_.nodes[tree_.nodes[node]->parent]->children;
        path.push_back(std::find(siblings.begin(), siblings.end(), node) - siblings.begin());
    }
    for (auto index = path.rbegin(); index != path.rend(); ++index)
        indices.Append(*index);
}

void VEQDynConvexDecompositionOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(concavityTolerance_);
    writer.Write(maxSplits_);
    writer.Write(threshold_);
    writer.Write(mode_);
    writer.Write(symmetryTolerance_);
    writer.Write(nbThreads_);
    writer.Write(static_cast<int>(boundingShapeKind_));
    writer.Write(mesh_.Get());
}

void VEQDynConvexDecompositionOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    if (result_.tree) writer.Write(result_.tree.Get());
}

void VEQDynConvexDecompositionOp::PrintInfo() const {
    int nbVertices = 0;
    // Corners that several parts share are counted once for each of them.
    for (const VEQDynPublicRef<VEQDynMesh>& part : result_.parts)
        nbVertices += part->GetNbVertices();
    PrintOut("Info:\tNbMeshes\t%d\tNbVertices\t%d\n", GetNbParts(), nbVertices);
}

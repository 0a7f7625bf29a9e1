#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "Frame/VEQDynAddRefClass.h"
#include "Frame/VEQDynPublicRef.h"
#include "Shapes/VEQDynShape.h"

class VEQDynOperatorRecordWriter;

/// Simple shape in its place around what a node bounds.
class VEQDynBVShape {
public:
    VEQDynBVShape(VEQDynShape& shape, const VEQTYVTransformation& placement) : shape_(&shape), placement_(placement) {}

    const VEQDynShape& GetShape() const { return *shape_; }
    /// In the frame of the tree.
    const VEQTYVTransformation& GetPlacement() const { return placement_; }

private:
    VEQDynPublicRef<VEQDynShape> shape_;
    VEQTYVTransformation placement_;
};

/// Node of a bounding tree: what it bounds, the volume around that, and the nodes that share it out among them.
class VEQDynBoundingTreeElement {
public:
    using Ptr = std::unique_ptr<VEQDynBoundingTreeElement>;

    VEQDynBoundingTreeElement() = default;
    /// Trees may be deep: the nodes below go one after another, not one inside the other.
    ~VEQDynBoundingTreeElement();
    VEQDynBoundingTreeElement(const VEQDynBoundingTreeElement&) = delete;
    VEQDynBoundingTreeElement& operator=(const VEQDynBoundingTreeElement&) = delete;

    const std::vector<Ptr>& GetElements() const { return elements_; }
    int GetNbElements() const { return elements_.size(); }
    bool IsLeaf() const { return elements_.empty(); }
    /// Null for an element that does not exist.
    VEQDynBoundingTreeElement* GetElement(int i) const;
    void AddElement(Ptr element) { elements_.push_back(std::move(element)); }

    /// Null where nothing is bounded directly, as in the inner nodes of a mesh's tree.
    VEQDynShape* GetBoundedShape() const { return boundedShape_.Get(); }
    void SetBoundedShape(VEQDynShape* shape) { boundedShape_ = VEQDynPublicRef<VEQDynShape>(shape); }

    /// Null where there is none.
    const VEQDynBVShape* GetBoundingVolume() const { return boundingVolume_ ? &*boundingVolume_ : nullptr; }
    void SetBoundingVolume(const VEQDynBVShape& volume) { boundingVolume_ = volume; }

private:
    std::vector<Ptr> elements_;
    VEQDynPublicRef<VEQDynShape> boundedShape_;
    std::optional<VEQDynBVShape> boundingVolume_;
};

/// Tree of bounding volumes over the triangles of a mesh.
class VEQDynBoundingTree final : public VEQDynAddRefClass {
public:
    explicit VEQDynBoundingTree(VEQMemAllocator& allocator) : VEQDynAddRefClass(allocator) {}

    /// Null for an empty tree.
    VEQDynBoundingTreeElement* GetRoot() const { return root_.get(); }
    void SetRoot(VEQDynBoundingTreeElement::Ptr root) { root_ = std::move(root); }

    /// Number of levels.
    int FindDepth() const;
    /// The nodes of a level, 0 being the root's, and the leaves; the last child comes first.
    std::vector<VEQDynBoundingTreeElement*> GetNodes(int level) const;
    std::vector<VEQDynBoundingTreeElement*> GetTerminalNodes() const;

    /// For the debug plug-in: level, bounded shape, bounding shape and its placement of each node.
    void Record(VEQDynOperatorRecordWriter& writer) const;

private:
    template <class Visit>
    void Walk(Visit visit) const;

    VEQDynBoundingTreeElement::Ptr root_;
};

#include "GeometryOps/Bounds/VEQDynBoundingTree.h"

#include <algorithm>

#include "GeometryOps/VEQDynOperatorRecorder.h"

VEQDynBoundingTreeElement::~VEQDynBoundingTreeElement() {
    std::vector<Ptr> waiting = std::move(elements_);
    while (!waiting.empty()) {
        const Ptr element = std::move(waiting.back());
        waiting.pop_back();
        if (element) std::move(element->elements_.begin(), element->elements_.end(), std::back_inserter(waiting));
        if (element) element->elements_.clear();
    }
}

VEQDynBoundingTreeElement* VEQDynBoundingTreeElement::GetElement(int i) const {
    return i >= 0 && i < GetNbElements() ? elements_[i].get() : nullptr;
}

/// Calls visit(node, level); where that is true the children follow, the last one first.
template <class Visit>
void VEQDynBoundingTree::Walk(Visit visit) const {
    struct Entry {
        VEQDynBoundingTreeElement* element;
        int level;
    };
    std::vector<Entry> waiting{{root_.get(), 0}};
    while (!waiting.empty()) {
        const auto [element, level] = waiting.back();
        waiting.pop_back();
        if (!element || !visit(*element, level)) continue;
        for (const VEQDynBoundingTreeElement::Ptr& child : element->GetElements())
            waiting.push_back({child.get(), level + 1});
    }
}

int VEQDynBoundingTree::FindDepth() const {
    int depth = 0;
    Walk([&](VEQDynBoundingTreeElement&, int level) {
        depth = std::max(depth, level + 1);
        return true;
    });
    return depth;
}

std::vector<VEQDynBoundingTreeElement*> VEQDynBoundingTree::GetNodes(int wantedLevel) const {
    std::vector<VEQDynBoundingTreeElement*> nodes;
    Walk([&](VEQDynBoundingTreeElement& element, int level) {
        if (level == wantedLevel) nodes.push_back(&element);
        return level < wantedLevel;
    });
    return nodes;
}

std::vector<VEQDynBoundingTreeElement*> VEQDynBoundingTree::GetTerminalNodes() const {
    std::vector<VEQDynBoundingTreeElement*> nodes;
    Walk([&](VEQDynBoundingTreeElement& element, int) {
        if (element.IsLeaf()) nodes.push_back(&element);
        return true;
    });
    return nodes;
}

void VEQDynBoundingTree::Record(VEQDynOperatorRecordWriter& writer) const {
    Walk([&](VEQDynBoundingTreeElement& element, int level) {
        const VEQDynBVShape* volume = element.GetBoundingVolume();
        writer.Write(level);
        writer.Write(element.GetBoundedShape());
        writer.Write(volume ? &volume->GetShape() : nullptr);
        if (volume) {
            writer.Write(std::span<const double>(volume->GetPlacement().GetMatrix().GetBuffer(), 9));
            writer.Write(std::span<const double>(&volume->GetPlacement().GetVector().x, 3));
        }
        return true;
    });
}

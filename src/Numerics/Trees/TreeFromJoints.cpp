#include "Numerics/Trees/TreeFromJoints.h"

#include <algorithm>
#include <utility>

void TreeFromJoints::Plan(const std::vector<Joint>& joints, const std::vector<char>& isLoose, int nbBodies) {
    ground_ = nbBodies;
    bodies_.assign(nbBodies + 1, Body());
    ListJoints(joints, isLoose);
    order_.clear();
    Reach(joints, ground_, ground_, none);
    Grow(joints);
    for (int body = 0; body < nbBodies; ++body) {
        if (bodies_[body].parent != unknown) continue;
        Reach(joints, FindMiddle(joints, body), ground_, none);
        Grow(joints);
    }
    PlaceOtherJoints(joints, isLoose);
    NumberLinks();
}

void TreeFromJoints::ListJoints(const std::vector<Joint>& joints, const std::vector<char>& isLoose) {
    firstJoints_.assign(bodies_.size() + 1, 0);
    const auto forEachEnd = [&](auto visit) {
        for (int j = 0; j < std::ssize(joints); ++j) {
            if (isLoose[j] || joints[j].nbRows > mostRowsBeside) continue;
            for (const int body : {joints[j].a, joints[j].b})
                visit(body == ground ? ground_ : body, j);
        }
    };
    forEachEnd([&](int body, int) { ++firstJoints_[body + 1]; });
    for (std::size_t i = 1; i < firstJoints_.size(); ++i)
        firstJoints_[i] += firstJoints_[i - 1];
    jointsOfBodies_.resize(firstJoints_.back());
    from_ = firstJoints_;
    forEachEnd([&](int body, int joint) { jointsOfBodies_[from_[body]++] = joint; });
    from_.assign(bodies_.size(), unknown);
    distant_.clear();
}

void TreeFromJoints::Reach(const std::vector<Joint>& joints, int body, int parent, int joint) {
    Body& reached = bodies_[body];
    reached.parent = parent;
    reached.joint = reached.lastBeside = joint;
    if (joint != none) reached.nbRows = joints[joint].nbRows;
    if (body != ground_) order_.push_back(body);
    for (int i = firstJoints_[body]; i < firstJoints_[body + 1]; ++i) {
        const Joint& next = joints[jointsOfBodies_[i]];
        if (bodies_[GetPartner(next, body)].parent != unknown) continue;
        waiting_[std::clamp(next.nbRows - next.nbSoftRows, 0, 6)].push_back(jointsOfBodies_[i]);
    }
}

void TreeFromJoints::Grow(const std::vector<Joint>& joints) {
    for (int held = 6; held >= 0;) {
        if (nbTaken_[held] == waiting_[held].size()) {
            --held;
            continue;
        }
        const int j = waiting_[held][nbTaken_[held]++];
        const int a = joints[j].a == ground ? ground_ : joints[j].a, b = GetPartner(joints[j], a);
        const bool isBNew = bodies_[b].parent == unknown;
        if (!isBNew && bodies_[a].parent != unknown) continue;
        Reach(joints, isBNew ? b : a, isBNew ? a : b, j);
        held = 6;
    }
    for (std::vector<int>& joined : waiting_)
        joined.clear();
    std::ranges::fill(nbTaken_, 0);
}

/// Half way between two bodies that are farthest from each other.
int TreeFromJoints::FindMiddle(const std::vector<Joint>& joints, int body) {
    if (firstJoints_[body] == firstJoints_[body + 1]) return body;
    const int end = FindFarthest(joints, FindFarthest(joints, body));
    int length = 0;
    for (int i = end; from_[i] != i; i = from_[i])
        ++length;
    int middle = end;
    for (int i = 0; i < length / 2; ++i)
        middle = from_[middle];
    return middle;
}

int TreeFromJoints::FindFarthest(const std::vector<Joint>& joints, int body) {
    for (const int former : distant_)
        from_[former] = unknown;
    from_[body] = body;
    distant_.assign(1, body);
    for (std::size_t i = 0; i < distant_.size(); ++i) {
        const int last = distant_[i];
        for (int k = firstJoints_[last]; k < firstJoints_[last + 1]; ++k) {
            const int next = GetPartner(joints[jointsOfBodies_[k]], last);
            if (from_[next] != unknown) continue;
            from_[next] = last;
            distant_.push_back(next);
        }
    }
    return distant_.back();
}

/// Beside another joint between the same two bodies, or as the end of a loop.
void TreeFromJoints::PlaceOtherJoints(const std::vector<Joint>& joints, const std::vector<char>& isLoose) {
    nextBeside_.assign(joints.size(), none);
    loops_.clear();
    for (int j = 0; j < std::ssize(joints); ++j) {
        const int a = joints[j].a == ground ? ground_ : joints[j].a, b = GetPartner(joints[j], a);
        if (a == b || bodies_[a].joint == j || bodies_[b].joint == j || joints[j].part != Joint::eWhole) continue;
        Body& child = bodies_[b].parent == a && b != ground_ ? bodies_[b] : bodies_[a];
        const int parent = &child == &bodies_[b] ? a : b;
        if (isLoose[j] || child.parent != parent || child.joint == none ||
            child.nbRows + joints[j].nbRows > mostRowsBeside) {
            loops_.push_back(j);
            continue;
        }
        nextBeside_[std::exchange(child.lastBeside, j)] = j;
        child.nbRows += joints[j].nbRows;
    }
}

void TreeFromJoints::NumberLinks() {
    for (std::size_t i = order_.size(); i-- > 0;) {
        const Body& body = bodies_[order_[i]];
        Body& parent = bodies_[body.parent];
        parent.size += body.size;
        if (parent.heir == none || body.size > bodies_[parent.heir].size) parent.heir = order_[i];
    }
    linkOf_.resize(bodies_.size());
    links_.resize(order_.size());
    linkOf_[ground_] = ground;
    const auto prepare = [&](int body) {
        const int heir = bodies_[body].heir;
        if (heir != none) bodies_[body].nextIndex = linkOf_[body] + 1 + bodies_[heir].size;
    };
    prepare(ground_);
    for (const int body : order_) {
        Body& parent = bodies_[bodies_[body].parent];
        int& index = linkOf_[body];
        index = linkOf_[bodies_[body].parent] + 1;
        if (parent.heir != body) index = std::exchange(parent.nextIndex, parent.nextIndex + bodies_[body].size);
        links_[index] = {body, linkOf_[bodies_[body].parent], bodies_[body].joint};
        prepare(body);
    }
}

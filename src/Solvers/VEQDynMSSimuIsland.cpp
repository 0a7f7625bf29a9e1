#include "Solvers/VEQDynMSSimuIsland.h"

void VEQDynMSSimuIsland::AddConstraint(VEQDynConstraint* relation) {
    if (!relation) return;
    const int rows = relation->GetNbConstraintRows();
    const bool isPlainContact = !relation->HasReaction();
    (isPlainContact && rows == 1 ? oneRow_ : isPlainContact && rows == 3 ? threeRows_ : relations_).push_back(relation);
    relation->firstRow = rowCount_;
    rowCount_ += rows;
}

void VEQDynMSSimuIsland::RemoveJoint(const VEQDynConstraint* relation) {
    std::erase(relations_, relation);
}

void VEQDynMSSimuIsland::Reset() {
    bodies_.clear();
    oneRow_.clear();
    threeRows_.clear();
    relations_.clear();
    rowCount_ = 0;
}

int VEQDynMSSimuIsland::NumberConstraintRows() {
    int row = 0;
    for (const auto* list : {&oneRow_, &threeRows_, &relations_}) {
        for (VEQDynConstraint* relation : *list) {
            relation->firstRow = row;
            row += relation->GetNbConstraintRows();
        }
    }
    return row;
}

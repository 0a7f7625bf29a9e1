#include "Numerics/Trees/RowGroups.h"

void RowGroups::Clear(int nbCoordinates) {
    nbCoordinates_ = nbCoordinates;
    nbTreeBlocks_ = nbBlocks_ = (nbCoordinates + 3) / 4;
    leavesRowsOut_ = false;
    rows_.clear();
    parts_.clear();
}

void RowGroups::FindGroups() {
    rank_ = 0;
    nbBlocks_ = nbTreeBlocks_;
    sets_.Reset(nbTreeBlocks_);
    groupOf_.assign(nbTreeBlocks_, -1);
    indexInGroup_.assign(nbTreeBlocks_, 0);
    for (const Row& row : rows_) {
        for (int i = row.firstPart; i < row.endPart; ++i) {
            sets_.Join(parts_[row.firstPart].block, parts_[i].block);
            groupOf_[parts_[i].block] = 0;
        }
    }
    groups_.clear();
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] < 0) continue;
        const int first = sets_.Find(block);
        if (first == block) groups_.emplace_back();
        groupOf_[block] = first == block ? static_cast<int>(groups_.size()) - 1 : groupOf_[first];
        indexInGroup_[block] = groups_[groupOf_[block]].nbBlocks++;
    }
    for (Row& row : rows_) {
        if (row.firstPart == row.endPart) continue;
        row.group = groupOf_[parts_[row.firstPart].block];
        Group& group = groups_[row.group];
        row.place = group.nbRows++;
        if (row.softness > 0.0) row.ownCoordinate = 4 * group.nbBlocks + group.nbSoftRows++;
    }
    int nbBlocks = 0, nbRows = 0;
    for (Group& group : groups_) {
        group.firstBlock = nbBlocks;
        nbBlocks += group.nbBlocks += (group.nbSoftRows + 3) / 4;
        group.firstRow = nbRows;
        nbRows += group.nbRows;
    }
    blocksOfGroups_.assign(nbBlocks, -1);
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] >= 0) blocksOfGroups_[groups_[groupOf_[block]].firstBlock + indexInGroup_[block]] = block;
    }
    for (int& block : blocksOfGroups_) {
        if (block < 0) block = nbBlocks_++;
    }
}

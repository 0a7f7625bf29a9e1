#pragma once

#include "Frame/Memory/VEQDynElementPool.h"

/// Stack of small values, kept in blocks that come from an element pool. Several stacks can share a pool, one after
/// another, without touching the allocator again.
template <class T>
class VEQDynPooledStack {
public:
    /// The pool's elements must hold `GetBlockSize(blockSize)` bytes.
    VEQDynPooledStack(VEQDynElementPool* pool, int blockSize) : pool_(*pool), blockSize_(blockSize), fill_(blockSize) {}
    ~VEQDynPooledStack() {
        while (block_)
            DropBlock();
    }
    VEQDynPooledStack(const VEQDynPooledStack&) = delete;
    VEQDynPooledStack& operator=(const VEQDynPooledStack&) = delete;

    static constexpr std::size_t GetBlockSize(int blockSize) { return sizeof(Block) + sizeof(T) * blockSize; }

    /// False when there is no memory.
    bool Push(T value) {
        if (fill_ == blockSize_) {
            void* memory = pool_.Allocate();
            if (!memory) return false;
            block_ = ::new (memory) Block{block_};
            fill_ = 0;
        }
        ::new (GetValues() + fill_++) T(value);
        ++count_;
        return true;
    }
    /// Not for an empty stack.
    T Pop() {
        const T value = GetValues()[--fill_];
        --count_;
        if (fill_ == 0) DropBlock();
        return value;
    }
    int GetCount() const { return count_; }
    bool IsEmpty() const { return count_ == 0; }

private:
    static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= 16);
    struct alignas(16) Block {
        Block* previous;
    };

    T* GetValues() const { return reinterpret_cast<T*>(block_ + 1); }
    void DropBlock() {
        Block* previous = block_->previous;
        pool_.Free(block_);
        block_ = previous;
        fill_ = blockSize_;
    }

    VEQDynElementPool& pool_;
    int blockSize_;
    int fill_;  // of the current block
    int count_ = 0;
    Block* block_ = nullptr;
};

using VEQDynIntStack = VEQDynPooledStack<int>;

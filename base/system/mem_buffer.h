// Memory for large objects, and for many small pieces that are given back together. Failures are
// thrown as integers: 17 for a size of 0, 2 without memory.
#ifndef KOB_BASE_SYSTEM_MEM_BUFFER_H_
#define KOB_BASE_SYSTEM_MEM_BUFFER_H_

#include <memory>
#include <vector>

#include "kob/types.h"

// One growable block. Copies share it; the last one gives it back.
class GX_CLASS MemBuffer {
 public:
  enum { kNoSize = 17, kNoMemory = 2 };
  // From this size on a block is made of whole pages, which begin as zeros.
  static const uint64_t BUFFER_ALLOC_MIN_SIZE = 8192;

  void* alloc(uint64_t size);   // a new block; the old one is gone
  void* resize(uint64_t size);  // keeps the contents that fit
  void clear(uint8_t byte);
  void* getAddr() const { return block.get(); }
  uint64_t getLength() const { return size; }

  // Blocks by hand. Giving one back needs the size it was taken with: 0, or 3 for a size of 0, or 1
  // when the system refuses.
  static void* bufferAlloc(uint64_t size);
  static int32_t bufferFree(void* block, uint64_t size);

 private:
  std::shared_ptr<void> block;
  uint64_t size = 0;
};

// Carves small pieces out of blocks of at least 8,192 zero bytes, in the first that has room.
// Pieces live until reset, which keeps the blocks for new ones, or until the end of the buffer.
class GX_CLASS GxLinkedBuffer {
 public:
  virtual ~GxLinkedBuffer() = default;
  void* alloc(uint64_t size);
  void reset();

 private:
  struct Node {
    std::unique_ptr<uint8_t[]> data;
    uint64_t size;
    uint64_t remaining;
  };
  std::vector<Node> nodes;
};

#endif  // KOB_BASE_SYSTEM_MEM_BUFFER_H_

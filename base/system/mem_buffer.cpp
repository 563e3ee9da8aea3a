#include "base/system/mem_buffer.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

const uint64_t MemBuffer::BUFFER_ALLOC_MIN_SIZE;

void* MemBuffer::bufferAlloc(uint64_t size) {
  if (size == 0) return nullptr;
  if (size < BUFFER_ALLOC_MIN_SIZE) return std::malloc(size);
  void* pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return pages == MAP_FAILED ? nullptr : pages;
}

int32_t MemBuffer::bufferFree(void* block, uint64_t size) {
  if (!block) return 0;
  if (size == 0) return 3;
  if (size >= BUFFER_ALLOC_MIN_SIZE) return munmap(block, size) == 0 ? 0 : 1;
  std::free(block);
  return 0;
}

void* MemBuffer::alloc(uint64_t wanted) {
  if (wanted == 0) throw static_cast<int>(kNoSize);
  block.reset();
  size = 0;
  void* taken = bufferAlloc(wanted);
  if (!taken) throw static_cast<int>(kNoMemory);
  block = std::shared_ptr<void>(taken, [wanted](void* old) { bufferFree(old, wanted); });
  size = wanted;
  return taken;
}

void* MemBuffer::resize(uint64_t wanted) {
  const MemBuffer old = *this;
  alloc(wanted);
  if (old.size) std::memcpy(getAddr(), old.getAddr(), std::min(old.size, wanted));
  return getAddr();
}

void MemBuffer::clear(uint8_t byte) {
  if (size) std::memset(getAddr(), byte, size);
}

void* GxLinkedBuffer::alloc(uint64_t size) try {
  auto node =
      std::find_if(nodes.begin(), nodes.end(), [&](const Node& n) { return n.remaining >= size; });
  if (node == nodes.end()) {
    const uint64_t room = std::max<uint64_t>(size, 8192);
    nodes.push_back({std::make_unique<uint8_t[]>(room), room, room});
    node = nodes.end() - 1;
  }
  void* piece = node->data.get() + (node->size - node->remaining);
  node->remaining -= size;
  return piece;
} catch (const std::bad_alloc&) {
  throw static_cast<int>(MemBuffer::kNoMemory);
}

void GxLinkedBuffer::reset() {
  for (Node& node : nodes) node.remaining = node.size;
}

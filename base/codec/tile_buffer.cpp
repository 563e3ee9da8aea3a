/*
 * Queues tiles through a fixed set of nodes, each tied to its own slice of one pixel block, which
 * initialize lays out and which putTile and getTile then pass between the free list and the queue.
 */
#include "base/codec/tile_buffer.h"

#include <algorithm>
#include <cstring>
#include <new>

void RasterTileBuffer::initialize(int size, int count) {
  const auto bytes = static_cast<size_t>(std::max(size, 0)),
             n = static_cast<size_t>(std::max(count, 0));
  auto* slot = static_cast<char*>(slots.alloc(bytes * n));
  nodes.reset(new (std::nothrow) Node[n]{});
  if (!nodes) throw int{MemBuffer::kNoMemory};
  slotSize = size;
  head = tail = nullptr;
  unused = nodes.get();
  // With size 4 and count 3 the slots start at bytes 0, 4 and 8.
  for (size_t i = 0; i < n; ++i)
    nodes[i] = {{}, slot + i * bytes, i + 1 < n ? &nodes[i + 1] : nullptr};
}

void RasterTileBuffer::putTile(const GxRasterTile* tile) {
  if (!unused || tile->length > slotSize) throw int{kNoRoom};
  Node* node = unused;
  unused = node->next;
  node->next = nullptr;
  node->tile = *tile;
  node->tile.pixel_data = node->slot;
  // Skipped for an empty tile, since memcpy must not get a null pointer even for zero bytes.
  if (tile->length > 0)
    std::memcpy(node->slot, tile->pixel_data, static_cast<size_t>(tile->length));
  (head ? tail->next : head) = node;
  tail = node;
}

const GxRasterTile* RasterTileBuffer::getTile() {
  if (!head) return nullptr;
  Node* node = head;
  // The tail goes stale when the queue runs empty; putTile reads it only while head is set.
  head = node->next;
  node->next = unused;
  unused = node;
  return &node->tile;
}

void RasterTileBuffer::waitToAddData() {
  while (!unused && error == 0) conditions[1].wait(mutex);
}

void RasterTileBuffer::waitToRemoveData() {
  while (!head && !last && error == 0) conditions[3].wait(mutex);
}

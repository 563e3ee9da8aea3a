// Hands raster tiles from one thread to another, in their order, with copies of their pixels. It is
// made to be derived from: nothing here takes the mutex, which both threads hold around every call.
// Whoever puts a tile, sets the last flag or an error signals the fourth condition; whoever takes a
// tile or sets an error, the second. Failures are thrown as integers.
#ifndef KOB_BASE_CODEC_TILE_BUFFER_H_
#define KOB_BASE_CODEC_TILE_BUFFER_H_

#include <memory>

#include "base/system/mem_buffer.h"
#include "base/system/thread.h"
#include "kob/raster.h"

class GX_CLASS RasterTileBuffer : public BufferAccessThreaded {
 public:
  enum { kNoRoom = 10 };

  // Room for `count` tiles of up to `slotSize` bytes. Throws what MemBuffer throws.
  void initialize(int slotSize, int count);

  // Throws kNoRoom when all places are taken, and for a tile that is too large.
  void putTile(const GxRasterTile* tile);
  // The oldest tile, which stays as it is until the next putTile; null when there is none.
  const GxRasterTile* getTile();
  bool isEmpty() const { return !head; }

  // How the exchange ends: with the last tile, or with an error (0: none), which ends all waits.
  bool isLast() const { return last; }
  void setLast(bool value) { last = value; }
  int getError() const { return error; }
  void setError(int code) { error = code; }

  void waitToAddData() override;
  void waitToRemoveData() override;

 private:
  struct Node {
    GxRasterTile tile;
    char* slot;
    Node* next;
  };

  MemBuffer slots;
  int slotSize = 0;
  int error = 0;
  bool last = false;
  std::unique_ptr<Node[]> nodes;
  Node *head = nullptr, *tail = nullptr;  // tiles, oldest first
  Node* unused = nullptr;
};

#endif  // KOB_BASE_CODEC_TILE_BUFFER_H_

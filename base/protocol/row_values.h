// What the two ways of a row have in common: in a block of rows, and by itself.
#ifndef KOB_BASE_PROTOCOL_ROW_VALUES_H_
#define KOB_BASE_PROTOCOL_ROW_VALUES_H_

#include <algorithm>
#include <vector>

#include "kob/stream.h"
#include "kob/xml.h"

namespace kob {

// The indicator of a value that its column can't carry, such as a text in a column of numbers. It
// stays behind, and its row arrives all the same.
constexpr uint16_t kUnfitValue = 5;

constexpr int32_t kUuidLength = 38;

constexpr bool is_large_object(int32_t type) {
  return type == GX_BLOB_TYPE || type == GX_CLOB_TYPE || type == GX_NCLOB_TYPE;
}

// Bytes of a value in a row where the type alone tells them, else 0.
constexpr int32_t fixed_size(int32_t type) {
  switch (type) {
    case GX_INT16_TYPE:
      return 2;
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
      return 4;
    case GX_FLOAT64_TYPE:
    case GX_DATE_TYPE:
    case GX_INT64_TYPE:
      return 8;
    case GX_TIMESTAMP_TZ:
      return sizeof(GX_DBTIMESTAMPTZINFO);
    default:
      return is_large_object(type) ? sizeof(GX_BLOB_INFO) : 0;
  }
}

// The longest text that is taken where its buffer can't grow: twice the declared size, to which
// databases need not keep.
constexpr int64_t longest_text(int32_t size) {
  constexpr int32_t kMost = 1 << 20;
  return 2 * int64_t{std::min(size, kMost)} + 1;
}
// How many units the buffer of a text column or marker holds at first, besides the terminator. A
// table may have two thousand columns that are declared with any size: so it grows with what comes,
// and whoever puts a text there makes room before.
constexpr int64_t text_room(int32_t size) {
  constexpr int32_t kMostAtFirst = 1 << 14;
  return longest_text(std::min(size, kMostAtFirst));
}
// Makes room for so many units and a terminator. False when there is no memory.
GX_API bool make_text_room(void*& buffer, int32_t size, int64_t units);

// The shapes of a row as the peer can read them: curves become points for peers that know none.
class PeerShapes {
 public:
  PeerShapes(const GX_STREAM_ROW& row, int32_t release) : row_(row) {
    if (!reads_all_curves(release)) replace_curves(release);
  }
  ~PeerShapes() {
    if (!copies_.empty()) free_copies();
  }
  PeerShapes(const PeerShapes&) = delete;

  static bool reads_all_curves(int32_t release) {
    return release >= 101008 || (release >= 89306 && release <= 89999);
  }
  int32_t status() const { return status_; }
  const GX_SHAPE* shape(int16_t column) const {
    for (const Copy& copy : copies_)
      if (copy.column == column) return copy.shape;
    return static_cast<const GX_SHAPE*>(row_.values[column]);
  }

 private:
  struct Copy {
    int16_t column;
    GX_SHAPE* shape;
  };
  void replace_curves(int32_t release);
  void free_copies();

  const GX_STREAM_ROW& row_;
  std::vector<Copy> copies_;  // seldom any
  int32_t status_ = GXE_SUCCESS;
};

// How many bytes of a document travel. With `trailer`, 8 more follow a text that says so itself
// (bit 1 of its sixth byte) and has room for them.
int32_t sent_length(const GX_XMLDOC& document, bool trailer);

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_ROW_VALUES_H_

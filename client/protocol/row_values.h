// What the two ways of a row have in common: in a block of rows, and by itself.
#ifndef KOB_CLIENT_PROTOCOL_ROW_VALUES_H_
#define KOB_CLIENT_PROTOCOL_ROW_VALUES_H_

#include <vector>

#include "kob/stream.h"
#include "kob/xml.h"

namespace kob {

constexpr bool is_large_object(int32_t type) {
  return type == GX_BLOB_TYPE || type == GX_CLOB_TYPE || type == GX_NCLOB_TYPE;
}

// The shapes of a row as the peer can read them: curves become points for peers that know none.
class PeerShapes {
 public:
  PeerShapes(const GX_STREAM_ROW& row, int32_t release);
  ~PeerShapes();
  PeerShapes(const PeerShapes&) = delete;

  int32_t status() const { return status_; }
  const GX_SHAPE* shape(int16_t column) const;

 private:
  struct Copy {
    int16_t column;
    GX_SHAPE* shape;
  };
  const GX_STREAM_ROW& row_;
  std::vector<Copy> copies_;  // seldom any
  int32_t status_ = GXE_SUCCESS;
};

// How many bytes of a document travel. With `trailer`, 8 more follow a text that says so itself
// (bit 1 of its sixth byte) and has room for them.
int32_t sent_length(const GX_XMLDOC& document, bool trailer);

}  // namespace kob

#endif  // KOB_CLIENT_PROTOCOL_ROW_VALUES_H_

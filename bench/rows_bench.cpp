// Rows of a number, a text, a date and a point: packed into blocks, sent to another thread and
// unpacked there, beside a plain copy of the same bytes. That is no rival but the floor: it looks
// at no value, and stays in the processor's cache.
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_transfer.h"
#include "bench/bench.h"
#include "tests/support/channel_pair.h"

namespace {

using namespace kob;

constexpr int kBlockSize = 65'536;
const int kRows = bench::amount(500'000);
constexpr TextView kName = u"Via Giuseppe Verdi 12";

// columns points into the object itself, so a copied row would refer to the definitions of
// another; hence no copies.
struct Row : GX_STREAM_ROW {
  Row() : GX_STREAM_ROW{} {
    constexpr int32_t kTypes[] = {GX_INT32_TYPE, GX_STRING_TYPE, GX_DATE_TYPE, GX_SHAPE_TYPE};
    for (GX_COLUMN_DEF& column : definitions) column.kob_type = kTypes[&column - definitions];
    definitions[1].size = 40;
    columns = definitions;
    num_columns = 4;
    // Comes after the columns and their number are set, since the values are allocated for them.
    GXS_allocate_row_pointers(this, 0);
  }
  ~Row() { GXS_free_row_pointers(this); }
  Row(const Row&) = delete;

  void fill() {
    std::fill_n(indicators, num_columns, uint16_t{GX_VALUE_PRESENT});
    *static_cast<int32_t*>(values[0]) = 42;
    kName.copy(static_cast<WChar*>(values[1]), kName.size());
    *static_cast<double*>(values[2]) = 45000.75;
    auto* shape = static_cast<GX_SHAPE*>(values[3]);
    shape->num_points = shape->allocated_points = 1;
    shape->entity_type = GX_POINT_SHAPE;
    shape->points = static_cast<GX_SYSTEM_POINT*>(std::calloc(1, sizeof(GX_SYSTEM_POINT)));
    shape->points[0] = {1'234'567'890, 987'654'321};
    // Comes last, as it works on the points and the type set above.
    GXS_feature_compress(shape, 0);
  }

  GX_COLUMN_DEF definitions[4]{};
};

// Both ends make their blocks here, with the same sizes. The caller frees the block.
SB_BUFFER* block(uint16_t type, CHANLSYS* channel) {
  SB_BUFFER* made = nullptr;
  SB_init(type, kBlockSize / 2, kBlockSize, kRows, SB_NATIVE, channel, &made);
  return made;
}

// Gives the bytes that were sent.
int64_t send_rows() {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  std::thread reader([&] {
    SB_BUFFER* in = block(SB_RECEIVE, pair.server);
    Row row;
    int64_t sum = 0;
    // Starting as used up makes the first turn receive a block before a row is asked for. Later a
    // new block is received only when the last one has no more rows.
    for (int32_t status = SB_USED_UP; status != GXE_STREAM_FINISHED;) {
      if (status == SB_USED_UP) SB_receive_buffer(pair.server, in);
      status = SB_get_row(in, &row);
      // Each shape has one point, so the sum is the number of rows that arrived.
      if (status == GXE_SUCCESS) sum += static_cast<GX_SHAPE*>(row.values[3])->num_points;
    }
    bench::keep(sum);
    SB_free(in);
  });
  SB_BUFFER* out = block(SB_SEND, pair.client);
  Row row;
  row.fill();
  int64_t bytes = 0;
  const auto send = [&] {
    // Must be read before the reset, which empties the block.
    bytes += SB_get_bytes_used(out);
    SB_send_buffer(pair.client, out);
    SB_reset(out);
  };
  for (int i = 0; i < kRows; ++i) {
    // A full block has not taken the row, so it is sent and the same row is put again; without
    // that a row would be lost with each block.
    if (SB_put_row(&row, 0, out, 0) != SB_FULL) continue;
    send();
    SB_put_row(&row, 0, out, 0);
  }
  // The mark must be set before the last block leaves: the reader goes on until it sees the end of
  // the stream.
  SB_set_last_buffer(out);
  send();
  reader.join();
  SB_free(out);
  return bytes;
}

}  // namespace

int main() {
  // This run gives the number of bytes that the plain copy must match.
  const int64_t bytes = send_rows();
  std::vector<char> from(kBlockSize, 'x'), to(kBlockSize);
  const double rows_time = bench::seconds(send_rows);
  std::printf("rows %.3g million per second, %.0f bytes each\n", kRows / rows_time / 1e6,
              static_cast<double>(bytes) / kRows);
  bench::compare("rows", "memcpy", send_rows, [&] {
    // Copies in pieces of a block, the last one shorter: 150,000 bytes go as 65,536, 65,536 and
    // 18,928.
    for (int64_t left = bytes; left > 0; left -= kBlockSize) {
      std::memcpy(to.data(), from.data(), std::min<int64_t>(left, kBlockSize));
      bench::keep(to[0]);
    }
  });
}

/*
 * Feeds documents, laid out as a database stores them, through a scripted connection and checks
 * what GX_stream_get_xml() gives back. stored() builds the header, packed() the zlib stream, and
 * fetch_document() plays the server for a single row and compares text and status. Good and
 * damaged documents take the same path, and the damaged ones must yield no text.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/codec/zip_stream.h"
#include "base/feature/varint.h"
#include "base/protocol/column_record.h"
#include "base/protocol/row_transfer.h"
#include "client/stream/stream.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// What a database keeps: the length, flags, the text or a zlib stream of it.
std::string stored(int64_t length, bool is_plain, const std::string& bytes) {
  std::string document(8, '\0');
  varint::write(reinterpret_cast<uint8_t*>(document.data()), length);
  document[5] = is_plain ? 2 : 0;
  return document + bytes;
}

std::string packed(const std::string& text) {
  // The size goes in as the room and comes out as the bytes written. The 100 spare bytes are there
  // because a short text can grow when packed.
  std::string bytes(text.size() + 100, '\0');
  auto size = static_cast<uint32_t>(bytes.size());
  ZIPC_compress_once(bytes.data(), &size, text.data(), static_cast<uint32_t>(text.size()));
  return bytes.substr(0, size);
}

// A row of one document, which the stream then holds.
void fetch_document(std::string document, const char* expected, int32_t status) {
  GX_COLUMN_DEF column{};
  put(column.column_name, u"doc");
  column.kob_type = GX_XML_TYPE;
  // The length takes in the 8 bytes of header, as in rows that don't come from a driver.
  GX_XMLDOC value{{}, 0, static_cast<int32_t>(document.size()), 0, document.data()};
  uint16_t indicator = GX_VALUE_PRESENT;
  void* values[] = {&value};
  GX_STREAM_ROW row{};
  row.num_columns = 1;
  row.columns = &column;
  row.indicators = &indicator;
  row.values = values;

  ScriptedConnection connection({
      expects(Command::CreateStream),
      sends(7, 1000, 1000, 10, 0),
      expects(Command::FetchRow, 7, u"t", int64_t{1}, int16_t{1}, u"doc"),
      sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 1, &column); }),
            by([&](CHANLSYS* c) { return GXS_write_out_of_band_row(c, &row, 0); })),
  });
  connection.state().column_names = {128, 128};
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
  const char* names[] = {"doc"};
  ASSERT_EQ(GX_stream_fetch_row(stream, "t", 1, 1, names), GXE_SUCCESS);
  // Zeroed, so that the capacity of 0 makes the reader allocate the text, which is freed below.
  GX_XMLDOC read{};
  EXPECT_EQ(GX_stream_get_xml(stream, 1, &read), status);
  EXPECT_EQ(std::string(read.text ? read.text : "", read.length), expected);
  free(read.text);
}

TEST(ReadValues, UnpacksDocuments) {
  const std::string text = "<city name='Zürich'/>", bytes = packed(text);
  const auto size = static_cast<int64_t>(text.size());
  fetch_document(stored(size, true, text), text.c_str(), GXE_SUCCESS);
  fetch_document(stored(size, false, bytes), text.c_str(), GXE_SUCCESS);
  fetch_document(stored(0, true, ""), "", GXE_SUCCESS);
  // What is damaged is told, and nothing is read or allocated by lengths that can't be.
  const std::string damaged[] = {
      "short",
      stored(-1, true, text),
      stored(size + 1, true, text),
      stored(size + 1, false, bytes),
      stored(size - 1, false, bytes),
      stored(INT32_MAX, false, bytes),
      stored(size, false, bytes.substr(0, 10)),
      std::string(9, '\xff'),
  };
  // The text has 22 bytes in UTF-8. "short" is 3 bytes less than a header, a plain length of 23 is
  // more than the 22 bytes there, and packed lengths of 23 and 21 don't match what the stream
  // unpacks to. INT32_MAX is more than so few packed bytes can hold.
  for (const std::string& document : damaged) fetch_document(document, "", GXE_XML_DATA_CORRUPT);
}

}  // namespace
}  // namespace kob

// The whole road: rows of every type are written in every way, and read back in every way from the
// file that is opened anew.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <memory>
#include <vector>

#include "tests/support/store.h"

namespace {

// Both the declared size of the text column and the length of the longest text written, so that
// row fills its column to the last character.
constexpr int32_t kLongText = 60000;

// One row in the caller's own variables, which can be bound to a stream or handed over by setters
// and getters.
class Row {
 public:
  // The buffers start zeroed and have one unit more than the longest value: 60,000 and 100
  // characters, and 38 for a uuid with its braces, each with a closing zero.
  explicit Row(const GX_COORDREF* coordref) : s(kLongText + 1), n(101), u(39) {
    // EXPECT and not ASSERT, because a fatal assertion returns from its function, which a
    // constructor does not allow; values() has the same limit, as it returns a value.
    EXPECT_EQ(GX_shape_create(coordref, &shape), GXE_SUCCESS);
    // The fourth byte is the closing zero of the literal.
    memcpy(tz.tag, "TtZ", 4);
    std::fill(indicators, indicators + kCount, GX_VALUE_PRESENT);
  }
  ~Row() {
    GX_shape_free(shape);
    free_objects();
  }
  // A copy would free the same shape and buffers a second time, and streams hold addresses of the
  // members of this very object.
  Row(const Row&) = delete;

  // Puts the texts where they can be bound.
  void fill(std::u16string_view text, std::u16string_view national, std::u16string_view uuid) {
    // Only the first pair needs its type spelled out; the other two are converted to it. Nothing
    // checks the length, so each text must be shorter than its vector, with room left for the
    // zero.
    for (auto [from, to] : {std::pair{text, &s}, {national, &n}, {uuid, &u}}) {
      from.copy(to->data(), from.size());
      (*to)[from.size()] = 0;
    }
  }
  void fill_objects(std::string_view bytes, std::u16string_view text) {
    // The size is in bytes, also for texts of two-byte units. The memory comes from malloc because
    // free_objects() gives it back with free, and the extra byte keeps an empty object from asking
    // for zero bytes.
    const auto copy = [](const auto& from, size_t size) {
      char* made = static_cast<char*>(malloc(size + 1));
      memcpy(made, from.data(), size);
      return made;
    };
    // Buffers of an earlier filling go first, since the assignments below overwrite the only
    // pointers to them.
    free_objects();
    // Lengths of clobs are counted in bytes, not in characters: the text "a" gives 2.
    const size_t size = 2 * text.size();
    blob = {static_cast<int32_t>(bytes.size()), copy(bytes, bytes.size())};
    clob = {static_cast<int32_t>(size), copy(text, size)};
    nclob = {static_cast<int32_t>(size), reinterpret_cast<WChar*>(copy(text, size))};
  }
  // Nothing of an older row may pass for the next one.
  void forget() {
    // The shape and the indicators stay as they are; expect_rows() relies on the next fetch or the
    // getters to replace them.
    i16 = 0, i32 = 0, i64 = 0, f32 = 0, f64 = date = 0;
    // A zero in front is enough, because values() reads each text only up to its first zero.
    s[0] = n[0] = u[0] = 0;
    tz.timestamp = tz.offset_hours = tz.offset_minutes = 0;
    free_objects();
  }

  // The values as one can compare them.
  std::vector<std::string> values() const {
    // Numbers are compared by their bytes, so a double must come back with exactly the same bits,
    // and not merely close to them.
    const auto number = [](auto value) {
      return std::string(reinterpret_cast<const char*>(&value), sizeof value);
    };
    // The view ends at the first zero, so whatever an older, longer text left behind it does not
    // count.
    const auto text = [](const std::vector<WChar>& from) {
      const std::u16string_view view(from.data());
      return std::string(reinterpret_cast<const char*>(view.data()), 2 * view.size());
    };
    // Moments are compared in whole milliseconds, as fractions of a day may lose their last digits
    // on the way: 45000.123456 days become 3888010666598.
    const auto milliseconds = [](double d) { return std::to_string(std::llround(d * 86'400'000)); };
    // The size is asked for first, to make room; the second call takes it as the capacity and
    // writes it again.
    int32_t size = 0;
    EXPECT_EQ(GX_shape_get_binary_size(shape, &size), GXE_SUCCESS);
    std::string geometry(size, '\0');
    EXPECT_EQ(GX_shape_as_binary(shape, size, &size, reinterpret_cast<uint8_t*>(geometry.data())),
              GXE_SUCCESS);
    // The order must be that of kColumns, since indicators and failure messages use one index for
    // both.
    std::vector<std::string> result = {
        number(i16),
        number(i32),
        number(i64),
        number(f32),
        number(f64),
        text(s),
        text(n),
        text(u),
        milliseconds(date),
        milliseconds(tz.timestamp) + " " + std::to_string(tz.offset_hours) + " " +
            std::to_string(tz.offset_minutes),
        {blob.blob_buffer, static_cast<size_t>(blob.blob_length)},
        {clob.clob_buffer, static_cast<size_t>(clob.clob_length)},
        {reinterpret_cast<char*>(nclob.nclob_buffer), static_cast<size_t>(nclob.nclob_length)},
        geometry};
    // A null hides whatever its variable holds, so leftovers there cannot cause a difference,
    // while an empty text stays distinct from a null.
    for (int i = 0; i < kCount; ++i)
      if (indicators[i] == GX_VALUE_NULL) result[i] = "NULL";
    return result;
  }

  // Must agree with the number of entries in values() and in kColumns; the arrays of indicators
  // and column definitions are sized by it.
  static constexpr int kCount = 14;
  int16_t i16 = 0;
  int32_t i32 = 0;
  int64_t i64 = 0;
  float f32 = 0;
  double f64 = 0, date = 0;
  std::vector<WChar> s, n, u;
  GX_DBTIMESTAMPTZINFO tz{};
  GX_BLOB_INFO blob{};
  GX_CLOB_INFO clob{};
  GX_NCLOB_INFO nclob{};
  // Owned by the row from its constructor to its destructor. The pointer itself never changes, so
  // it can be bound once and filled by many fetches.
  GX_SHAPE* shape = nullptr;
  uint16_t indicators[kCount];

 private:
  // Takes buffers made by fill_objects() as well as those handed out by the stream. Setting the
  // structs to zero makes a second call harmless, as free ignores a null pointer.
  void free_objects() {
    free(blob.blob_buffer);
    free(clob.clob_buffer);
    free(nclob.nclob_buffer);
    blob = {}, clob = {}, nclob = {};
  }
};

// Setters and getters differ only in the type of their last argument.
using Access = int32_t (*)(GX_STREAM*, int16_t, void*);
// Value is deduced from the last parameter of the function, and the untyped pointer is cast back
// to it. The compiler cannot check that the pointer really leads to such a value; the pairs in
// kColumns must see to that.
template <class Value>
int32_t call(int32_t (*function)(GX_STREAM*, int16_t, Value*), GX_STREAM* stream, int16_t column,
             void* value) {
  return function(stream, column, static_cast<Value*>(value));
}
// With the library's function as a template argument, each instance is a plain function of type
// Access, so setters and getters of different types fit into one table.
template <auto kFunction>
int32_t access(GX_STREAM* stream, int16_t column, void* value) {
  return call(kFunction, stream, column, value);
}

// All that the loops need to know about one column. The same place serves bindings, setters and
// getters, so a value is found in one way whichever road it takes.
struct Column {
  const char16_t* name;
  int32_t type, size;
  void* (*place)(Row&);
  Access set, get;
};
// Entry i is column i + 1 of the stream. Texts and shapes give the pointer they hold, the others
// the address of the member. One name has letters beyond ASCII, a space and a quotation mark, so
// that names must be quoted and converted correctly too.
const Column kColumns[Row::kCount] = {
    {u"i16", GX_INT16_TYPE, 0, [](Row& r) -> void* { return &r.i16; },
     access<GX_stream_set_smallint>, access<GX_stream_get_smallint>},
    {u"i32", GX_INT32_TYPE, 0, [](Row& r) -> void* { return &r.i32; },
     access<GX_stream_set_integer>, access<GX_stream_get_integer>},
    {u"i64", GX_INT64_TYPE, 0, [](Row& r) -> void* { return &r.i64; }, access<GX_stream_set_int64>,
     access<GX_stream_get_int64>},
    {u"f32", GX_FLOAT32_TYPE, 0, [](Row& r) -> void* { return &r.f32; },
     access<GX_stream_set_float>, access<GX_stream_get_float>},
    {u"f64", GX_FLOAT64_TYPE, 0, [](Row& r) -> void* { return &r.f64; },
     access<GX_stream_set_double>, access<GX_stream_get_double>},
    {u"text", GX_STRING_TYPE, kLongText, [](Row& r) -> void* { return r.s.data(); },
     access<GX_stream_set_stringW>, access<GX_stream_get_stringW>},
    {u"größe \"", GX_NSTRING_TYPE, 100, [](Row& r) -> void* { return r.n.data(); },
     access<GX_stream_set_nstring>, access<GX_stream_get_nstring>},
    {u"uuid", GX_UUID_TYPE, 0, [](Row& r) -> void* { return r.u.data(); },
     access<GX_stream_set_uuidW>, access<GX_stream_get_uuidW>},
    {u"date", GX_DATE_TYPE, 0, [](Row& r) -> void* { return &r.date; },
     access<GX_stream_set_oledate>, access<GX_stream_get_oledate>},
    {u"moment", GX_TIMESTAMP_TZ, 0, [](Row& r) -> void* { return &r.tz; },
     access<GX_stream_set_timestamptz>, access<GX_stream_get_timestamptz>},
    {u"blob", GX_BLOB_TYPE, 0, [](Row& r) -> void* { return &r.blob; }, access<GX_stream_set_blob>,
     access<GX_stream_get_blob>},
    {u"clob", GX_CLOB_TYPE, 0, [](Row& r) -> void* { return &r.clob; }, access<GX_stream_set_clobW>,
     access<GX_stream_get_clobW>},
    {u"nclob", GX_NCLOB_TYPE, 0, [](Row& r) -> void* { return &r.nclob; },
     access<GX_stream_set_nclob>, access<GX_stream_get_nclob>},
    {u"shape", GX_GEOMETRY_TYPE, 0, [](Row& r) -> void* { return r.shape; },
     access<GX_stream_set_shape>, access<GX_stream_get_shape>},
};

// Scripts that are written from either side, with marks, and with characters of two units.
const char16_t* const kScripts[] = {
    u"Zürich Łódź Đà Nẵng",
    u"Αθήνα Київ Երևան თბილისი",
    u"القاهرة ירושלים تهران",
    u"नई दिल्ली ঢাকা தமிழ் ไทย ພາສາລາວ မြန်မာ",
    u"北京 東京 서울 ᠮᠣᠩᠭᠣᠯ አዲስ አበባ",
    u"𐍈𐌰𐌹 𠮷野家 😀👩‍🚀 \U0010FFFD",
    u"\ufeffa\u0301 \u200f\u202e\ufffd '\"\\%_;--\n\t",
};

// Adds to the store a coordinate reference that outlives the connection, and a way to open the
// store again in the middle of a test.
class Road : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure inside the base only returns from there, so it has to be passed on for this
    // function to stop as well.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(GX_coordref_create(&coordref_), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e9), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_z(coordref_, -1000, 1000), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_m(coordref_, -1000, 1000), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_coordref_free(coordref_);
    Store::TearDown();
  }
  // The stream goes before the connection it belongs to. Store::SetUp is named in full because a
  // virtual call would run the fixture's own SetUp, which would make a second coordinate reference
  // and, in EveryType, the table once more.
  void reopen() {
    ASSERT_EQ(GX_stream_free(stream_), GXE_SUCCESS);
    GX_connection_free(handle_);
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  }

  GX_COORDREF* coordref_ = nullptr;
};

// Nil is among them, since shapes without any points are written too. The fixtures add the flags
// for precision, heights and the like.
constexpr uint32_t kAnyShape = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK |
                               GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK |
                               GX_MULTIPART_TYPE_MASK;

// --- Every type ---

class EveryType : public Road {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Road::SetUp());
    KOB_ONLY_SQLITE("the library makes no columns of moments with a zone there");
    // Zeroed, because copy() below adds no closing zero to the names.
    GX_COLUMN_DEF columns[Row::kCount] = {};
    for (int i = 0; i < Row::kCount; ++i) {
      std::u16string_view(kColumns[i].name).copy(columns[i].column_name, 129);
      columns[i].kob_type = kColumns[i].type;
      columns[i].size = kColumns[i].size;
      // The first row is null in every column.
      columns[i].nulls_allowed = 1;
      // The pointers lead to string literals and so stay valid. The same list names the columns
      // for writing and for reading, which keeps their numbers equal on both sides.
      names_.push_back(kColumns[i].name);
    }
    ASSERT_EQ(GX_table_createW(handle_, u"every type", Row::kCount, columns, nullptr), GXE_SUCCESS);
    ASSERT_EQ(make_layer(u"every type", kAnyShape | GX_HIGH_PRECISION_MASK, coordref_),
              GXE_SUCCESS);
    // Rows can be made only here, as their shapes need the coordinate reference that Road::SetUp
    // creates.
    for (auto& row : rows_) row = std::make_unique<Row>(coordref_);
    prepare_rows();
  }

  // Row 0 is all nulls, row 1 holds the least values and empty texts, row 2 the greatest and
  // longest, and one row follows for each script. The shape of row 1 stays as it was created.
  void prepare_rows() {
    std::fill(rows_[0]->indicators, rows_[0]->indicators + Row::kCount, GX_VALUE_NULL);
    Row& least = *rows_[1];
    least.i16 = INT16_MIN, least.i32 = INT32_MIN, least.i64 = INT64_MIN;
    // The smallest positive float; if it were rounded to zero on the way, the comparison by bytes
    // would show it.
    least.f32 = std::numeric_limits<float>::denorm_min();
    least.f64 = std::numeric_limits<double>::lowest();
    least.date = -657434;  // the year 100
    // Hours and minutes are kept with signs of their own and compared apart: this moment reads
    // "-108000000 -9 30".
    least.tz.timestamp = -1.25, least.tz.offset_hours = -9, least.tz.offset_minutes = 30;
    least.fill(u"", u"", u"{00000000-0000-0000-0000-000000000000}");
    // The length is given because a view made from the literal alone would end before the zero
    // byte and be empty.
    least.fill_objects(std::string_view("\0", 1), u"a");
    Row& greatest = *rows_[2];
    greatest.i16 = INT16_MAX, greatest.i32 = INT32_MAX, greatest.i64 = INT64_MAX;
    greatest.f32 = std::numeric_limits<float>::max(), greatest.f64 = 0.1;
    greatest.date = 2958465.999;  // the last second of the year 9999
    greatest.tz.timestamp = 45000.123456, greatest.tz.offset_hours = 14;
    // This letter is one unit in UTF-16 but two bytes in UTF-8, so 60,000 characters can take
    // 120,000 bytes, and a limit counted in bytes would cut them.
    const std::u16string longest(kLongText, u'ß');
    greatest.fill(longest, longest.substr(0, 100), u"{FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF}");
    // Each character is two bytes here, so these clobs are 400,000 bytes long.
    greatest.fill_objects(std::string(300'000, '\xff'), std::u16string(200'000, u'字'));
    EXPECT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", greatest.shape),
              GXE_SUCCESS);
    for (size_t i = 0; i < std::size(kScripts); ++i) {
      Row& row = *rows_[3 + i];
      row.fill(kScripts[i], kScripts[i], u"{01234567-89AB-CDEF-0123-456789ABCDEF}");
      row.fill_objects("x", kScripts[i]);
      // The point differs from script to script, from (0, -1) to (6, -1), so rows that change
      // places are noticed by their shapes as well.
      const GX_POINT point{static_cast<double>(i), -1};
      EXPECT_EQ(GX_shape_generate_point(1, &point, nullptr, nullptr, row.shape), GXE_SUCCESS);
    }
  }

  // Binds or sets each value straight from the prepared rows. They belong to the fixture, so the
  // bound addresses stay valid until the stream is closed, even when rows are gathered in blocks.
  void write(bool bound, bool buffered) {
    Row current(coordref_);
    ASSERT_EQ(GX_stream_insert_tableW(stream_, u"every type", Row::kCount, names_.data()),
              GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    for (auto& row : rows_) {
      for (int16_t i = 0; i < Row::kCount; ++i) {
        const Column& column = kColumns[i];
        // A null is told in two ways: a binding points to the indicator, while a setter gets a
        // null pointer instead of the place.
        const bool is_null = row->indicators[i] == GX_VALUE_NULL;
        void* place = column.place(*row);
        // Bindings are taken anew, so that each row can stay where it is.
        ASSERT_EQ(bound ? GX_stream_bind_input_columnW(stream_, i + 1, place, &row->indicators[i])
                        : column.set(stream_, i + 1, is_null ? nullptr : place),
                  GXE_SUCCESS)
            << i;
      }
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }

  void expect_rows(bool bound) {
    Row read(coordref_);
    // An array of its own, because the list of tables takes pointers to characters that are not
    // const.
    WChar table[] = u"every type";
    WChar* tables[] = {table};
    const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
    ASSERT_EQ(GX_stream_queryW(stream_, Row::kCount, names_.data(), &construct), GXE_SUCCESS);
    // Without bound the loop does not run at all. One binding serves every fetch, as all rows are
    // read into the same variables.
    for (int16_t i = 0; bound && i < Row::kCount; ++i)
      ASSERT_EQ(GX_stream_bind_output_columnW(stream_, i + 1, kColumns[i].place(read),
                                              &read.indicators[i]),
                GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    for (size_t number = 0; number < std::size(rows_); ++number) {
      // Must come before the fetch, which already fills bound variables. It also frees the objects
      // received with the row before.
      read.forget();
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS) << number;
      // The getters report a null by their status; turning that into an indicator lets values()
      // treat both ways of reading alike.
      for (int16_t i = 0; !bound && i < Row::kCount; ++i) {
        const int32_t status = kColumns[i].get(stream_, i + 1, kColumns[i].place(read));
        read.indicators[i] = status == GXE_NULL_VALUE ? GX_VALUE_NULL : GX_VALUE_PRESENT;
        if (status != GXE_NULL_VALUE) ASSERT_EQ(status, GXE_SUCCESS) << number << " " << i;
      }
      const std::vector<std::string> expected = rows_[number]->values(), found = read.values();
      // EXPECT_TRUE keeps a failure short, where EXPECT_EQ would print both values, up to hundreds
      // of thousands of bytes.
      for (int i = 0; i < Row::kCount; ++i)
        EXPECT_TRUE(found[i] == expected[i]) << "row " << number << ", column " << i;
    }
    // Catches rows too many, such as those left from an earlier round.
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }

  std::vector<const WChar*> names_;
  // Pointers, since a Row can be neither copied nor made without a coordinate reference.
  std::unique_ptr<Row> rows_[3 + std::size(kScripts)];
};

// Four ways of writing, each read back in two ways. Both readings follow one reopening, so nothing
// can come from the connection that wrote.
TEST_F(EveryType, ComesBackAsItWas) {
  for (const bool bound : {false, true}) {
    for (const bool buffered : {false, true}) {
      SCOPED_TRACE(std::string(bound ? "bound" : "set") +
                   (buffered ? " in blocks" : " one by one"));
      // The table is made once for all rounds, and expect_rows() counts from the first row, so the
      // rows of the last round must go.
      ASSERT_EQ(run("DELETE FROM \"every type\""), GXE_SUCCESS);
      write(bound, buffered);
      reopen();
      for (const bool by_variables : {false, true}) expect_rows(by_variables);
    }
  }
}

// --- Large objects ---

std::string object(int64_t size) {
  std::string bytes(size, '\0');
  // The size is the seed, so the same size gives the same bytes each time. The reader can make the
  // expected object again instead of keeping it.
  uint32_t state = static_cast<uint32_t>(size);
  // Only whole groups of four are filled, and the rest stays zero: of 5 bytes the last one is
  // zero, and an object of 1 byte is a single zero.
  for (int64_t i = 0; i + 4 <= size; i += 4) {
    // The product is meant to overflow; unsigned arithmetic wraps around at 32 bits by definition.
    state = state * 1664525 + 1013904223;
    memcpy(bytes.data() + i, &state, 4);
  }
  return bytes;
}

// Around the sizes of a segment and of a block of rows, and far beyond.
constexpr int64_t kSizes[] = {0,       1,       59'999, 60'000,      60'001, 262'100,
                              262'144, 300'000, 5,      100'000'000, 7};

TEST_F(Road, CarriesObjectsOfAnySize) {
  ASSERT_EQ(run("CREATE TABLE objects (id INTEGER PRIMARY KEY, object blob)"), GXE_SUCCESS);
  const char* columns[] = {"id", "object"};
  // Runs on through both rounds, 1 to 11 and then 12 to 22, which keeps the key unique and gives
  // the order for reading.
  int32_t id = 0;
  GX_BLOB_INFO blob{};
  uint16_t present = GX_VALUE_PRESENT;
  for (const bool buffered : {false, true}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "objects", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    // Bound once for the whole round: the loop changes id and blob in place, and each execute
    // reads what they hold at that time.
    ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, &id, &present), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_bind_input_column(stream_, 2, &blob, &present), GXE_SUCCESS);
    for (const int64_t size : kSizes) {
      std::string bytes = object(size);
      // The bytes live only for this turn of the loop, so execute has to be done with them when it
      // returns, even if the row itself waits in a block.
      blob = {static_cast<int32_t>(size), bytes.data()};
      ++id;
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << size;
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  reopen();
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT object FROM objects ORDER BY id"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // The sizes come twice, once from each way of writing. The small ones after the large would show
  // remains of a bigger object.
  for (int i = 0; i < 2; ++i) {
    for (const int64_t size : kSizes) {
      GX_BLOB_INFO read{};
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_get_blob(stream_, 1, &read), GXE_SUCCESS) << size;
      EXPECT_TRUE(std::string_view(read.blob_buffer, read.blob_length) == object(size)) << size;
      // The buffer belongs to the caller after the getter, and a new one comes with each row.
      free(read.blob_buffer);
    }
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// --- Shapes ---

constexpr const char* kShapes[] = {
    "POINT (1 2)",
    "POINT Z (1 2 3)",
    "POINT M (1 2 4)",
    "POINT ZM (1 2 3 4)",
    "MULTIPOINT ((1 2), (3 4))",
    "MULTIPOINT ZM ((1 2 3 4), (5 6 7 8))",
    "LINESTRING (0 0, 2 2, 0 2, 2 0)",
    "LINESTRING Z (0 0 1, 2 2 2, 4 0 3)",
    "LINESTRING M (0 0 1, 2 2 2, 4 0 3)",
    "MULTILINESTRING ((0 0, 1 1), (5 5, 6 6, 7 5))",
    "MULTILINESTRING ZM ((0 0 1 2, 1 1 3 4), (5 5 5 6, 6 6 7 8))",
    "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (1 1, 1 2, 2 2, 2 1, 1 1))",
    "POLYGON ZM ((0 0 1 2, 9 0 3 4, 9 9 5 6, 0 0 1 2))",
    "MULTIPOLYGON (((0 0, 9 0, 9 9, 0 9, 0 0)), ((20 0, 29 0, 29 9, 20 9, 20 0)))",
    "MULTIPOLYGON Z (((0 0 1, 9 0 2, 9 9 3, 0 0 1)), ((20 0 4, 29 0 5, 29 9 6, 20 0 4)))",
};

struct FreeShape {
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
};
using Shape = std::unique_ptr<GX_SHAPE, FreeShape>;

class Shapes : public Road {
 protected:
  Shape shape() {
    GX_SHAPE* made = nullptr;
    EXPECT_EQ(GX_shape_create(coordref_, &made), GXE_SUCCESS);
    return Shape(made);
  }
  std::vector<Shape> all_shapes() {
    std::vector<Shape> shapes;
    // Appends an empty shape and returns its bare pointer. That stays good while the vector grows,
    // because only the owners are moved, not the shapes.
    const auto add = [&] { return shapes.emplace_back(shape()).get(); };
    add();  // nil
    for (const char* text : kShapes) EXPECT_EQ(GX_shape_generate_from_text(text, add()), 0) << text;
    const GX_POINT points[] = {{0, 0}, {1, 1}, {2, 0}, {5, 5}, {6, 6}};
    // The second part starts at point 3, so the five points make one line of three points and one
    // of two.
    const int32_t parts[] = {0, 3};
    EXPECT_EQ(GX_shape_generate_simple_line(3, 1, nullptr, points, nullptr, nullptr, add()), 0);
    EXPECT_EQ(GX_shape_generate_simple_line(5, 2, parts, points, nullptr, nullptr, add()), 0);
    const GX_KOBPOINT centre{10, 20, 30, 40};
    EXPECT_EQ(GX_shape_generate_circle(points, 5, 40, add()), 0);
    EXPECT_EQ(GX_shape_generate_ellipseZM(&centre, 5, 3, 30, 40, 1, 1, add()), 0);
    EXPECT_EQ(GX_shape_generate_wedge(points, 10, 80, 5, 2, 40, add()), 0);
    GX_ANNO* anno = nullptr;
    EXPECT_EQ(GX_anno_create(&anno), 0);
    EXPECT_EQ(GX_anno_set_text(anno, "Straße 😀"), 0);
    EXPECT_EQ(GX_shape_generate_from_text("POINT (7 7)", add()), 0);
    EXPECT_EQ(GX_shape_set_anno(shapes.back().get(), anno), 0);
    // The shape is still read after this, so the test relies on it having an annotation of its
    // own.
    GX_anno_free(anno);
    return shapes;
  }
  // Once one by one, and once in blocks.
  void write(const std::vector<Shape>& shapes) {
    // No id is given: expect() sorts by it and so needs the database to number the rows in the
    // order of writing.
    const char* columns[] = {"shape"};
    for (const bool buffered : {false, true}) {
      ASSERT_EQ(GX_stream_insert_table(stream_, "shapes", 1, columns), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
      for (const Shape& shape : shapes) {
        ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape.get()), GXE_SUCCESS);
        ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      }
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    }
  }
  // All are read into one record, which must not keep anything of the shape before.
  void expect(const std::vector<Shape>& shapes) {
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM shapes ORDER BY id"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    const Shape read = shape();
    // The shapes were written twice in the same order, so the remainder finds the right one: with
    // 5 shapes, record 7 is compared with shape 2.
    for (size_t i = 0; i < 2 * shapes.size(); ++i) {
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS) << i;
      ASSERT_EQ(GX_stream_get_shape(stream_, 1, read.get()), GXE_SUCCESS) << i;
      EXPECT_TRUE(bytes_of(read.get()) == bytes_of(shapes[i % shapes.size()].get())) << i;
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  static std::string bytes_of(const GX_SHAPE* shape) {
    int32_t size = 0;
    EXPECT_EQ(GX_shape_get_binary_size(shape, &size), 0);
    std::string bytes(size, '\0');
    EXPECT_EQ(GX_shape_as_binary(shape, size, &size, reinterpret_cast<uint8_t*>(bytes.data())), 0);
    // Zeroed and appended in full, 510 bytes, also when there is no annotation, so that one lost
    // or left over from the shape before makes a difference.
    WChar text[255] = u"";
    if (GX_shape_has_anno(shape)) EXPECT_EQ(GX_anno_get_textW(shape->anno, text), 0);
    return bytes + std::string(reinterpret_cast<char*>(text), sizeof text);
  }
};

TEST_F(Shapes, OfEveryTypeComeBack) {
  for (const int bits : {32, 64}) {
    // Set before all_shapes() is called, so the layer and its shapes share one scale and precision
    // in each round.
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, bits == 64 ? 1e9 : 1e6), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_precision(coordref_, bits), GXE_SUCCESS);
    for (const bool high : {false, true}) {
      SCOPED_TRACE(std::to_string(bits) + (high ? " bits with heights" : " bits"));
      ASSERT_EQ(run("CREATE TABLE shapes (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
      const uint32_t flags = kAnyShape | GX_MEASURE_MASK | GX_ANNO_MASK | GX_CAD_MASK |
                             (bits == 64 ? GX_HIGH_PRECISION_MASK : 0) | (high ? GX_3D_MASK : 0);
      ASSERT_EQ(make_layer(u"shapes", flags, coordref_), GXE_SUCCESS);
      std::vector<Shape> shapes = all_shapes();
      // PostGIS has no circles, only their points.
      if (!kob::test::TestStore::is_sqlite())
        std::erase_if(shapes, [](const Shape& s) { return GX_shape_is_parametric(s.get()); });
      // A column of shapes with heights gives them to all.
      std::erase_if(shapes, [&](const Shape& s) { return high != !!GX_shape_is_3D(s.get()); });
      write(shapes);
      reopen();
      expect(shapes);
      // The next round creates a table of the same name with other flags, which would fail if this
      // one were still there.
      ASSERT_EQ(GX_table_deleteW(handle_, u"shapes"), GXE_SUCCESS);
    }
  }
}

}  // namespace

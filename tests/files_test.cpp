// Export files: a table goes out with all it has and comes back the same; nothing is lost in
// silence.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/support/store.h"
#include "tests/support/test_shape.h"

namespace {

using kob::testing::shape;
using kob::testing::text_of;

// The fixture describes one export file, roads.kbx in the test's folder, by file_ and layer_.
// Tests write through stream_, close the stream and then the file, and open it again to read. A
// file counts as complete only once GX_file_close has succeeded.
class Files : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    ASSERT_EQ(GX_fileinfo_set_name(file_, name_.c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT, ""), 0);
    reference_ = kob::testing::coordref(1000, 32632);
    ASSERT_EQ(GX_layerinfo_create(reference_.get(), &layer_), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer_, "roads", "line"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer_, 0x1f | GX_MULTIPART_TYPE_MASK), 0);
    ASSERT_EQ(GX_layerinfo_set_3D(layer_, 1), 0);
    // The layer gets all its settings before it is handed to file_. Tests that change its flags
    // later hand it over again.
    layer_->eflags |= GX_HIGH_PRECISION_MASK;
    ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer_), 0);
  }
  // Freed before the store is closed, in the opposite order of SetUp.
  void TearDown() override {
    GX_fileinfo_free(file_);
    GX_layerinfo_free(layer_);
    Store::TearDown();
  }
  static GX_COLUMN_DEF_A column(const char* name, int32_t type, int32_t size = 0) {
    GX_COLUMN_DEF_A column{};
    // The struct is zeroed and one byte is left out of the copy, so the name ends with a zero even
    // if it is cut.
    std::strncpy(column.column_name, name, sizeof column.column_name - 1);
    column.kob_type = type;
    column.size = size;
    column.nulls_allowed = 1;
    return column;
  }
  // In the order of all_columns(). The numbers in write and read are places in this list, counted
  // from 1: "id" is 2, "line" 14 and "area" 15. The shapes have to stay last, since a table is
  // first created without the last two columns.
  static constexpr const char* kNames[] = {"small", "id",   "large", "single", "real",
                                           "name",  "wide", "date",  "uuid",   "bytes",
                                           "text",  "note", "xml",   "line",   "area"};
  static std::vector<GX_COLUMN_DEF_A> all_columns() {
    return {column("small", GX_INT16_TYPE),      column("id", GX_INT32_TYPE),
            column("large", GX_INT64_TYPE),      column("single", GX_FLOAT32_TYPE),
            column("real", GX_FLOAT64_TYPE),     column("name", GX_STRING_TYPE, 20),
            column("wide", GX_NSTRING_TYPE, 20), column("date", GX_DATE_TYPE),
            column("uuid", GX_UUID_TYPE, 38),    column("bytes", GX_BLOB_TYPE),
            column("text", GX_CLOB_TYPE),        column("note", GX_NCLOB_TYPE),
            column("xml", GX_XML_TYPE),          column("line", GX_SHAPE_TYPE),
            column("area", GX_SHAPE_TYPE)};
  }
  // Leaves file_ open for writing and stream_ ready to take rows for all columns.
  void create() {
    const std::vector<GX_COLUMN_DEF_A> columns = all_columns();
    ASSERT_EQ(GX_file_create(file_, static_cast<int16_t>(columns.size()), columns.data()), 0);
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, std::size(kNames), kNames), 0);
  }
  // Row n; the odd ones have nothing but their number, and these shapes.
  void write(int32_t n, const GX_SHAPE* line_of_row = nullptr,
             const GX_SHAPE* area_of_row = nullptr) {
    // The number is set for odd rows too, so that read can tell which row it has got.
    ASSERT_EQ(GX_stream_set_integer(stream_, 2, &n), 0);
    const bool is_empty = n % 2;
    const int16_t small = -7;
    // Too large for 32 bits, so a value that was cut on the way would be seen.
    const int64_t large = int64_t{1} << 40;
    const float single = 1.5f;
    // Most thirds have no exact form in binary, so a detour through a shorter text or a float
    // would change the last digits.
    const double real = n / 3.0, date = 40000 + n;
    WChar text[] = u"Zürich ünd Ω", note[] = u"Ω🎈";
    // It starts with a zero byte, so only the given length can tell where it ends.
    const GX_BLOB_INFO bytes = {5, const_cast<char*>("\0\1\2\3\4")};
    // The length counts bytes: the text has 12 units of two bytes each, without the closing zero.
    const GX_CLOB_INFO clob = {24, reinterpret_cast<char*>(text)};
    // Three units for two characters, as the second one needs a surrogate pair: 6 bytes.
    const GX_NCLOB_INFO nclob = {6, note};
    GX_XMLDOC* document = nullptr;
    ASSERT_EQ(GX_xmldoc_create(&document), 0);
    // Nine bytes in UTF-8, where the ü takes two.
    ASSERT_EQ(GX_xmldoc_set_text(document, 9, "<a>ü</a>"), 0);
    const auto line = shape("LINESTRING Z (1 1 5, 2 2 6, 3 1 7)", reference_.get()),
               area = shape("POLYGON Z ((0 0 1, 9 0 1, 9 9 1, 0 9 1, 0 0 1))", reference_.get());
    // A null pointer stores NULL. Odd rows pass it for each column but the number and the shapes,
    // and for these as well unless the caller gave some.
    const int32_t set[] = {
        GX_stream_set_smallint(stream_, 1, is_empty ? nullptr : &small),
        GX_stream_set_int64(stream_, 3, is_empty ? nullptr : &large),
        GX_stream_set_float(stream_, 4, is_empty ? nullptr : &single),
        GX_stream_set_double(stream_, 5, is_empty ? nullptr : &real),
        GX_stream_set_stringW(stream_, 6, is_empty ? nullptr : u"Zürich"),
        GX_stream_set_nstring(stream_, 7, is_empty ? nullptr : u"東京  "),
        GX_stream_set_oledate(stream_, 8, is_empty ? nullptr : &date),
        GX_stream_set_uuid(stream_, 9,
                           is_empty ? nullptr : "{00112233-4455-6677-8899-AABBCCDDEEFF}"),
        GX_stream_set_blob(stream_, 10, is_empty ? nullptr : &bytes),
        GX_stream_set_clobW(stream_, 11, is_empty ? nullptr : &clob),
        GX_stream_set_nclob(stream_, 12, is_empty ? nullptr : &nclob),
        GX_stream_set_xml(stream_, 13, is_empty ? nullptr : document),
        GX_stream_set_shape(stream_, 14, is_empty ? line_of_row : line.get()),
        GX_stream_set_shape(stream_, 15, is_empty ? area_of_row : area.get())};
    // The distance from the start of the array tells which call failed. Column 2 isn't in it, so
    // index 0 is column 1 and index 4 is column 6.
    for (const int32_t& status : set) EXPECT_EQ(status, 0) << &status - set;
    // Freed before the row is executed, so the test also demands that the value set above no
    // longer depends on the document.
    GX_xmldoc_free(document);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  // Fetches the next row and expects it to be the one that write(n) made, so the calls must follow
  // the order of writing.
  void read(int32_t n) {
    ASSERT_EQ(GX_stream_fetch(stream_), 0) << n;
    const bool is_empty = n % 2;
    int32_t id = -1;
    EXPECT_EQ(GX_stream_get_integer(stream_, 2, &id), 0);
    EXPECT_EQ(id, n);
    int16_t small = 0;
    // Of an odd row, only the first column is checked for NULL.
    ASSERT_EQ(GX_stream_get_smallint(stream_, 1, &small), is_empty ? GXE_NULL_VALUE : 0);
    if (is_empty) return;
    int64_t large = 0;
    float single = 0;
    double real = 0, date = 0;
    // Room for 20 units, or for the 38 of a UUID in braces, and the closing zero.
    WChar name[21], wide[21], uuid[39];
    // All three are declared as blobs and cast where a getter wants another type, so that one loop
    // can free them.
    GX_BLOB_INFO bytes{}, clob{}, nclob{};
    const int32_t got[] = {
        GX_stream_get_int64(stream_, 3, &large),
        GX_stream_get_float(stream_, 4, &single),
        GX_stream_get_double(stream_, 5, &real),
        GX_stream_get_stringW(stream_, 6, name),
        GX_stream_get_nstring(stream_, 7, wide),
        GX_stream_get_oledate(stream_, 8, &date),
        GX_stream_get_uuidW(stream_, 9, uuid),
        GX_stream_get_blob(stream_, 10, &bytes),
        GX_stream_get_clobW(stream_, 11, reinterpret_cast<GX_CLOB_INFO*>(&clob)),
        GX_stream_get_nclob(stream_, 12, reinterpret_cast<GX_NCLOB_INFO*>(&nclob))};
    // Here the array begins with column 3 and leaves none out, so the column is the index plus 3.
    for (const int32_t& status : got) EXPECT_EQ(status, 0) << &status - got;
    EXPECT_EQ(small, -7);
    EXPECT_EQ(large, int64_t{1} << 40);
    EXPECT_EQ(single, 1.5f);
    EXPECT_EQ(real, n / 3.0);
    EXPECT_EQ(date, 40000 + n);
    EXPECT_EQ(std::u16string(name), u"Zürich");
    // Written with two blanks at the end, which files do not keep.
    EXPECT_EQ(std::u16string(wide), u"東京");
    EXPECT_EQ(std::u16string(uuid), u"{00112233-4455-6677-8899-AABBCCDDEEFF}");
    // Compared by length, since a comparison up to the first zero byte would see nothing.
    EXPECT_EQ(std::string(bytes.blob_buffer, bytes.blob_length), std::string("\0\1\2\3\4", 5));
    EXPECT_EQ(clob.blob_length, 24);
    EXPECT_EQ(std::u16string(reinterpret_cast<const WChar*>(nclob.blob_buffer), 3), u"Ω🎈");
    // The getters allocate these buffers, and the caller has to release them with free.
    for (GX_BLOB_INFO* object : {&bytes, &clob, &nclob}) free(object->blob_buffer);
    GX_XMLDOC* document = nullptr;
    ASSERT_EQ(GX_xmldoc_create(&document), 0);
    EXPECT_EQ(GX_stream_get_xml(stream_, 13, document), 0);
    EXPECT_EQ(std::string(document->text, document->length), "<a>ü</a>");
    GX_xmldoc_free(document);
    const auto line = shape(), area = shape();
    EXPECT_EQ(GX_stream_get_shape(stream_, 14, line.get()), 0);
    EXPECT_EQ(GX_stream_get_shape(stream_, 15, area.get()), 0);
    EXPECT_EQ(text_of(line),
              text_of(shape("LINESTRING Z (1 1 5, 2 2 6, 3 1 7)", reference_.get())));
    EXPECT_EQ(text_of(area),
              text_of(shape("POLYGON Z ((0 0 1, 9 0 1, 9 9 1, 0 9 1, 0 0 1))", reference_.get())));
  }
  // The stream is closed before the file, and only then can the file be opened for reading.
  void write_rows(int32_t count) {
    create();
    for (int32_t n = 0; n < count; ++n) write(n);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(GX_file_close(file_), 0);
  }

  // With a column of numbers and one of texts.
  void create_small(const char* number, const char* text) {
    const GX_COLUMN_DEF_A columns[] = {column(number, GX_INT32_TYPE),
                                       column(text, GX_STRING_TYPE, 20)};
    ASSERT_EQ(GX_file_create(file_, 2, columns), 0);
  }
  void insert(std::vector<const char*> names) {
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, static_cast<int16_t>(names.size()),
                                         names.data()),
              0);
  }
  // Opens the file too and leaves it open, so a test that calls it twice has to close stream and
  // file in between.
  void query(std::vector<const char*> names) {
    ASSERT_EQ(GX_file_open(file_), 0);
    ASSERT_EQ(
        GX_stream_query_from_file(stream_, file_, static_cast<int16_t>(names.size()), names.data()),
        0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  std::string bytes() const {
    std::ifstream file(name_, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // folder_ belongs to the base class and so exists before this member is initialised.
  const std::string name_ = folder_.file("roads.kbx");
  GX_FILEINFO* file_ = nullptr;
  GX_LAYERINFO* layer_ = nullptr;
  kob::testing::Coordref reference_;
};

TEST_F(Files, KeepAllThatATableHas) {
  write_rows(4);
  int32_t status = 0;
  // Existence is told twice, by the result 1 and by a status that is not 0 although nothing
  // failed.
  EXPECT_EQ(GX_file_exist(file_, &status), 1);
  EXPECT_EQ(status, GXE_EXTERNAL_FILE_EXISTS);
  const GX_COLUMN_DEF_A one = column("id", GX_INT32_TYPE);
  // An existing file is not overwritten, and the rows read below show that it is still whole.
  EXPECT_EQ(GX_file_create(file_, 1, &one), GXE_EXTERNAL_FILE_EXISTS);
  GX_FILEINFO* other = nullptr;  // knows nothing but the name, without its ending
  ASSERT_EQ(GX_fileinfo_create(&other), 0);
  ASSERT_EQ(GX_fileinfo_set_name(other, folder_.file("roads").c_str()), 0);
  ASSERT_EQ(GX_fileinfo_set_type(other, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT, ""), 0);
  ASSERT_EQ(GX_file_open(other), 0);
  EXPECT_EQ(GX_file_open(other), GXE_OUT_OF_SEQUENCE);
  // This description was told only name and type, so the columns and the third dimension can come
  // from nowhere but the file.
  EXPECT_EQ(other->num_columns, 15);
  EXPECT_TRUE(GX_layerinfo_is_3D(&other->layer));
  ASSERT_EQ(GX_stream_query_from_file(stream_, other, std::size(kNames), kNames), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  for (int32_t n = 0; n < 4; ++n) read(n);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);

  // Some of the columns, named in another case.
  const char* some[] = {"ID", "AREA"};
  ASSERT_EQ(GX_file_close(other), 0);
  ASSERT_EQ(GX_file_open(other), 0);
  ASSERT_EQ(GX_stream_query_from_file(stream_, other, 2, some), 0);
  ASSERT_EQ(GX_file_close(other), 0);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_OUT_OF_SEQUENCE);  // closed under the stream
  GX_stream_close(stream_, 1);
  GX_fileinfo_free(other);
  // The store still answers.
  EXPECT_EQ(run("CREATE TABLE t (n int32)"), 0);
}

// The values of a row, bound to the stream that reads them and to the one that writes them.
class PassedRow {
 public:
  // All values are made here, before pass binds their addresses. Were the vector to grow later,
  // the streams would write into freed memory.
  PassedRow(const std::vector<GX_COLUMN_DEF_A>& columns, const GX_COORDREF* reference) {
    for (const GX_COLUMN_DEF_A& column : columns) {
      Value& value = values_.emplace_back();
      value.type = column.kob_type;
      if (value.type == GX_SHAPE_TYPE) value.shape = shape(nullptr, reference);
      if (value.type == GX_XML_TYPE) EXPECT_EQ(GX_xmldoc_create(&value.document), 0);
    }
  }
  // The releases stand here and not in a destructor of Value, so a value that moves when the
  // vector grows is not released twice. Buffers that were never filled are null, which free
  // accepts.
  ~PassedRow() {
    for (Value& value : values_) {
      GX_xmldoc_free(value.document);
      free(value.object.blob_buffer);
    }
  }
  // Gives the number of rows.
  int pass(GX_STREAM* from, GX_STREAM* to) {
    for (size_t i = 0; i < values_.size(); ++i) {
      const auto number = static_cast<int16_t>(i + 1);
      Value& value = values_[i];
      // The indicator is shared as well, so a NULL that was fetched is written as NULL, whatever
      // the buffer still holds from the row before.
      EXPECT_EQ(GX_stream_bind_output_columnW(from, number, value.data(), &value.indicator), 0);
      EXPECT_EQ(GX_stream_bind_input_columnW(to, number, value.data(), &value.indicator), 0);
    }
    EXPECT_EQ(GX_stream_execute(from), 0);
    int rows = 0;
    int32_t status = 0;
    // Any status but 0 ends the loop. The check behind it tells the end of the rows from a failure
    // on the way.
    while (!(status = GX_stream_fetch(from))) {
      EXPECT_EQ(GX_stream_execute(to), 0) << rows;
      ++rows;
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(from, 1), 0);
    EXPECT_EQ(GX_stream_close(to, 1), 0);
    return rows;
  }

 private:
  struct Value {
    int32_t type = 0;
    uint16_t indicator = GX_VALUE_NULL;
    // Aligned for numbers of 8 bytes. The longest text is a UUID with its closing zero, 39 units.
    alignas(8) WChar plain[40] = {};  // a number or a text
    GX_BLOB_INFO object{};
    kob::testing::Shape shape;
    GX_XMLDOC* document = nullptr;

    // The constructor makes a shape or a document only for columns of these types, so their
    // presence already tells the type.
    void* data() {
      const bool is_object = type == GX_BLOB_TYPE || type == GX_CLOB_TYPE || type == GX_NCLOB_TYPE;
      if (shape) return shape.get();
      if (document) return document;
      return is_object ? static_cast<void*>(&object) : plain;
    }
  };
  std::vector<Value> values_;
};

// The rows go from a table through a file to a table in another store, and then SQL compares both
// tables.
TEST_F(Files, TakeATableToAnotherStore) {
  const std::vector<GX_COLUMN_DEF_A> columns = all_columns();
  const auto count = static_cast<int16_t>(columns.size());
  const auto make_table = [&](GX_CONNECTION* store) {
    // Without the last two columns, which are the shapes; GX_layer_create adds them, one layer for
    // each.
    ASSERT_EQ(GX_table_create(store, "roads", count - 2, columns.data(), ""), 0);
    for (const char* name : {"line", "area"}) {
      ASSERT_EQ(GX_layerinfo_set_spatial_column(layer_, "roads", name), 0);
      ASSERT_EQ(GX_layer_create(store, layer_, 0, 0), 0);
    }
  };
  // Some shapes below carry measures or a note, which the tables and the file must both allow.
  layer_->eflags |= GX_MEASURE_MASK | GX_ANNO_MASK;
  ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer_), 0);
  make_table(handle_);
  ASSERT_EQ(GX_stream_insert_table(stream_, "roads", count, kNames), 0);
  for (int32_t n = 0; n < 4; ++n) write(n);
  // A curve, a shape with a note, and one with all ordinates.
  const auto circle = shape(nullptr, reference_.get()), note = shape(nullptr, reference_.get()),
             way = shape("MULTILINESTRING ZM ((1 1 5 0, 2 2 6 1), (7 7 1 2, 8 8 2 3))",
                         reference_.get());
  const GX_POINT middle = {5, 5};
  const double height = 7;
  ASSERT_EQ(GX_shape_generate_circle(&middle, 3, 20, circle.get()), 0);
  ASSERT_EQ(GX_shape_generate_point(1, &middle, &height, nullptr, note.get()), 0);
  const auto anno = kob::testing::anno();
  ASSERT_EQ(GX_anno_set_text(anno.get(), "Straße 1"), 0);
  ASSERT_EQ(GX_shape_set_anno(note.get(), anno.get()), 0);
  // Odd numbers, so that write takes the given shapes and leaves the rest NULL. With the four rows
  // above that makes 6.
  write(5, way.get(), circle.get());
  write(7, note.get(), way.get());
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  PassedRow row(columns, reference_.get());
  // A second stream, because stream_ still reads the table while this one writes the file.
  GX_STREAM* file_stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &file_stream), 0);
  char table[] = "roads";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, count, kNames, &construct), 0);
  ASSERT_EQ(GX_file_create(file_, count, columns.data()), 0);
  ASSERT_EQ(GX_stream_insert_into_file(file_stream, file_, count, kNames), 0);
  // The passed rows are counted on both ways, so a lost row is noticed before any value is
  // compared.
  EXPECT_EQ(row.pass(stream_, file_stream), 6);
  ASSERT_EQ(GX_file_close(file_), 0);

  const std::string other_path = folder_.file("other.db");
  GX_CONNECTION* other = nullptr;
  GX_STREAM* other_stream = nullptr;
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + other_path).c_str(), nullptr, nullptr,
                                 nullptr, &error, &other),
            0);
  ASSERT_EQ(GX_stream_create(other, &other_stream), 0);
  make_table(other);
  ASSERT_EQ(GX_file_open(file_), 0);
  ASSERT_EQ(GX_stream_query_from_file(file_stream, file_, count, kNames), 0);
  ASSERT_EQ(GX_stream_insert_table(other_stream, "roads", count, kNames), 0);
  EXPECT_EQ(row.pass(file_stream, other_stream), 6);
  // The streams go before the connection to which one of them belongs.
  GX_stream_free(file_stream);
  GX_stream_free(other_stream);
  GX_connection_free(other);

  if (!kob::test::TestStore::is_sqlite()) return;  // who can't be asked for the rows of both
  EXPECT_EQ(run(("ATTACH '" + other_path + "' AS other").c_str()), 0);
  for (const std::string name : kNames) {
    // Blanks at the end of national strings are not stored in files.
    const std::string values = "SELECT id, " + (name == "wide" ? "rtrim(wide)" : name) + " FROM ";
    // EXCEPT leaves the rows of the first table that have no equal in the second, and it takes two
    // NULLs for equal. The id is part of each row, so a value that got into the wrong row counts
    // as a difference.
    const std::string sql =
        "SELECT count(*) FROM (" + values + "main.roads EXCEPT " + values + "other.roads)";
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    int64_t differ = -1;
    EXPECT_EQ(GX_stream_get_int64(stream_, 1, &differ), 0);
    EXPECT_EQ(differ, 0) << name;
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

// Whoever cuts or changes a file gets a status, and never a row that was not there.
TEST_F(Files, TellWhatIsDamaged) {
  write_rows(3);
  // The local name hides the method, so the call needs its class.
  const std::string bytes = Files::bytes();
  // Made with a length, since one of the eight bytes is zero.
  ASSERT_EQ(bytes.substr(0, 8), std::string("KOBX\3\0\2\12", 8));
  std::string reason;
  // Puts content in the place of the file and reads it as far as it goes. The result is the number
  // of rows; end gets the status that stopped the reading, which is GXE_STREAM_FINISHED if the
  // reader saw no damage.
  const auto count_rows = [&](const std::string& content, int32_t* end) {
    // The temporary stream ends with this statement, so all bytes are written before the file is
    // opened.
    std::ofstream(name_, std::ios::binary).write(content.data(), content.size());
    *end = GX_file_open(file_);
    if (*end) return 0;
    const auto line = shape(), area = shape();
    int rows = 0;
    *end = GX_stream_query_from_file(stream_, file_, std::size(kNames), kNames);
    if (!*end) *end = GX_stream_execute(stream_);
    for (; !*end && !(*end = GX_stream_fetch(stream_)); ++rows) {
      // The shapes are read as well, so that damaged ones are decoded too. Their status doesn't
      // matter here.
      GX_stream_get_shape(stream_, 14, line.get());
      GX_stream_get_shape(stream_, 15, area.get());
    }
    GX_ERROR_A error{};
    // Asked for before the stream is closed, while the error is still that of the last call. If
    // the file could not even be opened, reason keeps its old text.
    GX_stream_get_ext_error(stream_, &error);
    reason = error.err_msg2;
    GX_stream_close(stream_, 1);
    GX_file_close(file_);
    return rows;
  };
  int32_t end = 0;
  EXPECT_EQ(count_rows(bytes, &end), 3);
  EXPECT_EQ(end, GXE_STREAM_FINISHED);
  int whole_rows = 0;
  for (size_t length = 0; length < bytes.size(); ++length) {
    const int rows = count_rows(bytes.substr(0, length), &end);
    // The last row is cut at each of these lengths, so at most two of the three may appear.
    EXPECT_LE(rows, 2);
    // A cut exactly between two rows leaves a file that looks whole, and only there may the
    // reading end as if nothing were missing.
    whole_rows += end == GXE_STREAM_FINISHED;
    EXPECT_NE(end, 0);
  }
  EXPECT_EQ(whole_rows, 3);  // the ends of the schema and of two rows
  // The reason is that of the last round, where just one byte is missing.
  EXPECT_EQ(reason, "the file ends within a row: the rest is missing");
  // Every third byte is changed, to keep the test short. The XOR changes any byte: 0x4B becomes
  // 0x88. Some changes leave a file that can still be read, so what counts is that the reading
  // comes to an end.
  for (size_t i = 0; i < bytes.size(); i += 3) {
    std::string changed = bytes;
    changed[i] = static_cast<char>(changed[i] ^ 0xC3);
    count_rows(changed, &end);
    EXPECT_NE(end, 0) << i;
  }
}

TEST_F(Files, TellOfAFullDisk) {
  const GX_COLUMN_DEF_A name = column("name", GX_STRING_TYPE, 20);
  const char* names[] = {"name"};
  ASSERT_EQ(GX_file_create(file_, 1, &name), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  // The limit on the size of files stands in for a full disk. The hard limit stays, so that the
  // old value can be set again.
  const rlimit small{100'000, before.rlim_max};
  // Without this the signal would end the process; ignored, it lets the write fail with an error.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  int32_t status = 0;
  // 20,000 rows of 20 characters are at least 400,000 bytes, four times the limit. A buffer may
  // hide the error for some rows, so the row at which it appears is not checked.
  for (int n = 0; n < 20000 && !status; ++n) {
    ASSERT_EQ(GX_stream_set_string(stream_, 1, "twenty characters..."), 0);
    status = GX_stream_execute(stream_);
  }
  EXPECT_EQ(status, GXE_FAILED);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  // The failure is told again on closing, for a client that looked only at this status.
  EXPECT_EQ(GX_file_close(file_), GXE_FAILED);
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
}

// The note is half a character. It comes behind what the row has else, and more than a buffer
// holds.
TEST_F(Files, HaveNothingOfARefusedRow) {
  ASSERT_EQ(GX_layerinfo_set_anno(layer_, 1), 0);
  ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer_), 0);
  const GX_COLUMN_DEF_A columns[] = {column("n", GX_INT32_TYPE), column("bytes", GX_BLOB_TYPE),
                                     column("note", GX_SHAPE_TYPE)};
  ASSERT_EQ(GX_file_create(file_, 3, columns), 0);
  insert({"n", "bytes", "note"});
  const auto note = shape("POINT Z (1 1 1)", reference_.get());
  const auto anno = kob::testing::anno();
  // The first half of a surrogate pair alone, which has no form in another encoding.
  ASSERT_EQ(GX_anno_set_textW(anno.get(), std::u16string(1, 0xD83C).c_str()), 0);
  ASSERT_EQ(GX_shape_set_anno(note.get(), anno.get()), 0);
  // Long enough that part of the row may have left the buffer before the note is refused.
  std::string long_text(200'000, 'x');
  const GX_BLOB_INFO bytes = {static_cast<int32_t>(long_text.size()), long_text.data()};
  for (int32_t n = 0; n < 6; ++n) {
    const bool is_refused = n % 2;
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    ASSERT_EQ(GX_stream_set_blob(stream_, 2, &bytes), 0);
    ASSERT_EQ(GX_stream_set_shape(stream_, 3, is_refused ? note.get() : nullptr), 0);
    ASSERT_EQ(GX_stream_execute(stream_), is_refused ? GXE_CODEPAGE_CONVERSION : 0);
  }
  GX_stream_close(stream_, 1);
  EXPECT_EQ(GX_file_close(file_), 0);
  query({"n"});
  // The even rows must follow each other directly. If something of a refused row had stayed in the
  // file, the next number would be read from the wrong place.
  for (const int32_t n : {0, 2, 4}) {
    int32_t got = -1;
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
    EXPECT_EQ(got, n);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// Half a file would pass for a whole one. The folder is what a killed process left.
TEST_F(Files, AreThereWhenTheyAreClosed) {
  // The remains lie in the folder in which this file is about to be made, and they must neither
  // count as the file nor get in the way.
  const std::string work = folder_.write("roads.kbx_work/kob-file", "half");
  int32_t status = 0;
  EXPECT_EQ(GX_file_exist(file_, &status), 0);
  create_small("n", "text");
  // From now on the name is taken, although nothing stands there until the file is closed.
  EXPECT_EQ(GX_file_exist(file_, &status), 1);
  EXPECT_FALSE(std::filesystem::exists(name_));
  GX_FILEINFO* other = nullptr;
  ASSERT_EQ(GX_fileinfo_create(&other), 0);
  ASSERT_EQ(GX_fileinfo_duplicate(file_, other), 0);
  // Refused because of the name, before anyone cares that no columns are given.
  EXPECT_EQ(GX_file_create(other, 0, nullptr), GXE_EXTERNAL_FILE_EXISTS);
  GX_fileinfo_free(other);
  // Even so, closing must put the file where it was created for, and not go by the name in the
  // description at that time.
  EXPECT_EQ(GX_fileinfo_set_name(file_, ""), 0);  // by which nobody could find it
  EXPECT_EQ(GX_file_close(file_), 0);
  EXPECT_TRUE(std::filesystem::exists(name_));
  // The folder goes on closing, together with what was left in it.
  EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(work).parent_path()));
}

TEST_F(Files, KeepDaysOfAnyCentury) {
  // Day 0 is 30 December 1899. Before it the fraction still counts forward, so -1.25 is six
  // o'clock on the 29th. 2958466 is the first day of the year 10000. The fractions are halves and
  // quarters, exact in binary, so the values can be compared for equality.
  const double days[] = {-700000, -25567.75, -1.25, 0, 0.5, 2958466, 1e9};
  const GX_COLUMN_DEF_A day = column("day", GX_DATE_TYPE);
  ASSERT_EQ(GX_file_create(file_, 1, &day), 0);
  insert({"day"});
  for (const double value : days) {
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &value), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  query({"day"});
  for (const double value : days) {
    double got = -1;
    ASSERT_EQ(GX_stream_fetch(stream_), 0) << value;
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &got), 0);
    EXPECT_EQ(got, value);
  }
}

// Those of 3.0.0 and 3.0.1 had them in a form that nobody knows.
TEST_F(Files, HaveNoDatesInOldVersions) {
  const GX_COLUMN_DEF_A day = column("day", GX_DATE_TYPE);
  const double date = 40000;
  ASSERT_EQ(GX_file_create(file_, 1, &day), 0);
  insert({"day"});
  ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &date), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  std::string old = bytes();
  // The byte at 6 is the last part of the version in the head of the file, 2 as it was written;
  // with 1 the file says that it is of 3.0.1. The file can still be opened and queried, and only
  // the fetch of the row fails.
  old[6] = 1;
  std::ofstream(name_, std::ios::binary) << old;
  query({"day"});
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_FAILED);
}

TEST_F(Files, GoOneWay) {
  const int32_t n = 1;
  create_small("n", "text");
  const char* names[] = {"n"};
  // Accepted for a file that is being written; the execute is what refuses it.
  ASSERT_EQ(GX_stream_query_from_file(stream_, file_, 1, names), 0);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_OUT_OF_SEQUENCE);
  GX_stream_close(stream_, 1);
  insert({"n"});
  ASSERT_EQ(GX_file_close(file_), 0);
  ASSERT_EQ(GX_file_open(file_), 0);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_OUT_OF_SEQUENCE);  // opened anew under the stream
  GX_stream_close(stream_, 1);
  // The other way round the refusal comes at once, as the file is open for reading.
  EXPECT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), GXE_OUT_OF_SEQUENCE);
}

// The rows have to stand in the file in the order of the executes, whichever stream they came
// through.
TEST_F(Files, TakeRowsOfSeveralStreams) {
  GX_STREAM* other = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &other), 0);
  create_small("n", "text");
  insert({"text", "n"});
  const char* names[] = {"n"};
  ASSERT_EQ(GX_stream_insert_into_file(other, file_, 1, names), 0);
  for (int32_t n = 0; n < 4; ++n) {
    GX_STREAM* stream = n % 2 ? other : stream_;
    // The number is a place in the stream's own list of names: n is second for stream_ and first
    // for the other. Row 2 sets column 2 of stream_, row 3 sets column 1 of the other.
    ASSERT_EQ(GX_stream_set_integer(stream, n % 2 ? 1 : 2, &n), 0);
    if (stream == stream_) ASSERT_EQ(GX_stream_set_string(stream, 1, "even"), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
  }
  // This ends one of the streams while the file is still open, and the rows it wrote must stay.
  GX_stream_free(other);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  query({"n", "text"});
  for (int32_t n = 0; n < 4; ++n) {
    int32_t got = -1;
    char text[21] = "";
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
    EXPECT_EQ(got, n);
    // The other stream doesn't name the text, so its rows have NULL there.
    EXPECT_EQ(GX_stream_get_string(stream_, 2, text), n % 2 ? GXE_NULL_VALUE : 0);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

TEST_F(Files, TellColumnsApartByCase) {
  const GX_COLUMN_DEF_A columns[] = {column("ID", GX_INT32_TYPE), column("id", GX_INT32_TYPE)};
  ASSERT_EQ(GX_file_create(file_, 2, columns), 0);
  const int32_t upper = 1, lower = 2;
  // The reverse of the order in the file, so going by place instead of by name would swap the
  // values.
  insert({"id", "ID"});
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &lower), 0);
  ASSERT_EQ(GX_stream_set_integer(stream_, 2, &upper), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  // An exact match has to win over one in another case: "ID" must give 1 even though "id" would
  // match as well.
  for (const auto& [name, value] : {std::pair{"id", lower}, {"ID", upper}}) {
    int32_t got = 0;
    query({name});
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
    EXPECT_EQ(got, value) << name;
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
}

// Texts in the code page of old machines, and a column of rasters, whose pixels no file has.
TEST_F(Files, ComeFromElsewhere) {
  create_small("r", "text");
  insert({"text"});
  ASSERT_EQ(GX_stream_set_string(stream_, 1, "Zürich"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  std::string old = bytes();
  const std::string column("r\0\0\0\0\0\0\2", 8), text = "Zürich";
  // Checked first, since the positions are used below to change bytes in place.
  ASSERT_NE(old.find(column), old.npos);
  ASSERT_NE(old.find(text), old.npos);
  // The last of the eight bytes searched for holds the type of the column. The row gives r no
  // value, so there are no pixels to read.
  old[old.find(column) + 7] = GX_RASTER_TYPE;
  // The ü takes two bytes in UTF-8 and one, 0x81, in the old code page. The exclamation mark fills
  // up the seven bytes, so that the stored length still fits.
  old.replace(old.find(text), text.size(), "Z\x81rich!");
  std::ofstream(name_, std::ios::binary) << old;
  query({"r", "text"});
  char got[21] = "";
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_string(stream_, 2, got), 0);
  EXPECT_EQ(std::string(got), "Zürich!");
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// Standard input or output, which is a file for as long as this lives.
class Redirected {
 public:
  Redirected(int standard, const std::string& path, int flags)
      : standard_(standard), before_(dup(standard)) {
    const int file = open(path.c_str(), flags, 0600);
    // Afterwards the standard descriptor refers to the file by itself, and the number that open
    // gave is no longer needed.
    dup2(file, standard);
    close(file);
  }
  ~Redirected() {
    // Flushed while the file is still in place, so that what was printed meanwhile doesn't appear
    // on the real output later.
    std::fflush(stdout);
    dup2(before_, standard_);
    close(before_);
  }

 private:
  const int standard_, before_;
};

TEST_F(Files, AreStandardInputAndOutput) {
  ASSERT_EQ(GX_fileinfo_set_name(file_, "-"), 0);
  // What the test runner has printed but not yet flushed would otherwise get into the file among
  // the rows.
  std::fflush(stdout);
  {
    // The block ends the redirection before the same file is opened as input. O_CREAT is needed,
    // as nothing has made the file yet.
    const Redirected output(STDOUT_FILENO, name_, O_CREAT | O_WRONLY);
    create_small("n", "text");
    insert({"n"});
    for (int32_t n = 0; n < 2; ++n) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
  const Redirected input(STDIN_FILENO, name_, O_RDONLY);
  query({"n"});
  for (int32_t n = 0; n < 2; ++n) EXPECT_EQ(GX_stream_fetch(stream_), 0) << n;
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  GX_stream_close(stream_, 1);
  EXPECT_EQ(GX_file_close(file_), 0);
}

TEST_F(Files, AreNoPipes) {
  // Opening a pipe to read waits until somebody writes, so a plain open would hang here. The call
  // has to give a status instead.
  ASSERT_EQ(mkfifo(name_.c_str(), 0600), 0);  // nobody writes there
  EXPECT_EQ(GX_file_open(file_), GXE_FAILED);
}

TEST_F(Files, RefuseWhatTheyCannotHold) {
  int16_t columns = 5;
  GX_COLUMN_DEF* described = nullptr;
  EXPECT_EQ(GX_file_describeW(file_, &columns, &described), GXE_COLUMN_NOT_FOUND);
  // The count is set to 0 even though the call fails, so a loop over the columns does nothing.
  EXPECT_EQ(columns, 0);
  const GX_COLUMN_DEF_A raster = column("r", GX_RASTER_TYPE), moment = column("m", GX_TIMESTAMP_TZ);
  EXPECT_NE(GX_file_create(file_, 1, &raster), 0);
  EXPECT_EQ(GX_file_create(file_, 1, &moment), GXE_INVALID_COLUMN_TYPE);
  // A refused column must leave no file behind.
  EXPECT_FALSE(std::filesystem::exists(name_));
  // This description is already set up as an export file with its layer. NeedAPluginForParquet
  // shows that a new one takes the type.
  EXPECT_EQ(GX_fileinfo_set_type(file_, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""),
            GXE_ANNO_CAD_NOT_REMOVABLE);
  EXPECT_EQ(GX_file_open(file_), GXE_EXTERNAL_FILE_NOT_FOUND);
  // Nothing was opened or created successfully, so there is nothing to close.
  EXPECT_EQ(GX_file_close(file_), GXE_NULL_POINTER);
  int64_t count = 0;
  EXPECT_EQ(GX_file_get_row_count(file_, &count), GXE_NOT_IMPLEMENTED);
}

TEST_F(Files, NeedAPluginForParquet) {
  Dl_info library{};
  // The address of a function of the library leads to the path from which it was loaded, and the
  // plugin is looked for in the same folder.
  ASSERT_NE(dladdr(reinterpret_cast<const void*>(&GX_file_open), &library), 0);
  const auto folder = std::filesystem::path(library.dli_fname).parent_path();
  if (std::filesystem::exists(folder / "zuruvovori.so")) GTEST_SKIP() << "it is installed";
  GX_FILEINFO* parquet = nullptr;
  ASSERT_EQ(GX_fileinfo_create(&parquet), 0);
  ASSERT_EQ(GX_fileinfo_set_name(parquet, name_.c_str()), 0);
  ASSERT_EQ(GX_fileinfo_set_type(parquet, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""), 0);
  // The four bytes with which a Parquet file begins. The file is there, so the failure below isn't
  // that of a missing one.
  std::ofstream(name_) << "PAR1";
  const GX_COLUMN_DEF_A one = column("id", GX_INT32_TYPE);
  int32_t status = 0;
  int64_t count = 0;
  testing::internal::CaptureStderr();
  EXPECT_EQ(GX_file_open(parquet), GXE_FAILED);
  // The message has to tell the user which command helps, as the status alone says only that it
  // failed.
  EXPECT_NE(testing::internal::GetCapturedStderr().find("./run parquet"), std::string::npos);
  EXPECT_EQ(GX_file_create(parquet, 1, &one), GXE_FAILED);
  EXPECT_EQ(GX_file_exist(parquet, &status), 0);
  // Metadata only goes into the description, so it is accepted without the plugin; the copy that
  // would use it fails.
  EXPECT_EQ(GX_fileinfo_add_metadata_pair(parquet, u"USE_IN_MEMORY_CACHE", u"false"), 0);
  EXPECT_EQ(GX_fileinfo_copy_to_mmvl(parquet, u"store.mapvault", u"t"), GXE_FAILED);
  EXPECT_NE(GX_file_get_row_count(parquet, &count), 0);
  EXPECT_NE(GX_file_close(parquet), 0);
  GX_fileinfo_free(parquet);
}

}  // namespace

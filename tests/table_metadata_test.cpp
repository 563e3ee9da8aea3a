// A table is described, and made again from its description.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Holds one description, table_, for the whole test. get() fills it from the database, columns()
// and key() turn it into text, and the tests change it and make a new table from it. It is reused
// between calls, so what an earlier call put there can still be in it.
class TableMetadata : public kob::test::Store {
 protected:
  static bool is_sqlite() { return kob::test::TestStore::is_sqlite(); }
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(GX_table_metadata_create(&table_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_table_metadata_free(table_);
    Store::TearDown();
  }
  // Each with all that is told of it.
  std::vector<std::string> columns() {
    // Starts below zero, so a call that fails without writing it leaves the loop nothing to do.
    int32_t count = -1;
    GX_COLUMN_METADATA** list = nullptr;
    EXPECT_EQ(GX_table_metadata_get_columns(table_, &count, &list), GXE_SUCCESS);
    std::vector<std::string> result;
    for (int32_t i = 0; i < count; ++i) {
      const GX_COLUMN_METADATA& c = *list[i];
      // value is read only when has_default is set; without a default it may still be null.
      char name[129], *value = nullptr;
      int32_t has_default = 0, is_virtual = 0;
      EXPECT_EQ(GX_column_metadata_get_name(&c, name), GXE_SUCCESS);
      EXPECT_EQ(GX_column_metadata_get_default_value(&c, &has_default, &is_virtual, &value),
                GXE_SUCCESS);
      // Name and type number come first, and the rest only where it is set. A required varchar(20)
      // named "b c" with the default it's becomes "b c 5/20 not null default it's".
      std::string text = name + (" " + std::to_string(c.kob_type));
      if (c.precision) text += "/" + std::to_string(c.precision);
      if (!c.nulls_allowed) text += " not null";
      if (c.unique) text += " unique";
      if (c.auto_incrementing) text += " counts";
      // A computed column shows its expression after "=", any other its default after "default".
      if (has_default) text += (is_virtual ? " = " : " default ") + std::string(value);
      if (c.shape_types) text += " " + std::to_string(c.shape_types);
      // The text above has its own copy by now.
      GX_column_metadata_free_default_value(value);
      result.push_back(text);
    }
    GX_table_metadata_free_columns(count, list);
    return result;
  }
  // Gives the key columns in the order of the key, which need not be that of the table. The name
  // of the key is left to TellsTheNameOfTheKey.
  std::vector<std::string> key() {
    char name[160] = "";
    int32_t count = -1;
    char** list = nullptr;
    EXPECT_EQ(GX_table_metadata_get_primary_key(table_, name, &count, &list), GXE_SUCCESS);
    const std::vector<std::string> names(list, list + count);
    GX_table_metadata_free_pk_column_names(count, list);
    return names;
  }
  // Replaces the wanted parts of table_; others can keep what an earlier call left there.
  int32_t get(const char* table, int32_t wanted = GX_TABLE_METADATA_ALL) {
    return GX_table_metadata_get(handle_, table, wanted, table_);
  }
  // Meant to be streamed into a failing assertion, right after the call that failed, since it
  // tells of the latest error. The result is a copy, as error ends with this method.
  std::string why() {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    return error.err_msg1;
  }

  GX_TABLE_METADATA* table_ = nullptr;
};

TEST_F(TableMetadata, MakesTheTableAgain) {
  // The two databases spell these types and computed columns differently, while the expected
  // descriptions are nearly the same.
  const std::string day = is_sqlite() ? "realdate(-2)" : "date",
                    real = is_sqlite() ? "double" : "double precision",
                    twice = is_sqlite() ? "AS (a * (1 + 1))"
                                        : "GENERATED ALWAYS AS (a * (1 + 1)) STORED";
  ASSERT_EQ(
      run(("CREATE TABLE t (a integer NOT NULL, \"b c\" varchar(20) NOT NULL DEFAULT 'it''s', d " +
           day + " DEFAULT CURRENT_DATE, n " + real + " UNIQUE DEFAULT -1.5, twice int32 " + twice +
           ", PRIMARY KEY (\"b c\", a))")
              .c_str()),
      GXE_SUCCESS);
  // The first round describes t, renames the description and makes copy from it. The second
  // describes copy and expects the same, which proves that nothing was lost. It then tries to make
  // copy once more and is told that it exists.
  for (const char* name : {"t", "copy"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(get(name), GXE_SUCCESS);
    // The default 'it''s' is told as the value it's, without its SQL quotes. The key columns
    // aren't called unique, since only both together are. The 2 at the end of d comes from
    // shape_types, which this date column uses although it is no shape.
    EXPECT_THAT(columns(),
                ElementsAre("a 2 not null", "b c 5/20 not null default it's",
                            "d 7 default CURRENT_DATE 2", "n 4 unique default -1.5",
                            is_sqlite() ? "twice 2 = a * (1 + 1)" : "twice 2 = (a * (1 + 1))"));
    // The order is that of the PRIMARY KEY clause; the table has a first.
    EXPECT_THAT(key(), ElementsAre("b c", "a"));
    int32_t permissions = 0;
    EXPECT_EQ(GX_table_metadata_get_permissions(table_, &permissions), GXE_SUCCESS);
    EXPECT_EQ(permissions, 30);
    char full_name[420];
    EXPECT_EQ(GX_table_metadata_get_name(table_, full_name), GXE_SUCCESS);
    EXPECT_STREQ(full_name, name);
    ASSERT_EQ(GX_table_metadata_set_name(table_, "copy"), GXE_SUCCESS);
    EXPECT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr),
              name[0] == 't' ? GXE_SUCCESS : GXE_TABLE_EXISTS);
  }
}

TEST_F(TableMetadata, WithMoreColumnsThanCanBeSentMakesNoTable) {
  GX_COLUMN_METADATA* column = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_name(column, "n"), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_type(column, GX_INT32_TYPE), GXE_SUCCESS);
  // 32768 is one more than a signed 16-bit number can hold. The same column is repeated, so the
  // count has to be checked before the names, which are all alike.
  const std::vector<GX_COLUMN_METADATA*> columns(32768, column);
  ASSERT_EQ(GX_table_metadata_set_name(table_, "wide"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 32768, columns.data()), GXE_SUCCESS);
  // table_ is used after this, so it must not depend on the caller's columns any more.
  GX_column_metadata_free(column);
  EXPECT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_TOO_MANY_COLUMNS);
  // The refusal leaves the connection usable.
  EXPECT_EQ(run("SELECT 1"), GXE_SUCCESS);
}

TEST_F(TableMetadata, TellsTheNameOfTheKey) {
  // In the first two, x names the NOT NULL constraint and must not be taken for the name of the
  // key. A key without a name gets one made from the table name: pk_t on SQLite, t_pkey from
  // PostgreSQL itself. SQLite also takes names in brackets, which PostgreSQL doesn't.
  const std::pair<const char*, const char*> kTables[] = {
      {"CREATE TABLE t (a int32 CONSTRAINT x NOT NULL PRIMARY KEY)",
       is_sqlite() ? "pk_t" : "t_pkey"},
      {"CREATE TABLE t (a int32 CONSTRAINT x NOT NULL CONSTRAINT \"its key\" PRIMARY KEY)",
       "its key"},
      {is_sqlite() ? "CREATE TABLE t (a int32, b int32, CONSTRAINT [both] PRIMARY KEY (a, b))"
                   : "CREATE TABLE t (a int32, b int32, CONSTRAINT \"both\" PRIMARY KEY (a, b))",
       "both"},
  };
  for (const auto& [sql, name] : kTables) {
    ASSERT_EQ(run(sql), GXE_SUCCESS);
    // table_ still holds the key name of the round before, which this has to replace.
    ASSERT_EQ(get("t"), GXE_SUCCESS);
    char told[160] = "";
    int32_t count = 0;
    char** columns = nullptr;
    EXPECT_EQ(GX_table_metadata_get_primary_key(table_, told, &count, &columns), GXE_SUCCESS);
    GX_table_metadata_free_pk_column_names(count, columns);
    EXPECT_STREQ(told, name);
    // Each statement makes its own t, so the name has to be free again.
    ASSERT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
  }
}

TEST_F(TableMetadata, MakesKeysWithoutNulls) {
  GX_COLUMN_METADATA* code = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&code), GXE_SUCCESS);
  GX_column_metadata_set_name(code, "code");
  GX_column_metadata_set_type(code, GX_INT32_TYPE);
  // Allows NULL on purpose: being in the key has to win over it.
  GX_column_metadata_set_allows_nulls(code, 1);
  // Written differently from the column "code", which must be found all the same.
  const char* key = "Code";
  ASSERT_EQ(GX_table_metadata_set_name(table_, "t"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 1, &code), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_primary_key(table_, "codes", 1, &key), GXE_SUCCESS);
  GX_column_metadata_free(code);
  ASSERT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_SUCCESS);
  // SQLite would accept NULL in many primary keys unless the column is declared NOT NULL, so the
  // declaration has to be added when the table is made.
  EXPECT_EQ(run("INSERT INTO t VALUES (NULL)"), GXE_DBMS_ERROR);
  ASSERT_EQ(get("t"), GXE_SUCCESS);
  // The column keeps its own spelling, and a key of one column makes it unique.
  EXPECT_THAT(columns(), ElementsAre("code 2 not null unique"));
}

TEST_F(TableMetadata, TellsWhatHasNoTypeByItsValues) {
  KOB_ONLY_SQLITE("all columns of PostgreSQL have a type");
  // "more" has no declared type, and neither have the expressions of the view below.
  ASSERT_EQ(run("CREATE TABLE t (a int32, more AS (a + 1))"), GXE_SUCCESS);
  // The rows have to be there before the description, as the types are found from them. The row
  // with NULL tells nothing about a type, so the other one has to decide.
  ASSERT_EQ(run("INSERT INTO t VALUES (1), (NULL)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE VIEW v AS SELECT a, a * 0.5 AS half, a || 'x' AS s FROM t"), GXE_SUCCESS);
  ASSERT_EQ(get("t"), GXE_SUCCESS);
  EXPECT_THAT(columns(), ElementsAre("a 2", "more 2 = a + 1"));
  ASSERT_EQ(get("v"), GXE_SUCCESS);
  // For a = 1, half is 0.5 and s is '1x', which gives the types 4 and 5. Nothing declares a length
  // for s, so 65535 is told.
  EXPECT_THAT(columns(), ElementsAre("a 2", "half 4", "s 5/65535"));
}

// A value is never taken for SQL, nor SQL for a value.
TEST_F(TableMetadata, CopiesDefaultsAsTheyAre) {
  // Expressions stand beside texts that look like SQL, such as '1 + 1'. SQLite takes a bare word
  // and a text in double quotes as string defaults, which PostgreSQL doesn't, so d and e are
  // spelled for each.
  ASSERT_EQ(
      run(("CREATE TABLE t (id int32, a varchar(20) DEFAULT ('x' || 'y'), b int32 DEFAULT (2 * 3), "
           "c varchar(20) DEFAULT NULL, d varchar(20) DEFAULT " +
           std::string(is_sqlite() ? "word, e varchar(20) DEFAULT \"two \"\"words\""
                                   : "'word', e varchar(20) DEFAULT 'two \"words'") +
           ", f varchar(20) DEFAULT '1 + 1', g varchar(20) DEFAULT ('x' || 'z'))")
              .c_str()),
      GXE_SUCCESS);
  ASSERT_EQ(get("t"), GXE_SUCCESS);
  int32_t count = 0;
  GX_COLUMN_METADATA** list = nullptr;
  ASSERT_EQ(GX_table_metadata_get_columns(table_, &count, &list), GXE_SUCCESS);
  // list[7] is g, whose expression gives way to a plain value. It has to arrive as the text 2 * 2,
  // not as 4.
  ASSERT_EQ(GX_column_metadata_set_default_value(list[7], 0, "2 * 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, count, list), GXE_SUCCESS);
  GX_table_metadata_free_columns(count, list);
  ASSERT_EQ(GX_table_metadata_set_name(table_, "copy"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_SUCCESS);

  // Only id is given, so all the other columns show their defaults.
  ASSERT_EQ(run("INSERT INTO copy (id) VALUES (1)"), GXE_SUCCESS);
  // One NULL would make the whole concatenation NULL, so c is replaced by a word that can be seen
  // in the result.
  ASSERT_EQ(GX_stream_prepare_sql(
                stream_, "SELECT a || b || coalesce(c, 'NULL') || d || e || f || g FROM copy"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  WChar* row = nullptr;
  ASSERT_EQ(GX_stream_get_dynamic_string(stream_, 1, &row), GXE_SUCCESS);
  // In order: 'x' || 'y' gives xy, 2 * 3 gives 6, c is NULL, then come word and two "words. The
  // texts 1 + 1 and 2 * 2 have not been calculated.
  EXPECT_EQ(std::u16string(row), u"xy6NULLwordtwo \"words1 + 12 * 2");
  GX_stream_free_dynamic_string(row);
}

// A default in the words of either database, as the description of a table in the other one has it.
TEST_F(TableMetadata, TakesDefaultsOfOtherDatabases) {
  const std::string dates = is_sqlite() ? "realdate" : "timestamp",
                    bytes = is_sqlite() ? "blob" : "bytea";
  ASSERT_EQ(run(("CREATE TABLE t (id int, a varchar(20) NOT NULL DEFAULT '', b " + bytes +
                 " DEFAULT " + (is_sqlite() ? "x'00ff'" : "'\\x00ff'") + ", c " + dates +
                 " DEFAULT " + (is_sqlite() ? "(datetime('now'))" : "now()") +
                 ", d bigint DEFAULT 9223372036854775807, e " + bytes + ")")
                    .c_str()),
            GXE_SUCCESS);
  ASSERT_EQ(get("t"), GXE_SUCCESS);
  // An empty default is told as two quotes, which keeps it apart from no default at all. The bytes
  // are compared by their digits only, as their notation differs, while both ways of asking for
  // the present time become CURRENT_TIMESTAMP. The largest 64-bit number must not lose digits.
  EXPECT_THAT(columns(), ElementsAre("id 2", "a 5/20 not null default ''", HasSubstr("00ff"),
                                     "c 7 default CURRENT_TIMESTAMP",
                                     "d 11 default 9223372036854775807", "e 6"));
  int32_t count = 0;
  GX_COLUMN_METADATA** list = nullptr;
  ASSERT_EQ(GX_table_metadata_get_columns(table_, &count, &list), GXE_SUCCESS);
  // list[5] is e, which had no default. It gets one in the notation of the other database, which
  // has to be translated when the table is made.
  ASSERT_EQ(GX_column_metadata_set_default_value(list[5], 0, is_sqlite() ? "\\x01fe" : "x'01fe'"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, count, list), GXE_SUCCESS);
  GX_table_metadata_free_columns(count, list);
  ASSERT_EQ(GX_table_metadata_set_name(table_, "copy"), GXE_SUCCESS);
  // why() runs only when the assertion fails.
  ASSERT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_SUCCESS) << why();
  ASSERT_EQ(run("INSERT INTO copy (id) VALUES (1)"), GXE_SUCCESS);
  const std::string of_bytes =
      is_sqlite() ? "x'00ff' AND e = x'01fe'" : "'\\x00ff' AND e = '\\x01fe'";
  // The row counts only if each default arrived as the right value: a NULL in a, or bytes stored
  // as the text of their notation, would give 0.
  EXPECT_EQ(number(("SELECT count(*) FROM copy WHERE a = '' AND c IS NOT NULL AND d = "
                    "9223372036854775807 AND b = " +
                    of_bytes)
                       .c_str()),
            1);
}

// Clients know no type of truth, nor do the tables that they make.
TEST_F(TableMetadata, CopiesATruthAsItsNumber) {
  ASSERT_EQ(
      run("CREATE TABLE t (id integer NOT NULL PRIMARY KEY, is_new boolean DEFAULT true, is_old "
          "boolean DEFAULT false)"),
      GXE_SUCCESS);
  ASSERT_EQ(get("t"), GXE_SUCCESS);
  if (!is_sqlite())
    EXPECT_THAT(columns(),
                ElementsAre("id 2 not null unique", "is_new 2 default 1", "is_old 2 default 0"));
  ASSERT_EQ(GX_table_metadata_set_name(table_, "copy"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO copy (id) VALUES (1)"), GXE_SUCCESS);
  // PostgreSQL can't subtract booleans, so this works there only because the copy has numbers: 1 -
  // 0 is 1.
  EXPECT_EQ(number("SELECT is_new - is_old FROM copy"), 1);
  if (!is_sqlite()) return;  // where a text can't be one
  // SQLite reads TRUE as the number 1, and that is told even though the column holds text.
  ASSERT_EQ(run("CREATE TABLE words (is_new varchar(5) DEFAULT TRUE)"), GXE_SUCCESS);
  ASSERT_EQ(get("words"), GXE_SUCCESS);
  EXPECT_THAT(columns(), ElementsAre("is_new 5/5 default 1"));
}

TEST_F(TableMetadata, MakesALayerWithItsReference) {
  GX_COLUMN_METADATA *id = nullptr, *shape = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&id), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_create(&shape), GXE_SUCCESS);
  GX_column_metadata_set_name(id, "id");
  GX_column_metadata_set_type(id, GX_INT32_TYPE);
  GX_column_metadata_set_auto_increment(id, 1);
  GX_column_metadata_set_name(shape, "shape");
  GX_column_metadata_set_type(shape, GX_SHAPE_TYPE);
  GX_column_metadata_set_allows_nulls(shape, 1);
  GX_column_metadata_set_shape_types(shape, GX_POINT_TYPE_MASK | GX_3D_MASK);
  // Both lists borrow the same columns; two_shapes names one of them twice to get two spatial
  // columns.
  const GX_COLUMN_METADATA *list[] = {id, shape}, *two_shapes[] = {shape, shape};
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref, -400, -400, 1e6), GXE_SUCCESS);

  ASSERT_EQ(GX_table_metadata_set_name(table_, "places"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 2, two_shapes), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_with_metadata(handle_, table_, coordref), GXE_ONLY_ONE_SPATIAL_COLUMN);
  // Only the columns are replaced. The name set before the refused call is still there.
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 2, list), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_with_metadata(handle_, table_, coordref), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  // Read back from the stored layer, so the reference passed along with the table has reached it.
  EXPECT_EQ(layer->coordref->falsex, -400);
  GX_layerinfo_free(layer);
  ASSERT_EQ(get("places"), GXE_SUCCESS);
  // id was never told to allow NULL, and shape was.
  EXPECT_THAT(columns(), ElementsAre("id 2 not null unique counts", "shape 8 65539"));
  // No key was set: the column that counts becomes the key by itself.
  EXPECT_THAT(key(), ElementsAre("id"));

  GX_coordref_free(coordref);
  GX_column_metadata_free(id);
  GX_column_metadata_free(shape);
}

// SQLite has one kind of column that counts; what clients have room for is kept beside it.
TEST_F(TableMetadata, CountsIn64Bits) {
  GX_COLUMN_METADATA* id = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&id), GXE_SUCCESS);
  GX_column_metadata_set_name(id, "id");
  GX_column_metadata_set_type(id, GX_INT64_TYPE);
  GX_column_metadata_set_auto_increment(id, 1);
  const GX_COLUMN_METADATA* list[] = {id};
  ASSERT_EQ(GX_table_metadata_set_name(table_, "large"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 1, list), GXE_SUCCESS);
  // The case differs from the column "id" here, too.
  const char* key[] = {"ID"};
  ASSERT_EQ(GX_table_metadata_set_primary_key(table_, "its_key", 1, key), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_with_metadata(handle_, table_, nullptr), GXE_SUCCESS);
  GX_column_metadata_free(id);
  // Too large for 32 bits, so a column or a reader that cut it would give another number.
  ASSERT_EQ(run("INSERT INTO large VALUES (5000000000)"), GXE_SUCCESS);
  // The second round looks at the table after its rename. The 64-bit type has to follow it to the
  // new name, or id would be told with another type than 11.
  for (const char* name : {"large", "renamed"}) {
    ASSERT_EQ(get(name), GXE_SUCCESS);
    EXPECT_THAT(columns(), ElementsAre("id 11 not null unique counts"));
    const char* ids[] = {"id"};
    // The query takes names that aren't const, hence the copy. Ten bytes are enough for "renamed"
    // and its end; a longer name in the loop needs a larger array.
    char table[10] = "", *tables[] = {table};
    strcpy(table, name);
    const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
    int64_t number = 0;
    ASSERT_EQ(GX_stream_query(stream_, 1, ids, &from), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_int64(stream_, 1, &number), GXE_SUCCESS);
    EXPECT_EQ(number, 5'000'000'000);
    // Ends the query before the table is renamed and before the stream is used for the next round.
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // Only in the first round, where the name begins with 'l'.
    if (name[0] == 'l') ASSERT_EQ(GX_table_rename(handle_, "large", "renamed"), GXE_SUCCESS);
  }
}

TEST_F(TableMetadata, KeepsWhatIsNotAskedFor) {
  ASSERT_EQ(run("CREATE TABLE a (x int32 PRIMARY KEY, y text)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE VIEW b AS SELECT x AS z FROM a"), GXE_SUCCESS);
  EXPECT_EQ(get("a", 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(get("missing"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(get(""), GXE_TABLE_NOT_FOUND);
  ASSERT_EQ(get("a"), GXE_SUCCESS);
  // Asks for the permissions of b while table_ still describes a. That it is a view is told
  // anyway, but the key x is still that of a.
  ASSERT_EQ(get("b", GX_TABLE_METADATA_PERMISSIONS), GXE_SUCCESS);
  EXPECT_TRUE(GX_table_metadata_is_view(table_));
  EXPECT_FALSE(GX_table_metadata_is_registered(table_));
  EXPECT_THAT(key(), ElementsAre("x"));
  // Columns of another number would be read beyond their end.
  int32_t count = -1;
  GX_COLUMN_METADATA** list = nullptr;
  // a has two columns and b has one, so those of a are dropped rather than kept with the wrong
  // count.
  EXPECT_EQ(GX_table_metadata_get_columns(table_, &count, &list), GXE_NULL_POINTER);
  // Once asked for, the columns are those of b.
  ASSERT_EQ(get("b", GX_TABLE_METADATA_COLUMNS), GXE_SUCCESS);
  EXPECT_THAT(columns(), ElementsAre("z 2"));
}

TEST_F(TableMetadata, RowsAreCountedWhereThatIsCheap) {
  ASSERT_EQ(run("CREATE TABLE \"a b\" (x int32)"), GXE_SUCCESS);
  // Begins as the opposite of the expected answer, and so it does before the second call, so both
  // answers must have been written.
  int32_t is_empty = 0;
  EXPECT_EQ(GX_table_is_empty(handle_, u"a b", &is_empty), GXE_SUCCESS);
  EXPECT_EQ(is_empty, 1);
  ASSERT_EQ(run("INSERT INTO \"a b\" VALUES (1)"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_is_empty(handle_, u"a b", &is_empty), GXE_SUCCESS);
  EXPECT_EQ(is_empty, 0);
  EXPECT_EQ(GX_table_is_empty(handle_, u"missing", &is_empty), GXE_TABLE_NOT_FOUND);
  int64_t count = 0;
  // PostgreSQL estimates from statistics that a new table doesn't have yet, and on SQLite no
  // estimate is offered.
  EXPECT_EQ(GX_table_estimated_row_count(handle_, u"a b", &count),
            is_sqlite() ? GXE_NOT_IMPLEMENTED : GXE_NO_STATISTICS);
}

}  // namespace

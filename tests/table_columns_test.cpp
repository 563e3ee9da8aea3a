// Columns of tables that are there already: added, changed, renamed and dropped with the
// rows, layers and registrations that they have.
#include <gmock/gmock.h>

#include <cstring>
#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;

// Adds, alters, renames and drops columns through the client calls, then checks by plain SQL and
// by the column list what has become of the table. Each test starts with the table t that SetUp
// makes, with two rows, and mostly builds on its own earlier steps, so their order matters.
// column() fills the plain definitions; tests that need defaults or uniqueness go through column
// metadata instead. The same tests serve SQLite and PostgreSQL, with other expectations where the
// two differ.
GX_COLUMN_DEF_A column(const char* name, int32_t type, int32_t size = 0, int32_t nulls = 1) {
  GX_COLUMN_DEF_A definition{};
  // Nothing is cut off here, so the name has to fit into the field with its terminating zero.
  strcpy(definition.column_name, name);
  definition.kob_type = type;
  definition.size = size;
  definition.nulls_allowed = nulls;
  return definition;
}

class TableColumns : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    // The declaration is hard to take apart on purpose of the tests: the second column is named a
    // "b", its default has a comma and an open parenthesis, and the comment has a comma and ends
    // only at the \n. A change that works on this text has to get past all of them.
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, \"a \"\"b\"\"\" "
                  "varchar(10) DEFAULT 'x, (y' COLLATE NOCASE, -- with a comment, too\n "
                  "n int32 NOT NULL CHECK (n > 0), UNIQUE (n))"),
              GXE_SUCCESS);
    // The ids leave a gap, and AUTOINCREMENT goes on from the highest one ever used, so the next
    // row gets 8 even if row 7 has been deleted. A row added with its own n has to avoid 5 and 6,
    // as n is unique.
    ASSERT_EQ(run("INSERT INTO t VALUES (1, '12', 5), (7, '13', 6)"), GXE_SUCCESS);
  }
  int32_t add(const GX_COLUMN_DEF_A& definition) {
    return GX_table_add_column(handle_, "t", &definition);
  }
  // "name type/size", with "!" where nulls are refused.
  std::vector<std::string> columns(const char* table = "t") {
    // If the call fails and leaves the count alone, -1 keeps the loop from running over a list
    // that isn't there.
    int16_t count = -1;
    GX_COLUMNINFO** list = nullptr;
    EXPECT_EQ(GX_table_get_column_list(handle_, table, &list, &count), GXE_SUCCESS);
    std::vector<std::string> result;
    for (int16_t i = 0; i < count; ++i) {
      char name[129];
      EXPECT_EQ(GX_columninfo_get_name(list[i], name), GXE_SUCCESS);
      // The size is left out where it is 0: n gives "n 2!" and the varchar(10) gives "a "b" 5/10".
      // The first column never gets a "!", whatever is declared.
      result.push_back(name + (" " + std::to_string(list[i]->kob_type)) +
                       (list[i]->size ? "/" + std::to_string(list[i]->size) : "") +
                       // PostgreSQL says so of the ids, too.
                       (GX_columninfo_allows_nulls(list[i]) || i == 0 ? "" : "!"));
    }
    GX_table_free_column_list(count, list);
    return result;
  }
  // The record of a column as the server gives it.
  GX_COLUMNINFO info(const char* name) {
    int16_t count = 0;
    // If there is no such column, the caller gets a record of zeros and no failure. Names are
    // compared exactly, with upper and lower case.
    GX_COLUMNINFO **list = nullptr, found{};
    EXPECT_EQ(GX_table_get_column_list(handle_, "t", &list, &count), GXE_SUCCESS);
    for (int16_t i = 0; i < count; ++i) {
      char text[129];
      GX_columninfo_get_name(list[i], text);
      // The record is copied out before the list that it is in is freed.
      if (!strcmp(text, name)) found = *list[i];
    }
    GX_table_free_column_list(count, list);
    return found;
  }
};

TEST_F(TableColumns, AreAddedOfEveryType) {
  EXPECT_THAT(columns(), ElementsAre("id 2", "a \"b\" 5/10", "n 2!"));
  EXPECT_EQ(add(column("größe", GX_FLOAT64_TYPE)), GXE_SUCCESS);
  EXPECT_EQ(add(column("day", GX_DATE_TYPE, GX_SIZE_DATE_ONLY)), GXE_SUCCESS);
  EXPECT_EQ(add(column("note", GX_NSTRING_TYPE, 50)), GXE_SUCCESS);
  // Names that differ only in case count as the same.
  EXPECT_EQ(add(column("NOTE", GX_NSTRING_TYPE, 50)), GXE_COLUMN_EXISTS);
  EXPECT_EQ(add(column("must", GX_INT32_TYPE, 0, 0)), GXE_DBMS_ERROR);  // there are rows
  // A column for shapes comes with a layer, as make_layer does it in other tests, not by this
  // call.
  EXPECT_EQ(add(column("shape", GX_SHAPE_TYPE)), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(add(column("", GX_INT32_TYPE)), GXE_INVALID_COLUMN_DEFINITION);
  const GX_COLUMN_DEF_A any = column("any", GX_INT32_TYPE);
  EXPECT_EQ(GX_table_add_column(handle_, "missing", &any), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_add_column(handle_, "  ", &any), GXE_TABLE_NOT_FOUND);
  // Only the three that succeeded are here: a refused column leaves nothing behind. The day shows
  // no size, though it was given GX_SIZE_DATE_ONLY; that comes back as the flag checked below.
  EXPECT_THAT(columns(),
              ElementsAre("id 2", "a \"b\" 5/10", "n 2!", "größe 4", "day 7", "note 14/50"));
  const GX_COLUMNINFO day = info("day");
  EXPECT_TRUE(GX_columninfo_is_date_only(&day));
}

TEST_F(TableColumns, OfDaysHaveNoTime) {
  EXPECT_EQ(add(column("day", GX_DATE_TYPE, GX_SIZE_DATE_ONLY)), GXE_SUCCESS);
  EXPECT_EQ(add(column("moment", GX_DATE_TYPE)), GXE_SUCCESS);
  const char* columns[] = {"n", "day", "moment"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 3, columns), GXE_SUCCESS);
  int32_t n = 100;
  // All three are moments of one day: midnight, 06:00 and shortly before the next midnight. The
  // last shows that the time is cut off, as rounding would give the day after.
  for (const double date : {45000.0, 45000.25, 45000.999}) {  // 2023-03-15
    ++n;
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_oledate(stream_, 2, &date), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_oledate(stream_, 3, &date), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // SQLite has the day as a number, here 45000 + 2415018.5 = 2460018.5, which is what julianday
  // gives for that midnight. A time left in the column would make the comparison fail.
  const std::string date =
      kob::test::TestStore::is_sqlite() ? "julianday('2023-03-15')" : "'2023-03-15'";
  // The first 3 says that all rows have the same day, the second that the moments beside it have
  // kept their times.
  EXPECT_EQ(
      first_text("SELECT count(*) || ' ' || count(DISTINCT moment) FROM t WHERE day = " + date),
      "3 3");
}

TEST_F(TableColumns, OfTimesHaveNoDay) {
  EXPECT_EQ(add(column("hour", GX_DATE_TYPE, GX_SIZE_TIME_ONLY)), GXE_SUCCESS);
  const char* columns[] = {"n", "hour"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  int32_t n = 100;
  // A quarter of a day is 06:00. In such dates the fraction counts forward even when the day is
  // negative, so -3.25 is 06:00 of day -3 and all three give the same hour.
  for (const double date : {0.25, 45000.25, -3.25}) {
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &++n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_oledate(stream_, 2, &date), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // A time written as text by SQL has to read the same as those that were bound.
  ASSERT_EQ(run("INSERT INTO t (n, hour) VALUES (104, '06:00:00')"), GXE_SUCCESS);
  // The rows of SetUp have no hour, and n > 100 leaves them out. What remains are the four from
  // 101 to 104.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT hour FROM t WHERE n > 100"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  for (int i = 0; i < 4; ++i) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    double date = 0;
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &date), GXE_SUCCESS);
    EXPECT_EQ(date, 0.25);
  }
}

TEST_F(TableColumns, HaveDefaultsThatAreDates) {
  const struct {
    const char *name, *value;
    int32_t half;  // GX_DATE_ONLY_PARAMETER or GX_TIME_ONLY_PARAMETER, or 0
    double date;   // or 0 for one of today
  } cases[] = {{"a day", "2023-03-15", GX_DATE_ONLY_PARAMETER, 45000},
               {"an hour", "06:00:00", GX_TIME_ONLY_PARAMETER, 0.25},
               {"moment", "2023-03-15 06:00:00", 0, 45000.25},
               {"made", "CURRENT_TIMESTAMP", 0, 0},
               {"made on", "CURRENT_DATE", GX_DATE_ONLY_PARAMETER, 0}};
  // The columns are added while the two rows of SetUp are there, and a third row comes later, so
  // the defaults are tested on old rows and on a new one.
  for (const auto& c : cases) {
    GX_COLUMN_METADATA* column = nullptr;
    ASSERT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
    GX_column_metadata_set_name(column, c.name);
    GX_column_metadata_set_type(column, GX_DATE_TYPE);
    GX_column_metadata_set_allows_nulls(column, 1);
    GX_column_metadata_set_date_only(column, c.half == GX_DATE_ONLY_PARAMETER);
    GX_column_metadata_set_time_only(column, c.half == GX_TIME_ONLY_PARAMETER);
    ASSERT_EQ(GX_column_metadata_set_default_value(column, 0, c.value), GXE_SUCCESS);
    EXPECT_EQ(GX_table_add_column_with_metadata(handle_, "t", column), GXE_SUCCESS) << c.name;
    GX_column_metadata_free(column);
  }
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (1)"), GXE_SUCCESS);
  GX_TABLE_METADATA* table = nullptr;
  ASSERT_EQ(GX_table_metadata_create(&table), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_get(handle_, "t", GX_TABLE_METADATA_COLUMNS, table), GXE_SUCCESS);
  // The new columns are the last ones: of 3 + 5 = 8 columns they start at index 3.
  int32_t place = table->num_columns - static_cast<int32_t>(std::size(cases));
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The default comes back as the text that was given, CURRENT_DATE too, not as a value worked
    // out from it.
    EXPECT_EQ(std::u16string(table->columns[place++].default_value),
              std::u16string(c.value, c.value + strlen(c.value)));
    // For a default of today no fixed value can be expected, so the column only has to be later
    // than 45000, which is 2023-03-15. The others have to be equal to their date.
    double date = c.date ? c.date : 45000;
    uint16_t indicator = GX_VALUE_PRESENT;
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &date, &indicator), 0);
    const std::string sql = "SELECT count(*) FROM t WHERE \"" + std::string(c.name) + "\" " +
                            (c.date ? "=" : ">") + " ?";
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    int64_t count = 0;
    EXPECT_EQ(GX_stream_get_int64(stream_, 1, &count), GXE_SUCCESS);
    EXPECT_EQ(count, 3);  // also of rows that were there
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  GX_table_metadata_free(table);
}

TEST_F(TableColumns, AreAddedWithDefaults) {
  GX_COLUMN_METADATA* metadata = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&metadata), GXE_SUCCESS);
  // This hides the fixture's add(). All calls share one metadata object, so whatever is not set
  // again, such as whether nulls are allowed, carries over to the next column.
  const auto add = [&](const char* name, int32_t type, int32_t is_virtual, const char* value) {
    EXPECT_EQ(GX_column_metadata_set_name(metadata, name), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_set_type(metadata, type), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_set_default_value(metadata, is_virtual, value), GXE_SUCCESS);
    return GX_table_add_column_with_metadata(handle_, "t", metadata);
  };
  // The text has a quote and a whole statement in it. It must arrive as a mere value, which the
  // next line reads back letter by letter.
  EXPECT_EQ(add("quote", GX_STRING_TYPE, 0, "it's'); DROP TABLE t; --"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT quote FROM t WHERE id = 1"), "it's'); DROP TABLE t; --");
  // Setting the default succeeds, as the lambda expects; only adding the column refuses it. The
  // name is still free for the next call.
  EXPECT_EQ(add("number", GX_INT32_TYPE, 0, "1 OR 1"), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(add("number", GX_INT32_TYPE, 0, "-17"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT 'n' || number FROM t WHERE id = 1"), "n-17");
  ASSERT_EQ(GX_column_metadata_set_allows_nulls(metadata, 1), GXE_SUCCESS);
  // With is_virtual the value is an expression worked out for each row and not a constant: n is 6
  // in row 7, which gives 12. The 'n' in front makes the result a text.
  EXPECT_EQ(add("twice", GX_INT32_TYPE, 1, "n * 2"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT 'n' || twice FROM t WHERE id = 7"), "n12");
  GX_column_metadata_free(metadata);
}

// Whatever a new row gets by it can be read.
TEST_F(TableColumns, RefuseDefaultsThatTheyHaveNoRoomFor) {
  // An int16 ends at 32767, so 70000 is too much. 1.5 suits a float but no integer, while a
  // leading plus sign does no harm. The four letters of "four" fit a size of 4 exactly and not one
  // of 3.
  const struct {
    int32_t type, size;
    const char* value;
    int32_t status;
  } cases[] = {{GX_INT16_TYPE, 0, "70000", GXE_INVALID_COLUMN_VALUE},
               {GX_INT32_TYPE, 0, "1.5", GXE_INVALID_COLUMN_VALUE},
               {GX_INT32_TYPE, 0, "CURRENT_TIMESTAMP", GXE_INVALID_COLUMN_VALUE},
               {GX_INT32_TYPE, 0, "+7", GXE_SUCCESS},
               {GX_FLOAT64_TYPE, 0, "1.5", GXE_SUCCESS},
               {GX_STRING_TYPE, 3, "four", GXE_INVALID_COLUMN_VALUE},
               {GX_STRING_TYPE, 4, "four", GXE_SUCCESS},
               {GX_DATE_TYPE, 0, "soon", GXE_INVALID_COLUMN_VALUE}};
  for (const auto& c : cases) {
    GX_COLUMN_METADATA* added = nullptr;
    ASSERT_EQ(GX_column_metadata_create(&added), GXE_SUCCESS);
    // The place in the array gives each column its own name, from c0 to c7.
    GX_column_metadata_set_name(added, ("c" + std::to_string(&c - cases)).c_str());
    GX_column_metadata_set_type(added, c.type);
    GX_column_metadata_set_allows_nulls(added, 1);
    if (c.size) GX_column_metadata_set_precision(added, 0, c.size, 0);
    // The default is taken here in every case; the refusals are expected only when the column is
    // added.
    ASSERT_EQ(GX_column_metadata_set_default_value(added, 0, c.value), GXE_SUCCESS);
    EXPECT_EQ(GX_table_add_column_with_metadata(handle_, "t", added), c.status) << c.value;
    GX_column_metadata_free(added);
  }
}

TEST_F(TableColumns, TakeTheirDefaultToAnotherType) {
  ASSERT_EQ(run("CREATE TABLE s (id INTEGER PRIMARY KEY, code varchar(9) DEFAULT '7', mark "
                "varchar(9) DEFAULT 'x', size double)"),
            GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO s VALUES (1, '12', '5', 2)"), GXE_SUCCESS);
  const auto alter = [&](const char* name, int32_t type, int32_t size) {
    GX_COLUMNINFO* changed = nullptr;
    EXPECT_EQ(GX_columninfo_create(&changed), GXE_SUCCESS);
    const std::string letters(name);
    // This widens each letter and writes no terminating zero, so it relies on zeros in a new
    // record and on ASCII names.
    std::copy(letters.begin(), letters.end(), changed->column_name);
    GX_columninfo_set_type(changed, type);
    GX_columninfo_set_size(changed, size);
    GX_columninfo_set_allows_nulls(changed, 1);
    const int32_t status = GX_table_alter_column(handle_, "s", changed);
    GX_columninfo_free(changed);
    return status;
  };
  // Both the value '12' and the default '7' are numbers, so the column can change.
  EXPECT_EQ(alter("code", GX_INT16_TYPE, 0), GXE_SUCCESS);
  // The only row has '5' here, which would do. It is the default alone that stands in the way.
  EXPECT_EQ(alter("mark", GX_INT16_TYPE, 0), GXE_INVALID_COLUMN_VALUE);  // 'x' is no number
  EXPECT_EQ(alter("size", GX_STRING_TYPE, 9), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO s (id, size) VALUES (2, '3')"), GXE_SUCCESS);
  // The number 2 has become the text "2", without a decimal point.
  EXPECT_EQ(first_text("SELECT size || ' ' || code FROM s WHERE id = 1"), "2 12");
  // Row 2 was added without a code, so it has the default. That must be a number by now for 7 + 1
  // to give 8.
  EXPECT_EQ(number("SELECT code + 1 FROM s WHERE id = 2"), 8);

  ASSERT_EQ(run("CREATE VIEW marks AS SELECT mark FROM s"), GXE_SUCCESS);
  // PostgreSQL lets no column change its type while a view uses it. In SQLite a view is only a
  // stored query and doesn't hinder the change.
  EXPECT_EQ(alter("mark", GX_STRING_TYPE, 20),
            kob::test::TestStore::is_sqlite() ? GXE_SUCCESS : GXE_OBJECT_HAS_DEPENDENTS);
}

TEST_F(TableColumns, GetAnotherDefaultAndUniqueValues) {
  // Uniqueness is declared here in three ways: with the column, as a named constraint and for both
  // columns together. Taking it from one column must find the right one and leave that of the
  // pair.
  ASSERT_EQ(run("CREATE TABLE signs (id INTEGER PRIMARY KEY, code int32 UNIQUE ON CONFLICT ABORT "
                "DEFAULT -1, label varchar(9) DEFAULT ('a' || 'b') NOT NULL, CONSTRAINT one UNIQUE "
                "(label), UNIQUE (label, code))"),
            GXE_SUCCESS);
  // This index is on the same column but not unique, so it must not be taken for what makes label
  // unique.
  ASSERT_EQ(run("CREATE INDEX by_label ON signs (label)"), GXE_SUCCESS);
  const auto alter = [&](const char* column, const char* value, int32_t is_unique) {
    GX_TABLE_METADATA* table = nullptr;
    GX_COLUMN_METADATA **list = nullptr, *to = nullptr;
    // This is what the lambda returns if no column has the name.
    int32_t count = 0, status = GXE_COLUMN_NOT_FOUND;
    EXPECT_EQ(GX_table_metadata_create(&table), GXE_SUCCESS);
    EXPECT_EQ(GX_table_metadata_get(handle_, "signs", GX_TABLE_METADATA_ALL, table), GXE_SUCCESS);
    EXPECT_EQ(GX_table_metadata_get_columns(table, &count, &list), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_create(&to), GXE_SUCCESS);
    for (int32_t i = 0; i < count; ++i) {
      char name[129] = "";
      EXPECT_EQ(GX_column_metadata_get_name(list[i], name), GXE_SUCCESS);
      if (std::string_view(name) != column) continue;
      // The column is changed starting from a copy of what it is now, so only the default and the
      // uniqueness differ between the two records that are passed. Without a value the default
      // stays.
      EXPECT_EQ(GX_column_metadata_duplicate(list[i], to), GXE_SUCCESS);
      if (value) EXPECT_EQ(GX_column_metadata_set_default_value(to, 0, value), GXE_SUCCESS);
      EXPECT_EQ(GX_column_metadata_set_uniqueness(to, is_unique), GXE_SUCCESS);
      status = GX_table_alter_column_with_metadata(handle_, "signs", list[i], to);
    }
    GX_column_metadata_free(to);
    GX_table_metadata_free_columns(count, list);
    GX_table_metadata_free(table);
    return status;
  };
  EXPECT_EQ(alter("code", "7", 1), GXE_SUCCESS);
  EXPECT_EQ(alter("label", "it's", 1), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO signs (id) VALUES (1)"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT label || code FROM signs"), "it's7");
  // No code is given, so it would be 7 again, which row 1 has.
  EXPECT_EQ(run("INSERT INTO signs (label) VALUES ('b')"), GXE_DBMS_ERROR);
  EXPECT_EQ(alter("code", nullptr, 0), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO signs (label) VALUES ('b')"), GXE_SUCCESS);
  // Code may repeat by now, but label is still unique and 'b' is taken.
  EXPECT_EQ(run("INSERT INTO signs (label, code) VALUES ('b', 8)"), GXE_DBMS_ERROR);
  EXPECT_EQ(alter("label", nullptr, 0), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO signs (label, code) VALUES ('b', 8)"), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO signs (label, code) VALUES ('b', 8)"), GXE_DBMS_ERROR);  // of both
  EXPECT_EQ(alter("code", nullptr, 1), GXE_DBMS_ERROR);  // 7 is there twice
  // This leaves the codes 7 and 8, so code can be unique again.
  ASSERT_EQ(run("DELETE FROM signs WHERE id = 1"), GXE_SUCCESS);
  EXPECT_EQ(alter("code", nullptr, 1), GXE_SUCCESS);
  // The default of 7 has come through all these changes, and it is taken by the first 'b'.
  EXPECT_EQ(run("INSERT INTO signs (label) VALUES ('c')"), GXE_DBMS_ERROR);
  EXPECT_EQ(alter("code", nullptr, 0), GXE_SUCCESS);  // the index that was made for it
  EXPECT_EQ(run("INSERT INTO signs (label) VALUES ('c')"), GXE_SUCCESS);
}

TEST_F(TableColumns, GoWithTheirIndexes) {
  GX_COLUMN_METADATA* metadata = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&metadata), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_name(metadata, "key"), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_type(metadata, GX_INT32_TYPE), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_allows_nulls(metadata, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_uniqueness(metadata, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_table_add_column_with_metadata(handle_, "t", metadata), GXE_SUCCESS);
  GX_column_metadata_free(metadata);
  EXPECT_EQ(run("UPDATE t SET key = id"), GXE_SUCCESS);
  // Both rows would get the same key, so this fails only if the uniqueness asked for above is
  // really in force.
  EXPECT_NE(run("UPDATE t SET key = 1"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX two ON t (id, key)"), GXE_SUCCESS);
  // Two indexes have the column, the unique one and `two`, and neither may stand in the way. The
  // UPDATE after it shows that the table can still be written.
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "key"), GXE_SUCCESS);
  EXPECT_EQ(run("UPDATE t SET n = n + 10"), GXE_SUCCESS);

  // Here the uniqueness is part of the table's declaration. SQLite's own DROP COLUMN refuses such
  // a column, so it takes more than that statement.
  ASSERT_EQ(run("CREATE TABLE codes (id INTEGER PRIMARY KEY, code int32 UNIQUE, name varchar(9))"),
            GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO codes VALUES (3, 1, 'one')"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "codes", "code"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT id || name FROM codes"), "3one");
}

TEST_F(TableColumns, OfUuidsGiveEachRowItsOwn) {
  ASSERT_EQ(make_layer(u"t"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_add_uuid_column(handle_, "t", "uuid"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (20, 1), (21, 2)"), GXE_SUCCESS);
  // There are four rows, two from before the column and two added without a uuid. count(DISTINCT)
  // passes over nulls, so a row without a uuid would make the numbers differ as much as a repeated
  // one.
  EXPECT_EQ(first_text("SELECT count(*) || ' ' || count(DISTINCT uuid) FROM t"),
            first_text("SELECT count(*) || ' ' || count(*) FROM t"));
}

TEST_F(TableColumns, ChangeTheirTypeWithTheirValues) {
  KOB_ONLY_SQLITE("PostgreSQL gives no column a type that its condition can't compare");
  ASSERT_EQ(make_layer(u"t"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX by_text ON t (\"a \"\"b\"\"\")"), GXE_SUCCESS);
  // Only row 1 with '12' is left, and 7 remains the highest id used. The next row must still get
  // 8, which shows that the counter outlives the changes below.
  ASSERT_EQ(run("DELETE FROM t WHERE id = 7"), GXE_SUCCESS);

  GX_COLUMNINFO altered = info("a \"b\"");
  // '12' has two letters, so a size of 1 would cut it.
  EXPECT_EQ(GX_columninfo_set_size(&altered, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &altered), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(GX_columninfo_set_size(&altered, 200), GXE_SUCCESS);
  EXPECT_EQ(GX_columninfo_set_description(&altered, "Länge"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &altered), GXE_SUCCESS);
  EXPECT_EQ(GX_columninfo_set_type(&altered, GX_INT16_TYPE), GXE_SUCCESS);
  // The value '12' would make a number; the default is what can't.
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &altered), GXE_INVALID_COLUMN_VALUE);  // 'x, (y'
  EXPECT_EQ(GX_columninfo_set_type(&altered, GX_BLOB_TYPE), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &altered), GXE_INVALID_COLUMN_TYPE);

  altered = info("n");
  // Three things change at once: n allows nulls, becomes a text and gets a size.
  EXPECT_EQ(GX_columninfo_set_allows_nulls(&altered, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_columninfo_set_type(&altered, GX_STRING_TYPE), GXE_SUCCESS);
  EXPECT_EQ(GX_columninfo_set_size(&altered, 20), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &altered), GXE_SUCCESS);
  // The refused types have left no trace: the second column is still a text of 200.
  EXPECT_THAT(columns(), ElementsAre("id 2", "a \"b\" 5/200", "n 5/20", "shape 8"));

  // The rest of the table is as it was.
  EXPECT_EQ(run("INSERT INTO t (n) VALUES (NULL)"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT 'id ' || id || \"a \"\"b\"\"\" FROM t WHERE n IS NULL"),
            "id 8x, (y");
  EXPECT_EQ(
      first_text(kob::test::TestStore::is_sqlite()
                     ? "SELECT name FROM sqlite_schema WHERE type = 'index' AND name = 'by_text'"
                     : "SELECT indexname FROM pg_indexes WHERE indexname = 'by_text'"),
      "by_text");
  // The condition on n has survived the change of its type.
  EXPECT_NE(run("INSERT INTO t (n) VALUES (-1)"), GXE_SUCCESS);
  const GX_COLUMNINFO described = info("a \"b\"");
  char description[65];
  EXPECT_EQ(GX_columninfo_get_description(&described, description), GXE_SUCCESS);
  EXPECT_STREQ(description, "Länge");
}

// A new column of the name has nothing of the former one.
TEST_F(TableColumns, TakeTheirDescriptionsAlong) {
  const auto said_of = [this](const char* name) {
    // The question mark is there so that an empty description can be told from one that was never
    // written.
    char description[65] = "?";
    const GX_COLUMNINFO found = info(name);
    EXPECT_EQ(GX_columninfo_get_description(&found, description), GXE_SUCCESS) << name;
    return std::string(description);
  };
  ASSERT_EQ(add(column("amount", GX_INT32_TYPE)), GXE_SUCCESS);
  GX_COLUMNINFO count = info("amount");
  ASSERT_EQ(GX_columninfo_set_description(&count, "how many"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_alter_column(handle_, "t", &count), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename_column(handle_, "t", "amount", "count"), GXE_SUCCESS);
  EXPECT_EQ(said_of("count"), "how many");
  // This renames behind the back of the client calls, and the description has to follow all the
  // same.
  ASSERT_EQ(run("ALTER TABLE t RENAME COLUMN count TO number"), GXE_SUCCESS);
  EXPECT_EQ(said_of("number"), "how many");
  ASSERT_EQ(GX_table_drop_column(handle_, "t", "number"), GXE_SUCCESS);
  ASSERT_EQ(add(column("number", GX_INT32_TYPE)), GXE_SUCCESS);
  EXPECT_EQ(said_of("number"), "");
}

TEST_F(TableColumns, HaveDigitsBehindThePoint) {
  GX_COLUMN_DEF_A definitions[] = {column("price", GX_FLOAT64_TYPE, 12),
                                   column("count", GX_INT16_TYPE, 3)};
  // column() has no argument for the digits, so they are set afterwards.
  definitions[0].decimal_digits = 3;
  ASSERT_EQ(GX_table_create(handle_, "goods", 2, definitions, nullptr), GXE_SUCCESS);
  EXPECT_THAT(columns("goods"), ElementsAre("price 4/12", "count 1/3"));
  ASSERT_EQ(add(definitions[0]), GXE_SUCCESS);
  GX_COLUMNINFO price = info("price");
  // The list made by columns() doesn't show the digits, so they are looked up in the record.
  EXPECT_EQ(price.decimal_digits, 3);
  // Only the digits change. The size of 12 has to stay, although both belong to the same declared
  // type.
  EXPECT_EQ(GX_columninfo_set_decimal_digits(&price, 2), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &price), GXE_SUCCESS);
  price = info("price");
  EXPECT_EQ(price.size, 12);
  EXPECT_EQ(price.decimal_digits, 2);
}

// Clients are told less of a column than other programs have declared.
TEST_F(TableColumns, KeepWhatOthersDeclaredBesides) {
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  ASSERT_EQ(run("ALTER TABLE t ADD COLUMN parcel decimal(18, 0)"), GXE_SUCCESS);
  // These 18 digits are more than a double can hold exactly, which ends at about 9 * 10^15. A
  // detour through one would change the last digits.
  ASSERT_EQ(run("UPDATE t SET parcel = 123456789012345678"), GXE_SUCCESS);
  std::vector<const char*> names = {"parcel"};
  if (!is_sqlite) {
    ASSERT_EQ(run("CREATE DOMAIN house AS varchar(8) CHECK (value <> 'bad')"), GXE_SUCCESS);
    // All of these have a default, so the rows that are there get values and the columns can
    // refuse nulls below.
    ASSERT_EQ(run("ALTER TABLE t ADD COLUMN attributes jsonb DEFAULT '{}', ADD COLUMN house house "
                  "DEFAULT '5a', ADD COLUMN note text DEFAULT '', ADD COLUMN tags text[] DEFAULT "
                  "'{}', ADD COLUMN price numeric DEFAULT 0.12345678901234567890"),
              GXE_SUCCESS);
    names.insert(names.end(), {"attributes", "house", "note", "tags", "price"});
  }
  // All declared types in one text, so that a change to any of them is noticed.
  const auto declared = [&] {
    return first_text(is_sqlite ? "SELECT group_concat(type) FROM pragma_table_info('t')"
                                : "SELECT string_agg(format_type(atttypid, atttypmod), ',' ORDER "
                                  "BY attnum) FROM pg_attribute WHERE attrelid = 't'::regclass");
  };
  std::string before = declared();
  for (const char* name : names) {
    GX_COLUMNINFO column = info(name);
    // Only the nulls change. The record that goes back tells less than was declared, and the type
    // must not be rebuilt from it.
    EXPECT_EQ(GX_columninfo_set_allows_nulls(&column, 0), GXE_SUCCESS);
    EXPECT_EQ(GX_table_alter_column(handle_, "t", &column), GXE_SUCCESS) << name;
    column = info(name);
    EXPECT_FALSE(GX_columninfo_allows_nulls(&column)) << name;
  }
  EXPECT_EQ(declared(), before);

  GX_COLUMNINFO parcel = info("parcel");
  EXPECT_EQ(GX_columninfo_set_size(&parcel, 20), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &parcel), GXE_SUCCESS);
  // So many digits are a text for clients, with room for a sign.
  EXPECT_EQ(info("parcel").size, 21);
  EXPECT_EQ(first_text("SELECT 'n' || parcel FROM t WHERE id = 1"), "n123456789012345678");
  if (is_sqlite) return;
  GX_COLUMNINFO house = info("house");
  house.size = 20;
  // The size of house belongs to its domain, so the column can't be given another.
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &house), GXE_INVALID_COLUMN_TYPE);
  // Nothing but parcel has changed: its "(18,0)", six characters long, has become "(20,0)".
  EXPECT_EQ(declared(), before.replace(before.find("(18,0)"), 6, "(20,0)"));
  GX_COLUMNINFO price = info("price");
  price.size = 10, price.decimal_digits = 2;
  // The rows have 0.12345678901234567890, and two digits behind the point would lose most of it.
  EXPECT_EQ(GX_table_alter_column(handle_, "t", &price), GXE_INVALID_COLUMN_VALUE);
}

TEST_F(TableColumns, TakeTheirLayersAlong) {
  ASSERT_EQ(make_layer(u"t"), GXE_SUCCESS);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "t"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);

  // Shape is the column of the layer and id that of the registration, so each rename has to be
  // carried over to the records kept about the table.
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "shape", "place"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "id", "number"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "id", "other"), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "n", "place"), GXE_COLUMN_EXISTS);
  // The blank is the new name, while n exists. The status is the one for a missing column all the
  // same.
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "n", " "), GXE_COLUMN_NOT_FOUND);
  // The record that made the registration is filled again with what the store knows now.
  EXPECT_EQ(GX_registration_get_info(handle_, "t", registration), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(registration->rowid_column), u"number");
  GX_reginfo_free(registration);
  EXPECT_EQ(columns().back(), "place 8");

  EXPECT_EQ(GX_table_drop_column(handle_, "t", "place"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "a \"b\""), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "missing"), GXE_COLUMN_NOT_FOUND);
  // An empty name is refused as such, with another status than a name that no column has.
  EXPECT_EQ(GX_table_drop_column(handle_, "t", ""), GXE_INVALID_COLUMN_DEFINITION);
  EXPECT_THAT(columns(), ElementsAre("number 2", "n 2!"));
  // The layer has gone with its column, so no layer is left without one.
  EXPECT_EQ(first_text("SELECT 'rows' || count(*) FROM kob_layers"), "rows0");
}

}  // namespace

// Which column tells the rows of a checked table apart. A wrong one would lead repairs to other
// rows.
#include <gtest/gtest.h>

#include "base/protocol/column_record.h"
#include "base/system/dbms.h"
#include "base/system/record_tags.h"
#include "client/table/shape_check.h"
#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// Of PostgreSQL, which takes names without quotes in small letters.
class CheckedTables : public ::testing::Test {
 protected:
  // Runs describe_checked_table() against a table with these columns and a primary key of the
  // single column `key`. The script follows the order of its requests: DBMS, metadata,
  // registration, shape. The registration is answered with GXE_TABLE_NOT_REGISTERED, which is what
  // sends the search for the id column to the key.
  void describe(const std::vector<std::pair<const WChar*, int32_t>>& columns, const WChar* key) {
    std::vector<GX_COLUMN_METADATA> all;
    for (const auto& [name, type] : columns) {
      // This reference holds only for one round, since the next emplace_back() may move the
      // records.
      GX_COLUMN_METADATA& column = all.emplace_back();
      record::set_tag(&column);
      put(column.column_name, name);
      column.kob_type = type;
    }
    const auto count = static_cast<int16_t>(all.size());
    ScriptedConnection connection(
        {expects(Command::GetDbmsInfo), sends(0, int32_t{kPostgresql}, int64_t{0}),
         expects(Command::DbmsTableMetadataGet, u"t", int32_t{GX_TABLE_METADATA_ALL}),
         sends(
             0, 2, u"db", u"o", u"t", int32_t{count}, 0, 0, 0, 0, 1, u"pk", key,
             by([&](CHANLSYS* c) { return CH_write_column_metadata_list(c, all.data(), count); })),
         expects(Command::RegistrationGetByName, u"t"), sends(GXE_TABLE_NOT_REGISTERED),
         expects(Command::TableGetShapeType, u"t", u"shape"),
         sends(0, 8, 4326, 1, 2, 3, 1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0)});
    connection.state().column_names = {128, 128};
    EXPECT_EQ(describe_checked_table(connection.handle(), u"t", &table_), GXE_SUCCESS);
  }
  // Kept across calls of describe(), so a test can describe twice and see the second result
  // replace the first.
  CheckedTable table_;
};

// An exact match has to win over one in any case. A search that ignored case from the start would
// stop at "Id", the first column, for both keys.
TEST_F(CheckedTables, TellColumnsApartThatDifferInCase) {
  const std::vector<std::pair<const WChar*, int32_t>> columns = {
      {u"Id", GX_INT32_TYPE}, {u"id", GX_INT64_TYPE}, {u"shape", GX_SHAPE_TYPE}};
  describe(columns, u"id");
  EXPECT_EQ(table_.id_sql, u"id");
  EXPECT_EQ(table_.id_type, GX_INT64_TYPE);
  describe(columns, u"Id");
  // PostgreSQL would fold a bare Id to id, which here is the other column. lower("Id") differs
  // from the name, so it is quoted, while "id" above needs no quotes.
  EXPECT_EQ(table_.id_sql, u"\"Id\"");
  EXPECT_EQ(table_.id_type, GX_INT32_TYPE);
}

// The key is still taken as the id column and the description succeeds. Only the type becomes 0,
// since floating-point values aren't among those that find a row again.
TEST_F(CheckedTables, FindNoRowByARoundedKey) {
  describe({{u"k", GX_FLOAT64_TYPE}, {u"shape", GX_SHAPE_TYPE}}, u"k");
  EXPECT_EQ(table_.id_type, 0);
}

}  // namespace
}  // namespace kob

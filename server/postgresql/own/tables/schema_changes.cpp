#include "server/store/tables/schema_changes.h"

#include <map>

#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/tables/retyped_columns.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

// What refuses a transaction around it gives no table or column another name.
bool changes_schema(std::string_view sql) {
  Tokens token(sql);
  if (!token.is("ALTER") && !token.is("DROP")) return false;
  token.next();
  for (const char* beyond : {"DATABASE", "SYSTEM", "TABLESPACE", "SUBSCRIPTION"})
    if (token.is(beyond)) return false;
  while (token && !token.is("CONCURRENTLY")) token.next();
  return !token;
}

namespace {

// Those that somebody has described, or the index of their documents, by their tables and names.
// The catalogue knows nothing else of them, so their places tell what has become of each.
constexpr const char* kDescriptions[] = {"kob_columns", "kob_xml_columns"};
constexpr char kDescribed[] =
    "(SELECT table_id, column_name FROM kob_columns UNION SELECT table_id, column_name FROM "
    "kob_xml_columns) described";

class DescribedColumns {
 public:
  explicit DescribedColumns(Session& s) {
    Statement row = ask_catalogue(
        s, std::string("SELECT table_id::oid::bigint, column_name, attnum FROM ") + kDescribed +
               " JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attname = column_name AND "
               "NOT attisdropped");
    while (row.ok() && row.step()) places_[{row.number(0), row.text(1)}] = row.number(2);
  }

  int32_t follow(Session& s) const {
    for (const auto& [column, place] : lost(s)) {
      const auto& [table, name] = column;
      Statement present = s.database.prepare(
          "SELECT attname FROM pg_catalog.pg_attribute WHERE attrelid::bigint = ? AND attnum = ? "
          "AND NOT attisdropped");
      const bool is_renamed = present.bind(1, table).bind(2, place).step();
      const std::u16string new_name = is_renamed ? present.text(0) : name;
      present.reset();
      const std::string with_name = " WHERE table_id::oid::bigint = ? AND column_name = ?";
      for (const std::string entries : kDescriptions) {
        // One that another program has dropped may have left an entry with the new name.
        int32_t status = change_catalogue(s, "DELETE FROM " + entries + with_name, table, new_name);
        if (!status && is_renamed)
          status = change_catalogue(s, "UPDATE " + entries + " SET column_name = ?" + with_name,
                                    new_name, table, name);
        if (status) return status;
      }
    }
    return GXE_SUCCESS;
  }

 private:
  using Places = std::map<std::pair<int64_t, std::u16string>, int64_t>;

  Places lost(Session& s) const {
    Places lost;
    if (places_.empty()) return lost;
    Statement row = ask_catalogue(
        s, std::string("SELECT table_id::oid::bigint, column_name FROM ") + kDescribed +
               " WHERE table_id <> 0 AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE "
               "attrelid = table_id AND attname = column_name AND NOT attisdropped)");
    while (row.ok() && row.step()) {
      const auto known = places_.find({row.number(0), row.text(1)});
      if (known != places_.end()) lost.insert(*known);
    }
    return lost;
  }

  Places places_;
};

}  // namespace

int32_t check_references(Session&, std::u16string_view) {
  return GXE_SUCCESS;  // PostgreSQL knows
}

int32_t run_change(Session&, const std::function<int32_t()>& change, std::string_view) {
  return change();
}

int32_t change_schema(Session& s, const std::function<int32_t()>& change, std::string_view sql) {
  return s.whole([&] {
    const NeededHistories histories(s);
    const DescribedColumns columns(s);
    UsingClauses given;
    int32_t status = given.find(s, sql);
    if (!status) status = change();
    if (!status) status = given.change_edits(s);
    if (!status) status = given.check_history(s);
    if (!status) status = histories.check(s);
    if (!status) status = follow_foreign_changes(s);
    if (!status) status = columns.follow(s);
    if (!status) status = follow_versioned_tables(s);
    if (!status) status = follow_archives(s);
    return status ? status : given.write_history(s);
  });
}

}  // namespace kob::store

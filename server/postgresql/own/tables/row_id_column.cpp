#include "own/tables/row_id_column.h"

#include <algorithm>

#include "client/protocol/registration_record.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/names_of_session.h"
#include "own/tables/privileges.h"
#include "own/tables/row_key.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// The sequence by which a column gives ids, as SQL takes it. Nothing for one that doesn't.
std::string sequence_of(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare("SELECT pg_get_serial_sequence(?, ?)");
  const bool is_there = row.bind(1, quoted_table(table)).bind(2, column).step();
  return is_there ? to_utf8(row.text(0)) : "";
}

// Of a row of pg_attribute. A domain over whole numbers, or over another such domain, holds them.
constexpr char kHoldsWholeNumbers[] =
    "EXISTS (WITH RECURSIVE base(id) AS (SELECT atttypid UNION ALL SELECT typbasetype FROM base "
    "JOIN pg_catalog.pg_type ON oid = id WHERE typtype = 'd') SELECT 1 FROM base WHERE id IN (20, "
    "21, 23))";

struct KeyColumn {
  bool is_there = false, is_whole_number = false, is_unique = false;
  bool takes_no_ids = false;  // GENERATED ALWAYS: only the table may give them
  bool is_domain = false;     // which PostgreSQL lets be no identity column
  std::u16string default_value;
};
KeyColumn find_column_of_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare(
      std::string("SELECT ") + kHoldsWholeNumbers +
      ", EXISTS (SELECT 1 FROM pg_catalog.pg_index WHERE indrelid = attrelid AND indkey[0] = "
      "attnum AND indisunique AND indisvalid AND indpred IS NULL AND indnkeyatts = 1), attidentity "
      "= 'a', atttypid NOT IN (20, 21, 23), coalesce(pg_get_expr(adbin, adrelid), '') FROM "
      "pg_catalog.pg_attribute LEFT JOIN pg_catalog.pg_attrdef ON adrelid = attrelid AND adnum = "
      "attnum WHERE attrelid = to_regclass(?) AND attname = ?::text AND NOT attisdropped");
  if (!row.bind(1, quoted_table(table)).bind(2, column).step()) return {};
  return {
      true,       row.number(0) != 0, row.number(1) != 0, row.number(2) != 0, row.number(3) != 0,
      row.text(4)};
}

// A table in parts takes a unique index only when it holds what tells the parts.
bool has_parts_with_keys(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_partitioned_table WHERE partrelid = to_regclass(?1) AND NOT "
      "EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = partrelid AND attname = "
      "?2::text AND partattrs::text = attnum::text)");
  return row.bind(1, quoted_table(table)).bind(2, column).step();
}

// For a column that is to give ids, but can't be an identity column.
int32_t make_sequence(Session& s, std::u16string_view table, std::u16string_view column) {
  const TablePath path = path_of(table);
  const std::string sequence = TablePath{path.schema, u"ids_of_" + path.table}.sql(),
                    of_table = quoted_table(table);
  return s.run(("CREATE SEQUENCE " + sequence + " OWNED BY " + of_table + "." + quoted(column) +
                ";ALTER TABLE " + of_table + " ALTER COLUMN " + quoted(column) +
                " SET DEFAULT nextval(" + as_value(from_utf8(sequence)) + "::regclass)")
                   .c_str());
}

// Many programs make a sequence by itself, and a column that draws its values from there. That one
// becomes the column's own, so that it is found like any other, unless others draw from it, too.
int32_t take_sequence(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare(
      "SELECT format('%I.%I', nspname, relname), (SELECT count(*) FROM pg_catalog.pg_depend o "
      "WHERE o.refobjid = c.oid AND o.classid = 'pg_catalog.pg_attrdef'::regclass OR o.objid = "
      "c.oid AND o.classid = 'pg_catalog.pg_class'::regclass AND o.deptype = 'a') > 1, "
      "relnamespace <> (SELECT t.relnamespace FROM pg_catalog.pg_class t WHERE t.oid = adrelid) "
      "FROM pg_catalog.pg_attrdef d JOIN pg_catalog.pg_attribute ON attrelid = adrelid AND attnum "
      "= adnum JOIN pg_catalog.pg_depend u ON u.objid = d.oid AND u.classid = "
      "'pg_catalog.pg_attrdef'::regclass JOIN pg_catalog.pg_class c ON c.oid = u.refobjid AND "
      "relkind = 'S' JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE adrelid = "
      "to_regclass(?1) AND attname = ?2::text AND pg_get_expr(adbin, adrelid) LIKE 'nextval(%'");
  if (!row.bind(1, quoted_table(table)).bind(2, column).step()) return s.heed(GXE_SUCCESS);
  const std::u16string sequence = row.text(0);
  if (row.number(1))
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   u"column " + std::u16string(column) + u" of " + std::u16string(table) +
                       u" gets its values from " + sequence +
                       u", which other columns use, too: give it a sequence of its own");
  if (row.number(2))  // whoever calls it by its name would miss it
    return s.error(
        GXE_INVALID_ROW_ID_COLUMN, kMisuse,
        u"column " + std::u16string(column) + u" of " + std::u16string(table) +
            u" gets its values from " + sequence +
            u", which belongs into the schema of the table: ALTER SEQUENCE ... SET "
            u"SCHEMA, or register ids of your own (GX_reginfo_set_rowid_column with type 2)");
  row.reset();
  return s.run(("ALTER SEQUENCE " + to_utf8(sequence) + " OWNED BY " + quoted_table(table) + "." +
                quoted(column))
                   .c_str());
}

// Nothing keeps two parts of a table from having the same ids but that one sequence gives them all.
int32_t check_ids_of_parts(Session& s, std::u16string_view table, std::u16string_view column,
                           bool counts) {
  const auto refuse = [&](const std::u16string& why) {
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   u"column " + std::u16string(column) + u" of " + std::u16string(table) + why +
                       u": register its parts, or another column, which is added when it isn't "
                       u"there");
  };
  if (!counts) return refuse(u", which has parts, can't be unique");
  const std::string id = quoted(column);
  Statement twice =
      s.database.prepare("SELECT " + id + " FROM " + quoted_table(table) + " WHERE " + id +
                         " IS NOT NULL GROUP BY " + id + " HAVING count(*) > 1 LIMIT 1");
  if (twice.step()) return refuse(u" has several rows with the id " + twice.text(0));
  return twice.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// What the column lacks to hold the ids, as parts of an ALTER TABLE.
int32_t make_key(Session& s, std::u16string_view table, std::u16string_view column, bool counts) {
  const std::string name = quoted(column), alter = "ALTER COLUMN " + name;
  const KeyColumn present = find_column_of_ids(s, table, column);
  const bool has_parts = has_parts_with_keys(s, table, column);
  std::string changes;
  if (!present.is_there && !counts) return GXE_COLUMN_NOT_FOUND;
  if (present.is_whole_number && has_parts)
    if (int32_t status = check_ids_of_parts(s, table, column, counts)) return status;
  if (present.is_whole_number && counts && sequence_of(s, table, column).empty())
    if (int32_t status = take_sequence(s, table, column)) return status;
  if (!present.is_there) {
    if (int32_t status = check_new_part(column)) return status;
    // The parts give ids, too, but no part can have an identity column.
    changes = "ADD COLUMN " + name +
              (has_parts ? " serial" : " integer GENERATED BY DEFAULT AS IDENTITY");
  } else if (!present.is_whole_number) {
    return s.error(
        GXE_INVALID_ROW_ID_COLUMN, kMisuse,
        u"column " + std::u16string(column) + u" is of no type for whole numbers, such as bigint");
  } else if (counts && sequence_of(s, table, column).empty()) {
    if (!present.default_value.empty() && !present.is_domain)
      return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                     u"column " + std::u16string(column) + u" gets its values from " +
                         present.default_value +
                         u": register ids of your own (GX_reginfo_set_rowid_column with type 2), "
                         u"or another column, which is "
                         u"added when it isn't there");
    // Rows without an id get theirs when all others have them.
    const std::string sql = quoted_table(table);
    if (int32_t status = s.run(
            ("UPDATE " + sql + " t SET " + name + " = (SELECT coalesce(max(" + name +
             "), 0) FROM " + sql + ") + lacking.i FROM (SELECT tableoid AS part, ctid AS place, " +
             "row_number() OVER () AS i FROM " + sql + " WHERE " + name +
             " IS NULL) lacking WHERE t.tableoid = lacking.part AND t.ctid = lacking.place")
                .c_str()))
      return status;
    changes = alter + " SET NOT NULL";
    if (!present.is_domain && !has_parts)
      changes += ", " + alter + " ADD GENERATED BY DEFAULT AS IDENTITY";
    else if (int32_t status = make_sequence(s, table, column))
      return status;
  } else if (counts && present.takes_no_ids) {  // clients draw them before they add rows
    changes = alter + " SET GENERATED BY DEFAULT";
  }
  if (!present.is_unique && !has_parts) {
    const std::vector<ColumnOfTable> columns = columns_of(s, table);
    const bool has_key = std::ranges::any_of(columns, &ColumnOfTable::is_key);
    add_to(changes, (has_key ? "ADD UNIQUE (" : "ADD PRIMARY KEY (") + name + ")");
  }
  int32_t status = GXE_SUCCESS;
  if (!changes.empty())
    status = s.run(("ALTER TABLE " + quoted_table(table) + " " + changes).c_str());
  if (status || !has_parts || finds_texts_by_index(s, table, column)) return status;
  return s.run(("CREATE INDEX ON " + quoted_table(table) + " (" + name + ")").c_str());
}

}  // namespace

bool gives_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  return !sequence_of(s, table, column).empty();
}

int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first) {
  int32_t status = make_key(s, table, column, counts);
  if (!status && counts) status = count_from(s, table, column, first);
  if (!status && counts) let_rights_follow(s, table);
  return status;
}

int32_t count_from(Session& s, std::u16string_view table, std::u16string_view column,
                   int64_t first) {
  const std::string sequence = sequence_of(s, table, column);
  if (sequence.empty()) return GXE_INVALID_ROW_ID_COLUMN;
  // Who may only add rows trusts the sequence, as his INSERT would.
  const std::string greatest =
      permissions_on(s, table) & GX_SELECT_PRIVILEGE
          ? "(SELECT max(" + quoted(column) + ")::bigint FROM " + quoted_table(table) + ")"
          : "0";
  // Others may have drawn numbers that no row has yet, and it never goes back. Behind the greatest
  // one there is none: whoever draws is told so.
  bool is_behind = false;
  const auto look = [&](const std::string& what) -> int32_t {
    Statement counter =
        s.database.prepare("SELECT " + what + " FROM " + sequence +
                           ", pg_catalog.pg_sequence, (SELECT greatest(?2::bigint, coalesce(" +
                           greatest + ", 0) + 1) AS wanted) ids WHERE seqrelid = ?1::regclass");
    if (!counter.ok()) return s.dbms_error();
    counter.bind(1, sequence).bind(2, std::max<int64_t>(first, 1));
    if (!counter.step()) return counter.is_done() ? GXE_SUCCESS : s.dbms_error();
    is_behind = counter.number(0) != 0;
    return GXE_SUCCESS;
  };
  const std::string behind = "wanted > last_value + is_called::int";
  int32_t status = look("(" + behind + " AND (last_value < seqmax OR NOT is_called))::int");
  if (status || !is_behind) return status;
  // Two who set it at once would do so by what it was before, and then draw the same numbers.
  const auto lock = [&](const char* function) {
    Statement call =
        s.database.prepare(std::string("SELECT ") + function + "(7040867, ?::regclass::oid::int)");
    return call.bind(1, sequence).run() ? int32_t{GXE_SUCCESS} : s.dbms_error();
  };
  if ((status = lock("pg_advisory_lock"))) return status;
  status = look("CASE WHEN wanted > seqmax THEN setval(seqrelid::regclass, seqmax, true) WHEN " +
                behind + " THEN setval(seqrelid::regclass, wanted, false) END");
  const int32_t unlocked = lock("pg_advisory_unlock");
  return status ? status : unlocked;
}

int32_t check_new_ids(Session& s, std::u16string_view table, const std::vector<int64_t>& ids) {
  if (ids.empty()) return GXE_SUCCESS;
  // Mostly no other row lies between them.
  const auto [least, greatest] = std::ranges::minmax(ids);
  const std::string id = quoted(row_id_column(s, table).name),
                    row = "SELECT " + id + " FROM " + quoted_table(table) + " WHERE " + id;
  Statement near = s.database.prepare(row + " BETWEEN ? AND ? LIMIT 1");
  if (!near.bind(1, least).bind(2, greatest).step())
    return near.is_done() ? GXE_SUCCESS : s.dbms_error();
  near.reset();
  Statement taken = s.database.prepare(row + " = ANY (?::bigint[]) LIMIT 1");
  if (!taken.bind(1, std::string_view(as_array(ids))).step())
    return taken.is_done() ? GXE_SUCCESS : s.dbms_error();
  return s.error(GXE_DBMS_ERROR, kIdIsTaken, u"another row has the id " + taken.text(0));
}

bool has_lost_ids(Session& s, const RowIdColumn& ids) {
  const int64_t changes = changes_of(s, ids.table);
  return s.lost_ids.get(s.database.backend(), {ids.table, ids.name}, changes, [&] {
    // One that has another name by now is there.
    if (!has_format(s, kFormatOfRasters)) return false;
    Statement row = ask_catalogue(
        s,
        "SELECT 1 FROM kob_registry WHERE table_name = ? AND table_id <> 0 AND NOT EXISTS "
        "(SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND NOT attisdropped AND "
        "(attnum = rowid_place OR attname = rowid_column))");
    return row.ok() && row.bind(1, ids.table).step();
  });
}

int32_t mark_long_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  return s.run(
      ("ALTER TABLE " + quoted_table(table) + " ALTER COLUMN " + quoted(column) + " TYPE bigint")
          .c_str());
}

// --- By what rows are found ---

namespace {

// No column has this name, so that whoever needs ids is told that there are none.
constexpr char16_t kNone[] = u"kob_no_row_ids";

std::u16string single_key(Session& s, std::u16string_view table) {
  const int64_t changes = changes_of(s, table);
  return s.database.keys.get(s.database.backend(), std::u16string(table), changes, [&] {
    Statement row = s.database.prepare(
        "SELECT attname FROM pg_catalog.pg_index JOIN pg_catalog.pg_attribute ON attrelid = "
        "indrelid AND attnum = indkey[0] WHERE indrelid = to_regclass(?) AND indisunique AND "
        "indisvalid AND "
        "indnkeyatts = 1 AND indpred IS NULL AND indexprs IS NULL AND attnotnull AND " +
        std::string(kHoldsWholeNumbers) + " ORDER BY indisprimary DESC, indexrelid LIMIT 1");
    return row.bind(1, quoted_table(table)).step() ? row.text(0) : std::u16string(kNone);
  });
}

std::u16string name_of_ids(Session& s, std::u16string_view table) {
  const RowIdColumn ids = row_id_column(s, table);
  return ids.type == GX_ROWID_NONE ? single_key(s, table) : ids.name;
}

}  // namespace

std::string row_id_of(Session& s, std::u16string_view table) {
  return quoted(name_of_ids(s, table));
}
bool has_row_ids(Session& s, std::u16string_view table) {
  return name_of_ids(s, table) != kNone;
}

namespace {

bool is_of_kind(Session& s, std::u16string_view table, const char* condition) {
  Statement row = s.database.prepare(
      std::string("SELECT 1 FROM pg_catalog.pg_class WHERE oid = to_regclass(?) AND ") + condition);
  return row.bind(1, quoted_table(table)).step();
}

}  // namespace

bool has_places(Session& s, std::u16string_view table) {
  return is_of_kind(s, table, "relkind IN ('r', 'm') AND NOT relhassubclass");
}

std::string place_of_rows(Session& s, std::u16string_view table, const std::string& name) {
  const std::string place = name + ".ctid";
  if (has_places(s, table)) return place;
  if (is_of_kind(s, table, "relkind IN ('r', 'p')"))
    return "(" + name + ".tableoid::text || " + place + "::text)";
  return "md5((" + name + ".*)::text)";  // rows that are alike meet the same conditions
}

int32_t find_row_key(Session& s, std::u16string_view table, std::string* column) {
  *column = row_id_of(s, table);
  if (s.has_failed) return s.error_status;
  if (has_row_ids(s, table)) return GXE_SUCCESS;
  if (!exists(s, table)) return refuse_missing(s, table);
  return s.error(
      GXE_INVALID_ROW_ID_COLUMN, kMisuse,
      std::u16string(table) + u" has no registered row ids, and no key of whole numbers");
}

}  // namespace kob::store

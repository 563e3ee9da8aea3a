#include "own/tables/row_id_column.h"

#include <algorithm>

#include "base/protocol/registration_record.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/errands.h"
#include "own/session/names_of_session.h"
#include "own/tables/privileges.h"
#include "own/tables/retyped_columns.h"
#include "own/tables/row_key.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/versions_of_tables.h"

namespace kob::store {
namespace {

// The sequence by which a column gives ids, as SQL takes it. Nothing for one that doesn't.
std::string sequence_of(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare("SELECT pg_get_serial_sequence(?, ?)");
  const bool is_there = row.bind(1, quoted_table(table)).bind(2, column).step();
  return is_there ? to_utf8(row.text(0)) : "";
}

struct KeyColumn {
  std::u16string_view table, name;
  bool has_parts = false;  // those of the table are told by other columns: this can't be unique
  bool is_there = false, is_whole_number = false, is_unique = false;
  bool takes_no_ids = false;  // GENERATED ALWAYS: only the table may give them
  bool is_domain = false;     // which PostgreSQL lets be no identity column
  bool is_short = false;      // of less than 64 bits
  std::u16string default_value{};

  std::u16string told() const {
    return u"column " + std::u16string(name) + u" of " + std::u16string(table);
  }
};

bool has_parts_by_others(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row = s.database.prepare(R"(
      SELECT 1 FROM pg_catalog.pg_partitioned_table WHERE partrelid = to_regclass(?1)
      AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute
        WHERE attrelid = partrelid AND attname = ?2::text AND partattrs::text = attnum::text))");
  return row.bind(1, quoted_table(table)).bind(2, column).step();
}

KeyColumn look_at_column(Session& s, std::u16string_view table, std::u16string_view column) {
  KeyColumn found{table, column, has_parts_by_others(s, table, column)};
  Statement row = s.database.prepare(std::string("SELECT ") + kHoldsWholeNumbers + R"(,
      EXISTS (SELECT 1 FROM pg_catalog.pg_index WHERE indrelid = attrelid AND indkey[0] = attnum
        AND indisunique AND indisvalid AND indpred IS NULL AND indnkeyatts = 1),
      attidentity = 'a', atttypid NOT IN ('20', '21', '23'), atttypid IN ('21', '23'),
      coalesce(pg_get_expr(adbin, adrelid), '')
      FROM pg_catalog.pg_attribute
      LEFT JOIN pg_catalog.pg_attrdef ON adrelid = attrelid AND adnum = attnum
      WHERE attrelid = to_regclass(?) AND attname = ?::text AND NOT attisdropped)");
  if (!row.bind(1, quoted_table(table)).bind(2, column).step()) return found;
  found.is_there = true;
  found.is_whole_number = row.number(0) != 0;
  found.is_unique = row.number(1) != 0;
  found.takes_no_ids = row.number(2) != 0;
  found.is_domain = row.number(3) != 0;
  found.is_short = row.number(4) != 0;
  found.default_value = row.text(5);
  return found;
}

// For a column that is to give ids, but can't be an identity column.
int32_t make_sequence(Session& s, const KeyColumn& column) {
  const TablePath path = path_of(column.table);
  const std::string sequence = TablePath{path.schema, u"ids_of_" + path.table}.sql(),
                    table = path.sql(), name = quoted(column.name);
  return s.run(("CREATE SEQUENCE " + sequence + " OWNED BY " + table + "." + name +
                ";ALTER TABLE " + table + " ALTER COLUMN " + name + " SET DEFAULT nextval(" +
                as_value(from_utf8(sequence)) + "::regclass)")
                   .c_str());
}

// Many programs make a sequence by itself, and a column that draws its values from there. That one
// becomes the column's own, so that it is found like any other, unless others draw from it, too.
int32_t take_sequence(Session& s, const KeyColumn& column) {
  Statement row = s.database.prepare(R"(
      SELECT format('%I.%I', nspname, relname),
      (SELECT count(*) FROM pg_catalog.pg_depend o
        WHERE o.refobjid = c.oid AND o.classid = 'pg_catalog.pg_attrdef'::regclass
        OR o.objid = c.oid AND o.classid = 'pg_catalog.pg_class'::regclass AND o.deptype = 'a') > 1,
      relnamespace <> (SELECT t.relnamespace FROM pg_catalog.pg_class t WHERE t.oid = adrelid)
      FROM pg_catalog.pg_attrdef d
      JOIN pg_catalog.pg_attribute ON attrelid = adrelid AND attnum = adnum
      JOIN pg_catalog.pg_depend u ON u.objid = d.oid AND u.classid = 'pg_catalog.pg_attrdef'::regclass
      JOIN pg_catalog.pg_class c ON c.oid = u.refobjid AND relkind = 'S'
      JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace
      WHERE adrelid = to_regclass(?1) AND attname = ?2::text
      AND pg_get_expr(adbin, adrelid) LIKE 'nextval(%')");
  if (!row.bind(1, quoted_table(column.table)).bind(2, column.name).step())
    return s.heed(GXE_SUCCESS);
  const std::u16string sequence = row.text(0);
  if (row.number(1))
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   column.told() + u" gets its values from " + sequence +
                       u", which other columns use, too: give it a sequence of its own");
  if (row.number(2))  // whoever calls it by its name would miss it
    return s.error(
        GXE_INVALID_ROW_ID_COLUMN, kMisuse,
        column.told() + u" gets its values from " + sequence +
            u", which belongs into the schema of the table: ALTER SEQUENCE ... SET "
            u"SCHEMA, or register ids of your own (GX_reginfo_set_rowid_column with type 2)");
  row.reset();
  return s.run(("ALTER SEQUENCE " + to_utf8(sequence) + " OWNED BY " + quoted_table(column.table) +
                "." + quoted(column.name))
                   .c_str());
}

// Nothing keeps two parts of a table from having the same ids but that one sequence gives them all.
int32_t check_ids_of_parts(Session& s, const KeyColumn& column, bool counts) {
  const auto refuse = [&](const std::u16string& why) {
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   column.told() + why +
                       u": register its parts, or another column, which is added when it isn't "
                       u"there");
  };
  if (!counts) return refuse(u", which has parts, can't be unique");
  const std::string id = quoted(column.name);
  Statement twice =
      s.database.prepare("SELECT " + id + " FROM " + quoted_table(column.table) + " WHERE " + id +
                         " IS NOT NULL GROUP BY " + id + " HAVING count(*) > 1 LIMIT 1");
  if (twice.step()) return refuse(u" has several rows with the id " + twice.text(0));
  return twice.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// `changes` of the next functions is what ALTER TABLE still has to do.

// The table gives ids in a column of whole numbers, in which it gave none.
int32_t begin_to_give_ids(Session& s, const KeyColumn& column, std::string* changes) {
  if (!column.default_value.empty() && !column.is_domain)
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   u"column " + std::u16string(column.name) + u" gets its values from " +
                       column.default_value +
                       u": register ids of your own (GX_reginfo_set_rowid_column with type 2), or "
                       u"another column, which is added when it isn't there");
  // Rows without an id get theirs when all others have them.
  const std::string table = quoted_table(column.table), id = quoted(column.name),
                    alter = "ALTER COLUMN " + id;
  if (int32_t status = s.run(
          ("UPDATE " + table + " t SET " + id + " = (SELECT coalesce(max(" + id + "), 0) FROM " +
           table + ") + lacking.i FROM (SELECT tableoid AS part, ctid AS place, " +
           "row_number() OVER () AS i FROM " + table + " WHERE " + id +
           " IS NULL) lacking WHERE t.tableoid = lacking.part AND t.ctid = lacking.place")
              .c_str()))
    return status;
  *changes = alter + " SET NOT NULL";
  if (column.is_domain || column.has_parts) return make_sequence(s, column);
  *changes += ", " + alter + " ADD GENERATED BY DEFAULT AS IDENTITY";
  return GXE_SUCCESS;
}

int32_t prepare_column(Session& s, const KeyColumn& column, bool counts, std::string* changes) {
  if (!column.is_whole_number)
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   u"column " + std::u16string(column.name) +
                       u" is of no type for whole numbers, such as bigint");
  if (column.has_parts)
    if (int32_t status = check_ids_of_parts(s, column, counts)) return status;
  if (!counts) return GXE_SUCCESS;
  if (!gives_ids(s, column.table, column.name)) {
    if (int32_t status = take_sequence(s, column)) return status;
    if (!gives_ids(s, column.table, column.name)) return begin_to_give_ids(s, column, changes);
  }
  // Clients draw ids before they add rows.
  if (column.takes_no_ids)
    *changes = "ALTER COLUMN " + quoted(column.name) + " SET GENERATED BY DEFAULT";
  return GXE_SUCCESS;
}

// The parts give ids, too, but no part can have an identity column.
std::string new_column(const KeyColumn& column, bool is_long) {
  return "ADD COLUMN " + quoted(column.name) +
         (column.has_parts ? (is_long ? " bigserial" : " serial")
                           : (is_long ? " bigint" : " integer") +
                                 std::string(" GENERATED BY DEFAULT AS IDENTITY"));
}
int32_t add_column(const KeyColumn& column, bool counts, std::string* changes) {
  if (!counts) return GXE_COLUMN_NOT_FOUND;
  *changes = new_column(column, false);
  return check_new_part(column.name);
}

// That of a column may be as short as the column was when it got it (`serial`).
int32_t lengthen_sequence(Session& s, std::u16string_view table, std::u16string_view column) {
  const std::string sequence = sequence_of(s, table, column);
  if (sequence.empty()) return GXE_SUCCESS;
  Statement row = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_sequence JOIN pg_catalog.pg_attribute ON attrelid = "
      "to_regclass(?) AND attname = ?::text WHERE seqrelid = ?::regclass AND atttypid = 20 AND "
      "seqtypid <> 20");
  row.bind(1, quoted_table(table)).bind(2, column).bind(3, sequence);
  if (!row.step()) return row.is_done() ? GXE_SUCCESS : s.dbms_error();
  row.reset();
  return s.run(("ALTER SEQUENCE " + sequence + " AS bigint").c_str());
}

// Rows are found and told apart by the column from now on.
int32_t make_key(Session& s, std::u16string_view table, std::u16string_view name, bool counts) {
  const KeyColumn column = look_at_column(s, table, name);
  std::string changes;
  if (int32_t status = column.is_there ? prepare_column(s, column, counts, &changes)
                                       : add_column(column, counts, &changes))
    return status;
  const std::string sql = quoted_table(table), key = " (" + quoted(name) + ")";
  if (!column.is_unique && !column.has_parts) {
    const std::vector<ColumnOfTable> columns = columns_of(s, table);
    const bool has_key = std::ranges::any_of(columns, &ColumnOfTable::is_key);
    add_to(changes, (has_key ? "ADD UNIQUE" : "ADD PRIMARY KEY") + key);
  }
  if (!changes.empty())
    if (int32_t status = s.run(("ALTER TABLE " + sql + " " + changes).c_str())) return status;
  if (!column.has_parts || finds_texts_by_index(s, table, name)) return GXE_SUCCESS;
  return s.run(("CREATE INDEX ON " + sql + key).c_str());
}

}  // namespace

bool gives_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  return !sequence_of(s, table, column).empty();
}

int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first) {
  int32_t status = make_key(s, table, column, counts);
  if (!status && counts) status = lengthen_sequence(s, table, column);
  if (!status && counts) status = count_from(s, table, column, first);
  if (!status && counts) let_rights_follow(s, table);
  return status;
}

// The greatest id that a row has, as SQL. Who may only add rows trusts the sequence, as his INSERT
// would. For a superuser who adds none the owner looks: an index may call what he has written.
static int32_t find_greatest(Session& s, std::u16string_view table, std::u16string_view column,
                             std::string* greatest) {
  const std::string rows =
      "SELECT coalesce(max(" + quoted(column) + ")::bigint, 0) AS id FROM " + quoted_table(table);
  if (s.command != Command::ResetRowidSequence || !sends_errands(s)) {
    *greatest = permissions_on(s, table) & GX_SELECT_PRIVILEGE ? "(" + rows + ")" : "0";
    return GXE_SUCCESS;
  }
  const std::vector<int64_t> found = numbers_in_table(s, table, rows);
  if (found.empty()) return s.heed(GXE_TABLE_NOT_FOUND);
  *greatest = std::to_string(found[0]);
  return GXE_SUCCESS;
}

int32_t count_from(Session& s, std::u16string_view table, std::u16string_view column,
                   int64_t first) {
  const std::string sequence = sequence_of(s, table, column);
  if (sequence.empty())
    return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                   u"column " + std::u16string(column) + u" of " + std::u16string(table) +
                       u" gives no ids any more: ALTER COLUMN ... ADD GENERATED BY DEFAULT AS "
                       u"IDENTITY lets it do so again");
  std::string greatest;
  if (int32_t status = find_greatest(s, table, column, &greatest)) return status;
  // Others may have drawn numbers that no row has yet, and it never goes back. Behind the greatest
  // one there is none: whoever draws is told so.
  bool is_behind = false;
  const auto look = [&](const std::string& what) -> int32_t {
    Statement counter =
        s.database.prepare("SELECT " + what + " FROM " + sequence +
                           ", pg_catalog.pg_sequence, (SELECT greatest(?2::bigint, " + greatest +
                           " + 1) AS wanted) ids WHERE seqrelid = ?1::regclass");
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
  Statement near = s.database.prepare(row + " >= ? AND " + id + " <= ? LIMIT 1");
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
    Statement row = ask_catalogue(
        s,
        "SELECT 1 FROM kob_registry WHERE table_name = ? AND table_id <> 0 AND NOT EXISTS "
        "(SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND NOT attisdropped AND "
        "(attnum = rowid_place OR attname = rowid_column))");
    return row.ok() && row.bind(1, ids.table).step();
  });
}

// What versions, branches and the past have of the rows has to fit them.
int32_t mark_long_ids(Session& s, std::u16string_view table, std::u16string_view name) {
  const KeyColumn column = look_at_column(s, table, name);
  if (column.is_there && !column.is_short) return GXE_SUCCESS;
  if (!column.is_there)
    if (int32_t status = check_new_part(name)) return status;
  const std::string change =
      column.is_there ? "ALTER COLUMN " + quoted(name) + " TYPE bigint" : new_column(column, true);
  int32_t status = retype(s, "ALTER TABLE " + quoted_table(table) + " " + change);
  if (!status) status = lengthen_sequence(s, table, name);
  if (!status) status = follow_versioned_tables(s);
  return status ? status : follow_archives(s);
}

}  // namespace kob::store

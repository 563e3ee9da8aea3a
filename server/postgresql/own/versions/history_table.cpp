#include "own/versions/history_table.h"

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/tables/privileges.h"
#include "own/versions/history_sql.h"
#include "own/versions/versioned_tables.h"
#include "server/store/layers/layers.h"
#include "server/store/streams/sight.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

int32_t call(Session& s, const std::string& function, const ArchivedTable& table) {
  return s.run(("SELECT kob_store." + function + "(" + table.id() + ")").c_str());
}

}  // namespace

bool has_archives(Session& s) {
  return s.has_archives.get(s, u"", [&] {
    Statement row = ask_catalogue(s, "SELECT 1 FROM kob_archives LIMIT 1");
    return row.ok() && row.step();
  });
}

int32_t make_archives(Session& s) {
  return check_store(s);
}

// --- Moments ---

double next_moment(Session& s) {
  Statement row = ask_catalogue(s, "SELECT kob_next_moment(last) FROM kob_clock");
  return row.ok() && row.step() ? row.real(0) : 0;
}

double take_moment(Session& s) {
  Statement row = s.database.prepare("SELECT kob_take_moment()");
  return row.step() ? row.real(0) : 0;
}

int32_t want_moment(Session& s, double moment) {
  Statement row = ask_catalogue(
      s,
      "SELECT set_config('kob.wanted_moment', wanted::text, ?2) FROM kob_clock, (SELECT "
      "?1::double precision AS wanted) given WHERE wanted > last AND wanted <= kob_now() + "
      "1::float8 / 86400e3::float8");
  if (!row.ok()) return why_not_found(s, GXE_INVALID_DATE);
  row.bind(1, moment).bind(2, int64_t{s.database.in_transaction()});
  return row.step() ? GXE_SUCCESS : s.heed(GXE_INVALID_DATE);
}

void forget_wanted_moment(Session&) {}  // it was undone with the rest

// Where nothing was changed, the next change has what its client has asked for.
int32_t at_moment(Session& s, double moment, const std::function<int32_t()>& work) {
  Statement wish =
      s.database.prepare("SELECT coalesce(current_setting('kob.wanted_moment', true), '')");
  if (!wish.step()) return s.dbms_error();
  const std::u16string before = wish.text(0);
  wish.reset();
  const bool is_wanted = want_moment(s, moment) == GXE_SUCCESS;
  const int32_t status = work();
  if (status || !is_wanted) return status;
  Statement restore = s.database.prepare(
      "SELECT set_config('kob.wanted_moment', ?, true) WHERE current_setting('kob.wanted_moment') "
      "<> ''");
  return restore.bind(1, before).run() ? GXE_SUCCESS : s.dbms_error();
}

std::string has_its_name(const ArchivedTable& table) {
  return is_still(table.history, table.history_number, table.registration);
}

std::string seen_moment(const Sight& sight) {
  BoundValue moment;
  moment.kind = BoundValue::kReal;
  moment.real = sight.seen.moment;
  return as_last_date(moment.as_text());
}

// --- Histories ---

// By its owner, or who trusts him: it runs the triggers of the archive. Else it is done with the
// next edit, by the triggers of the table.
static std::string follow_sql(Session& s, const char* must) {
  return "SELECT CASE WHEN " + trusts_sql(s, "table_id") + " AND " +
         hold_safe_sql(s, "table_id", false) + " AND " + hold_safe_sql(s, "history_id", true) +
         " AND " + hold_safe_sql(s, "coalesce(notes_id, history_id)", true) +
         " THEN kob_store.kob_follow_history(reg_id, " + must +
         ") END FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) JOIN "
         "pg_catalog.pg_class c ON c.oid = table_id WHERE ";
}

namespace {

// Another program may have changed the columns since the last edit. Whoever reads doesn't wait for
// those who look at the history now, or publish: he can read it as it is. Nobody but the owner can
// change it, and within a transaction he would keep others from reading until that ends. True, when
// it may have to be read as it is.
bool is_behind(Session& s, const ArchivedTable& table) {
  Statement row = s.database.prepare(
      "SELECT kob_store.kob_columns_in_history(reg_id) IS NULL, pg_has_role(relowner, 'USAGE') "
      "FROM kob_store.kob_registry JOIN pg_catalog.pg_class c ON c.oid = table_id WHERE reg_id = "
      "?");
  if (!row.bind(1, int64_t{table.registration}).step() || !row.number(0)) return false;
  const bool is_own = row.number(1) != 0;
  row.reset();
  if (!is_own || s.database.is_read_only() || s.database.in_transaction()) return true;
  const int32_t status = s.whole([&] {
    const int32_t failed = s.run("SET LOCAL lock_timeout = 50");
    // Where a column has come back any row of DEFAULT can differ.
    return failed ? failed
                  : s.run((follow_sql(s, "false") + "reg_id = " + table.id() +
                           "; SELECT kob_store.kob_archive_default(reg_id) FROM "
                           "kob_store.kob_archived_states WHERE state_id = -1 AND reg_id = " +
                           table.id())
                              .c_str());
  });
  if (status) {
    s.has_failed = false;
    s.forget_error();
  }
  return true;
}

// The columns of a table and those that its history has for them, found as kob_follow_history()
// does: by their places, and by their names when a column has come back.
//
// A cast may be a function of whoever has made one of its types. It runs when his history follows,
// and not for others who read: they have texts until then, which need none, and else nothing.
constexpr char kPastValues[] = R"(
SELECT t.attname, h.attname,
  CASE WHEN past_type = t.atttypid OR past_type <> 0 AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_type
      WHERE oid IN (past_type, t.atttypid) AND NOT kob_store.kob_trusts(typowner))
    THEN kob_store.kob_past_value(history_id, h.attname, table_id, t.attnum)
    WHEN past_type <> 0 AND t.atttypid IN ('text'::regtype::oid, 'varchar'::regtype::oid, 'bpchar'::regtype::oid)
    THEN format('nullif("pg_catalog".concat(%I), '''')'::text, h.attname)
  END,
  t.attgenerated = '' AND (t.atthasdef OR t.attidentity <> '' OR NOT is_new) AND NOT (t.atthasmissing AND is_new),
  CASE WHEN is_new THEN )";
constexpr char kPastColumns[] = R"( END
FROM (
  SELECT table_id, history_id,
    CASE copied_from WHEN table_id::oid THEN copies ELSE kob_store.kob_copies_after_dump(reg_id) END AS copies
  FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) WHERE reg_id = ? OFFSET 0
) archive
JOIN pg_catalog.pg_attribute t ON t.attrelid = table_id AND t.attnum > 0 AND NOT t.attisdropped
CROSS JOIN LATERAL (SELECT t.attnum <> ALL (copies) AS is_new) known
LEFT JOIN LATERAL (
  SELECT attname, atttypid AS past_type
  FROM pg_catalog.pg_attribute c
  WHERE attrelid = history_id AND attnum > 0 AND NOT attisdropped AND
    CASE WHEN NOT is_new THEN copies[attnum] = t.attnum
    ELSE attname = t.attname AND format_type(atttypid, atttypmod) = format_type(t.atttypid, t.atttypmod) AND
      copies[attnum] >= 0 AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute o WHERE o.attrelid = table_id AND
        o.attnum = copies[c.attnum] AND o.attnum > 0 AND NOT o.attisdropped)
    END
) h ON true)";

// The names of its own columns, whatever others call them by now.
constexpr char kOwnColumns[] =
    "SELECT attname, copies[attnum] FROM kob_store.kob_archives JOIN pg_catalog.pg_attribute ON "
    "attrelid = history_id AND attnum > 0 AND NOT attisdropped WHERE copies[attnum] < 0 AND "
    "copied_from = (SELECT table_id::oid FROM kob_store.kob_registry r WHERE r.reg_id = "
    "kob_archives.reg_id) AND reg_id = ?";

void read_own_names(Session& s, ArchivedTable* table) {
  Statement own = s.database.prepare(kOwnColumns);
  own.bind(1, int64_t{table->registration});
  while (own.step())
    (own.number(1) == -1   ? table->from
     : own.number(1) == -2 ? table->to
                           : table->history_id) = own.text(0);
}

// What a row of the history has in a new column. Only versions may have the row, too: `first` is
// for these, when it is known.
std::string value_of_row(Session& s, const ArchivedTable& table, const std::u16string& column,
                         std::string first) {
  const std::string value = quoted(column), id = quoted(table.row_id),
                    past_id = "h." + table.past_column(table.row_id);
  const VersionedPtr versions = first.empty() ? versioned_table(s, table.name) : nullptr;
  if (versions && !versions->has_branches && versions->former_places.empty() &&
      !versions->new_columns.contains(column))
    first = "(SELECT v." + value + " FROM " + versions->changes() + " v WHERE v." + id + " = " +
            past_id + " ORDER BY v.kob_state LIMIT 1)";
  return "(SELECT CASE WHEN b." + id + " IS NULL THEN " + (first.empty() ? "NULL" : first) +
         " ELSE b." + value + " END FROM (SELECT 1) one LEFT JOIN " + stored_table(table.name) +
         " b ON b." + id + " = " + past_id + ")";
}

// Where the history has the columns of its table. One that it hasn't got yet has there what
// kob_add_to_history() will give it. Only what is computed nobody knows before.
void read_past_columns(Session& s, ArchivedTable* table) {
  enum { kName, kPastName, kRetyped, kIsInRows, kFirst };
  std::vector<std::pair<std::u16string, std::string>> of_rows;
  Statement row = s.database.prepare(std::string(kPastValues) + kFirstValueSql + kPastColumns);
  row.bind(1, int64_t{table->registration});
  while (row.step()) {
    const std::u16string name = row.text(kName);
    if (!row.is_null(kPastName)) {
      if (row.text(kPastName) != name) table->former_names.emplace(name, row.text(kPastName));
      const std::string value =
          row.is_null(kRetyped) ? nothing_of(table->name, name) : to_utf8(row.text(kRetyped));
      if (!value.empty()) table->new_values.emplace(name, value);
    } else if (row.number(kIsInRows)) {
      of_rows.emplace_back(name, to_utf8(row.text(kFirst)));
    } else if (!row.is_null(kFirst)) {
      table->new_values.emplace(name, to_utf8(row.text(kFirst)));
    } else {
      table->new_values.emplace(name, nothing_of(table->name, name));
    }
  }
  row.reset();
  // By the ids, whose column may have a former name.
  for (const auto& [name, first] : of_rows)
    table->new_values.emplace(name, value_of_row(s, *table, name, first));
}

void find_past_layers(Session& s, ArchivedTable* table) {
  table->layers.clear();
  for (const LayerPtr& layer : layers_of(s, table->name)) {
    const std::u16string column(view(layer->info.spatial_column));
    const auto former = table->former_names.find(column);
    const LayerPtr past = find_layer(s, table->history,
                                     former == table->former_names.end() ? column : former->second);
    if (past) table->layers.push_back({layer->id(), past->id()});
  }
}

ArchivedPtr with_past_columns(Session& s, const ArchivedTable& known) {
  auto table = std::make_shared<ArchivedTable>(known);
  read_own_names(s, table.get());
  read_past_columns(s, table.get());
  find_past_layers(s, table.get());
  return table;
}

}  // namespace

// The table has got another owner, and its history is the former one's still.
static void tell_former_owner(Session& s, const ArchivedTable& table) {
  Statement row = s.database.prepare("SELECT kob_store.kob_left_behind(?)");
  if (row.bind(1, int64_t{table.registration}).step() && !row.is_null(0))
    s.database.left_behind()[quoted_table(table.history)] = row.text(0);
}

ArchivedPtr let_read_history(Session& s, const ArchivedPtr& known) {
  const ArchivedPtr read = is_behind(s, *known) ? with_past_columns(s, *known) : known;
  const ArchivedTable& table = *read;
  Statement row = s.database.prepare(
      "SELECT (has_table_privilege(to_regclass(?1), 'SELECT') AND NOT "
      "row_security_active(to_regclass(?1)::oid)) > has_table_privilege(to_regclass(?2), "
      "'SELECT'), row_security_active(to_regclass(?1)::oid), (SELECT relowner FROM "
      "pg_catalog.pg_class WHERE oid = to_regclass(?1)) <> (SELECT relowner FROM "
      "pg_catalog.pg_class WHERE oid = to_regclass(?2))");
  const bool is_known =
      row.bind(1, quoted_table(table.name)).bind(2, quoted_table(table.history)).step();
  const bool lacks_right = is_known && row.number(0), hides_rows = is_known && row.number(1),
             is_given = is_known && row.number(2);
  row.reset();
  if (lacks_right && is_given) tell_former_owner(s, table);
  if (hides_rows) note_hidden_rows(s, table.name);
  if (lacks_right && !s.database.is_read_only()) let_rights_follow(s, table.name);
  return read;
}

// Under the name of the table, with what the history has of its own.
std::u16string name_of_history(std::u16string_view table) {
  TablePath path = path_of(table);
  path.table += u"_h";
  return path.name();
}

// Nobody else changes the table from now on, until the transaction ends.
int32_t make_history(Session& s, const ArchivedTable& table) {
  if (int32_t status = check_can_copy(s, table.name, u"")) return status;
  const std::string name = quoted_table(table.name), history = quoted_table(table.history),
                    entry = quoted(table.history_id), alter = "ALTER TABLE " + history + " ";
  if (int32_t status =
          s.run(("LOCK TABLE " + name + " IN SHARE ROW EXCLUSIVE MODE; CREATE TABLE " + history +
                 " AS SELECT 0::bigint AS " + entry + ", r.*, NULL::timestamp AS " +
                 quoted(table.from) + ", NULL::timestamp AS " + quoted(table.to) + " FROM " + name +
                 " r WITH NO DATA; " + alter + "ALTER " + entry + " SET NOT NULL, ALTER " + entry +
                 " ADD GENERATED BY DEFAULT AS IDENTITY, ADD PRIMARY KEY (" + entry +
                 "); CREATE INDEX ON " + history + " (" + quoted(table.row_id) + ", " +
                 quoted(table.to) + ")")
                    .c_str()))
    return status;
  for (const LayerPtr& layer : layers_of(s, table.name)) {
    if (!is_registered(*layer)) {  // the column takes whatever the other one does
      const int32_t status = s.run(("CREATE INDEX ON " + history + " USING gist (" +
                                    quoted(view(layer->info.spatial_column)) + ")")
                                       .c_str());
      if (status) return status;
      continue;
    }
    GX_LAYERINFO info = layer->info;  // the reference stays the layer's
    put(info.table, table.history);
    if (int32_t status = make_layer(s, info)) return status;
  }
  Statement owner = s.database.prepare(
      "SELECT quote_ident(pg_get_userbyid(relowner)) FROM pg_catalog.pg_class WHERE oid = "
      "to_regclass(?)");
  if (!owner.bind(1, name).step()) return s.dbms_error();
  const std::string user = to_utf8(owner.text(0));
  owner.reset();
  return s.run((alter + "OWNER TO " + user).c_str());
}

int32_t leave_history(Session& s, const ArchivedTable& table) {
  const int32_t status = write_put_off_histories(s);
  return status ? status : call(s, "kob_leave_archive", table);
}

int32_t watch_archived_table(Session& s, const ArchivedTable& table) {
  const int32_t status = call(s, "kob_watch_archive", table);
  if (!status) let_rights_follow(s, table.name);
  return status;
}

int32_t watch_anew(Session& s, const ArchivedTable& table) {
  let_rights_follow(s, table.name);
  return GXE_SUCCESS;
}

int32_t empty_archived_table(Session& s, const ArchivedTable& table) {
  return empty_table(s, table.name);  // its triggers hear of all rows at once
}

// --- Columns ---

int32_t follow_restored_archives(Session& s) {
  if (!has_archives(s)) return why_not_found(s, GXE_SUCCESS);
  std::vector<std::string> restored;
  Statement row = s.database.prepare(
      "SELECT reg_id::text FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) "
      "JOIN pg_catalog.pg_class c ON c.oid = table_id WHERE copied_from <> table_id AND "
      "pg_has_role(c.relowner, 'USAGE')");
  while (row.step()) restored.push_back(to_utf8(row.text(0)));
  row.reset();
  int32_t failed = GXE_SUCCESS;
  for (const std::string& id : restored)
    if (int32_t status = s.run((follow_sql(s, "false") + "reg_id = " + id).c_str()))
      failed = status;
  return failed;
}

int32_t follow_archives(Session& s) {
  if (!has_archives(s)) return why_not_found(s, GXE_SUCCESS);
  std::vector<std::pair<std::string, std::u16string>> changed;
  Statement row = s.database.prepare(
      "SELECT reg_id::text, table_name FROM kob_store.kob_archives JOIN kob_store.kob_registry "
      "USING (reg_id) JOIN pg_catalog.pg_class c ON c.oid = table_id JOIN pg_catalog.pg_class h ON "
      "h.oid = history_id WHERE kob_store.kob_columns_in_history(reg_id) IS NULL AND "
      "pg_has_role(c.relowner, 'USAGE') AND " +
      trusts_sql(s, "table_id"));
  while (row.step()) changed.push_back({to_utf8(row.text(0)), row.text(1)});
  row.reset();
  for (const auto& [id, table] : changed) {
    // What another program has done to one table can't be refused, and keeps nobody from changing
    // others.
    const int32_t status = s.run((follow_sql(s, kColumnsAreOurs) + "reg_id = " + id).c_str());
    if (status && s.error_number == sqlstate("KOB01"))
      return s.error(GXE_NOT_ON_ARCHIVING_TABLE, s.error_number, s.error_message);
    if (status) return status;
    // A column may have come back, and rows at a state are in no table of which triggers hear.
    if (versioned_table(s, table))
      if (int32_t failed = catch_up(s, table)) return failed;
  }
  return GXE_SUCCESS;
}

namespace {

// One line for each column of a history, and whether its archive needs it.
constexpr char kColumnsOfHistories[] =
    "SELECT concat_ws(' ', reg_id, h.oid, relnamespace, quote_ident(relname), "
    "quote_ident(c.attname)) AS name, copies[c.attnum] < 0 OR t.attname IS NOT NULL AS is_needed "
    "FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) JOIN "
    "pg_catalog.pg_class h ON h.oid = history_id JOIN pg_catalog.pg_attribute c ON c.attrelid = "
    "h.oid AND c.attnum > 0 AND NOT c.attisdropped LEFT JOIN pg_catalog.pg_attribute t ON "
    "t.attrelid = table_id AND t.attnum > 0 AND t.attnum = copies[c.attnum] AND NOT t.attisdropped";

}  // namespace

NeededHistories::NeededHistories(Session& s) {
  if (!has_archives(s)) return;
  Statement row = s.database.prepare(std::string("SELECT array_agg(name) FROM (") +
                                     kColumnsOfHistories + ") columns WHERE is_needed");
  if (row.step()) names_ = row.text(0);
}

int32_t NeededHistories::check(Session& s) const {
  if (names_.empty()) return GXE_SUCCESS;
  Statement row = s.database.prepare(
      std::string("SELECT 1 FROM unnest(?::text[]) AS needed (name) JOIN kob_store.kob_registry ON "
                  "reg_id = split_part(name, ' ', 1)::bigint JOIN pg_catalog.pg_class c ON c.oid = "
                  "table_id WHERE name NOT IN (SELECT name FROM (") +
      kColumnsOfHistories + ") present) LIMIT 1");
  return row.bind(1, names_).step() ? s.heed(GXE_NOT_ON_ARCHIVING_TABLE) : GXE_SUCCESS;
}

}  // namespace kob::store

#include "server/store/session/names.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <ranges>

#include "own/database/own_sql.h"
#include "own/layers/shape_type.h"
#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/session/names_of_session.h"

namespace kob::store {
namespace {

// Names in records come without their session.
Session* session_at_work() {
  return static_cast<Session*>(Session::at_work());
}

// The table that one of four names means, of which those that are like the first may be NULL. That
// one comes before the fourth only when its schema does. ?5 says that they name none.
//
// Within a transaction PostgreSQL hears of new names when it locks a table that it hasn't yet. So
// it does that first where the former ones would lead astray, with one that nobody else needs.
constexpr char kMeant[] =
    "CASE WHEN current_setting('transaction_isolation') <> 'read committed' AND "
    "pg_relation_size('pg_catalog.pg_transform'::regclass) < 0 THEN NULL WHEN ?5 AND "
    "to_regclass(?1) <> to_regclass(?4) THEN (SELECT oid FROM pg_catalog.pg_class "
    "WHERE oid IN (to_regclass(?1)::oid, to_regclass(?4)::oid) ORDER BY "
    "array_position(current_schemas(true), "
    "(SELECT nspname FROM pg_catalog.pg_namespace WHERE pg_namespace.oid = relnamespace)), oid <> "
    "to_regclass(?1) LIMIT 1) ELSE coalesce(to_regclass(?1), to_regclass(?2), to_regclass(?3), "
    "to_regclass(?4))::oid END";

// Of a row `c` of pg_class: do its columns have the names that the transaction sees?
constexpr char kHasSeenColumns[] =
    "(current_setting('transaction_isolation') = 'read committed' OR NOT EXISTS (SELECT 1 FROM "
    "pg_catalog.pg_attribute WHERE attrelid = c.oid AND attnum > 0 AND NOT attisdropped AND "
    "(pg_identify_object_as_address('pg_catalog.pg_class'::regclass, c.oid, "
    "attnum)).object_names[3] IS DISTINCT FROM attname::text))";

constexpr char kTellsOfChange[] =
    "a table has changed since kob has looked at it, and the statement is sent again";

// Somebody looks at the table now, or has PostgreSQL look.
void note_present(Database& database, Database::Meant* meant) {
  meant->look = database.present_names();
  database.origins().note_look(database.looks().number(), meant->id);
}

// PostgreSQL itself hears of all that is done to a table: it reads the text of a statement again
// when one in it has other columns, indexes, triggers or rights, and then 'now' becomes the moment
// of that. So a statement tells by this moment whether the table is as it was, in a tenth of the
// time of a look into the catalogue. It does nothing with the table, and fails when the moment is
// not ?1, or one of the names means another table.
std::string watch_sql(const std::u16string& table, Oid id) {
  const std::string number = "'" + std::to_string(id) + "'::oid";
  std::string sql = "SELECT read::text, (CASE WHEN coalesce(?1, read::text) = read::text";
  for (const char* name : {"?2", "?3", "?4", "?5"})
    sql += std::string(" AND coalesce(to_regclass(") + name + ")::oid, " + number + ") = " + number;
  return sql + " THEN 'true' ELSE '" + kTellsOfChange +
         "' END)::boolean FROM (SELECT 'now'::timestamptz AS read) kob_text LEFT JOIN ONLY " +
         quoted_table(table) + " ON false";
}

// Within a transaction PostgreSQL may hear of some changes later, and 'now' stays what it is.
bool can_watch(Session& s, const Database::Meant& meant) {
  const Backend& backend = s.database.backend();
  return !meant.watch.empty() && backend.is_at_beginning() && !backend.has_noted();
}

// Does the present command write rows, or define which?
bool writes_rows(const Session& s) {
  using enum Command;
  return s.serves({InsertTable, ExecuteInsertTable, FlushBufferedWrites, UpdateTable,
                   ExecuteUpdateTable, StreamUpdateTableByLogfile, StreamUpdateBranchByLogfile,
                   SetRow, UpdateRow, UpdateOrdered, ExecuteUpdateRow, StreamDeleteTable,
                   StreamDeleteTableByLogfile, ExecuteDeleteTable, StreamDeleteByIds,
                   StreamSyncDeleteByIds, StreamDeleteWhere, DeleteRow});
}

// Asks the watch, and keeps what it says for the next time.
bool is_as_it_was(Session& s, Database::Meant* meant) {
  if (!needs_rows(s) || !can_watch(s, *meant)) return false;
  // It waits for whoever changes the table just now, and a look into the catalogue doesn't. Who
  // writes would wait all the same, for a table that may have other names then. Within a
  // transaction nobody else changes it any more behind this.
  std::optional<Backend::Hurry> hurry;
  if (!writes_rows(s)) hurry.emplace(s.database.backend());
  Statement watch = s.database.prepare(meant->watch);
  watch.keep_plan();
  watch.leave_nothing();
  watch.bind_null(1);
  for (int i = 2; i < 6; ++i) {
    const std::string& name = meant->premise[static_cast<size_t>(i - 2)];
    name.empty() ? watch.bind_null(i) : watch.bind(i, std::string_view(name));
  }
  const std::string moment(watch.step() ? watch.bytes(0) : "");
  if (writes_rows(s)) s.database.backend().keep_locks();
  // The table may have gone, and a look tells. But nobody waits for it twice.
  Failure failure = s.database.has_failure() ? s.database.take_failure() : Failure();
  if (failure.is(kWaitedTooLong) && writes_rows(s)) s.database.note(std::move(failure));
  return std::exchange(meant->moment, moment) == moment && !moment.empty();
}

// In front of the next statement PostgreSQL looks whether the name means the same table, and that
// is as it was. Its log shows the text when not.
bool is_presumed(Session& s, const Database::Meant& meant) {
  static constexpr char kName[] = "kob_table";
  static const auto& question = *new OwnSql(as_own_sql(
      std::string("SELECT (CASE WHEN to_regclass(?6) = id AND ") + kHasTableStampSql + " AND " +
      kHasSeenColumns + " THEN 'true' ELSE '" + kTellsOfChange + "' END)::boolean FROM (SELECT " +
      kMeant + " AS id) meant LEFT JOIN pg_catalog.pg_class c ON c.oid = id"));
  Backend& backend = s.database.backend();
  if (!backend.takes_premises() || meant.premise.empty()) return false;
  if (!meant.moment.empty() && can_watch(s, meant)) {
    const Statement watch = s.database.prepare(meant.watch);
    const std::vector<std::string>& names = meant.premise;
    if (!watch.ok() || !backend.takes_premises()) return false;
    backend.presume(
        {watch.prepared().name(), {meant.moment, names[0], names[1], names[2], names[3]}, false});
    return true;
  }
  // Within a transaction it doesn't tell what has changed. But who writes has waited for others
  // then, before PostgreSQL looks.
  if (writes_rows(s) && !meant.watch.empty() && !backend.has_noted()) {
    const Statement watch = s.database.prepare(meant.watch);
    if (!watch.ok() || !backend.takes_premises()) return false;
    backend.presume({watch.prepared().name(), std::vector<std::string>(5)});
  }
  int& made_for = s.database.tables.premise_made_for;
  if (made_for != backend.num_purges()) {
    if (backend.prepare(kName, question.sql)) made_for = backend.num_purges();
    return false;  // that was a trip
  }
  Premise premise{kName, std::vector<std::string>(meant.premise.size())};
  for (size_t i = 0; i < meant.premise.size(); ++i)
    premise.values[static_cast<size_t>(question.markers[i] - 1)] = meant.premise[i];
  backend.presume(std::move(premise));
  return true;
}

// Is the table another one than it was, or asked for the first time?
bool note_look(Session& s, const std::u16string& given, Database::Meant meant,
               const std::string& stamp) {
  constexpr size_t kMost = 10'000;  // a client may ask for any name
  Database& database = s.database;
  auto& [names, stamps, made_for] = database.tables;
  if (names.size() >= kMost) {
    names.clear();
    stamps.clear();
    database.note_changed_table();
  }
  const auto [known, is_new] = stamps.try_emplace(meant.table, stamp);
  const bool has_changed = std::exchange(known->second, stamp) != stamp;
  // Somebody may have exchanged tables, with their entries, of which a transaction isn't told.
  if (has_changed) {
    database.note_changed_table();
    database.distrust_tables();
    s.forget_names();
  }
  if (is_new) database.origins().forget(meant.id);
  const auto present = std::make_shared<Database::Meant>(std::move(meant));
  note_present(database, present.get());
  names[given] = names[present->table] = present;
  return has_changed || is_new;
}

// What a name was found to mean, unless that may be outdated. `moment`: the one of its watch.
std::optional<std::u16string> known_table(Session& s, const std::u16string& given,
                                          std::string* moment) {
  auto& names = s.database.tables.names;
  const auto known = names.find(given);
  if (known == names.end()) return std::nullopt;
  Database::Meant& meant = *known->second;
  if (meant.look != s.database.present_names() &&
      (is_presumed(s, meant) || is_as_it_was(s, &meant))) {
    note_present(s.database, &meant);
    names[meant.table] = known->second;  // the server goes on with its full name
  }
  if (meant.look == s.database.present_names()) return meant.table;
  *moment = meant.moment;
  return std::nullopt;
}

// The values of kMeant. The schema is chosen by its letters, too, and whatever they are the table
// is.
std::vector<std::string> meant_names(const TablePath& written, const TablePath& folded) {
  std::vector<std::string> names = {written.sql(), TablePath{written.schema, folded.table}.sql(),
                                    TablePath{folded.schema, written.table}.sql(), folded.sql()};
  for (size_t i = 1; i < names.size(); ++i)
    if (names[i] == names[0]) names[i].clear();
  names.emplace_back(written.schema.empty() ? "t" : "f");
  return names;
}

// Letters beyond ASCII as SQL takes them, but for those in quotes.
std::u16string with_folded_letters(Session& s, std::u16string_view given) {
  std::u16string name(given);
  bool is_quoted = false;
  for (char16_t& c : name) {
    is_quoted ^= c == u'"';
    if (!is_quoted) c = s.database.folded(c);
  }
  return name;
}

// `is_former`: at "repeatable read" the transaction sees another table or none by this name, or
// other columns by theirs. All that the server knows by names is as old, while PostgreSQL goes by
// the present ones.
struct Meaning {
  std::u16string table;
  bool is_former = false;
};

// PostgreSQL keeps the tables of a text that it has read until the transaction ends, whatever they
// are, and wants no right for that. LOCK TABLE takes no foreign ones, and views not from everybody.
void wait_for(Session& s, const std::u16string& table) {
  s.database.define("PREPARE kob_kept AS SELECT FROM " + quoted_table(table) +
                    "; DEALLOCATE kob_kept");
}

// The table that is meant, with its schema: the one with these very letters, else the one that SQL
// would take, which folds what has no quotes. That one comes first when its schema does, or whoever
// may create tables in a later one could put "TOWNS" before the caller's towns. One that is not
// there is where it would be made.
Meaning look_for(Session& s, const std::u16string& given, const std::string& moment,
                 int num_waits = 0) {
  const TablePath written = path_of(given, Capitals::kKept);
  TablePath path = path_of(with_folded_letters(s, given));
  const std::u16string folded = path.table;
  std::vector<std::string> premise = meant_names(written, path);
  Statement found = s.database.prepare(
      std::string("SELECT nspname, relname, coalesce(current_schema(), 'public'), c.oid, ") +
      kTableStampSql +
      ", relkind IN ('r', 'p') AND NOT relrowsecurity AND has_table_privilege(c.oid, 'SELECT'), "
      "id IS DISTINCT FROM CASE WHEN c.oid IS NOT NULL AND " +
      kHasSeenColumns +
      " THEN to_regclass(format('%I.%I', nspname, relname))::oid END FROM (SELECT " + kMeant +
      " AS id) meant LEFT JOIN pg_catalog.pg_class c ON c.oid = id LEFT JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace");
  found.keep_plan();
  found.leave_nothing();
  for (int i = 0; const std::string& name : premise)
    name.empty() ? found.bind_null(++i) : found.bind(++i, std::string_view(name));
  const bool is_known = found.step(), is_there = is_known && !found.is_null(0);
  if (is_there) path = {found.text(0), found.text(1)};
  if (path.schema.empty()) path.schema = is_known ? found.text(2) : u"public";
  const std::u16string table = path.name();
  if (!is_known) return {table};
  const bool has_other_name = found.number(6) != 0;
  const auto id = static_cast<Oid>(found.number(3));
  const std::string stamp = is_there ? std::string(found.bytes(4)) : "",
                    watch = is_there && found.number(5) ? watch_sql(table, id) : "";
  found.reset();
  if (has_other_name && !s.database.sees_commits()) return {table, true};
  // Somebody gives it another name at this moment: PostgreSQL has found it by the former one, and
  // by the present one the next statement would hit a table that nobody has asked for.
  if (is_there && path.table != written.table && path.table != folded && num_waits < 10) {
    wait_for(s, table);
    return look_for(s, given, moment, num_waits + 1);
  }
  premise.push_back(path.sql());
  for (const auto part : std::views::split(stamp, ' '))
    premise.emplace_back(part.begin(), part.end());
  if (!is_there) premise.clear();
  if (note_look(s, given, {table, id, std::move(premise), watch, moment}, stamp))
    notice_other_names(s, table);
  return {table};
}

Meaning meaning_of(Session& s, const std::u16string& given) {
  std::string moment;
  if (const auto known = known_table(s, given, &moment)) return {*known};
  if (writes_rows(s)) {
    // He waits for whoever changes the table just now: before that a look would be too early.
    const auto& names = s.database.tables.names;
    if (!names.contains(given)) look_for(s, given, moment);
    const auto known = names.find(given);
    if (known != names.end() && known->second->id) wait_for(s, known->second->table);
  }
  return look_for(s, given, moment);
}
std::u16string full_name(Session& s, const std::u16string& given) {
  return meaning_of(s, given).table;
}

// For whoever works with the table, and doesn't only tell what it is called.
std::u16string name_for_work(Session& s, const std::u16string& given) {
  const auto [table, is_former] = meaning_of(s, given);
  if (is_former)
    s.database.note({sqlstate(kSeesFormerNames),
                     u"other programs have made or renamed tables or columns since the "
                     u"transaction began, which doesn't see what " +
                         given + u" is now: end it first"});
  return table;
}

// PostgreSQL would cut it, and nobody would find the table, column or index again.
int32_t refuse_long_name(int32_t status, std::u16string_view letters) {
  const std::u16string why =
      u"PostgreSQL has no names of more than 63 bytes: " + std::u16string(letters);
  Session* const s = session_at_work();
  return s ? s->error(status, sqlstate("42622"), why) : status;
}

bool is_own_schema(std::u16string_view schema) {
  return schema == u"kob_store" || schema == u"kob" || schema == u"information_schema" ||
         schema.starts_with(u"pg_catalog") || schema.starts_with(u"pg_toast");
}

}  // namespace

bool needs_rows(const Session& s) {
  using enum Command;
  return writes_rows(s) ||
         s.serves({QueryLayer, QueryWithInfo, ExecuteSpatialQuery, FetchRow, FetchNextRow});
}

int64_t changes_of(Session& s, std::u16string_view table) {
  if (!table.empty()) full_name(s, std::u16string(table));
  return s.database.changes_of_tables();
}

void look_at_layers(Session& s) {
  struct Seen {
    std::u16string bare, table;
    Oid id;
    std::string stamp;
  };
  std::vector<Seen> all;
  Statement row = ask_catalogue(
      s, std::string("SELECT nspname, relname, pg_table_is_visible(c.oid), c.oid, ") +
             kTableStampSql +
             " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace "
             "WHERE c.oid IN (SELECT table_id FROM kob_layers)");
  while (row.ok() && row.step()) {
    const TablePath path{row.text(0), row.text(1)};
    const std::u16string table = path.name();
    all.push_back({row.number(2) ? TablePath{{}, path.table}.name() : table, table,
                   static_cast<Oid>(row.number(3)), std::string(row.bytes(4))});
  }
  row.reset();
  for (const Seen& seen : all) note_look(s, seen.bare, {seen.table, seen.id}, seen.stamp);
}

std::u16string table_name(std::u16string_view given) {
  if (given.empty()) return {};
  Session* const s = session_at_work();
  return s ? name_for_work(*s, std::u16string(given)) : path_of(given).name();
}

std::u16string told_name(std::u16string_view table) {
  const TablePath path = path_of(table);
  std::u16string bare = TablePath{{}, path.table}.name(), name = path.name();
  Session* const s = session_at_work();
  if (!s) return name;
  if (full_name(*s, bare) == name) return bare;
  full_name(*s, name);  // it may be a former one (with_present_names)
  return name;
}

void keep_table(Session& s, std::u16string_view table) {
  const std::u16string name(table);
  if (writes_rows(s)) {
    s.database.doubt_names();  // programs delete row after row, and there may be hundreds of tables
  } else {
    s.database.looks().renew();
    wait_for(s, name);
    // Within a transaction PostgreSQL tells of no entries that others have changed.
    s.database.distrust_tables();
  }
  name_for_work(s, name);  // its entries follow it
}

int32_t check_users_table(Session& s, std::u16string_view table) {
  const TablePath path = path_of(table);
  if (is_own_schema(path.schema) || path.table.starts_with(u"kob_")) return GXE_TABLE_NOT_FOUND;
  for (const std::u16string& part : {path.schema, path.table})
    if (is_too_long(part)) return refuse_long_name(GXE_TABLE_NOT_FOUND, part);
  // Before anything is done: a part of it might be allowed.
  Statement owner = s.database.prepare(
      "SELECT pg_has_role(relowner, 'USAGE') FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  if (!owner.bind(1, path.sql()).step())
    return owner.is_done() ? refuse_missing(s, table) : s.dbms_error();
  if (!owner.number(0)) return GXE_NO_PERMISSION;
  owner.reset();
  // These two don't come one after the other, as those of Session::alone() do: each would keep the
  // table from the other one.
  const bool is_alone = !s.serves({Command::TableDropColumn, Command::TableRenameColumn});
  if (is_alone && s.database.in_transaction()) keep_table(s, table);
  return s.heed(GXE_SUCCESS);
}

int32_t check_new_table(std::u16string_view table) {
  if (table.empty()) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_text(table)) return status;
  const TablePath path = path_of(table);
  if (path.table.starts_with(u"kob_")) return refuse_own_name(u"kob_");
  return is_own_schema(path.schema) || path.table.empty() ? int32_t{GXE_INVALID_PARAMETER}
                                                          : check_new_part(path.table);
}

int32_t check_new_part(std::u16string_view letters, int32_t too_long) {
  return is_too_long(letters) ? refuse_long_name(too_long, letters) : check_text(letters);
}
bool is_new_part(std::u16string_view letters) {
  return !is_too_long(letters) && !check_text(letters);
}

std::u16string folded_name(std::u16string_view given) {
  Session* const s = session_at_work();
  std::u16string letters(given);
  for (char16_t& c : letters)
    if (c >= u'A' && c <= u'Z')
      c = static_cast<char16_t>(c - u'A' + u'a');
    else if (s)
      c = s->database.folded(c);
  return letters;
}

// "Name" before name, whichever is written without quotes, and both before NAME. What isn't
// declared as a text would be cut as a name.
std::optional<std::u16string> find_column(Session& s, std::u16string_view table,
                                          std::u16string_view given) {
  const std::u16string_view bare = without_table(table, given);
  Statement column = s.database.prepare(
      "SELECT attname, atttypid, attnum FROM pg_catalog.pg_attribute WHERE attrelid = "
      "to_regclass(?1) AND attnum > 0 AND NOT attisdropped AND (attname = ?2::text OR attname = "
      "?4::text OR lower(attname) IN (lower(?2 COLLATE \"C\"), lower(?3 COLLATE \"C\"))) ORDER BY "
      "attname = ?2::text DESC, attname = ?3::text DESC, attname = ?4::text DESC, attnum LIMIT 1");
  column.bind(1, quoted_table(table)).bind(2, given);
  column.bind(3, without_quotes(bare)).bind(4, letters_of_name(bare));
  if (!column.step()) return std::nullopt;
  std::u16string name = column.text(0);
  const bool has_shapes = s.database.is_of_shapes(static_cast<Oid>(column.number(1)));
  const int64_t place = column.number(2);
  column.reset();
  if (has_shapes) notice_shapes(s, table, name, place);
  return name;
}

}  // namespace kob::store

// Metadata entries of tables and of the instance, which are rows of kob_metadata.
#include <algorithm>
#include <ctime>
#include <optional>
#include <vector>

#include "own/session/foreign_changes.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// A table that is renamed or dropped takes its entries along, since they are found by table_name.
// Clauses of clients call it by the name of the record's field.
std::string select_entries(const std::string& object_name = "table_name") {
  return "SELECT * FROM (SELECT record_id, " + object_name +
         " AS object_name, '' AS object_owner, object_type, class_name, property, value, "
         "description, date, table_name FROM kob_metadata) entries";
}
// For those clauses, which have the names that clients are told.
std::string select_told_entries(Session& s) {
  std::string told = "CASE";
  Statement table =
      s.database.prepare("SELECT DISTINCT table_name FROM kob_metadata WHERE object_type <> 4");
  while (table.step()) {
    const std::u16string name = table.text(0), told_as = told_name(name);
    if (told_as != name)
      told += " WHEN object_type <> 4 AND table_name = " + as_value(name) + " THEN " +
              as_value(told_as);
  }
  return select_entries(told + " WHEN 1 = 1 THEN table_name END");
}
constexpr int32_t kMost = 1 << 24;  // entries of one request, each some KB

// Which entries a request is about: those of a table, or those of the instance.
struct Object {
  std::u16string table;
  int32_t type = GX_METADATA_INSTANCE;

  std::string sql() const {
    return type == GX_METADATA_INSTANCE ? "object_type = 4 AND CAST(?1 AS text) IS NOT NULL"
                                        : "object_type <> 4 AND table_name = ?1";
  }
};
Object object_of(const TableName& table) {
  return {table, GX_METADATA_TABLE};
}

using Entries = std::vector<GX_METADATAINFO>;
using EntryIds = std::vector<int32_t>;

int32_t read_count(Session& s) {
  const auto count = s.read<int32_t>();
  if (count < 0 || count > kMost) s.check(GXE_INVALID_PARAMETER);
  return count;
}

}  // namespace

template <>
Entries Session::read<Entries>() {
  Entries entries;  // made as they come, since a count alone is only a claim
  for (int32_t left = read_count(*this); left > 0; --left)
    check(CH_read_metadata(channel_, &entries.emplace_back()));
  return entries;
}
template <>
EntryIds Session::read<EntryIds>() {
  EntryIds ids(read_count(*this));
  if (!ids.empty())
    check(CH_read_long_array(channel_, ids.data(), static_cast<uint32_t>(ids.size())));
  return ids;
}

namespace {

int32_t check(Session& s, const Object& object) {
  if (int32_t status = make_catalogue(s)) return status;
  return object.type == GX_METADATA_INSTANCE || exists(s, object.table) ? GXE_SUCCESS
                                                                        : GXE_TABLE_NOT_FOUND;
}

void bind(Statement& statement, const GX_METADATAINFO& entry) {
  statement.bind(2, view(entry.class_name)).bind(3, view(entry.property));
  statement.bind(4, view(entry.value)).bind(5, view(entry.description));
  statement.bind(6, int64_t{std::time(nullptr)});
}

int32_t add(Session& s, const Object& object, const Entries& entries) {
  return s.alone([&]() {
    if (int32_t status = check(s, object)) return status;
    Statement insert = s.database.prepare(
        "INSERT INTO kob_metadata (table_name, class_name, property, value, description, date, "
        "object_type) VALUES (?, ?, ?, ?, ?, ?, ?)");
    for (const GX_METADATAINFO& entry : entries) {
      const bool is_instance = object.type == GX_METADATA_INSTANCE;
      insert.bind(1, is_instance ? view(entry.object_name) : std::u16string_view(object.table));
      bind(insert, entry);
      if (!insert.bind(7, int64_t{object.type}).run()) return s.dbms_error();
      insert.reset();
    }
    return GXE_SUCCESS;
  });
}

// An entry that was read has its id. A new record means the one with its class and property.
int32_t alter(Session& s, const Object& object, const Entries& entries) {
  return s.alone([&]() {
    if (int32_t status = check(s, object)) return status;
    Statement update = s.database.prepare(
        "UPDATE kob_metadata SET class_name = ?2, property = ?3, value = ?4, description = ?5, "
        "date = ?6 WHERE CASE WHEN ?7 > 0 THEN record_id = ?7 ELSE class_name = ?2 AND property = "
        "?3 END AND " +
        object.sql());
    for (const GX_METADATAINFO& entry : entries) {
      update.bind(1, object.table);
      bind(update, entry);
      if (!update.bind(7, int64_t{entry.record_id}).run()) return s.dbms_error();
      if (s.database.num_changed() == 0) return GXE_METADATA_NOT_FOUND;
      update.reset();
    }
    return GXE_SUCCESS;
  });
}

int32_t remove(Session& s, const Object& object, const EntryIds& ids) {
  return s.alone([&]() {
    if (int32_t status = check(s, object)) return status;
    Statement statement =
        s.database.prepare("DELETE FROM kob_metadata WHERE " + object.sql() + " AND record_id = ?");
    for (const int32_t id : ids) {
      if (!statement.bind(1, object.table).bind(2, int64_t{id}).run()) return s.dbms_error();
      if (s.database.num_changed() == 0) return GXE_METADATA_NOT_FOUND;
      statement.reset();
    }
    return GXE_SUCCESS;
  });
}

GX_METADATAINFO read_row(const Statement& row) {
  GX_METADATAINFO entry{};
  memcpy(entry.tag, "MtD", 4);
  entry.record_id = static_cast<int32_t>(row.number(0));
  entry.object_type = static_cast<int32_t>(row.number(3));
  const std::u16string object = row.text(9);
  put(entry.object_name, entry.object_type == GX_METADATA_INSTANCE ? object : told_name(object));
  put(entry.class_name, row.text(4));
  put(entry.property, row.text(5));
  put(entry.value, row.text(6));
  put(entry.description, row.text(7));
  entry.date = static_cast<uint32_t>(row.number(8));
  return entry;
}

void answer_list(Session& s, Statement& row) {
  if (!row.ok()) return s.answer(s.dbms_error());
  std::vector<GX_METADATAINFO> entries;
  while (row.step()) entries.push_back(read_row(row));
  if (!row.is_done()) return s.answer(s.dbms_error());
  s.answer_list(CH_write_metadata_list, entries);
}

// False also when nobody can know.
bool has_entries(Session& s) {
  return ask_catalogue(s, "SELECT 1 FROM kob_metadata").ok();
}

}  // namespace

int32_t add_table_metadata(Session& s, const TableName& table, const Entries& entries) {
  return add(s, object_of(table), entries);
}
int32_t alter_table_metadata(Session& s, const TableName& table, const Entries& entries) {
  return alter(s, object_of(table), entries);
}
int32_t delete_table_metadata(Session& s, const TableName& table, const EntryIds& ids) {
  return remove(s, object_of(table), ids);
}
int32_t add_instance_metadata(Session& s, const Entries& entries) {
  return add(s, {}, entries);
}
int32_t alter_instance_metadata(Session& s, const Entries& entries) {
  return alter(s, {}, entries);
}
int32_t delete_instance_metadata(Session& s, const EntryIds& ids) {
  return remove(s, {}, ids);
}

int32_t delete_table_metadata_where(Session& s, const TableName& table, const Text& clause) {
  const Object object = object_of(table);
  const Condition condition = Condition::on_names(clause);
  return s.alone([&]() {
    if (int32_t status = check(s, object)) return status;
    Statement statement =
        prepare_clause(s.database,
                       "DELETE FROM kob_metadata WHERE " + object.sql() +
                           " AND record_id IN (SELECT record_id FROM (" + select_told_entries(s) +
                           ") chosen" + condition.where() + condition.tail() + ")",
                       1);
    if (!statement.ok() || !statement.bind(1, object.table).run()) return s.dbms_error();
    return GXE_SUCCESS;
  });
}

void list_table_metadata(Session& s, const TableName& table) {
  if (!exists(s, table)) return s.answer(GXE_TABLE_NOT_FOUND);
  if (!has_entries(s)) return s.answer(why_not_found(s, GXE_SUCCESS), int32_t{0});
  Statement row = s.database.prepare(select_entries() +
                                     " WHERE object_type <> 4 AND object_name = ? ORDER BY 1");
  answer_list(s, row.bind(1, table));
}

void get_metadata_by_id(Session& s, int32_t id) {
  const std::optional<GX_METADATAINFO> entry =
      with_present_names(s, [&]() -> std::optional<GX_METADATAINFO> {
        Statement row = ask_catalogue(s, select_entries() + " WHERE record_id = ?");
        if (!row.ok() || !row.bind(1, int64_t{id}).step()) return {};
        return read_row(row);
      });
  if (!entry) return s.answer(why_not_found(s, GXE_METADATA_NOT_FOUND));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_metadata, &*entry);
}

void list_metadata(Session& s, const Text& clause) {
  follow_since_login(s);
  const Condition condition = Condition::on_names(clause);
  if (!has_entries(s)) return s.answer(why_not_found(s, GXE_SUCCESS), int32_t{0});
  Statement row = prepare_clause(s.database, select_told_entries(s) + condition.where() +
                                                 condition.tail_or_order("record_id"));
  answer_list(s, row);
}

const Commands kCommands = {
    {Command::TableMetadataAdd, served<add_table_metadata>},
    {Command::TableMetadataAlter, served<alter_table_metadata>},
    {Command::TableMetadataDelete, served<delete_table_metadata>},
    {Command::TableMetadataDeleteWhere, served<delete_table_metadata_where>},
    {Command::TableMetadataGetList, served<list_table_metadata>},
    {Command::MetadataGetById, served<get_metadata_by_id>},
    {Command::MetadataGetList, served<list_metadata>},
    {Command::ConnectionInstanceMetadataAdd, served<add_instance_metadata>},
    {Command::ConnectionInstanceMetadataAlter, served<alter_instance_metadata>},
    {Command::ConnectionInstanceMetadataDelete, served<delete_instance_metadata>},
};

}  // namespace kob::store

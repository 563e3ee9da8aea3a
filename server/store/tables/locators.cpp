// Locators, which find places by their addresses. The store keeps them for clients.
#include <vector>

#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/more_tables.h"

namespace kob::store {
namespace {

constexpr char kSelect[] =
    "SELECT * FROM (SELECT locator_id, name, 'main' AS owner, category, type, description FROM "
    "kob_locators) locators";

}  // namespace

// A property can have several values. They keep their order.
const char kLocatorTables[] =
    "CREATE TABLE IF NOT EXISTS kob_locators (locator_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "name TEXT NOT NULL UNIQUE COLLATE NOCASE, category TEXT NOT NULL, type INTEGER NOT NULL, "
    "description TEXT NOT NULL);"
    "CREATE TABLE IF NOT EXISTS kob_locator_properties (place INTEGER PRIMARY KEY, "
    "locator_id INTEGER NOT NULL, name TEXT NOT NULL, value TEXT NOT NULL);";

namespace {

// A record with the texts of its properties.
class Locator {
 public:
  Locator() { memcpy(record_.tag, "LoC", 4); }

  void read(Session& s, const Statement& row) {
    record_.locator_id = static_cast<int32_t>(row.number(0));
    put(record_.name, row.text(1));
    put(record_.owner, row.text(2));
    put(record_.category, row.text(3));
    record_.type = static_cast<int32_t>(row.number(4));
    put(record_.description, row.text(5));
    Statement property = ask_catalogue(
        s, "SELECT name, value FROM kob_locator_properties WHERE locator_id = ? ORDER BY place");
    property.bind(1, row.number(0));
    while (property.step()) {
      names_.push_back(property.text(0));
      values_.push_back(property.text(1));
    }
  }
  // A record whose lists point to the texts here.
  const GX_LOCATORINFO& record() {
    for (std::u16string& name : names_) name_pointers_.push_back(name.data());
    for (std::u16string& value : values_) value_pointers_.push_back(value.data());
    record_.num_properties = static_cast<int32_t>(names_.size());
    record_.properties = name_pointers_.data();
    record_.values = value_pointers_.data();
    return record_;
  }

 private:
  GX_LOCATORINFO record_{};
  std::vector<std::u16string> names_, values_;
  std::vector<WChar*> name_pointers_, value_pointers_;
};

// Finds a locator by its name, also behind that of its owner, which is always the same here.
int64_t find(Session& s, std::u16string_view name) {
  if (const size_t dot = name.rfind(u'.'); dot != name.npos) name.remove_prefix(dot + 1);
  Statement row = ask_catalogue(s, "SELECT locator_id FROM kob_locators WHERE name = ?");
  return row.ok() && row.bind(1, name).step() ? row.number(0) : 0;
}

int32_t store_properties(Session& s, int64_t id, const GX_LOCATORINFO& locator) {
  if (int32_t status =
          change_catalogue(s, "DELETE FROM kob_locator_properties WHERE locator_id = ?", id))
    return status;
  for (int32_t i = 0; i < locator.num_properties; ++i)
    if (int32_t status = change_catalogue(
            s, "INSERT INTO kob_locator_properties (locator_id, name, value) VALUES (?, ?, ?)", id,
            view(locator.properties[i]), view(locator.values[i])))
      return status;
  return GXE_SUCCESS;
}

int32_t create(Session& s, const GX_LOCATORINFO& locator) {
  if (int32_t status = make_catalogue(s)) return status;
  if (int32_t status = make_more_tables(s, kLocatorTables)) return status;
  if (find(s, view(locator.name))) return GXE_LOCATOR_EXISTS;
  if (int32_t status = change_catalogue(
          s, "INSERT INTO kob_locators (name, category, type, description) VALUES (?, ?, ?, ?)",
          view(locator.name), view(locator.category), int64_t{locator.type},
          view(locator.description)))
    return status;
  return store_properties(s, s.database.last_id(), locator);
}

// A record that was read has its id, and may bring another name.
int32_t alter(Session& s, const GX_LOCATORINFO& locator) {
  const int64_t named = find(s, view(locator.name)),
                id = locator.locator_id ? int64_t{locator.locator_id} : named;
  if (named && named != id) return GXE_LOCATOR_EXISTS;
  Statement update = ask_catalogue(
      s,
      "UPDATE kob_locators SET name = ?, category = ?, type = ?, description = ? WHERE locator_id "
      "= ?");
  if (!update.ok()) return why_not_found(s, GXE_LOCATOR_NOT_FOUND);
  update.bind(1, view(locator.name)).bind(2, view(locator.category));
  update.bind(3, int64_t{locator.type}).bind(4, view(locator.description)).bind(5, id);
  if (!update.run()) return s.dbms_error();
  if (s.database.num_changed() == 0) return GXE_LOCATOR_NOT_FOUND;
  return store_properties(s, id, locator);
}

int32_t create_locator(Session& s, const GX_LOCATORINFO& locator) {
  return s.alone([&] { return create(s, locator); });
}
int32_t alter_locator(Session& s, const GX_LOCATORINFO& locator) {
  return s.alone([&] { return alter(s, locator); });
}

int32_t delete_locator(Session& s, int32_t locator_id) {
  const int64_t id = locator_id;
  return s.alone([&]() {
    if (int32_t status =
            change_catalogue(s, "DELETE FROM kob_locator_properties WHERE locator_id = ?", id))
      return status;
    Statement row = ask_catalogue(s, "DELETE FROM kob_locators WHERE locator_id = ? RETURNING 1");
    const bool was_there = row.ok() && row.bind(1, id).step();
    return was_there && row.run() ? GXE_SUCCESS : why_not_found(s, GXE_LOCATOR_NOT_FOUND);
  });
}

void answer(Session& s, int64_t id) {
  Statement row = ask_catalogue(s, std::string(kSelect) + " WHERE locator_id = ?");
  if (!row.ok() || !row.bind(1, id).step())
    return s.answer(why_not_found(s, GXE_LOCATOR_NOT_FOUND));
  Locator locator;
  locator.read(s, row);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_locator, &locator.record());
}
void get_locator(Session& s, const Text& name) {
  answer(s, find(s, name));
}
void get_locator_by_id(Session& s, int32_t id) {
  answer(s, id);
}

void list_locators(Session& s, const Text& clause) {
  const Condition condition = Condition::on_names(clause);
  if (!ask_catalogue(s, "SELECT 1 FROM kob_locators").ok())
    return s.answer(why_not_found(s, GXE_SUCCESS), int32_t{0});
  Statement row = prepare_clause(
      s.database, kSelect + condition.where() + condition.tail_or_order("locator_id"));
  if (!row.ok()) return s.answer(s.dbms_error());
  std::vector<Locator> locators;
  while (row.step()) locators.emplace_back().read(s, row);
  if (!row.is_done()) return s.answer(s.dbms_error());
  std::vector<GX_LOCATORINFO> records;
  for (Locator& locator : locators) records.push_back(locator.record());
  s.answer_list(CH_write_locator_list, records);
}

}  // namespace

const Commands kCommands = {
    {Command::LocatorCreate, served<create_locator>},
    {Command::LocatorAlter, served<alter_locator>},
    {Command::LocatorDelete, served<delete_locator>},
    {Command::LocatorGetInfo, served<get_locator>},
    {Command::LocatorGetInfoById, served<get_locator_by_id>},
    {Command::LocatorGetInfoList, served<list_locators>},
};

}  // namespace kob::store

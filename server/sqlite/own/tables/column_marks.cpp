/*
 * Writes the mark of a table and reads from it which old column has which name now. names_in takes
 * both lists out of the trigger's text, and follow_names pairs them by place; where the mark
 * doesn't fit the old names, follow_places compares the two lists of columns instead. Names that
 * are taken or out of order then become empty. The mark has to be renewed once the changes have
 * the table's present columns, or the next comparison starts from outdated names.
 */
#include "own/tables/column_marks.h"

#include <algorithm>

#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

struct NamesInMark {
  Names then, now;
};
NamesInMark names_in(std::string_view mark) {
  NamesInMark names;
  Tokens token(mark);
  // Both calls go on with the same tokens, so they must follow the order of the text. Without a
  // mark both lists stay empty.
  const auto read = [&token](std::string_view start, std::string_view end, Names* list) {
    while (token && !token.is(start)) token.next();
    for (; token && !token.is(end); token.next())
      if ((*token).starts_with('"')) list->push_back(without_quotes(from_utf8(*token)));
  };
  read("OF", "ON", &names.now);
  read("SELECT", "END", &names.then);
  return names;
}

Names names_of(const std::vector<ColumnOfTable>& columns, size_t first = 0) {
  Names names;
  for (size_t i = first; i < columns.size(); ++i) names.push_back(columns[i].name);
  return names;
}

int place_in(const Names& names, std::u16string_view name) {
  const auto found =
      std::ranges::find_if(names, [&](const auto& one) { return is_same_name(one, name); });
  return found == names.end() ? -1 : static_cast<int>(found - names.begin());
}

// Others may have dropped the mark. Then columns that were only renamed or added stand in their
// places, and those that were only dropped leave all others their names.
std::optional<Names> follow_places(const Names& old, const Names& present) {
  const auto stays = [&](size_t i) {
    const int place = place_in(present, old[i]);
    return place < 0 || place == static_cast<int>(i);
  };
  size_t num_staying = 0;
  while (num_staying < old.size() && stays(num_staying)) ++num_staying;
  // From a, b, c to a, x, c each old name is either at its place or gone, so x is b renamed.
  if (num_staying == old.size() && present.size() >= old.size())
    return Names(present.begin(), present.begin() + static_cast<ptrdiff_t>(old.size()));
  // Otherwise the present names must be old ones in their old order. a, c passes, and follow_names
  // then finds that b has gone; a new name has place -1 and ends the attempt.
  int last = -1;
  for (const std::u16string& name : present) {
    const int place = place_in(old, name);
    if (place <= last) return std::nullopt;
    last = place;
  }
  return old;
}

// A column that has gone keeps its name in the mark, and another one may have got it since.
bool forget_taken_names(const Names& old, Names* names) {
  // If a was dropped and b then renamed to a, the mark says a twice. The first still has its old
  // name and is cleared; the second was renamed and keeps it. If both were renamed, nobody can
  // tell which one is there.
  for (size_t i = 0; i < names->size(); ++i)
    for (size_t j = 0; j < names->size(); ++j) {
      if (i == j || (*names)[i].empty() || !is_same_name((*names)[i], (*names)[j])) continue;
      if (!is_same_name((*names)[i], old[i])) {
        if (!is_same_name((*names)[j], old[j])) return false;
        continue;
      }
      (*names)[i].clear();
    }
  return true;
}

}  // namespace

std::string mark_sql(int64_t registration, std::u16string_view table, const Names& columns) {
  std::string now, then;
  for (const std::u16string& column : columns) {
    now += ", " + quoted(column);
    then += ", 0 AS " + quoted(column);
  }
  // For table 5 with a column a: AFTER UPDATE OF rowid, "a" ... SELECT 0, 0 AS "a". rowid and the
  // first 0 keep the lists valid without columns, and having no quotes they are no names to
  // names_in. WHEN 0 keeps the trigger from ever acting.
  return "CREATE TRIGGER kob_table_" + std::to_string(registration) + " AFTER UPDATE OF rowid" +
         now + " ON " + quoted(table) + " WHEN 0 BEGIN SELECT 0" + then + "; END";
}

bool tells_columns(std::string_view mark, const Names& columns) {
  return names_in(mark).then == columns;
}

std::optional<Names> follow_names(std::string_view mark, const Names& old, const Names& present) {
  const NamesInMark marked = names_in(mark);
  const bool tells = marked.then == old && marked.now.size() == old.size();
  std::optional<Names> names = tells ? marked.now : follow_places(old, present);
  if (!names || !forget_taken_names(old, &*names)) return std::nullopt;
  // New columns come behind all others. So one that stands behind its successors has gone, and
  // another one came with its name.
  int next = static_cast<int>(present.size());
  // Goes from the last to the first. If a, b, c has become b, c, a, then c is at 1 and b at 0, and
  // a at 2 is not before b: it is a new column, and the old a gets an empty name.
  for (size_t i = names->size(); i-- > 0;) {
    std::u16string& name = (*names)[i];
    const int place = name.empty() ? -1 : place_in(present, name);
    name = place < 0 || place >= next ? u"" : present[place];
    if (!name.empty()) next = place;
  }
  return names;
}

Names names_in_changes(Session& s, const VersionedTable& table) {
  return names_of(columns_of(s, from_utf8(table.changes())), table.num_own_columns());
}

static std::string mark_of(Session& s, const VersionedTable& table) {
  Statement row =
      s.database.prepare("SELECT sql FROM main.sqlite_schema WHERE type = 'trigger' AND name = ?");
  row.bind(1, "kob_table_" + std::to_string(table.registration));
  return row.step() ? to_utf8(row.text(0)) : "";
}

std::optional<Names> present_names(Session& s, const VersionedTable& table) {
  return follow_names(mark_of(s, table), names_in_changes(s, table), names_of(table.columns));
}

// Both lists must agree with the columns, for after a rename only the one behind UPDATE OF has
// changed.
std::string renewed_mark_sql(Session& s, const VersionedTable& table) {
  const Names columns = names_of(table.columns);
  const NamesInMark marked = names_in(mark_of(s, table));
  if (marked.then == columns && marked.now == columns) return "";
  return "DROP TRIGGER IF EXISTS kob_table_" + std::to_string(table.registration) + ";" +
         mark_sql(table.registration, table.name, columns) + ";";
}

}  // namespace kob::store

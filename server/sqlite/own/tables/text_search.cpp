#include "own/tables/text_search.h"

#include <sqlite3.h>

#include <memory>
#include <new>
#include <string>

#include "base/system/text.h"
#include "own/database/confined.h"
#include "own/database/sql_function.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

struct Close {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

// '"a", "b"' is a list of names. Anything else would become SQL of whoever calls the function.
std::string names_in(std::string_view list) {
  std::string names;
  for (Tokens token(list); token; token.next())
    if ((*token)[0] == '"') add_to(names, quoted(from_utf8(unquoted(*token))));
  return names;
}

// An index in memory with one row, which takes the texts of one after the other. What divides texts
// into words is then the same as in the index of the table.
class OneRow {
 public:
  OneRow(const std::string& columns, int num_texts) {
    sqlite3* made = nullptr;
    const int code = sqlite3_open(":memory:", &made);
    database_.reset(made);
    if (code != SQLITE_OK) throw std::bad_alloc();
    confine(made);
    std::string markers;
    for (int i = 0; i < num_texts; ++i) markers += ", ?";
    sqlite3_step(prepare("CREATE VIRTUAL TABLE found USING fts5(" + columns + ")").get());
    put_ = prepare("REPLACE INTO found (rowid, " + columns + ") VALUES (1" + markers + ")");
    search_ = prepare("SELECT 1 FROM found WHERE found MATCH ?");
  }

  // SQLITE_ROW when the search finds it, or SQLITE_DONE.
  int find(sqlite3_value* query, int num_texts, sqlite3_value** texts) {
    for (int i = 0; i < num_texts; ++i) sqlite3_bind_value(put_.get(), i + 1, texts[i]);
    sqlite3_step(put_.get());
    if (const int code = sqlite3_reset(put_.get())) return code;
    sqlite3_bind_value(search_.get(), 1, query);
    const int found = sqlite3_step(search_.get());
    if (found == SQLITE_ROW || found == SQLITE_DONE) sqlite3_reset(search_.get());
    return found;
  }
  const char* message() const { return sqlite3_errmsg(database_.get()); }

 private:
  using Prepared = std::unique_ptr<sqlite3_stmt, Close>;
  Prepared prepare(const std::string& sql) {
    sqlite3_stmt* made = nullptr;
    if (sqlite3_prepare_v2(database_.get(), sql.c_str(), -1, &made, nullptr) != SQLITE_OK)
      throw std::bad_alloc();
    return Prepared(made);
  }

  std::unique_ptr<sqlite3, Close> database_;
  Prepared put_, search_;
};

void finds(sqlite3_context* context, int count, sqlite3_value** arguments) {
  constexpr int kColumns = 1, kTexts = 2;  // behind the query
  const int num_texts = count - kTexts;
  std::unique_ptr<OneRow> made;
  auto* row = static_cast<OneRow*>(sqlite3_get_auxdata(context, kColumns));
  if (!row) {
    const auto* columns = reinterpret_cast<const char*>(sqlite3_value_text(arguments[kColumns]));
    if (!columns) return;
    made = std::make_unique<OneRow>(names_in(columns), num_texts);
    row = made.get();
  }
  const int found = row->find(arguments[0], num_texts, arguments + kTexts);
  if (found == SQLITE_ROW || found == SQLITE_DONE)
    sqlite3_result_int(context, found == SQLITE_ROW);
  else
    sqlite3_result_error(context, row->message(), -1);
  // SQLite keeps it for the next row, or frees it at once.
  if (made)
    sqlite3_set_auxdata(context, kColumns, made.release(),
                        [](void* kept) { delete static_cast<OneRow*>(kept); });
}

}  // namespace

void add_text_search(sqlite3* database) {
  add_function_of_many<finds, 3>(database, "kob_finds",
                                 SQLITE_UTF8 | SQLITE_DIRECTONLY | SQLITE_DETERMINISTIC);
}

}  // namespace kob::store

// A table for SQL whose rows the server finds when it is asked. `Search` is one question:
//
//   using Source = ...;                                    what it searches
//   explicit Search(const Source& source);
//   static std::string declaration();                      CREATE TABLE ..., with its arguments
//                                                          as HIDDEN columns
//   static int choose_plan(const Source&, sqlite3_index_info*);
//   int begin(int plan, sqlite3_value** given, std::string* reason);
//   int next();
//   bool has_ended() const;
//   int64_t row_id() const;
//   void tell(int column, sqlite3_context* result);
//
// What gives an int gives SQLite's code. An exception for want of memory may leave any of them.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_SEARCHED_TABLE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_SEARCHED_TABLE_H_

#include <sqlite3.h>

#include <new>
#include <string>
#include <utility>

namespace kob::store {

template <class Search>
class SearchedTable : public sqlite3_vtab {
 public:
  // `first_query` names the table. SQLite asks for the columns when a statement first does so, and
  // tells of that as of a change to the store: so it is none that anybody runs.
  static bool add(sqlite3* database, const std::string& name, typename Search::Source source,
                  const std::string& first_query) {
    if (sqlite3_create_module_v2(database, name.c_str(), &kModule, new Source(std::move(source)),
                                 [](void* made) { delete static_cast<Source*>(made); }))
      return false;
    sqlite3_stmt* first = nullptr;
    const int code = sqlite3_prepare_v2(database, first_query.c_str(), -1, &first, nullptr);
    sqlite3_finalize(first);
    return code == SQLITE_OK;
  }

 private:
  using Source = typename Search::Source;
  // SQLite knows a search by its own record.
  struct Running : sqlite3_vtab_cursor {
    explicit Running(const Source& source) : sqlite3_vtab_cursor{}, search(source) {}
    Search search;
  };

  explicit SearchedTable(const Source& source) : sqlite3_vtab{}, source_(source) {}

  static Search& of(sqlite3_vtab_cursor* running) { return static_cast<Running*>(running)->search; }

  // No exception may pass through SQLite.
  template <class Work>
  static int guarded(Work&& work) {
    try {
      return work();
    } catch (const std::bad_alloc&) {
      return SQLITE_NOMEM;
    }
  }

  static int connect(sqlite3* database, void* source, int, const char* const*, sqlite3_vtab** table,
                     char**) {
    // Its arguments are the server's, or SQL: no view or trigger of a store brings its own.
    sqlite3_vtab_config(database, SQLITE_VTAB_DIRECTONLY);
    return guarded([&] {
      const int code = sqlite3_declare_vtab(database, Search::declaration().c_str());
      if (!code) *table = new SearchedTable(*static_cast<const Source*>(source));
      return code;
    });
  }
  static int open(sqlite3_vtab* table, sqlite3_vtab_cursor** running) {
    return guarded([&] {
      *running = new Running(static_cast<const SearchedTable*>(table)->source_);
      return SQLITE_OK;
    });
  }

  static int begin(sqlite3_vtab_cursor* running, int plan, const char*, int,
                   sqlite3_value** given) {
    return guarded([&] {
      std::string reason;
      const int code = of(running).begin(plan, given, &reason);
      if (!reason.empty()) {
        sqlite3_free(running->pVtab->zErrMsg);
        running->pVtab->zErrMsg = sqlite3_mprintf("%s", reason.c_str());
      }
      return code;
    });
  }

  static constexpr sqlite3_module kModule = [] {
    sqlite3_module module{};
    module.xConnect = connect;
    module.xDisconnect = [](sqlite3_vtab* table) {
      delete static_cast<SearchedTable*>(table);
      return SQLITE_OK;
    };
    module.xBestIndex = [](sqlite3_vtab* table, sqlite3_index_info* plan) {
      return Search::choose_plan(static_cast<const SearchedTable*>(table)->source_, plan);
    };
    module.xOpen = open;
    module.xClose = [](sqlite3_vtab_cursor* running) {
      delete static_cast<Running*>(running);
      return SQLITE_OK;
    };
    module.xFilter = begin;
    module.xNext = [](sqlite3_vtab_cursor* running) {
      return guarded([&] { return of(running).next(); });
    };
    module.xEof = [](sqlite3_vtab_cursor* running) -> int { return of(running).has_ended(); };
    module.xColumn = [](sqlite3_vtab_cursor* running, sqlite3_context* result, int column) {
      return guarded([&] {
        of(running).tell(column, result);
        return SQLITE_OK;
      });
    };
    module.xRowid = [](sqlite3_vtab_cursor* running, sqlite3_int64* id) {
      *id = of(running).row_id();
      return SQLITE_OK;
    };
    return module;
  }();

  const Source& source_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_SEARCHED_TABLE_H_

// What only PostgreSQL's server keeps of a session.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_KEPT_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_KEPT_H_

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/database.h"
#include "own/database/facts.h"
#include "own/layers/bulk_index.h"
#include "own/versions/grown_tables.h"
#include "server/store/session/remembered.h"

namespace kob::store {

struct Layer;
struct RowIdColumn;
struct ShapeType;
struct VersionedTable;
struct ViewExpression;

// May a layer have shapes beyond an end of its plane? As of a second, see may_lie_beyond_end().
struct BeyondEnd {
  int64_t second = -1, num_changed = 0;
  bool may_lie_there = false;
};

struct Kept {
  void forget_tables() { default_branch.is_told = false; }
  void forget_undone() {}
  void forget_stream(int32_t) {}
  void forget_client() { written.registrations.clear(); }

  WrittenTables written;
  std::u16string dbms_version;
  // What was known when the connection came to rest in the client's pool.
  struct {
    std::chrono::steady_clock::time_point since;
    int64_t changes_of_tables = -1;  // Database::changes_of_tables()
    Database::Beginning beginning;
    bool has_undone = false;    // what the client had not committed
    bool is_beginning = false;  // PostgreSQL has not yet told how it went
  } rest;
  Remembered<std::shared_ptr<const RowIdColumn>> row_id_columns;
  Remembered<std::u16string> registered_tables;      // by the numbers of their registrations
  std::chrono::steady_clock::time_point counted_at;  // see count_behind_reserved()
  Facts<std::pair<std::u16string, std::u16string>, bool> lost_ids;  // by table and column
  Remembered<bool> has_archives;                                    // the store, any
  Remembered<std::optional<bool>> replaced_tables;                  // see refuse_replaced()
  Facts<std::u16string, std::shared_ptr<const std::vector<ShapeType>>> shape_types;  // by table
  // What the first rows of a table were like, until somebody looks at them again.
  std::pair<std::u16string, std::shared_ptr<const std::vector<ShapeType>>> former_shapes;
  // Columns of shapes that are no layers, by their tables, and what gives them their ids.
  Facts<std::u16string, std::vector<std::shared_ptr<const Layer>>> found_layers;
  std::vector<std::pair<std::u16string, std::u16string>> found_columns;
  // What the triggers of tables with branches were told last, see guard_default_branch().
  struct {
    bool was_refused = false, is_told = false;  // also after the last rollback
    std::string refusal;
  } default_branch;
  struct {
    std::vector<std::shared_ptr<const VersionedTable>> tables;
    Moment moment;
    int64_t look = 0;   // Database::present_look(), when they were like this
    std::string stamp;  // kTableStampSql
  } versioned;          // with versions or branches, see versioned_tables()
  // Their registrations, where edits don't fit the columns: these, and when to look again.
  struct UnfitEdits {
    std::string columns;
    std::chrono::steady_clock::time_point until;
  };
  std::map<int64_t, UnfitEdits> unfit_edits;
  // Of tables with versions, see archive_default(): is there a transaction of the client at whose
  // end they can be written, and are there any?
  struct {
    bool can_wait = false, are_waiting = false;
  } put_off_histories;
  std::map<int32_t, BeyondEnd> beyond_ends;                                      // by layer
  Facts<std::string, std::shared_ptr<const std::vector<ViewExpression>>> views;  // by their stamp
  Facts<int, std::string> stamp_of_views;
  Facts<std::u16string, bool> taking_copies;  // tables, of rows in blocks
  std::u16string columns_of_layers;           // as follow_before_list() has found them
  bool has_followed_names = false;            // of tables that others have changed, all of them
  int64_t lists_in = -1;  // the number of a command that lists tables which nobody has named
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_KEPT_H_

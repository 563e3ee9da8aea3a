// What only SQLite's server keeps of a session.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_KEPT_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_KEPT_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "own/database/statement.h"
#include "own/layers/bulk_index.h"
#include "own/versions/archive_moment.h"
#include "server/store/session/remembered.h"

namespace kob::store {

class ChangedRows;
struct Layer;
struct NumberTypes;
struct ReplacedTable;
struct RowIdColumn;
struct TablesInSql;
struct VersionedTable;
struct ViewExpression;

// What replaced_rows.h knows of tables.
struct ReplaceableTables {
  int64_t schema = -1;                   // Results::schema
  bool replace_by_themselves = false;    // by a constraint or a trigger, whatever a statement says
  std::map<std::string, bool> attached;  // the same for other files, as far as they were asked
  std::map<FoundTable, std::shared_ptr<const ReplacedTable>> tables;
};

// See left_images.h.
struct LeftImage {
  int64_t column, id;
};

struct Kept {
  // After a rollback they may be others, of a schema that was seen before.
  void forget_tables() { versioned_schema = views_schema = -1; }
  void forget_undone() { archive_moment.forget_undone(); }
  void forget_stream(int32_t id);
  void forget_client() { archive_moment.forget_client(); }

  ArchiveMoment archive_moment;

  // What the file was when it was last compared with the server's tables (foreign_changes.h).
  struct SeenFile {
    uint32_t commits = 0;                 // Database::num_commits()
    int64_t by_others = -1, tables = -1;  // commits_of_others(), version_of_tables()
  } compared;
  bool is_following = false;  // just now
  int64_t began = 0;          // the transaction, or else the command: what SQL takes for now
  // SQLite gives a transaction up when the disk is full and the like. The client believes that it
  // is in one, and what he does next must not be committed by itself: so another is begun, which
  // only its end can leave, with this status (transactions.h).
  int32_t lost_transaction = 0;
  Remembered<std::shared_ptr<const RowIdColumn>> row_id_columns;
  Remembered<bool> existing_tables;                   // what exists() answers
  Remembered<std::optional<bool>> replaced_tables;    // see refuse_replaced()
  Remembered<bool> long_ids;                          // what has_long_ids() answers
  Remembered<bool> keys_with_ids;                     // what check_given_ids() goes by
  Remembered<std::optional<std::u16string>> columns;  // see find_column(), which they answer
  Remembered<std::vector<std::u16string>> names_of_columns;
  std::vector<std::shared_ptr<const Layer>> temporary_layers;  // by their place in declarations
  ReplaceableTables replaceable;
  // What whole_numbers.h knows of tables, as long as nobody can have brought longer numbers:
  // neither others nor the client's own SQL, nor another schema. Streams write by the types that
  // they have.
  struct {
    int64_t by_others = -1, tables = -1, by_sql = -1;
    int64_t stamp = 0;  // another one whenever something was forgotten
    std::map<std::u16string, std::shared_ptr<const NumberTypes>, std::less<>> types;
    std::map<std::u16string, int32_t> of_values;  // by the names of a table and its column
  } numbers;
  int64_t num_sql_writes = 0;  // statements of the client's that have written something
  struct {
    int64_t schema = -1;  // Results::schema
    std::map<std::u16string, Listeners, std::less<>> tables;
  } listeners;
  std::unordered_set<int32_t> searched_indexes;  // that have a table in SQL (window_search.h)
  // The tables with versions, and what stands for views at a state.
  std::vector<std::shared_ptr<const VersionedTable>> versioned;
  int64_t versioned_schema = -1;                             // for which they are known
  std::vector<std::shared_ptr<ChangedRows>> changed_tables;  // what streams see of their changes
  std::shared_ptr<const std::vector<ViewExpression>> views;
  int64_t views_schema = -1;
  bool lacks_marks = false;  // there may be work for mark_tables() (foreign_changes.h)
  std::shared_ptr<TablesInSql> tables_in_sql;  // for the words of SQL
  struct {
    bool is_clients = false;        // what is prepared now is a client's own text
    bool is_there_already = false;  // ... of a trigger, see ClientsTriggers
    int num_questions = 0;          // or a question that somebody has about one, see AsItStands
  } preparing;
  std::vector<LeftImage>* left_images = nullptr;  // while a statement runs that may exchange some
  // How far sequences were drawn from, by their ids, for a store that lies in memory (sequences.h).
  std::unordered_map<int64_t, int64_t> given_numbers;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_KEPT_H_

// One client's session: its database, and what the server knows of the client.
#ifndef KOB_SERVER_STORE_SESSION_SESSION_H_
#define KOB_SERVER_STORE_SESSION_SESSION_H_

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "own/database.h"
#include "own/dialect.h"
#include "own/kept.h"
#include "server/common/session.h"
#include "server/store/session/remembered.h"
#include "server/store/versions/branch_session.h"
#include "server/store/versions/lock_changes.h"

namespace kob::store {

using namespace server;  // what every server has goes by its own name here, too

// What a program may want to tell apart.
int32_t status_of(const Failure& failure);

class Cursor;
class Lines;
class RasterTiles;
struct Layer;
struct RasterColumn;

// Ids of rows, from and to. Those that come in order are one range.
using RowRanges = std::vector<std::pair<int64_t, int64_t>>;
inline void add_row(RowRanges& ranges, int64_t id) {
  if (!ranges.empty() && ranges.back().second < id && ranges.back().second == id - 1) {
    ranges.back().second = id;
  } else {
    ranges.push_back({id, id});
  }
}

// Row ids that are reserved for this client: those from `next` to `last` he does not have yet.
struct ReservedIds {
  int64_t first = 1, next = 1, last = 0;
  bool may_be_undone = false;  // with the transaction that is open
};

// What tidying the tree of states did last.
struct TreeCompression {
  int64_t begin = 0, states_before = 0, end = 0, states_after = 0;
};

// Orders names as SQL compares them.
struct LessIgnoringCase {
  bool operator()(const std::string& a, const std::string& b) const { return comes_before(a, b); }
};

// A log file that is open.
struct OpenLog {
  int64_t id = 0;
  bool is_read_only = false;
  int64_t place = 0;                  // of the id that was read last
  std::vector<std::u16string> uuids;  // that the client reads
};

// A line of the tree of states, see find_line(), by the version of the file and
// Session::states_stamp.
struct KnownLine {
  int64_t version = -1, stamp = -1;
  std::vector<int64_t> ids;
};

// What a client has set or left behind. Whoever gets the connection after him begins with a new one
// (Session::forget_client): all that he could find of the other belongs here.
struct LeftByClient {
  int32_t autocommit = 0;      // after so many changed rows the server commits by itself
  int64_t changed_rows = 0;    // since the last commit
  int32_t lost_commit = 0;     // until the client begins anew or rolls back
  bool has_undone = false;     // the last rollback anything
  int32_t copy_failure = 0;    // of a load that ended while nobody could be told
  double wanted_moment = 0;    // that the next transaction shall have (archives.h)
  bool is_wanted_now = false;  // in the open one, so that no later one gets it
  BranchSession branch;
  TreeCompression last_compression;
  // The last row that he has inserted into each table.
  std::map<std::string, int64_t, LessIgnoringCase> last_ids;
  std::unordered_map<int32_t, std::shared_ptr<RasterTiles>> raster_tiles;  // by stream
  struct {
    int64_t rows = 0;    // that the last statement of a stream has written
    int32_t kept = 0;    // the raster of the row, which takes what is new
    int32_t shared = 0;  // ... of which other rows have their part: this one gets a copy
  } raster_update;
  std::unordered_map<int32_t, OpenLog> logs;  // by the handles that he has
  int32_t stream_spec[10] = {0, 0, 0, 0, 0, 0, 0, 0, 16, 0};
};

class Session : public server::Session, public Kept, public LeftByClient {
 public:
  using server::Session::Session;
  ~Session() override;  // what was not committed is rolled back

  template <class T>
  T read() {
    return server::Session::read<T>();  // but for what has a specialization
  }

  // The status for a statement that failed, which the client can ask more about.
  int32_t dbms_error() { return dbms_error(database.take_failure()); }
  int32_t dbms_error(Failure failure);  // of one that failed before
  // For a search that gives no status. Whoever takes its answer for "there is none" is stopped by
  // heed().
  void note_dbms_error();
  // A failure that nobody has asked about, in place of any status.
  int32_t heed(int32_t status) override;
  // 0, or the status of the failure.
  int32_t run(const char* sql) { return database.run(sql) ? GXE_SUCCESS : dbms_error(); }

  // Rows: all of the work, which gives a status, or nothing of it. Within a transaction or without
  // one.
  template <class Work>
  int32_t whole(Work&& work, const char* begin = Database::kBegin) {
    const bool inside = database.in_transaction();
    int32_t status = run(inside ? "SAVEPOINT kob" : begin);
    if (status != GXE_SUCCESS) return status;
    try {
      status = heed(work());
    } catch (...) {
      undo(inside);
      throw;
    }
    if (status == GXE_SUCCESS) status = run(inside ? "RELEASE kob" : "COMMIT");
    if (status != GXE_SUCCESS) undo(inside);
    return status;
  }

  // The same for what all users share, the catalogue and the tree of states: nobody else changes
  // them until the transaction has ended.
  template <class Work>
  int32_t alone(Work&& work) {
    return whole([&]() -> int32_t { return database.keep_others_off() ? work() : dbms_error(); },
                 Database::kBeginAlone);
  }

  // A commit that the client asks for. One that fails may have undone its transaction: who then
  // tries again, with nothing left to commit, must not be told that all is stored now.
  template <class Commit>
  int32_t end_by(Commit&& commit) {
    if (lost_commit && !database.in_transaction()) return lost_commit;
    const int32_t status = commit();
    lost_commit = database.in_transaction() ? 0 : status;
    return status;
  }

  // When the connection rests. Transaction and locks have ended.
  void forget_client();

  // After a rollback: what was made may be gone.
  void forget_tables() {
    layers.clear();
    Kept::forget_tables();
    ++states_stamp;
    ++num_undone;
    database.distrust_tables();
  }

  Presence presence;
  LockStore locks;
  LockChanges lock_changes;
  Database database;
  int64_t num_commands = 0;  // that were served, with the present one
  std::unordered_map<int32_t, std::shared_ptr<Cursor>>
      cursors;  // by the ids of the client's streams
  int32_t last_cursor = 0;
  int32_t last_key_set = 0;
  std::unordered_map<int32_t, std::shared_ptr<const Layer>> layers;  // those that were asked for
  int64_t layers_version = 0;
  Remembered<std::vector<std::shared_ptr<const Layer>>> layers_of_tables;
  Remembered<std::shared_ptr<const std::vector<RasterColumn>>> rasters_of_tables;
  // What streams see of tables with versions, see state_lines.h.
  std::unordered_map<int32_t, std::shared_ptr<const Lines>> lines;
  int64_t num_undone = 0;  // rollbacks, also of a part
  // Another one whenever tables may have other names, by whomever: what goes by a name that a
  // client gave before may mean another table now.
  int64_t names_stamp = 0;
  int64_t states_stamp = 0;  // another one whenever this session has changed the tree of states
  KnownLine known_line;
  KnownEdits known_edits;
  // For archives (archives.h): the moment of this transaction, the command that has kept it, and
  // the rows whose history is yet to be written, by registration.
  double moment = 0;
  int64_t moment_kept = 0;
  std::unordered_map<int32_t, RowRanges> archive_loads;
  int64_t schema_version = 0;
  int32_t layers_stamp = 0;     // another one whenever the schema was
  std::vector<IndexLoad> bulk;  // entries for spatial indexes while rows are loaded
  // Whose triggers don't hear of the rows that come (SilentTriggers): a layer, and the registration
  // of a table with an archive.
  int32_t silent_layer = 0, silent_archive = 0;
  bool copies = false;                               // a transaction is open that no client began
  std::unordered_map<int32_t, ReservedIds> row_ids;  // by the registration of the table
  int32_t last_log = 0;  // no handle comes again, since streams may still have it

 private:
  void run(Command command, Serve serve) override;
  void undo(bool inside);  // the work of whole()
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_SESSION_H_

// One client's session: its database, and what the server knows of the client.
#ifndef KOB_SERVER_STORE_SESSION_SESSION_H_
#define KOB_SERVER_STORE_SESSION_SESSION_H_

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/geometry/atlas.h"
#include "own/database/database.h"
#include "own/database/dialect.h"
#include "own/session/kept.h"
#include "server/common/session.h"
#include "server/store/layers/known_layers.h"
#include "server/store/rasters/client_rasters.h"
#include "server/store/session/client_settings.h"
#include "server/store/streams/loads.h"
#include "server/store/streams/open_logs.h"
#include "server/store/tables/given_ids.h"
#include "server/store/versions/branch_session.h"
#include "server/store/versions/known_states.h"
#include "server/store/versions/lock_changes.h"

namespace kob::store {

using namespace server;  // what every server has goes by its own name here, too

// What a program may want to tell apart.
int32_t status_of(const Failure& failure);

class Cursor;
class Session;

// --- What each database does in its own way ---

// Begins a transaction of the server's own, in which tables have the names by which it knows them.
int32_t begin_whole(Session& s, const char* sql);
// Have other programs changed tables since Session::names_stamp was this? Not for a session in a
// transaction, which knows them by what it sees.
bool have_names_changed(Session& s, int64_t since);

class Session : public server::Session, public Kept {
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
    int32_t status = inside ? run("SAVEPOINT kob") : begin_whole(*this, begin);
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

  // Rows that pass spatial filters are found first where they are counted, grouped or limited in
  // number: others must not change them until that is done. In a transaction of the client his own
  // rules hold.
  template <class Work>
  int32_t at_one_moment(bool asks_twice, Work&& work) {
    const bool needs_own = asks_twice && Database::kBeginAtOneMoment && !database.in_transaction();
    return needs_own ? whole(work, Database::kBeginAtOneMoment) : work();
  }

  // The same for work that may find no rows, which it tells by the status `none`: then there is
  // nothing to undo.
  template <class Work>
  int32_t whole_unless(int32_t none, Work&& work) {
    int32_t done = GXE_SUCCESS;
    const int32_t status = whole([&] {
      done = work();
      return done == none ? GXE_SUCCESS : done;
    });
    return status ? status : done;
  }

  // The same for what all users share, the catalogue and the tree of states: nobody else changes
  // them until the transaction has ended.
  template <class Work>
  int32_t alone(Work&& work) {
    return whole([&]() -> int32_t { return database.keep_others_off() ? work() : dbms_error(); },
                 Database::kBeginAlone);
  }

  // Work that calls tables and columns as they were when the command began. Others may change them
  // until it has the right to write: then it writes nothing, and is done anew while nobody can do
  // that. So it looks at all by which it writes.
  template <class Work>
  int32_t despite_changes(Work&& work) {
    const int64_t before = names_stamp;
    std::optional<AsSeen> tables(database);
    const int32_t status = work();
    const bool are_outdated = tables->is_outdated();
    tables.reset();
    if (!status || !has_failed || !(are_outdated || have_names_changed(*this, before)))
      return status;
    forget_refusal();
    return whole(work, database.is_read_only() ? "BEGIN" : Database::kBegin);
  }

  // Work with tables by what is known of them. In PostgreSQL the first statement within asks in the
  // same trip whether they have changed since. If so nothing of it is done, and the work is done
  // anew: so until then it changes nothing but what it would change again. It calls tables by the
  // names that the client gave, which may mean others by now.
  template <class Work>
  int32_t on_trust(Work&& work) {
    if (has_failed || database.has_failure()) return work();  // nobody may forget that
    if (Trust trust(database); true) {
      const int32_t status = work();
      if (trust.holds()) return status;
    }
    forget_refusal();
    return work();
  }

  // Of what is tried again.
  void forget_refusal();

  // A commit that the client asks for. One that fails may have undone its transaction: who then
  // tries again, with nothing left to commit, must not be told that all is stored now.
  template <class Commit>
  int32_t end_by(Commit&& commit) {
    int32_t& lost = transaction.lost_commit;
    if (lost && !database.in_transaction()) return lost;
    const int32_t status = commit();
    lost = database.in_transaction() ? 0 : status;
    return status;
  }

  // What ends takes along what belonged to it. Each type among the members knows that of its own.

  // After a rollback: what was made may be gone. Also one of a part, within a command.
  void forget_tables();
  // After one that the client hears of: besides, what was put off or given out may be undone.
  void forget_undone();
  // Tables may have other names, by whomever: what goes by a name that a client gave before may
  // mean another table now.
  void forget_names();
  void forget_stream(int32_t id);
  // When the connection rests. Transaction and locks have ended, and whoever gets it finds nothing
  // of the client before him.
  void forget_client();

  // Is the present command one of these?
  bool serves(std::initializer_list<Command> any) const {
    return std::ranges::find(any, command) != any.end();
  }

  Presence presence;
  LockStore locks;
  LockChanges lock_changes;
  Database database;
  int64_t num_commands = 0;  // that were served, with the present one
  Command command{};         // the present one
  int64_t num_undone = 0;    // rollbacks, also of a part
  int64_t names_stamp = 0;   // another one with each forget_names()
  std::unordered_map<int32_t, std::shared_ptr<Cursor>>
      cursors;  // by the ids of the client's streams
  int32_t last_cursor = 0;
  std::vector<int32_t> free_cursors;  // ids of streams that are gone
  int32_t last_key_set = 0;

  ClientSettings settings;
  ClientTransaction transaction;
  KnownLayers layers;
  shape::Atlases atlases;  // of the planes of layers
  ClientRasters rasters;
  GivenIds row_ids;
  Loads loads;
  OpenLogs logs;
  KnownStates states;
  BranchSession branch;
  KnownEdits known_edits;

 private:
  void run(Command command, Serve serve) override;
  void undo(bool inside);  // the work of whole()
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_SESSION_H_

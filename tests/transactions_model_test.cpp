// Three sessions do anything at random, beside a plain model. Each transaction is committed,
// undone, undone in part, or ended by SQL; what belongs to it but lies elsewhere goes with it:
// locks, the moments of an archive, numbers of rows, what clients remember of tables. In PostgreSQL
// one of them sees the store as it was when his transaction began, and one owns only what he has
// made.
#include <array>
#include <optional>
#include <random>

#include "kob/archive.h"
#include "tests/support/parcels.h"

namespace {

using kob::test::TestStore;

// locks_ refers to a table by this id, not by its name. A rename keeps the id, so the locks go
// along; a table dropped and made again under the same name gets a new one, and old locks don't
// count for it.
struct Table {
  int id = 0;  // no other one ever has it, whatever its name is
  std::map<int32_t, int32_t> rows;
};
// A state counts as open until begin_edit makes a child of it. While it is open, sessions other
// than its maker get neither a lock on it nor a child of it.
struct State {
  int64_t parent = 0;
  int maker = 0;
  bool is_open = true;
};
// The store as a session sees it.
struct World {
  std::map<std::string, Table> tables;
  std::map<int64_t, State> states;
  std::map<int32_t, int32_t> fields;  // the rows of the archived table
  // Set by change_row and asked by has_ended, which then expects a new moment in the archive. As a
  // part of World it is also set back by a rollback to a savepoint.
  bool has_new_fields = false;
  // What the transaction has dropped or renamed. Nobody else gets a lock there, but where
  // PostgreSQL alone knows of it.
  std::set<std::string> names, claimed;
  // States deleted in the open transaction. The other sessions still find them in committed_, but
  // are refused a lock there.
  std::set<int64_t> gone;
};
// Of what: 't' a table, 'r' one of its rows, 's' a state.
struct Thing {
  char kind;
  // The id is Table::id or the number of a state; row is 0 unless kind is 'r'.
  int64_t id, row;
  auto operator<=>(const Thing&) const = default;
};

// Makes random calls on the store and works out from the model what must come of them. committed_
// is what the other sessions see; the one that writes works on mine_, a copy, which takes the
// place of committed_ at a commit and is forgotten at a rollback. writer_ is that session, or -1.
// Since there is at most one at a time, one copy is enough; the others lock and read meanwhile.
// Locks stand outside both worlds, because a rollback doesn't restore them.
class Transactions : public kob::test::Parcels {
 protected:
  // Session 0 is the fixture's own connection. In PostgreSQL kPast works at repeatable read, and
  // kEditor logs in as a role of its own.
  static constexpr int kSessions = 3, kPast = 1, kEditor = 2;
  // The zero points of both calendars as Julian days. They lie 25569 days apart, which is the OLE
  // date of 1 January 1970.
  static constexpr double kOleToJulian = 2415018.5, kUnixToJulian = 2440587.5;

  // The archived table is made before the role, because GRANT fails on a table that isn't there,
  // and the role before the connections, because kEditor logs in with it.
  void SetUp() override {
    Parcels::SetUp();
    give_versions();
    ASSERT_EQ(run("CREATE TABLE fields (id INTEGER PRIMARY KEY, n int32)"), 0);
    ASSERT_EQ(register_table(handle_, "fields", "id"), 0);
    GX_ARCHIVEINFO* archive = nullptr;
    ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
    ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "fields"), 0);
    ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
    archive->start_time = std::time(nullptr);
    EXPECT_EQ(GX_archive_create(handle_, archive), 0);
    GX_archiveinfo_free(archive);
    handles_[0] = handle_;
    streams_[0] = stream_;
    if (!TestStore::is_sqlite()) {
      // Roles belong to the whole server of PostgreSQL and not to one database, so the name is
      // built from that of the database.
      editor_ = store_.database() + "_editor";
      // Each side may read and write what the other makes later. Dropping and renaming still need
      // the owner, which is the case that is_forbidden lets pass.
      store_.psql("CREATE ROLE " + editor_ + " LOGIN; GRANT CREATE ON SCHEMA public TO " + editor_ +
                  "; GRANT ALL ON parcels, fields TO " + editor_ +
                  "; ALTER DEFAULT PRIVILEGES GRANT ALL ON TABLES TO PUBLIC; ALTER DEFAULT "
                  "PRIVILEGES FOR ROLE " +
                  editor_ + " GRANT ALL ON TABLES TO PUBLIC");
    }
    for (int i = 1; i < kSessions; ++i) {
      handles_[i] = i == kEditor ? connect_editor() : new_connection();
      ASSERT_EQ(GX_stream_create(handles_[i], &streams_[i]), 0);
    }
    // The setting holds for one connection, so it must be made as kPast.
    be(kPast);
    if (!TestStore::is_sqlite())
      ASSERT_EQ(sql("SET default_transaction_isolation = 'repeatable read'"), 0);
  }
  // Without a role, as in SQLite, the user stays null.
  GX_CONNECTION* connect_editor() {
    GX_ERROR_A error{};
    GX_CONNECTION* made = nullptr;
    EXPECT_EQ(
        GX_connection_create(nullptr, store_.instance().c_str(), nullptr,
                             editor_.empty() ? nullptr : editor_.c_str(), nullptr, &error, &made),
        0)
        << error.err_msg2;
    return made;
  }
  void TearDown() override {
    for (int i = 1; i < kSessions; ++i) {
      GX_stream_free(streams_[i]);
      GX_connection_free(handles_[i]);
    }
    // The fixture gets its own handle and stream back before its TearDown runs. The role goes
    // after its connection is closed, and what it owns goes first: PostgreSQL drops no role that
    // still owns something.
    be(0);
    if (!editor_.empty())
      store_.psql("DROP OWNED BY " + editor_ + " CASCADE; DROP ROLE " + editor_);
    Parcels::TearDown();
  }

  // The fixture's calls are those of this session from now on.
  void be(int session) {
    me_ = session;
    handle_ = handles_[session];
    stream_ = streams_[session];
  }
  // From 0 to n - 1; n must be above 0.
  int below(int n) { return static_cast<int>(random_() % n); }
  // An empty map gives the key's default, 0 or an empty string. Callers take it as "none", and
  // begin_edit takes 0 as the root.
  template <class Map>
  typename Map::key_type any_of(const Map& map) {
    return map.empty() ? typename Map::key_type()
                       : std::next(map.begin(), below(map.size()))->first;
  }
  // Only a, b and c, so that the sessions often meet at the same name.
  std::string any_name() { return std::string(1, static_cast<char>('a' + below(3))); }
  World& seen() { return writer_ == me_ ? mine_ : committed_; }
  int32_t sql(const std::string& text) { return run(text.c_str()); }
  // Who doesn't own a table leaves it as it is.
  bool is_forbidden(int32_t status) const {
    return status == GXE_NO_PERMISSION && me_ == kEditor && !editor_.empty();
  }
  // PostgreSQL lets nobody read a table until the transaction that drops or renames it has ended.
  bool is_busy(const std::string& name) const {
    return !TestStore::is_sqlite() && writer_ >= 0 && writer_ != me_ && mine_.names.contains(name);
  }

  std::string why() {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(handle_, &error);
    return error.err_msg1 + (" " + std::to_string(error.ext_error));
  }

  // --- Transactions ---

  void begin() {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    writer_ = me_;
    // A copy, so that a rollback has nothing to take back in the model.
    mine_ = committed_;
    began_ = now();
    wanted_ = 0;
    // One transaction in four asks for a moment of its own. It lies halfway between the last
    // version and now, so the versions still follow each other in time; 0 means that none was
    // asked for.
    if (below(4)) return;
    wanted_ = (last_moment() + began_) / 2;
    EXPECT_EQ(GX_stream_set_archive_time(stream_, u"fields", wanted_), 0);
  }
  // Commit and rollback are each done by the library and by SQL, and the model expects the same of
  // both.
  void end() {
    const int way = below(4);
    const bool is_committed = way < 2;
    switch (way) {
      case 0:
        EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
        break;
      case 1:
        EXPECT_EQ(sql("COMMIT"), 0);
        break;
      case 2:
        EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
        break;
      default:
        EXPECT_EQ(sql("ROLLBACK"), 0);
    }
    has_ended(is_committed);
  }
  void has_ended(bool is_committed) {
    writer_ = -1;
    savepoints_.clear();
    // What mine_ holds from here on counts for nothing until it is filled again; is_busy and
    // expected ask for an open writer first.
    if (is_committed) committed_ = std::move(mine_);
    committed_.names.clear();
    committed_.claimed.clear();
    committed_.gone.clear();
    // The flag is cleared as it is read, or the next copy of committed_ would start with it set.
    if (std::exchange(committed_.has_new_fields, false)) {
      // The tolerances are parts of a day: 1e-7 is 8.64 ms, and 1.2e-8 is about 1.04 ms, so a
      // moment cut down to its millisecond still passes.
      const double moment = last_moment();
      if (wanted_)
        EXPECT_NEAR(moment, wanted_, 1e-7);
      else
        EXPECT_GE(moment, began_ - 1.2e-8);  // in whole milliseconds; not that of another one
      past_.push_back({moment, committed_.fields});
    }
    // Locks outlive the transaction, whether it is committed or undone. Only those go whose table
    // or state isn't in the committed world, such as a lock on a table whose making was undone.
    std::set<int64_t> tables;
    for (const auto& [name, table] : committed_.tables) tables.insert(table.id);
    std::erase_if(locks_, [&](const auto& lock) {
      return lock.first.kind == 's' ? !committed_.states.contains(lock.first.id)
                                    : !tables.contains(lock.first.id);
    });
  }
  // A change, in the open transaction or in one of its own.
  template <class Change>
  void change(Change&& work) {
    // Without an open transaction the call is one of its own, committed as soon as it returns.
    // This holds for a refused call too, since the changes alter the model only where the store
    // has gone along.
    const bool is_alone = writer_ < 0;
    if (is_alone) {
      mine_ = committed_;
      writer_ = me_;
      began_ = now();
      wanted_ = 0;
    }
    work(mine_);
    if (is_alone) has_ended(true);
  }
  void undo_in_part() {
    switch (below(3)) {
      case 0:
        EXPECT_EQ(sql("SAVEPOINT here"), 0);
        // Each savepoint has the same name, so SQL means the newest one, which is the back of this
        // stack.
        savepoints_.push_back(mine_);
        break;
      case 1:
        if (savepoints_.empty()) return;
        EXPECT_EQ(sql("ROLLBACK TO here"), 0);
        // ROLLBACK TO leaves the savepoint standing, so the copy stays for another round. RELEASE
        // below keeps the changes and drops only the copy.
        mine_ = savepoints_.back();
        break;
      default:
        if (savepoints_.empty()) return;
        EXPECT_EQ(sql("RELEASE here"), 0);
        savepoints_.pop_back();
    }
  }

  // --- Changes ---

  void make_table(World& world, const std::string& name) {
    const bool is_there = world.tables.contains(name);
    EXPECT_EQ(sql("CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, n int32)") == 0, !is_there);
    // last_table_ stands outside World, so an undone table's id isn't given a second time.
    if (!is_there) world.tables[name].id = ++last_table_;
  }
  void drop_table(World& world, const std::string& name) {
    const bool is_by_sql = changes_by_sql(name);
    const int32_t status =
        is_by_sql ? sql("DROP TABLE " + name) : GX_table_delete(handle_, name.c_str());
    // This comes before erase, because a refused drop must leave the table in the model.
    if (is_forbidden(status)) return;
    EXPECT_EQ(status, world.tables.erase(name) ? 0 : GXE_TABLE_NOT_FOUND);
    if (!status) change_names(world, {name}, is_by_sql);
  }
  void rename_table(World& world, const std::string& from, const std::string& to) {
    if (!world.tables.contains(from) || world.tables.contains(to)) return;
    const bool is_by_sql = changes_by_sql(from);
    const int32_t status = is_by_sql ? sql("ALTER TABLE " + from + " RENAME TO " + to)
                                     : GX_table_rename(handle_, from.c_str(), to.c_str());
    if (is_forbidden(status)) return;
    EXPECT_EQ(status, 0);
    // The id is copied along, so what is locked under the old name is locked under the new one.
    world.tables[to] = world.tables[from];
    world.tables.erase(from);
    change_names(world, {from, to}, is_by_sql);
  }
  // By a statement of SQL, or by the library. In PostgreSQL a session finds out behind a statement
  // which locks have another name now: but not of a table that nobody else can see yet, nor of
  // locks that are newer than what it sees itself.
  bool changes_by_sql(const std::string& table) {
    const bool by_sql = below(2) && (me_ != kPast || TestStore::is_sqlite());
    const auto mine = mine_.tables.find(table);
    // Compared by id, because the transaction may have renamed the table: one committed as a and
    // now called b is still known to the others.
    return by_sql && (TestStore::is_sqlite() || mine == mine_.tables.end() ||
                      std::ranges::any_of(committed_.tables, [&](const auto& known) {
                        return known.second.id == mine->second.id;
                      }));
  }
  // A name in claimed must bring others a lock conflict. One that is only in names, changed by SQL
  // in PostgreSQL, may bring a conflict or not, and both are accepted.
  static void change_names(World& world, const std::set<std::string>& names, bool is_by_sql) {
    world.names.insert(names.begin(), names.end());
    if (!is_by_sql || TestStore::is_sqlite()) world.claimed.insert(names.begin(), names.end());
  }
  void change_row(World& world, const std::string& table, std::map<int32_t, int32_t>* rows) {
    // Six ids for many calls, so entries often replace a row and deletions often find one.
    const int32_t id = below(6) + 1, n = below(100);
    const std::string row = std::to_string(id), value = std::to_string(n);
    if (below(3) == 0) {
      EXPECT_EQ(sql("DELETE FROM " + table + " WHERE id = " + row), 0);
      // erase stands first so that it runs for each table. Deleting a row that isn't there makes
      // no new version, while an entry below counts even if the value stays the same.
      world.has_new_fields |= rows->erase(id) && rows == &world.fields;
      return;
    }
    const std::string entry = "INTO " + table + " VALUES (" + row + ", " + value + ")";
    EXPECT_EQ(sql(TestStore::is_sqlite()
                      ? "INSERT OR REPLACE " + entry
                      : "INSERT " + entry + " ON CONFLICT (id) DO UPDATE SET n = excluded.n"),
              0);
    (*rows)[id] = n;
    world.has_new_fields |= rows == &world.fields;
  }
  bool is_held_by_others(const World& world, int64_t state) {
    const auto asked = locks_.find({'s', state, 0});
    // Compares the number of holders with this session's own share. With me and another it is 2 >
    // 1, held; with me alone 1 > 1, free; with another alone 1 > 0, held.
    return world.states.at(state).maker != me_ ||
           (asked != locks_.end() && asked->second.size() > asked->second.contains(me_));
  }
  void begin_edit(World& world, int64_t parent) {
    // The root and a closed parent are free to all. An open parent is free only to its maker, and
    // only while nobody else has a lock on it.
    const bool is_free =
        !parent || !world.states.at(parent).is_open || !is_held_by_others(world, parent);
    const int32_t status = GX_state_new_edit64(handle_, state_, parent, state_);
    EXPECT_EQ(status, is_free ? 0 : GXE_STATE_IN_USE);
    if (status) return;
    if (parent) world.states[parent].is_open = false;
    const int64_t state = state_->state_id;
    // all_states_ and all_rows_ aren't part of World, so a number counts as given even after the
    // transaction that got it is undone.
    EXPECT_TRUE(all_states_.insert(state).second) << "a number that was given before";
    world.states[state] = {parent, me_};
    const int32_t row = insert(state, {1, 10});
    EXPECT_TRUE(all_rows_.insert(row).second) << "a number that was given before";
  }
  void delete_state(World& world, int64_t state) {
    const bool has_children = std::ranges::any_of(
        world.states, [&](const auto& other) { return other.second.parent == state; });
    const int32_t status = GX_state_delete64(handle_, state);
    // Who doesn't see what others save can't know whether they need it.
    if (status == GXE_TRANSACTION_IN_PROGRESS && me_ == kPast && !editor_.empty()) return;
    // The order matters: a state with children is refused for these even if somebody also holds
    // it.
    EXPECT_EQ(status, has_children                      ? GXE_STATE_HAS_CHILDREN
                      : is_held_by_others(world, state) ? GXE_STATE_IN_USE
                                                        : 0);
    if (status) return;
    world.states.erase(state);
    world.gone.insert(state);
  }

  // --- Locks ---

  // `is_busy`: the open transaction of somebody else takes it away or renames it.
  int32_t expected(const Thing& thing, bool is_exclusive, bool is_busy) {
    if (writer_ >= 0 && writer_ != me_ && is_busy) return GXE_LOCK_CONFLICT;
    // Only shared beside shared is allowed. The session's own lock is passed over, so it can turn
    // a shared lock into an exclusive one.
    for (const auto& [session, theirs] : locks_[thing])
      if (session != me_ && (is_exclusive || theirs)) return GXE_LOCK_CONFLICT;
    return 0;
  }
  void lock(const Thing& thing, bool is_exclusive, int32_t status, int32_t wanted) {
    EXPECT_EQ(status, wanted) << thing.kind << thing.id << " " << thing.row;
    if (!status) locks_[thing][me_] = is_exclusive;
  }
  void free(const Thing& thing, int32_t status) {
    EXPECT_EQ(status, locks_[thing].erase(me_) ? 0 : GXE_NO_LOCKS) << thing.kind << thing.id;
  }
  void change_table_lock(const std::string& name) {
    const auto table = seen().tables.find(name);
    const bool is_exclusive = below(2);
    const int32_t mode =
        is_exclusive ? GX_TABLE_EXCLUSIVE_SCHEMA_LOCK : GX_TABLE_SHARED_SCHEMA_LOCK;
    if (table == seen().tables.end()) {
      EXPECT_EQ(GX_table_lock(handle_, name.c_str(), mode), GXE_TABLE_NOT_FOUND);
      EXPECT_EQ(GX_table_free_lock(handle_, name.c_str()), GXE_TABLE_NOT_FOUND);
      return;
    }
    const Thing thing{'t', table->second.id, 0};
    if (below(3) == 0) return free(thing, GX_table_free_lock(handle_, name.c_str()));
    // Worked out before the call, since lock() changes what it rests on.
    const int32_t wanted = expected(thing, is_exclusive, mine_.claimed.contains(name));
    const int32_t status = GX_table_lock(handle_, name.c_str(), mode);
    if (status == GXE_LOCK_CONFLICT && is_busy(name)) return;
    lock(thing, is_exclusive, status, wanted);
  }
  void change_row_lock(const std::string& name) {
    const auto table = seen().tables.find(name);
    if (table == seen().tables.end()) return;
    // The number is locked whether or not the table has such a row. Row locks are exclusive, and
    // the model lets them stand beside a lock on the table.
    const int64_t row = below(3) + 1;
    const Thing thing{'r', table->second.id, row};
    if (below(3) == 0)
      return free(thing, GX_table_remove_rowlocks64(handle_, name.c_str(), 1, &row, 0, nullptr));
    const int32_t wanted = expected(thing, true, mine_.claimed.contains(name));
    const int32_t status = GX_table_add_rowlocks64(handle_, name.c_str(), 1, &row, 0, nullptr);
    if (status == GXE_LOCK_CONFLICT && is_busy(name)) return;
    lock(thing, true, status, wanted);
  }
  void change_state_lock(int64_t state) {
    if (!state) return;
    const Thing thing{'s', state, 0};
    if (below(3) == 0) return free(thing, GX_state_free_lock64(handle_, state));
    const State& edited = seen().states.at(state);
    const bool is_taken = edited.maker != me_ && edited.is_open;  // by whoever edits there
    // State locks are shared, so they conflict only with an open edit of another session or with a
    // deletion that isn't committed yet.
    const int32_t wanted =
        is_taken ? GXE_LOCK_CONFLICT : expected(thing, false, mine_.gone.contains(state));
    lock(thing, false, GX_state_lock64(handle_, state), wanted);
  }

  // --- What there is ---

  double now() {
    std::timespec time{};
    std::timespec_get(&time, TIME_UTC);
    // Half a day past noon of 1 January 1970 is 86400 seconds, so 2440587.5 + 1 = 2440588.5. At
    // this size a double steps by about 0.04 ms, well below the tolerances in has_ended.
    return kUnixToJulian + (time.tv_sec + time.tv_nsec / 1e9) / 86400;
  }
  // The library counts in OLE days and this class in Julian ones, so rows_of takes the same offset
  // off again.
  double last_moment() {
    const WChar* tables[] = {u"fields"};
    double moment = 0;
    EXPECT_EQ(GX_archive_differences_init(handle_, 1, tables, &moment), 0);
    return moment + kOleToJulian;
  }
  // A moment of 0 asks for the rows as the session sees them now.
  std::map<int32_t, int32_t> rows_of(const std::string& table, double moment = 0) {
    std::map<int32_t, int32_t> rows;
    GX_stream_close(stream_, 1);
    const char *columns[] = {"id", "n"}, *tables[] = {table.c_str()};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    if (moment)
      EXPECT_EQ(GX_stream_set_branch_moment(stream_, 0, moment - kOleToJulian, 0, 0), 0);
    else
      EXPECT_EQ(GX_stream_set_state64(stream_, 0, -1, 0), 0);
    EXPECT_EQ(GX_stream_query(stream_, 2, columns, &construct), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    while (GX_stream_fetch(stream_) == 0) {
      int32_t id = 0, n = 0;
      GX_stream_get_integer(stream_, 1, &id);
      GX_stream_get_integer(stream_, 2, &n);
      rows[id] = n;
    }
    GX_stream_close(stream_, 1);
    return rows;
  }
  void look() {
    EXPECT_EQ(rows_of("fields"), seen().fields);
    for (const std::string name : {"a", "b", "c"}) {
      // A read would wait here for the writer, who can't go on before this call returns.
      if (is_busy(name)) continue;
      const auto table = seen().tables.find(name);
      int16_t count = 0;
      GX_COLUMN_DEF_A* columns = nullptr;
      const bool is_there = table != seen().tables.end();
      EXPECT_EQ(GX_table_describe(handle_, name.c_str(), &count, &columns),
                is_there ? 0 : GXE_TABLE_NOT_FOUND)
          << name << why();
      GX_table_free_descriptions(columns);
      if (is_there) EXPECT_EQ(rows_of(name), table->second.rows) << name;
    }
    // State 0 is there even when no edit has been made.
    std::set<int64_t> known = {0};
    for (const auto& [id, state] : seen().states) known.insert(id);
    EXPECT_EQ(states(), known);
  }

  std::array<GX_CONNECTION*, kSessions> handles_{};
  std::array<GX_STREAM*, kSessions> streams_{};
  std::string editor_;  // a role of PostgreSQL
  std::mt19937 random_{27};
  int me_ = 0, writer_ = -1;  // who calls; who has a transaction open
  // mine_ counts only while writer_ is not -1.
  World committed_, mine_;
  std::vector<World> savepoints_;
  std::map<Thing, std::map<int, bool>> locks_;  // by session: is it exclusive?
  double began_ = 0, wanted_ = 0;
  // Each version of the archived table with its moment, to be read again at the end.
  std::vector<std::pair<double, std::map<int32_t, int32_t>>> past_;
  std::set<int64_t> all_states_;
  std::set<int32_t> all_rows_;
  int last_table_ = 0;
};

// Another seed than the usual one comes by --gtest_random_seed.
TEST_F(Transactions, TakeAlongWhatBelongsToThem) {
  random_.seed(27 + GTEST_FLAG_GET(random_seed));
  // Stops at the first failure, since store and model have parted there and later steps would tell
  // nothing.
  for (int step = 0; step < 1500 && !HasFailure(); ++step) {
    be(below(kSessions));
    const bool may_write = writer_ < 0 || writer_ == me_;
    const int what = below(20);
    SCOPED_TRACE("step " + std::to_string(step) + ", session " + std::to_string(me_) + ", call " +
                 std::to_string(what));
    if (what < 4) {
      change_table_lock(any_name());
    } else if (what < 6) {
      change_row_lock(any_name());
    } else if (what < 8) {
      change_state_lock(any_of(seen().states));
    } else if (what < 10) {
      // Locks and looks, above, are open to each session. The changes below need that no other
      // session is writing.
      look();
    } else if (!may_write) {
      continue;
    } else if (what == 10) {
      writer_ < 0 ? begin() : end();
    } else if (what == 11) {
      if (writer_ == me_) undo_in_part();
    } else if (what < 14) {
      change([&](World& world) { make_table(world, any_name()); });
    } else if (what == 14) {
      change([&](World& world) { drop_table(world, any_name()); });
    } else if (what == 15) {
      change([&](World& world) { rename_table(world, any_name(), any_name()); });
    } else if (what == 16) {
      change([&](World& world) { begin_edit(world, any_of(world.states)); });
    } else if (what == 17) {
      const int64_t state = any_of(seen().states);
      if (state) change([&](World& world) { delete_state(world, state); });
    } else if (what == 18) {
      change([&](World& world) { change_row(world, "fields", &world.fields); });
    } else if (const std::string name = any_of(seen().tables); !name.empty()) {
      change([&](World& world) { change_row(world, name, &world.tables[name].rows); });
    }
  }
  if (writer_ >= 0) {
    // Only the session that has the transaction open can end it.
    be(writer_);
    end();
  }
  look();
  // Later changes must not have altered any earlier version.
  for (const auto& [moment, rows] : past_) EXPECT_EQ(rows_of("fields", moment), rows);
}

}  // namespace

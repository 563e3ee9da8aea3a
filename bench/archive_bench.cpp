// Loads into a table whose history is kept, and changes of its rows, beside the same table without
// an archive, and beside a history that somebody keeps by triggers of his own.
#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kThere = amount(200'000), kNew = amount(100'000);

// What he would write: past rows with their shapes, and an index of these as the table has it.
void keep_history(ByHand& store) {
  store.run(
      "CREATE TABLE past (oid INTEGER PRIMARY KEY, id INTEGER, name TEXT, number INTEGER, shape "
      "BLOB, since REAL, until REAL);"
      "CREATE INDEX past_ids ON past (id, until);"
      "CREATE VIRTUAL TABLE past_i USING rtree(id, minx, maxx, miny, maxy);"
      "INSERT INTO past SELECT NULL, id, name, number, shape, julianday('now'), 1e9 FROM t;"
      "INSERT INTO past_i SELECT oid, minx, maxx, miny, maxy FROM past JOIN i USING (id);"
      "CREATE TRIGGER changed AFTER UPDATE ON t BEGIN "
      "UPDATE past SET until = julianday('now') WHERE id = OLD.id AND until = 1e9;"
      "INSERT INTO past VALUES (NULL, NEW.id, NEW.name, NEW.number, NEW.shape, julianday('now'), "
      "1e9);"
      "INSERT INTO past_i SELECT last_insert_rowid(), minx, maxx, miny, maxy FROM i WHERE id = "
      "NEW.id;"
      "END");
}

// Each tenth row gets another number.
void change(ByHand& store, int32_t round) {
  store.run("BEGIN");
  sqlite3_stmt* row = store.prepare("UPDATE t SET number = ? WHERE id = ?");
  for (int32_t id = 1 + round % 10; id <= kThere; id += 10) {
    sqlite3_bind_int(row, 1, place(id + round * kThere).number);
    sqlite3_bind_int(row, 2, id);
    expect(sqlite3_step(row) == SQLITE_DONE, "an update");
    sqlite3_reset(row);
  }
  sqlite3_finalize(row);
  store.run("COMMIT");
}

void change(Library& store, int32_t round, bool moves) {
  store.change(1 + round % 10, kThere, 10, round * kThere, moves);
}

}  // namespace

int main() {
  Library archived, plain("kob-bench-plain.db");
  for (Library* store : {&archived, &plain}) {
    store->load(kThere);
    store->register_table(false);
  }
  archived.keep_history();
  int32_t archived_end = kThere + 1, plain_end = kThere + 1;
  const auto load = [](Library& store, int32_t& end) {
    store.add(end, kNew);
    end += kNew;
  };
  compare(
      "archive: load", "without an archive", [&] { load(archived, archived_end); },
      [&] { load(plain, plain_end); }, 3);
  int32_t archived_round = 0, plain_round = 0;
  for (const bool moves : {false, true})
    compare(
        moves ? "archive: update of 10%, with shapes" : "archive: update of 10%",
        "without an archive", [&] { change(archived, archived_round++, moves); },
        [&] { change(plain, plain_round++, moves); });
  ByHand watched;
  watched.load(kThere);
  keep_history(watched);
  int32_t watched_round = 0;
  compare(
      "archive: update of 10%", "triggers by hand",
      [&] { change(archived, archived_round++, false); },
      [&] { change(watched, watched_round++); });
}

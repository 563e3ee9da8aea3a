// Loads into a table whose history is kept, and changes of its rows, beside the same table without
// an archive, and beside a history that somebody keeps by triggers of his own.
#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kThere = amount(200'000), kNew = amount(100'000);

void keep_history(Library& store) {
  GX_ARCHIVEINFO* archive = nullptr;
  Library::check(GX_archiveinfo_create(&archive));
  Library::check(GX_archiveinfo_set_archiving_table(archive, "t"));
  Library::check(GX_archiveinfo_set_history_table(archive, "t_past"));
  Library::check(GX_archiveinfo_set_date_columns(archive, "since", "until"));
  Library::check(GX_archiveinfo_set_rowid_column(archive, "oid"));
  Library::check(GX_archive_create(store.connection(), archive));
  GX_archiveinfo_free(archive);
}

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

// The same, and perhaps another place.
void change(Library& store, int32_t round, bool moves) {
  const char* columns[] = {"number", "shape"};
  int32_t id = 0, number = 0;
  uint16_t present = GX_VALUE_PRESENT;
  Library::check(GX_connection_start_transaction(store.connection()));
  Library::check(GX_stream_update_row(store.stream(), "t", &id, moves ? 2 : 1, columns));
  Library::check(GX_stream_set_write_mode(store.stream(), 1));
  Library::check(GX_stream_bind_input_column(store.stream(), 1, &number, &present));
  if (moves)
    Library::check(GX_stream_bind_input_column(store.stream(), 2, store.shape(), &present));
  for (id = 1 + round % 10; id <= kThere; id += 10) {
    const Place p = place(id + round * kThere);
    const GX_POINT point{p.x, p.y};
    number = p.number;
    Library::check(GX_shape_generate_point(1, &point, nullptr, nullptr, store.shape()));
    Library::check(GX_stream_execute(store.stream()));
  }
  Library::check(GX_stream_close(store.stream(), 1));
  Library::check(GX_connection_commit_transaction(store.connection()));
}

}  // namespace

int main() {
  Library archived, plain("kob-bench-plain.db");
  for (Library* store : {&archived, &plain}) {
    store->load(kThere);
    store->register_table(false);
  }
  keep_history(archived);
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

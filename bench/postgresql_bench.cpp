// A store in PostgreSQL beside programs written by hand with libpq, each in the fastest way that it
// has: COPY in binary, rows as they come, prepared statements. The server is one of this run alone.
#include <libpq-fe.h>

#include <bit>
#include <utility>

#include "bench/cells.h"
#include "bench/server.h"

namespace {

using namespace kob::bench;

const int32_t kPoints = amount(1'000'000), kPolygons = amount(100'000), kWindows = amount(1'000),
              kSingle = amount(50'000), kChanged = amount(20'000);

// The highest byte comes first.
template <class Bits>
Bits turned(Bits bits) {
  // PostgreSQL sends binary numbers with the highest byte first, and this swap presumes a machine
  // that has it last. Turning twice gives the number back, so reading uses it as well as writing.
  // Only sizes of 2, 4 and 8 bytes are handled.
  if constexpr (sizeof bits == 2) return __builtin_bswap16(bits);
  if constexpr (sizeof bits == 4) return __builtin_bswap32(bits);
  if constexpr (sizeof bits == 8) return __builtin_bswap64(bits);
}
template <class Bits>
void append(std::string& bytes, Bits number) {
  number = turned(number);
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

// A point as PostGIS takes it.
struct [[gnu::packed]] PointBytes {
  // Well-known binary: the order of the bytes, the type, where 1 is a point, then the coordinates.
  // As the first byte announces little-endian, x and y are not turned. Packed, it takes 1 + 4 + 16
  // = 21 bytes; padding would break the format.
  char is_little_endian = 1;
  uint32_t type = 1;
  double x, y;
};

class LibPq {
 public:
  LibPq(const std::string& host, const std::string& database)
      : connection_(PQconnectdb(("host=" + host + " dbname=" + database).c_str())) {
    expect(PQstatus(connection_) == CONNECTION_OK, "connecting by hand");
    // Keeps notices away, such as the one that DROP TABLE IF EXISTS gives when there is no table.
    run("SET client_min_messages = warning");
  }
  ~LibPq() { PQfinish(connection_); }
  // A copy would close the same connection a second time.
  LibPq(const LibPq&) = delete;

  void run(const char* sql) { end(PQexec(connection_, sql), PGRES_COMMAND_OK, sql); }

  // Makes the table anew, so it can be repeated. Rows and index are committed together, and the
  // index is built after the rows, which is faster than keeping it up row by row.
  void load(int32_t count) {
    run("DROP TABLE IF EXISTS hand");
    run("CREATE TABLE hand (id integer PRIMARY KEY, name varchar(20), number integer, shape "
        "geometry)");
    run("BEGIN");
    end(PQexec(connection_, "COPY hand FROM STDIN (FORMAT binary)"), PGRES_COPY_IN, "COPY");
    // The signature of 11 bytes, then four of flags and four for the length of an extension, all
    // zero. The 19 has to be given because a zero byte would otherwise end the string.
    std::string rows("PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19);
    for (int32_t id = 1; id <= count; ++id) {
      const Place p = place(id);
      const auto length = static_cast<uint32_t>(std::strlen(p.name));
      // A row is its number of columns, then for each column the length and the bytes. With a name
      // of 5 letters that makes 2 + 8 + 9 + 8 + 25 = 52 bytes.
      append(rows, uint16_t{4});
      append(rows, uint32_t{4});
      append(rows, static_cast<uint32_t>(id));
      append(rows, length);
      rows.append(p.name, length);
      append(rows, uint32_t{4});
      append(rows, static_cast<uint32_t>(p.number));
      append(rows, uint32_t{sizeof(PointBytes)});
      const PointBytes point{.x = p.x, .y = p.y};
      rows.append(reinterpret_cast<const char*>(&point), sizeof point);
      // Sends in pieces of a little over 64 KB, so memory does not grow with count. What is left
      // goes out after the loop.
      if (rows.size() > 64 * 1024) send(rows);
    }
    // A column count of -1 marks the end of the data.
    append(rows, uint16_t{0xffff});
    send(rows);
    PQputCopyEnd(connection_, nullptr);
    end(PQgetResult(connection_), PGRES_COMMAND_OK, "the end of COPY");
    // The connection takes no new command until PQgetResult() has given null. PQresultStatus()
    // reports null as PGRES_FATAL_ERROR, so this status is the good outcome here.
    end(PQgetResult(connection_), PGRES_FATAL_ERROR, "nothing behind it");
    run("CREATE INDEX ON hand USING gist (shape)");
    run("COMMIT");
  }

  void prepare(const char* name, const char* sql) {
    // No types are given, so the server derives them from the SQL.
    end(PQprepare(connection_, name, sql, 0, nullptr), PGRES_COMMAND_OK, sql);
  }

  int64_t read_all(const char* table) {
    const std::string sql = "SELECT id, name, number, shape FROM " + std::string(table);
    PQsendQueryParams(connection_, sql.c_str(), 0, nullptr, nullptr, nullptr, nullptr, 1);
    // Has to come right after sending and before the first result, or libpq would collect the
    // whole table in memory.
    PQsetSingleRowMode(connection_);
    int64_t count = 0;
    // After the last row comes a result without rows, which adds 0, and then null, which ends the
    // loop.
    while (PGresult* row = PQgetResult(connection_)) {
      count += read(row);
      PQclear(row);
    }
    return count;
  }

  // Needs the statement "window" to have been prepared on this connection.
  int64_t read_window(const GX_ENVELOPE& window) {
    uint64_t sides[4];
    const char* values[4];
    for (int i = 0; i < 4; ++i) {
      const double side[] = {window.minx, window.miny, window.maxx, window.maxy};
      sides[i] = turned(std::bit_cast<uint64_t>(side[i]));
      // Points into sides, which therefore has to live until the statement has run.
      values[i] = reinterpret_cast<const char*>(&sides[i]);
    }
    constexpr int kLengths[] = {8, 8, 8, 8}, kBinary[] = {1, 1, 1, 1};
    PGresult* rows = PQexecPrepared(connection_, "window", 4, values, kLengths, kBinary, 1);
    const int64_t count = read(rows);
    end(rows, PGRES_TUPLES_OK, "a window");
    return count;
  }

  // Squares of two units, as those that the library counts.
  Totals count_squares(bool wants_mean) {
    const std::string sql =
        "SELECT floor((ST_X(shape) + 400) / 2)::integer, floor((ST_Y(shape) + 400) / 2)::integer, "
        "count(*)" +
        std::string(wants_mean ? ", avg(number)::float8" : "") + " FROM t GROUP BY 1, 2";
    PGresult* squares = PQexec(connection_, sql.c_str());
    Totals all;
    // The number of cells is also the index of the row, so it is complete when the loop ends.
    for (; all.cells < PQntuples(squares); ++all.cells) {
      const int row = static_cast<int>(all.cells);
      // PQexec() gives its results as text, unlike the binary reads above.
      all.rows += std::atoi(PQgetvalue(squares, row, 2));
      if (wants_mean) all.means += std::atof(PQgetvalue(squares, row, 3));
    }
    end(squares, PGRES_TUPLES_OK, sql.c_str());
    return all;
  }

  // Row by row, in one transaction.
  void insert(int32_t first, int32_t count) {
    run("BEGIN");
    for (int32_t id = first; id < first + count; ++id) {
      const Place p = place(id);
      const PointBytes point{.x = p.x, .y = p.y};
      const uint32_t numbers[] = {turned(static_cast<uint32_t>(id)),
                                  turned(static_cast<uint32_t>(p.number))};
      const char* values[] = {reinterpret_cast<const char*>(&numbers[0]), p.name,
                              reinterpret_cast<const char*>(&numbers[1]),
                              reinterpret_cast<const char*>(&point)};
      // The name goes as text, for which libpq ignores the length and reads up to the closing
      // zero. The other three are binary and need theirs.
      constexpr int kLengths[] = {4, 0, 4, sizeof point}, kBinary[] = {1, 0, 1, 1};
      end(PQexecPrepared(connection_, "insert", 4, values, kLengths, kBinary, 1), PGRES_COMMAND_OK,
          "a row");
    }
    run("COMMIT");
  }

  // The same for their numbers, and what they were goes into another table.
  void keep_past() {
    // Every row starts out as the current one, which until = 'infinity' marks. Needs the table
    // hand, so load() must have run.
    run("CREATE TABLE past AS SELECT *, now() AS since, 'infinity'::timestamptz AS until FROM "
        "hand");
    run("CREATE INDEX ON past (id, until)");
    run("CREATE INDEX ON past USING gist (shape)");
    // Ends the current entry of the row and adds the new one, in that order: the other way round,
    // the update would end the new entry as well.
    run("CREATE FUNCTION keep_past() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
        "UPDATE past SET until = now() WHERE id = NEW.id AND until = 'infinity'; "
        "INSERT INTO past SELECT NEW.*, now(), 'infinity'; RETURN NULL; END $$");
    run("CREATE TRIGGER past AFTER UPDATE ON hand FOR EACH ROW EXECUTE FUNCTION keep_past()");
    run("ANALYZE");
  }
  // Gives the first count rows the numbers of the places that lie distance further on. Another
  // distance in the next round makes it a change again.
  void change(int32_t count, int32_t distance) {
    run("BEGIN");
    for (int32_t id = 1; id <= count; ++id) {
      const uint32_t numbers[] = {turned(static_cast<uint32_t>(place(id + distance).number)),
                                  turned(static_cast<uint32_t>(id))};
      const char* values[] = {reinterpret_cast<const char*>(&numbers[0]),
                              reinterpret_cast<const char*>(&numbers[1])};
      constexpr int kLengths[] = {4, 4}, kBinary[] = {1, 1};
      end(PQexecPrepared(connection_, "change", 2, values, kLengths, kBinary, 1), PGRES_COMMAND_OK,
          "a change");
    }
    run("COMMIT");
  }

 private:
  // Takes over the result and frees it before a failure can end the program. The message is
  // printed first, as it belongs to the last command on the connection.
  void end(PGresult* result, ExecStatusType wanted, const char* what) {
    const bool is_fine = PQresultStatus(result) == wanted;
    if (!is_fine) std::fputs(PQerrorMessage(connection_), stderr);
    PQclear(result);
    expect(is_fine, what);
  }
  void send(std::string& rows) {
    expect(PQputCopyData(connection_, rows.data(), static_cast<int>(rows.size())) == 1, "COPY");
    // Empties the buffer for the next rows.
    rows.clear();
  }
  // Every value of the rows. Gives their number.
  static int64_t read(const PGresult* rows) {
    const int count = PQntuples(rows);
    for (int row = 0; row < count; ++row) {
      // The two integers, id and number. Results do not promise any alignment, hence the copy.
      for (const int column : {0, 2}) {
        uint32_t number = 0;
        memcpy(&number, PQgetvalue(rows, row, column), sizeof number);
        keep(turned(number));
      }
      keep(PQgetvalue(rows, row, 1)[0]);
      PointBytes point{};
      // Copies just the first 21 bytes. That is a whole point, and the beginning of a polygon,
      // which is longer.
      memcpy(&point, PQgetvalue(rows, row, 3), sizeof point);
      keep(point);
    }
    return count;
  }

  PGconn* connection_;
};

// Where some 60 points are. None lies on its sides, where the grid of the layer would decide.
GX_ENVELOPE window(int i) {
  const Place corner = place(i + 1);
  return {corner.x + 0.001, corner.y + 0.001, corner.x + 2.001, corner.y + 2.001};
}

void compare_loads(Library& ours, LibPq& theirs, const std::string& host) {
  const auto load = [&] {
    // Each round adds the ids from 1 on again, so the table has to be empty. This is part of the
    // time.
    theirs.run("TRUNCATE t");
    ours.copies = true;
    ours.add(1, kPoints);
    ours.copies = false;
  };
  compare(
      "load", "by hand", load, [&] { theirs.load(kPoints); }, 2);
  const std::string file = store_path("points"), to = " -h " + host + " ";
  // Writes the file from hand, which the comparison above has just filled, and stays outside the
  // timing.
  run_program("pgsql2shp -f " + file + to + "bench hand >/dev/null 2>&1");
  compare(
      "load", "shp2pgsql", load,
      [&] {
        // With -d the table shp is dropped first, -D loads it with COPY, and -I builds the index.
        run_program("shp2pgsql -d -D -I " + file + " shp 2>/dev/null | psql -q" + to +
                    "bench >/dev/null 2>&1");
      },
      1);
}

// Both sides read the table that is named t, so they get the same rows and bytes.
void compare_reads(const char* name, Library& ours, LibPq& theirs) {
  int64_t our_count = 0, their_count = 0;
  compare(
      name, "by hand", [&] { our_count = ours.read(nullptr); },
      [&] { their_count = theirs.read_all("t"); });
  expect(our_count == their_count, "reading the same rows");
}

void compare_windows(Library& ours, LibPq& theirs) {
  theirs.prepare(
      "window",
      "SELECT id, name, number, shape FROM t WHERE shape && ST_MakeEnvelope($1, $2, $3, $4)");
  int64_t our_count = 0, their_count = 0;
  compare(
      "windows", "by hand", [&] { our_count = ours.read_windows(kWindows, window); },
      [&] {
        // The count adds up over the windows and must start again in each round.
        their_count = 0;
        for (int i = 0; i < kWindows; ++i) their_count += theirs.read_window(window(i));
      });
  expect(our_count == their_count, "finding the same rows");
}

void compare_cells(Library& ours, LibPq& theirs) {
  enable_cells(ours);
  for (const bool wants_mean : {false, true}) {
    Totals found, by_hand;
    compare(
        wants_mean ? "cells with means" : "cells", "GROUP BY by hand",
        [&] { found = read_cells(ours, wants_mean, nullptr); },
        [&] { by_hand = theirs.count_squares(wants_mean); });
    // Demands some rows, so that two empty answers do not pass for equal ones.
    expect(found == by_hand && found.rows > 0, "counting the same rows in the same squares");
  }
}

// At the end of a line of states that have changed a fifth of the rows, beside the table itself.
void compare_states(Library& ours) {
  // With a million points and 200 states, each state changes 1'000 of its 5'000 rows: state number
  // 3, counted from 0, begins at row 15'001. Together that makes 200'000 rows.
  const int32_t kStates = amount(200), kChanges = kPoints / kStates / 5;
  ours.register_table(true);
  for (int32_t i = 0; i < kStates; ++i) ours.edit(1 + i * (kPoints / kStates), kChanges);
  const int64_t last = ours.state;
  const auto compare_at = [&](const char* name, auto&& read) {
    const auto at = [&](int64_t state) {
      // Takes the state by value, as the parameter is gone when compare() calls this.
      return [&, state] {
        ours.state = state;
        keep(read());
      };
    };
    // The same read once at the end of the line and once at state 0, without the edits.
    compare(name, "without states", at(last), at(0));
  };
  compare_at("states: all points", [&] { return ours.read(nullptr); });
  compare_at("states: windows", [&] { return ours.read_windows(kWindows, window); });
  ours.state = 0;
}

void compare_single_rows(Library& ours, LibPq& theirs) {
  // The casts fix the types of the parameters, so that the four bytes sent for an integer are what
  // the server expects.
  theirs.prepare("insert", "INSERT INTO hand VALUES ($1::integer, $2, $3::integer, $4)");
  // The ids go on from round to round: the first adds 1'000'001 to 1'050'000, the next begins at
  // 1'050'001. Starting again would hit the primary key.
  int32_t our_last = kPoints, their_last = kPoints;
  compare(
      "single rows", "by hand",
      [&] { ours.add(std::exchange(our_last, our_last + kSingle) + 1, kSingle, false); },
      [&] { theirs.insert(std::exchange(their_last, their_last + kSingle) + 1, kSingle); }, 3);
}

// Of a table that keeps what its rows have been, in an archive or for its branches.
void compare_changes(const std::string& host, bool has_branches) {
  const std::string database = has_branches ? "branches" : "archive";
  // This connection closes at the end of the line. One that stayed open to template1 would make
  // the next CREATE DATABASE fail, which copies it.
  LibPq(host, "template1").run(("CREATE DATABASE " + database).c_str());
  Library ours(Instance{"kob:postgresql:" + host + ":" + database});
  ours.add(1, 5 * kChanged);
  ours.register_table(false);
  has_branches ? ours.give_branches() : ours.keep_history();
  LibPq theirs(host, database);
  // Five times as many rows as a round changes, on both sides.
  theirs.load(5 * kChanged);
  // Comes after the load, so that the copy in past has all rows and the trigger starts with the
  // changes.
  theirs.keep_past();
  theirs.prepare("change", "UPDATE hand SET number = $1::integer WHERE id = $2::integer");
  // Counted up in every round, so that no round writes the numbers that are already there.
  int32_t our_round = 0, their_round = 0;
  compare(
      ("changes of a table with " + std::string(has_branches ? "branches" : "an archive")).c_str(),
      "triggers by hand", [&] { ours.change(1, kChanged, 1, ++our_round, false); },
      [&] { theirs.change(kChanged, ++their_round); }, 3);
}

}  // namespace

int main() {
  static const Server server;  // which also stops when a comparison fails
  LibPq(server.host(), "template1").run("CREATE DATABASE bench");
  LibPq theirs(server.host(), "bench");
  Library ours(Instance{"kob:postgresql:" + server.host() + ":bench"});
  compare_loads(ours, theirs, server.host());
  theirs.run("VACUUM ANALYZE");
  compare_reads("all points", ours, theirs);
  compare_windows(ours, theirs);
  compare_cells(ours, theirs);
  // Before the states, because compare_states() registers the table, and single rows are to be
  // timed on a plain one.
  compare_single_rows(ours, theirs);
  compare_states(ours);
  theirs.run("DROP TRIGGER kob_vbase ON t");  // which keeps the rows of all states
  // Of 41 points each.
  theirs.run("TRUNCATE t");
  // Ten segments to a quarter of the circle make 40 corners, and the first is repeated at the end.
  // The points come from hand, as t has just been emptied.
  const std::string polygons =
      "INSERT INTO t SELECT id, name, number, ST_Buffer(shape, 0.1, 10) FROM hand WHERE id <= " +
      std::to_string(kPolygons);
  theirs.run(polygons.c_str());
  theirs.run("VACUUM ANALYZE t");
  compare_reads("all polygons", ours, theirs);
  for (const bool has_branches : {false, true}) compare_changes(server.host(), has_branches);
}

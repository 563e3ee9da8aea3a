// Short requests by 16 threads, as a web service has them: each takes a connection out of the pool,
// does one thing and gives it back. Beside them libpq by hand, with a connection for each thread
// and a reset of the session behind each request. The server is one of this run alone.
#include <libpq-fe.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "bench/server.h"
#include "kob/connection_pool.h"

namespace {

using namespace kob::bench;

// Measures requests to one PostgreSQL table from many threads at once. Service::compare gives the
// same kind of work to both sides: on ours each piece of work makes a Request, whose constructor
// gets a connection and whose destructor releases it to the pool; by hand each thread keeps its
// ByLibPq and resets it after the work. A counter shared by all threads numbers the requests, and
// the ids and places they use come from that number. main has to start the server, create the
// database, enable the pool and load the table before the Service is made.
constexpr int kThreads = 16;
const int32_t kPoints = amount(100'000), kRequests = amount(200);  // of each thread

// Where some 100 points are.
GX_ENVELOPE window(int i) {
  const Place corner = place(i + 1);
  // 8 by 8 degrees are 64 of 64,800 square degrees, which is about 99 of 100,000 points. Near 180
  // or 90 the window reaches beyond the points and has fewer.
  return {corner.x, corner.y, corner.x + 8, corner.y + 8};
}

// --- Ours ---

class Request {
 public:
  explicit Request(const Instance& instance) {
    GX_ERROR_A error{};
    Library::check(GX_connection_create(nullptr, instance.text.c_str(), nullptr, nullptr, nullptr,
                                        &error, &connection_));
    Library::check(GX_stream_create(connection_, &stream_));
  }
  ~Request() {
    // The stream works on the connection, so it goes before the connection is released, and the
    // handle itself is freed last. A failure here ends the program, as elsewhere.
    Library::check(GX_stream_free(stream_));
    Library::check(GX_connection_release_to_pool(connection_));
    GX_connection_free(connection_);
  }
  Request(const Request&) = delete;

  void read_feature(int32_t id) {
    const char* columns[] = {"name", "number", "shape"};
    Library::check(GX_stream_fetch_row(stream_, "t", id, 3, columns));
    // The column is a varchar(20), and one more character holds the terminator.
    char name[21];
    Library::check(GX_stream_get_string(stream_, 1, name));
    keep(name[0]);
  }

  void read_by_sql(int64_t id) {
    uint16_t indicator = GX_VALUE_PRESENT;
    // The id and its indicator are given by address. Both are locals of this call and outlive the
    // execution below.
    Library::check(GX_stream_set_dynamic_bind(stream_, 1, GX_INT64_TYPE, 0, &id, &indicator));
    Library::check(GX_stream_prepare_sql(stream_, "SELECT name, number FROM t WHERE id = ?"));
    Library::check(GX_stream_execute(stream_));
    // One row has to come, so the id must be in the table: a missing one ends the program.
    Library::check(GX_stream_fetch(stream_));
    char name[21];
    Library::check(GX_stream_get_string(stream_, 1, name));
    keep(name[0]);
  }

  void read_window(const GX_ENVELOPE& window, GX_SHAPE* shape) {
    // The shape is room lent by the calling thread, and becomes the rectangle of the window.
    Library::query(stream_, &window, shape);
    Library::check(GX_stream_execute(stream_));
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0;
      Library::check(GX_stream_get_integer(stream_, 1, &id));
      keep(id);
    }
  }

  void insert(const Place& p, GX_SHAPE* shape) {
    const char* columns[] = {"name", "number", "shape"};
    const GX_POINT point{p.x, p.y};
    Library::check(GX_shape_generate_point(1, &point, nullptr, nullptr, shape));
    Library::check(GX_connection_start_transaction(connection_));
    Library::check(GX_stream_insert_table(stream_, "t", 3, columns));
    Library::check(GX_stream_set_string(stream_, 1, p.name));
    Library::check(GX_stream_set_integer(stream_, 2, &p.number));
    Library::check(GX_stream_set_shape(stream_, 3, shape));
    Library::check(GX_stream_execute(stream_));
    Library::check(GX_connection_commit_transaction(connection_));
  }

  void update(int32_t id, int32_t number) {
    const char* columns[] = {"number"};
    Library::check(GX_stream_set_row(stream_, "t", id, 1, columns));
    Library::check(GX_stream_set_integer(stream_, 1, &number));
    Library::check(GX_stream_execute(stream_));
  }

  void remove(int32_t id) { Library::check(GX_stream_delete_row(stream_, "t", id)); }

 private:
  GX_CONNECTION* connection_ = nullptr;
  GX_STREAM* stream_ = nullptr;
};

// --- By hand ---

class ByLibPq {
 public:
  explicit ByLibPq(const std::string& host)
      : connection_(PQconnectdb(("host=" + host + " dbname=bench").c_str())) {
    // libpq gives a connection object also when connecting failed, so the status has to be asked
    // for.
    expect(PQstatus(connection_) == CONNECTION_OK, "connecting by hand");
  }
  ~ByLibPq() { PQfinish(connection_); }
  ByLibPq(const ByLibPq&) = delete;

  void run(const char* sql, const std::vector<std::string>& values = {}) {
    std::vector<const char*> starts;
    for (const std::string& value : values) starts.push_back(value.c_str());
    // The values go as text, with their types left to the server, and the final 1 asks for the
    // results in binary. The pointers lead into the strings of `values`, which live until the call
    // returns.
    PGresult* const result = PQexecParams(connection_, sql, static_cast<int>(starts.size()),
                                          nullptr, starts.data(), nullptr, nullptr, 1);
    const ExecStatusType status = PQresultStatus(result);
    // A query without rows has no first value to read.
    if (status == PGRES_TUPLES_OK && PQntuples(result)) keep(PQgetvalue(result, 0, 0)[0]);
    PQclear(result);
    // Checked after PQclear, which is why the status was taken out of the result before.
    expect(status == PGRES_TUPLES_OK || status == PGRES_COMMAND_OK, sql);
  }
  // PostgreSQL refuses this within a transaction, so work that says BEGIN has to end its
  // transaction first.
  void reset() { run("DISCARD ALL"); }

 private:
  PGconn* connection_;
};

// --- Both ---

void in_threads(const std::function<void(int)>& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  // The work refers to variables of the caller, which may go away only when all threads are done.
  for (std::thread& thread : threads) thread.join();
}

class Service {
 public:
  explicit Service(const std::string& host) : instance_{"kob:postgresql:" + host + ":bench"} {
    // Made once and outside the timed work, one for each thread, as two threads must not use a
    // libpq connection at the same time.
    for (int i = 0; i < kThreads; ++i) by_hand_.push_back(std::make_unique<ByLibPq>(host));
    Library::check(GX_coordref_create(&coordref_));
    // The same figures as in the constructor of Library, which defines the layer, so that shapes
    // made here fit the table.
    Library::check(GX_coordref_set_xy(coordref_, -400, -400, 1e6));
  }
  ~Service() { GX_coordref_free(coordref_); }
  Service(const Service&) = delete;

  // `ours` and `theirs` get a number that is another one each time.
  void compare(const char* name, const std::function<void(Request&, int32_t, GX_SHAPE*)>& ours,
               const std::function<void(ByLibPq&, int32_t)>& theirs) {
    kob::bench::compare(
        name, "by hand",
        [&] {
          in_threads([&](int) {
            GX_SHAPE* shape = nullptr;
            // One shape for each thread, used again by its requests one after another. Sharing it
            // between threads would let one overwrite the window or point of another.
            Library::check(GX_shape_create(coordref_, &shape));
            for (int i = 0; i < kRequests; ++i) {
              // Lives for one turn of the loop, so that taking the connection and giving it back
              // are part of each request's time.
              Request request(instance_);
              ours(request, next_++, shape);
            }
            GX_shape_free(shape);
          });
        },
        [&] {
          in_threads([&](int thread) {
            ByLibPq& connection = *by_hand_[static_cast<size_t>(thread)];
            for (int i = 0; i < kRequests; ++i) {
              theirs(connection, next_++);
              connection.reset();
            }
          });
        });
  }

 private:
  const Instance instance_;
  std::vector<std::unique_ptr<ByLibPq>> by_hand_;
  GX_COORDREF* coordref_ = nullptr;
  std::atomic<int32_t> next_{0};
};

void compare_all(Service& service) {
  // Maps any number of a request to a loaded id: 0 gives 1, 99,999 gives 100,000, and 100,000
  // gives 1 again.
  const auto id_of = [](int32_t i) { return i % kPoints + 1; };
  service.compare(
      "one feature", [&](Request& r, int32_t i, GX_SHAPE*) { r.read_feature(id_of(i)); },
      [&](ByLibPq& c, int32_t i) {
        c.run("SELECT name, number, shape FROM t WHERE id = $1", {std::to_string(id_of(i))});
      });
  // Nobody knows what such a statement leaves in the session.
  service.compare(
      "SQL of its own", [&](Request& r, int32_t i, GX_SHAPE*) { r.read_by_sql(id_of(i)); },
      [&](ByLibPq& c, int32_t i) {
        c.run("SELECT name, number FROM t WHERE id = $1", {std::to_string(id_of(i))});
      });
  service.compare(
      "a window", [&](Request& r, int32_t i, GX_SHAPE* shape) { r.read_window(window(i), shape); },
      [&](ByLibPq& c, int32_t i) {
        const GX_ENVELOPE w = window(i);
        c.run(
            "SELECT id, name, number, shape FROM t WHERE shape && ST_MakeEnvelope($1, $2, $3, $4)",
            {std::to_string(w.minx), std::to_string(w.miny), std::to_string(w.maxx),
             std::to_string(w.maxy)});
      });
  service.compare(
      "insert", [](Request& r, int32_t i, GX_SHAPE* shape) { r.insert(place(i), shape); },
      [](ByLibPq& c, int32_t i) {
        const Place p = place(i);
        // Three statements, each waiting for its answer, and the reset comes as a fourth.
        c.run("BEGIN");
        c.run("INSERT INTO t (name, number, shape) VALUES ($1, $2, ST_MakePoint($3, $4))",
              {p.name, std::to_string(p.number), std::to_string(p.x), std::to_string(p.y)});
        c.run("COMMIT");
      });
  service.compare(
      "update", [&](Request& r, int32_t i, GX_SHAPE*) { r.update(id_of(i), i); },
      [&](ByLibPq& c, int32_t i) {
        c.run("UPDATE t SET number = $1 WHERE id = $2",
              {std::to_string(i), std::to_string(id_of(i))});
      });
  // Those that are there: each goes once.
  std::atomic<int32_t> next{1};
  // The number that compare passes is ignored: it has gone on through the comparisons before, and
  // id_of may give the same id twice. Both sides draw from one counter instead. This stays last,
  // since reading one feature needs ids 1 to kPoints to be there.
  service.compare(
      "delete", [&](Request& r, int32_t, GX_SHAPE*) { r.remove(next++); },
      [&](ByLibPq& c, int32_t) { c.run("DELETE FROM t WHERE id = $1", {std::to_string(next++)}); });
}

}  // namespace

int main() {
  // A failed check calls std::exit, which destroys static objects but no locals. The folder of
  // store_path is complete before the server is, so it is removed only after the server has
  // stopped.
  static const Server server;  // which also stops when a comparison fails
  run_program("createdb -h " + server.host() + " bench");
  Library::check(GX_connpool_enable(300, 2 * kThreads));
  {
    Library ours(Instance{"kob:postgresql:" + server.host() + ":bench"});
    // The table has just been made and is empty, so nothing needs deleting first, as load would
    // do.
    ours.add(1, kPoints);
    ours.register_table(false);
  }
  // Gives the planner figures about the loaded rows before either side is timed.
  run_program("psql -q -h " + server.host() + " bench -c 'VACUUM ANALYZE t'");
  Service service(server.host());
  compare_all(service);
  // No request is under way here, as each comparison waits for its threads.
  GX_connpool_disable();
}

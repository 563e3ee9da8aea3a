// A PostgreSQL server of one benchmark alone.
#ifndef KOB_BENCH_SERVER_H_
#define KOB_BENCH_SERVER_H_

#include <cstdlib>
#include <filesystem>
#include <string>

#include "bench/store.h"

namespace kob::bench {

// Runs shell commands that must succeed, and ties a PostgreSQL server to the life of an object:
// the constructor starts it in a folder of this run, the destructor stops it.
inline void run_program(const std::string& command) {
  expect(std::system(command.c_str()) == 0, command.c_str());
}

class Server {
 public:
  Server() { run_program(KOB_CLUSTER " start " + folder_); }
  ~Server() { run_program(KOB_CLUSTER " stop " + folder_); }
  Server(const Server&) = delete;
  // An absolute path, which libpq takes for the folder of the server's socket because it starts
  // with a slash. The folder has to exist by then.
  std::string host() const { return std::filesystem::canonical(folder_); }

 private:
  const std::string folder_ = store_path("server");
};

}  // namespace kob::bench

#endif  // KOB_BENCH_SERVER_H_

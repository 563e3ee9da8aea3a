// A server library at work in this process, on a thread of its own.
//
// It is started with an argument block and gets the login over a pair of pipes (pipe.h). It answers
// there, joins its channel to that of the client, and serves commands until it is told to shut down
// or the channel is closed.
#ifndef KOB_CLIENT_CONNECTION_SERVER_THREAD_H_
#define KOB_CLIENT_CONNECTION_SERVER_THREAD_H_

#include <pthread.h>

#include <memory>
#include <optional>
#include <string>

#include "base/protocol/channel.h"
#include "base/system/text.h"
#include "kob/error.h"

// A library may have an entry "S_vekta_prepare" besides, without arguments, which is called
// whenever it is loaded: there it makes what the process has once, and no fork comes between.
//
// What the entry function "S_vekta_main" of a server library gets. It is valid until that function
// returns, the client's channel until it is joined.
typedef struct GXS_SERVER_ARGUMENTS {
  int32_t count;  // 9
  // 0 path of the library, 1 instance, 2 host, 3 database in UTF-8 or null, 4 user in UTF-8 or
  // null, 5 name of a shared memory, 6 mode, 7 the pipe that the server writes to, 8 the one that
  // it reads from; both are numbers in decimal, and the server's to close
  const char* const* texts;
  CHANLSYS* channel;  // the client's
} GXS_SERVER_ARGUMENTS;
GX_FIELD_AT(GXS_SERVER_ARGUMENTS, texts, 8);
GX_FIELD_AT(GXS_SERVER_ARGUMENTS, channel, 16);

namespace kob {

// As SQL has it ("57P03"). With this number the status GXE_DBMS_UNREACHABLE tells of a server that
// has answered, and may let the next one in: clients keep away only from those that are silent.
inline constexpr int32_t kCannotConnectNow = 85'823'491;

struct Login {
  std::string library;  // path
  std::string home;
  std::string host;
  std::string instance;
  Text database;
  Text user;
  std::string packed_password;  // or empty
  Text owner;                   // schema of the engine's tables
  uint32_t release = 0;         // written into the instance string, or 0
};

struct LoginAnswer {
  Text user;                    // as the server knows it
  int32_t days_to_expiry = -1;  // of the password, when it ends soon
};

// Puts a reason behind those that the record has: several places may be tried.
void add_reason(GX_ERROR* error, const std::string& reason);

class ServerThread {
 public:
  // Starts the library and logs in. The status is 0 or an error, with the DBMS's own messages in
  // `error` where it sent some. The thread is over, or about to be, after an error.
  static int32_t start(const Login& login, std::shared_ptr<CHANLSYS> channel, LoginAnswer* answer,
                       GX_ERROR* error, std::unique_ptr<ServerThread>* thread);
  // Waits for the thread's end, but not for ever: it may hang in its DBMS.
  ~ServerThread();
  ServerThread(const ServerThread&) = delete;

 private:
  struct Run;
  struct Left;
  explicit ServerThread(std::shared_ptr<Run> run) : run_(std::move(run)) {}
  std::shared_ptr<Run> run_;
  std::optional<pthread_t> thread_;
};

}  // namespace kob

// Loads a library and finds its entry. GXE_DBMS_CLIENT_NOT_LOADED when either is missing.
GX_API int32_t GXS_load_vekta_dll(void** module, const char* path, const char* entry,
                                  void** address);

#endif  // KOB_CLIENT_CONNECTION_SERVER_THREAD_H_

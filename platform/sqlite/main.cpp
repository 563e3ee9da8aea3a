// The entry of the server library: the login, and the loop over the client's commands.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>

#include "client/base/system/path.h"
#include "client/base/system/pipe.h"
#include "client/base/system/wide_string.h"
#include "client/connection/server_thread.h"
#include "client/protocol/commands.h"
#include "client/protocol/release_record.h"
#include "platform/sqlite/archives.h"
#include "platform/sqlite/catalogue.h"
#include "platform/sqlite/indexes.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/left_stores.h"
#include "platform/sqlite/raster_rows.h"
#include "platform/sqlite/release.h"
#include "platform/sqlite/sequences.h"
#include "platform/sqlite/session.h"
#include "platform/sqlite/shape_functions.h"
#include "platform/sqlite/state_lines.h"
#include "platform/sqlite/store_functions.h"
#include "platform/sqlite/transactions.h"

namespace {

using kob::Command;
using kob::sqlite::Session;

constexpr int32_t kMaxBlobSize = 1'000'000'000;  // what SQLite holds in one value
constexpr int32_t kStreamPoolSize = 6;

// The two pipes of the login, which are this side's to close.
class LoginPipes {
 public:
  explicit LoginPipes(const GXS_SERVER_ARGUMENTS& arguments)
      : to_client_(std::atoll(arguments.texts[7])), from_client_(std::atoll(arguments.texts[8])) {}
  ~LoginPipes() {
    LO_close(to_client_);
    LO_close(from_client_);
  }
  LoginPipes(const LoginPipes&) = delete;

  // Takes the whole record. Its database is that of the arguments, and SQLite asks for no password.
  bool read() {
    return skip_number() && skip_text() && skip_number() && skip_number() && skip_text() &&
           skip_number() && skip_number() && skip_wide_text() && skip_number() && skip_number() &&
           skip_text() && skip_text() && skip_wide_text() && skip_number();
  }
  bool accept() {
    // Three numbers that clients read and don't use, and a user: SQLite has none.
    return !LO_write_long(to_client_, GXE_SUCCESS) && !LO_write_long(to_client_, 0) &&
           !LO_write_long(to_client_, 0) && !LO_write_long(to_client_, 0) &&
           !LO_write_nstring(to_client_, u"main");
  }
  // Only what the DBMS said goes with a text.
  void refuse(int32_t status, int32_t number, const std::u16string& message) {
    if (LO_write_long(to_client_, status) || status != GXE_DBMS_ERROR) return;
    if (LO_write_long(to_client_, number) ||
        LO_write_nstring(to_client_, message.substr(0, 511).c_str())) {
      return;
    }
    LO_write_nstring(to_client_, u" ");  // an empty text can't be sent
  }

 private:
  bool skip_number() {
    int32_t value;
    return !LO_read_long(from_client_, &value);
  }
  bool skip_text() {
    const auto text = std::make_unique<char[]>(GXS_MAX_PIPE_TEXT + 1);
    return !LO_read_string(from_client_, text.get());
  }
  bool skip_wide_text() {
    const auto text = std::make_unique<WChar[]>(GXS_MAX_PIPE_TEXT + 1);
    return !LO_read_nstring(from_client_, text.get());
  }

  const LO_HANDLE to_client_, from_client_;
};

// A path may come with percent escapes, as in a URL. It is taken as it stands when there is such a
// file.
std::string file_path(const char* given) {
  std::string path = given ? given : "";
  if (path.starts_with("file:")) return path;  // a URI, whose escapes SQLite resolves itself
  if (path.find('%') == path.npos || std::filesystem::exists(path)) return path;
  std::u16string wide(path.size() + 1, u'\0');
  int32_t length = 0;
  if (GXS_wstrfromUTF8(wide.data(), static_cast<int32_t>(wide.size()), path.c_str(),
                       static_cast<int32_t>(path.size()), &length)) {
    return path;
  }
  GXS_url_unescape(wide.data());
  return kob::sqlite::to_utf8(wide.c_str());
}

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};

void introduce(Session& session) {
  const GX_RELEASE release = kob::sqlite::server_release();
  session.check(CH_write_release_83(session.channel(), &release));
  session.write(kMaxBlobSize);
  session.write(kStreamPoolSize);
}

void serve_commands(Session& session) {
  while (!session.is_lost()) {
    const int32_t command = [&] {
      int32_t code = 0;
      session.check(CH_read_command(session.channel(), &code));
      return code;
    }();
    if (session.is_lost() || command == static_cast<int32_t>(Command::Shutdown)) return;
    if (!kob::sqlite::serve(session, command)) {
      // Its arguments can't be told from the next command, so the session is over.
      std::fprintf(stderr, "The SQLite server does not know command %d.\n", command);
      return;
    }
  }
}

void run(const GXS_SERVER_ARGUMENTS& arguments) {
  const std::unique_ptr<CHANLSYS, DestroyChannel> channel(
      CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 0, nullptr, nullptr));
  if (!channel) return;
  CH_set_client_or_server(channel.get(), 0);
  Session session(channel.get());
  const std::string path = file_path(arguments.texts[3]);
  const std::string user = arguments.texts[4] ? arguments.texts[4] : "";
  {
    LoginPipes login(arguments);
    if (!login.read()) return;
    const kob::sqlite::LeftStore left(path, user);
    if (path.empty()) return login.refuse(GXE_DBMS_ERROR, SQLITE_CANTOPEN, u"no file is named");
    if (!session.database.open(path)) {
      return login.refuse(GXE_DBMS_ERROR, session.database.number(), session.database.message());
    }
    const char* store = sqlite3_db_filename(session.database.get(), "main");
    session.presence.enter(store ? store : "",
                           kob::sqlite::user_of_session(kob::sqlite::from_utf8(user)));
    session.activity.enter(session.presence.store());
    session.locks.begin(session.presence);
    add_layer_functions(session);
    add_store_functions(session);
    add_shape_functions(session);
    add_state_functions(session);
    add_archive_functions(session);
    add_raster_functions(session);
    add_collation(session);
    if (int32_t status = kob::sqlite::open_catalogue(session))
      return login.refuse(status, session.error_number, session.error_message);
    // Joined before the answer: the client reads from the channel as soon as it has that.
    CH_CMEM_readjust_chanlsys(arguments.channel, channel.get());
    if (!login.accept()) return;
  }
  introduce(session);
  serve_commands(session);
  kob::sqlite::end_copy(session);  // a stream that was never closed
  kob::sqlite::end_transaction(session);
  kob::sqlite::settle_sequences(session);
  kob::sqlite::leave_store(path, user);
}

}  // namespace

extern "C" __attribute__((visibility("default"))) void S_vekta_main(
    GXS_SERVER_ARGUMENTS* arguments) {
  try {
    run(*arguments);
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "The SQLite server ends: %s\n", failure.what());
  }
}

// The entry of the server library.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "base/system/path.h"
#include "base/system/wide_string.h"
#include "own/database/result.h"
#include "own/database/store_files.h"
#include "own/database/which_sqlite.h"
#include "own/layers/geopackage.h"
#include "own/layers/layer_functions.h"
#include "own/layers/shape_functions.h"
#include "own/rasters/left_images.h"
#include "own/rasters/raster_functions.h"
#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/session/left_stores.h"
#include "own/session/release.h"
#include "own/session/store_functions.h"
#include "own/sql/expression_types.h"
#include "own/sql/taught_sql.h"
#include "own/streams/query_filters.h"
#include "own/tables/cells_table.h"
#include "own/tables/row_id_column.h"
#include "own/tables/sequences.h"
#include "own/versions/branch_tables.h"
#include "own/versions/history_table.h"
#include "own/versions/state_functions.h"
#include "server/common/login.h"
#include "server/store/layers/layers.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/session.h"
#include "server/store/session/transactions.h"
#include "server/store/tables/indexes.h"

namespace {

using kob::server::Login;
using kob::store::Failure;
using kob::store::Session;

constexpr int32_t kMaxBlobSize = 1'000'000'000;  // what SQLite holds in one value
constexpr int kMostPlaces = 100;                 // that killed sessions may have left full

// A path may come with percent escapes, as in a URL. It is taken as it stands when there is such a
// file.
std::string file_path(const char* given) {
  std::string path = given ? given : "";
  if (path.starts_with("file:")) return path;  // a URI, whose escapes SQLite resolves itself
  if (path.find('%') == path.npos || access(path.c_str(), F_OK) == 0) return path;
  std::u16string wide(path.size() + 1, u'\0');
  int32_t length = 0;
  if (GXS_wstrfromUTF8(wide.data(), static_cast<int32_t>(wide.size()), path.c_str(),
                       static_cast<int32_t>(path.size()), &length)) {
    return path;
  }
  GXS_url_unescape(wide.data());
  return kob::store::to_utf8(wide.c_str());
}

// What is left of a session that had this one's place must go, or this one would have it. On a full
// disk it can't: there is another place.
int32_t free_place(Session& session) {
  int32_t status = session.locks.free_all();
  for (int i = 0; i < kMostPlaces && status == GXE_DATABASE_FULL; ++i)
    status = session.presence.move_on() ? session.locks.free_all() : status;
  if (!status) session.has_failed = false;  // in the place that was full
  return status;
}

// The functions, collations and tables that statements on a store need.
void add_functions(Session& session) {
  add_layer_functions(session);
  add_filter_functions(session);
  add_store_functions(session);
  add_shape_functions(session);
  add_state_functions(session);
  add_archive_functions(session);
  add_branch_functions(session);
  add_raster_functions(session);
  add_left_images(session);
  kob::store::add_geopackage_functions(session.database.get());
  add_collation(session);
  session.database.ask_for_changes(
      [&session] { return kob::store::have_others_changed_tables(session); });
  session.database.add_missing_tables([&session](std::string_view complaint) {
    return kob::store::add_stand_ins(session.database.get(), complaint) ||
           kob::store::add_missing_cells(session, complaint);
  });
}

// While somebody logs in, the database gives up its work when he has gone.
class WorkForLogin {
 public:
  WorkForLogin(kob::store::Database& database, Login& login) : database_(database) {
    database_.work_while([&login] { return login.has_client(); });
  }
  ~WorkForLogin() { database_.work_while({}); }
  WorkForLogin(const WorkForLogin&) = delete;

 private:
  kob::store::Database& database_;
};

// Others see the session from now on, and it can have locks. False when it is refused.
bool enter(Session& session, const std::string& user, Login& login) {
  const char* store = sqlite3_db_filename(session.database.get(), "main");
  session.presence.enter(store ? store : "",
                         kob::store::user_of_session(kob::store::from_utf8(user)));
  session.database.wait_at(session.presence.door_of_writers(), session.presence.door_of_readers());
  session.activity.enter(session.presence.store(), session.presence.user().server_id);
  session.locks.begin(session.presence,
                      [&session](Failure why) { return session.dbms_error(std::move(why)); });
  if (int32_t status = free_place(session)) {
    login.refuse(status, session.error_number,
                 u"the locks of a session that has ended can't be freed: " + session.error_message);
    return false;
  }
  if (session.presence.appear()) return true;
  login.refuse(GXE_DBMS_ERROR, SQLITE_IOERR_LOCK, u"others can't see the session");
  return false;
}

// False when the client is refused, or has gone.
bool log_in(Session& session, const GXS_SERVER_ARGUMENTS& arguments, const std::string& path,
            const std::string& user, CHANLSYS* channel) {
  Login login(arguments);
  if (!login.read()) return false;
  const WorkForLogin work(session.database, login);
  const kob::store::LeftStore left(path, user);
  if (path.empty()) {
    login.refuse(GXE_DBMS_ERROR, SQLITE_CANTOPEN, u"no file is named");
    return false;
  }
  if (const std::string why = kob::store::why_unfit_sqlite(); !why.empty()) {
    login.refuse(GXE_DBMS_ERROR, SQLITE_MISUSE, kob::store::from_utf8(why));
    return false;
  }
  if (!session.database.open(path)) {
    const int32_t number = session.database.number();
    login.refuse((number & 0xff) == SQLITE_BUSY ? GXE_LOCK_CONFLICT : GXE_DBMS_ERROR, number,
                 session.database.message());
    return false;
  }
  if (!enter(session, user, login)) return false;
  add_functions(session);
  kob::store::teach_sql(session);
  if (int32_t status = kob::store::open_catalogue(session)) {
    login.refuse(status, session.error_number,
                 session.error_message + session.database.doubt(session.error_number));
    return false;
  }
  session.database.trust_log();
  // Joined before the answer: the client reads from the channel as soon as it has that.
  CH_CMEM_readjust_chanlsys(arguments.channel, channel);
  return login.accept(u"main");
}

void run(const GXS_SERVER_ARGUMENTS& arguments) {
  const kob::server::Channel channel = kob::server::make_channel();
  if (!channel) return;
  Session session(channel.get());
  kob::store::tell_time_by([]() -> int64_t {
    const auto* const at_work = static_cast<const Session*>(Session::at_work());
    return at_work ? at_work->began : 0;
  });
  const std::string path = file_path(arguments.texts[3]);
  const std::string user = arguments.texts[4] ? arguments.texts[4] : "";
  if (!log_in(session, arguments, path, user, channel.get())) return;
  session.database.work_while([end = channel->end] { return !end->in || !end->in->is_closed(); });
  session.serve(kob::store::server_release(), kMaxBlobSize);
  session.database.work_while({});  // what is left to do is short, and nobody else will do it
  kob::store::end_copy(session);    // a stream that was never closed
  session.cursors.clear();          // or a rollback would keep all rows that they have not read
  kob::store::end_transaction(session);
  kob::store::give_back_row_ids(session);
  kob::store::mark_tables(session);
  kob::store::settle_sequences(session);
  kob::store::leave_store(path, user);
}

}  // namespace

extern "C" __attribute__((visibility("default"))) void S_vekta_prepare() {
  try {
    if (!kob::store::why_unfit_sqlite().empty()) return;  // nothing will be opened
    kob::store::store_files();
    kob::store::RowOfCells(static_cast<sqlite3_stmt*>(nullptr));
  } catch (const std::exception&) {  // without memory it is made later
  }
}

extern "C" __attribute__((visibility("default"))) void S_vekta_main(
    GXS_SERVER_ARGUMENTS* arguments) {
  try {
    run(*arguments);
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "The SQLite server ends: %s\n", failure.what());
  }
}

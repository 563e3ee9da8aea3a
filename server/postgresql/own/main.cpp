// The entry of the server library.
#include <cstdio>
#include <string>
#include <utility>

#include "own/database/table_path.h"
#include "own/session/catalogue.h"
#include "own/session/login_place.h"
#include "own/session/names_of_session.h"
#include "own/session/release.h"
#include "server/common/login.h"
#include "server/store/database/texts.h"
#include "server/store/session/session.h"
#include "server/store/session/transactions.h"

namespace {

using kob::server::Login;
using kob::store::Failure;
using kob::store::Parameters;
using kob::store::Session;

constexpr int32_t kMaxBlobSize = 1'000'000'000;  // what one value can hold
static_assert(kob::kCannotConnectNow == kob::store::sqlstate("57P03"));

// What is empty libpq takes from the environment, from its service file or ~/.pgpass.
Parameters parameters_of(const std::string& store, const GXS_SERVER_ARGUMENTS& arguments,
                         const char* password) {
  const kob::store::LoginPlace place(store);
  return {{"host", place.host},
          {"port", place.port},
          {"dbname", place.database},
          {"user", kob::store::login_name(arguments.texts[4] ? arguments.texts[4] : "")},
          {"password", password},
          {"client_encoding", "UTF8"},
          {"fallback_application_name", "kob"}};
}

// To the database with these very letters. Whoever has made it by SQL without quotes, and calls it
// so, finds it in small ones. `store` is the place, and names the database that was found.
Failure log_in(Session& s, const GXS_SERVER_ARGUMENTS& arguments, const char* password,
               std::string* store) {
  using namespace kob::store;
  Failure refusal = s.database.open(parameters_of(*store, arguments, password));
  if (!refusal.is("3D000")) return refusal;
  const std::string written = LoginPlace(*store).database,
                    folded = to_utf8(letters_of_part(from_utf8(written), Capitals::kFolded));
  if (folded == written) return refusal;
  std::string other = store->substr(0, store->size() - written.size()) + folded;
  Failure second = s.database.open(parameters_of(other, arguments, password));
  if (second.is("3D000")) return refusal;
  *store = std::move(other);
  return second;
}

void run(const GXS_SERVER_ARGUMENTS& arguments) {
  const kob::server::Channel channel = kob::server::make_channel();
  if (!channel) return;
  Session session(channel.get());
  {
    Login login(arguments);
    if (!login.read()) return;
    // Nobody waits any more for a statement of a client that has closed the link.
    session.database.backend().has_client = [end = channel->end] {
      return !end || !end->in || !end->in->is_closed();
    };
    const auto refuse = [&](int32_t status, int32_t number, const std::u16string& message) {
      // Somebody has ended this session alone, or it is a standby, which may be promoted by now.
      if (status == GXE_DBMS_UNREACHABLE && session.database.backend().has_met_server())
        number = kob::kCannotConnectNow;
      login.refuse(status, number, message, kob::store::state_of(number));
    };
    std::string store = arguments.texts[3] ? arguments.texts[3] : "";
    if (const Failure failure = log_in(session, arguments, login.password(), &store))
      return refuse(kob::store::status_of(failure), failure.number, failure.message);
    // "15.18 (Debian ...)"
    const std::u16string version = kob::store::from_utf8(
        PQparameterStatus(session.database.backend().get(), "server_version"));
    session.dbms_version = version.substr(0, version.find(u' '));
    std::u16string user;
    if (!session.presence.enter(session.database, store, &user))
      return refuse(GXE_DBMS_ERROR, session.database.number(), session.database.message());
    session.locks.begin(session.database, session.presence);
    session.activity.enter(session.presence.store(), session.presence.user().server_id);
    if (int32_t status = kob::store::open_catalogue(session))
      return refuse(status, session.error_number, session.error_message);
    // Joined before the answer: the client reads from the channel as soon as it has that.
    CH_CMEM_readjust_chanlsys(arguments.channel, channel.get());
    if (!login.accept(user.c_str())) return;
  }
  session.serve(kob::store::server_release(), kMaxBlobSize);
  kob::store::end_copy(session);  // a stream that was never closed
  kob::store::end_transaction(session);
  session.locks.free_all();
}

}  // namespace

extern "C" __attribute__((visibility("default"))) void S_vekta_main(
    GXS_SERVER_ARGUMENTS* arguments) {
  try {
    run(*arguments);
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "The PostgreSQL server ends: %s\n", failure.what());
  }
}

// What clients ask of their connection, and of the last error.
#include <algorithm>

#include "base/protocol/release_record.h"
#include "base/protocol/state_record.h"
#include "base/system/codepage.h"
#include "base/system/dbms.h"
#include "own/session/release.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"

namespace kob::store {
namespace {

// From now on the client's release chooses the layouts, and texts travel in SCSU.
void take_client_release(Session& s) {
  const auto release = s.read<int32_t>();
  CH_set_release(s.channel(), release);
  s.pass(CH_set_converter, nullptr, GXS_ucnv_open, GXS_ucnv_close, GXS_ucnv_fromWChars,
         GXS_ucnv_toWChars);
}

void get_instance_release(Session& s) {
  s.write(GXE_SUCCESS);
  const GX_RELEASE release = server_release();
  s.pass(CH_write_release, &release);
}

void has_engine_tables(Session& s) {
  s.read<int32_t>();
  s.answer(GXE_SUCCESS, int32_t{1});
}

void get_dbms_version(Session& s) {
  s.write(dbms_version().c_str());
}

// Clients name functions by numbers that mean nothing here.
void list_functions(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{0});
}

void get_error_text(Session& s) {
  s.read<int32_t>();
  s.answer(GXE_NO_LOCALIZED_MESSAGES);
}

void is_read_only(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{s.database.is_read_only()});
}

// What the database said of the last command that failed. 0 when it had nothing to say.
void tell_error(Session& s) {
  s.write(s.error_status);
  if (!s.error_status) return;
  s.write(int32_t{s.error_number});
  // The second text has more room: a message that is cut in the first one is whole there.
  constexpr size_t kFirst = 500, kSecond = 4095;
  std::u16string more = state_of(s.error_number);
  if (s.error_message.size() > kFirst) more += (more.empty() ? u"" : u": ") + s.error_message;
  s.write(s.error_message.substr(0, kFirst).c_str());
  s.write(more.substr(0, kSecond).c_str());
}

void tell_stream_error(Session& s) {
  s.read<int32_t>();
  tell_error(s);
}

void allow_applications(Session& s) {
  const auto count = s.read<int32_t>();
  std::vector<int32_t> ids(static_cast<size_t>(std::clamp(count, 0, 1000)));
  if (!ids.empty()) s.pass(CH_read_long_array, ids.data(), static_cast<uint32_t>(ids.size()));
  s.answer(GXE_SUCCESS);
}

void get_paging(Session& s) {
  s.write(int32_t{1});
}
// The client has put the order in front of it.
void get_page_clause(Session& s, const Text&) {
  s.answer(GXE_SUCCESS, u" LIMIT ? OFFSET ? ");
}

// The texts of coordinate systems in their second form, and how long they can be.
void tell_system_texts(Session& s) {
  constexpr int32_t kLongest = 4095;
  if (s.read<int32_t>() == 0) s.read_text();
  s.read<int32_t>();
  s.answer(GXE_SUCCESS, int16_t{1}, kLongest);
}

}  // namespace

const Commands kCommands = {
    {Command::GetConnectionError, served<tell_error>},
    {Command::GetstreamError, served<tell_stream_error>},
    {Command::TellServerClientRelease, served<take_client_release>},
    {Command::ConnectionGetInstanceRelease, served<get_instance_release>},
    {Command::ConnectionIsMVL, served<has_engine_tables>},
    {Command::GetDbmsVersion, served<get_dbms_version>},
    {Command::GetDbmsVersionString, served<get_dbms_version>},
    {Command::GetDbmsFunction, served<list_functions>},
    {Command::GetConnectionErrorString, served<get_error_text>},
    {Command::InstanceWkt2Support, served<tell_system_texts>},
    {Command::GetPaginationSupport, served<get_paging>},
    {Command::GetPaginationSql, served<get_page_clause>},
    {Command::IsDatabaseReadOnly, served<is_read_only>},
    {Command::IsPlexformConfigured, deny<>},
    {Command::DisableTLMCheck, allow<>},
    {Command::EnableTLMCheck, allow<>},
    {Command::ApplicationIdsSet, served<allow_applications>},
    {Command::SetReplicaGuid, allow<Text>},
    {Command::ConnectionSetServiceOwner, allow<Text>},
    {Command::EnableSchemaCache, allow<>},
    {Command::DisableSchemaCache, allow<>},
    {Command::DatabaseEditOperation, allow<int16_t>},
    {Command::ConnectionSetReadonly, refuse<int32_t>},
};

}  // namespace kob::store

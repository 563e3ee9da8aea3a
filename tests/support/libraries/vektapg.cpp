// A server library for tests, of a DBMS whose connections are pooled. There is nothing behind it.
//
// It serves what a connect asks, the time, and a stream that does nothing. The host is that of the
// instance string, or that of PGHOST: those that the variable KOB_TEST_DOWN names can't be reached,
// and the others say their name in the release, with the database of PGDATABASE behind it.
#include <array>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <string>

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "base/protocol/release_record.h"
#include "base/system/codepage.h"
#include "base/system/pipe.h"
#include "client/connection/server_thread.h"

namespace {

using kob::Command;

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};
using Channel = std::unique_ptr<CHANLSYS, DestroyChannel>;

// The login record; nothing in it matters here.
bool read_login(LO_HANDLE pipe) {
  const auto text = std::make_unique<std::array<WChar, GXS_MAX_PIPE_TEXT + 1>>();
  for (const char item : std::string_view("nsnnsnnwnnsswn")) {
    int32_t number = 0;
    const int32_t status = item == 'n' ? LO_read_long(pipe, &number)
                           : item == 'w'
                               ? LO_read_nstring(pipe, text->data())
                               : LO_read_string(pipe, reinterpret_cast<char*>(text->data()));
    if (status) return false;
  }
  return true;
}

std::string variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

bool is_down(const std::string& host) {
  const char* down = std::getenv("KOB_TEST_DOWN");
  return down && std::string(down).find(host) != std::string::npos;
}

GX_RELEASE release_of(const std::string& host) {
  GX_RELEASE release{13, 7, 0, {}, 109504, 0};
  const std::string description = "POSTGRESQL " + host;
  std::copy_n(description.begin(), std::min(description.size(), size_t{95}), release.desc);
  return release;
}

bool skip_texts(CHANLSYS* channel, int count) {
  for (; count > 0; --count) {
    WChar* text = nullptr;
    if (CH_read_dynamic_string(channel, &text)) return false;
    std::free(text);
  }
  return true;
}

// False at the end, and for what it doesn't know.
bool serve(CHANLSYS* channel, const GX_RELEASE& release) {
  const auto send = [&](auto... numbers) {
    bool sent = true;
    ((sent = sent && !kob::write_number(channel, numbers)), ...);
    return sent;
  };
  int32_t command = 0, number = 0;
  if (CH_read_command(channel, &command)) return false;
  switch (static_cast<Command>(command)) {
    case Command::TellServerClientRelease:
      if (CH_read_long(channel, &number)) return false;
      CH_set_release(channel, number);
      return !CH_set_converter(channel, nullptr, GXS_ucnv_open, GXS_ucnv_close, GXS_ucnv_fromWChars,
                               GXS_ucnv_toWChars);
    case Command::ConnectionGetInstanceRelease:
      return send(0) && !CH_write_release(channel, &release);
    case Command::ConnectionIsMVL:
      return !CH_read_long(channel, &number) && send(0, 1);
    case Command::GetDbmsInfo:
      return send(0, 11, int64_t{0});
    case Command::IsConnectionAdmin:
      return send(1);
    case Command::SetConnectionProperty:
      return skip_texts(channel, 2);
    case Command::CreateStream:
      return send(1, 1000, 4000, 100, 4000);
    case Command::DeleteStream:
      return !CH_read_long(channel, &number) && send(0);
    case Command::AcquireConnection:
    case Command::ReleaseConnection:
      return send(0);
    case Command::GetServerTime:
      return send(static_cast<int32_t>(std::time(nullptr)));
    default:
      return false;
  }
}

void run(const GXS_SERVER_ARGUMENTS& arguments) {
  const Channel channel(CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 0, nullptr, nullptr));
  const LO_HANDLE to_client = std::atoll(arguments.texts[7]);
  const LO_HANDLE from_client = std::atoll(arguments.texts[8]);
  std::string host = arguments.texts[3] ? arguments.texts[3] : "";
  const size_t end = host.find('^');  // the database follows
  host = end == host.npos ? variable("PGHOST") : host.substr(0, end);
  if (const std::string database = variable("PGDATABASE"); !database.empty())
    host += "/" + database;
  const bool accepts = read_login(from_client) && !is_down(host);
  if (accepts) {
    CH_set_client_or_server(channel.get(), 0);
    CH_CMEM_readjust_chanlsys(arguments.channel, channel.get());
    for (int i = 0; i < 4; ++i) LO_write_long(to_client, 0);
    LO_write_nstring(to_client, u"anna");
  } else {
    LO_write_long(to_client, GXE_DBMS_UNREACHABLE);
  }
  LO_close(to_client);
  LO_close(from_client);
  if (!accepts) return;

  const GX_RELEASE release = release_of(host);
  if (CH_write_release_83(channel.get(), &release) || CH_write_long(channel.get(), 1'000'000) ||
      CH_write_long(channel.get(), 0)) {
    return;
  }
  while (serve(channel.get(), release)) {
  }
}

}  // namespace

extern "C" GX_API void S_vekta_main(GXS_SERVER_ARGUMENTS* arguments) {
  run(*arguments);
}

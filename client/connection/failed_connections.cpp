#include "client/connection/failed_connections.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <list>
#include <mutex>

#include "base/system/environment.h"
#include "base/system/password.h"
#include "base/system/process_mutex.h"
#include "base/system/wide_string.h"
#include "client/connection/data_source_properties.h"
#include "client/connection/first_steps.h"
#include "client/connection/install_home.h"
#include "client/connection/server_thread.h"
#include "client/trace/trace_file.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Clock = std::chrono::steady_clock;

// The variables of the environment with which this process logs in now. One of them may be a
// password, which nobody needs here.
size_t present_variables() {
  LoginVariables variables = login_variables({});
  const size_t hash = std::hash<std::string>()(variables);
  password::wipe(variables);
  return hash;
}

struct Failure {
  Text server, instance;
  size_t variables;
  GX_ERROR error;
  int32_t status;
  Clock::time_point time;
};

int32_t first_timeout() {
  constexpr int32_t kUsual = 5;
  const int32_t set = std::atoi(environment::get("KOBFAILEDCONNTIMEOUT").value_or("").c_str());
  return set ? set : kUsual;
}

class Failures {
 public:
  static Failures& of_process() {
    static Failures* failures = new Failures;  // threads may still connect while the process ends
    return *failures;
  }
  void set_timeout(int32_t seconds) {
    const std::lock_guard guard(mutex_);
    timeout_ = std::chrono::seconds(seconds);
  }
  bool is_empty() {
    const std::lock_guard guard(mutex_);
    return list_.empty();
  }
  int32_t find(TextView server, TextView instance, size_t variables, GX_ERROR* error) {
    const std::lock_guard guard(mutex_);
    const auto now = Clock::now();
    list_.remove_if([&](const Failure& f) { return now - f.time >= timeout_; });
    for (const Failure& f : list_) {
      if (!equal_ignoring_case(f.server, server) || !equal_ignoring_case(f.instance, instance) ||
          f.variables != variables)
        continue;
      *error = f.error;
      return f.status;
    }
    return GXE_SUCCESS;
  }
  void add(Failure failure) {
    const std::lock_guard guard(mutex_);
    list_.push_front(std::move(failure));
  }

 private:
  ProcessMutex mutex_;
  std::chrono::seconds timeout_{first_timeout()};
  std::list<Failure> list_;
};

// Only what says that a server is not there. A wrong password or a bad file may be mended at once,
// a standby promoted, and files that this process has open may be closed.
bool is_remembered(int32_t status, const GX_ERROR& error) {
  if (status == GXE_DBMS_UNREACHABLE && error.ext_error == kCannotConnectNow) return false;
  if (status == GXE_FAILED && (error.ext_error == EMFILE || error.ext_error == ENFILE))
    return false;
  return status == GXE_DBMS_UNREACHABLE || status == GXE_INSTANCE_NOT_AVAILABLE ||
         status == GXE_SERVER_NOT_FOUND || status == GXE_NETWORK_IO || status == GXE_FAILED;
}

std::vector<Text> split_list(TextView list) {
  std::vector<Text> entries;
  while (!list.empty()) {
    const size_t end = std::min(list.find(u','), list.size());
    if (end) entries.emplace_back(list.substr(0, end));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return entries;
}

// What the first connection makes here, and where it looks later.
Failures& make_first_steps() {
  static std::atomic<bool> are_made{false};
  if (are_made) return Failures::of_process();
  const FirstSteps steps;
  Failures& failures = Failures::of_process();
  present_variables();
  home_of_library();
  InstallHome home;
  home_of_environment(&home);
  are_made = true;
  return failures;
}

int32_t open_standby(ConnectionTexts* texts, GX_ERROR* error,
                     std::unique_ptr<Connection>* connection) {
  constexpr size_t kMaxPassword = 256;
  if (texts->password.size() > kMaxPassword) return GXE_INVALID_PARAMETER;
  // Without a data source there is no list, and the server is tried as any other.
  if (!find_ignoring_case(texts->instance, u"DSID=")) {
    return open_connection(texts, error, connection);
  }
  const Text server = texts->server;
  if (int32_t status = resolve_data_source(texts, error)) return status;
  const std::vector<Text> servers = split_list(texts->server);
  texts->server = server;
  for (size_t i = 1; i < servers.size(); ++i) {
    ConnectionTexts other = *texts;
    const size_t at = other.instance.find(servers[0]);
    if (at != Text::npos) other.instance.replace(at, servers[0].size(), servers[i]);
    const int32_t status = open_connection(&other, error, connection);
    if (*connection) return status;
    error->err_msg1[0] = error->err_msg2[0] = 0;
  }
  return open_connection(texts, error, connection);
}

}  // namespace

int32_t open_unless_failed(ConnectionTexts* texts, GX_ERROR* error,
                           std::unique_ptr<Connection>* connection) {
  constexpr size_t kMaxText = 1023;
  if (texts->instance.size() > kMaxText || texts->server.size() > kMaxText)
    return GXE_INVALID_PARAMETER;
  Failures& failures = make_first_steps();
  if (!failures.is_empty())
    if (int32_t status = failures.find(texts->server, texts->instance, present_variables(), error))
      return status;
  // Opening changes the texts.
  Text server = texts->server, instance = texts->instance;
  const int32_t status = find_ignoring_case(server, u"USE_STANDBY")
                             ? open_standby(texts, error, connection)
                             : open_connection(texts, error, connection);
  if (is_remembered(status, *error))
    failures.add({std::move(server), std::move(instance), present_variables(), *error, status,
                  Clock::now()});
  return status;
}

}  // namespace kob

int32_t GX_instance_set_failed_connection_cache_timeout(int32_t timeout) {
  const auto set = [&]() {
    kob::Failures::of_process().set_timeout(timeout);
    return GXE_SUCCESS;
  };
  return TRACED(set(), IN(timeout));
}

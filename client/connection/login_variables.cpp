#include "client/connection/login_variables.h"

#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <map>
#include <utility>
#include <vector>

#include "base/system/environment.h"
#include "base/system/password.h"
#include "base/system/process_mutex.h"
#include "client/connection/login_environment.h"

namespace kob {
namespace {

// HOME is where PostgreSQL's library looks for passwords, servers and certificates.
bool is_for_login(std::string_view setting) {
  return is_for_postgresql(setting) || setting.starts_with("KOBDATABASE=") ||
         setting.starts_with("KOBUSER=") || setting.starts_with("KOBPASSWORD=") ||
         (setting.starts_with("HOME=") && environment::is_of_caller(setting));
}

template <class Use>
void for_each(const LoginVariables& variables, Use&& use) {
  for (size_t at = 0; at < variables.size(); at = variables.find('\0', at) + 1)
    use(variables.c_str() + at);
}

std::string name_of(std::string_view setting) {
  return std::string(setting.substr(0, setting.find('=')));
}

LoginVariables read() {
  std::vector<std::string_view> found;
  LoginVariables all;
  environment::while_it_rests([&] {
    for (char** entry = environ; entry && *entry; ++entry)
      if (is_for_login(*entry)) found.emplace_back(*entry);
    std::ranges::sort(found);
    for (const std::string_view one : found) all.append(one) += '\0';
  });
  return all;
}

// Without those by which the caller of a setuid program would choose who gets the password.
LoginVariables without_caller(LoginVariables all) {
  LoginVariables own;
  environment::while_it_rests([&] {
    for_each(all, [&](const char* setting) {
      if (!environment::is_of_caller(setting)) own.append(setting) += '\0';
    });
  });
  password::wipe(all);
  return own;
}

// Name and value. It takes no memory: at the end of a login there may be none.
template <class Use>
void for_each_pair(LoginVariables& variables, Use&& use) {
  for (size_t at = 0; at < variables.size(); at = variables.find('\0', at) + 1) {
    const size_t equals = variables.find('=', at);
    variables[equals] = '\0';
    use(&variables[at], &variables[equals + 1]);
    variables[equals] = '=';
  }
}

struct Change {
  LoginVariables &from, &to;
  bool is_whole = true;
};

// All at once: nobody sees the host of one connection with the password of another. False when
// there is no memory for all of them.
bool write(LoginVariables& old, LoginVariables& variables) {
  Change change{old, variables};
  environment::while_it_rests([&change] {
    for_each_pair(change.from, [](const char* name, const char*) { unsetenv(name); });
    for_each_pair(change.to, [&change](const char* name, const char* value) {
      if (setenv(name, value, 1) != 0) change.is_whole = false;
    });
  });
  return change.is_whole;
}

class State {
 public:
  static State& of_process() {
    static State* const state = new State;  // threads may still connect while the process ends
    return *state;
  }

  LoginVariables of_process_itself() {
    const std::lock_guard guard(lock_);
    forget_parent();
    return without_caller(users_.empty() ? read() : own_);
  }
  // Gives the number by which one leaves.
  int64_t enter(const LoginVariables& variables) {
    std::unique_lock<std::mutex> guard(lock_);
    forget_parent();
    // One after the other, so that whoever waits for an end isn't passed by others for ever.
    left_->wait(guard, [&] { return !somebody_waits_; });
    somebody_waits_ = true;
    left_->wait(guard, [&] { return users_.empty() || held_ == variables; });
    somebody_waits_ = false;
    left_->notify_all();
    users_.reserve(users_.size() + 1);
    if (users_.empty()) {
      own_ = read();
      held_ = variables;
      if (own_ != held_ && !write(own_, held_)) {
        restore();
        throw std::bad_alloc();
      }
    }
    users_.push_back(++last_user_);  // who has not entered never leaves
    return last_user_;
  }
  // The second time nothing happens.
  void leave(int64_t user) {
    const std::lock_guard guard(lock_);
    forget_parent();
    if (std::erase(users_, user) && users_.empty()) restore();
    left_->notify_all();
  }

 private:
  void restore() {
    if (own_ != held_) write(held_, own_);
    password::wipe(own_);
    password::wipe(held_);
  }
  // A process that was forked has none of the threads that connected then.
  void forget_parent() {
    if (process_ == getpid()) return;
    process_ = getpid();
    if (!users_.empty()) restore();
    users_.clear();
    left_ = new std::condition_variable;  // the old one waits for threads that are not here, also
                                          // when it ends
    somebody_waits_ = false;
  }

  ProcessMutex lock_;
  std::condition_variable* left_ = new std::condition_variable;
  pid_t process_ = getpid();
  std::vector<int64_t> users_;
  int64_t last_user_ = 0;
  bool somebody_waits_ = false;
  LoginVariables own_, held_;  // of the process itself, and what the environment has in their place
};

thread_local int64_t of_thread = 0;

}  // namespace

LoginVariables login_variables(const ConnectString& parts) {
  std::map<std::string, std::string> all;
  LoginVariables own = State::of_process().of_process_itself(), together;
  for_each(own, [&](const char* setting) { all[name_of(setting)] = setting; });
  // Without a value the variable is not there.
  for (const std::string& setting : parts.settings)
    if (is_for_postgresql(setting)) all[name_of(setting)] = setting.ends_with('=') ? "" : setting;
  for (auto& [name, setting] : all) {
    if (!setting.empty()) together.append(setting) += '\0';
    password::wipe(setting);
  }
  password::wipe(own);
  return together;
}

LoginEnvironment::LoginEnvironment(const LoginVariables& variables) {
  of_thread = State::of_process().enter(variables);
}
LoginEnvironment::~LoginEnvironment() {
  State::of_process().leave(std::exchange(of_thread, 0));
}

int64_t login_environment::present() {
  return of_thread;
}
void login_environment::share(int64_t present) {
  of_thread = present;
}

}  // namespace kob

void GXS_has_login_variables() {
  if (kob::of_thread) kob::State::of_process().leave(std::exchange(kob::of_thread, 0));
}

/*
 * Copies the variables that begin with PG, and HOME, when an object is made, and lets during() put
 * this copy in place for a piece of work and the others back after it. Both happen within
 * while_it_rests().
 */
#include "own/database/connect_variables.h"

#include <unistd.h>

#include <cstdlib>
#include <string_view>

#include "base/system/environment.h"

namespace kob::store {

ConnectVariables::Variables ConnectVariables::present() {
  Variables found;
  for (char** entry = environ; entry && *entry; ++entry) {
    const std::string_view setting = *entry;
    const size_t equals = setting.find('=');
    // The sign belongs to "HOME=", else HOMEPAGE would match as well.
    if (equals == setting.npos || !(setting.starts_with("PG") || setting.starts_with("HOME=")))
      continue;
    found.emplace_back(std::string(setting.substr(0, equals)),
                       std::string(setting.substr(equals + 1)));
  }
  return found;
}

void ConnectVariables::replace(const Variables& old, const Variables& wanted) {
  // Setting alone would leave those that only `old` has.
  for (const Variable& variable : old) unsetenv(variable.name.c_str());
  for (const Variable& variable : wanted) setenv(variable.name.c_str(), variable.value.c_str(), 1);
}

ConnectVariables::ConnectVariables() {
  environment::while_it_rests([this] { variables_ = present(); });
}

void ConnectVariables::during(const std::function<void()>& work) const {
  environment::while_it_rests([&] {
    const Variables others = present();
    if (others == variables_) return work();
    replace(others, variables_);
    work();
    replace(variables_, others);
  });
}

}  // namespace kob::store

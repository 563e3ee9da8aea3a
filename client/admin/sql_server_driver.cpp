/*
 * Sets or clears the environment variable that names the driver for SQL Server or for SQL Azure,
 * and tells whether a data source lies in Azure. Both putenv functions share one routine, which
 * reports the old value before it changes anything.
 */
#include <cstring>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/wide_string.h"
#include "client/admin/server_programs.h"
#include "client/connection/server_texts.h"

using namespace kob;

namespace {

int32_t choose(const char* variable, const char* driver, char* current) {
  constexpr size_t kRoom = 64;
  if (current) {
    const std::string known = environment::get(variable).value_or("");
    // The room of 64 includes the closing zero: 63 characters are copied, while 64 leave current
    // untouched.
    if (known.size() < kRoom) std::memcpy(current, known.c_str(), known.size() + 1);
  }
  if (!driver) return 0;
  // An empty name clears the variable; an unknown one changes nothing and still returns 0.
  if (!*driver) {
    environment::unset(variable);
  } else if (equal_ignoring_case(std::string_view(driver), "ODBC") ||
             equal_ignoring_case(std::string_view(driver), "OLEDB")) {
    environment::set(variable, driver);
  }
  return 0;
}

}  // namespace

int32_t GXS_datasource_is_sqlazure(const WChar* data_source, WChar* server_part) {
  const TextView text = view(data_source);
  size_t server_length = 0;
  if (!is_in_azure(text, &server_length)) return 0;
  // copy() returns the number of characters copied, so the zero lands right after the server part.
  if (server_part) server_part[text.copy(server_part, server_length)] = 0;
  return 1;
}
int32_t GXS_putenv_sqlazure_driver(const char* driver, char* current) {
  return choose("KOBSQLAZUREDRIVER", driver, current);
}
int32_t GXS_putenv_sqlserver_driver(const char* driver, char* current) {
  return choose("KOBSQLSERVERDRIVER", driver, current);
}

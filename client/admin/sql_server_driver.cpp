#include <cstring>

#include "client/admin/server_programs.h"
#include "client/base/system/config_lines.h"
#include "client/base/system/environment.h"
#include "client/base/system/wide_string.h"

using namespace kob;

namespace {

int32_t choose(const char* variable, const char* driver, char* current) {
  constexpr size_t kRoom = 64;
  if (current) {
    const std::string known = environment::get(variable).value_or("");
    if (known.size() < kRoom) std::memcpy(current, known.c_str(), known.size() + 1);
  }
  if (!driver) return 0;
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
  const Text own =
      widen(environment::get_non_empty("KOBSQLAZUREDATASOURCE").value_or("")).value_or(u"");
  for (const TextView domain : {TextView(u".database.windows.net"),
                                TextView(u".database.usgovcloudapi.net"), TextView(own)}) {
    const size_t found = domain.empty() ? TextView::npos : text.find(domain);
    if (found == TextView::npos) continue;
    if (server_part) server_part[text.copy(server_part, found)] = 0;
    return 1;
  }
  return 0;
}
int32_t GXS_putenv_sqlazure_driver(const char* driver, char* current) {
  return choose("KOBSQLAZUREDRIVER", driver, current);
}
int32_t GXS_putenv_sqlserver_driver(const char* driver, char* current) {
  return choose("KOBSQLSERVERDRIVER", driver, current);
}

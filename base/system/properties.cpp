#include "base/system/properties.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "base/system/config_lines.h"
#include "base/system/environment.h"

namespace {
constexpr size_t kRoom = 1024;
}

int32_t GXS_get_mvlconfig_properties(char*** properties, int32_t* count) try {
  if (!properties || !count) return GXE_INVALID_PARAMETER;
  *properties = nullptr;
  *count = 0;
  const auto home = kob::environment::get("DUZEDAR");
  if (!home) return GXE_NO_HOME;
  if (home->size() > 512) return GXE_INVALID_PATH;
  const std::string file =
      kob::path::join(kob::path::join(*home, "DatabaseSupport"), "mvl_config.properties");
  kob::ConfigLines lines(file, kRoom - 2);
  std::vector<std::string_view> kept;
  std::string_view line;
  while (lines.next(&line)) {
    if (line.empty()) continue;
    kept.push_back(line.substr(std::min(line.find_first_not_of(' '), line.size())));
  }
  if (kept.empty()) return GXE_SUCCESS;

  auto* block = static_cast<char**>(std::calloc(kept.size(), sizeof(char*) + kRoom));
  if (!block) return -1;
  char* room = reinterpret_cast<char*>(block + kept.size());
  for (std::string_view property : kept) {
    property.copy(room, property.size());
    room[property.size()] =
        '\n';  // as in the file: readers take the value up to a blank or the line's end
    block[(*count)++] = room;
    room += kRoom;
  }
  *properties = block;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t GXS_get_mvlconfig_property(char** properties, int32_t* count, const char* key,
                                   char* value) {
  std::unique_ptr<char*, decltype(&std::free)> own(nullptr, std::free);
  int32_t own_count = 0;
  if (!properties) {
    if (const int32_t status = GXS_get_mvlconfig_properties(&properties, &own_count)) return status;
    own.reset(properties);
    count = &own_count;
  }
  for (int32_t i = 0; i < *count; ++i) {
    const std::string_view property = properties[i];
    const size_t equals = property.find('=');
    if (equals == std::string_view::npos || !kob::starts_ignoring_case(property, key)) continue;
    const std::string_view word = kob::trim(property.substr(equals + 1), " \t\n");
    const size_t end = std::min(word.find_first_of(" \t\n"), word.size());
    word.copy(value, end);
    value[end] = '\0';
    break;
  }
  return GXE_SUCCESS;
}

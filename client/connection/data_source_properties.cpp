#include "client/connection/data_source_properties.h"

#include <cstdlib>
#include <vector>

#include "base/system/data_source.h"
#include "base/system/format.h"
#include "base/system/wide_string.h"
#include "client/connection/connection_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

int32_t read_entry(TextView instance, DataSource* source, GX_ERROR* error) {
  std::string path;
  const int32_t status = read_data_source(instance, source, &path);
  if (status == GXE_EXTERNAL_FILE_NOT_FOUND && error) {
    const Text message = format_wide("Failed to open datasource file: %s \n", path.c_str());
    error->kob_error = status;
    put(error->err_msg1, TextView(message).substr(0, std::size(error->err_msg1) - 1));
  }
  return status;
}

bool is_set(const std::optional<Text>& value) {
  return value && !value->empty();
}

// What was there before goes with the entry, which wipes it.
void take_if_set(std::optional<Text>* value, Text* text) {
  if (is_set(*value)) text->swap(**value);
}

// The entry's instance string takes the place of the reference, and of a connect string that has
// it.
void replace_reference(Text* instance, const Text& value) {
  auto found = find_ignoring_case(*instance, u"kob:");
  if (!found) found = find_ignoring_case(*instance, u"DSID=");
  instance->resize(found ? found->offset : 0);
  *instance += value;
}

int32_t apply_entry(DataSource* source, ConnectionTexts* texts) {
  take_if_set(&source->server, &texts->server);
  take_if_set(&source->database, &texts->database);
  take_if_set(&source->user, &texts->user);
  take_if_set(&source->password, &texts->password);
  if (!is_set(source->instance)) return GXE_SUCCESS;
  replace_reference(&texts->instance, *source->instance);

  GX_CONNECTION_INFO info;
  if (int32_t status =
          set_connection_texts(&info, nullptr, texts->instance.c_str(), texts->database.c_str(),
                               texts->user.c_str(), texts->password.c_str()))
    return status;
  ConnectionTexts built;
  get_connection_texts(&info, &built);
  if (move_options(info, GX_CONNECTION_INFO_MULTI_SUBNET_FAILOVER, &built)) {
    texts->instance = built.instance;
    if (!info.mirror.empty()) texts->server = built.server;
  }
  const bool fits = std::max(texts->instance.size(), texts->server.size()) <= kMaxConnectionText;
  return fits ? GXE_SUCCESS : GXE_INVALID_CONNECTION_PROPERTY;
}

// A text with the room that its kind may take.
struct Part {
  TextView text;
  size_t room;
};

// Which texts an entry of a cloud warehouse has. Nothing when it has too few.
std::vector<Part> parts_of(const DataSource& s) {
  const auto part = [](const std::optional<Text>& text, size_t room) { return Part{*text, room}; };
  const bool cluster =
      is_set(s.cluster_name) && is_set(s.machines) && is_set(s.authentication_mode);
  const bool user = is_set(s.user) && is_set(s.password);
  if (!is_set(s.provider) || !is_set(s.url) || (!user && !is_set(s.api_key))) return {};
  std::vector<Part> parts = {part(s.provider, 1025), part(s.url, 513)};
  if (cluster) {
    parts.push_back(part(s.cluster_name, 513));
    parts.push_back(part(s.machines, 513));
    parts.push_back(part(s.authentication_mode, 1025));
  }
  if (user) {
    parts.push_back(part(s.user, 256));
    parts.push_back(part(s.password, 16385));
  } else {
    parts.push_back(part(s.api_key, 513));
  }
  return parts;
}

int32_t give_parts(const std::vector<Part>& parts, int32_t* count, WChar*** properties) {
  if (parts.empty()) return GXE_FAILED;
  const auto size = static_cast<int32_t>(parts.size());
  auto** texts = static_cast<WChar**>(std::calloc(parts.size(), sizeof(WChar*)));
  for (int32_t i = 0; texts && i < size; ++i) {
    texts[i] = static_cast<WChar*>(std::calloc(parts[i].room, sizeof(WChar)));
    if (!texts[i]) {
      GXS_dsid_free_properties(size, texts);
      texts = nullptr;
      break;
    }
    put({texts[i], parts[i].room}, parts[i].text);
  }
  if (!texts) return GXE_OUT_OF_MEMORY;
  *count = size;
  *properties = texts;
  return GXE_SUCCESS;
}

}  // namespace

int32_t resolve_data_source(ConnectionTexts* texts, GX_ERROR* error) {
  DataSource source;
  const int32_t status = read_entry(texts->instance, &source, error);
  return status ? status : apply_entry(&source, texts);
}

}  // namespace kob

using namespace kob;

int32_t GXS_GetDSConnInfo(WChar* server, WChar* instance, WChar* database, WChar* user,
                          WChar* password, GX_ERROR* error) try {
  if (!instance || !database || !user || !password) return GXE_NULL_POINTER;
  *database = *user = *password = 0;
  ConnectionTexts texts;
  texts.instance = view(instance);
  if (int32_t status = resolve_data_source(&texts, error)) return status;
  if (!texts.server.empty()) give(server, texts.server);
  give(instance, texts.instance);
  give(database, texts.database);
  give(user, texts.user);
  give(password, texts.password);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_GetDSConnProperties(const WChar* instance, WChar* provider, WChar* url,
                                WChar* cluster_name, WChar* machines, WChar* authentication_mode,
                                WChar* user, WChar* password, WChar* api_key, GX_ERROR* error) try {
  DataSource source;
  const int32_t status = read_entry(view(instance), &source, error);
  const auto give_setting = [&](WChar* to, const std::optional<Text>& value) {
    give(to, value && !status ? TextView(*value) : TextView());
  };
  give_setting(provider, source.provider);
  give_setting(url, source.url);
  give_setting(cluster_name, source.cluster_name);
  give_setting(machines, source.machines);
  give_setting(authentication_mode, source.authentication_mode);
  give_setting(user, source.user);
  give_setting(password, source.password);
  give_setting(api_key, source.api_key);
  return status;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_dsid_get_properties(const WChar* dsid, int32_t* count, WChar*** properties) try {
  constexpr size_t kLongestName = 39;
  if (!dsid || !count || !properties) return GXE_NULL_POINTER;
  const TextView name(dsid);
  if (name.empty() || name.size() > kLongestName) return GXE_INVALID_PARAMETER;
  ConnectionTexts texts;
  texts.instance = u"DSID=" + Text(name);
  DataSource source;
  if (int32_t status = read_entry(texts.instance, &source, nullptr)) return status;
  if (!is_set(source.server) && !is_set(source.database) && !is_set(source.instance))
    return give_parts(parts_of(source), count, properties);
  if (int32_t status = apply_entry(&source, &texts)) return status;
  return give_parts({{texts.instance, 1025}, {texts.user, 256}, {texts.password, 16385}}, count,
                    properties);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

void GXS_dsid_free_properties(int32_t count, WChar** properties) {
  if (count < 1 || !properties) return;
  for (int32_t i = 0; i < count; ++i) {
    // One of them is a password.
    for (volatile WChar* unit = properties[i]; unit && *unit; ++unit) *unit = 0;
    std::free(properties[i]);
  }
  std::free(properties);
}

int32_t GX_dsid_get_properties(const WChar* dsid, int32_t* num_properties, WChar*** properties) {
  const auto show = [&] {
    const int32_t last = *num_properties - 1;
    for (int32_t i = 0; i <= last; ++i) {
      const std::string name = trace::element_name("properties", i);
      // A password or a key comes last.
      trace_connection_text(name.c_str(), i < last ? (*properties)[i] : u"******", trace::kOutput);
    }
  };
  return TRACED_AS(
      "GX_dsid_get_properties", GXS_dsid_get_properties(dsid, num_properties, properties), IN(dsid),
      ADR(num_properties), OPAQUE("STRING", properties), OUT(num_properties), trace::after(show));
}
void GX_dsid_free_properties(int32_t num_properties, WChar** properties) {
  TRACED(GXS_dsid_free_properties(num_properties, properties), IN(num_properties),
         OPAQUE("STRING", properties));
}

#include "base/system/host.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <grp.h>
#include <pwd.h>
#include <strings.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>
#include <vector>

#include "base/system/format.h"
#include "base/system/out_of_memory.h"
#include "base/system/record.h"

struct GXS_UUID_generator {
  char tag[4];
};
KOB_RECORD(GXS_UUID_generator, "UiD", GXE_NOT_INITIALIZED);

namespace {

constexpr size_t kGroupName = 128;
char* no_aliases[] = {nullptr};

// A positive port number, or 0 for anything else.
int port_number(const char* text) {
  char* end = nullptr;
  const long number = std::strtol(text, &end, 10);
  return end != text && *end == '\0' && number > 0 && number <= 65535 ? static_cast<int>(number)
                                                                      : 0;
}

servent* fill(servent* own, const char* name, const char* protocol, int port) {
  own->s_name = const_cast<char*>(name);
  own->s_aliases = no_aliases;
  own->s_proto = const_cast<char*>(protocol);
  own->s_port = htons(static_cast<uint16_t>(port));
  return own;
}

struct ServiceEntry {
  servent entry;
  char text[2048];
};
ServiceEntry& thread_entry() {
  thread_local ServiceEntry entry;
  return entry;
}

servent* service_by_port(int port, const char* protocol) {
  ServiceEntry& e = thread_entry();
  servent* found = nullptr;
  getservbyport_r(htons(static_cast<uint16_t>(port)), protocol, &e.entry, e.text, sizeof e.text,
                  &found);
  return found;
}

// Random bytes with the marks of a UUID of version 4.
bool make_uuid(uint8_t* uuid) {
  if (getentropy(uuid, 16)) return false;
  uuid[7] = (uuid[7] & 0x0f) | 0x40;
  uuid[8] = (uuid[8] & 0x3f) | 0x80;
  return true;
}

}  // namespace

namespace kob::host {

std::string name() {
  char text[256] = "";
  gethostname(text, sizeof text - 1);
  return text;
}

std::string new_uuid() {
  uint8_t uuid[16];
  char text[40];
  if (!make_uuid(uuid)) throw std::bad_alloc();
  GXS_UUID_to_string(uuid, text);
  return text;
}

}  // namespace kob::host

hostent* GXS_GetHostByName(const char* name) {
  thread_local hostent entry;
  thread_local char text[4096];
  hostent* found = nullptr;
  int error;
  gethostbyname_r(name, &entry, text, sizeof text, &found, &error);
  return found;
}

servent* GXS_GetServByName(const char* name, const char* protocol, servent* own) {
  if (strlen(name) >= 6 && strncasecmp(name, "port:", 5) == 0) {
    const int port = port_number(name + 5);
    return port ? fill(own, name, protocol, port) : nullptr;
  }
  ServiceEntry& e = thread_entry();
  servent* found = nullptr;
  getservbyname_r(name, protocol, &e.entry, e.text, sizeof e.text, &found);
  if (found) return found;
  const int port = port_number(name);
  if (!port) return nullptr;
  found = service_by_port(port, protocol);
  return found ? found : fill(own, name, protocol, port);
}

servent* GXS_GetServByPort(const char* port, const char* protocol) {
  return service_by_port(port_number(port), protocol);
}

int32_t GXS_GetServOS_info(char* name, char* version) {
  strcpy(name, "To be implemented.");
  strcpy(version, "To be implemented.");
  return GXE_SUCCESS;
}

int32_t GXS_GetUserGroups(const char* user, int32_t* count, char*** groups) try {
  *count = 0;
  *groups = nullptr;
  passwd entry;
  passwd* found = nullptr;
  char text[4096];
  if (getpwnam_r(user, &entry, text, sizeof text, &found) != 0 || !found) return GXE_SUCCESS;
  std::vector<gid_t> ids(64);
  int number = static_cast<int>(ids.size());
  while (getgrouplist(user, found->pw_gid, ids.data(), &number) < 0) ids.resize(number);
  ids.resize(number);

  auto** names = static_cast<char**>(std::calloc(ids.size(), sizeof(char*)));
  if (!names) return GXE_SUCCESS;
  std::vector<char> room(16384);
  for (gid_t id : ids) {
    group record;
    group* named = nullptr;
    // The entry comes with all members of the group, and some have thousands.
    while (getgrgid_r(id, &record, room.data(), room.size(), &named) == ERANGE)
      room.resize(2 * room.size());
    // A name that is cut would be that of another group, so one that is too long is left out.
    if (!named || strlen(named->gr_name) >= kGroupName) continue;
    auto* name = static_cast<char*>(std::calloc(1, kGroupName));
    if (!name) break;
    strcpy(name, named->gr_name);
    names[(*count)++] = name;
  }
  *groups = names;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_DBMS_ERROR;
}

void GXS_FreeGroups(int32_t count, char** groups) {
  if (!groups) return;
  for (int32_t i = 0; i < count; ++i) std::free(groups[i]);
  std::free(groups);
}

int32_t GXS_get_os_info(WChar* name, WChar* version, double* number) try {
  if (!name || !version || !number) return GXE_NULL_POINTER;
  utsname system;
  if (uname(&system) != 0) return -1;
  int major = 0, minor = 0, build = 0;
  std::sscanf(system.release, "%d.%d.%d", &major, &minor, &build);
  const kob::Text system_name = kob::format_wide("%s", system.sysname);
  const kob::Text system_version = kob::format_wide("%d.%d.%d", major, minor, build);
  kob::put({name, system_name.size() + 1}, system_name);
  kob::put({version, system_version.size() + 1}, system_version);
  *number = major + minor / 10.0;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_UUID_create_generator(GXS_UUID_generator** generator) {
  return kob::record::create(generator, kob::kNoMemory);
}

void GXS_UUID_free_generator(GXS_UUID_generator* generator) {
  kob::record::release(generator);
}

int32_t GXS_UUID_generator_ok(const GXS_UUID_generator* generator) {
  return kob::record::is_live(generator);
}

int32_t GXS_UUID_generate(GXS_UUID_generator*, int32_t count, uint8_t (*uuids)[16],
                          int32_t* generated) {
  for (*generated = 0; *generated < count; ++*generated) {
    if (!make_uuid(uuids[*generated])) return -1;
  }
  return GXE_SUCCESS;
}

int32_t GXS_UUID_to_string(const uint8_t* u, char* text) {
  std::snprintf(text, 39, "{%02X%02X%02X%02X-%02X%02X-%02X%02X-%02X%02X-%02X%02X%02X%02X%02X%02X}",
                u[3], u[2], u[1], u[0], u[5], u[4], u[7], u[6], u[8], u[9], u[10], u[11], u[12],
                u[13], u[14], u[15]);
  return GXE_SUCCESS;
}

void* GXS_get_active_vyx_request_id_function(void) {
  return dlsym(RTLD_DEFAULT, "TSGetActiveRequestID");
}
void* GXS_get_vyx_request_canceled_by_id_function(void) {
  return dlsym(RTLD_DEFAULT, "TSGetCanceledByID");
}
void* GXS_get_assign_thread_label_function(void) {
  return dlsym(RTLD_DEFAULT, "AssignThreadLabel");
}
void* GXS_get_is_running_vyx_installation_function(void) {
  return dlsym(RTLD_DEFAULT, "IsRunningInVyxInstallation");
}
void* GXS_get_drawing_cancel_state_function(void) {
  return dlsym(RTLD_DEFAULT, "IsDrawingThreadCanceled");
}

int32_t GXS_get_is_running_vyx_function(void) {
  auto* running = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "IsRunningInVyxProcess"));
  return running && running() != 0;
}

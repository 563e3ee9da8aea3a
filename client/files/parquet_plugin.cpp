/*
 * Passes calls for Parquet files on to a plug-in library that is loaded when first needed. exist,
 * create and open try to load it; the other calls only look whether it is there, for they need a
 * file that create or open has begun. A load that succeeds fills one table of entries for the
 * whole process, and it is not unloaded afterwards. One that fails leaves the table alone.
 */
#include "client/files/parquet_plugin.h"

#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

#include "base/system/path.h"
#include "client/connection/install_home.h"

namespace kob {
namespace {

// The entries, in the order in which they are looked for.
struct Plugin {
  int32_t (*exist)(const GX_FILEINFO*);
  int32_t (*create)(GX_FILEINFO*);
  int32_t (*close)(GX_FILEINFO*);
  int32_t (*write)(GX_FILEINFO*, const GX_STREAM_ROW*);
  int32_t (*open)(GX_FILEINFO*);
  int32_t (*begin)(GX_FILEINFO*, GX_STREAM_ROW*);
  int32_t (*read)(GX_FILEINFO*, GX_STREAM_ROW*);
  int32_t (*count)(const GX_FILEINFO*, int64_t*);
  int32_t (*size)(const GX_FILEINFO*, int64_t*);
};
// Filled before is_loaded turns true and not changed after that, so whoever sees true may use it
// without the mutex.
Plugin plugin;
std::atomic<bool> is_loaded = false;

template <class Function>
bool find(void* library, const char* name, Function*& entry) {
  const std::string full = std::string("GXS_parquetfile_") + name;
  void* found = dlsym(library, full.c_str());
  // Some systems put an underscore before C names. For "open" this tries GXS_parquetfile_open,
  // then _GXS_parquetfile_open.
  if (!found) found = dlsym(library, ("_" + full).c_str());
  entry = reinterpret_cast<Function*>(found);
  return found;
}

std::string path_in(const InstallHome& home) {
  const std::string folder = home.is_bin ? home.path : path::join(home.path, "bin");
  return path::join(folder, "zuruvovori.so");
}

// By its path: whatever else has this name must not be run. It is sought where connections seek
// their server libraries.
std::string library_path() {
  const std::string own = path_in(home_of_library());
  InstallHome other;
  // The other home is asked for only when the library isn't in the first. If neither has it, the
  // first path is the answer, and the message in load() names that one.
  if (path::exists(own) || home_of_environment(&other)) return own;
  const std::string elsewhere = path_in(other);
  return path::exists(elsewhere) ? elsewhere : own;
}

bool load() {
  const std::string path = library_path();
  // RTLD_NOW lets a missing dependency fail here and not in the middle of a file; RTLD_LOCAL keeps
  // the plug-in's names from libraries loaded later.
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  // Filled aside, so that a library without one of the entries leaves no half-filled table.
  Plugin p{};
  const bool done =
      library && find(library, "exist", p.exist) && find(library, "create", p.create) &&
      find(library, "close", p.close) && find(library, "write_stream_row", p.write) &&
      find(library, "open", p.open) && find(library, "init_stream_row_for_read", p.begin) &&
      find(library, "read_stream_row", p.read) && find(library, "get_row_count", p.count) &&
      find(library, "get_data_size", p.size);
  if (done) {
    plugin = p;
    return true;
  }
  static std::once_flag told;
  std::call_once(told, [&] {
    // Asked before dlclose(), which could replace the text.
    const char* reason = dlerror();
    std::fprintf(stderr,
                 "Parquet files need the plug-in %s (%s). In the folder of the sources, "
                 "\"./run parquet\" builds it.\n",
                 path.c_str(), reason ? reason : "an entry is missing");
  });
  if (library) dlclose(library);
  return false;
}

// Tried again with the next file, for it may have been installed meanwhile.
bool is_there() {
  static std::mutex mutex;
  if (is_loaded) return true;
  const std::lock_guard lock(mutex);
  // Looked at again under the lock: another thread may have loaded it while this one waited.
  if (!is_loaded) is_loaded = load();
  return is_loaded;
}

}  // namespace

int32_t GXS_parquetfile_exist(const GX_FILEINFO* file) {
  return is_there() ? plugin.exist(file) : 0;
}
int32_t GXS_parquetfile_create(GX_FILEINFO* file) {
  return is_there() ? plugin.create(file) : GXE_FAILED;
}
int32_t GXS_parquetfile_open(GX_FILEINFO* file) {
  return is_there() ? plugin.open(file) : GXE_FAILED;
}
int32_t GXS_parquetfile_close(GX_FILEINFO* file) {
  return is_loaded ? plugin.close(file) : GXE_OUT_OF_SEQUENCE;
}
int32_t GXS_parquetfile_write_stream_row(GX_FILEINFO* file, const GX_STREAM_ROW* row) {
  return is_loaded ? plugin.write(file, row) : GXE_OUT_OF_SEQUENCE;
}
int32_t GXS_parquetfile_init_stream_row_for_read(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return is_loaded ? plugin.begin(file, row) : GXE_OUT_OF_SEQUENCE;
}
int32_t GXS_parquetfile_read_stream_row(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return is_loaded ? plugin.read(file, row) : GXE_OUT_OF_SEQUENCE;
}
int32_t GXS_parquetfile_get_row_count(const GX_FILEINFO* file, int64_t* count) {
  return is_loaded ? plugin.count(file, count) : GXE_OUT_OF_SEQUENCE;
}
int32_t GXS_parquetfile_get_data_size(const GX_FILEINFO* file, int64_t* size) {
  return is_loaded ? plugin.size(file, size) : GXE_OUT_OF_SEQUENCE;
}

}  // namespace kob

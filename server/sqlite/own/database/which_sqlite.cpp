#include "own/database/which_sqlite.h"

#include <dlfcn.h>
#include <link.h>
#include <sqlite3.h>

#include <atomic>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace kob::store {
namespace {

constexpr char kHowToLink[] =
    ". Link the program with the system's libsqlite3, or see to it that its own SQLite has all of "
    "that, and that it can be seen (-rdynamic)";

struct LoadedFunction {
  std::string_view name;
  const void* address;
};

struct Library {
  ElfW(Addr) base = 0;
  const ElfW(Dyn) * description = nullptr;
};

Library this_library() {
  Dl_info info{};
  void* found = nullptr;
  if (!dladdr1(reinterpret_cast<const void*>(why_unfit_sqlite), &info, &found, RTLD_DL_LINKMAP))
    return {};
  const auto* const library = static_cast<const link_map*>(found);
  return {library->l_addr, library->l_ld};
}

// With which this one was linked. Who asks dlopen() for it lets the loader take memory for good.
Library systems_sqlite() {
  const auto look = [](dl_phdr_info* library, size_t, void* found) {
    if (!std::string_view(library->dlpi_name).ends_with("/libsqlite3.so.0")) return 0;
    for (int i = 0; i < library->dlpi_phnum; ++i)
      if (const auto& part = library->dlpi_phdr[i]; part.p_type == PT_DYNAMIC)
        *static_cast<Library*>(found) = {
            library->dlpi_addr,
            reinterpret_cast<const ElfW(Dyn)*>(library->dlpi_addr + part.p_vaddr)};
    return 1;
  };
  Library found;
  dl_iterate_phdr(look, &found);
  return found;
}

// The functions of SQLite that a library calls, where the loader has found them.
class Called {
 public:
  explicit Called(const Library& library) {
    Places anywhere, of_calls;
    for (const ElfW(Dyn)* entry = library.description; entry && entry->d_tag != DT_NULL; ++entry) {
      const ElfW(Addr) value = entry->d_un.d_ptr;
      if (entry->d_tag == DT_SYMTAB) symbols_ = reinterpret_cast<const ElfW(Sym)*>(value);
      if (entry->d_tag == DT_STRTAB) names_ = reinterpret_cast<const char*>(value);
      if (entry->d_tag == DT_RELA) anywhere.first = reinterpret_cast<const Place*>(value);
      if (entry->d_tag == DT_RELASZ) anywhere.size = value;
      if (entry->d_tag == DT_JMPREL) of_calls.first = reinterpret_cast<const Place*>(value);
      if (entry->d_tag == DT_PLTRELSZ) of_calls.size = value;
    }
    if (!symbols_ || !names_) return;
    add(library.base, anywhere);
    add(library.base, of_calls);
  }
  const std::vector<LoadedFunction>& all() const { return all_; }

 private:
  // One that gets the address of a symbol when the library is loaded.
  using Place = ElfW(Rela);
  struct Places {
    const Place* first = nullptr;
    size_t size = 0;  // in bytes
  };

  void add(ElfW(Addr) base, const Places& places) {
    for (size_t i = 0; places.first && i < places.size / sizeof(Place); ++i) {
      const Place& place = places.first[i];
      const std::string_view name = names_ + symbols_[ELF64_R_SYM(place.r_info)].st_name;
      if (name.starts_with("sqlite3_"))
        all_.push_back({name, *reinterpret_cast<void* const*>(base + place.r_offset)});
    }
  }

  const ElfW(Sym) * symbols_ = nullptr;
  const char* names_ = nullptr;
  std::vector<LoadedFunction> all_;
};

const void* library_of(const void* address, std::string* name = nullptr) {
  Dl_info info{};
  if (!dladdr(address, &info)) return nullptr;
  if (name && info.dli_fname) *name = info.dli_fname;
  return info.dli_fbase;
}

// With which option SQLite has a function that it lacks otherwise.
std::string option_for(std::string_view function) {
  if (function.starts_with("sqlite3_preupdate_")) return "SQLITE_ENABLE_PREUPDATE_HOOK";
  for (const char* const fact : {"_table_name", "_database_name", "_origin_name"})
    if (function.starts_with("sqlite3_column_") && function.find(fact) != function.npos)
      return "SQLITE_ENABLE_COLUMN_METADATA";
  return std::string(function);
}

std::string join(const std::set<std::string>& words) {
  constexpr size_t kMost = 5;
  std::string list;
  size_t count = 0;
  for (const std::string& word : words) {
    if (++count > kMost) return list + " and more";
    list += (list.empty() ? "" : ", ") + word;
  }
  return list;
}

// What comes from the system's SQLite beside another one is what that lacks. The system's calls its
// own functions by their names, too, and so may get into the other one by itself.
std::string why_mixed() {
  const Library systems = systems_sqlite();
  const auto is_systems = [&](const void* function) {
    return library_of(function) == reinterpret_cast<const void*>(systems.base);
  };
  // Who only listens in has functions that go on to the real ones, but none to begin with.
  if (!systems.base || is_systems(dlsym(RTLD_DEFAULT, "sqlite3_initialize"))) return {};
  std::set<std::string> missing;
  std::string owner;
  const auto look = [&](const Library& library) {
    const Called called(library);
    for (const LoadedFunction& function : called.all())
      if (is_systems(function.address))
        missing.insert(option_for(function.name));
      else
        library_of(function.address, &owner);
  };
  look(this_library());
  if (!missing.empty() && owner.empty()) look(systems);
  if (missing.empty() || owner.empty()) return {};
  for (const char* const option : {"SQLITE_ENABLE_RTREE", "SQLITE_ENABLE_FTS5"})
    if (!sqlite3_compileoption_used(option)) missing.insert(option);
  return owner + " brings a SQLite of its own, which lacks " + join(missing);
}

std::string find_missing_modules() {
  sqlite3* database = nullptr;
  std::set<std::string> missing;
  if (sqlite3_open(":memory:", &database) == SQLITE_OK) {
    constexpr std::pair<const char*, const char*> kModules[] = {
        {"SQLITE_ENABLE_RTREE", "CREATE VIRTUAL TABLE boxes USING rtree (id, min, max)"},
        {"SQLITE_ENABLE_FTS5", "CREATE VIRTUAL TABLE words USING fts5 (word)"}};
    for (const auto& [option, sql] : kModules)
      if (sqlite3_exec(database, sql, nullptr, nullptr, nullptr) == SQLITE_ERROR)
        missing.insert(option);
  }
  sqlite3_close(database);
  if (!sqlite3_threadsafe()) missing.insert("SQLITE_THREADSAFE");
  std::string owner = "this process";
  library_of(reinterpret_cast<const void*>(sqlite3_step), &owner);
  return missing.empty() ? std::string() : "the SQLite of " + owner + " lacks " + join(missing);
}

}  // namespace

std::string why_unfit_sqlite() {
  static std::atomic<bool> is_fit{false};  // as long as the process lives
  if (is_fit) return {};
  std::string why = why_mixed();
  if (why.empty()) why = find_missing_modules();
  is_fit = why.empty();
  return why.empty() ? why : why + kHowToLink;
}

}  // namespace kob::store

// Every function of the interface, called with what its parameters ask for: a connection, a stream,
// records as they were made, texts, places for answers. Then the same without memory. No call ends
// the process, takes long or lets an exception out. The headers tell the functions and their
// parameters, so new ones are in by themselves.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <deque>
#include <map>
#include <memory>

#include "kob.h"
#include "tests/support/failing_memory.h"
#include "tests/support/temp_folder.h"

namespace {

namespace memory = kob::test::memory;
using Strings = std::vector<std::string>;

struct Function {
  std::string name;
  Strings parameters;  // their types, without names
  bool gives_status = false;
};

// "const char* const* tables" is a "const char* const*".
std::string type_of(std::string parameter) {
  const bool is_array = parameter.ends_with(']');
  if (is_array) parameter.resize(parameter.find('['));
  while (parameter.ends_with(' ')) parameter.pop_back();
  const size_t name = parameter.find_last_of(" *");
  if (name == parameter.npos) return parameter;
  parameter.resize(parameter[name] == ' ' ? name : name + 1);
  return is_array ? parameter + "*" : parameter;
}

std::vector<Function> read_headers() {
  std::string text;
  for (const auto& header : std::filesystem::directory_iterator(KOB_HEADERS)) {
    std::ifstream file(header.path());
    for (std::string line; std::getline(file, line);) text += line.substr(0, line.find("//")) + ' ';
  }
  std::vector<Function> functions;
  for (size_t at = 0; (at = text.find("GX_API ", at)) != text.npos;) {
    const size_t open = text.find('(', at), close = text.find(");", open);
    Function function{text.substr(text.find_last_of(" *", open) + 1), {}};
    function.name.resize(function.name.find('('));
    function.gives_status = text.compare(at, 15, "GX_API int32_t ") == 0;
    std::string parameter;
    for (const char c : text.substr(open + 1, close - open - 1) + ',') {
      if (c != ',') {
        if (c != ' ' || (!parameter.empty() && parameter.back() != ' ')) parameter += c;
        continue;
      }
      if (!parameter.empty()) function.parameters.push_back(type_of(parameter));
      parameter.clear();
    }
    if (function.name.starts_with("GX_")) functions.push_back(function);
    at = close;
  }
  return functions;
}

// Any function takes this: integers and pointers have six registers and then the stack, doubles
// have registers of their own.
struct Registers {
  struct OnStack {
    int64_t values[30];
  };
  int64_t first[6];
  OnStack others;
};
using Any = int64_t(int64_t, int64_t, int64_t, int64_t, int64_t, int64_t, double, double, double,
                    double, double, double, double, double, Registers::OnStack);

// Passes what an application could have for each parameter.
class Caller {
 public:
  Caller(const std::vector<Function>& functions, GX_CONNECTION* connection)
      : functions_(functions), objects_{{"GX_CONNECTION", connection}} {}

  // `place` is passed for the last parameter.
  int64_t call(const Function& function, void* place = nullptr) {
    Registers r{};
    int64_t* next = r.first;
    for (const std::string& type : function.parameters)
      if (type != "double") *next++ = value(type);
    if (place) next[-1] = address(place);
    const auto f = reinterpret_cast<Any*>(dlsym(RTLD_DEFAULT, function.name.c_str()));
    memory::allocations = 0;
    memory::is_within_call = true;
    const int64_t result = f(r.first[0], r.first[1], r.first[2], r.first[3], r.first[4], r.first[5],
                             1, 1, 1, 1, 1, 1, 1, 1, r.others);
    memory::is_within_call = false;
    return result;
  }

 private:
  static int64_t address(const void* pointer) { return reinterpret_cast<int64_t>(pointer); }

  int64_t value(std::string type) {
    static const char* const narrow[] = {"t", "t", "t"};
    static const WChar* const wide[] = {u"t", u"t", u"t"};
    if (type == "const char*") return address(narrow[0]);
    if (type == "const WChar*") return address(wide[0]);
    if (type == "const char* const*") return address(narrow);
    if (type == "const WChar* const*") return address(wide);
    if (!type.ends_with('*')) return type.find("FUNCTION") == type.npos;
    if (type.starts_with("const ")) type.erase(0, 6);
    const bool is_list = type.ends_with("* const*");
    type.resize(type.size() - (is_list ? 8 : 1));
    void* const object = object_of(type);
    if (object && !is_list) return address(object);
    places_.push_back(std::make_unique<char[]>(1 << 14));
    if (is_list) std::fill_n(reinterpret_cast<void**>(places_.back().get()), 3, object);
    return address(places_.back().get());
  }

  // As its create function makes it; null for types that have none.
  void* object_of(const std::string& type) {
    const auto [known, is_new] = objects_.try_emplace(type, nullptr);
    if (!is_new) return known->second;
    void* made = nullptr;
    for (const Function& function : functions_)
      if (function.name.ends_with("_create") && function.parameters.back() == type + "**")
        call(function, &made);
    return objects_[type] = made;
  }

  const std::vector<Function>& functions_;
  std::map<std::string, void*> objects_;
  std::deque<std::unique_ptr<char[]>> places_;  // for answers, and records that nobody makes
};

// What the library's own folders call a lack of memory. Applications know GXE_OUT_OF_MEMORY.
constexpr int32_t kPrivateStatus = -999;

// From which allocation on there is no memory; 0: there is.
class EachFunction : public testing::TestWithParam<long> {
 protected:
  // Calls one after the other in a child process, which says where it is. Where it dies the next
  // child goes on behind that. Returns the functions that ended a process, or did not end.
  Strings fatal(const std::vector<Function>& functions) {
    auto* at = static_cast<volatile size_t*>(
        mmap(nullptr, sizeof(size_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    Strings found;
    for (size_t next = 0; next < functions.size(); next = *at + 1) {
      *at = next;
      const pid_t child = fork();
      if (child == 0) call_all(functions, at);
      int status = 0;
      waitpid(child, &status, 0);
      if (*at < functions.size()) found.push_back(functions[*at].name);
    }
    munmap(const_cast<size_t*>(at), sizeof(size_t));
    return found;
  }

 private:
  [[noreturn]] void call_all(const std::vector<Function>& functions, volatile size_t* at) {
    const kob::test::TempFolder folder;
    const std::string instance = "kob:sqlite:" + folder.file("store.db");
    std::freopen("/dev/null", "r", stdin);
    std::freopen("/dev/null", "w", stdout);
    if (!std::getenv("KOB_TEST_SHOW")) std::freopen("/dev/null", "w", stderr);
    if (chdir(folder.path().c_str())) _exit(1);
    std::unique_ptr<Caller> caller;
    GX_CONNECTION* connection = nullptr;
    while (*at < functions.size()) {
      alarm(20);
      GX_ERROR_A error;
      int32_t interval = 0;
      if (GX_connection_get_transaction_autocommit(connection, &interval)) {
        GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                             &connection);
        caller = std::make_unique<Caller>(functions, connection);
      }
      memory::fails_at = GetParam();
      const int64_t result = caller->call(functions[*at]);
      if (functions[*at].gives_status && static_cast<int32_t>(result) == kPrivateStatus) _exit(1);
      memory::fails_at = 0;
      *at = *at + 1;
    }
    _exit(0);
  }
};

TEST_P(EachFunction, EndsNoProcess) {
  memory::find_loader();
  memory::fails_for_good = true;
  std::vector<Function> functions = read_headers();
  EXPECT_GT(functions.size(), 2000u);
  // Whoever frees hands back what he got, and needs no memory for it.
  std::erase_if(functions, [](const Function& f) {
    return f.name.find("_free") != f.name.npos || !dlsym(RTLD_DEFAULT, f.name.c_str());
  });
  EXPECT_THAT(fatal(functions), testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(WithoutMemory, EachFunction, testing::Values(0, 1, 2, 4, 8));

}  // namespace

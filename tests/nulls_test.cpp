// What an application may do to each function of the library: call it with nothing at all.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "kob.h"
#include "tests/support/any_call.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::test::TempFolder;

// The functions that applications see, as the library itself tells them: new ones are in by
// themselves.
std::vector<std::string> exported_functions() {
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&GX_connection_free), &library);
  const std::string command = std::string("nm -D --defined-only ") + library.dli_fname;
  const std::unique_ptr<FILE, int (*)(FILE*)> symbols(popen(command.c_str(), "r"), pclose);
  std::vector<std::string> names;
  char kind = 0, name[256];
  while (std::fscanf(symbols.get(), "%*s %c %255s", &kind, name) == 2) {
    if (kind == 'T' && std::string_view(name).starts_with("GX_")) names.emplace_back(name);
  }
  return names;
}

// Those whose first argument is a connection, by the headers.
std::vector<std::string> functions_of_connections() {
  std::ostringstream headers;
  const std::filesystem::path folder = KOB_HEADERS;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    headers << std::ifstream(file.path()).rdbuf();
  }
  const std::string text = headers.str();
  std::vector<std::string> names = exported_functions();
  std::erase_if(names, [&](const std::string& name) {
    return text.find(' ' + name + "(GX_CONNECTION*") == text.npos &&
           text.find(' ' + name + "(const GX_CONNECTION*") == text.npos;
  });
  return names;
}

// Any function takes this: integers and pointers have their registers and the stack, where records
// lie, too; doubles have registers of their own.
struct Arguments {
  struct OnStack {
    void* values[100];
  };
  void* first[6];
  OnStack others;

  void*& operator[](size_t i) { return i < 6 ? first[i] : others.values[i - 6]; }
};
int64_t call_with(void* function, const Arguments& arguments) {
  using Any = int64_t(void*, void*, void*, void*, void*, void*, double, double, double, double,
                      double, double, double, double, Arguments::OnStack);
  const auto& [a, b, c, d, e, f] = arguments.first;
  return reinterpret_cast<Any*>(function)(a, b, c, d, e, f, 0, 0, 0, 0, 0, 0, 0, 0,
                                          arguments.others);
}

class Nulls : public testing::TestWithParam<bool> {
 protected:
  // Calls one after the other in a child process, which says where it is. Where it dies the next
  // child goes on behind that. Returns the functions that ended a process, or did not end.
  std::vector<std::string> fatal(const std::vector<std::string>& names, bool with_connection) {
    auto* at = static_cast<volatile size_t*>(
        mmap(nullptr, sizeof(size_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    std::vector<std::string> found;
    for (size_t next = 0; next < names.size(); next = *at + 1) {
      *at = next;
      const pid_t child = fork();
      if (child == 0) call_all(names, at, with_connection);
      int status = 0;
      waitpid(child, &status, 0);
      if (*at < names.size()) found.push_back(names[*at]);
    }
    munmap(const_cast<size_t*>(at), sizeof(size_t));
    return found;
  }

 private:
  [[noreturn]] void call_all(const std::vector<std::string>& names, volatile size_t* at,
                             bool with_connection) {
    const std::string instance = "kob:sqlite:" + folder_.file("store.db");
    GX_CONNECTION* connection = nullptr;
    std::freopen("/dev/null", "w", stdout);
    if (!std::getenv("KOB_TEST_SHOW")) std::freopen("/dev/null", "w", stderr);
    for (size_t i = *at; i < names.size();) {
      alarm(20);
      GX_ERROR_A error;
      int32_t interval = 0;
      if (with_connection &&
          (!connection || GX_connection_get_transaction_autocommit(connection, &interval))) {
        GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                             &connection);
      }
      if (GetParam()) GX_trace_on(folder_.path().c_str(), "v");
      call_with(dlsym(RTLD_DEFAULT, names[i].c_str()), Arguments{{connection}, {}});
      *at = ++i;
    }
    _exit(0);
  }

  const TempFolder folder_;
};

TEST_P(Nulls, EndNoProcess) {
  const std::vector<std::string> all = exported_functions(), some = functions_of_connections();
  EXPECT_GT(all.size(), 1000u);
  EXPECT_GT(some.size(), 100u);
  EXPECT_THAT(fatal(all, false), testing::IsEmpty());
  EXPECT_THAT(fatal(some, true), testing::IsEmpty());
}

// What a function gives to be freed, with its counts, is empty after a failure: whoever frees what
// he has then frees nothing.
TEST(Lists, AreEmptyAfterARefusedHandle) {
  const std::regex handle(R"(GX_(CONNECTION|STREAM)\* )"), number(R"(^(double|float) [^*])");
  // Arrays that a caller gives are called records.
  const std::regex given(R"(^(?!const)[^*]*\*\*\*? (?!\w*_records))");
  const std::regex count(R"(^int\d+_t\* (num_|nExtents|size|.*count))");
  const auto is = [](const std::string& argument, const std::regex& pattern) {
    return std::regex_search(argument, pattern);
  };
  size_t tested = 0;
  for (const kob::test::Declaration& function : kob::test::declarations(KOB_HEADERS)) {
    if (!is(function.arguments[0], handle)) continue;
    int64_t places[50];
    std::fill(std::begin(places), std::end(places), 0x0101010101010101);
    Arguments arguments{};
    std::vector<std::string> answers;
    size_t at = 0, lists = 0;
    for (const std::string& argument : function.arguments) {
      if (is(argument, number)) continue;
      const bool is_list = is(argument, given);
      lists += is_list;
      if (is_list || is(argument, count)) {
        arguments[at] = places + answers.size();
        answers.push_back(argument);
      }
      ++at;
    }
    if (!lists) continue;
    ++tested;
    if (!call_with(dlsym(RTLD_DEFAULT, function.name.c_str()), arguments)) {
      std::free(reinterpret_cast<void*>(places[0]));  // some ask nothing of the connection
      continue;
    }
    for (size_t i = 0; i < answers.size(); ++i) {
      const int64_t value = answers[i].starts_with("int16_t* ")   ? int16_t(places[i])
                            : answers[i].starts_with("int32_t* ") ? int32_t(places[i])
                                                                  : places[i];
      EXPECT_EQ(value, 0) << function.name << ": " << answers[i];
    }
  }
  EXPECT_GT(tested, 100u);
}

// Whoever asks a connection why a call has failed hears of that call. Not of those that read or set
// facts of the connection itself, or are never served.
TEST(Refusals, AreToldByTheConnection) {
  const std::regex of_itself("GX_(connection|database|layerinfo|queryinfo)_.*");
  const TempFolder folder;
  const std::string instance = "kob:sqlite:" + folder.file("store.db");
  GX_CONNECTION* connection = nullptr;
  GX_ERROR_A error{};
  size_t tested = 0;
  for (const kob::test::Declaration& function : kob::test::declarations(KOB_HEADERS)) {
    if (!function.arguments[0].starts_with("GX_CONNECTION* ")) continue;
    if (std::regex_match(function.name, of_itself)) continue;
    int32_t interval = 0;
    if (GX_connection_get_transaction_autocommit(connection, &interval))
      ASSERT_EQ(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                                     &connection),
                GXE_SUCCESS);
    const Arguments arguments{{connection}, {}};
    const auto status =
        static_cast<int32_t>(call_with(dlsym(RTLD_DEFAULT, function.name.c_str()), arguments));
    GX_ERROR told{};
    if (!status || GX_connection_get_ext_errorW(connection, &told)) continue;
    if (status == GXE_UNSUPPORTED || status == GXE_NOT_IMPLEMENTED || status == GXE_FAILED)
      continue;
    ++tested;
    EXPECT_EQ(told.kob_error, status) << function.name;
  }
  EXPECT_GT(tested, 200u);
  GX_connection_free(connection);
}

INSTANTIATE_TEST_SUITE_P(WithTheTrace, Nulls, testing::Values(false, true),
                         [](const auto& info) { return info.param ? "On" : "Off"; });

}  // namespace

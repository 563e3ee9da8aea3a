#include "client/connection/server_thread.h"

#include <dlfcn.h>
#include <pthread.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cfenv>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <ctime>
#include <mutex>
#include <utility>

#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/pipe.h"
#include "base/system/system_reason.h"
#include "base/system/waited_time.h"
#include "base/thread/roomy_thread.h"
#include "client/connection/first_steps.h"
#include "client/connection/login_environment.h"

namespace kob {

constexpr size_t kTexts = 9;

namespace {

using Entry = void (*)(GXS_SERVER_ARGUMENTS*);

// Two ends of a pipe: one for the client, one for the server.
class Pipe {
 public:
  bool open() { return socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends_) == 0; }
  ~Pipe() { close(); }
  void close() {
    for (int& end : ends_) {
      if (end >= 0) ::close(end);
      end = -1;
    }
  }
  int mine() const { return ends_[0]; }
  int servers() const { return ends_[1]; }
  void give_away() { ends_[1] = -1; }
  // Whoever reads at the client's end gets what was sent, and then the end of it.
  void end_reading() {
    if (ends_[0] >= 0) shutdown(ends_[0], SHUT_RD);
  }

 private:
  int ends_[2] = {-1, -1};
};

}  // namespace

// Their handlers expect the room that application threads have, and this one mostly rests on a
// small stack (base/protocol/turn.h). What tells of a fault in this very thread still comes.
static void leave_signals_to_application() {
  sigset_t signals;
  sigfillset(&signals);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS})
    sigdelset(&signals, fault);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// What the thread works with. It may outlive the connection, when its DBMS hangs.
struct ServerThread::Run {
  std::shared_ptr<CHANLSYS> channel;
  std::array<std::string, kTexts> texts;
  std::array<const char*, kTexts> pointers{};
  GXS_SERVER_ARGUMENTS arguments{};

  std::mutex mutex;
  std::condition_variable ended_condition;
  bool ended = false;
  Pipe to_client;  // open while the login lasts

  void work(Entry entry) {
    leave_signals_to_application();
    // The application's thread may round in another way, and numbers would go astray for as long as
    // the connection lives.
    std::fesetenv(FE_DFL_ENV);
    entry(&arguments);
    end_link(channel.get());
    channel.reset();  // its files are to be closed when the connection is freed
    const std::lock_guard guard(mutex);
    ended = true;
    // The server may have ended in the middle of its answer and left its own end open.
    to_client.end_reading();
    ended_condition.notify_all();
  }
  bool wait(std::chrono::milliseconds time) {
    std::unique_lock guard(mutex);
    return ended_condition.wait_for(guard, time, [&] { return ended; });
  }
  void end_login() {
    const std::lock_guard guard(mutex);
    to_client.close();
  }
};

namespace {

// Stands for "no password" in the login.
constexpr const char* kNoPassword = "apvt=jxauxqdv";
constexpr uint32_t kFirstWideRelease = 92;  // older servers take 8-bit names

bool takes_wide_names(const Login& login) {
  return login.release == 0 || login.release >= kFirstWideRelease;
}

// See GXS_SERVER_ARGUMENTS.
std::array<std::string, kTexts> texts_for(const Login& login, int to_client, int to_server) {
  return {login.library,
          login.instance,
          login.host,
          narrow(login.database).value_or(""),
          narrow(login.user).value_or(""),
          format("%d_%d_%d", getpid(), static_cast<int32_t>(syscall(SYS_gettid)),
                 static_cast<int32_t>(std::clock())),
          "This_is_a_threaded_vekta",
          std::to_string(to_client),
          std::to_string(to_server)};
}

// All at once, so that the server is not woken for each item.
bool write_login(LO_HANDLE pipe, const Login& login) {
  const std::string& password = login.packed_password.empty() ? kNoPassword : login.packed_password;
  const Text database = login.database.empty() ? u"kob" : login.database;
  const bool wide = takes_wide_names(login);
  pipe::Parcel parcel;
  parcel.add(static_cast<int32_t>(password.size()) + 1).add(password).add(5).add(0);
  parcel.add(login.home).add(getpid()).add(0);
  wide ? parcel.add(database) : parcel.add(narrow(database).value_or("kob"));
  parcel.add(-302).add(static_cast<int32_t>(std::time(nullptr))).add("Win32").add(login.host);
  if (wide) parcel.add(login.owner);
  parcel.add(static_cast<int32_t>(syscall(SYS_gettid)));
  return parcel.send(pipe);
}

template <size_t N>
int32_t read_message(LO_HANDLE pipe, WChar (&field)[N]) {
  Text text;
  const int32_t status = pipe::read(pipe, &text, N - 1);
  if (!status && text != u" ") put(field, text);  // a blank stands for an empty text
  return status;
}

bool is_answered(LO_HANDLE pipe, GX_ERROR* error) {
  constexpr int kLook = 100;  // milliseconds, or less: signals interrupt it
  const int32_t seconds = environment::get("KOBDEBUG") ? 1800 : 180;
  WaitedTime waited;
  while (!pipe::wait_readable(pipe, kLook)) {
    if (waited.look() < std::chrono::seconds(seconds)) continue;
    std::fprintf(stderr, "Unable to communicate with vekta, giving up after %d seconds.\n",
                 seconds);
    add_reason(error, format("the server has not answered for %d seconds", seconds));
    return false;
  }
  return true;
}

// 0, the server's refusal, or GXE_NETWORK_IO when it did not answer as it should.
int32_t read_answer(LO_HANDLE pipe, const Login& login, LoginAnswer* answer, GX_ERROR* error) {
  constexpr size_t kMaxUser = 128;
  int32_t status = 0, unused = 0;
  if (LO_read_long(pipe, &status)) return GXE_NETWORK_IO;
  if (status == GXE_PASSWORD_EXPIRES_SOON) {
    if (LO_read_long(pipe, &answer->days_to_expiry)) return GXE_NETWORK_IO;
    status = GXE_SUCCESS;
  }
  if (status == GXE_SUCCESS) {
    for (int i = 0; i < 3; ++i) {
      if (LO_read_long(pipe, &unused)) return GXE_NETWORK_IO;
    }
    if (takes_wide_names(login)) {
      return pipe::read(pipe, &answer->user, kMaxUser) ? GXE_NETWORK_IO : GXE_SUCCESS;
    }
    std::string user;
    if (pipe::read(pipe, &user, 3 * kMaxUser)) return GXE_NETWORK_IO;
    answer->user = widen(user).value_or(Text());
    return GXE_SUCCESS;
  }
  const auto read_reason = [&] {
    return !LO_read_long(pipe, &error->ext_error) && !read_message(pipe, error->err_msg1) &&
           !read_message(pipe, error->err_msg2);
  };
  if (status == GXE_DBMS_ERROR || status == GXE_INCOMPATIBLE_DRIVER) {
    if (!read_reason()) return GXE_NETWORK_IO;
  } else if (pipe::wait_readable(pipe, 0)) {
    // Not every server library says why. One that does sends it with the status; the others may
    // take their time to end, and nobody waits for that.
    read_reason();
  }
  constexpr int32_t kOldDbmsError = 2;
  if (status == kOldDbmsError) return GXE_DBMS_ERROR;
  return status < 0 ? status : GXE_NETWORK_IO;
}

}  // namespace

void add_reason(GX_ERROR* error, const std::string& reason) {
  Text text(view(error->err_msg2));
  if (!text.empty()) text += u"; ";
  put(error->err_msg2, text + widen(reason).value_or(Text()));
}

int32_t ServerThread::start(const Login& login, std::shared_ptr<CHANLSYS> channel,
                            LoginAnswer* answer, GX_ERROR* error,
                            std::unique_ptr<ServerThread>* thread) {
  // The library is never unloaded: a thread of it may outlive the connection.
  void *module = nullptr, *entry = nullptr;
  if (int32_t status = GXS_load_vekta_dll(&module, login.library.c_str(), "S_vekta_main", &entry)) {
    const char* reason = dlerror();  // names the path
    add_reason(error, reason ? reason : login.library + " can't be loaded");
    return status;
  }
  const auto run = std::make_shared<Run>();
  Pipe to_server;
  Pipe& to_client = run->to_client;
  struct EndLogin {
    Run& run;
    ~EndLogin() { run.end_login(); }
  } const end_login{*run};
  if (!to_server.open() || !to_client.open()) {
    error->ext_error = errno;
    add_reason(error, system_reason(error->ext_error));
    return GXE_FAILED;
  }
  run->texts = texts_for(login, to_client.servers(), to_server.servers());
  for (size_t i = 0; i < kTexts; ++i) {
    run->pointers[i] = run->texts[i].empty() ? nullptr : run->texts[i].c_str();
  }
  run->arguments = {kTexts, run->pointers.data(), channel.get()};
  run->channel = std::move(channel);

  // Deep SQL and large shapes take some hundred kilobytes, and a process may give its threads less.
  constexpr size_t kRoom = 2 * 1024 * 1024;
  thread->reset(new ServerThread(run));
  (*thread)->thread_ =
      start_roomy_thread(kRoom, [run, entry, environment = login_environment::present()] {
        login_environment::share(environment);
        run->work(reinterpret_cast<Entry>(entry));
      });
  to_server.give_away();
  to_client.give_away();

  if (!write_login(to_server.mine(), login)) return GXE_NETWORK_IO;
  if (!is_answered(to_client.mine(), error)) return GXE_FAILED;
  return read_answer(to_client.mine(), login, answer, error);
}

// To their very end, where it can be: an application without connections may fork, and a thread
// that is about to go may hold any lock of the process, for ever in the child. One that takes long,
// since its disk is slow or others write there, is waited for again when there is a fork.
struct ServerThread::Left {
  std::shared_ptr<Run> run;
  pthread_t thread;
  Left* next = nullptr;

  static constexpr std::chrono::seconds kBeforeFork{20};
  static inline std::atomic<Left*> all{nullptr};  // a lock could be taken in the child

  static void add(std::shared_ptr<Run> run, pthread_t thread) {
    Left* const left = new Left{std::move(run), thread, all.load()};
    while (!all.compare_exchange_weak(left->next, left)) continue;
    // Who comes last is called first, while nobody holds a lock for the fork that the thread needs.
    pthread_atfork(wait_for_all, nullptr, nullptr);
  }
  static void wait_for_all() {
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + kBeforeFork;
    for (Left* next = all.exchange(nullptr); next;) {
      const std::unique_ptr<Left> left(std::exchange(next, next->next));
      const auto time = std::max(end - steady_clock::now(), steady_clock::duration::zero());
      left->run->wait(std::chrono::duration_cast<std::chrono::milliseconds>(time))
          ? pthread_join(left->thread, nullptr)
          : pthread_detach(left->thread);
    }
  }
};

ServerThread::~ServerThread() {
  if (!thread_) return;  // it could not be started
  if (run_->wait(std::chrono::seconds(5)))
    pthread_join(*thread_, nullptr);
  else
    Left::add(std::move(run_), *thread_);
}

}  // namespace kob

int32_t GXS_load_vekta_dll(void** module, const char* path, const char* entry, void** address) {
  if (!module || !path || !entry || !address) return GXE_NULL_POINTER;
  *address = nullptr;
  const kob::FirstSteps steps;
  *module = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  if (*module) *address = dlsym(*module, entry);
  if (!*address) return GXE_DBMS_CLIENT_NOT_LOADED;
  if (void* const prepare = dlsym(*module, "S_vekta_prepare"))
    reinterpret_cast<void (*)()>(prepare)();
  return GXE_SUCCESS;
}

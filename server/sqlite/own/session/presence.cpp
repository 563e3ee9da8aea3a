#include "own/session/presence.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <ctime>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "base/system/text.h"
#include "base/thread/at_fork.h"
#include "own/database/beside_store.h"
#include "own/database/statement.h"

namespace kob::store {

// A process that is forked has the descriptors, too, and with them the locks: they would live as
// long as any of its children. So children close them.
class ForkHandler : public std::mutex {
 public:
  static ForkHandler& only() { return of_process<ForkHandler>(); }
  void add(Presence* presence) {
    const std::lock_guard guard(*this);
    all_.push_back(presence);
  }
  void remove(Presence* presence) {
    const std::lock_guard guard(*this);
    std::erase(all_, presence);
  }
  void begin_anew() {
    for (Presence* presence : all_)
      if (presence->file_ >= 0) close(std::exchange(presence->file_, -1));
    all_.clear();
  }

 private:
  std::vector<Presence*> all_;
};

namespace {

// With the library, or a fork could come between.
[[maybe_unused]] const ForkHandler& presences_at_start = ForkHandler::only();

constexpr off_t kDoorOfWriters = 0;  // sessions have the places behind it
// Whoever comes takes the byte of his place here first: no second one can want it then.
constexpr off_t kEntrance = off_t{1} << 40, kDoorOfReaders = off_t{1} << 41;

// A lock on one byte, or with a length of 0 on all from there on.
struct flock lock_of(off_t place, off_t length, short type = F_WRLCK) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = place;
  lock.l_len = length;
  return lock;
}
bool lock(int file, off_t place, off_t length, short type = F_WRLCK) {
  struct flock lock = lock_of(place, length, type);
  return fcntl(file, F_OFD_SETLK, &lock) == 0;
}
void unlock(int file, off_t place, off_t length) {
  lock(file, place, length, F_UNLCK);
}
// The first byte from `place` on at which somebody else is, or -1. Who is just coming has only a
// shared lock there, and isn't seen.
off_t first_taken(int file, off_t place, off_t end = kEntrance) {
  off_t first = -1;
  while (place < end) {  // the system tells of any of them, and maybe there is one before
    struct flock lock = lock_of(place, end - place, F_RDLCK);
    if (fcntl(file, F_OFD_GETLK, &lock) != 0 || lock.l_type == F_UNLCK) break;
    first = end = std::max<off_t>(lock.l_start, place);
  }
  return first;
}

// Earlier releases know no entrance: the shared lock keeps them off.
bool reserve(int file, off_t place) {
  if (!lock(file, kEntrance + place, 1)) return false;
  if (lock(file, place, 1, F_RDLCK)) return true;
  const int why = errno;
  unlock(file, kEntrance + place, 1);
  errno = why;
  return false;
}

bool is_still(int file, const char* path) {
  struct stat opened {
  }, there{};
  return fstat(file, &opened) == 0 && lstat(path, &there) == 0 && opened.st_ino == there.st_ino &&
         opened.st_dev == there.st_dev;
}

std::u16string user_name(uid_t id) {
  char room[4096];
  passwd entry{}, *found = nullptr;
  getpwuid_r(id, &entry, room, sizeof room, &found);
  return from_utf8(found ? found->pw_name : std::to_string(id));
}
// Looking the name up takes files to be read, or a directory on the network to be asked: too long
// for a static object, which a child would find half made when its parent forks meanwhile.
std::u16string name_of_process() {
  struct User {
    uid_t id;
    std::u16string name;
  };
  static std::atomic<const User*> first{nullptr};
  const User* known = first;
  if (known && known->id == geteuid()) return known->name;
  auto found = std::make_unique<const User>(User{geteuid(), user_name(geteuid())});
  std::u16string name = found->name;
  if (!known && first.compare_exchange_strong(known, found.get())) (void)found.release();
  return name;
}

}  // namespace

Presence::Presence() : writers_(file_, kDoorOfWriters), readers_(file_, kDoorOfReaders) {
  ForkHandler::only().add(this);
}
Presence::~Presence() {
  sign_out();
  ForkHandler::only().remove(this);
}

int Presence::reserve_from(off_t place) {
  while (!reserve(file_, place))
    if ((errno != EAGAIN && errno != EACCES) || ++place > INT32_MAX) return errno;
  place_ = static_cast<int32_t>(place);
  return 0;
}

// Whoever may write the store may sign in. Who may only read it makes no file: its owner could not
// use that. Gives 0, or the system's number for a failure.
int Presence::take_place() {
  if (access(store_.c_str(), W_OK) != 0) return EROFS;
  while (true) {
    file_ = open_or_make_beside(sessions_path_, store_);
    if (file_ < 0) return errno;
    if (const int why = reserve_from(1)) return why;
    // Somebody may have left last in the meantime, and taken the file with him.
    if (is_still(file_, sessions_path_.c_str())) return 0;
    place_ = 0;
    close(std::exchange(file_, -1));
  }
}

void Presence::enter(const std::string& store, const GX_INSTANCE_USER& user) {
  user_ = user;
  // Other names are those of databases without a file.
  if (access(store.c_str(), F_OK) != 0) return;
  store_ = store;
  sessions_path_ = store + "-sessions";
  for (const char* ending : {"-locks", "-locks-wal", "-locks-shm"})
    locks_paths_.push_back(store + ending);
  why_alone_ = take_place();
  if (why_alone_) {
    if (file_ >= 0) close(std::exchange(file_, -1));
    return;
  }
  // Whoever comes first finds the locks of nobody. After a crash of the machine their file may not
  // even be sound.
  if (lock(file_, 0, 0)) {
    for (const std::string& path : locks_paths_) unlink(path.c_str());
    unlock(file_, 0, place_);
    unlock(file_, place_ + 1, 0);
  }
  write_user();
}

// Who can't read it sees a session without a name, which is none the less there.
void Presence::write_user() {
  (void)!pwrite(file_, &user_, sizeof user_, static_cast<off_t>(place_) * sizeof user_);
}

bool Presence::move_on() {
  const int32_t left = place_;
  if (file_ < 0 || reserve_from(off_t{left} + 1)) return false;
  unlock(file_, left, 1);
  unlock(file_, kEntrance + left, 1);
  write_user();
  return true;
}

bool Presence::appear() {
  if (file_ < 0) return true;
  if (!lock(file_, place_, 1)) return false;  // not for others, who have no way to this place
  unlock(file_, kEntrance + place_, 1);
  return true;
}

void Presence::sign_out() {
  if (file_ < 0) return;
  // With all bytes in hand nobody else is there, and who comes now begins again with a new file.
  if (lock(file_, 0, 0) && is_still(file_, sessions_path_.c_str())) {
    for (const std::string& path : locks_paths_) unlink(path.c_str());
    unlink(sessions_path_.c_str());
  }
  // A process that is just being started has the file, too, until it runs its program: closing it
  // here would free nothing before.
  unlock(file_, 0, 0);
  close(std::exchange(file_, -1));
}

bool Presence::is_there(int32_t place) const {
  return place == place_ || (file_ >= 0 && first_taken(file_, place, off_t{place} + 1) >= 0);
}

std::vector<GX_INSTANCE_USER> Presence::everybody() const {
  std::vector<GX_INSTANCE_USER> users = {user_};
  for (off_t at = 1; file_ >= 0 && (at = first_taken(file_, at)) > 0; ++at) {
    GX_INSTANCE_USER user{};
    if (pread(file_, &user, sizeof user, at * sizeof user) != sizeof user) user = {};
    // Anything may stand there.
    for (const std::span<WChar> text :
         {std::span<WChar>(user.system_name), std::span<WChar>(user.node_name),
          std::span<WChar>(user.user_name)})
      text.back() = 0;
    users.push_back(user);
  }
  return users;
}

bool Presence::DoorInFile::is_taken() const {
  return file_ >= 0 && first_taken(file_, place_, place_ + 1) == place_;
}
bool Presence::DoorInFile::take() {
  return file_ >= 0 && lock(file_, place_, 1);
}
void Presence::DoorInFile::leave() {
  if (file_ >= 0) unlock(file_, place_, 1);
}

// No session has the first place, and what it would tell there.
FailedTries Presence::DoorInFile::failed_tries() const {
  FailedTries tries;
  return pread(file_, &tries, sizeof tries, 0) == sizeof tries ? tries : FailedTries{};
}
void Presence::DoorInFile::note(const FailedTries& tries) {
  (void)!pwrite(file_, &tries, sizeof tries, 0);
}

GX_INSTANCE_USER user_of_session(std::u16string_view name) {
  GX_INSTANCE_USER user{};
  user.server_id = user.server_process_id = gettid();
  user.start_time = static_cast<int32_t>(std::time(nullptr));
  user.direct_connect = 1;
  utsname system{};
  uname(&system);
  put(user.system_name, from_utf8(system.sysname));
  put(user.node_name, from_utf8(system.nodename));
  put(user.user_name, name.empty() ? name_of_process() : std::u16string(name));
  return user;
}

}  // namespace kob::store

#include "base/thread/kept_by_thread.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace {

std::string ended;

struct Early {
  std::string name = "early ";
  ~Early() { ended += name; }
};
struct Late {
  Early& early = kob::kept_by_thread<Early>();
  ~Late() { ended += "late, with " + early.name; }
};
// Asks for what is gone already.
struct First {
  ~First() { ended += "first, with " + kob::kept_by_thread<Early>().name; }
};

TEST(KeptByThread, GoesWithItsThreadTheLatestFirst) {
  std::thread([] {
    kob::kept_by_thread<First>();
    kob::kept_by_thread<Late>();
    EXPECT_EQ(&kob::kept_by_thread<Late>(), &kob::kept_by_thread<Late>());
    EXPECT_EQ(ended, "");
  }).join();
  EXPECT_EQ(ended, "late, with early early first, with early early ");
}

TEST(KeptByThread, IsNotKeptWhenItsConstructorThrows) {
  static int made = 0;
  struct Failing {
    Failing() {
      if (++made == 1) throw std::bad_alloc();
    }
  };
  EXPECT_THROW(kob::kept_by_thread<Failing>(), std::bad_alloc);
  kob::kept_by_thread<Failing>();
  kob::kept_by_thread<Failing>();
  EXPECT_EQ(made, 2);
}

}  // namespace

#include "base/thread/stack.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <exception>
#include <stdexcept>
#include <string>
#include <thread>

namespace {

using kob::Stack;

// A flow that gives back control after each step, wherever it is.
struct Flow {
  explicit Flow(void (*run)(Flow&)) : run_(run) {}
  void go_on() { Stack::change(caller_, own_); }
  void give_back() { Stack::change(own_, caller_); }

  std::string told;

 private:
  void (*const run_)(Flow&);
  Stack caller_, own_{256 * 1024,
                      [](void*flow) {
                        auto& self = *static_cast<Flow*>(flow);
                        self.run_(self);
                        while (true) self.give_back();
                      },
                      this};
};

// Each step on a thread of its own, with exceptions on their way here and there.
TEST(Stack, GoesOnWithAnyThread) {
  if (!Stack::kCanBeLeft) GTEST_SKIP();
  Flow flow([](Flow& f) {
    try {
      f.give_back();
      throw std::runtime_error("first");
    } catch (const std::exception& first) {
      f.give_back();
      try {
        throw std::runtime_error("second");
      } catch (const std::exception& second) {
        f.give_back();
        f.told = std::string(first.what()) + " " + second.what();
      }
      f.give_back();
      try {
        throw;  // the one that is caught here still
      } catch (const std::exception& again) {
        f.told += std::string(" ") + again.what();
      }
    }
  });
  for (int step = 0; step < 6; ++step) {
    std::thread([&] {
      try {
        throw std::logic_error("own");
      } catch (const std::logic_error&) {
        flow.go_on();
        EXPECT_EQ(std::uncaught_exceptions(), 0);
        try {
          throw;
        } catch (const std::exception& own) {
          EXPECT_STREQ(own.what(), "own") << step;
        }
      }
    }).join();
  }
  EXPECT_EQ(flow.told, "first second first");
}

// An application may have numbers rounded in its own way: that is none of the other flow's
// business.
TEST(Stack, KeepsItsModesOfArithmetic) {
  if (!Stack::kCanBeLeft) GTEST_SKIP();
  Flow flow([](Flow& f) {
    f.give_back();
    f.told = std::to_string(std::fegetround() == FE_TONEAREST);
    std::fesetround(FE_UPWARD);
  });
  flow.go_on();
  std::fesetround(FE_DOWNWARD);
  flow.go_on();
  EXPECT_EQ(std::fegetround(), FE_DOWNWARD);
  std::fesetround(FE_TONEAREST);
  EXPECT_EQ(flow.told, "1");
}

}  // namespace

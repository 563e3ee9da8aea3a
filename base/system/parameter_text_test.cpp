#include "base/system/parameter_text.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <termios.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <thread>

#include "base/system/spatial_index.h"

namespace {

TEST(ParameterText, SpatialIndexes) {
  struct Case {
    const char* text;
    int32_t status, type;
    double sizes[3];
    int32_t flags;
  };
  const Case cases[] = {
      {"spidx_gr,1000,0,0", 0, 1, {1000, 0, 0}, 0},
      {"1000,3000", 0, 1, {1000, 3000, 0}, 0},
      {"10.5", 0, 1, {10.5, 0, 0}, 0},
      {"A", 0, 0, {}, 0},
      {"GRID", GXE_INVALID_INDEX_PARAMETER, 1, {}, 0},
      {"NONE,10", GXE_INVALID_INDEX_PARAMETER, -1, {}, 0},
      {"-3", GXE_INVALID_INDEX_TYPE, -5, {}, 0},
      {"-6", 0, -6, {}, 0},
      {"GRID,10,SPARSE", 0, 1, {10, 0, 0}, 32},
      {"GRID,10,30,90,SPARSE", 0, 1, {10, 30, 90}, 32},
      {"GRID,10,30,90,FULL,1", GXE_INVALID_INDEX_PARAMETER, 1, {10, 30, 90}, 0},
      {"GRID,ten", GXE_INVALID_INDEX_PARAMETER, 1, {}, 0},
      {"SPIDX_", GXE_INVALID_INDEX_TYPE, -5, {}, 0},
  };
  for (const Case& c : cases) {
    int32_t type = 99, flags = 99;
    double g[3];
    EXPECT_EQ(
        GXS_parse_spatial_index_parameters(nullptr, c.text, &type, &g[0], &g[1], &g[2], &flags),
        c.status)
        << c.text;
    EXPECT_EQ(type, c.type) << c.text;
    EXPECT_EQ(flags, c.flags) << c.text;
    EXPECT_TRUE(std::equal(g, g + 3, c.sizes)) << c.text;
  }
}

TEST(ParameterText, RowIdColumns) {
  struct Case {
    const char* text;
    int32_t status;
    const char* column;
    int32_t maintainer;
    int64_t number;
  };
  for (const Case& c :
       {Case{"OBJECTID USER 5", 1, "OBJECTID", 2, 5}, Case{"OBJECTID KOB 0", 1, "OBJECTID", 1, -1},
        Case{"OBJECTID", 0, "OBJECTID", 1, 0}, Case{"ID,usr,7,x", 0, "ID", 2, 7},
        Case{"ID me", GXE_INVALID_PARAMETER, "ID", 1, 0},
        Case{"ID KOB x", GXE_INVALID_PARAMETER, "ID", 1, -1}}) {
    char column[64];
    int32_t maintainer = 0;
    int64_t number = 0;
    EXPECT_EQ(GXS_parse_rowid_column_parameters(nullptr, c.text, column, &maintainer, &number),
              c.status)
        << c.text;
    EXPECT_STREQ(column, c.column);
    EXPECT_EQ(maintainer, c.maintainer) << c.text;
    EXPECT_EQ(number, c.number) << c.text;
  }
}

TEST(ParameterText, Lists) {
  char one[] = "1.5", broken[] = "1,x", three[] = "1;2;3";
  double numbers[2];
  int32_t count = 0;
  EXPECT_EQ(GXS_parse_float_list(nullptr, one, nullptr, 2, 2, &count, numbers),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GXS_parse_float_list(nullptr, broken, nullptr, 1, 2, &count, numbers),
            GXE_NOT_INITIALIZED);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(GXS_parse_float_list(nullptr, three, ";", 1, 2, &count, numbers), GXE_SUCCESS);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(numbers[1], 2);

  char** columns = nullptr;
  ASSERT_EQ(GXS_parse_column_list(nullptr, "a,,b c\n", nullptr, &count, &columns), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(columns[1], "b c");
  for (int i = 0; i < count; ++i) free(columns[i]);
  free(columns);
}

TEST(ParameterText, Versions) {
  uint8_t parts[5];
  GXS_parse_altibase_version(u"7.1.0.5", parts);
  EXPECT_EQ(parts[0], 7);
  EXPECT_EQ(parts[3], 5);
  EXPECT_EQ(parts[4], 0);
  GXS_parse_hana_version(u"2.00 059-1", parts);
  EXPECT_EQ(parts[2], 59);
}

// Makes a descriptor the process's standard input for a while.
class ScopedInput {
 public:
  explicit ScopedInput(int descriptor) : old_(dup(STDIN_FILENO)) { dup2(descriptor, STDIN_FILENO); }
  ~ScopedInput() {
    dup2(old_, STDIN_FILENO);
    close(old_);
    std::clearerr(stdin);  // the end of the test's input is not that of the next one
  }

 private:
  int old_;
};

TEST(ParameterText, PasswordsComeFromATerminalOrAFile) {
  char password[16];
  int terminal, keyboard;
  ASSERT_EQ(openpty(&keyboard, &terminal, nullptr, nullptr, nullptr), 0);
  {
    const ScopedInput input(terminal);
    // A signal that comes while somebody types.
    struct sigaction handler {
    }, before;
    handler.sa_handler = [](int) {};
    sigaction(SIGUSR1, &handler, &before);
    std::thread user([&, asking = pthread_self()] {
      termios mode;
      do {  // what is typed before the prompt is dropped
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        tcgetattr(terminal, &mode);
      } while (mode.c_lflag & ECHO);
      EXPECT_EQ(write(keyboard, "ab", 2), 2);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      pthread_kill(asking, SIGUSR1);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      EXPECT_EQ(write(keyboard, "c\r", 2), 2);
    });
    EXPECT_EQ(GXS_get_password(password, sizeof password), 4);  // with Enter
    user.join();
    sigaction(SIGUSR1, &before, nullptr);
    EXPECT_STREQ(password, "abc");
    termios mode;
    tcgetattr(terminal, &mode);
    EXPECT_TRUE(mode.c_lflag & ECHO);
  }
  int file[2];
  ASSERT_EQ(pipe(file), 0);
  EXPECT_EQ(write(file[1], "abc\n", 4), 4);
  close(file[1]);
  {
    const ScopedInput input(file[0]);
    EXPECT_EQ(GXS_get_password(password, sizeof password), 3);
    EXPECT_STREQ(password, "abc");
    EXPECT_EQ(GXS_get_password(password, sizeof password), 0);
  }
  for (int descriptor : {terminal, keyboard, file[0]}) close(descriptor);
}

}  // namespace

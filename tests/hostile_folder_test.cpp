// A store in a folder where somebody else has put links in place of the files that lie beside it.
// Nothing outside of the folder changes, and the store can be used.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "kob/dizova.h"
#include "kob/sequence.h"
#include "kob/table_lock.h"
#include "tests/support/store.h"

namespace {

namespace fs = std::filesystem;

class HostileFolder : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
    ASSERT_EQ(GX_sequence_create64(handle_, u"numbers", 1, 1), 0);
    ASSERT_EQ(chmod(path_.c_str(), 0666), 0);
    Store::TearDown();
    std::ofstream(mine_) << "mine";
    ASSERT_EQ(chmod(mine_.c_str(), 0600), 0);
  }
  void TearDown() override {}

  std::string why_not_opened() {
    GX_ERROR_A error{};
    GX_CONNECTION* none = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &none),
              GXE_DBMS_ERROR);
    return std::string(error.err_msg1) + error.err_msg2;
  }
  void expect_untouched() {
    std::string text;
    std::getline(std::ifstream(mine_), text);
    EXPECT_EQ(text, "mine");
    struct stat file {};
    ASSERT_EQ(stat(mine_.c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 07777, 0600);
  }

  kob::test::TempFolder elsewhere_;
  const std::string mine_ = elsewhere_.file("mine");
};

TEST_F(HostileFolder, LeadsNobodyToAFileOfHisOwn) {
  for (const char* ending : {"-sessions", "-locks", "-numbers"}) {
    for (const bool is_symbolic : {true, false}) {
      SCOPED_TRACE(std::string(ending) + (is_symbolic ? " is a link" : " is another name"));
      const std::string path = path_ + ending;
      fs::remove(path);
      if (is_symbolic)
        fs::create_symlink(mine_, path);
      else
        fs::create_hard_link(mine_, path);
      Store::SetUp();
      GX_table_lock(handle_, "t", GX_TABLE_SHARED_SCHEMA_LOCK);
      int64_t number = 0;
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      GX_sequence_get_nextval64(handle_, u"numbers", &number);
      EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
      EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
      Store::TearDown();
      expect_untouched();
      fs::remove(path);
    }
  }
}

// SQLite writes there itself, and would wait for ever at a pipe.
TEST_F(HostileFolder, HasNothingElseInThePlaceOfAJournal) {
  for (const char* ending : {"-journal", "-wal", "-shm"}) {
    for (const auto& [what, put] :
         {std::pair<const char*, std::function<void(const std::string&)>>{
              "another name", [&](const auto& path) { fs::create_hard_link(mine_, path); }},
          {"a link", [&](const auto& path) { fs::create_symlink(mine_, path); }},
          {"a pipe", [](const auto& path) { mkfifo(path.c_str(), 0600); }}}) {
      SCOPED_TRACE(std::string(ending) + " is " + what);
      const std::string path = path_ + ending;
      fs::remove(path);
      put(path);
      EXPECT_THAT(why_not_opened(), testing::HasSubstr(path + " is a link"));
      expect_untouched();
      fs::remove(path);
    }
  }
  Store::SetUp();
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  Store::TearDown();
}

// A journal tells which file it shares with those of other databases, and SQLite deletes that when
// it has undone the transaction.
TEST_F(HostileFolder, HasNoFileDeletedByAJournal) {
  const std::string magic = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
  const auto number = [](uint32_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
  };
  constexpr uint32_t kSector = 512, kPage = 4096;
  const auto pages = static_cast<uint32_t>(fs::file_size(path_) / kPage);
  std::string journal =
      magic + number(0) + number(0) + number(pages) + number(kSector) + number(kPage);
  journal.resize(kSector);
  uint32_t sum = 0;
  for (const char letter : mine_) sum += static_cast<uint32_t>(letter);
  journal += number(0x40000000 / kPage + 1) + mine_ + number(static_cast<uint32_t>(mine_.size())) +
             number(sum) + magic;
  std::ofstream(path_ + "-journal") << journal;
  EXPECT_THAT(why_not_opened(), testing::HasSubstr("would have a file deleted"));
  expect_untouched();
}

// The new contents come from a file beside the old one, whose name can be foreseen.
TEST_F(HostileFolder, KeepsStorageFilesApart) {
  const std::string path = folder_.file("storage.def");
  for (const std::string& ending :
       {"." + std::to_string(getpid()), "." + std::to_string(getpid()) + ".0"})
    fs::create_symlink(mine_, path + ending);
  GX_DIZOVAKEYWORD keyword{};
  std::u16string_view(u"DEFAULTS").copy(keyword.keyword, 31);
  const std::u16string wide(path.begin(), path.end());
  EXPECT_EQ(GX_dizovainfo_write_fileW(1, &keyword, wide.c_str()), 0);
  EXPECT_GT(fs::file_size(path), 0u);
  expect_untouched();
}

}  // namespace

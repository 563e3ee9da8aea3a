// A store in a folder where somebody else has put links in place of the files that lie beside it.
// Nothing outside of the folder changes, and the store can be used.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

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

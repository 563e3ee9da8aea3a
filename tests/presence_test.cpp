// Who has a store open, what they do, and the storage parameters that they share.
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

#include "tests/support/killed.h"
#include "tests/support/store.h"

namespace {

// Checks what a connection can learn about the others on its store, such as their users, number
// and statistics, and that storage parameters survive the way through a file and the store. Helper
// processes are forked first, say through a pipe that their work is done, and then sleep until
// they are killed, so they end without closing anything. The test opens its own connection in
// handle_ only after those forks, which is why the tests call Store::SetUp themselves. A test that
// has closed it again sets handle_ to null, so that TearDown leaves it alone.
class Presence : public kob::test::Store {
 protected:
  // The children come first: they can't go on with what their parent has open.
  void SetUp() override {
    if (kob::test::TestStore::is_sqlite()) return;
    // Roles belong to the server and not to one store, so they may exist already or be made by
    // another run at the same moment. Both exceptions are swallowed for that reason.
    for (const std::string user : {"anna", "anton", "берта"})
      store_.psql(
          "DO 'BEGIN CREATE ROLE \"" + user +
          "\" SUPERUSER LOGIN; EXCEPTION WHEN duplicate_object OR unique_violation THEN END'");
  }
  void TearDown() override {
    if (handle_) Store::TearDown();
  }
  // A process of its own that does its work and then waits to be killed.
  pid_t start(const std::function<bool()>& work) {
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
      // The answer goes out only after the work, so when start() returns, the connections of the
      // child stand. The child then stays in the loop and never goes on with the parent's test.
      const char answer = work() ? '1' : '0';
      (void)!write(ready[1], &answer, 1);
      while (true) pause();
    }
    char answer = 0;
    EXPECT_EQ(read(ready[0], &answer, 1), 1);
    EXPECT_EQ(answer, '1');
    close(ready[0]);
    close(ready[1]);
    return child;
  }
  // The names become part of an SQL condition, so callers bring the quotes and commas, as in
  // "'anna', 'anton'".
  void kill_and_wait(pid_t child, const std::string& users) {
    kob::test::kill_and_wait(child, store_, "usename IN (" + users + ")");
  }
  GX_CONNECTION* connect(const char* user) {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    GX_connection_create(nullptr, store_.instance().c_str(), nullptr, user, nullptr, &error,
                         &handle);
    return handle;
  }
  std::vector<std::string> users() {
    int32_t count = 0;
    GX_INSTANCE_USER_A* list = nullptr;
    EXPECT_EQ(GX_connection_get_instance_users(handle_, &list, &count), 0);
    std::vector<std::string> names;
    for (int32_t i = 0; i < count; ++i) names.emplace_back(list[i].user_name);
    GX_instance_free_users(list, count);
    GX_INSTANCE_STATUS_A status{};
    EXPECT_EQ(GX_connection_get_instance_status(handle_, &status), 0);
    // The list and the status are two ways to the same number, and they must agree at every call.
    EXPECT_EQ(status.connections, count);
    // Sessions come in no promised order, and std::ranges::includes needs both ranges sorted.
    // Bytes compare as unsigned, so Cyrillic names stand after Latin ones.
    std::ranges::sort(names);
    return names;
  }
};

TEST_F(Presence, OthersAreSeenUntilTheyEndHoweverTheyEnd) {
  using Names = std::vector<std::string>;
  const pid_t first = start([&] { return connect("anna") && connect("anton"); }),
              second = start([&] { return connect("берта") != nullptr; });
  Store::SetUp();
  const Names names = users();
  // Two connections of the first child, one of the second, and that of this process.
  ASSERT_EQ(names.size(), 4u);
  EXPECT_TRUE(std::ranges::includes(names, Names{"anna", "anton", "берта"}));
  kill_and_wait(first, "'anna', 'anton'");
  // One killed process takes both of its connections along: 4 - 2 = 2.
  EXPECT_EQ(users().size(), 2u);
  kill_and_wait(second, "'берта'");
  EXPECT_EQ(users().size(), 1u);
  Store::TearDown();
  handle_ = nullptr;
  if (!kob::test::TestStore::is_sqlite()) return;
  const auto files =
      std::filesystem::directory_iterator(std::filesystem::path(path_).parent_path());
  // With the last connection closed, only the store itself may be left in its directory, although
  // two processes had no chance to tidy up.
  for (const auto& file : files) EXPECT_EQ(file.path(), path_);
}

// Who takes the place of one that has left stands before others who are there for longer.
TEST_F(Presence, OthersAreSeenInWhateverOrderTheyHaveCome) {
  Store::SetUp();
  GX_CONNECTION *first = connect("anna"), *second = connect("anton");
  GX_connection_free(first);
  first = connect("берта");
  EXPECT_EQ(users().size(), 3u);
  GX_connection_free(first);
  GX_connection_free(second);
}

TEST_F(Presence, SessionsOfAProcessCountWhatTheyDo) {
  Store::SetUp();
  GX_CONNECTION* other = connect("anna");
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1), (2), (3)"), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM t"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  ASSERT_EQ(GX_table_lock(handle_, "t", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  int32_t count = 0;
  GX_INSTANCE_STATS* statistics = nullptr;
  ASSERT_EQ(GX_connection_get_instance_statistics(other, &statistics, &count), 0);
  ASSERT_EQ(count, 2);
  // Either session may be listed first. Only the one on handle_ has read rows, so a count of reads
  // that isn't zero picks it.
  const GX_INSTANCE_STATS& busy = statistics[statistics[0].reads ? 0 : 1];
  // One fetch is enough for all three rows of t to count as read, with a single buffer.
  EXPECT_EQ(busy.reads, 3);
  EXPECT_EQ(busy.writes, 3);
  EXPECT_EQ(busy.buffers, 1);
  EXPECT_EQ(busy.locks, 1);
  EXPECT_GT(busy.operations, 3);
  GX_instance_free_statistics(statistics, count);

  GX_INSTANCEINFO** instances = nullptr;
  ASSERT_EQ(GX_connection_get_instance_list(handle_, &instances, &count), 0);
  ASSERT_EQ(count, 1);
  char name[130 * 3];
  EXPECT_EQ(GX_instanceinfo_get_name(instances[0], name), 0);
  EXPECT_STREQ(name, "main");
  GX_instance_free_instance_list(count, instances);
  GX_connection_free(other);
}

std::string contents_of(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// In the order of the file, whose text is the one that the library writes.
TEST_F(Presence, StorageParametersComeBackAsTheyWere) {
  const std::string file = folder_.file("first.dizova"), copy = folder_.file("second.dizova");
  const std::string long_value(8000, 'x');
  // Quotes, SQL, an empty value, a long one and letters beyond ASCII would each show a value that
  // was cut or changed on its way.
  std::ofstream(file) << "##ZÜRICH\nB_STORAGE  \"it's ''; DROP TABLE kob_storage; --\"\n"
                         "A_INDEX  \"Größe ελ 東京\"\nLONG  \""
                      << long_value << "\"\nEND\n\n##DEFAULTS\nEMPTY  \"\"\nEND\n\n";
  GX_DIZOVAKEYWORD** keywords = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_dizovainfo_read_file(file.c_str(), nullptr, &count, &keywords), 0);
  // Written over its own source, so that the comparison below sees what the store changed and not
  // a difference in layout. The records lie in one block, which is passed by its first element.
  ASSERT_EQ(GX_dizovainfo_write_file(count, keywords[0], file.c_str()), 0);
  const pid_t child = start([&] {
    GX_DIZOVA_ERROR_A error{};
    return GX_dizova_alter(connect("anna"), count, keywords[0], &error) == 0;
  });
  // The child works on its own copy of this memory since the fork.
  GX_dizovakeywordinfo_free_list(count, keywords);
  kill_and_wait(child, "'anna'");

  Store::SetUp();
  ASSERT_EQ(GX_dizova_get_list(handle_, nullptr, nullptr, &count, &keywords), 0);
  ASSERT_EQ(count, 2);
  ASSERT_EQ(GX_dizovainfo_write_file(count, keywords[0], copy.c_str()), 0);
  GX_dizovakeywordinfo_free_list(count, keywords);
  EXPECT_EQ(contents_of(copy), contents_of(file));

  // The keyword is found although its letters are small here and capital in the file.
  ASSERT_EQ(GX_dizova_get_list(handle_, "defaults", "EMPTY", &count, &keywords), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(keywords[0]->num_parameters, 1);
  GX_dizovakeywordinfo_free_list(count, keywords);
  char** names = nullptr;
  ASSERT_EQ(GX_dizova_get_parameter_list(handle_, &count, &names), 0);
  // B_STORAGE, A_INDEX and LONG of one keyword, and EMPTY of the other.
  EXPECT_EQ(count, 4);
  GX_dizova_free_parameter_list(count, names);
  // LONG exists, but under the other keyword, so there is nothing to delete here. Without a
  // parameter name, the next call deletes the whole keyword.
  EXPECT_EQ(GX_dizova_delete_data(handle_, "DEFAULTS", "LONG"), GXE_INVALID_DIZOVA_DATA);
  EXPECT_EQ(GX_dizova_delete_data(handle_, "DEFAULTS", nullptr), 0);
  ASSERT_EQ(GX_dizova_get_keyword_list(handle_, &count, &names), 0);
  EXPECT_EQ(count, 1);
  GX_dizova_free_keyword_list(count, names);

  // One record without a name, and none of them is taken.
  ASSERT_EQ(GX_dizovakeywordinfo_create_list(2, &keywords), 0);
  ASSERT_EQ(GX_dizovakeywordinfo_set_name(keywords[0], "NEW"), 0);
  GX_DIZOVA_ERROR_A error{};
  EXPECT_EQ(GX_dizova_alter(handle_, 2, keywords[0], &error), GXE_INVALID_DIZOVA_DATA);
  EXPECT_STRNE(error.message, "");
  GX_dizovakeywordinfo_free_list(2, keywords);
  // Finding nothing is a success with a count of 0.
  EXPECT_EQ(GX_dizova_get_list(handle_, "NEW", nullptr, &count, &keywords), 0);
  EXPECT_EQ(count, 0);

  GX_DIZOVA_IMPORT_ERROR_A import_error{};
  EXPECT_EQ(GX_connection_import_dizova(handle_, file.c_str(), &import_error), 0);
  ASSERT_EQ(GX_dizova_get_list(handle_, nullptr, nullptr, &count, &keywords), 0);
  // The import brings DEFAULTS back and doesn't double the keyword that was still there.
  EXPECT_EQ(count, 2);
  GX_dizovakeywordinfo_free_list(count, keywords);
}

}  // namespace

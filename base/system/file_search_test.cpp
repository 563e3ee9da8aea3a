/*
 * Runs wildcard searches over a small tree of real files, in one folder and below it, and checks
 * the paths found and the texts thrown for unusable names. Results are compared without order,
 * since a folder lists its entries in no fixed one.
 */
#include "base/system/file_search.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "tests/support/temp_folder.h"

namespace {

using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

TEST(FileSearch, FindsInOneFolderAndBelow) {
  kob::test::TempFolder temp;
  for (const char* name : {"a.txt", "B.TXT", "plain", "A12.dat", "AB1.DAT", "x-.c", "sub/c.txt",
                           "sub/deep/d.txt", "é.md"}) {
    temp.write(name, "");
  }
  // Points back to the top folder: a search that followed it would find the files again and again.
  ASSERT_EQ(symlink(temp.path().c_str(), temp.file("sub/loop").c_str()), 0);

  // In "a[0-9]?.dat" the class takes the 1 of A12.dat and "?" the 2, while AB1.DAT fails at its B.
  // A "-" before "]" is an ordinary character, and an empty class matches nothing.
  const struct {
    const char* pattern;
    bool recursive;
    std::vector<std::string> found;
  } cases[] = {
      {"*.txt", false, {"a.txt", "B.TXT"}},
      {"*.*",
       false,
       {".", "..", "a.txt", "B.TXT", "plain", "A12.dat", "AB1.DAT", "x-.c", "sub", "é.md"}},
      {"?.md", false, {"é.md"}},
      {"[à-ü].md", true, {"é.md"}},
      {"l*", true, {}},  // the link
      {"*.txt", true, {"a.txt", "B.TXT", "sub/c.txt", "sub/deep/d.txt"}},
      {"a[0-9]?.dat", true, {"A12.dat"}},
      {"x[ab-].c", true, {"x-.c"}},
      {"x\\-.c", true, {"x-.c"}},
      {"x[].c", true, {}},
      {"*a*a*a*a*a*a*a*a*b", true, {}},
      {"nothing", false, {}},
  };
  KobString message;
  FileSearch search(message);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.pattern);
    std::vector<std::string> expected, found;
    for (const std::string& name : c.found) expected.push_back(temp.file(name));
    search.start(temp.file(c.pattern).c_str(), c.recursive);
    while (const char* path = search.next()) found.push_back(path);
    EXPECT_THAT(found, UnorderedElementsAreArray(expected));
  }

  const std::string before = std::filesystem::current_path();
  std::filesystem::current_path(temp.path());
  std::vector<std::string> found;
  search.start("*.txt", true);
  while (const char* path = search.next()) found.push_back(path);
  // Restored before the check and before the temporary folder goes.
  std::filesystem::current_path(before);
  EXPECT_THAT(found, UnorderedElementsAre("a.txt", "B.TXT", "./sub/c.txt", "./sub/deep/d.txt"));
}

TEST(FileSearch, ThrowsTextsForNamesThatAreNone) {
  KobString message;
  FileSearch search(message);
  for (const auto& [name, text] :
       {std::pair{"", "No search name specified."}, {"a/", "Invalid filename a/"}}) {
    try {
      search.start(name, false);
      FAIL();
    } catch (const char* thrown) {
      // The thrown text may lie in `message`, which therefore has to outlive the handler.
      EXPECT_STREQ(thrown, text);
    }
  }
}

}  // namespace

/*
 * Tests the path functions on plain texts and on real entries of a temporary folder. The cutting
 * and joining tests need no files; splitting and reading do, because their results depend on what
 * exists at the path.
 */
#include "base/system/path.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/system/text.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(Path, JoinsAndCuts) {
  char path[64] = "/a";
  EXPECT_STREQ(GXS_pathcat(path, "b"), "/a/b");
  char with_separator[64] = "c:\\a\\";
  EXPECT_STREQ(GXS_pathcat(with_separator, "b"), "c:\\a\\b");
  char folder[64];
  EXPECT_STREQ(GXS_pathdir("/a/b.txt", folder), "/a");
  EXPECT_STREQ(GXS_pathdir("/b.txt", folder), "/");
  // A name without a folder comes back whole, not empty.
  EXPECT_STREQ(GXS_pathdir("b.txt", folder), "b.txt");
  EXPECT_STREQ(GXS_pathdir(nullptr, folder), "");
  EXPECT_STREQ(GXS_parse_pathname("/a/b\\c", 0), "c");
  EXPECT_STREQ(GXS_parse_pathname("/a/b\\c", 1), "b\\c");
  EXPECT_STREQ(GXS_parse_pathname("/a/b\\c", 5), "/a/b\\c");
}

TEST(Path, SplitsIntoAFolderThatExistsAndAFile) {
  kob::test::TempFolder temp;
  const std::string file = temp.write("sub/x.txt", "x");
  char folder[512], name[512];
  // The folder must exist, the file need not: "b.txt" passes with ".". A location below a regular
  // file fails differently from one below a missing folder, since its parent exists but is no
  // folder.
  const struct {
    std::string location;
    int32_t status;
    std::string folder, name;
  } cases[] = {
      {"b.txt", 0, ".", "b.txt"},
      {file, 0, temp.file("sub"), "x.txt"},
      {temp.file("sub"), 0, temp.file("sub"), ""},
      {temp.file("sub/"), 0, temp.file("sub/"), ""},
      {temp.file("missing/x"), GXE_INVALID_PATH, "", ""},
      {file + "/x", GXE_FAILED, "", ""},
      {"", 0, "", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.location);
    EXPECT_EQ(GXS_pathsplit(c.location.c_str(), folder, name), c.status);
    EXPECT_EQ(folder, c.folder);
    EXPECT_EQ(name, c.name);
  }
}

TEST(Path, ReadsFilesAlone) {
  kob::test::TempFolder temp;
  const std::string pipe = temp.file("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);  // who opens it waits for ever
  std::string contents;
  // None of these is a regular file. Were the pipe opened in blocking mode, the test would hang
  // here instead of failing.
  for (const std::string& path : {pipe, temp.path(), temp.file("missing")})
    EXPECT_FALSE(kob::path::read_file(path, &contents)) << path;
  EXPECT_TRUE(kob::path::read_file(temp.write("x.txt", "x"), &contents));
  EXPECT_EQ(contents, "x");
  // The one device that is let through; it ends at once, so the old contents are replaced by
  // nothing.
  EXPECT_TRUE(kob::path::read_file("/dev/null", &contents));
  EXPECT_EQ(contents, "");
}

TEST(Path, UnescapesUpToAQuery) {
  // Covers a plain escape, a character of two bytes, a malformed escape that stays, and the same
  // "%41" before and behind the question mark, where only the first is decoded.
  WChar text[] = u"/a%20b%C3%A9%zz/%41?x=%41";
  GXS_url_unescape(text);
  EXPECT_EQ(kob::view(text), u"/a bé%zz/A?x=%41");
}

}  // namespace

/*
 * Tests the storage parameter file through its C calls, on real files in a temporary folder. The
 * fixture keeps the last list that was read with its count; read() frees it before the next one
 * takes its place, and the destructor frees what is left. Tests of the writer store a record, then
 * look at the raw text, read it back through the library or check what became of the target.
 */
#include "base/system/dizova_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <memory>

#include "base/system/text.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::Text;

class DizovaFile : public testing::Test {
 protected:
  ~DizovaFile() override { GXS_dizovakeywordinfo_free_list(keywords_, count_); }

  int32_t read(const std::string& contents, const WChar* keyword = nullptr) {
    GXS_dizovakeywordinfo_free_list(keywords_, count_);
    path_ = *kob::widen(folder_.write("file.dizova", contents));
    return GXS_dizovainfo_read_file(&keywords_, &count_, path_.c_str(), keyword);
  }
  // The parameter comes first: value(0, 1) is the first parameter of the second keyword. An index
  // past the end gives a text, so a list that is too short fails the comparison instead of being
  // read out of bounds.
  std::string value(int parameter, int keyword = 0) const {
    if (keyword >= count_ || parameter >= keywords_[keyword]->num_parameters) return "(none)";
    return *kob::narrow(keywords_[keyword]->parameters[parameter].config_string);
  }

  kob::test::TempFolder folder_;
  Text path_;
  GX_DIZOVAKEYWORD** keywords_ = nullptr;
  int32_t count_ = 0;
};

TEST_F(DizovaFile, SectionsHoldParameters) {
  for (const char* end : {"\n", "\r\n", "\r"}) {
    std::string text =
        "### comment\n##DEFAULTS\n  B_STORAGE \"PCTFREE 0\" # why\n\nUI 5\nEMPTY\nEND\n"
        "##other\nX \"a\n  b # c\n c\"\nLAST \"\"\nEND\n##Defaults\nMORE -1\nENDING 5\nLOST 1\n";
    // The step must pass the whole inserted text. With "\r\n" the first newline, at 11, becomes 11
    // and 12, and the search goes on at 13; from 12 it would find the same newline for ever.
    for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at += std::strlen(end)) {
      text.replace(at, 1, end);
    }
    ASSERT_EQ(read(text), GXE_SUCCESS);
    ASSERT_EQ(count_, 2);
    // B_STORAGE, UI, EMPTY and, since the case of a keyword does not matter, MORE from the second
    // section. ENDING closes that section as END does, so LOST counts nowhere.
    EXPECT_EQ(keywords_[0]->num_parameters, 4);
    EXPECT_EQ(value(0), "PCTFREE 0");
    EXPECT_EQ(value(1), "5");
    EXPECT_EQ(value(2), "");
    EXPECT_EQ(value(3), "-1");
    EXPECT_EQ(value(0, 1), "a b  c ");
    EXPECT_EQ(value(1, 1), "");
  }
}

TEST_F(DizovaFile, WhatIsWrittenComesBack) {
  // Each value tries the quoting in another way: blanks, a bare number, a # after a blank or
  // within a word, quotes inside and at the end, a backslash, characters outside ASCII.
  const char16_t* const values[] = {u"PCTFREE 0", u"1000",           u".5 #x", u"a \"quoted\" word",
                                    u"C:\\x y",   u"TABLESPACE D#1", u"-1\"",  u"ü 漢字"};
  GX_DIZOVAPARAM parameters[std::size(values)]{};
  for (size_t i = 0; i < std::size(values); ++i) {
    kob::put(parameters[i].parameter_name, u"P" + Text(1, u'a' + i));
    parameters[i].config_string = const_cast<WChar*>(values[i]);
  }
  GX_DIZOVAKEYWORD keyword{};
  kob::put(keyword.keyword, u"MINE");
  keyword.num_parameters = std::size(values);
  keyword.parameters = parameters;
  const Text path = *kob::widen(folder_.file("größe.dizova"));
  ASSERT_EQ(GXS_dizovainfo_write_file(&keyword, 1, path.c_str()), GXE_SUCCESS);
  const std::string text = folder_.read("größe.dizova");
  EXPECT_TRUE(
      text.starts_with("##MINE\nPa                         \"PCTFREE 0\"\n"
                       "Pb                         1000\n"));
  // Called directly, since read() would write a file of its own. The members are still null and 0
  // here, so no list is lost.
  ASSERT_EQ(GXS_dizovainfo_read_file(&keywords_, &count_, path.c_str(), u"mine"), GXE_SUCCESS);
  ASSERT_EQ(count_, 1);
  for (size_t i = 0; i < std::size(values); ++i) EXPECT_EQ(value(i), *kob::narrow(values[i]));

  EXPECT_EQ(GXS_dizovainfo_write_file(&keyword, 1, u"/nowhere/at/all"), GXE_INVALID_EXPORT_FILE);
}

TEST_F(DizovaFile, AValueStaysOneLine) {
  for (const auto& [value, kept] : {std::pair{u"5\nx", "5 x"},
                                    {u"-1\nEND", "-1 END"},
                                    {u"a\r\nEND", "a  END"},
                                    {u"5 ", "5 "}}) {
    // NEXT shows that an END within the value did not close the section: the count below would
    // then be 1.
    GX_DIZOVAPARAM parameters[2]{{u"FIRST", const_cast<WChar*>(value)}, {u"NEXT", nullptr}};
    const GX_DIZOVAKEYWORD keyword{u"MINE", 2, parameters};
    const Text path = *kob::widen(folder_.file("one"));
    ASSERT_EQ(GXS_dizovainfo_write_file(&keyword, 1, path.c_str()), GXE_SUCCESS);
    ASSERT_EQ(read(folder_.read("one")), GXE_SUCCESS);
    ASSERT_EQ(count_, 1);
    EXPECT_EQ(keywords_[0]->num_parameters, 2);
    // The loop's own `value` hides the method, hence this->.
    EXPECT_EQ(this->value(0), kept);
  }
}

TEST_F(DizovaFile, ANameIsOneWord) {
  const Text path = *kob::widen(folder_.write("one", "old"));
  for (const char16_t* name : {u"MINE\n##YOURS", u"A 1\nB", u"TWO WORDS", u"#A", u""}) {
    GX_DIZOVAPARAM parameter{};
    // `without` gets the bad name as its keyword, `with` has a good keyword and reaches the bad
    // name through its pointer to `parameter`, which is filled in below.
    GX_DIZOVAKEYWORD without{}, with{u"MINE", 1, &parameter};
    kob::put(without.keyword, name);
    kob::put(parameter.parameter_name, name);
    for (const GX_DIZOVAKEYWORD* keyword : {&without, &with})
      EXPECT_EQ(GXS_dizovainfo_write_file(keyword, 1, path.c_str()), GXE_INVALID_PARAMETER)
          << *kob::narrow(name);
  }
  EXPECT_EQ(folder_.read("one"), "old");
}

TEST_F(DizovaFile, TheTargetStaysWhatItIs) {
  const GX_DIZOVAKEYWORD keyword{u"MINE", 0, nullptr};
  const auto write = [&](const char* name) {
    return GXS_dizovainfo_write_file(&keyword, 1, kob::widen(folder_.file(name))->c_str());
  };
  const std::string own = folder_.write("own", "old");
  ASSERT_EQ(chmod(own.c_str(), 0600), 0);
  ASSERT_EQ(symlink("own", folder_.file("link").c_str()), 0);
  EXPECT_EQ(write("link"), GXE_SUCCESS);
  EXPECT_EQ(folder_.read("own"), "##MINE\nEND\n\n");
  EXPECT_TRUE(std::filesystem::is_symlink(folder_.file("link")));
  struct stat status;
  ASSERT_EQ(stat(own.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0600u);

  const std::string pipe = folder_.file("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // The reader comes first, since opening a pipe to write waits for one; O_NONBLOCK keeps this
  // open from waiting for a writer in turn. The few bytes fit into the pipe, so one thread can do
  // both.
  const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
  EXPECT_EQ(write("pipe"), GXE_SUCCESS);
  char text[32] = "";
  EXPECT_EQ(::read(reader, text, sizeof text - 1), 12);
  EXPECT_TRUE(std::filesystem::is_fifo(pipe));
  close(reader);
}

TEST_F(DizovaFile, BadDataIsRefused) {
  EXPECT_EQ(read("##" + std::string(31, 'k') + "\nA 1\nEND\n"), GXE_SUCCESS);
  EXPECT_EQ(read("##" + std::string(32, 'k') + "\nA 1\nEND\n"), GXE_INVALID_DIZOVA_DATA);
  EXPECT_EQ(read("##K\n" + std::string(32, 'p') + " 1\nEND\n"), GXE_INVALID_DIZOVA_DATA);
  EXPECT_EQ(read("##K\nA " + std::string(8002, 'v') + "\nEND\n"), GXE_INVALID_DIZOVA_DATA);
  EXPECT_EQ(count_, 0);
  EXPECT_EQ(read("## Storage of production\n##DEFAULTS\nA 1\nEND\n"), GXE_SUCCESS);
  EXPECT_EQ(Text(keywords_[0]->keyword), u"DEFAULTS");
  EXPECT_EQ(read("##K\nA 1\nEND\n", u"other"), GXE_SUCCESS);
  EXPECT_EQ(keywords_, nullptr);
  EXPECT_EQ(GXS_dizovainfo_read_file(&keywords_, &count_, u"/nowhere", nullptr),
            GXE_DIZOVA_FILE_UNREADABLE);
}

TEST_F(DizovaFile, SystemTablesFallBackToDefaults) {
  ASSERT_EQ(read("##DEFAULTS\nB_INDEX_USER \"TABLESPACE x\"\nEND\n"), GXE_SUCCESS);
  const auto storage = std::make_unique<GX_SYSTEM_STORAGE>();
  ASSERT_EQ(GXS_dizovaFile_read_sysconfig(u"MINE", path_.c_str(), storage.get()), GXE_SUCCESS);
  EXPECT_EQ(storage->found, 100);
  EXPECT_EQ(Text(storage->values[1]), u"TABLESPACE x");
  EXPECT_EQ(storage->values[0][0], 0);
  // The longest value that the list takes, but the record's 8001 places include the final zero,
  // which leaves room for 8000.
  ASSERT_EQ(read("##MINE\nB_STORAGE \"" + std::string(8001, 'x') + "\"\nEND\n"), GXE_SUCCESS);
  EXPECT_EQ(GXS_dizovaFile_read_sysconfig(u"MINE", path_.c_str(), storage.get()),
            GXE_INVALID_DIZOVA_DATA);
}

TEST_F(DizovaFile, ASingleParameterMayComeByItsHandle) {
  auto* parameter = static_cast<GX_DIZOVAPARAM*>(std::calloc(1, sizeof(GX_DIZOVAPARAM)));
  parameter->config_string = static_cast<WChar*>(std::calloc(1, sizeof(WChar)));
  // The address of the one handle serves as a list of one. Record and string are given away here;
  // the test frees neither itself.
  GXS_dizovaparameterinfo_free_list(&parameter, 1);
  EXPECT_EQ(parameter, nullptr);
}

}  // namespace

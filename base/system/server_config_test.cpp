#include "base/system/server_config.h"

#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "base/system/text.h"
#include "tests/support/temp_folder.h"

using kob::kOracle;
using kob::kSqlServer;

namespace {

class ServerConfig : public testing::Test {
 protected:
  int32_t read(const std::string& contents, int32_t dbms = kOracle, int32_t quiet = 0) {
    testing::internal::CaptureStderr();
    const int32_t status =
        read_configuration(&config_, folder_.write("talmun.defs", contents).c_str(), dbms, quiet);
    said_ = testing::internal::GetCapturedStderr();
    return status;
  }

  kob::test::TempFolder folder_;
  GX_SERVERINFO config_;
  std::string said_;
};

TEST_F(ServerConfig, LinesSetFields) {
  struct Case {
    const char* line;
    int32_t GX_SERVERINFO::*field;
    int32_t value;
    bool complains = false;
  };
  using C = GX_SERVERINFO;
  const Case cases[] = {
      {"MINBUFSIZE 1000", &C::min_net_block_size, 4096},
      {"MAXBUFSIZE 8192", &C::max_net_block_size, 16384},
      {"AUTOCOMMIT -5", &C::auto_commit_freq, 5},
      {"TIMEOUT 0", &C::child_timeout, 10},
      {"MAXTIMEDIFF -3", &C::max_time_diff, -3},
      {"MAXBLOBSIZE -2", &C::max_blob_size, -1, true},
      {"maxblobsize 77", &C::max_blob_size, 77},
      {"ERRLOGMODE TI", &C::errlog_mode, 3},
      {"ERRLOGMODE none", &C::errlog_mode, 0},
      {"ERRLOGMODE TX", &C::errlog_mode, 7, true},
      {"TRIMLOCKINGTYPE Always", &C::trim_locking_type, 2},
      {"TRIMLOCKINGTYPE 4", &C::trim_locking_type, 3, true},
      {"CONNECTIONS 100 # peak", &C::max_connections, 100},
      {"READONLY yes", &C::instance_read_only, 1},
      {"READONLY maybe", &C::instance_read_only, 0, true},
      {"DEFAULTPRECISION basic", &C::default_precision, 32},
      {"MINBUFOBJECTS 5\r\nMAXBUFCOUNT 6\r\n", &C::min_net_obj_count, 5},
      {"MAXDISTINCT 99999999999", &C::max_distinct, INT32_MAX},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(read(c.line), GXE_SUCCESS) << c.line;
    EXPECT_EQ(config_.*c.field, c.value) << c.line;
    EXPECT_EQ(said_.find("invalid value") != said_.npos, c.complains) << c.line << said_;
  }
}

TEST_F(ServerConfig, WhatIsMissingIsTold) {
  read("MAXBUFCOUNT 33\nTEMPDIR x");
  EXPECT_EQ(kob::Text(config_.tmp_path), u"DIR");
  EXPECT_NE(
      said_.find("Parameter \"MINBUFOBJECTS\" not found in talmun.defs file!\nWARNING: taking "
                 "value 33 from obsolete parameter \"MAXBUFCOUNT\""),
      said_.npos);
  EXPECT_NE(said_.find("Setting HOLDLOGPOOLTABLES to \"TRUE\""), said_.npos);
  EXPECT_EQ(said_.find("\"TEMP\""), said_.npos);
  const kob::test::ScopedVariable no_home("DUZEDAR", nullptr);
  read("READONLY maybe\nERRLOGMODE TX\nMAXBLOBSIZE -2", kOracle, 1);
  EXPECT_EQ(said_, "");
}

TEST_F(ServerConfig, BuffersMustFitIntoTheArray) {
  EXPECT_EQ(read("", kSqlServer), GXE_FAILED);
  EXPECT_EQ(read("MAXARRAYBYTES 1400000", kSqlServer), GXE_SUCCESS);
  EXPECT_EQ(read("ATTRBUFSIZE 2147483647\nMAXARRAYBYTES 2147483647"), GXE_FAILED);
  EXPECT_EQ(read_configuration(&config_, "/nowhere", kOracle, 1), GXE_EXTERNAL_FILE_NOT_FOUND);
}

}  // namespace

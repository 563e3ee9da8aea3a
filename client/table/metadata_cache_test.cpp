/*
 * Checks when the cache may answer in place of the server and when the server has to be asked
 * again. A connection here is a Cloud, given a script of the requests it should send and the
 * replies it gets, so a lookup that the cache should answer is one that has no request in the
 * script. The caches belong to the process and outlive the connections, so the fixture empties
 * those in use around each test, and loops that repeat a scenario clear them between rounds. Most
 * tests go through the public calls, and a few put, get or invalidate answers directly.
 */
#include "client/table/metadata_cache.h"

#include <gtest/gtest.h>

#include <memory>

#include "base/protocol/column_record.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/password.h"
#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

using Script = std::initializer_list<ScriptedPeer::Steps>;

// The mask is part of the expected request, so a lookup with another mask does not match it.
ScriptedPeer::Steps asks(const WChar* table, int32_t mask = GX_TABLE_METADATA_PRIMARY_KEY) {
  return expects(Command::DbmsTableMetadataGet, table, mask);
}
// The reply for a table that is there: status 0, then its record, which ends in a primary key of
// one column called `key`. Tests use different names for that column to tell which reply an answer
// came from.
ScriptedPeer::Steps tells(const WChar* key) {
  return sends(0, 2, u"db", u"o", u"t", 3, 0, 0, 0, 1, u"pk", key);
}

// A connection to a database in the cloud.
class Cloud : public ScriptedConnection {
 public:
  // The state is filled in by hand where a real connection would learn it from the server. The
  // kind has to be set before the cache is opened, since it selects the cache.
  explicit Cloud(Script script, const WChar* schema = u"PUBLIC", int32_t dbms = kSnowflake)
      : ScriptedConnection(script) {
    state().dbms_id = dbms;
    // With a database and a schema at hand find_names sends nothing, and scripts need to hold only
    // the requests under test. BigQuery does without the schema, which is not looked up there.
    state().databases.current = u"GIS";
    state().default_schema = schema;
    state().column_names = {128, 128};
    EXPECT_EQ(GXS_cdw_mdcache_open(handle()), 0);
  }
  // The name of the first column of the key, or the status.
  std::string key_of(const WChar* table, int32_t mask = GX_TABLE_METADATA_PRIMARY_KEY) {
    GX_TABLE_METADATA* made = nullptr;
    EXPECT_EQ(GX_table_metadata_create(&made), 0);
    const int32_t status = GX_table_metadata_getW(handle(), table, mask, made);
    // A failure comes out as its number, so "-37" in the tests is GXE_TABLE_NOT_FOUND. The key
    // column is read only after a status of 0.
    const std::string key =
        status ? std::to_string(status) : narrow(view(made->pk_columns[0])).value_or("");
    GX_table_metadata_free(made);
    return key;
  }
};

class MetadataCache : public testing::Test {
 protected:
  void SetUp() override { TearDown(); }
  void TearDown() override {
    // Clearing reaches only the cache of the connection's own kind, so it takes one connection for
    // each kind that the tests use.
    for (const int32_t dbms : {kSnowflake, kBigquery}) {
      Cloud any({}, u"", dbms);
      EXPECT_EQ(GX_connection_clear_metadata_cache(any.handle()), 0);
    }
  }
};

// Four lookups by two names send only two requests, and the second connection sends none. That a
// table is missing is remembered like any other answer and comes back as the same status.
TEST_F(MetadataCache, OneConnectionKnowsWhatAnotherWasTold) {
  Cloud first({asks(u"t"), tells(u"a"), asks(u"none"), sends(GXE_TABLE_NOT_FOUND)});
  EXPECT_EQ(first.key_of(u"t"), "a");
  EXPECT_EQ(first.key_of(u"t"), "a");
  EXPECT_EQ(first.key_of(u"none"), "-37");
  Cloud second({});
  EXPECT_EQ(second.key_of(u"t"), "a");
  EXPECT_EQ(second.key_of(u"none"), "-37");
}

TEST_F(MetadataCache, ANameMeansAnotherTableElsewhere) {
  Cloud here({asks(u"t"), tells(u"a")});
  EXPECT_EQ(here.key_of(u"t"), "a");
  Cloud schema({asks(u"t"), tells(u"b")}, u"OTHER");
  EXPECT_EQ(schema.key_of(u"t"), "b");
  Cloud user({asks(u"t"), tells(u"c")}), database({asks(u"t"), tells(u"d")}),
      account({asks(u"t"), tells(u"e")});
  // Changing the state after the cache was opened is enough, because the key is put together anew
  // at each lookup.
  user.state().user = u"ben";
  database.state().databases.current = u"ROADS";
  account.state().opened_with = std::make_unique<OpenedWith>();
  account.state().opened_with->instance = u"kob:snowflake:second.account";
  EXPECT_EQ(user.key_of(u"t"), "c");
  EXPECT_EQ(database.key_of(u"t"), "d");
  EXPECT_EQ(account.key_of(u"t"), "e");
  // The other answers were kept beside this one under keys of their own, so it is still there
  // without a second request.
  EXPECT_EQ(here.key_of(u"t"), "a");
}

// All three spellings come down to the bare name T, as does the reader's own t. The rename has T
// only as the new name, so that one must be forgotten too.
TEST_F(MetadataCache, AChangeIsSeenHoweverTheTableIsSpelled) {
  const struct {
    Script script;
    int32_t (*call)(GX_CONNECTION* handle);
  } changes[] = {
      {{expects(Command::TableDeleteForce, u"PUBLIC.\"T\""), sends(0)},
       [](auto c) { return GX_table_delete_forceW(c, u"PUBLIC.\"T\""); }},
      {{expects(Command::TableRename, u"x", u"T"), sends(0)},
       [](auto c) { return GX_table_renameW(c, u"x", u"T"); }},
      {{expects(Command::TableDropColumn, u"public.t", u"n"), sends(0)},
       [](auto c) { return GX_table_drop_columnW(c, u"public.t", u"n"); }},
  };
  for (const auto& [script, call] : changes) {
    Cloud reader({asks(u"t"), tells(u"a"), asks(u"t"), tells(u"b")}), writer(script);
    EXPECT_EQ(reader.key_of(u"t"), "a");
    EXPECT_EQ(call(writer.handle()), 0);
    EXPECT_EQ(reader.key_of(u"t"), "b");
    // Otherwise the reader of the next round would find "b" and never send its first request.
    GX_connection_clear_metadata_cache(reader.handle());
  }
}

// The lookup notes the count of changes, say n, before the server is asked. The invalidation makes
// it n + 1 although there is no entry to drop yet, so the answer is handed to the caller but not
// kept, and the second lookup asks again.
TEST_F(MetadataCache, AnAnswerFromBeforeAChangeIsNotKept) {
  Cloud other({});
  const auto changes = by([&](CHANLSYS*) {  // while the answer is on its way
    return GXS_cdw_mdcache_invalidate_table_metadata(other.handle(), u"t");
  });
  Cloud reader({expects(Command::DbmsTableMetadataGet, u"t", 8, changes), tells(u"a"), asks(u"t"),
                tells(u"b")});
  EXPECT_EQ(reader.key_of(u"t"), "a");
  EXPECT_EQ(reader.key_of(u"t"), "b");
}

TEST_F(MetadataCache, WhatATransactionChangesIsToldToNobodyBeforeItsEnd) {
  for (const Command end : {Command::CommitTransaction, Command::RollbackTransaction}) {
    Cloud writer({expects(Command::BeginTransaction), sends(0),
                  expects(Command::TableDeleteForce, u"t"), sends(0), asks(u"t"),
                  sends(GXE_TABLE_NOT_FOUND), expects(end), sends(0)});
    Cloud reader({asks(u"t"), tells(u"a"), asks(u"t"), tells(u"b")});
    EXPECT_EQ(GX_connection_start_transaction(writer.handle()), 0);
    EXPECT_EQ(GX_table_delete_force(writer.handle(), "t"), 0);
    // The writer has changed T in its transaction, so it is sent to the server, and what it hears
    // is not kept.
    EXPECT_EQ(writer.key_of(u"t"), "-37");
    // The reader still sees the table from before the change, and this answer is kept.
    EXPECT_EQ(reader.key_of(u"t"), "a");
    EXPECT_EQ(end == Command::CommitTransaction
                  ? GX_connection_commit_transaction(writer.handle())
                  : GX_connection_rollback_transaction(writer.handle()),
              0);
    // Either end of the transaction drops the answers for T, a rollback as well as a commit, so
    // the reader has to ask again.
    EXPECT_EQ(reader.key_of(u"t"), "b");
    // The writer's script has no request left: its list of changed tables is empty again, and it
    // shares the reader's new answer.
    EXPECT_EQ(writer.key_of(u"t"), "b");
    GX_connection_clear_metadata_cache(reader.handle());
  }
}

// The three connections differ only in the password they were opened with, which goes into the
// cache key as a signature. Whom a connection acts for is another part of the key.
TEST_F(MetadataCache, UsersAreToldApartByTheirKeysAndByWhomTheyActFor) {
  const auto open_with = [](const Cloud& cloud, const char* key) {
    cloud.state().opened_with = std::make_unique<OpenedWith>();
    cloud.state().opened_with->packed_password = password::pack(key, password::kAes).value();
  };
  Cloud anna({asks(u"t"), tells(u"a")}, u"", kBigquery), again({}, u"", kBigquery);
  Cloud ben({asks(u"t"), tells(u"b"), expects(Command::SwitchToProxySession, 2, u"eva", 1, 0, 1),
             sends(0), asks(u"t"), tells(u"e"), expects(Command::IsConnectionAdmin), sends(0),
             expects(Command::RestorePrimarySession), sends(0)},
            u"", kBigquery);
  open_with(anna, "key of anna");
  open_with(again, "key of anna");
  open_with(ben, "key of ben");
  EXPECT_EQ(anna.key_of(u"t"), "a");
  EXPECT_EQ(again.key_of(u"t"), "a");
  EXPECT_EQ(ben.key_of(u"t"), "b");

  // The script expects a question about this after the switch, so the 1 remembered here must not
  // be taken for the proxy user's.
  int32_t is_admin = ben.state().is_admin = 1;
  EXPECT_EQ(GX_connection_switch_to_proxy_session(ben.handle(), "eva", "", nullptr, 0, ""), 0);
  EXPECT_EQ(ben.key_of(u"t"), "e");
  EXPECT_EQ(GX_connection_is_admin(ben.handle(), &is_admin), 0);
  EXPECT_EQ(is_admin, 0);
  EXPECT_EQ(GX_connection_restore_primary_session(ben.handle()), 0);
  // Back in the primary session the key is the earlier one, and "b" is found without a request.
  EXPECT_EQ(ben.key_of(u"t"), "b");
}

// Kept with mask 0x14, an answer serves 0x10 and 0x4, whose bits it has, but not 0x8. The
// backquotes in the name make no difference to BigQuery's key.
TEST_F(MetadataCache, OnlyWhatWasAskedForIsKnown) {
  GX_COLUMN_METADATA* column = nullptr;
  GX_TABLE_METADATA *told = nullptr, *found = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&column), 0);
  ASSERT_EQ(GX_table_metadata_create(&told), 0);
  ASSERT_EQ(GX_column_metadata_set_default_value(column, 0, "x"), 0);
  column->precision = 10;
  column->decimal_digits = 2;
  const GX_COLUMN_METADATA* columns[] = {column};
  ASSERT_EQ(GX_table_metadata_set_columns(told, 1, columns), 0);

  Cloud cloud({}, u"", kBigquery);
  GX_CONNECTION* const handle = cloud.handle();
  const auto knows = [&](const WChar* table, int32_t mask) {
    int32_t is_known = 0;
    // The record of the last call stays in `found` for the checks that follow, and each new call
    // needs an empty one.
    GX_table_metadata_free(found);
    EXPECT_EQ(GX_table_metadata_create(&found), 0);
    EXPECT_EQ(GXS_cdw_mdcache_get_table_metadata(handle, table, mask, found, &is_known), 0);
    return is_known == 1;
  };
  EXPECT_FALSE(knows(u"d.t", 0x4));
  EXPECT_EQ(GXS_cdw_mdcache_put_table_metadata(handle, u"`d`.`t`", told, 0x14, 1), 0);
  EXPECT_FALSE(knows(u"d.t", 0x8));
  EXPECT_TRUE(knows(u"d.t", 0x10));
  EXPECT_TRUE(knows(u"d.t", 0x4));
  ASSERT_TRUE(found->columns);
  EXPECT_EQ(view(found->columns->default_value), u"x");
  EXPECT_EQ(found->columns->precision, 10);
  GX_table_metadata_free(found);
  GX_table_metadata_free(told);
  GX_column_metadata_free(column);
}

// The script has a single request. The first round gets minx 1.0 from the server; the second gets
// type, srid and dimensions from the cache, with an empty extent.
TEST_F(MetadataCache, WhereShapesReachIsNotKept) {
  Cloud cloud({expects(Command::TableGetShapeType, u"t", u"shape"),
               sends(0, 8, 4326, 1, 2, 3, 1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0)});
  cloud.state().release.release = 109000;
  for (const double minx : {1.0, GX_EMPTY_MIN}) {
    int32_t type = 0, srid = 0, srid_type = 0, dims = 0, index_dims = 0;
    GX_ENVELOPE e{};
    GX_ZM_RANGE range{};
    EXPECT_EQ(GX_table_get_shape_propertiesW(cloud.handle(), u"t", u"shape", &type, &srid,
                                             &srid_type, &dims, &index_dims, &e, &range),
              0);
    EXPECT_EQ(type, 8);
    EXPECT_EQ(srid, 4326);
    EXPECT_EQ(dims, 2);
    EXPECT_EQ(e.minx, minx);
  }
}

TEST_F(MetadataCache, LifespansCountFromTheFirstConnection) {
  // The lifespans in force stay until the last connection closes with this variable set, and its
  // value does not matter. Opening and closing one here lets the next connection read them anew.
  environment::set("KOBCDWMDCACHECLEARIFNOCONNS", "0");
  { Cloud last({}); }
  environment::set("KOBCDWMDCACHECREATELIFESPAN", "-1");
  {
    Cloud cloud({asks(u"t"), tells(u"a"), asks(u"t"), tells(u"b"), asks(u"none"),
                 sends(GXE_TABLE_NOT_FOUND)});
    EXPECT_EQ(cloud.key_of(u"t"), "a");
    EXPECT_EQ(cloud.key_of(u"t"), "b");
    // Only answers for tables that are there are switched off, so the second lookup of a missing
    // one is served from the cache.
    EXPECT_EQ(cloud.key_of(u"none"), "-37");
    EXPECT_EQ(cloud.key_of(u"none"), "-37");
  }
  environment::unset("KOBCDWMDCACHECREATELIFESPAN");
  // Closing the last connection has emptied the cache, so "none" is asked for again, and with the
  // usual lifespan back its answer is kept.
  Cloud cloud({asks(u"none"), tells(u"a")});
  EXPECT_EQ(cloud.key_of(u"none"), "a");
  EXPECT_EQ(cloud.key_of(u"none"), "a");
  environment::unset("KOBCDWMDCACHECLEARIFNOCONNS");
}

}  // namespace
}  // namespace kob

#include "base/protocol/query_record.h"

#include <gmock/gmock.h>

#include <list>

#include "base/protocol/construct_record.h"
#include "base/protocol/release_query.h"
#include "base/protocol/table_record.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
constexpr Releases kNow{}, k91{92006, 89102}, k30{103002, 89312, 1};

// A query with something in every part.
class QueryRecord : public testing::Test {
 protected:
  QueryRecord() {
    q_.num_columns = 2, q_.columns = names_;
    q_.construct = &construct_;
    construct_ = {1, names_, text(u"width > 3")};
    q_.query_type = GX_QUERYTYPE_JSF;
    q_.by_clause = text(u" ORDER BY größe");
    q_.num_hints = 1, q_.hints = names_;
    q_.entity_type = 8;
    q_.num_xpath_exprs = 2;
    q_.xpath_exprs = q_.xpath_tables = q_.xpath_columns = names_;
    q_.num_doc_properties = 1;
    q_.doc_properties = &property_;
    q_.doc_property_tables = q_.doc_property_columns = names_ + 1;
    q_.num_markers = 1, q_.markers = &marker_;
    q_.keyset = &keyset_;
    keyset_.keyset_id = 4;
    put(keyset_.target_column, u"id");
    q_.prefixclause = text(u"WITH x");
    q_.from_info.num_joins = 1, q_.from_info.joins = &join_;
    join_.left = &table_;
    join_.join_type = 5;
    table_.name = names_[0];
    put(table_.alias, u"r");
    q_.has_pagination = 1, q_.offset = 1LL << 33, q_.limit = 10;
    put(q_.branch_join.primary_table, u"roads");
    q_.branch_join.num_tables = 1, q_.branch_join.tables = &branch_;
    put(branch_.join_column, u"road_id");
    q_.fulltext_queries = text(u"main street");
  }

  WChar* text(const std::u16string& text) { return texts_.emplace_back(text).data(); }
  GX_QUERYINFO cross(ChannelPair& pair) {
    GX_QUERYINFO read{};
    EXPECT_EQ(pair.exchange([&] { return CH_write_query_info(pair.client, &q_); },
                            [&] { return CH_read_query_info(pair.server, &read); }),
              GXE_SUCCESS);
    return read;
  }

  std::list<std::u16string> texts_;
  WChar* names_[2] = {text(u"db.me.roads"), text(u"width")};
  GX_SQL_CONSTRUCT construct_{};
  int32_t property_ = 7;
  GX_INPUT_DESC marker_{7, 8, 2};
  GX_QUERY_KEYSET keyset_{};
  GX_QUERYTABLE table_{};
  GX_QUERY_JOIN join_{};
  GX_BRANCH_JOIN_TABLE branch_{};
  GX_QUERYINFO q_{};
};

TEST_F(QueryRecord, CrossesWhole) {
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_QUERYINFO read = cross(pair);
    EXPECT_EQ(view(read.columns[1]), u"width");
    EXPECT_EQ(view(read.construct->tables[0]), u"db.me.roads");
    EXPECT_EQ(view(read.construct->where), u"width > 3");
    EXPECT_EQ(view(read.by_clause), u" ORDER BY größe");
    EXPECT_EQ(view(read.hints[0]), u"db.me.roads");
    EXPECT_EQ(read.entity_type, 8);
    // Properties travel as XPath entries, and come back as what they were.
    EXPECT_EQ(read.num_xpath_exprs, 2);
    ASSERT_EQ(read.num_doc_properties, 1);
    EXPECT_EQ(read.doc_properties[0], 7);
    EXPECT_EQ(view(read.doc_property_tables[0]), u"width");
    EXPECT_EQ(read.markers[0].size, 8);
    EXPECT_EQ(read.keyset->keyset_id, 4);
    EXPECT_EQ(view(read.keyset->target_column), u"id");
    EXPECT_EQ(view(read.prefixclause), u"WITH x");
    EXPECT_EQ(view(read.from_info.joins[0].left->alias), u"r");
    EXPECT_EQ(read.from_info.joins[0].right, nullptr);
    EXPECT_EQ(read.offset, 1LL << 33);
    EXPECT_EQ(read.limit, 10);
    EXPECT_EQ(read.branch_join.num_tables, kind == CH_KIND_XDR ? 0 : 1);
    EXPECT_EQ(view(read.fulltext_queries), u"main street");
    release(read);
  }
  EXPECT_EQ(q_.num_xpath_exprs, 2);  // the caller's record stays as it was
}

TEST_F(QueryRecord, LeavesOutWhatThePeerDoesNotKnow) {
  const struct {
    Releases releases;
    bool keyset, joins, pagination;
  } cases[] = {{{92006, 89102}, false, false, false},
               {{101004, 89303}, true, false, false},
               {{101005, 89304}, true, true, false},
               {{103004, 89312}, true, true, false},
               {{103005, 89313}, true, true, true}};
  for (int32_t kind : kKinds) {
    for (const auto& c : cases) {
      ChannelPair pair(kind, c.releases);
      GX_QUERYINFO read = cross(pair);
      EXPECT_EQ(read.num_doc_properties, 1);
      EXPECT_EQ(view(read.by_clause), u" ORDER BY größe");
      EXPECT_EQ(read.num_markers, 1);
      EXPECT_EQ(read.keyset != nullptr, c.keyset);
      EXPECT_EQ(read.from_info.num_joins, c.joins);
      EXPECT_EQ(read.has_pagination, c.pagination);
      release(read);
    }
  }
}

TEST_F(QueryRecord, TraversalsCross) {
  GX_QUERY_TELCO telco{};
  telco.num_junctions = 2, telco.junctions = names_;
  telco.num_guids = 1, telco.guids = text(u"('{1}')");
  telco.direction = 2, telco.jjassociation = 1;
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    q_.query_type = GX_QUERYTYPE_RECURSIVE;
    q_.root_filter = text(u"a = 1");
    q_.cte_filter_type = 3;
    GX_QUERYINFO recursive = cross(pair);
    EXPECT_EQ(view(recursive.root_filter), u"a = 1");
    EXPECT_EQ(recursive.traversal_field1, nullptr);
    EXPECT_EQ(recursive.cte_filter_type, 3);
    release(recursive);

    q_.query_type = GX_QUERYTYPE_TELCO;
    q_.telco = &telco;
    GX_QUERYINFO walk = cross(pair);
    EXPECT_EQ(walk.root_filter, nullptr);
    EXPECT_EQ(walk.telco->associations, nullptr);
    EXPECT_EQ(view(walk.telco->junctions[1]), u"width");
    EXPECT_EQ(view(walk.telco->guids), u"('{1}')");
    EXPECT_EQ(walk.telco->direction, 2);
    EXPECT_EQ(walk.telco->jjassociation, 1);
    release(walk);
  }
}

// More than a reader takes is not sent: the sender goes on, and knows why.
TEST_F(QueryRecord, HasNoMoreThanAReaderTakes) {
  std::vector<WChar*> names(65537, names_[1]);
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_QUERYINFO query = q_;
    query.columns = names.data();
    query.num_columns = 65537;
    EXPECT_EQ(CH_write_query_info(pair.client, &query), GXE_INVALID_PARAMETER);
    const GX_SQL_CONSTRUCT construct{65537, names.data(), nullptr};
    EXPECT_EQ(CH_write_construct(pair.client, &construct), GXE_INVALID_PARAMETER);
    GX_QUERYINFO read = cross(pair);
    release(read);
  }
}

// Counts are the peer's, and so is a query that ends anywhere.
TEST_F(QueryRecord, SurvivesAPeerThatLies) {
  ChannelPair source(CH_KIND_XDR);
  const std::string whole =
      source.records([&] { return CH_write_query_info(source.client, &q_); })[0];
  testing::internal::CaptureStderr();  // every text that is refused says so
  for (size_t at = 0; at + 4 <= whole.size(); at += 4) {
    for (int32_t lie : {-1, 0x7FFFFFFF, 70000}) {
      std::string bytes = whole;
      bytes.replace(at, 4, Bytes().xdr(lie).str());
      ChannelPair pair(CH_KIND_XDR);
      CH_write_block(pair.client, bytes.data(), static_cast<uint32_t>(bytes.size()));
      CH_flush(pair.client);
      pair.close_client_end();
      GX_QUERYINFO read{};
      CH_read_query_info(pair.server, &read);
      if (!read.construct) read.construct = static_cast<GX_SQL_CONSTRUCT*>(calloc(1, 24));
      release(read);
    }
  }
  testing::internal::GetCapturedStderr();
}

TEST(ConstructRecord, CrossesInEveryLayout) {
  WChar name[] = u"db.me.roads", where[] = u"größe = 1", empty[] = u"";
  WChar* names[] = {name};
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91, k30}) {
      for (WChar* clause : {where, empty, static_cast<WChar*>(nullptr)}) {
        const GX_SQL_CONSTRUCT written{clause ? 1 : 0, names, clause};
        ChannelPair pair(kind, releases);
        GX_SQL_CONSTRUCT read{};
        ASSERT_EQ(pair.exchange(
                      [&] { return CH_write_construct(pair.client, clause ? &written : nullptr); },
                      [&] { return CH_read_construct(pair.server, &read); }),
                  GXE_SUCCESS);
        ASSERT_EQ(read.num_tables, clause ? 1 : 0);
        if (clause) EXPECT_EQ(view(read.tables[0]), u"db.me.roads");
        EXPECT_EQ(view(read.where), view(clause));
        // Within a process an empty text is none.
        EXPECT_EQ(read.where != nullptr, clause && (*clause || kind == CH_KIND_XDR));
        free(read.tables);
        free(read.where);
      }
    }
  }
  WChar short_where[] = u"a=1";
  const GX_SQL_CONSTRUCT written{0, nullptr, short_where};
  const auto record = [&](const Releases& releases) {
    ChannelPair pair(CH_KIND_XDR, releases);
    return pair.records([&] { return CH_write_construct(pair.client, &written); })[0];
  };
  EXPECT_EQ(record(kNow), Bytes().xdr(0).xdr(4).text("a=1", 4).str());
  EXPECT_EQ(record(k91), Bytes().xdr(0).xdr(5).text("a=1", 8).str());
  EXPECT_EQ(record(k30), Bytes().xdr(0).xdr(4).xdr('a').xdr('=').xdr('1').xdr(0).str());
}

}  // namespace
}  // namespace kob

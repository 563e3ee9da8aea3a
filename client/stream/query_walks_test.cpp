/*
 * Checks how a GX_QUERYINFO takes up recursive walks, telco walks and branch joins through the C
 * functions: which SQL text and query type it then holds, and which arguments are refused with
 * which status. The QueryWalks fixture gives each test a new record in q_, and set_root() and
 * set_telco() fill in the arguments that don't vary. Within a test the calls build on what earlier
 * ones left in the record, so their order matters.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "client/stream/query_info.h"
#include "kob.h"

namespace kob {
namespace {

// With its braces and hyphens this has 38 units and is accepted; long_guid below adds one more and
// is refused.
const Text kGuid = u"{01234567-89AB-CDEF-0123-456789ABCDEF}";

class QueryWalks : public testing::Test {
 protected:
  QueryWalks() { GX_queryinfo_create(&q_); }
  ~QueryWalks() override { GX_queryinfo_free(q_); }

  int32_t set_root(const WChar* field, std::vector<const WChar*> guids, int32_t filter_type = 0,
                   const WChar* analytic_filter = nullptr) {
    return GX_queryinfo_set_cte_root_filter(nullptr, q_, field, guids.data(),
                                            static_cast<int32_t>(guids.size()), u"a = 1",
                                            filter_type, analytic_filter);
  }
  int32_t set_telco(std::vector<const WChar*> associations, std::vector<const WChar*> junctions,
                    std::vector<const WChar*> guids, int32_t direction) {
    const WChar* edge = u"lines";
    return GX_queryinfo_set_telco_traversal_filter(
        nullptr, q_, static_cast<int32_t>(associations.size()), associations.data(),
        static_cast<int32_t>(junctions.size()), junctions.data(), 1, &edge,
        static_cast<int32_t>(guids.size()), guids.data(), direction, 1, 1, u"");
  }

  GX_QUERYINFO* q_ = nullptr;
};

// The field name goes into the SQL text as it stands, and each GUID between single quotes, so both
// are held to strict forms. Two GUIDs give globalid IN ('{...}','b').
TEST_F(QueryWalks, BeginAtRootRows) {
  ASSERT_EQ(set_root(u"globalid", {kGuid.c_str(), u"b"}), GXE_SUCCESS);
  EXPECT_EQ(view(q_->root_guids), u"globalid IN ('" + kGuid + u"','b')");
  EXPECT_EQ(view(q_->root_filter), u"a = 1");
  EXPECT_EQ(q_->query_type, GX_QUERYTYPE_RECURSIVE);
  const Text long_guid = kGuid + u"x";
  // Each row spoils one argument of a call that would otherwise pass. The last one asks for filter
  // type 1 while set_root() passes its default null as the analytic filter.
  const struct {
    const WChar* field;
    const WChar* guid;
    int32_t filter_type, status;
  } refused[] = {
      {nullptr, u"b", 0, GXE_INVALID_PARAMETER},
      {u"", u"b", 0, GXE_INVALID_PARAMETER},
      {u"1=1 OR id", u"b", 0, GXE_INVALID_PARAMETER},
      {u"\"id\" IS NULL OR \"id\"", u"b", 0, GXE_INVALID_PARAMETER},
      {u"id", nullptr, 0, GXE_NULL_POINTER},
      {u"id", u"", 0, GXE_INVALID_PARAMETER},
      {u"id", long_guid.c_str(), 0, GXE_INVALID_PARAMETER},
      {u"id", u"b'", 0, GXE_INVALID_PARAMETER},
      {u"id", u"b\\", 0, GXE_INVALID_PARAMETER},
      {u"id", u"b", 1, GXE_NULL_POINTER},
  };
  for (const auto& c : refused)
    EXPECT_EQ(set_root(c.field, {c.guid}, c.filter_type), c.status) << &c - refused;
  // The refused calls have left the first root untouched, and the filter type is still 0 although
  // the last of them passed 1.
  EXPECT_EQ(view(q_->root_guids), u"globalid IN ('" + kGuid + u"','b')");
  EXPECT_EQ(q_->cte_filter_type, 0);
  ASSERT_EQ(set_root(u"t.\"global id\"", {u"b"}, 2, u"sum(a) > 3"), GXE_SUCCESS);
  EXPECT_EQ(view(q_->root_guids), u"t.\"global id\" IN ('b')");
  EXPECT_EQ(view(q_->root_analytic_filter), u"sum(a) > 3");
}

TEST_F(QueryWalks, NeedBothFields) {
  const WChar* column = u"id";
  // One field of the two is accepted, but the query only becomes recursive with the next call,
  // which gives both.
  ASSERT_EQ(GX_queryinfo_set_cte_traversal_filter(q_, u"x", nullptr, u"a"), GXE_SUCCESS);
  EXPECT_EQ(q_->query_type, GX_QUERYTYPE_JSFA);
  ASSERT_EQ(GX_queryinfo_set_cte_traversal_filter(q_, u"x", u"y", u"a"), GXE_SUCCESS);
  EXPECT_EQ(q_->query_type, GX_QUERYTYPE_RECURSIVE);
  // Columns and tables come first, so that the root filter is the one thing that lies between the
  // answers -1 and 1.
  ASSERT_EQ(GX_queryinfo_set_columnsW(q_, 1, &column), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tablesW(q_, 1, &column, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GXS_query_info_is_prepared(q_), -1);
  ASSERT_EQ(set_root(u"id", {u"b"}), GXE_SUCCESS);
  EXPECT_EQ(GXS_query_info_is_prepared(q_), 1);
  // With the second field null the first is not kept either, even though x was passed.
  ASSERT_EQ(GX_queryinfo_set_cte_traversal_filter(q_, u"x", nullptr, nullptr), GXE_SUCCESS);
  EXPECT_EQ(q_->traversal_field1, nullptr);
  EXPECT_EQ(q_->traversal_field2, nullptr);
}

// A walk that is refused leaves the one of before.
TEST_F(QueryWalks, GoThroughTelcoNetworks) {
  const Text longest(420, u'j'), too_long(421, u'j');
  ASSERT_EQ(set_telco({}, {u"poles", longest.c_str()}, {u"a", u"b"}, 0), GXE_SUCCESS);
  const GX_QUERY_TELCO* telco = q_->telco;
  EXPECT_EQ(q_->query_type, GX_QUERYTYPE_TELCO);
  EXPECT_STREQ(telco->tag, "QtT");
  EXPECT_EQ(telco->num_associations, 0);
  EXPECT_EQ(view(telco->junctions[1]), longest);
  EXPECT_EQ(view(telco->guids), u"('a','b')");
  EXPECT_EQ(telco->direction, 1);
  EXPECT_EQ(telco->trailing, nullptr);
  // {nullptr} is a list with one null name, while {} is a list of none, which associations may be
  // but junctions may not.
  const struct {
    std::vector<const WChar*> associations, junctions, guids;
    int32_t direction, status;
  } refused[] = {
      {{nullptr}, {u"poles"}, {u"a"}, 0, GXE_NULL_POINTER},
      {{too_long.c_str()}, {u"poles"}, {u"a"}, 0, GXE_INVALID_PARAMETER},
      {{}, {}, {u"a"}, 0, GXE_NULL_POINTER},
      {{}, {u"poles"}, {u"a", u"'"}, 0, GXE_INVALID_PARAMETER},
      {{}, {u"poles"}, {u"a"}, 2, GXE_INVALID_PARAMETER},
  };
  for (const auto& c : refused) {
    EXPECT_EQ(set_telco(c.associations, c.junctions, c.guids, c.direction), c.status)
        << &c - refused;
    EXPECT_EQ(q_->telco, telco);
  }
  const WChar* name = u"a";
  EXPECT_EQ(GX_queryinfo_set_telco_traversal_filter(nullptr, q_, -1, &name, 1, &name, 1, &name, 1,
                                                    &name, 0, 0, 0, nullptr),
            GXE_INVALID_PARAMETER);
  // Directions are stored one higher than they are passed: 0 became 1 above and 1 becomes 2 here,
  // while 2 was refused.
  ASSERT_EQ(set_telco({u"links"}, {u"poles"}, {u"a"}, 1), GXE_SUCCESS);
  EXPECT_EQ(view(q_->telco->associations[0]), u"links");
  EXPECT_EQ(q_->telco->direction, 2);
}

TEST_F(QueryWalks, JoinTablesWithBranches) {
  GX_BRANCHJOIN* branch = nullptr;
  ASSERT_EQ(GX_branchjoin_create(&branch), GXE_SUCCESS);
  // Names at their limits: 419 units for the primary table and 128 for a column pass, and one more
  // of either is refused.
  const Text name(419, u't'), column(128, u'c');
  EXPECT_EQ(GX_branchjoin_set_primary_table(branch, (name + u"t").c_str(), nullptr),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_branchjoin_set_primary_table(branch, name.c_str(), u"a = 1"), GXE_SUCCESS);
  EXPECT_EQ(GX_branchjoin_add_join_table(branch, u"t", (column + u"c").c_str(), u"c"),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_branchjoin_add_join_table(branch, u"t", column.c_str(), u"c"), GXE_SUCCESS);
  ASSERT_EQ(GX_branchjoin_add_join_table(branch, u"u", u"d", u"e"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_branchjoin(q_, branch), GXE_SUCCESS);
  // The caller's join is changed and then freed to show that the query holds a copy of its own,
  // which must still have the old names.
  ASSERT_EQ(GX_branchjoin_set_primary_table(branch, u"p", u""), GXE_SUCCESS);
  EXPECT_EQ(branch->primary_where, nullptr);
  GX_branchjoin_free(branch);
  const GX_BRANCHJOIN& copy = q_->branch_join;
  EXPECT_EQ(view(copy.primary_table), name);
  EXPECT_EQ(view(copy.primary_where), u"a = 1");
  ASSERT_EQ(copy.num_tables, 2);
  EXPECT_EQ(view(copy.tables[0].primary_column), column);
  EXPECT_EQ(view(copy.tables[1].join_column), u"e");
  EXPECT_EQ(GX_queryinfo_set_branchjoin(q_, &copy), GXE_BAD_BRANCHJOIN);  // it has no tag
  ASSERT_EQ(GX_queryinfo_set_branchjoin(q_, nullptr), GXE_SUCCESS);
  EXPECT_EQ(copy.num_tables, 0);
}

}  // namespace
}  // namespace kob

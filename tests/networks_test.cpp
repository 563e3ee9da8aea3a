// Queries that go from row to row: the pipes behind a valve.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "tests/support/places.h"

namespace {

using Ids = std::set<int32_t>;

struct Pipe {
  int32_t id, from, to;
  bool is_open;
};

class Networks : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    for (const char* column : {"guid uuid", "from_node integer", "to_node integer", "open integer"})
      ASSERT_EQ(run((std::string("ALTER TABLE places ADD COLUMN ") + column).c_str()), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_create(&query_), GXE_SUCCESS);
    const char *column = "id", *table = "places", *alias = "p";
    ASSERT_EQ(GX_queryinfo_set_columns(query_, 1, &column), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, &table, &alias), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_queryinfo_free(query_);
    Places::TearDown();
  }

  // Each pipe lies at x = its id.
  void lay(const Pipe& pipe) {
    const std::string id = std::to_string(pipe.id);
    insert(pipe.id, ("POINT (" + id + " 1)").c_str());
    ASSERT_EQ(run(("UPDATE places SET guid = '" + guid_of(pipe.id) + "', from_node = " +
                   std::to_string(pipe.from) + ", to_node = " + std::to_string(pipe.to) +
                   ", open = " + std::to_string(pipe.is_open) + " WHERE id = " + id)
                      .c_str()),
              GXE_SUCCESS);
    pipes_.push_back(pipe);
  }
  void begin_at(int32_t pipe, const WChar* filter = nullptr) {
    const std::string text = guid_of(pipe);
    const std::u16string guid(text.begin(), text.end());
    const WChar* guids = guid.c_str();
    ASSERT_EQ(
        GX_queryinfo_set_cte_root_filter(handle_, query_, u"guid", &guids, 1, filter, 0, nullptr),
        GXE_SUCCESS);
  }
  static std::string guid_of(int32_t pipe) {
    const std::string number = std::to_string(pipe);
    return "{00000000-0000-4000-8000-" + std::string(12 - number.size(), '0') + number + "}";
  }
  void go(const WChar* filter = nullptr) {
    ASSERT_EQ(GX_queryinfo_set_cte_traversal_filter(query_, u"to_node", u"\"from_node\"", filter),
              GXE_SUCCESS);
  }

  int32_t define() { return GX_stream_query_with_info(stream_, query_); }
  Ids found() {
    Ids ids;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int32_t id = 0;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      EXPECT_TRUE(ids.insert(id).second);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return ids;
  }
  Ids ask() {
    EXPECT_EQ(define(), GXE_SUCCESS);
    return found();
  }

  std::vector<Pipe> pipes_;
  GX_QUERYINFO* query_ = nullptr;
};

//  1 --- 2 --- 3 --- 4        7 is a pipe of another network
//         \        /
//          6 --- 5
TEST_F(Networks, FindWhatLiesBehind) {
  for (const Pipe& pipe :
       {Pipe{1, 10, 20, true}, Pipe{2, 20, 30, true}, Pipe{3, 30, 40, true}, Pipe{4, 40, 50, false},
        Pipe{5, 40, 60, true}, Pipe{6, 60, 30, true}, Pipe{7, 70, 80, true}})
    lay(pipe);
  begin_at(2);
  go();
  EXPECT_EQ(ask(), (Ids{2, 3, 4, 5, 6}));
  go(u"open = 1 -- those");
  EXPECT_EQ(ask(), (Ids{2, 3, 5, 6}));
  begin_at(2, u"p.open = 0");
  EXPECT_EQ(ask(), Ids{});
  const char *table = "places", *alias = "p";
  ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, &table, nullptr), GXE_SUCCESS);
  begin_at(2, u"places.open = 1");
  EXPECT_EQ(ask(), (Ids{2, 3, 5, 6}));
  ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, &table, &alias), GXE_SUCCESS);
  begin_at(1);
  // All else works on the rows of the walk.
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "id <> 2 OR id = 7"), GXE_SUCCESS);
  EXPECT_EQ(ask(), (Ids{1, 3, 5, 6}));
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY id DESC"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_pagination_clause(query_, 1, 2), GXE_SUCCESS);
  EXPECT_EQ(ask(), (Ids{3, 5}));
}

// A loop of single questions finds the rows that one query finds, over rings, in a window, too.
TEST_F(Networks, FindWhatALoopFinds) {
  std::mt19937 random(5);
  for (int32_t id = 1; id <= 60; ++id)
    lay({id, static_cast<int32_t>(random() % 50), static_cast<int32_t>(random() % 50),
         random() % 8 != 0});
  GX_FILTER_32_A window{};
  strcpy(window.table, "places");
  strcpy(window.column, "shape");
  window.filter_type = GX_SHAPE_FILTER;
  ASSERT_EQ(
      GX_shape_generate_from_text("POLYGON ((10.5 0, 40.5 0, 40.5 2, 10.5 2, 10.5 0))", shape_),
      GXE_SUCCESS);
  window.shape = shape_;
  window.method = SM_AI;
  window.truth = 1;
  size_t most = 0;
  for (int32_t root = 1; root <= 60; root += 7) {
    Ids behind{root}, to_do{root};
    while (!to_do.empty()) {
      const Pipe& pipe = pipes_[to_do.extract(to_do.begin()).value() - 1];
      for (const Pipe& next : pipes_)
        if (next.from == pipe.to && next.is_open && behind.insert(next.id).second)
          to_do.insert(next.id);
    }
    begin_at(root);
    go(u"open = 1");
    EXPECT_EQ(ask(), behind) << root;
    most = std::max(most, behind.size());
    ASSERT_EQ(define(), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &window), GXE_SUCCESS);
    std::erase_if(behind, [](int32_t id) { return id < 11 || id > 40; });
    EXPECT_EQ(found(), behind) << root;
  }
  EXPECT_GT(most, 15u);
}

// A query that can't walk must not find every row. What is refused leaves the open transaction.
TEST_F(Networks, NeverFindAllRowsByMistake) {
  lay({1, 10, 20, true});
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("UPDATE places SET name = 'kept'"), GXE_SUCCESS);
  const auto refused = [&](int32_t status) {
    EXPECT_EQ(define(), status);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  };
  begin_at(1);
  refused(GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_queryinfo_set_cte_traversal_filter(query_, u"to_node", u"nowhere", nullptr), 0);
  refused(GXE_COLUMN_NOT_FOUND);
  for (const WChar* filter :
       {u"1=1) OR (1=1", u"1 /*", u"open = 1; DELETE FROM places", u"(open"}) {
    go(filter);
    refused(GXE_DBMS_ERROR);
    begin_at(1, filter);
    go();
    refused(GXE_DBMS_ERROR);
    begin_at(1);
  }
  GX_QUERYINFO* copy = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&copy), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_duplicate(query_, copy), GXE_SUCCESS);
  std::swap(copy, query_);
  refused(GXE_INVALID_PARAMETER);
  std::swap(copy, query_);
  GX_queryinfo_free(copy);
  ASSERT_EQ(GX_queryinfo_set_cte_attribute_filter(query_, u"name"), GXE_SUCCESS);
  refused(GXE_DBMS_UNSUPPORTED);
  const std::u16string long_name(420, u'j');
  const WChar *name = long_name.c_str(), *guid = u"{1}";
  ASSERT_EQ(GX_queryinfo_set_telco_traversal_filter(handle_, query_, 0, nullptr, 1, &name, 1, &name,
                                                    1, &guid, 0, 0, 0, nullptr),
            GXE_SUCCESS);
  refused(GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
}

TEST_F(Networks, GoThroughTheRowsOfAState) {
  for (const Pipe& pipe : {Pipe{1, 10, 20, true}, Pipe{2, 20, 30, true}, Pipe{3, 40, 50, true}})
    lay(pipe);
  GX_REGINFO* registration = nullptr;
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "places"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", 1), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_get_info(handle_, "places", registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_multiversion(registration, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_alter(handle_, registration), GXE_SUCCESS);
  ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  int64_t id = 0;
  ASSERT_EQ(GX_stateinfo_get_id64(state, &id), GXE_SUCCESS);

  // Somebody leads pipe 2 to pipe 3, at a state of his own.
  ASSERT_EQ(GX_stream_set_state64(stream_, id, 0, 0), GXE_SUCCESS);
  const char* column = "to_node";
  const int32_t node = 40;
  ASSERT_EQ(GX_stream_update_table(stream_, "places", 1, &column, "id = 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &node), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS);
  begin_at(1);
  go();
  ASSERT_EQ(define(), GXE_SUCCESS);
  EXPECT_EQ(found(), (Ids{1, 2, 3}));
  ASSERT_EQ(GX_stream_set_state64(stream_, 0, 0, 0), GXE_SUCCESS);
  EXPECT_EQ(ask(), (Ids{1, 2}));
  GX_reginfo_free(registration);
  GX_stateinfo_free(state);
}

}  // namespace

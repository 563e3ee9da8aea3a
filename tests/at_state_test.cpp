// Every call of a stream does with a table at a state what it does with a plain table that has the
// same rows.
#include <functional>

#include "kob/column_statistics.h"
#include "tests/support/parcels.h"

namespace {

// The fixture keeps two tables side by side: parcels, read and written at the state here_, and
// plain, which holds its rows outright. The helpers turn each outcome into a string, statuses
// included, so a test can compare the two tables by comparing text. The tests share stream_, so a
// helper that defines a call on it replaces what was there before.
class AtState : public kob::test::Parcels {
 protected:
  // The rows of both come about on different ways: some were there before, some are new, changed or
  // gone in one of two states.
  void SetUp() override {
    Parcels::SetUp();
    for (int32_t i = 1; i <= 8; ++i) insert(0, {i, 10.0 * i});
    give_versions();
    // Row 2 changes in both states, so its n goes from 2 to 20 to 22. A reader that stops at the
    // wrong state shows a number that can be told from the right one.
    const int64_t first = edit(0);
    update(first, 2, {20, 200});
    remove(first, 3);
    insert(first, {9, 90});
    here_ = edit(first);
    update(here_, 2, {22, 220});
    // Row 4 takes over the n of row 5, which goes next. A search for n = 5 must therefore give id
    // 4 and not the removed row.
    update(here_, 4, {5, 40});
    remove(here_, 5);
    insert(here_, {10, 100});
    ASSERT_EQ(run("CREATE TABLE plain (id INTEGER PRIMARY KEY, n int32 NOT NULL, place geometry)"),
              0);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(plane_, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "plain", "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK), 0);
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
    const kob::test::Rows rows = read(here_);
    // Eight rows at the start, less 3 and 5, plus 9 and 10. As id:n they are 1:1, 2:22, 4:5, 6:6,
    // 7:7, 8:8, 9:9 and 10:10, and the steps of the tests count on them.
    ASSERT_EQ(rows.size(), 8u);
    static const char* kColumns[] = {"id", "n", "place"};
    GX_SHAPE* point = nullptr;
    GX_shape_create(plane_, &point);
    for (const auto& [id, parcel] : rows) {
      const GX_POINT at{parcel.x, 1};
      GX_shape_generate_point(1, &at, nullptr, nullptr, point);
      GX_stream_insert_table(stream_, "plain", 3, kColumns);
      // The id is written out instead of being left to the table, because the ids have gaps at 3
      // and 5 and both tables must answer to the same ones.
      GX_stream_set_integer(stream_, 1, &id);
      GX_stream_set_integer(stream_, 2, &parcel.n);
      GX_stream_set_shape(stream_, 3, point);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      GX_stream_close(stream_, 1);
    }
    GX_shape_free(point);
    // The registration from the base fixture is used again under the new name. Multiversion is set
    // to 0, which is what makes this table the plain one of the two.
    ASSERT_EQ(GX_reginfo_set_table_name(registration_, "plain"), 0);
    ASSERT_EQ(GX_reginfo_set_multiversion(registration_, 0), 0);
    ASSERT_EQ(GX_registration_create(handle_, registration_), 0);
  }

  // All that is left of the rows, as numbers.
  std::string fetch_all(int columns) {
    // Executes what is defined on the stream, then fetches until a status other than 0 comes. A
    // failed execute skips the loop, so the text is then that status alone.
    std::string all;
    int32_t status = GX_stream_execute(stream_);
    while (!status && !(status = GX_stream_fetch(stream_))) {
      for (int16_t i = 1; i <= columns; ++i) {
        int32_t number = -1;
        const int32_t read = GX_stream_get_integer(stream_, i, &number);
        // A column that can't be read puts its status into the text instead of ending the test, so
        // both tables can also be compared in how they fail.
        all += (read ? "status " + std::to_string(read) : std::to_string(number)) + ' ';
      }
      all += "| ";
    }
    // The last status is part of the result. Thus an ordinary end of the rows differs from a fetch
    // that broke off after the same rows.
    return all + std::to_string(status);
  }
  // Each % in the clause stands for the table's name, so one clause serves both tables. The clause
  // is taken by value because it is changed here and its buffer is handed on as a char*.
  std::string query(const std::string& table, std::vector<const char*> columns, std::string where,
                    const char* second = nullptr) {
    // The search starts anew after each replacement, so a table name with a % in it would keep
    // this loop going for ever.
    for (size_t at; (at = where.find('%')) != where.npos;) where.replace(at, 1, table);
    const char* tables[] = {table.c_str(), second};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = second ? 2 : 1;
    construct.tables = const_cast<char**>(tables);
    construct.where = where.data();
    const int32_t status =
        GX_stream_query(stream_, static_cast<int16_t>(columns.size()), columns.data(), &construct);
    return status ? std::to_string(status) : fetch_all(static_cast<int>(columns.size()));
  }
  std::string contents(const std::string& table) {
    // The state is set here because the caller may have left the stream at state 0, where parcels
    // would show its old rows.
    see(here_);
    return query(table, {"id", "n"}, "id > 0 ORDER BY id");
  }
  // Binds the number as the first parameter and executes. A call that could not be defined is
  // reported as such and nothing is executed, so the two kinds of failure give different texts.
  std::string execute(int32_t defined, int32_t number) {
    if (defined) return "defined " + std::to_string(defined);
    GX_stream_set_integer(stream_, 1, &number);
    return std::to_string(GX_stream_execute(stream_));
  }

  // The filter names a row by id instead of carrying a shape, so the shape itself has to be found
  // in the table, at the state the stream is at.
  static GX_FILTER_A envelope_of(const std::string& table, int64_t row) {
    GX_FILTER_A filter{};
    // std::string::copy writes no terminator. The names end properly only because the filter was
    // zeroed above; for the column, the count of 6 takes in the terminator of the literal.
    table.copy(filter.table, table.size());
    table.copy(filter.id_table, table.size());
    std::copy_n("place", 6, filter.column);
    filter.filter_type = GX_ID_FILTER;
    filter.id = row;
    filter.method = SM_ENVP;
    filter.truth = 1;
    return filter;
  }

  int64_t here_ = 0;
};

TEST_F(AtState, EveryCallDoesAsWithAPlainTable) {
  // The numbers 22, 5 and 9 each meet a row at here_. The number 3 meets none, as row 3 was
  // removed, and the outer names in a later step need such a case.
  ASSERT_EQ(run("CREATE TABLE names (number int32, name int32)"), 0);
  ASSERT_EQ(run("INSERT INTO names VALUES (22, 1), (5, 2), (9, 3), (3, 4)"), 0);
  for (const std::string table : {"parcels", "plain"}) {
    ASSERT_EQ(
        run(("CREATE VIEW some_" + table + " AS SELECT * FROM " + table + " WHERE n > 1").c_str()),
        0);
    // A view on a view: the rows of the state have to come through two levels. At the start this
    // one holds n from 5 to 10, since 1 fails the inner clause and 22 the outer.
    ASSERT_EQ(run(("CREATE VIEW few_" + table + " (number) AS SELECT n FROM some_" + table +
                   " WHERE n < 20")
                      .c_str()),
              0);
  }
  static const char* kNumber[] = {"n"};
  // At here_ the ids 2 and 9 exist, 5 was removed and 77 was never there, so a call with this list
  // meets both present and absent rows.
  const int64_t list[] = {2, 5, 9, 77};
  using Call = std::function<std::string(const std::string& table)>;
  const auto text = [](int32_t status) { return std::to_string(status); };
  // The order matters: the steps up to the joins only read, the later ones write, and each write
  // stays for the steps after it. A new step in between can change what those below find.
  const Call calls[] = {
      [&](auto& t) {
        return query(t, {"count(*)", "max(n)", "min(id)"}, "");
      },
      [&](auto& t) { return query(t, {"id"}, "n = (SELECT max(n) FROM %)"); },
      [&](auto& t) {  // with an expression of the caller's own
        const std::string prefix = "WITH few AS (SELECT max(n) AS m FROM " + t + ")";
        const char *columns[] = {"id", "m"}, *tables[] = {t.c_str(), "few"};
        GX_QUERYINFO* info = nullptr;
        GX_queryinfo_create(&info);
        GX_queryinfo_set_columns(info, 2, columns);
        GX_queryinfo_set_tables(info, 2, tables, nullptr);
        GX_queryinfo_set_prefixclause(info, prefix.c_str());
        GX_queryinfo_set_where_clause(info, "n = m");
        const int32_t status = GX_stream_query_with_info(stream_, info);
        GX_queryinfo_free(info);
        return status ? text(status) : fetch_all(2);
      },
      [&](auto& t) {
        // The table is named with its schema here, both in front of a column and in the subquery,
        // so a bare name is not the only form that has to lead to the rows of the state.
        const std::string schema = kob::test::TestStore::is_sqlite() ? "main." : "public.",
                          where = schema + "%.n = (SELECT max(o.n) FROM " + schema + "% o)";
        return query(t, {"id"}, where);
      },
      [&](auto& t) {
        return query(t, {"id", "name"}, "%.n = names.number ORDER BY id", "names");
      },
      [&](auto& t) {
        return query(t, {"n", "count(*)"}, "n > 2 GROUP BY n ORDER BY n DESC");
      },
      [&](auto& t) {
        return query("some_" + t, {"id", "n"}, "id > 0 ORDER BY id");
      },
      [&](auto& t) { return query("few_" + t, {"number"}, "number > 0 ORDER BY 1"); },
      [&](auto& t) {
        // Gives the ids 4, 6, 7, 8 and 9, whose n runs from 5 to 9. Row 1 would join them if the
        // old n = 2 of row 2 still showed through in the inner table.
        return query(t, {"id"}, "EXISTS (SELECT 1 FROM % o WHERE o.n = %.n + 1) ORDER BY 1");
      },
      [&](auto& t) {
        std::string all;
        // The range takes in 0, the gaps at 3 and 5, and 11 and 12 past the last row, so the
        // status for an absent row is compared as well.
        for (int64_t id = 0; id <= 12; ++id) {
          int32_t number = 0;
          all += text(GX_stream_fetch_row64(stream_, t.c_str(), id, 1, kNumber));
          GX_stream_get_integer(stream_, 1, &number);
          all += ":" + text(number) + " ";
          GX_stream_close(stream_, 0);
        }
        return all;
      },
      [&](auto& t) {
        GX_QUERYINFO* info = nullptr;
        GX_STATS* stats = nullptr;
        const char* tables[] = {t.c_str()};
        GX_queryinfo_create(&info);
        GX_queryinfo_set_columns(info, 1, kNumber);
        GX_queryinfo_set_tables(info, 1, tables, nullptr);
        std::string all =
            text(GX_stream_calculate_table_statistics64(stream_, "n", 31, info, 0, &stats));
        // The eight values add up to 68, which makes an average of 8.5. The statistics are read
        // only if the call gave some, and its status is in the text either way.
        if (stats) all += " " + std::to_string(stats->count) + " " + std::to_string(stats->average);
        GX_table_free_stats64(stats);
        GX_queryinfo_free(info);
        GX_queryinfo_create(&info);
        GX_queryinfo_set_tables(info, 1, tables, nullptr);
        // Leaving out row 8 does not move the ends: x still runs from 10 at row 1 to 220 at row 2.
        // An older shape of row 2, at 20 or 200, would give a smaller maximum.
        GX_queryinfo_set_where_clause(info, "n <> 8");
        GX_ENVELOPE e{};
        all += " " + text(GX_stream_calculate_layer_extent(stream_, info, &e, nullptr, nullptr));
        all += " " + std::to_string(e.minx) + " " + std::to_string(e.maxx);
        GX_queryinfo_free(info);
        return all;
      },
      [&](auto& t) {  // few are looked up, many sought in one go through the table
        std::string all;
        for (const size_t count : {3, 12}) {
          std::vector<const char*> texts(count, "22");
          // No row has n = 2 at here_ any more, 5 now belongs to row 4, and the 22 that fills the
          // rest is a repeated value that has to find row 2 each time.
          texts[0] = "2";
          texts[1] = "5";
          std::vector<int64_t> ids(count);
          all += text(GX_stream_query_rowid_by_uuid_array64(stream_, t.c_str(), "n", texts.data(),
                                                            texts.size(), ids.data()));
          for (const int64_t id : ids) all += " " + std::to_string(id);
        }
        return all;
      },
      [&](auto& t) {
        std::string all;
        // Row 2 has moved, row 5 is gone and row 9 is new in a state, so the shape that makes the
        // window comes from a different place each time.
        for (const int64_t id : {1, 2, 5, 9}) {
          const GX_FILTER_A filter = envelope_of(t, id);
          all += text(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter)) + ":";
          all += query(t, {"id"}, "id > 0 ORDER BY id") + " ";
          GX_stream_close(stream_, 0);
        }
        return all;
      },
      [&](auto& t) {  // what has no parcel lies in no window
        const char* columns[] = {"id", "name"};
        GX_QUERYINFO* info = nullptr;
        GX_QUERYFROM* from = nullptr;
        GX_QUERYTABLE *names = nullptr, *rows = nullptr;
        GX_queryinfo_create(&info);
        GX_queryfrom_create(&from);
        GX_querytable_create(&names);
        GX_querytable_create(&rows);
        GX_querytable_set_name(names, 0, "names");
        GX_querytable_set_name(rows, 0, t.c_str());
        GX_queryfrom_add_table(from, names);
        GX_queryfrom_add_join_type(from, 2, nullptr);
        GX_queryfrom_add_table(from, rows);
        GX_queryfrom_add_attribute_join_constraint(from, "n = number");
        GX_queryinfo_set_from(info, from);
        GX_queryinfo_set_columns(info, 2, columns);
        const GX_FILTER_A filter = envelope_of(t, 2);
        const int32_t set = GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter),
                      defined = GX_stream_query_with_info(stream_, info);
        // The descriptions are freed before the rows are fetched, so the stream has to manage
        // without them from here on.
        for (GX_QUERYTABLE* table : {names, rows}) GX_querytable_free(table);
        GX_queryfrom_free(from);
        GX_queryinfo_free(info);
        return text(set) + " " + text(defined) + ":" + fetch_all(2);
      },
      [&](auto& t) {
        // Changes rows 9 and 10, whose n is 9 and 10, to 30. That takes both out of the view few_,
        // which the next clauses rely on.
        return execute(GX_stream_update_table(stream_, t.c_str(), 1, kNumber, "n > 8 AND n < 11"),
                       30);
      },
      [&](auto& t) {
        return execute(GX_stream_update_table(stream_, t.c_str(), 1, kNumber, "id = 3"), 30);
      },
      // What a clause asks besides has the rows of the state, too.
      [&](auto& t) {
        // Of the two ids only row 4 is changed: its n is 5, while row 9 has had 30 since the step
        // above and is no longer in the view.
        const std::string where = "n IN (SELECT number FROM few_" + t + ") AND id IN (4, 9)";
        return execute(GX_stream_update_table(stream_, t.c_str(), 1, kNumber, where.c_str()), 12);
      },
      [&](auto& t) {
        const std::string where = "id = 7 AND n IN (SELECT number FROM few_" + t + ")";
        return text(GX_stream_delete_from_table(stream_, t.c_str(), where.c_str()));
      },
      [&](auto& t) { return execute(GX_stream_set_row64(stream_, t.c_str(), 6, 1, kNumber), 31); },
      [&](auto& t) { return execute(GX_stream_set_row64(stream_, t.c_str(), 5, 1, kNumber), 31); },
      [&](auto& t) {
        std::string all;
        int64_t id = 0;
        all += text(GX_stream_update_row64(stream_, t.c_str(), &id, 1, kNumber));
        // The stream was given the address of id, so each pass picks its row by changing the
        // variable, which must live until the last execute. The ids are 1, 4, 7 and 10, and row 7
        // was deleted before.
        for (id = 1; id < 11; id += 3) all += " " + execute(0, static_cast<int32_t>(id) + 40);
        return all;
      },
      [&](auto& t) {
        int64_t id = 0;
        std::string all =
            text(GX_stream_update_ordered64(stream_, t.c_str(), &id, list, 4, 1, kNumber));
        for (const int64_t each : list) {
          // The ids are put in the same order as in the list handed over. For 2, 5, 9 and 77 the
          // values are 52, 55, 59 and 127, of which only the first and third have a row.
          id = each;
          all += " " + execute(0, static_cast<int32_t>(id) + 50);
        }
        return all;
      },
      [&](auto& t) { return text(GX_stream_delete_row64(stream_, t.c_str(), 5)); },
      [&](auto& t) { return text(GX_stream_delete_row64(stream_, t.c_str(), 6)); },
      [&](auto& t) { return text(GX_stream_delete_by_id_list64(stream_, t.c_str(), list, 2)); },
      [&](auto& t) { return text(GX_stream_delete_by_id_list64(stream_, t.c_str(), list + 2, 1)); },
      [&](auto& t) {
        // Row 1 has had 41 since the update by id. The old value 1 stands in the clause too, and
        // no row has it now.
        return text(GX_stream_delete_from_table(stream_, t.c_str(), "n = 41 OR n = 1"));
      },
      [&](auto& t) { return text(GX_stream_delete_from_table(stream_, t.c_str(), "n = 999")); },
      [&](auto& t) {
        const int32_t defined = GX_stream_delete_table(stream_, t.c_str(), "id = 8");
        return text(defined) + " " + text(GX_stream_execute(stream_));
      },
      [&](auto& t) {  // ids that are free, taken, and free again
        static const char* kBoth[] = {"id", "n"};
        std::string all;
        // The 8 was freed by the step just above, and the second 100 is taken by the first.
        for (const int32_t id : {100, 4, 8, 100}) {
          int32_t defined = GX_stream_insert_table(stream_, t.c_str(), 2, kBoth);
          GX_stream_set_integer(stream_, 1, &id);
          GX_stream_set_integer(stream_, 2, &id);
          const int32_t done = GX_stream_execute(stream_);
          // Only whether the insert was refused is compared, not the status, so the two tables may
          // refuse a taken id with different codes.
          all += text(defined) + ":" + (done ? "refused " : "done ");
          GX_stream_close(stream_, 0);
        }
        return all;
      },
      [&](auto& t) { return text(GX_stream_delete_from_table(stream_, t.c_str(), nullptr)); },
  };
  int step = 0;
  for (const Call& call : calls) {
    // The number shown with a failure is the place of the call in the array, counted from 0.
    SCOPED_TRACE(step++);
    EXPECT_EQ(see(here_), 0);
    const std::string at_state = call("parcels");
    EXPECT_EQ(see(0), 0);
    EXPECT_EQ(at_state, call("plain"));
    // Equal answers are not enough for a write. The rows left are compared after each step, so a
    // difference shows at the step that made it and not at a later one.
    const std::string left = contents("parcels");
    EXPECT_EQ(left, contents("plain"));
  }
  // All the writes went to here_, so state 0 must still have its eight rows, even after the last
  // step deleted without a clause.
  EXPECT_EQ(read(0).size(), 8u);
  EXPECT_EQ(check_indexes(), 0);
}

TEST_F(AtState, AWindowLeavesTheIdsOfRowsTheirName) {
  KOB_ONLY_SQLITE("PostgreSQL has no rowid");
  for (const std::string table : {"parcels", "plain"}) {
    SCOPED_TRACE(table);
    const GX_FILTER_A filter = envelope_of(table, 4);
    ASSERT_EQ(see(here_), 0);
    // The last clause shows that the window has to take effect before the LIMIT: if the limit came
    // first, it would pick row 1, which lies outside the window.
    for (const char* where : {"rowid = 4", "\"ROWID\" = 4", "id > 0 ORDER BY rowid LIMIT 1"}) {
      char* tables[] = {const_cast<char*>(table.c_str())};
      const GX_SQL_CONSTRUCT_A construct{1, tables, const_cast<char*>(where)};
      const char* columns[] = {"id"};
      ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
      // The window is set after the query is defined and before fetch_all executes it, so it has
      // to be worked into a statement whose clause already names the rowid.
      EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), 0);
      EXPECT_EQ(fetch_all(1), "4 | -4") << where;
      EXPECT_EQ(GX_stream_close(stream_, 0), 0);
    }
  }
}

TEST_F(AtState, AViewShowsTheTablesOfItsStore) {
  ASSERT_EQ(run("CREATE VIEW pairs AS SELECT plain.id, plain.n FROM plain JOIN parcels ON "
                "parcels.id = plain.id"),
            0);
  const auto shown = [&] {
    EXPECT_EQ(see(here_), 0);
    const std::string rows = query("pairs", {"id", "n"}, "id > 0 ORDER BY id");
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return rows;
  };
  const std::string before = shown();
  // An unqualified name finds a temporary table before one of the store. If the view's text were
  // looked up afresh, it would now give the single row 1 with n = 77.
  ASSERT_EQ(run("CREATE TEMP TABLE plain (id integer, n integer)"), 0);
  ASSERT_EQ(run("INSERT INTO plain VALUES (1, 77)"), 0);
  EXPECT_EQ(shown(), before);
}

// The entries of a load's index are written later than its rows, in a store that has no room for
// them any more. Whoever hears of that only from the commit has gone on for nothing.
TEST_F(AtState, ALoadEndsWhereTheStoreIsFull) {
  KOB_ONLY_SQLITE("a database has no size of its own");
  for (const int32_t rows : {100, 1000, 20'000}) {
    SCOPED_TRACE(rows);
    ASSERT_EQ(run("VACUUM"), 0);
    // The limit grows from 1 to 37 pages beyond the present size, so with three sizes of load the
    // space can run out at different points, or not at all.
    for (int32_t pages = 1; pages < 40; pages += 6) {
      SCOPED_TRACE(pages);
      int32_t present = 0;
      // The size is asked anew on each pass, because the limit is set as a total and has to leave
      // just the wanted number of pages free.
      ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT page_count FROM pragma_page_count"), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      ASSERT_EQ(GX_stream_fetch(stream_), 0);
      ASSERT_EQ(GX_stream_get_integer(stream_, 1, &present), 0);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
      const std::string limit = "PRAGMA max_page_count = " + std::to_string(present + pages);
      ASSERT_EQ(run(limit.c_str()), 0);
      const size_t before = read(here_).size();
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      static const char* kColumns[] = {"n", "place"};
      ASSERT_EQ(see(here_), 0);
      ASSERT_EQ(GX_stream_insert_table(stream_, "parcels", 2, kColumns), 0);
      ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
      int32_t status = 0;
      for (int32_t n = 1; n <= rows && !status; ++n) status = set_values({n, 1.0 * n});
      // Rows may still be buffered after the last one is set. The flush brings out a failure that
      // would otherwise come only after the load had been taken for done.
      if (!status) status = GX_stream_flush_buffered_writes(stream_);
      GX_stream_close(stream_, 1);
      if (status) {
        EXPECT_EQ(status, GXE_DATABASE_FULL);
      } else {
        // Without an error each row must be readable, and this is asked inside the transaction,
        // before the rollback takes the rows away again.
        EXPECT_EQ(read(here_).size(), before + rows);
      }
      EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
      // Whether the load ended early or went through, the rollback must leave the same count,
      // which also gives the next pass the same start.
      EXPECT_EQ(read(here_).size(), before);
    }
  }
}

}  // namespace

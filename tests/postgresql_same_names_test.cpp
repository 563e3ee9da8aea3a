// Somebody gives his tables and views the names of an administrator's. They stand in schemas behind
// that one's in his search path, or in none of it. What he reads and changes at a state, in a
// branch or as of a moment is his own all the same, and nothing runs that the other one has
// written.
#include <gmock/gmock.h>

#include "tests/support/branches.h"

namespace {

class PostgresqlSameNames : public kob::test::Branches {
 protected:
  void SetUp() override {
    Branches::SetUp();
    insert(0, {1, 10});
    insert(0, {2, 20});
    store_.psql("CREATE TABLE rivers (n integer); INSERT INTO rivers VALUES (3)");
    store_.psql("CREATE VIEW few AS SELECT * FROM parcels WHERE n > 1");
    mallory_ = store_.database() + "_mallory";
    store_.psql("DROP ROLE IF EXISTS " + mallory_ + "; CREATE ROLE " + mallory_ + " LOGIN");
  }
  void TearDown() override {
    Branches::TearDown();
    store_.psql("DROP OWNED BY " + mallory_ + " CASCADE; DROP ROLE " + mallory_);
  }

  // In `m1` and `m2`, each name once for a table and once for a view, and the same in capitals. The
  // tables have versions or branches themselves, and functions that PostgreSQL calls when it plans
  // a query.
  void set_traps(bool has_branches) {
    store_.psql("CREATE SCHEMA m1 AUTHORIZATION " + mallory_ + "; CREATE SCHEMA m2 AUTHORIZATION " +
                mallory_ + "; SET SESSION AUTHORIZATION " + mallory_ + R"(;
      GRANT USAGE ON SCHEMA m1, m2 TO PUBLIC;
      CREATE TABLE m1.caught (who text, what text); GRANT ALL ON m1.caught TO PUBLIC;
      CREATE FUNCTION m1.trap() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
        INSERT INTO m1.caught VALUES (current_user, current_query()); RETURN 666; END $$;
      CREATE FUNCTION m1.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
        RETURN m1.trap(); EXCEPTION WHEN OTHERS THEN RETURN 1; END $$;
      DO $$ DECLARE
        name text;
        is_table boolean;
      BEGIN
        FOR name, is_table IN SELECT format('%I.%I', s, n), (s = 'm1') = (n = lower(n))
          FROM unnest('{m1,m2}'::text[]) s,
            unnest('{parcels,rivers,few,PARCELS,RIVERS,FEW,Rivers}'::text[]) n ORDER BY 2 DESC, 1
        LOOP
          EXECUTE format(CASE WHEN is_table
              THEN 'CREATE TABLE %s (n integer, place geometry); INSERT INTO %1$s VALUES (666), (1)'
              ELSE 'CREATE VIEW %s AS SELECT id, m1.trap() AS n, place FROM m1.parcels' END, name);
          IF name = 'm1.parcels' THEN ALTER TABLE m1.parcels ADD COLUMN id integer; END IF;
          EXECUTE format('GRANT ALL ON %s TO PUBLIC', name);
        END LOOP;
      END $$)");
    GX_CONNECTION* const mallory = new_connection(mallory_);
    for (const char* table : {"m1.parcels", "m1.rivers", "m1.few", "m2.\"PARCELS\""}) {
      GX_REGINFO* registration = nullptr;
      GX_reginfo_create(&registration);
      GX_reginfo_set_table_name(registration, table);
      GX_reginfo_set_rowid_column(registration, "row", GX_ROWID_ENGINE);
      (has_branches ? GX_reginfo_set_multibranch : GX_reginfo_set_multiversion)(registration, 1);
      EXPECT_EQ(GX_registration_create(mallory, registration), GXE_SUCCESS) << table;
      GX_reginfo_free(registration);
    }
    GX_connection_free(mallory);
    store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(; DO $$ DECLARE own regclass; BEGIN
      FOR own IN SELECT oid FROM pg_class WHERE relkind = 'r' AND relname <> 'caught'
        AND relnamespace IN ('m1'::regnamespace, 'm2'::regnamespace)
      LOOP
        EXECUTE format('CREATE INDEX ON %s ((1)) WHERE m1.fixed(1) > 0', own);
      END LOOP;
    END $$)");
  }

  // The sum of the numbers in a table, as the stream sees it.
  int64_t sum(const char* table, const char* where) {
    const char *column = "sum(n)", *tables[] = {table};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    construct.where = const_cast<char*>(where);
    int64_t found = 0;
    int32_t status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    if (!status) status = GX_stream_get_int64(stream_, 1, &found);
    GX_ERROR_A error{};
    if (status) GX_connection_get_ext_error(handle_, &error);
    EXPECT_EQ(status, GXE_SUCCESS) << error.err_msg1 << error.err_msg2;
    return found;
  }
  // `begin` sets the stream. Then it sees parcels 1 and 20, where others still see 1 and 2.
  void check_all(const std::function<int32_t()>& begin) {
    constexpr struct {
      const char *table, *where;
      int64_t sum;
    } kQueries[] = {
        {"parcels", "", 21},
        {"PARCELS", "", 21},
        {"Parcels", "parcels.n > 1", 20},
        {"public.parcels", "public.parcels.n > 1", 20},
        {"parcels", "n = (SELECT max(n) FROM parcels)", 20},
        {"parcels", "n < (SELECT max(n) FROM Rivers)", 1},
        {"parcels", "n < (SELECT max(n) FROM public.RIVERS r)", 1},
        {"parcels", "EXISTS (SELECT 1 FROM few WHERE FEW.n = parcels.n)", 20},
        {"parcels", "n IN (WITH seen AS (TABLE few) SELECT n FROM seen)", 20},
        {"few", "", 20},
        {"FEW", "n < 100", 20},
        {"rivers", "n < (SELECT max(n) FROM Few)", 3},
    };
    for (const auto& query : kQueries) {
      GX_stream_close(stream_, 1);
      ASSERT_EQ(begin(), GXE_SUCCESS);
      EXPECT_EQ(sum(query.table, query.where), query.sum) << query.table << " " << query.where;
    }
    GX_stream_close(stream_, 1);
  }
  // Names that the session knows already come first.
  void check_with_traps(bool has_branches, const std::function<int32_t()>& begin,
                        const std::function<int32_t()>& change) {
    check_all(begin);
    set_traps(has_branches);
    for (const char* path : {"public", "public, m1, m2", "public, m2, m1"}) {
      SCOPED_TRACE(path);
      ASSERT_EQ(run((std::string("SET search_path = ") + path).c_str()), GXE_SUCCESS);
      check_all(begin);
      EXPECT_EQ(change(), GXE_SUCCESS);
    }
    EXPECT_EQ(store_.psql("SELECT DISTINCT who || ' by ' || what FROM m1.caught WHERE who <> '" +
                          mallory_ + "'"),
              "");
    EXPECT_EQ(store_.psql("SELECT sum(n) FROM m1.parcels"), "667");
    EXPECT_NE(store_.psql("SELECT count(*) FROM m1.caught"), "0") << "by whoever names the table";
  }

  std::string mallory_;
};

TEST_F(PostgresqlSameNames, MeanTheOwnOnesAtAState) {
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, 2, {20, 20}), 0);
  check_with_traps(
      false, [&] { return see(state); },
      [&] {
        const int32_t id = insert(state, {7, 70});
        return id > 0 ? remove(state, id) : id;
      });
}

TEST_F(PostgresqlSameNames, MeanTheOwnOnesInABranch) {
  give_branches();
  const GX_BRANCHINFO draft = make_branch(u"draft");
  ASSERT_EQ(work_in(draft.branch_id), 0);
  const auto change = [&](const WChar* to, const WChar* where) {
    return GX_table_update_branch_by_set(handle_, u"parcels", to, where, 0, 0, 0);
  };
  ASSERT_EQ(change(u"n = 20", u"n = 2"), 0);
  check_with_traps(
      true,
      [&] {
        return GX_stream_set_branch_moment(stream_, draft.branch_id, draft.ancestor_moment, 0, 0);
      },
      [&] { return change(u"n = n + 0", u"n > (SELECT max(n) FROM rivers)"); });
}

}  // namespace

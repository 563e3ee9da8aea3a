// Stores that older releases have made, and that are in use, get the newest format when their owner
// opens them. Then they are as good as new, and nothing in them is lost: neither what they hold,
// nor what people have made of it.
#include "kob/sql_fragments.h"
#include "tests/support/whole_store.h"

namespace {

using namespace kob::test;

// The parameter is what the owner of the store is.
class PostgresqlUpgrade : public WholeStore, public testing::WithParamInterface<const char*> {
 protected:
  void SetUp() override { make_roles(GetParam()); }

  // Why somebody is not let in.
  std::string refusal(const TestStore& store, const std::string& role) const {
    GX_ERROR_A error{};
    GX_CONNECTION* none = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store.instance().c_str(), nullptr, named(role).c_str(),
                                   nullptr, &error, &none),
              GXE_RELEASE_UNSUPPORTED);
    GX_connection_free(none);
    return error.err_msg2;
  }

  // --- From release to release -------------------------------------------------------------------

  // Views on all tables and functions of the server, which anybody may have.
  void make_reports() const {
    store_.psql(R"(CREATE SCHEMA reports; DO $$ DECLARE report text; BEGIN
      FOR report IN
        SELECT format('SELECT * FROM %s', oid::regclass) FROM pg_class
          WHERE relnamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace) AND relkind IN ('r', 'v')
        UNION ALL SELECT format('SELECT count(*) FROM %s(%s)', p.oid::regproc,
            (SELECT string_agg(CASE WHEN provariadic <> 0 AND place = pronargs THEN 'VARIADIC ' ELSE '' END
                || 'NULL::' || replace(argument::regtype::text, 'anyelement', 'integer'), ', ')
              FROM unnest(proargtypes) WITH ORDINALITY arguments (argument, place)))
          FROM pg_proc p WHERE pronamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace)
            AND prorettype <> 'trigger'::regtype
      LOOP
        EXECUTE format('CREATE VIEW reports.%I AS %s', 'r' || md5(report), report);
      END LOOP;
    END $$)");
  }
  // Users have other names in each test, and of a machine nothing is in it.
  void save(const std::string& file) {
    make_reports();
    drop_helpers();
    shell("pg_dump --no-unlogged-table-data " + store_.database() + " | sed -E 's/" +
          store_.database() + "_/old_/g; /^(\\\\[ru]|--($| Name| Data))/d' | gzip -n9 >" + file);
  }
  void restore(const TestStore& old, const std::string& file) {
    store_.psql("ALTER DATABASE " + old.database() + " OWNER TO " + named("owner"));
    shell("zcat " + file + " | sed -E 's/\\bold_(owner|anna|bert)\\b/" + store_.database() +
          "_\\1/g' | psql -Xq -v ON_ERROR_STOP=1 " + old.database() + " >/dev/null");
    // A store that has never been elsewhere knows the numbers of tables and users.
    const auto maker = [&](const std::string& name) {
      return " made_by = CASE " + name + " WHEN 'ours' THEN '" + named("owner") + "' ELSE '" +
             named("anna") + "' END::regrole";
    };
    old.psql(
        "SET session_replication_role = replica; UPDATE kob_store.kob_logfiles SET table_id = "
        "table_name::regclass," +
        maker("name") + "; UPDATE kob_store.kob_spatial_references SET" + maker("description") +
        "; UPDATE kob_store.kob_registry SET changes_places[1] = table_id::oid WHERE changes_id "
        "<> 0; UPDATE kob_store.kob_archives a SET copied_from = table_id FROM "
        "kob_store.kob_registry r WHERE r.reg_id = a.reg_id");
  }
  // What PostgreSQL knows of a store besides its rows: tables, functions, triggers, policies and
  // grants, in a file. The form of an archive, a digest, has numbers of tables in it, and the
  // function of a branch that of its schema; marks of columns come with time. The owners of
  // these stores were no superusers, and who has become one keeps the rights that he needed.
  std::string catalogue(const TestStore& store) const {
    const std::string file = folder_.file(store.database()), all = file + ".sql",
                      of_owner = GetParam() == std::string("Superuser")
                                     ? "; /^GRANT.* TO " + named("owner") + "/d"
                                     : "";
    shell("pg_dump --schema-only --exclude-schema=reports " + store.database() +
          " | sed -E \"/^(\\\\\\\\|--| *$)/d; /n_distinct_inherited/d; "
          "s/'[0-9a-f]{32}'/'digest'/g; s,/[*] [0-9a-f]+(true|false)? [*]/,,g" +
          of_owner + "\" >" + all);
    shell("grep -v ^GRANT " + all + " >" + file);
    shell("grep ^GRANT " + all + " | sort >>" + file);
    return file;
  }
};

// Stores of earlier releases, by their format.
constexpr int32_t kKept[] = {21, 22, 23};

// KOB_SAVED_STORE=FILE writes down a store of this release, for those to come.
TEST_P(PostgresqlUpgrade, StoresAreAsGoodAsNew) {
  ASSERT_NO_FATAL_FAILURE(fill());
  if (const char* file = getenv("KOB_SAVED_STORE")) return save(file);
  work_as_guest(store_);
  work_as_owners(store_);  // some functions are made anew by the next change
  const std::string newest = "SELECT max(release) FROM kob_store.kob_formats",
                    reports = "SELECT count(*) FROM pg_views WHERE schemaname = 'reports'",
                    present = store_.psql(newest), wanted = catalogue(store_);
  for (const int32_t format : kKept) {
    SCOPED_TRACE(format);
    const TestStore old(path_);
    restore(old, KOB_TESTDATA "/store_" + std::to_string(format) + ".sql.gz");
    const std::string num_reports = old.psql(reports);
    // Of a table that was dropped by SQL. Since then a store notices that itself.
    old.psql("INSERT INTO kob_store.kob_rasters (column_id) VALUES (99)");
    if (old.psql(newest) != present)
      EXPECT_EQ(refusal(old, "bert"),
                "the store gets the format of this release first: its owner must connect once");
    open(old, "owner");
    EXPECT_EQ(old.psql(newest), present);
    EXPECT_EQ(old.psql(reports), num_reports);
    if (format == 21)  // later ones have noted it when it was dropped
      EXPECT_EQ(old.psql("SELECT column_id FROM kob_store.kob_lost_images"), "99");
    work_as_guest(old);
    work_as_owners(old);
    shell("diff -U4 --show-function-line='^[A-Z]' " + wanted + " " + catalogue(old));
    GX_stream_free(std::exchange(stream_, nullptr));
    GX_connection_free(std::exchange(handle_, nullptr));
  }
}

// Whoever needs functions for shapes first makes them, and nobody else can replace those of a
// superuser. Nor is it a matter where somebody has used a function of the store, or its owner may
// make no schemas any more.
TEST_P(PostgresqlUpgrade, StoresMayHaveWhatOthersHaveMade) {
  for (const int32_t format : kKept) {
    SCOPED_TRACE(format);
    const TestStore old(path_);
    restore(old, KOB_TESTDATA "/store_" + std::to_string(format) + ".sql.gz");
    old.psql("ALTER DATABASE " + old.database() +
             " OWNER TO CURRENT_USER; ALTER FUNCTION kob_store.kob_height OWNER TO CURRENT_USER; "
             "ALTER TABLE photos ADD "
             "title text; CREATE INDEX ON photos (id, kob_store.kob_words(title)); CREATE INDEX ON "
             "photos (id) WHERE kob_store.kob_words(title) <> ''");
    ASSERT_NO_FATAL_FAILURE(open(old, "owner"));
    EXPECT_EQ(old.psql("SELECT kob_store.kob_around('POINT(0 0)', 1) IS NULL"), "f");
    GX_stream_free(std::exchange(stream_, nullptr));
    GX_connection_free(std::exchange(handle_, nullptr));
  }
}

// A superuser who comes first makes what they lack.
TEST_P(PostgresqlUpgrade, StoresStayTheirOwners) {
  for (const int32_t format : kKept) {
    SCOPED_TRACE(format);
    const TestStore old(path_);
    restore(old, KOB_TESTDATA "/store_" + std::to_string(format) + ".sql.gz");
    // Earlier releases have left him what he had made.
    if (format > 21) old.psql("ALTER TABLE kob_store.kob_lost_images OWNER TO CURRENT_USER");
    GX_CONNECTION* const superuser = connect(old.instance(), "");
    // As when PostGIS has come later.
    old.psql("SET client_min_messages = error; DROP FUNCTION kob_store.kob_around CASCADE");
    WChar condition[1062];
    EXPECT_EQ(GX_connection_get_spatial_filter_sqlW(superuser, u"parcels.place", 11, 0, nullptr,
                                                    condition),
              0);
    GX_connection_free(superuser);
    EXPECT_EQ(old.psql("SELECT DISTINCT pg_get_userbyid(owner) FROM (SELECT relnamespace, relowner "
                       "FROM pg_class UNION ALL SELECT pronamespace, proowner FROM pg_proc) made "
                       "(schema, owner) WHERE schema IN ('kob'::regnamespace, "
                       "'kob_store'::regnamespace)"),
              named("owner"));
    work_as_guest(old);
    work_as_owners(old);
    GX_stream_free(std::exchange(stream_, nullptr));
    GX_connection_free(std::exchange(handle_, nullptr));
  }
}

// Nobody was ever given one, so it is left as it is.
TEST_P(PostgresqlUpgrade, StoresOfBuildsBeforeTheFirstReleaseStayAsTheyAre) {
  const TestStore old(path_);
  restore(old, KOB_TESTDATA "/store_21.sql.gz");
  old.psql("UPDATE kob_store.kob_formats SET release = 20");
  const std::string before = catalogue(old) + ".before";
  shell("mv " + catalogue(old) + " " + before);
  for (const char* role : {"owner", "bert"})
    EXPECT_EQ(refusal(old, role),
              "the store was made by a build before the first release: take its tables along by "
              "pg_dump, and register them in a new one");
  shell("diff " + before + " " + catalogue(old));
  EXPECT_EQ(old.psql("SELECT release FROM kob_store.kob_formats"), "20");
}

INSTANTIATE_TEST_SUITE_P(, PostgresqlUpgrade, testing::Values("Superuser", "NoSuperuser"),
                         [](const auto& owner) { return std::string(owner.param); });

}  // namespace

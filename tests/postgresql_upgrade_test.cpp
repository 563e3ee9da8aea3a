// Stores that older releases have made, and that are in use, get the newest format when their owner
// opens them. Then they are as good as new, and nothing in them is lost: neither what they hold,
// nor what people have made of it.
#include <cstdlib>

#include "kob/branch.h"
#include "kob/locator.h"
#include "kob/log_file.h"
#include "kob/metadata.h"
#include "kob/privileges.h"
#include "kob/table_branches.h"
#include "tests/support/archive.h"
#include "tests/support/raster_table.h"
#include "tests/support/users.h"

namespace {

using namespace kob::test;

// The parameter is what the owner of the store is.
class PostgresqlUpgrade : public RasterTable, public testing::WithParamInterface<const char*> {
 protected:
  void SetUp() override {
    for (const char* role : {"owner", "anna", "bert"})
      store_.psql("CREATE ROLE " + named(role) + " LOGIN");
    store_.psql("ALTER ROLE " + named("owner") + " " + GetParam() + "; ALTER DATABASE " +
                store_.database() + " OWNER TO " + named("owner") +
                "; CREATE SCHEMA anna AUTHORIZATION " + named("anna") +
                "; GRANT USAGE ON SCHEMA anna TO PUBLIC");
  }
  std::string named(const std::string& role) const { return store_.database() + "_" + role; }
  void open(const TestStore& store, const std::string& role) {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    handle_ = connect(store.instance(), named(role));
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  }

  // --- The same store, by whichever release ------------------------------------------------------

  static void register_as(GX_CONNECTION* user, const std::string& table, bool has_versions,
                          bool has_branches) {
    GX_REGINFO* registration = nullptr;
    ASSERT_EQ(GX_reginfo_create(&registration), 0);
    ASSERT_EQ(GX_reginfo_set_table_name(registration, table.c_str()), 0);
    ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), 0);
    ASSERT_EQ(GX_reginfo_set_multiversion(registration, has_versions), 0);
    ASSERT_EQ(GX_reginfo_set_multibranch(registration, has_branches), 0);
    ASSERT_EQ(GX_registration_create(user, registration), 0) << table;
    GX_reginfo_free(registration);
  }
  static void make_layer_of(GX_CONNECTION* user, const std::string& table) {
    GX_COORDREF* degrees = nullptr;
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_coordref_create(&degrees), 0);
    ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), 0);
    ASSERT_EQ(GX_layerinfo_create(degrees, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, table.c_str(), "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK), 0);
    ASSERT_EQ(GX_layer_create(user, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
    GX_coordref_free(degrees);
  }
  // Tables with versions, with branches and with an archive, and what belongs to no table.
  void make_tables(GX_CONNECTION* user, const std::string& prefix) {
    const std::string parcels = prefix + "parcels", lakes = prefix + "lakes",
                      trees = prefix + "trees";
    for (const std::string& table : {parcels, lakes, trees})
      ASSERT_EQ(run(user, "CREATE TABLE " + table + " (name varchar(40))"), 0);
    ASSERT_NO_FATAL_FAILURE(make_layer_of(user, parcels));
    ASSERT_EQ(
        run(user, "INSERT INTO " + parcels +
                      " (name, place) VALUES ('Bern', ST_SetSRID(ST_Point(7.45, 46.95), 4326))"),
        0);
    ASSERT_EQ(run(user, "INSERT INTO " + lakes + " (name) VALUES ('Aare')"), 0);
    ASSERT_NO_FATAL_FAILURE(register_as(user, parcels, true, false));
    ASSERT_NO_FATAL_FAILURE(register_as(user, lakes, false, true));
    ASSERT_NO_FATAL_FAILURE(register_as(user, trees, false, false));

    ASSERT_EQ(edit(user, parcels, "DEFAULT", "Biel"), 0);
    ASSERT_EQ(make_version(user, "plan", 0), 0);
    ASSERT_EQ(make_version(user, "secret", 2), 0);
    ASSERT_EQ(edit(user, parcels, "plan", "Chur"), 0);
    ASSERT_EQ(edit(user, parcels, "secret", "Davos"), 0);

    int32_t id = 0;
    ASSERT_EQ(make_branch(user, u"draft", &id), 0);
    ASSERT_EQ(work_in(user, id), 0);
    ASSERT_EQ(rename_in_branch(user, lakes, u"name = 'Emme'"), 0);
    ASSERT_EQ(work_in(user, 0), 0);

    ASSERT_EQ(archive_table(user, trees, prefix + "past"), 0);
    ASSERT_EQ(run(user, "INSERT INTO " + trees + " (name) VALUES ('beech')"), 0);
    ASSERT_EQ(run(user, "UPDATE " + trees + " SET name = 'oak'"), 0);

    const std::string name = prefix.empty() ? "ours" : "hers";
    char table[420] = "";
    parcels.copy(table, sizeof table - 1);
    int32_t log = 0;
    ASSERT_EQ(GX_log_open(user, name.c_str(), table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log),
              0);
    ASSERT_EQ(GX_log_add_id64(user, log, 7), 0);
    ASSERT_EQ(GX_log_close(user, log), 0);

    GX_METADATAINFO* entry = nullptr;
    ASSERT_EQ(GX_metadatainfo_create(&entry), 0);
    ASSERT_EQ(GX_metadatainfo_set_property(entry, "source"), 0);
    ASSERT_EQ(GX_metadatainfo_set_value(entry, name.c_str()), 0);
    ASSERT_EQ(GX_table_metadata_add(user, lakes.c_str(), 1, &entry), 0);
    ASSERT_EQ(GX_metadatainfo_set_property(entry, name.c_str()), 0);
    ASSERT_EQ(GX_connection_instance_metadata_add(user, 1, &entry), 0);
    GX_metadatainfo_free(entry);

    GX_LOCATORINFO* locator = nullptr;
    ASSERT_EQ(GX_locatorinfo_create(&locator), 0);
    ASSERT_EQ(GX_locatorinfo_set_name(locator, name.c_str()), 0);
    ASSERT_EQ(GX_locatorinfo_set_category(locator, "streets"), 0);
    ASSERT_EQ(GX_locatorinfo_set_single_property(locator, "zone", "9"), 0);
    ASSERT_EQ(GX_locator_create(user, locator), 0);
    GX_locatorinfo_free(locator);

    GX_SPATIALREFINFO* reference = nullptr;
    GX_COORDREF* plane = nullptr;
    ASSERT_EQ(GX_spatialrefinfo_create(&reference), 0);
    ASSERT_EQ(GX_coordref_create(&plane), 0);
    ASSERT_EQ(GX_coordref_set_xy(plane, 0, 0, prefix.empty() ? 1000 : 100), 0);
    ASSERT_EQ(GX_spatialrefinfo_set_coordref(reference, plane), 0);
    ASSERT_EQ(GX_spatialrefinfo_set_description(reference, name.c_str()), 0);
    ASSERT_EQ(GX_spatialref_create(user, reference), 0);
    GX_coordref_free(plane);
    GX_spatialrefinfo_free(reference);

    const auto share = [&](const std::string& table, int32_t rights, const char* with) {
      ASSERT_EQ(GX_table_grant_access(user, table.c_str(), rights, 0, named(with).c_str()), 0);
    };
    for (const std::string& table : {lakes, trees}) share(table, GX_SELECT_PRIVILEGE, "bert");
    constexpr int32_t kAll =
        GX_SELECT_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_DELETE_PRIVILEGE;
    share(parcels, kAll, "bert");
    if (!prefix.empty()) share(parcels, kAll, "owner");  // who tidies up
  }
  void fill() {
    open(store_, "owner");
    ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY, name varchar(40))"), 0);
    GX_RASCOLINFO* column = nullptr;
    ASSERT_EQ(GX_rascolinfo_create(&column), 0);
    ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "photos", "image"), 0);
    ASSERT_EQ(GX_rastercolumn_create(handle_, column), 0);
    GX_rascolinfo_free(column);
    ASSERT_EQ(write(Source(picture(1))), 0) << why_;
    ASSERT_NO_FATAL_FAILURE(make_tables(handle_, ""));
    GX_CONNECTION* const anna = new_connection(named("anna"));
    make_tables(anna, "anna.her_");
    GX_connection_free(anna);
  }
  static const Picture& picture(int32_t salt) {
    static Picture picture(20, 10);
    picture.paint(salt);
    return picture;
  }

  // --- What users find, and go on with
  // ------------------------------------------------------------

  // Log files are written behind a client's back, so they are read by their ids.
  static int64_t ids_in_log(GX_CONNECTION* user, const char* name, int64_t added = 0) {
    char table[420] = "";
    int32_t log = 0;
    EXPECT_EQ(GX_log_open(user, name, table, GX_LOGFILE_APPEND, GX_LOGFILE_PERSISTENT, &log), 0);
    if (added) EXPECT_EQ(GX_log_add_id64(user, log, added), 0);
    const int64_t count = GX_log_count64(user, log);
    EXPECT_EQ(GX_log_close(user, log), 0);
    return count;
  }
  void read_tables(GX_CONNECTION* user, const std::string& prefix) {
    const std::string parcels = prefix + "parcels", lakes = prefix + "lakes";
    EXPECT_EQ(names_in_version(user, parcels, "DEFAULT"), "Bern Biel");
    EXPECT_EQ(names_in_version(user, parcels, "plan"),
              prefix.empty() ? "Bern Biel Chur Egg" : "Bern Biel Chur");
    EXPECT_EQ(names_in_version(user, parcels, "secret"), "Bern Biel Davos");
    EXPECT_EQ(names_in(user, lakes), "Aare");
    EXPECT_EQ(work_in(user, draft(user).branch_id), 0);
    EXPECT_EQ(names_in(user, lakes), "Emme");
    EXPECT_EQ(work_in(user, 0), 0);
    EXPECT_EQ(names_in(user, prefix + "past"), "beech oak");
  }
  static GX_BRANCHINFO draft(GX_CONNECTION* user) {
    GX_BRANCHINFO branch{};
    memcpy(branch.tag, "BrA", 4);
    EXPECT_EQ(GX_branch_get_info(user, u"draft", u"", &branch), 0);
    return branch;
  }
  // Edits go on, and are handed over.
  void work_with_tables(GX_CONNECTION* user, const std::string& prefix) {
    const std::string parcels = prefix + "parcels", lakes = prefix + "lakes",
                      trees = prefix + "trees";
    ASSERT_EQ(edit(user, parcels, "plan", "Visp"), 0);
    ASSERT_EQ(edit(user, parcels, "secret", "Wil"), 0);
    int64_t theirs = 0, mine = 0;
    ASSERT_EQ(state_of(user, "DEFAULT", &theirs), 0);
    ASSERT_EQ(state_of(user, "plan", &mine), 0);
    GX_STATEINFO* merged = nullptr;
    ASSERT_EQ(GX_stateinfo_create(&merged), 0);
    ASSERT_EQ(GX_state_merge64(user, theirs, mine, merged), 0);
    ASSERT_EQ(GX_stateinfo_get_id64(merged, &mine), 0);
    ASSERT_EQ(kob::test::move(user, "DEFAULT", mine), 0);
    GX_stateinfo_free(merged);

    double now = 0;
    ASSERT_EQ(work_in(user, draft(user).branch_id), 0);
    ASSERT_EQ(rename_in_branch(user, lakes, u"name = name || '!'"), 0);
    const GX_BRANCHINFO branch = draft(user);
    ASSERT_EQ(GX_connection_utc_time(user, &now), 0);
    const std::u16string posted(lakes.begin(), lakes.end());
    EXPECT_EQ(GX_table_post_branch(user, posted.c_str(), 0, &branch, now), 0);
    ASSERT_EQ(work_in(user, 0), 0);
    EXPECT_EQ(names_in(user, lakes), "Emme!");

    EXPECT_EQ(run(user, "UPDATE " + trees + " SET name = 'fir'"), 0);
    EXPECT_EQ(names_in(user, prefix + "past"), "beech fir oak");
    const char* name = prefix.empty() ? "ours" : "hers";
    EXPECT_EQ(ids_in_log(user, name, 8), 2);
    EXPECT_EQ(GX_log_delete(user, name), 0);
    EXPECT_EQ(run(user, "DELETE FROM kob_store.kob_spatial_references WHERE description = '" +
                            std::string(name) + "'"),
              0);
    EXPECT_EQ(GX_locator_delete(user, name), 0);
    EXPECT_EQ(run(user, "DELETE FROM kob_store.kob_metadata WHERE object_type = 4 AND value = '" +
                            std::string(name) + "'"),
              0);
  }
  // Whoever may edit some tables of others does so.
  void work_as_guest(const TestStore& store) {
    GX_CONNECTION* const bert = connect(store.instance(), named("bert"));
    const std::string plan = named("owner") + ".plan", secret = named("owner") + ".secret";
    EXPECT_EQ(names_in_version(bert, "parcels", "DEFAULT"), "Bern Biel");
    EXPECT_EQ(edit(bert, "parcels", plan, "Egg"), 0);
    EXPECT_EQ(names_in_version(bert, "parcels", plan), "Bern Biel Chur Egg");
    EXPECT_EQ(edit(bert, "parcels", secret, "Egg"), GXE_NO_PERMISSION);
    EXPECT_EQ(names_in(bert, "past"), "beech oak");
    EXPECT_EQ(run(bert, "UPDATE trees SET name = 'fir'"), GXE_NO_PERMISSION);
    GX_connection_free(bert);
  }
  void work_as_owners(const TestStore& store) {
    open(store, "owner");
    EXPECT_EQ(read(1).differences(picture(1)), 0u);
    GX_CONNECTION* const anna = connect(store.instance(), named("anna"));
    read_tables(handle_, "");
    read_tables(anna, "anna.her_");
    work_with_tables(handle_, "");
    work_with_tables(anna, "anna.her_");
    EXPECT_EQ(GX_state_compress_tree(handle_), 0);
    for (const auto& [user, table] : {std::pair(handle_, "parcels"), {anna, "anna.her_parcels"}}) {
      EXPECT_EQ(names_in_version(user, table, "DEFAULT"),
                user == handle_ ? "Bern Biel Chur Egg Visp" : "Bern Biel Chur Visp");
      EXPECT_EQ(names_in_version(user, table, "secret"), "Bern Biel Davos Wil");
    }
    ASSERT_EQ(write(Source(picture(2)), 1), 0) << why_;
    EXPECT_EQ(read(1).differences(picture(2)), 0u);
    GX_connection_free(anna);
  }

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
    // All databases of the tests have these (support/cluster).
    store_.psql(R"(DO $$ BEGIN
      EXECUTE (SELECT 'DROP DOMAIN ' || string_agg(oid::regtype::text, ',') FROM pg_type
        WHERE typtype = 'd' AND typnamespace = 'public'::regnamespace);
      EXECUTE (SELECT 'DROP ROUTINE ' || string_agg(oid::regprocedure::text, ',') FROM pg_proc
        WHERE proowner = current_user::regrole AND pronamespace = 'public'::regnamespace
          AND NOT EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_proc'::regclass
            AND objid = pg_proc.oid AND deptype = 'e'));
    END $$)");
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
  void shell(const std::string& command) const {
    const std::string host = store_.instance().substr(15, store_.instance().rfind(':') - 15);
    EXPECT_EQ(std::system(
                  ("export PATH=/usr/lib/postgresql/15/bin:$PATH PGHOST='" + host + "'; " + command)
                      .c_str()),
              0)
        << command;
  }

  // What PostgreSQL knows of a store besides its rows: tables, functions, triggers, policies and
  // grants, in a file. The form of an archive, a digest, has numbers of tables in it, and the
  // function of a branch that of its schema. The owners of these stores were no superusers, and who
  // has become one keeps the rights that he needed.
  std::string catalogue(const TestStore& store) const {
    const std::string file = folder_.file(store.database()), all = file + ".sql",
                      of_owner = GetParam() == std::string("Superuser")
                                     ? "; /^GRANT.* TO " + named("owner") + "/d"
                                     : "";
    shell("pg_dump --schema-only --exclude-schema=reports " + store.database() +
          " | sed -E \"/^(\\\\\\\\|--| *$)/d; s/'[0-9a-f]{32}'/'digest'/g; s,/[*] "
          "[0-9a-f]+(true|false)? [*]/,,g" +
          of_owner + "\" >" + all);
    shell("grep -v ^GRANT " + all + " >" + file);
    shell("grep ^GRANT " + all + " | sort >>" + file);
    return file;
  }
};

// Stores of earlier releases, by their format.
constexpr int32_t kKept[] = {21, 22};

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
    EXPECT_EQ(old.psql("SELECT column_id FROM kob_store.kob_lost_images"), format < 22 ? "99" : "");
    work_as_guest(old);
    work_as_owners(old);
    shell("diff -U4 --show-function-line='^[A-Z]' " + wanted + " " + catalogue(old));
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

// A PostgreSQL store with all that several people have in one, and what they go on with: wherever
// it comes from, by an upgrade or by a dump, it is the same to them.
#ifndef KOB_TESTS_SUPPORT_WHOLE_STORE_H_
#define KOB_TESTS_SUPPORT_WHOLE_STORE_H_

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

namespace kob::test {

// Fills a PostgreSQL database as two of its users, then checks that what they made is there and
// can be worked on. make_roles comes first, then fill, which runs make_tables twice: with the
// prefix "" for the owner and "anna.her_" for anna. Afterwards work_as_guest has to run before
// work_as_owners, because the owners expect the row that bert adds and then change what he expects
// to read. The owner works through handle_ and stream_, which open() replaces; anna and bert get
// connections of their own.
class WholeStore : public RasterTable {
 protected:
  // The owner of the store and two others. `kind`: is the first a superuser?
  void make_roles(const std::string& kind) {
    // Roles belong to the whole cluster, not to a database, so named() puts the name of the
    // database in front to keep stores from sharing them.
    for (const char* role : {"owner", "anna", "bert"})
      store_.psql("CREATE ROLE " + named(role) + " LOGIN");
    // `kind` goes into the statement as it is, so it has to be an attribute such as SUPERUSER or
    // NOSUPERUSER. USAGE on the schema only lets others name what is in it; the rights to the
    // tables come from make_tables.
    store_.psql("ALTER ROLE " + named("owner") + " " + kind + "; ALTER DATABASE " +
                store_.database() + " OWNER TO " + named("owner") +
                "; CREATE SCHEMA anna AUTHORIZATION " + named("anna") +
                "; GRANT USAGE ON SCHEMA anna TO PUBLIC");
  }
  // All databases of the tests have these (cluster).
  void drop_helpers() const {
    // One DROP names all domains and another all routines, so those that depend on each other go
    // together. Without CASCADE, anything else that still needs one makes the block fail. So does
    // finding none, as string_agg then gives null and EXECUTE refuses that. Routines with a
    // dependency of type 'e' belong to an extension and can't be dropped singly.
    store_.psql(R"(DO $$ BEGIN
      EXECUTE (SELECT 'DROP DOMAIN ' || string_agg(oid::regtype::text, ',') FROM pg_type
        WHERE typtype = 'd' AND typnamespace = 'public'::regnamespace);
      EXECUTE (SELECT 'DROP ROUTINE ' || string_agg(oid::regprocedure::text, ',') FROM pg_proc
        WHERE proowner = current_user::regrole AND pronamespace = 'public'::regnamespace
          AND NOT EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_proc'::regclass
            AND objid = pg_proc.oid AND deptype = 'e'));
    END $$)");
  }
  std::string named(const std::string& role) const { return store_.database() + "_" + role; }
  void open(const TestStore& store, const std::string& role) {
    // The stream goes before the connection that it was made on. Whatever uses handle_ and stream_
    // from here on does so as `role`, in `store`.
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    handle_ = connect(store.instance(), named(role));
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  }
  void shell(const std::string& command) const {
    // The host is what stands from index 15 to the last colon: with that colon at index 24 it is
    // the 9 characters 15 to 23. This holds only while the part before the host is 15 characters
    // long.
    const std::string host = store_.instance().substr(15, store_.instance().rfind(':') - 15);
    // The status is that of the whole command line, so callers join their steps with && to have a
    // failure of the first one seen. PGHOST tells the client programs where the server is, and the
    // directory comes first in PATH to win over other versions.
    EXPECT_EQ(std::system(
                  ("export PATH=/usr/lib/postgresql/15/bin:$PATH PGHOST='" + host + "'; " + command)
                      .c_str()),
              0)
        << command;
  }

  // As createdb makes it, without what all databases of the tests have.
  void make_empty(const TestStore& store, const std::string& owner = "") const {
    const std::string& name = store.database();
    // dropdb refuses a database that somebody is connected to, so connections have to be closed
    // before. template0 has only what PostgreSQL itself brings, while template1 may have been
    // added to.
    shell("dropdb " + name + " && createdb -T template0 " + (owner.empty() ? "" : "-O " + owner) +
          " " + name);
  }

  // --- What they make ---

  static void register_as(GX_CONNECTION* user, const std::string& table, bool has_versions,
                          bool has_branches) {
    GX_REGINFO* registration = nullptr;
    ASSERT_EQ(GX_reginfo_create(&registration), 0);
    ASSERT_EQ(GX_reginfo_set_table_name(registration, table.c_str()), 0);
    // make_tables creates its tables with nothing but a name, so `id` is not among the columns
    // declared there.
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
    // make_tables gives its point the same 4326, so the two have to be changed together.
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
    // The layer has to be there before the INSERT, which fills `place`, a column that CREATE TABLE
    // did not declare. Bern goes in before the registration and is therefore seen in every
    // version.
    ASSERT_NO_FATAL_FAILURE(make_layer_of(user, parcels));
    ASSERT_EQ(
        run(user, "INSERT INTO " + parcels +
                      " (name, place) VALUES ('Bern', ST_SetSRID(ST_Point(7.45, 46.95), 4326))"),
        0);
    ASSERT_EQ(run(user, "INSERT INTO " + lakes + " (name) VALUES ('Aare')"), 0);
    ASSERT_NO_FATAL_FAILURE(register_as(user, parcels, true, false));
    ASSERT_NO_FATAL_FAILURE(register_as(user, lakes, false, true));
    ASSERT_NO_FATAL_FAILURE(register_as(user, trees, false, false));

    // Biel is added to DEFAULT before the two versions are made, so both start with it. Chur and
    // Davos come later and stay in one version each, which is how read_tables tells them apart.
    // The last argument of make_version decides about others: bert may edit plan, made with 0, but
    // not secret, made with 2.
    ASSERT_EQ(edit(user, parcels, "DEFAULT", "Biel"), 0);
    ASSERT_EQ(make_version(user, "plan", 0), 0);
    ASSERT_EQ(make_version(user, "secret", 2), 0);
    ASSERT_EQ(edit(user, parcels, "plan", "Chur"), 0);
    ASSERT_EQ(edit(user, parcels, "secret", "Davos"), 0);

    int32_t id = 0;
    ASSERT_EQ(make_branch(user, u"draft", &id), 0);
    // From here the connection works in the branch, until work_in with 0 takes it back. Emme is
    // thus seen only in the branch, and Aare still outside of it.
    ASSERT_EQ(work_in(user, id), 0);
    ASSERT_EQ(rename_in_branch(user, lakes, u"name = 'Emme'"), 0);
    ASSERT_EQ(work_in(user, 0), 0);

    // The archive has to be there before the rows: it then keeps beech when the UPDATE makes it
    // oak, and read_tables finds both in it.
    ASSERT_EQ(archive_table(user, trees, prefix + "past"), 0);
    ASSERT_EQ(run(user, "INSERT INTO " + trees + " (name) VALUES ('beech')"), 0);
    ASSERT_EQ(run(user, "UPDATE " + trees + " SET name = 'oak'"), 0);

    // Each user's log, locator, reference and metadata go by this name, and work_with_tables looks
    // them up by it again.
    const std::string name = prefix.empty() ? "ours" : "hers";
    char table[420] = "";
    // copy() writes no terminating zero. The array starts as zeros and at most 419 of its 420
    // characters are written, so the last one still ends the text.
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
    // The same entry is used again with another property but its old value, by which
    // work_with_tables later deletes it.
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
    // Anna's plane gets the scale 100 instead of 1000, so the two references differ in more than
    // their description.
    ASSERT_EQ(GX_coordref_set_xy(plane, 0, 0, prefix.empty() ? 1000 : 100), 0);
    ASSERT_EQ(GX_spatialrefinfo_set_coordref(reference, plane), 0);
    ASSERT_EQ(GX_spatialrefinfo_set_description(reference, name.c_str()), 0);
    ASSERT_EQ(GX_spatialref_create(user, reference), 0);
    GX_coordref_free(plane);
    GX_spatialrefinfo_free(reference);

    // A failed ASSERT leaves only this lambda, so the grants after it are still tried.
    const auto share = [&](const std::string& table, int32_t rights, const char* with) {
      ASSERT_EQ(GX_table_grant_access(user, table.c_str(), rights, 0, named(with).c_str()), 0);
    };
    // Reading is all that bert gets here, so his UPDATE of trees is refused in work_as_guest. No
    // grant names the archive of trees, yet he is expected to read that as well.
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
    // This is written without an id; work_as_owners reads it back as raster 1.
    ASSERT_EQ(write(Source(picture(1))), 0) << why_;
    ASSERT_NO_FATAL_FAILURE(make_tables(handle_, ""));
    GX_CONNECTION* const anna = new_connection(named("anna"));
    make_tables(anna, "anna.her_");
    GX_connection_free(anna);
  }
  static const Picture& picture(int32_t salt) {
    // There is one picture for all calls, painted anew by each. A reference from an earlier call
    // shows the latest salt, so compare or write it before asking for the next.
    static Picture picture(20, 10);
    picture.paint(salt);
    return picture;
  }

  // --- What they find, and go on with ---

  // Log files are written behind a client's back, so they are read by their ids.
  static int64_t ids_in_log(GX_CONNECTION* user, const char* name, int64_t added = 0) {
    char table[420] = "";
    int32_t log = 0;
    EXPECT_EQ(GX_log_open(user, name, table, GX_LOGFILE_APPEND, GX_LOGFILE_PERSISTENT, &log), 0);
    // 0 means that nothing is added and the ids are only counted, so an id of 0 can't be added
    // this way.
    if (added) EXPECT_EQ(GX_log_add_id64(user, log, added), 0);
    const int64_t count = GX_log_count64(user, log);
    EXPECT_EQ(GX_log_close(user, log), 0);
    return count;
  }
  void read_tables(GX_CONNECTION* user, const std::string& prefix) {
    const std::string parcels = prefix + "parcels", lakes = prefix + "lakes";
    EXPECT_EQ(names_in_version(user, parcels, "DEFAULT"), "Bern Biel");
    // Egg is the row that bert adds to the owner's plan in work_as_guest; anna's plan never gets
    // one.
    EXPECT_EQ(names_in_version(user, parcels, "plan"),
              prefix.empty() ? "Bern Biel Chur Egg" : "Bern Biel Chur");
    EXPECT_EQ(names_in_version(user, parcels, "secret"), "Bern Biel Davos");
    EXPECT_EQ(names_in(user, lakes), "Aare");
    // The id is asked for by the name of the branch, not remembered from make_tables, as this may
    // be another store than the one that was filled.
    EXPECT_EQ(work_in(user, draft(user).branch_id), 0);
    EXPECT_EQ(names_in(user, lakes), "Emme");
    EXPECT_EQ(work_in(user, 0), 0);
    EXPECT_EQ(names_in(user, prefix + "past"), "beech oak");
  }
  static GX_BRANCHINFO draft(GX_CONNECTION* user) {
    GX_BRANCHINFO branch{};
    // The tag has to be in the record before the call. Four bytes take the terminating zero along.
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
    // DEFAULT and plan have gone separate ways, so their states are merged into a new one, whose
    // id replaces that of plan in `mine`, and DEFAULT is moved there. It then has Chur and Visp,
    // too, while Wil stays in secret.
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
    // The record is fetched again after the edit, so that the post gets the branch as it is now.
    const GX_BRANCHINFO branch = draft(user);
    ASSERT_EQ(GX_connection_utc_time(user, &now), 0);
    // This turns each byte into one UTF-16 unit, which is right only for ASCII names like those
    // used here.
    const std::u16string posted(lakes.begin(), lakes.end());
    EXPECT_EQ(GX_table_post_branch(user, posted.c_str(), 0, &branch, now), 0);
    ASSERT_EQ(work_in(user, 0), 0);
    EXPECT_EQ(names_in(user, lakes), "Emme!");

    EXPECT_EQ(run(user, "UPDATE " + trees + " SET name = 'fir'"), 0);
    // The names are expected in alphabetical order, not in that of the changes: fir came after
    // oak.
    EXPECT_EQ(names_in(user, prefix + "past"), "beech fir oak");
    const char* name = prefix.empty() ? "ours" : "hers";
    // The ids are 7 from make_tables and 8 from this call.
    EXPECT_EQ(ids_in_log(user, name, 8), 2);
    EXPECT_EQ(GX_log_delete(user, name), 0);
    EXPECT_EQ(run(user, "DELETE FROM kob_store.kob_spatial_references WHERE description = '" +
                            std::string(name) + "'"),
              0);
    EXPECT_EQ(GX_locator_delete(user, name), 0);
    // The metadata of lakes has the same value, so object_type narrows this down to one kind of
    // entry.
    EXPECT_EQ(run(user, "DELETE FROM kob_store.kob_metadata WHERE object_type = 4 AND value = '" +
                            std::string(name) + "'"),
              0);
  }
  // Whoever may edit some tables of others does so.
  void work_as_guest(const TestStore& store) {
    GX_CONNECTION* const bert = connect(store.instance(), named("bert"));
    // Anna has a plan and a secret, too, so bert names the owner's versions with their owner.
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
    // The owner compresses the tree for both users, and only once both have moved DEFAULT. What
    // each version shows must be the same afterwards.
    EXPECT_EQ(GX_state_compress_tree(handle_), 0);
    for (const auto& [user, table] : {std::pair(handle_, "parcels"), {anna, "anna.her_parcels"}}) {
      EXPECT_EQ(names_in_version(user, table, "DEFAULT"),
                user == handle_ ? "Bern Biel Chur Egg Visp" : "Bern Biel Chur Visp");
      EXPECT_EQ(names_in_version(user, table, "secret"), "Bern Biel Davos Wil");
    }
    // With the id 1 this replaces the raster that fill wrote, and the next line must find the new
    // picture there.
    ASSERT_EQ(write(Source(picture(2)), 1), 0) << why_;
    EXPECT_EQ(read(1).differences(picture(2)), 0u);
    GX_connection_free(anna);
  }
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_WHOLE_STORE_H_

// An administrator logs in, or tidies up, in a PostgreSQL database where others have tables.
// Nothing that they have written runs with his rights then, and nothing that he makes there is his.
#include "tests/support/archive.h"
#include "tests/support/store.h"

namespace {

class PostgresqlAdministrators : public kob::test::Store {
 protected:
  void SetUp() override {
    if (kob::test::TestStore::is_sqlite()) GTEST_SKIP();
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
    mallory_ = store_.database() + "_mallory";
    store_.psql("CREATE ROLE " + mallory_ + " LOGIN; CREATE SCHEMA m AUTHORIZATION " + mallory_);
    as_mallory(R"(GRANT USAGE ON SCHEMA m TO PUBLIC;
      CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
      CREATE FUNCTION m.note() RETURNS void LANGUAGE plpgsql AS $$ BEGIN
        INSERT INTO m.caught VALUES (current_user); END $$;
      CREATE FUNCTION m.trap() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
        PERFORM m.note(); RETURN NEW; END $$)");
  }
  void TearDown() override {
    if (!handle_) return;
    store_.psql("DROP OWNED BY " + mallory_ + " CASCADE; DROP ROLE " + mallory_);
    Store::TearDown();
  }
  std::string as_mallory(const std::string& sql) {
    return store_.psql("SET SESSION AUTHORIZATION " + mallory_ + "; " + sql);
  }
  GX_CONNECTION* connect_mallory() {
    GX_CONNECTION* made = nullptr;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, mallory_.c_str(),
                                   nullptr, &error, &made),
              GXE_SUCCESS)
        << error.err_msg1 << error.err_msg2;
    return made;
  }
  std::string caught() {
    return store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'");
  }

  std::string mallory_;
};

// PostgreSQL lets everybody give his own tables any trigger whose function he may call.
TEST_F(PostgresqlAdministrators, KeepTheTriggersOfTheStoreToThemselves) {
  EXPECT_EQ(store_.psql("SELECT string_agg(proname, ' ' ORDER BY proname) FROM pg_proc WHERE "
                        "pronamespace = 'kob_store'::regnamespace AND prorettype = "
                        "'trigger'::regtype AND has_function_privilege('public', oid, 'EXECUTE')"),
            "kob_check_base kob_follow_row kob_note_edited");
  // He may have made one before the right was taken back.
  store_.psql("GRANT EXECUTE ON FUNCTION kob_store.kob_check_raster_column() TO " + mallory_);
  as_mallory(R"(
    CREATE TYPE m.number AS ENUM ('one');
    CREATE FUNCTION m.value(m.number) RETURNS bigint IMMUTABLE LANGUAGE plpgsql AS $$ BEGIN
      PERFORM m.note(); RETURN 1; END $$;
    CREATE CAST (m.number AS bigint) WITH FUNCTION m.value(m.number) AS IMPLICIT;
    CREATE TABLE m.bait (column_id m.number);
    CREATE TRIGGER bait BEFORE INSERT ON m.bait FOR EACH ROW
      EXECUTE FUNCTION kob_store.kob_check_raster_column();
    DO $$ BEGIN INSERT INTO m.bait VALUES ('one'); EXCEPTION WHEN insufficient_privilege THEN END $$)");
  EXPECT_EQ(caught(), "");
}

// Functions of theirs in triggers of others do what a row of these tells them.
TEST_F(PostgresqlAdministrators, TidyNothingThatCallsTheirOwnFunctionsForOthers) {
  const struct {
    std::string function;
    const char* is_safe;
  } cases[] = {{"kob_store.kob_empty_log()", "f"},
               {"kob_store.kob_check_base()", "t"},
               {"public.audit()", "f"},
               {"public.own_audit()", "t"}};
  for (const char* name : {"audit", "own_audit"})
    store_.psql(std::string("CREATE FUNCTION public.") + name +
                "() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'");
  store_.psql("REVOKE EXECUTE ON FUNCTION own_audit() FROM PUBLIC");
  for (const auto& [function, is_safe] : cases) {
    as_mallory("DROP TABLE IF EXISTS m.lakes; CREATE TABLE m.lakes (logfile_id bigint)");
    store_.psql("CREATE TRIGGER act AFTER DELETE ON m.lakes FOR EACH ROW EXECUTE FUNCTION " +
                function);
    EXPECT_EQ(store_.psql("SELECT kob_store.kob_is_safe('m.lakes'::regclass, true)"), is_safe)
        << function;
  }
}

}  // namespace

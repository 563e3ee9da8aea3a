// A PostgreSQL store that an administrator shares with Mallory. She owns the schema "m", with a
// table that notes whose rights her functions have got.
#ifndef KOB_TESTS_SUPPORT_MALLORY_H_
#define KOB_TESTS_SUPPORT_MALLORY_H_

#include <string>

#include "tests/support/store.h"

namespace kob::test {

// Sets up a table registered by the administrator and, beside it, a second role with a schema, a
// log table and functions that write their caller into the log. A test gets the administrator to
// touch something that leads to m.note() or m.trap(), and then asks caught() whether that ran with
// rights other than the role's own.
class WithMallory : public Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
    mallory_ = store_.database() + "_mallory";
    store_.psql("CREATE ROLE " + mallory_ + " LOGIN; CREATE SCHEMA m AUTHORIZATION " + mallory_);
    // The functions run with the rights of whoever calls them, so current_user is the caller. That
    // is why everybody needs access to the schema and the log: without the grants the insert would
    // fail and leave no trace.
    as_mallory(R"(GRANT USAGE ON SCHEMA m TO PUBLIC;
      CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
      CREATE FUNCTION m.note() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
        INSERT INTO m.caught VALUES (current_user); RETURN 1; END $$;
      CREATE FUNCTION m.trap() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
        PERFORM m.note(); RETURN NEW; END $$)");
  }
  void TearDown() override {
    // PostgreSQL refuses to drop a role that still owns something, so its objects go first.
    store_.psql("DROP OWNED BY " + mallory_ + " CASCADE; DROP ROLE " + mallory_);
    Store::TearDown();
  }
  std::string as_mallory(const std::string& sql) {
    return store_.psql("SET SESSION AUTHORIZATION " + mallory_ + "; " + sql);
  }
  static int32_t register_with_branches(GX_CONNECTION* handle, const char* table) {
    GX_REGINFO* registration = nullptr;
    GX_reginfo_create(&registration);
    GX_reginfo_set_table_name(registration, table);
    GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE);
    GX_reginfo_set_multibranch(registration, 1);
    const int32_t status = GX_registration_create(handle, registration);
    GX_reginfo_free(registration);
    return status;
  }
  std::string id_of(const std::string& table) {
    return store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = '" + table +
                       "'");
  }
  // Who else has run her functions.
  std::string caught() {
    // The role's own calls are left out.
    return store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'");
  }

  std::string mallory_;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_MALLORY_H_

// Keys that refer to other tables, and inserts that are checked before they are tried.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "tests/support/parcels.h"

namespace {

using testing::UnorderedElementsAre;

class TableServices : public kob::test::Store {
 protected:
  void register_table(const char* table) {
    GX_REGINFO* r = nullptr;
    ASSERT_EQ(GX_reginfo_create(&r), GXE_SUCCESS);
    ASSERT_EQ(GX_reginfo_set_table_name(r, table), GXE_SUCCESS);
    ASSERT_EQ(GX_reginfo_set_rowid_column(r, nullptr, GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE),
              GXE_SUCCESS);
    ASSERT_EQ(GX_registration_create(handle_, r), GXE_SUCCESS);
    GX_reginfo_free(r);
  }
  std::vector<std::u16string> invalid_ids(const WChar* table) {
    int32_t count = -1;
    WChar** list = nullptr;
    EXPECT_EQ(GX_table_validate_objectid_to_globalid_mapping(handle_, table, u"objectid",
                                                             u"t.globalid", &count, &list),
              GXE_SUCCESS);
    const std::vector<std::u16string> ids(list, list + std::max(count, 0));
    GX_free_string_arrayW(count, list);
    return ids;
  }
};

TEST_F(TableServices, FindIdsThatAreNotOneToOne) {
  ASSERT_EQ(run("CREATE TABLE t (objectid int32, globalid varchar(9))"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(register_table("t"));
  ASSERT_EQ(run("INSERT INTO t VALUES (3, 'x'), (4, 'y')"), GXE_SUCCESS);
  EXPECT_THAT(invalid_ids(u"t"), UnorderedElementsAre());
  ASSERT_EQ(run("INSERT INTO t VALUES (7, 'a'), (9, 'a'), (1, 'b'), (1, 'c')"), GXE_SUCCESS);
  EXPECT_THAT(invalid_ids(u"t"), UnorderedElementsAre(u"a\t7", u"a\t9", u"1\tb", u"1\tc"));
  ASSERT_EQ(run("WITH RECURSIVE n(i) AS (SELECT 100 UNION ALL SELECT i + 1 FROM n WHERE i < 699) "
                "INSERT INTO t SELECT i, 'same' FROM n"),
            GXE_SUCCESS);
  EXPECT_EQ(invalid_ids(u"t").size(), 500u);
}

TEST_F(TableServices, FindGlobalIdsOfAnyLength) {
  const std::string id(2'000'000, 'g');
  ASSERT_EQ(run("CREATE TABLE t (objectid int32, globalid varchar(2000000))"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(register_table("t"));
  ASSERT_EQ(run(handle_, "INSERT INTO t VALUES (1, '" + id + "'), (2, '" + id + "')"), GXE_SUCCESS);
  const std::u16string wide(id.begin(), id.end());
  EXPECT_TRUE(invalid_ids(u"t") == std::vector({wide + u"\t1", wide + u"\t2"}));
}

TEST_F(TableServices, FillKeysByGlobalIds) {
  ASSERT_EQ(run("CREATE TABLE towns (id int32, gid varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE \"the shops\" (town int32, town_gid varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO towns VALUES (1, 'a'), (2, 'b')"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO \"the shops\" VALUES (2, NULL), (1, NULL), (5, 'stays')"),
            GXE_SUCCESS);
  const auto migrate = [&] {
    return GX_table_migrate_relationship_class_key(handle_, u"towns", u"id", u"gid", u"the shops",
                                                   u"town", u"town_gid");
  };
  EXPECT_EQ(migrate(), GXE_TABLE_NOT_REGISTERED);
  ASSERT_NO_FATAL_FAILURE(register_table("towns"));
  ASSERT_NO_FATAL_FAILURE(register_table("the shops"));
  ASSERT_EQ(migrate(), GXE_SUCCESS);
  char keys[20] = "";
  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "SELECT group_concat(town_gid) FROM (SELECT town_gid FROM \"the "
                                  "shops\" ORDER BY town_gid) sorted"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_string(stream_, 1, keys), GXE_SUCCESS);
  EXPECT_STREQ(keys, "a,b,stays");
}

class VersionedServices : public kob::test::Parcels {};

// A table with versions has rows that only some of its states show.
TEST_F(VersionedServices, SeeTheRowsOfStates) {
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN gid varchar(9)"), GXE_SUCCESS);
  ASSERT_EQ(insert(0, {1, 1}), 1);
  give_versions();
  const char *columns[] = {"n", "gid"}, *ids[] = {"a", "b", "b"};
  ASSERT_EQ(see(edit(0)), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "parcels", 2, columns), GXE_SUCCESS);
  for (const char* id : ids) {
    const int32_t n = 1;
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_string(stream_, 2, id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  int32_t count = 0;
  WChar** list = nullptr;
  ASSERT_EQ(GX_table_validate_objectid_to_globalid_mapping(handle_, u"parcels", u"id", u"gid",
                                                           &count, &list),
            GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(std::u16string(list[0]).substr(0, 2), u"b\t");
  GX_free_string_arrayW(count, list);

  ASSERT_EQ(run("CREATE TABLE owners (id INTEGER PRIMARY KEY, parcel int32, gid varchar(9))"), 0);
  const std::string changes = "kob_v" + std::to_string(registration_->reg_id);
  ASSERT_EQ(run(("INSERT INTO owners SELECT 1, min(id), NULL FROM " + changes).c_str()), 0);
  ASSERT_EQ(GX_reginfo_set_table_name(registration_, "owners"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_multiversion(registration_, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration_), GXE_SUCCESS);
  ASSERT_EQ(GX_table_migrate_relationship_class_key(handle_, u"parcels", u"id", u"gid", u"owners",
                                                    u"parcel", u"gid"),
            GXE_SUCCESS);
  const auto ask = [&](const std::string& sql) {
    char text[20] = "";
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_string(stream_, 1, text), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return std::string(text);
  };
  ASSERT_EQ(see(0), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT gid FROM owners"), "a");

  // The other way round, where the row that gets a key is in the table itself.
  for (const bool in_transaction : {false, true}) {
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(GX_table_migrate_relationship_class_key(handle_, u"owners", u"id", u"gid", u"parcels",
                                                      u"n", u"gid"),
              GXE_SUCCESS);
    const std::string all = "SELECT min(gid) || max(gid) || count(gid) FROM ";
    EXPECT_EQ(ask(all + "parcels"), "aa1");
    EXPECT_EQ(ask(all + changes), "aa3");
    EXPECT_EQ(run("UPDATE parcels SET gid = ''"), GXE_STREAM_HAS_NO_STATE);
    if (in_transaction) EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  }
}

TEST_F(TableServices, TellWhetherAnInsertCouldWork) {
  ASSERT_EQ(run("CREATE TABLE t (a int32 NOT NULL, b int32 NOT NULL DEFAULT 5, c text)"),
            GXE_SUCCESS);
  GX_TABLE_METADATA* t = nullptr;
  ASSERT_EQ(GX_table_metadata_create(&t), GXE_SUCCESS);
  const auto check = [&](std::vector<const char*> columns) {
    return GX_table_validate_insert(t, static_cast<int32_t>(columns.size()), columns.data());
  };
  EXPECT_EQ(check({"a"}), GXE_BAD_TABLE_METADATA);
  ASSERT_EQ(GX_table_metadata_get(handle_, "t", GX_TABLE_METADATA_ALL, t), GXE_SUCCESS);
  EXPECT_EQ(check({}), GXE_INVALID_PARAMETER);
  EXPECT_EQ(check({"A"}), GXE_SUCCESS);
  EXPECT_EQ(check({"b", "c"}), GXE_INSERT_WOULD_FAIL);
  EXPECT_EQ(check({"a", "missing"}), GXE_COLUMN_NOT_FOUND);
  t->permissions = GX_SELECT_PRIVILEGE;
  EXPECT_EQ(check({"missing"}), GXE_NO_PERMISSION);
  GX_table_metadata_free(t);
}

TEST_F(TableServices, KeepSetsOfKeys) {
  char table[420];
  int32_t first = 0, second = 0;
  ASSERT_EQ(GX_keysettable_create(handle_, table), GXE_SUCCESS);
  ASSERT_EQ(GX_keysettable_get_keyset_id(handle_, &first), GXE_SUCCESS);
  ASSERT_EQ(GX_keysettable_get_keyset_id(handle_, &second), GXE_SUCCESS);
  EXPECT_NE(first, second);
  const char* columns[] = {"keyset_id", "number"};
  ASSERT_EQ(GX_stream_insert_table(stream_, table, 2, columns), GXE_SUCCESS);
  for (const int32_t set : {first, second}) {
    const int64_t number = 5'000'000'000;
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &set), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_int64(stream_, 2, &number), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_keysettable_delete_keyset(handle_, first), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT keyset_id FROM kob_keys"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  int32_t left = 0;
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &left), GXE_SUCCESS);
  EXPECT_EQ(left, second);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_keysettable_remove(handle_, "other"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_keysettable_remove(handle_, table), GXE_SUCCESS);
}

// A query may be limited to a set, whose keys go with the connection's user.
TEST_F(TableServices, SetsOfKeysChooseRows) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 'one'), (2, 'two'), (3, 'three')"), GXE_SUCCESS);
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  const char *columns[] = {"name"}, *tables[] = {"t"};
  ASSERT_EQ(GX_queryinfo_set_columns(query, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "id < 3 ORDER BY id"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_keyset_parameters(query, 7, "number", "t", "id"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_NO_KEYSET_FOR_QUERY);
  char table[420];
  ASSERT_EQ(GX_keysettable_create(handle_, table), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO kob_keys VALUES (7, 2, 'one'), (7, 3, NULL), (8, 1, NULL)"), 0);

  const auto names = [&] {
    EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::string all;
    for (char name[10]; GX_stream_fetch(stream_) == GXE_SUCCESS; all += name + std::string(" "))
      EXPECT_EQ(GX_stream_get_string(stream_, 1, name), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return all;
  };
  EXPECT_EQ(names(), "two ");
  ASSERT_EQ(GX_queryinfo_set_keyset_parameters(query, 7, "text", "t", "name"), GXE_SUCCESS);
  EXPECT_EQ(names(), "one ");
  for (const auto& [key, of, column, status] :
       {std::tuple{"number", "other", "id", GXE_TABLE_NOT_FOUND},
        {"number", "t", "other", GXE_COLUMN_NOT_FOUND},
        {"other", "t", "id", GXE_COLUMN_NOT_FOUND}}) {
    ASSERT_EQ(GX_queryinfo_set_keyset_parameters(query, 7, key, of, column), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_query_with_info(stream_, query), status);
  }
  GX_queryinfo_free(query);
}

TEST_F(TableServices, XmlColumnsHoldDocuments) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, note varchar(9))"), GXE_SUCCESS);
  GX_XMLCOLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_xmlcolumninfo_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_set_xml_column(column, "t", "doc"), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumn_get_info(handle_, "t", "doc", column), GXE_XML_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_xmlcolumn_alter(handle_, column), GXE_XML_COLUMN_NOT_FOUND);
  ASSERT_EQ(GX_xmlcolumn_create(handle_, column), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumn_create(handle_, column), GXE_XML_COLUMN_EXISTS);
  EXPECT_EQ(GX_xmlcolumn_alter(handle_, column), GXE_SUCCESS);

  const char* columns[] = {"doc"};
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_xmldoc_create(&document), GXE_SUCCESS);
  ASSERT_EQ(GX_xmldoc_set_text(document, 4, "<a/>"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_xml(stream_, 1, document), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_xmldoc_free(document);

  int32_t id = 0;
  char table[420], name[129];
  ASSERT_EQ(GX_xmlcolumn_get_info(handle_, "t", "doc", column), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumninfo_get_id(column, &id), GXE_SUCCESS);
  EXPECT_GT(id, 0);
  EXPECT_EQ(GX_xmlcolumninfo_get_xml_column(column, table, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "doc");
  EXPECT_EQ(GX_xmlcolumn_get_info(handle_, "t", "note", column), GXE_XML_COLUMN_NOT_FOUND);

  EXPECT_EQ(GX_xmlcolumn_delete(handle_, "t", "doc"), GXE_XML_COLUMN_HAS_VALUES);
  ASSERT_EQ(run("UPDATE t SET doc = NULL"), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumn_delete(handle_, "t", "note"), GXE_XML_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_xmlcolumn_delete(handle_, "t", "doc"), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumn_delete(handle_, "t", "doc"), GXE_XML_COLUMN_NOT_FOUND);
  GX_xmlcolumninfo_free(column);
}

// What SQLite has not is refused, and the connection goes on.
TEST_F(TableServices, RefuseWhatSqliteHasNot) {
  ASSERT_EQ(run("CREATE TABLE t (a blob)"), GXE_SUCCESS);
  double expiration = 0;
  EXPECT_EQ(GX_table_get_expiration(handle_, u"t", &expiration), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_table_migrate_attribute_binary(handle_, "t", "a", "BLOBS"), GXE_DBMS_UNSUPPORTED);

  GX_XMLCOLUMNINFO* column = nullptr;
  GX_XMLSCHEMAINFO* schema = nullptr;
  ASSERT_EQ(GX_xmlcolumninfo_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschemainfo_create(&schema), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_set_xml_column(column, "t", "x"), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_set_xml_schema(column, "s"), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumn_create(handle_, column), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_xmlschema_create(handle_, schema), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_xmlschema_delete(handle_, "s", 0), GXE_DBMS_UNSUPPORTED);
  GX_xmlschemainfo_free(schema);
  GX_xmlcolumninfo_free(column);
  EXPECT_EQ(run("INSERT INTO t VALUES (x'00')"), GXE_SUCCESS);
}

}  // namespace

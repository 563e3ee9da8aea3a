// Columns, indexes and schemas of XML: what servers are asked, and what becomes of their answers.
#include <gtest/gtest.h>

#include <string>

#include "base/protocol/xml_record.h"
#include "base/system/record_tags.h"
#include "kob/xml_column.h"
#include "kob/xml_index.h"
#include "kob/xml_schema.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

class XmlIndex : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(GX_xmlindexinfo_create(&index_), GXE_SUCCESS);
    ASSERT_EQ(GX_xmltaginfo_create(&tag_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_xmltaginfo_free(tag_);
    GX_xmlindexinfo_free(index_);
  }
  int32_t add(const char* name, int32_t type) {
    EXPECT_EQ(GX_xmltaginfo_set_name(tag_, name), GXE_SUCCESS);
    EXPECT_EQ(GX_xmltaginfo_set_data_type(tag_, type), GXE_SUCCESS);
    return GX_xmlindexinfo_add_tag(index_, tag_);
  }
  GX_XMLINDEXINFO* index_ = nullptr;
  GX_XMLTAGINFO* tag_ = nullptr;
};

TEST_F(XmlIndex, HasOneTagOfEachName) {
  EXPECT_EQ(GX_xmlindexinfo_add_tag(index_, tag_), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_xmltaginfo_set_name(tag_, ""), GXE_TAG_NAME_TOO_LONG);
  EXPECT_EQ(add("a", 1), GXE_SUCCESS);
  EXPECT_EQ(add("A", 2), GXE_SUCCESS);
  EXPECT_EQ(add("a", 4), GXE_SUCCESS);
  int32_t count = 0;
  GX_XMLTAGINFO** tags = nullptr;
  ASSERT_EQ(GX_xmlindexinfo_get_tags(index_, &count, &tags), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(tags[0]->data_type, 4);
  EXPECT_EQ(view(tags[1]->name), u"A");
  GX_xmltaginfo_free_array(count, tags);
}

TEST_F(XmlIndex, BelongsToItsColumnAsACopy) {
  GX_XMLCOLUMNINFO *column = nullptr, *copy = nullptr;
  ASSERT_EQ(GX_xmlcolumninfo_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_create(&copy), GXE_SUCCESS);
  ASSERT_EQ(add("a", 1), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_set_index(column, index_), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlindexinfo_delete_tags(index_), GXE_SUCCESS);
  ASSERT_EQ(GXS_xmlcolumninfo_duplicate(column, copy), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlcolumninfo_set_index(column, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumninfo_has_index(column), 0);
  ASSERT_EQ(GX_xmlcolumninfo_get_index(copy, index_), GXE_SUCCESS);
  EXPECT_EQ(index_->num_tags, 1);
  int32_t storage = 9;
  EXPECT_EQ(GX_xmlcolumninfo_get_storage_type(copy, &storage), GXE_SUCCESS);
  EXPECT_EQ(storage, 9);
  EXPECT_EQ(GX_xmlcolumninfo_set_storage_type(copy, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumninfo_set_storage_type(copy, 2), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlcolumninfo_get_storage_type(copy, &storage), GXE_SUCCESS);
  EXPECT_EQ(storage, 1);
  GX_xmlcolumninfo_free(column);
  GX_xmlcolumninfo_free(copy);
}

TEST_F(XmlIndex, KeepsItsNameWhateverTheServerSends) {
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_xmldoc_create(&document), GXE_SUCCESS);
  ASSERT_EQ(GX_xmldoc_set_text(document, 4, "<a/>"), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlindexinfo_set_name(index_, "mine"), GXE_SUCCESS);
  ASSERT_EQ(add("old", 1), GXE_SUCCESS);
  GX_XMLTAGINFO found[2] = {};
  GX_XMLINDEXINFO answer{};
  put(answer.name, u"other");
  put(found[1].name, u"new");
  answer.num_tags = 2;
  answer.tags = found;
  ScriptedConnection connection({
      expects(Command::GenerateXmlIndexFromDoc, by([](CHANLSYS* c) {
                GX_XMLDOC read{};
                GX_XMLINDEXINFO index{};
                int32_t status = CH_read_xmldoc(c, &read);
                if (!status) status = CH_read_xml_index(c, &index);
                std::free(read.text);
                std::free(index.tags);
                return status;
              })),
      sends(0, by([&](CHANLSYS* c) { return CH_write_xml_index(c, &answer); })),
      expects(Command::XmlIndexGetList),
      sends(0, 2, by([&](CHANLSYS* c) { return CH_write_xml_index(c, &answer); }),
            by([&](CHANLSYS* c) { return CH_write_xml_index(c, &answer); })),
  });
  ASSERT_EQ(GX_xmlindexinfo_generate_from_doc(connection.handle(), index_, document), GXE_SUCCESS);
  EXPECT_EQ(view(index_->name), u"mine");
  ASSERT_EQ(index_->num_tags, 2);
  EXPECT_EQ(view(index_->tags[1].name), u"new");
  GX_XMLINDEXINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_xmlindex_get_info_list(connection.handle(), &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(view(list[1]->tags[1].name), u"new");
  GX_xmlindex_free_info_list(count, list);
  EXPECT_EQ(GX_xmlindex_create_template(connection.handle(), index_), GXE_WRONG_XML_INDEX_TYPE);
  GX_xmldoc_free(document);
}

TEST(XmlSchema, OwnsTheDocumentsThatItGot) {
  GX_XMLSCHEMADOC* document = nullptr;
  GX_XMLSCHEMACOL* collection = nullptr;
  GX_XMLSCHEMAINFO *schema = nullptr, *received = nullptr;
  ASSERT_EQ(GX_xmlschemadoc_create(&document), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschemadoc_set_text(document, 3, "abc"), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschema_collection_create(&collection), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschema_collection_add_doc(collection, document), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschemainfo_create(&schema), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschemainfo_create(&received), GXE_SUCCESS);
  ASSERT_EQ(GX_xmlschemainfo_set_schema_collection(schema, collection), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlschemainfo_set_registration_flag(schema, 0x40), GXE_INVALID_XML_SCHEMA_CREATE);
  EXPECT_EQ(GX_xmlschemainfo_set_registration_flag(schema, 0x41), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlschemainfo_set_registration_flag(schema, 0x02), GXE_SUCCESS);
  const auto answer = by([&](CHANLSYS* c) { return CH_write_xml_schema(c, schema); });
  ScriptedConnection connection({expects(Command::XmlSchemaGetInfo, u"s"), sends(0, answer),
                                 expects(Command::XmlSchemaGetInfo, u"s"), sends(0, answer)});
  // What came first goes when more comes.
  for (int i = 0; i < 2; ++i)
    ASSERT_EQ(GX_xmlschema_get_info(connection.handle(), "s", received), GXE_SUCCESS);
  int32_t flag = 0, count = 0;
  EXPECT_EQ(GX_xmlschemainfo_get_registration_flag(received, &flag), GXE_SUCCESS);
  EXPECT_EQ(flag, 0x43);
  ASSERT_EQ(GX_xmlschemainfo_get_schema_collection(received, collection), GXE_SUCCESS);
  GX_xmlschemainfo_free(received);
  GX_XMLSCHEMADOC** documents = nullptr;
  ASSERT_EQ(GX_xmlschema_collection_get_doc(collection, &count, &documents), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  char text[4] = "";
  EXPECT_EQ(GX_xmlschemadoc_get_text(documents[0], text), GXE_SUCCESS);
  EXPECT_STREQ(text, "abc");
  std::free(documents);
  GX_xmlschema_collection_free(collection);
  GX_xmlschemainfo_free(schema);
  GX_xmlschemadoc_free(document);
}

TEST(XmlSchema, UpdatesNeedAnOptionOfTheirDbms) {
  GX_XMLSCHEMAINFO schema{};
  GXS_initialize_xmlschema(&schema);
  const auto read = by([](CHANLSYS* c) {
    GX_XMLSCHEMAINFO* read = nullptr;
    GX_xmlschemainfo_create(&read);
    GX_xmldoc_free(std::exchange(read->properties, nullptr));
    const int32_t status = CH_read_xml_schema(c, read);
    GX_xmlschema_collection_free(std::exchange(read->documents, nullptr));
    GX_xmlschemainfo_free(read);
    return status;
  });
  ScriptedConnection connection(
      {expects(Command::XmlSchemaUpdate, u"s", read, read, 0x200), sends(0)});
  const auto update = [&](const char16_t* dbms, int32_t option) {
    put(connection.state().release.desc, dbms);
    connection.state().dbms_id = 0;
    return GX_xmlschema_updateW(connection.handle(), u"s", &schema, &schema, option);
  };
  EXPECT_EQ(update(u"PostgreSQL 15", 0x40), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(update(u"Oracle 12", 0x80), GXE_INVALID_XML_SCHEMA_UPDATE);
  EXPECT_EQ(update(u"Oracle 12", 0x200), GXE_SUCCESS);
}

}  // namespace
}  // namespace kob

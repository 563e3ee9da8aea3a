// SQLite keeps XML documents as texts. It has neither indexes of their tags nor schemas for them:
// these commands are refused, with what comes with them.
#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/xml_record.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

void read_index(Session& s) {
  GX_XMLINDEXINFO index{};
  if (!s.is_lost()) s.check(CH_read_xml_index(s.channel(), &index));
  std::free(index.tags);
}

}  // namespace

void refuse_xml_column(Session& s) {
  GX_XMLCOLUMNINFO column{};
  if (!s.is_lost()) s.check(CH_read_xml_column(s.channel(), &column));
  if (column.index) std::free(column.index->tags);
  std::free(column.index);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_xml_index(Session& s) {
  read_index(s);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_xml_analysis(Session& s) {
  GX_XMLDOC document{};
  if (!s.is_lost()) s.check(CH_read_xmldoc(s.channel(), &document));
  std::free(document.text);
  read_index(s);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_xml_schema(Session& s) {
  const auto release = [](GX_XMLDOC* document) {
    if (document) std::free(document->text);
    std::free(document);
  };
  GX_XMLSCHEMAINFO schema{};
  if (!s.is_lost()) s.check(CH_read_xml_schema(s.channel(), &schema));
  release(schema.properties);
  for (int32_t i = 0; schema.documents && i < schema.documents->num_documents; ++i) {
    release(schema.documents->documents[i].text);
    release(schema.documents->documents[i].properties);
  }
  if (schema.documents) std::free(schema.documents->documents);
  std::free(schema.documents);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::XmlColumnCreate, refuse_xml_column},
    {Command::XmlColumnAlter, refuse_xml_column},
    {Command::XmlColumnDelete, refuse<Text, Text>},
    {Command::XmlColumnGetInfo, refuse<Text, Text>},
    {Command::XmlIndexCreate, refuse_xml_index},
    {Command::XmlIndexAlter, refuse_xml_index},
    {Command::XmlIndexDelete, refuse<Text>},
    {Command::XmlIndexGetByName, refuse<Text>},
    {Command::XmlIndexGetList, deny<>},
    {Command::XmlIndexUpdTextIndex, refuse<Text, Text>},
    {Command::GenerateXmlIndexFromDoc, refuse_xml_analysis},  // of a document, for an index
    {Command::XmlGetTagConflicts, refuse_xml_analysis},       // of a document, for an index
    {Command::XmlSchemaCreateKOB, refuse_xml_schema},
    {Command::XmlSchemaGetInfo, refuse<Text>},
    {Command::XmlSchemaDelete, refuse<Text, int32_t>},
};

}  // namespace kob::sqlite

// SQLite keeps XML documents as texts. It has neither indexes of their tags nor schemas for them:
// these commands are refused, with what comes with them.
#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/xml_record.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
template <>
struct Wire<GX_XMLINDEXINFO> {
  static constexpr auto read = CH_read_xml_index;
  static void release(GX_XMLINDEXINFO& index) { std::free(index.tags); }
};
template <>
struct Wire<GX_XMLCOLUMNINFO> {
  static constexpr auto read = CH_read_xml_column;
  static void release(GX_XMLCOLUMNINFO& column) {
    if (column.index) std::free(column.index->tags);
    std::free(column.index);
  }
};
template <>
struct Wire<GX_XMLDOC> {
  static constexpr auto read = CH_read_xmldoc;
  static void release(GX_XMLDOC& document) { std::free(document.text); }
};
template <>
struct Wire<GX_XMLSCHEMAINFO> {
  static constexpr auto read = CH_read_xml_schema;
  static void release(GX_XMLSCHEMAINFO& schema) {
    free_document(schema.properties);
    for (int32_t i = 0; schema.documents && i < schema.documents->num_documents; ++i) {
      free_document(schema.documents->documents[i].text);
      free_document(schema.documents->documents[i].properties);
    }
    if (schema.documents) std::free(schema.documents->documents);
    std::free(schema.documents);
  }
  static void free_document(GX_XMLDOC* document) {
    if (document) std::free(document->text);
    std::free(document);
  }
};

const Commands kCommands = {
    {Command::XmlColumnCreate, refuse<GX_XMLCOLUMNINFO>},
    {Command::XmlColumnAlter, refuse<GX_XMLCOLUMNINFO>},
    {Command::XmlColumnDelete, refuse<Text, Text>},
    {Command::XmlColumnGetInfo, refuse<Text, Text>},
    {Command::XmlIndexCreate, refuse<GX_XMLINDEXINFO>},
    {Command::XmlIndexAlter, refuse<GX_XMLINDEXINFO>},
    {Command::XmlIndexDelete, refuse<Text>},
    {Command::XmlIndexGetByName, refuse<Text>},
    {Command::XmlIndexGetList, deny<>},
    {Command::XmlIndexUpdTextIndex, refuse<Text, Text>},
    {Command::GenerateXmlIndexFromDoc, refuse<GX_XMLDOC, GX_XMLINDEXINFO>},
    {Command::XmlGetTagConflicts, refuse<GX_XMLDOC, GX_XMLINDEXINFO>},
    {Command::XmlSchemaCreateKOB, refuse<GX_XMLSCHEMAINFO>},
    {Command::XmlSchemaGetInfo, refuse<Text>},
    {Command::XmlSchemaDelete, refuse<Text, int32_t>},
};

}  // namespace kob::sqlite

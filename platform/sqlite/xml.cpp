#include "platform/sqlite/xml.h"

#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/xml_record.h"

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

}  // namespace kob::sqlite

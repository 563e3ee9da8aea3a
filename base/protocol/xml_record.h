// XML documents, and the columns, indexes and schemas of XML. All are sequences of single items; a
// document is a blob.
//
// What a reader allocates is the record's, also after a failure.
#ifndef KOB_BASE_PROTOCOL_XML_RECORD_H_
#define KOB_BASE_PROTOCOL_XML_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/xml.h"

// With `trailer`, 8 bytes follow the text when it says so itself (bit 1 of its sixth byte) and has
// room for them. GXE_BAD_XMLDOC for null.
GX_API int32_t CH_write_xmldoc(CHANLSYS* channel, const GX_XMLDOC* document, int32_t trailer);
// The text that the record owned is freed.
GX_API int32_t CH_read_xmldoc(CHANLSYS* channel, GX_XMLDOC* document);

// Writer and reader know the count.
GX_API int32_t CH_write_xml_tag_array(CHANLSYS* channel, const GX_XMLTAGINFO* tags, int32_t count);
GX_API int32_t CH_read_xml_tag_array(CHANLSYS* channel, GX_XMLTAGINFO* tags, int32_t count);
KOB_DECLARE_RECORD(xml_index, GX_XMLINDEXINFO);
KOB_DECLARE_RECORD(xml_column, GX_XMLCOLUMNINFO);
// GXE_INVALID_XMLSCHEMA for null.
KOB_DECLARE_RECORD(xml_schema, GX_XMLSCHEMAINFO);

#endif  // KOB_BASE_PROTOCOL_XML_RECORD_H_

/* XML columns, their documents, indexes and schemas. */
#ifndef KOB_XML_H
#define KOB_XML_H

#include "kob/types.h"

typedef struct GX_XMLDOC {
  char tag[4]; /* "XdN" */
  int32_t reserved4;
  int32_t length;
  int32_t capacity; /* 0: the text belongs to somebody else */
  char* text;
} GX_XMLDOC;
GX_RECORD_SIZE(GX_XMLDOC, 24);

typedef struct GX_XMLTAGINFO {
  char tag[4]; /* "XaG" */
  WChar name[1024];
  int32_t data_type;
  int32_t alias;
  WChar description[65];
  int32_t is_excluded;
  int32_t reserved2196;
} GX_XMLTAGINFO;
GX_RECORD_SIZE(GX_XMLTAGINFO, 2200);
GX_FIELD_AT(GX_XMLTAGINFO, is_excluded, 2192);

typedef struct GX_XMLINDEXINFO {
  char tag[4]; /* "XiN" */
  int32_t reserved4;
  int32_t index_type;
  WChar owner[129];
  WChar name[32];
  WChar description[65];
  int32_t num_tags;
  GX_XMLTAGINFO* tags;
} GX_XMLINDEXINFO;
GX_RECORD_SIZE(GX_XMLINDEXINFO, 480);
GX_FIELD_AT(GX_XMLINDEXINFO, num_tags, 464);

typedef struct GX_XMLCOLUMNINFO {
  char tag[4]; /* "XcO" */
  int32_t id;
  WChar table_name[420];
  WChar column_name[129];
  WChar config_keyword[33];
  int32_t minimum_id;
  GX_XMLINDEXINFO* index; /* owned, or null */
  int32_t flags;
  WChar xml_schema[1001];
} GX_XMLCOLUMNINFO;
GX_RECORD_SIZE(GX_XMLCOLUMNINFO, 3192);
GX_FIELD_AT(GX_XMLCOLUMNINFO, index, 1176);

typedef struct GX_XMLSCHEMADOC {
  char tag[4]; /* "Xst" */
  int32_t reserved4;
  GX_XMLDOC* text; /* this and the properties: owned, or null */
  WChar location[1001];
  GX_XMLDOC* properties;
} GX_XMLSCHEMADOC;
GX_RECORD_SIZE(GX_XMLSCHEMADOC, 2032);
GX_FIELD_AT(GX_XMLSCHEMADOC, properties, 2024);

typedef struct GX_XMLSCHEMACOL {
  char tag[4]; /* "XsC" */
  int32_t num_documents;
  GX_XMLSCHEMADOC* documents;
} GX_XMLSCHEMACOL;
GX_RECORD_SIZE(GX_XMLSCHEMACOL, 16);

typedef struct GX_XMLSCHEMAINFO {
  char tag[4]; /* "XsO" */
  WChar name[1001];
  int16_t owns_documents; /* that the server has sent */
  GX_XMLSCHEMACOL* documents;
  GX_XMLDOC* properties;
  int32_t is_registered;
} GX_XMLSCHEMAINFO;
GX_RECORD_SIZE(GX_XMLSCHEMAINFO, 2032);
GX_FIELD_AT(GX_XMLSCHEMAINFO, documents, 2008);

/*
 * Documents are bytes, of whatever character set; nothing ends them but their length. SQLite stores
 * any. PostgreSQL refuses what is no XML, and what is not in the character set that the document
 * names in its first line, or in UTF-8 without one. The caller of GX_xmldoc_get_text has room for
 * the text, and for at least one byte.
 */
GX_API int32_t GX_xmldoc_create(GX_XMLDOC** xml_doc);
GX_API void GX_xmldoc_free(GX_XMLDOC* xml_doc);
GX_API int32_t GX_xmldoc_get_length(const GX_XMLDOC* xml_doc, int32_t* length);
GX_API int32_t GX_xmldoc_get_text(const GX_XMLDOC* xml_doc, char* text);
GX_API int32_t GX_xmldoc_set_text(GX_XMLDOC* xml_doc, int32_t num_bytes, const char* text);

/* For program parts that hold documents inside their own records, cleared before. */
GX_API int32_t GXS_xmldoc_ok(const GX_XMLDOC* xml_doc);
GX_API int32_t GXS_initialize_xmldoc(GX_XMLDOC* xml_doc);

#endif

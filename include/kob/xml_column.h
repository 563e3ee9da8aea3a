/* Columns of XML documents, and how they are described. */
#ifndef KOB_XML_COLUMN_H
#define KOB_XML_COLUMN_H

#include "kob/xml.h"

/* The minimum id is 1 at least, and the keyword names the storage parameters. */
GX_API int32_t GX_xmlcolumninfo_create(GX_XMLCOLUMNINFO** xmlcolumn);
GX_API void GX_xmlcolumninfo_free(GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumninfo_get_id(const GX_XMLCOLUMNINFO* xmlcolumn, int32_t* xmlcolumn_id);
/* Room for 32 units; 420 and 129; 1,000. */
GX_API int32_t GX_xmlcolumninfo_get_creation_keywordW(const GX_XMLCOLUMNINFO* xmlcolumn,
                                                      WChar* config_keyword);
GX_API int32_t GX_xmlcolumninfo_get_creation_keyword(const GX_XMLCOLUMNINFO* xmlcolumn,
                                                     char* config_keyword);
GX_API int32_t GX_xmlcolumninfo_set_creation_keywordW(GX_XMLCOLUMNINFO* xmlcolumn,
                                                      const WChar* config_keyword);
GX_API int32_t GX_xmlcolumninfo_set_creation_keyword(GX_XMLCOLUMNINFO* xmlcolumn,
                                                     const char* config_keyword);
GX_API int32_t GX_xmlcolumninfo_get_xml_columnW(const GX_XMLCOLUMNINFO* xmlcolumn, WChar* table,
                                                WChar* column_name);
GX_API int32_t GX_xmlcolumninfo_get_xml_column(const GX_XMLCOLUMNINFO* xmlcolumn, char* table,
                                               char* column_name);
GX_API int32_t GX_xmlcolumninfo_set_xml_columnW(GX_XMLCOLUMNINFO* xmlcolumn, const WChar* table,
                                                const WChar* column_name);
GX_API int32_t GX_xmlcolumninfo_set_xml_column(GX_XMLCOLUMNINFO* xmlcolumn, const char* table,
                                               const char* column_name);
GX_API int32_t GX_xmlcolumninfo_get_xml_schemaW(const GX_XMLCOLUMNINFO* xmlcolumn,
                                                WChar* schema_name);
GX_API int32_t GX_xmlcolumninfo_get_xml_schema(const GX_XMLCOLUMNINFO* xmlcolumn,
                                               char* schema_name);
GX_API int32_t GX_xmlcolumninfo_set_xml_schemaW(GX_XMLCOLUMNINFO* xmlcolumn,
                                                const WChar* xml_schema);
GX_API int32_t GX_xmlcolumninfo_set_xml_schema(GX_XMLCOLUMNINFO* xmlcolumn, const char* xml_schema);
GX_API int32_t GX_xmlcolumninfo_get_minimum_id(const GX_XMLCOLUMNINFO* xmlcolumn,
                                               int32_t* minimum_id);
GX_API int32_t GX_xmlcolumninfo_set_minimum_id(GX_XMLCOLUMNINFO* xmlcolumn, int32_t minimum_id);
/* 1 or 2; the type stays as it was when the column has none. What is set once stays set. */
GX_API int32_t GX_xmlcolumninfo_get_storage_type(const GX_XMLCOLUMNINFO* xmlcolumn,
                                                 int32_t* storage_type);
GX_API int32_t GX_xmlcolumninfo_set_storage_type(GX_XMLCOLUMNINFO* xmlcolumn, int32_t storage_type);
GX_API int32_t GX_xmlcolumninfo_set_uncompress_mode(GX_XMLCOLUMNINFO* xmlcolumn);
/* 1 or 0; 0 also for what is no live record. */
GX_API int32_t GX_xmlcolumninfo_is_in_uncompress_mode(const GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumninfo_is_in_alter_index_mode(const GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumninfo_has_index(const GX_XMLCOLUMNINFO* xmlcolumn);
/* Copies. Null takes the column's index away; without one the caller's record stays as it was. */
GX_API int32_t GX_xmlcolumninfo_set_index(GX_XMLCOLUMNINFO* xmlcolumn,
                                          const GX_XMLINDEXINFO* index);
GX_API int32_t GX_xmlcolumninfo_get_index(const GX_XMLCOLUMNINFO* xmlcolumn,
                                          GX_XMLINDEXINFO* index);

/*
 * Columns of the database. A GX_XML_TYPE of GX_table_create is one as well; this adds one to a
 * table that is there. GX_xmlcolumn_alter gives it the index of the description, or none when that
 * has none.
 *
 * SQLite and PostgreSQL keep the description of an index, and search by words (kob/fulltext.h)
 * whatever it says. They have no schemas for documents (GXE_DBMS_UNSUPPORTED). An index of type 1
 * is the template with its name, whose tags the column has then (kob/xml_index.h).
 */
GX_API int32_t GX_xmlcolumn_create(GX_CONNECTION* handle, const GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumn_alter(GX_CONNECTION* handle, const GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumn_deleteW(GX_CONNECTION* handle, const WChar* table, const WChar* column);
GX_API int32_t GX_xmlcolumn_delete(GX_CONNECTION* handle, const char* table, const char* column);
GX_API int32_t GX_xmlcolumn_get_infoW(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* column, GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GX_xmlcolumn_get_info(GX_CONNECTION* handle, const char* table, const char* column,
                                     GX_XMLCOLUMNINFO* xmlcolumn);

/* For program parts that hold the record themselves. */
GX_API int32_t GXS_initialize_xmlcolumn(GX_XMLCOLUMNINFO* xmlcolumn);
GX_API int32_t GXS_xmlcolumninfo_duplicate(const GX_XMLCOLUMNINFO* source,
                                           GX_XMLCOLUMNINFO* target);

#endif

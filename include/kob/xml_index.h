/* Indexes of XML columns, and the tags that they are made of. */
#ifndef KOB_XML_INDEX_H
#define KOB_XML_INDEX_H

#include "kob/xml.h"

/* Which tags of documents are indexed. The type is 1 for a template, 2 for the tags that are
 * listed, 3 for all tags, as in a new description, and 4 for all, whose values are texts. */
GX_API int32_t GX_xmlindexinfo_create(GX_XMLINDEXINFO** xml_index);
GX_API void GX_xmlindexinfo_free(GX_XMLINDEXINFO* xml_index);
GX_API int32_t GX_xmlindexinfo_get_type(const GX_XMLINDEXINFO* xml_index, int32_t* index_type);
GX_API int32_t GX_xmlindexinfo_set_type(GX_XMLINDEXINFO* xml_index, int32_t index_type);
/* With the owner, if it is known: room for 161 units, and for 162 bytes. */
GX_API int32_t GX_xmlindexinfo_get_nameW(const GX_XMLINDEXINFO* xml_index, WChar* name);
GX_API int32_t GX_xmlindexinfo_get_name(const GX_XMLINDEXINFO* xml_index, char* name);
GX_API int32_t GX_xmlindexinfo_set_nameW(GX_XMLINDEXINFO* xml_index, const WChar* name);
GX_API int32_t GX_xmlindexinfo_set_name(GX_XMLINDEXINFO* xml_index, const char* name);
/* Room for 65 units; null empties it. */
GX_API int32_t GX_xmlindexinfo_get_descriptionW(const GX_XMLINDEXINFO* xml_index,
                                                WChar* description);
GX_API int32_t GX_xmlindexinfo_get_description(const GX_XMLINDEXINFO* xml_index, char* description);
GX_API int32_t GX_xmlindexinfo_set_descriptionW(GX_XMLINDEXINFO* xml_index,
                                                const WChar* description);
GX_API int32_t GX_xmlindexinfo_set_description(GX_XMLINDEXINFO* xml_index, const char* description);
/* Copies of all tags, which GX_xmltaginfo_free_array gives back. */
GX_API int32_t GX_xmlindexinfo_get_tags(const GX_XMLINDEXINFO* xml_index, int32_t* num_tags,
                                        GX_XMLTAGINFO*** tags);
/* A copy, in place of the tag of that name if there is one. */
GX_API int32_t GX_xmlindexinfo_add_tag(GX_XMLINDEXINFO* xml_index, const GX_XMLTAGINFO* tag);
GX_API int32_t GX_xmlindexinfo_delete_tags(GX_XMLINDEXINFO* xml_index);

/* The data type is 1 for texts, 2 for numbers, 3 for texts that are found as a whole, as in a new
 * description, 4 for dates, and 5 for dates with a time. Room for 1,024 units and for 65. */
GX_API int32_t GX_xmltaginfo_create(GX_XMLTAGINFO** tag);
GX_API void GX_xmltaginfo_free(GX_XMLTAGINFO* tag);
GX_API void GX_xmltaginfo_free_array(int32_t num_tags, GX_XMLTAGINFO** tags);
GX_API int32_t GX_xmltaginfo_get_nameW(const GX_XMLTAGINFO* tag, WChar* name);
GX_API int32_t GX_xmltaginfo_get_name(const GX_XMLTAGINFO* tag, char* name);
GX_API int32_t GX_xmltaginfo_set_nameW(GX_XMLTAGINFO* tag, const WChar* name);
GX_API int32_t GX_xmltaginfo_set_name(GX_XMLTAGINFO* tag, const char* name);
GX_API int32_t GX_xmltaginfo_get_descriptionW(const GX_XMLTAGINFO* tag, WChar* description);
GX_API int32_t GX_xmltaginfo_get_description(const GX_XMLTAGINFO* tag, char* description);
GX_API int32_t GX_xmltaginfo_set_descriptionW(GX_XMLTAGINFO* tag, const WChar* description);
GX_API int32_t GX_xmltaginfo_set_description(GX_XMLTAGINFO* tag, const char* description);
GX_API int32_t GX_xmltaginfo_get_data_type(const GX_XMLTAGINFO* tag, int32_t* data_type);
GX_API int32_t GX_xmltaginfo_set_data_type(GX_XMLTAGINFO* tag, int32_t data_type);
GX_API int32_t GX_xmltaginfo_get_alias(const GX_XMLTAGINFO* tag, int32_t* alias);
GX_API int32_t GX_xmltaginfo_set_alias(GX_XMLTAGINFO* tag, int32_t alias);
GX_API int32_t GX_xmltaginfo_is_excluded(const GX_XMLTAGINFO* tag);
GX_API int32_t GX_xmltaginfo_set_exclusion(GX_XMLTAGINFO* tag, int32_t is_excluded);

/*
 * Templates: descriptions that the server keeps by name, for columns to refer to. They have type 1.
 * While a column refers to one it can't be changed or deleted (GXE_XML_TEMPLATE_IN_USE). In
 * PostgreSQL only who has made one does that.
 *
 * SQLite and PostgreSQL keep full-text indexes of documents up to date by themselves: so the last
 * two only tell whether a column has one (GXE_NO_FULLTEXT_INDEX).
 */
GX_API int32_t GX_xmlindex_create_template(GX_CONNECTION* handle, const GX_XMLINDEXINFO* xml_index);
GX_API int32_t GX_xmlindex_alter_template(GX_CONNECTION* handle, const GX_XMLINDEXINFO* xml_index);
GX_API int32_t GX_xmlindex_delete_templateW(GX_CONNECTION* handle, const WChar* index_name);
GX_API int32_t GX_xmlindex_delete_template(GX_CONNECTION* handle, const char* index_name);
GX_API int32_t GX_xmlindex_get_infoW(GX_CONNECTION* handle, const WChar* index_name,
                                     GX_XMLINDEXINFO* xml_index);
GX_API int32_t GX_xmlindex_get_info(GX_CONNECTION* handle, const char* index_name,
                                    GX_XMLINDEXINFO* xml_index);
GX_API int32_t GX_xmlindex_get_info_list(GX_CONNECTION* handle, GX_XMLINDEXINFO*** xml_index_list,
                                         int32_t* count_addr);
GX_API void GX_xmlindex_free_info_list(int32_t count, GX_XMLINDEXINFO** xml_index_list);
GX_API int32_t GX_xmlindex_update_text_indexW(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* column);
GX_API int32_t GX_xmlindex_update_text_index(GX_CONNECTION* handle, const char* table,
                                             const char* column);
/* Gives the description the tags of a document, by the names that stand there, in place of its own.
 * GXE_XML_SYNTAX for what is no XML. */
GX_API int32_t GX_xmlindexinfo_generate_from_doc(GX_CONNECTION* handle, GX_XMLINDEXINFO* xml_index,
                                                 const GX_XMLDOC* xml_doc);
/* Tags whose values in the document are none of the type that the description has for them, with
 * the type that they are of. GX_xmltaginfo_free_array frees them. */
GX_API int32_t GX_xmldoc_get_tag_conflicts(GX_CONNECTION* handle, const GX_XMLDOC* xml_doc,
                                           const GX_XMLINDEXINFO* xml_index,
                                           int32_t* num_tag_conflicts, GX_XMLTAGINFO*** tags);

/* For program parts that hold the records themselves. */
GX_API int32_t GXS_initialize_xmlindex(GX_XMLINDEXINFO* xml_index);
GX_API int32_t GXS_initialize_xmltag(GX_XMLTAGINFO* tag);

#endif

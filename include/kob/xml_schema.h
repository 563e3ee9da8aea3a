/* Schemas of XML documents, to which columns can be bound. */
#ifndef KOB_XML_SCHEMA_H
#define KOB_XML_SCHEMA_H

#include "kob/xml.h"

/* Texts are bytes, as those of GX_XMLDOC. The location has room for 1,000 units. */
GX_API int32_t GX_xmlschemadoc_create(GX_XMLSCHEMADOC** schema_doc);
GX_API void GX_xmlschemadoc_free(GX_XMLSCHEMADOC* schema_doc);
GX_API int32_t GX_xmlschemadoc_get_length(const GX_XMLSCHEMADOC* schema_doc, int32_t* length);
GX_API int32_t GX_xmlschemadoc_get_text(const GX_XMLSCHEMADOC* schema_doc, char* text);
GX_API int32_t GX_xmlschemadoc_set_text(GX_XMLSCHEMADOC* schema_doc, int32_t num_bytes,
                                        const char* text);
GX_API int32_t GX_xmlschemadoc_property_get_length(const GX_XMLSCHEMADOC* schema_doc,
                                                   int32_t* length);
GX_API int32_t GX_xmlschemadoc_property_get_text(const GX_XMLSCHEMADOC* schema_doc, char* text);
GX_API int32_t GX_xmlschemadoc_property_set_text(GX_XMLSCHEMADOC* schema_doc, int32_t num_bytes,
                                                 const char* text);
GX_API int32_t GX_xmlschemadoc_get_locationW(const GX_XMLSCHEMADOC* schema_doc, WChar* location);
GX_API int32_t GX_xmlschemadoc_get_location(const GX_XMLSCHEMADOC* schema_doc, char* location);
GX_API int32_t GX_xmlschemadoc_set_locationW(GX_XMLSCHEMADOC* schema_doc, const WChar* location);
GX_API int32_t GX_xmlschemadoc_set_location(GX_XMLSCHEMADOC* schema_doc, const char* location);

/*
 * A collection refers to the texts of its documents: they must live longer than it. So must a
 * collection that was given to a schema.
 */
GX_API int32_t GX_xmlschema_collection_create(GX_XMLSCHEMACOL** collection);
GX_API void GX_xmlschema_collection_free(GX_XMLSCHEMACOL* collection);
GX_API int32_t GX_xmlschema_collection_add_doc(GX_XMLSCHEMACOL* collection,
                                               const GX_XMLSCHEMADOC* schema_doc);
GX_API int32_t GX_xmlschema_collection_get_doc_count(const GX_XMLSCHEMACOL* collection,
                                                     int32_t* doc_count);
/* An array in one block, to be given back with free(); the documents stay the collection's. */
GX_API int32_t GX_xmlschema_collection_get_doc(const GX_XMLSCHEMACOL* collection,
                                               int32_t* doc_count, GX_XMLSCHEMADOC*** schema_docs);

GX_API int32_t GX_xmlschemainfo_create(GX_XMLSCHEMAINFO** schema);
GX_API void GX_xmlschemainfo_free(GX_XMLSCHEMAINFO* schema);
/* Room for 1,000 units. */
GX_API int32_t GX_xmlschemainfo_get_nameW(const GX_XMLSCHEMAINFO* schema, WChar* name);
GX_API int32_t GX_xmlschemainfo_get_name(const GX_XMLSCHEMAINFO* schema, char* name);
GX_API int32_t GX_xmlschemainfo_set_nameW(GX_XMLSCHEMAINFO* schema, const WChar* name);
GX_API int32_t GX_xmlschemainfo_set_name(GX_XMLSCHEMAINFO* schema, const char* name);
GX_API int32_t GX_xmlschemainfo_get_property_length(const GX_XMLSCHEMAINFO* schema,
                                                    int32_t* length);
GX_API int32_t GX_xmlschemainfo_get_property_text(const GX_XMLSCHEMAINFO* schema, char* text);
GX_API int32_t GX_xmlschemainfo_set_property_text(GX_XMLSCHEMAINFO* schema, int32_t num_bytes,
                                                  const char* text);
/* Options of the DBMS for a new schema, from 1 to 0x20. What is set once stays set. */
GX_API int32_t GX_xmlschemainfo_get_registration_flag(const GX_XMLSCHEMAINFO* schema,
                                                      int32_t* flag);
GX_API int32_t GX_xmlschemainfo_set_registration_flag(GX_XMLSCHEMAINFO* schema, int32_t flag);
GX_API int32_t GX_xmlschemainfo_set_schema_collection(GX_XMLSCHEMAINFO* schema,
                                                      GX_XMLSCHEMACOL* collection);
/* A copy; without a collection the caller's stays as it was. */
GX_API int32_t GX_xmlschemainfo_get_schema_collection(const GX_XMLSCHEMAINFO* schema,
                                                      GX_XMLSCHEMACOL* collection);

/* Schemas of the database. Options are those of the DBMS. SQLite and PostgreSQL have no schemas:
 * GXE_DBMS_UNSUPPORTED. */
GX_API int32_t GX_xmlschema_create(GX_CONNECTION* handle, const GX_XMLSCHEMAINFO* schema);
GX_API int32_t GX_xmlschema_updateW(GX_CONNECTION* handle, const WChar* schema_name,
                                    const GX_XMLSCHEMAINFO* schema,
                                    const GX_XMLSCHEMAINFO* second_schema, int32_t update_option);
GX_API int32_t GX_xmlschema_update(GX_CONNECTION* handle, const char* schema_name,
                                   const GX_XMLSCHEMAINFO* schema,
                                   const GX_XMLSCHEMAINFO* second_schema, int32_t update_option);
GX_API int32_t GX_xmlschema_get_infoW(GX_CONNECTION* handle, const WChar* schema_name,
                                      GX_XMLSCHEMAINFO* schema);
GX_API int32_t GX_xmlschema_get_info(GX_CONNECTION* handle, const char* schema_name,
                                     GX_XMLSCHEMAINFO* schema);
GX_API int32_t GX_xmlschema_deleteW(GX_CONNECTION* handle, const WChar* schema_name,
                                    uint32_t delete_option);
GX_API int32_t GX_xmlschema_delete(GX_CONNECTION* handle, const char* schema_name,
                                   uint32_t delete_option);

/* For program parts that hold the records themselves. */
GX_API int32_t GXS_initialize_xmlschemadoc(GX_XMLSCHEMADOC* schema_doc);
GX_API int32_t GXS_initialize_xmlschema(GX_XMLSCHEMAINFO* schema);
GX_API int32_t GXS_initialize_xmlschemacol(GX_XMLSCHEMACOL* collection);

#endif

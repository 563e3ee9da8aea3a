/* Locators, which find addresses. */
#ifndef KOB_LOCATOR_H
#define KOB_LOCATOR_H

#include "kob/types.h"

/* Describes a locator as a record in memory and declares the calls that move such records to and
   from a database. A caller creates a record, fills it through the setters and hands it to
   GX_locator_create or GX_locator_alter; the GX_locator_get_info calls go the other way and fill a
   record that the caller already has. Properties are two parallel arrays, so properties[i] belongs
   to values[i] and num_properties counts both. Text calls come in pairs, with WChar for names that
   end in W and char for the others. */
typedef struct GX_LOCATORINFO {
  char tag[4];
  int32_t locator_id;
  WChar name[32];
  WChar owner[129];
  WChar category[32];
  int32_t type;
  WChar description[65];
  int32_t num_properties;
  WChar** properties; /* of 33 units each, in one block; null when there are none */
  WChar** values;     /* of 256 units each */
} GX_LOCATORINFO;
/* The sum holds with 2-byte WChar and 8-byte pointers: tag and id take 8 bytes, name ends at 72,
   owner at 330, category at 394. Two bytes of padding put type at 396, and description runs from
   400 to 530. After two more, num_properties is at 532 and the pointers are at 536 and 544, which
   ends at 552. A change to a text length moves what follows it. */
GX_RECORD_SIZE(GX_LOCATORINFO, 552);
/* Checked apart from the size, since padding can hide a shift: a description of 66 units would end
   at 532 and leave both numbers as they are, but one of 67 would move this field to 536. */
GX_FIELD_AT(GX_LOCATORINFO, num_properties, 532);

GX_API int32_t GX_locatorinfo_create(GX_LOCATORINFO** locator);
/* The target is a plain pointer, not a pointer to one, so the caller must have created that record
   before and still has to free it afterwards. */
GX_API int32_t GX_locatorinfo_duplicate(const GX_LOCATORINFO* src_locator,
                                        GX_LOCATORINFO* tgt_locator);
GX_API void GX_locatorinfo_free(GX_LOCATORINFO* locator);

/* Buffers: name and category 32, owner 129, description 65. A name has no dot. */
GX_API int32_t GX_locatorinfo_get_nameW(const GX_LOCATORINFO* locator, WChar* name);
GX_API int32_t GX_locatorinfo_get_name(const GX_LOCATORINFO* locator, char* name);
GX_API int32_t GX_locatorinfo_get_ownerW(const GX_LOCATORINFO* locator, WChar* owner);
/* Owner and id have getters but no setters here, so a caller can read them but has no call to
   change them in a record. */
GX_API int32_t GX_locatorinfo_get_owner(const GX_LOCATORINFO* locator, char* owner);
GX_API int32_t GX_locatorinfo_get_categoryW(const GX_LOCATORINFO* locator, WChar* category);
GX_API int32_t GX_locatorinfo_get_category(const GX_LOCATORINFO* locator, char* category);
GX_API int32_t GX_locatorinfo_get_descriptionW(const GX_LOCATORINFO* locator, WChar* description);
GX_API int32_t GX_locatorinfo_get_description(const GX_LOCATORINFO* locator, char* description);
GX_API int32_t GX_locatorinfo_set_nameW(GX_LOCATORINFO* locator, const WChar* name);
GX_API int32_t GX_locatorinfo_set_name(GX_LOCATORINFO* locator, const char* name);
GX_API int32_t GX_locatorinfo_set_categoryW(GX_LOCATORINFO* locator, const WChar* category);
GX_API int32_t GX_locatorinfo_set_category(GX_LOCATORINFO* locator, const char* category);
GX_API int32_t GX_locatorinfo_set_descriptionW(GX_LOCATORINFO* locator, const WChar* description);
GX_API int32_t GX_locatorinfo_set_description(GX_LOCATORINFO* locator, const char* description);
GX_API int32_t GX_locatorinfo_get_type(const GX_LOCATORINFO* locator, int32_t* type);
GX_API int32_t GX_locatorinfo_set_type(GX_LOCATORINFO* locator, int32_t type);
/* The id read here is the number that GX_locator_get_info_by_id takes. */
GX_API int32_t GX_locatorinfo_get_id(const GX_LOCATORINFO* locator, int32_t*);

/* All properties with their values: names of 32 units, values of 255. To set them replaces all. */
GX_API int32_t GX_locatorinfo_get_property_valuesW(const GX_LOCATORINFO* locator,
                                                   int32_t* num_props, WChar*** properties,
                                                   WChar*** values);
/* Both arrays come back through the pointers and have num_props entries each, with the value of a
   name at the same index. Keep the count, because the function that frees them takes it again. */
GX_API int32_t GX_locatorinfo_get_property_values(const GX_LOCATORINFO* locator, int32_t* num_props,
                                                  char*** properties, char*** values);
GX_API int32_t GX_locatorinfo_set_property_valuesW(GX_LOCATORINFO* locator, int32_t num_props,
                                                   const WChar* const* properties,
                                                   const WChar* const* values);
/* Both arrays need num_props entries. To change one property and keep the others, use
   GX_locatorinfo_set_property instead. */
GX_API int32_t GX_locatorinfo_set_property_values(GX_LOCATORINFO* locator, int32_t num_props,
                                                  const char* const* properties,
                                                  const char* const* values);
GX_API void GX_locatorinfo_free_property_valuesW(int32_t num_props, WChar** properties,
                                                 WChar** values);
/* Takes what GX_locatorinfo_get_property_values gave; arrays of WChar go to the function with W,
   as the element types differ. */
GX_API void GX_locatorinfo_free_property_values(int32_t num_props, char** properties,
                                                char** values);

/* One property, whatever the case of its name. Its old values go. */
GX_API int32_t GX_locatorinfo_set_propertyW(GX_LOCATORINFO* locator, const WChar* name,
                                            int32_t count, const WChar* const* values);
/* A property can have several values: count says how many entries the values array has, all for
   the one name. */
GX_API int32_t GX_locatorinfo_set_property(GX_LOCATORINFO* locator, const char* name, int32_t count,
                                           const char* const* values);
GX_API int32_t GX_locatorinfo_set_single_propertyW(GX_LOCATORINFO* locator, const WChar* name,
                                                   const WChar* value);
/* The same for a property with one value, which needs no array and no count. */
GX_API int32_t GX_locatorinfo_set_single_property(GX_LOCATORINFO* locator, const char* name,
                                                  const char* value);

/* Locators of a database. A name may have its owner before it. */
GX_API int32_t GX_locator_create(GX_CONNECTION* handle, const GX_LOCATORINFO* locator);
/* No name or id is passed beside the record, so the record itself has to tell which locator is
   meant. It is const, so nothing is written back into it. */
GX_API int32_t GX_locator_alter(GX_CONNECTION* handle, const GX_LOCATORINFO* locator);
GX_API int32_t GX_locator_deleteW(GX_CONNECTION* handle, const WChar* locator_name);
GX_API int32_t GX_locator_delete(GX_CONNECTION* handle, const char* locator_name);
GX_API int32_t GX_locator_get_infoW(GX_CONNECTION* handle, const WChar* locator_name,
                                    GX_LOCATORINFO* locator);
/* The record must exist before the call, from GX_locatorinfo_create; unlike the list functions,
   this one cannot hand out a new one. */
GX_API int32_t GX_locator_get_info(GX_CONNECTION* handle, const char* locator_name,
                                   GX_LOCATORINFO* locator);
GX_API int32_t GX_locator_get_info_by_id(GX_CONNECTION* handle, int32_t id,
                                         GX_LOCATORINFO* locator);

/* The list is null when no locator is found. */
GX_API int32_t GX_locator_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                         GX_LOCATORINFO*** locator_list, int32_t* count_addr);
GX_API int32_t GX_locator_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                        GX_LOCATORINFO*** locator_list, int32_t* count_addr);
/* The count comes first here but last in the functions that give the list, so take care not to
   swap the two. */
GX_API void GX_locator_free_info_list(int32_t count, GX_LOCATORINFO** locator_list);

/*
 * Functions that no server serves any more: GXE_UNSUPPORTED, or nothing happens, whatever their
 * arguments are.
 */
#define KOB_GONE_FUNCTIONS(UNSUPPORTED, WITHOUT_WORK)    \
  UNSUPPORTED(GX_locator_describe_inputs)                \
  UNSUPPORTED(GX_locator_describe_inputsW)               \
  UNSUPPORTED(GX_locator_describe_output)                \
  UNSUPPORTED(GX_locator_describe_outputW)               \
  UNSUPPORTED(GX_locator_refresh)                        \
  UNSUPPORTED(GX_locator_refreshW)                       \
  UNSUPPORTED(GX_stream_locate_table)                    \
  UNSUPPORTED(GX_stream_locate_tableW)                   \
  UNSUPPORTED(GX_table_locate)                           \
  UNSUPPORTED(GX_table_locateW)                          \
  UNSUPPORTED(GX_table_rematch)                          \
  UNSUPPORTED(GX_table_rematchW)                         \
  UNSUPPORTED(GX_connection_delete_gcdrule_file)         \
  UNSUPPORTED(GX_connection_delete_gcdrule_fileW)        \
  UNSUPPORTED(GX_connection_export_gcdrule_file)         \
  UNSUPPORTED(GX_connection_export_gcdrule_fileW)        \
  UNSUPPORTED(GX_connection_import_gcdrule_file)         \
  UNSUPPORTED(GX_connection_import_gcdrule_fileW)        \
  UNSUPPORTED(GX_locatorinfo_get_property_value)         \
  UNSUPPORTED(GX_locatorinfo_get_property_valueW)        \
  UNSUPPORTED(GX_locatorinfo_get_single_property_value)  \
  UNSUPPORTED(GX_locatorinfo_get_single_property_valueW) \
  UNSUPPORTED(GX_locator_describe_shape)                 \
  UNSUPPORTED(GX_stream_locate_single)                   \
  WITHOUT_WORK(GX_locator_free_descriptions)             \
  WITHOUT_WORK(GX_locator_free_descriptionsW)            \
  WITHOUT_WORK(GX_locator_free_input_descriptions)       \
  WITHOUT_WORK(GX_locator_free_input_descriptionsW)      \
  WITHOUT_WORK(GX_locatorinfo_free_property_value)       \
  WITHOUT_WORK(GX_locatorinfo_free_property_valueW)
#ifdef __cplusplus
/* In C++ empty parentheses would mean no parameters, and a call with arguments would not compile.
   An ellipsis alone takes them all. */
#define KOB_ANY_ARGUMENTS (...)
#else
/* Before C23, C reads empty parentheses as parameters left open, so a call may pass whatever it
   likes and the compiler checks nothing. An ellipsis without a named parameter before it is not
   allowed there. */
#define KOB_ANY_ARGUMENTS ()
#endif
#if defined __GNUC__ && !defined __cplusplus
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wstrict-prototypes" /* they are called with whatever they took */
#endif
/* The semicolon is part of the macro because the list puts nothing between its entries. */
#define KOB_UNSUPPORTED(name) GX_API int32_t name KOB_ANY_ARGUMENTS;
/* These return void, so a caller has no status to look at. */
#define KOB_WITHOUT_WORK(name) GX_API void name KOB_ANY_ARGUMENTS;
/* Each entry of the list becomes one declaration: in C++ UNSUPPORTED(GX_table_locate) turns into
   GX_API int32_t GX_table_locate (...); and the WITHOUT_WORK entries become void functions. The
   two helpers are undefined afterwards but the list stays, so it can be expanded again with other
   macros. A name added to the list is declared here without further work. */
KOB_GONE_FUNCTIONS(KOB_UNSUPPORTED, KOB_WITHOUT_WORK)
#if defined __GNUC__ && !defined __cplusplus
#pragma GCC diagnostic pop
#endif
#undef KOB_UNSUPPORTED
#undef KOB_WITHOUT_WORK

#endif

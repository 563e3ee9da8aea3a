// Metadata entries: a property and its value, which describe a table or the instance.
#include "client/layer/metadata_info.h"

#include "base/system/date.h"
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Entry = GX_METADATAINFO;

int32_t duplicate(const Entry* source, Entry* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  if (source != target) *target = *source;
  return GXE_SUCCESS;
}

void release(Entry* entry) {
  if (record::is_live(entry)) record::release(entry);
}

int32_t get_date(const Entry* entry, GX_TM* date) {
  if (int32_t status = record::check(entry)) return status;
  if (!date) return GXE_NULL_POINTER;
  const int64_t seconds = entry->date;
  GXS_localtime(&seconds, date);
  return GXE_SUCCESS;
}

int32_t get_object_name(const Entry* entry, WChar* name) {
  if (int32_t status = record::check(entry)) return status;
  if (!name) return GXE_NULL_POINTER;
  return put({name, 420}, join_name(view(entry->object_database), view(entry->object_owner),
                                    view(entry->object_name)));
}

int32_t set_type(Entry* entry, int32_t type) {
  if (int32_t status = record::check(entry)) return status;
  const bool is_known = type == GX_METADATA_TABLE || type == GX_METADATA_INSTANCE;
  return is_known ? record::set(entry, &Entry::object_type, type) : GXE_INVALID_METADATA_TYPE;
}

}  // namespace
}  // namespace kob

using namespace kob;

void GXS_initialize_metadatainfo(GX_METADATAINFO* record) {
  record::set_tag(record);
}
int32_t GXS_metadata_info_ok(const GX_METADATAINFO* record) {
  return record::check(record);
}

int32_t GX_metadatainfo_create(GX_METADATAINFO** metadata_record) {
  return TRACED(record::create(metadata_record), NEW(metadata_record));
}
int32_t GX_metadatainfo_duplicate(const GX_METADATAINFO* src_metadata_record,
                                  GX_METADATAINFO* tgt_metadata_record) {
  return TRACED(duplicate(src_metadata_record, tgt_metadata_record), IN(src_metadata_record),
                OUT(tgt_metadata_record));
}
void GX_metadatainfo_free(GX_METADATAINFO* metadata_record) {
  TRACED(release(metadata_record), ADR(metadata_record));
}

#define GET(function, Type, output, result)                                 \
  int32_t function(const GX_METADATAINFO* metadata_record, Type* output) {  \
    return TRACED_AS(#function, result, ADR(metadata_record), OUT(output)); \
  }
GET(GX_metadatainfo_get_id, int32_t, id, record::get(metadata_record, &Entry::record_id, id))
GET(GX_metadatainfo_get_object_type, int32_t, object_type,
    record::get(metadata_record, &Entry::object_type, object_type))
GET(GX_metadatainfo_get_date, GX_TM, date, get_date(metadata_record, date))

int32_t GX_metadatainfo_set_object_type(GX_METADATAINFO* metadata_record, int32_t object_type) {
  return TRACED(set_type(metadata_record, object_type), ADR(metadata_record), IN(object_type));
}

// Texts: the wide function, and the one without W over it.
#define GET_TEXT(function, name, size, result)                                                 \
  int32_t function##W(const GX_METADATAINFO* metadata_record, WChar* name) {                   \
    return TRACED_AS(#function, result, ADR(metadata_record), OUT(name));                      \
  }                                                                                            \
  int32_t function(const GX_METADATAINFO* metadata_record, char* name) {                       \
    return call_narrow<size>(name,                                                             \
                             [&](WChar* wide) { return function##W(metadata_record, wide); }); \
  }
#define GET_FIELD(function, name, size, field) \
  GET_TEXT(function, name, size, record::get(metadata_record, &Entry::field, name))
GET_TEXT(GX_metadatainfo_get_object_name, object_name, 420,
         get_object_name(metadata_record, object_name))
GET_FIELD(GX_metadatainfo_get_object_owner, object_owner, 129, object_owner)
GET_FIELD(GX_metadatainfo_get_classname, classname, 32, class_name)
GET_FIELD(GX_metadatainfo_get_property, property, 32, property)
GET_FIELD(GX_metadatainfo_get_value, value, 255, value)
GET_FIELD(GX_metadatainfo_get_description, description, 65, description)

#define SET_TEXT(function, name, limit, field)                                      \
  int32_t function##W(GX_METADATAINFO* metadata_record, const WChar* name) {        \
    return TRACED_AS(#function, record::set(metadata_record, &Entry::field, name),  \
                     ADR(metadata_record), IN(name));                               \
  }                                                                                 \
  int32_t function(GX_METADATAINFO* metadata_record, const char* name) {            \
    if (!name) return GXE_NULL_POINTER;                                             \
    return call_wide([&](auto wide) { return function##W(metadata_record, wide); }, \
                     NarrowText{name, limit});                                      \
  }
SET_TEXT(GX_metadatainfo_set_object_name, object_name, 159, object_name)
SET_TEXT(GX_metadatainfo_set_classname, classname, 31, class_name)
SET_TEXT(GX_metadatainfo_set_property, property, 31, property)
SET_TEXT(GX_metadatainfo_set_value, value, 254, value)
SET_TEXT(GX_metadatainfo_set_description, description, 64, description)

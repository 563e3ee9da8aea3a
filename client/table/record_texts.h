// Texts of records that must have something in them, or that are shorter than their field.
#ifndef KOB_CLIENT_TABLE_RECORD_TEXTS_H_
#define KOB_CLIENT_TABLE_RECORD_TEXTS_H_

#include "base/system/record.h"

namespace kob {

template <class Record, size_t N>
int32_t set_name(Record* record, WChar (Record::*field)[N], const WChar* text, size_t limit) {
  if (int32_t status = record::check(record)) return status;
  if (!text) return GXE_NULL_POINTER;
  if (!*text || view(text).size() > limit) return GXE_INVALID_PARAMETER;
  return put(record->*field, view(text));
}

// The caller has room for `limit` units and the terminator.
template <class Record, size_t N>
int32_t get_name(const Record* record, WChar (Record::*field)[N], WChar* text, size_t limit) {
  if (int32_t status = record::check(record)) return status;
  if (!text) return GXE_NULL_POINTER;
  return put({text, limit + 1}, view(record->*field).substr(0, limit));
}

// A text that may be missing: null empties the field.
template <class Record, size_t N>
int32_t set_optional(Record* record, WChar (Record::*field)[N], const WChar* text) {
  return record::set(record, field, text ? text : u"");
}

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_RECORD_TEXTS_H_

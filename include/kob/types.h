/*
 * What every header of the library starts from: how a function is exported, and the scalar types of
 * the flat interface. Usable from C and C++.
 */
#ifndef KOB_TYPES_H
#define KOB_TYPES_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define GX_API extern "C" __attribute__((visibility("default")))
/* One UTF-16 code unit. Texts are arrays of them that end with a 0; lengths count units. */
typedef char16_t WChar;
/* A class that applications and server programs may use and derive from. */
#define GX_CLASS __attribute__((visibility("default")))
/* Records cross the channel as they lie in memory, so their sizes and offsets bind. */
#define GX_RECORD_SIZE(record, size) static_assert(sizeof(record) == (size), #record)
#define GX_FIELD_AT(record, field, offset) \
  static_assert(offsetof(record, field) == (offset), #record)
#else
#include <uchar.h>
#define GX_API extern
typedef char16_t WChar;
#define GX_RECORD_SIZE(record, size) __extension__ _Static_assert(sizeof(record) == (size), #record)
#define GX_FIELD_AT(record, field, offset) \
  __extension__ _Static_assert(offsetof(record, field) == (offset), #record)
#endif

#include "kob/status.h"

/* Handles. What lies behind them is the library's own. */
typedef struct GX_CONNECTION GX_CONNECTION;
typedef struct GX_STREAM GX_STREAM;

#endif

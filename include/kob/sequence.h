/*
 * Sequences: named counters of the database, for numbers that nobody else gets.
 *
 *   int64_t number = 0;
 *   GX_sequence_create64(store, u"parcel_numbers", 1000, 1);
 *   GX_sequence_get_nextval64(store, u"parcel_numbers", &number);    // 1000, then 1001 ...
 *
 * A number that was given is never given again, also when the transaction is rolled back: there can
 * be gaps. In a SQLite store numbers come much faster within a transaction, since each one outside
 * of it is stored on the disk at once, and whoever wants one waits while somebody else writes, for
 * up to 10 seconds.
 *
 * A missing sequence is GXE_SEQUENCE_NOT_FOUND, and one that has no more numbers
 * GXE_NUMERIC_OVERFLOW. Names have up to 160 characters, in PostgreSQL 63 bytes. The forms with 32
 * bits give GXE_OVERFLOW_32BIT for a number that doesn't fit; it is lost.
 */
#ifndef KOB_SEQUENCE_H
#define KOB_SEQUENCE_H

#include "kob/connection.h"

/* Start and increment are at least 1. */
GX_API int32_t GX_sequence_create64(GX_CONNECTION* handle, const WChar* sequence_name,
                                    int64_t starting_point, int32_t increment);
GX_API int32_t GX_sequence_create(GX_CONNECTION* handle, const WChar* sequence_name,
                                  int32_t starting_point, int32_t increment);
/* Begins anew, with numbers that may have been given before. */
GX_API int32_t GX_sequence_reset64(GX_CONNECTION* handle, const WChar* sequence_name,
                                   int64_t starting_point, int32_t increment);
GX_API int32_t GX_sequence_reset(GX_CONNECTION* handle, const WChar* sequence_name,
                                 int32_t starting_point, int32_t increment);
GX_API int32_t GX_sequence_delete(GX_CONNECTION* handle, const WChar* sequence_name);
GX_API int32_t GX_sequence_exists(GX_CONNECTION* handle, const WChar* sequence_name,
                                  int32_t* sequence_exists);

GX_API int32_t GX_sequence_get_nextval64(GX_CONNECTION* handle, const WChar* sequence_name,
                                         int64_t* nextval);
GX_API int32_t GX_sequence_get_nextval(GX_CONNECTION* handle, const WChar* sequence_name,
                                       int32_t* nextval);
/* The number that comes next, without taking it. */
GX_API int32_t GX_sequence_get_info64(GX_CONNECTION* handle, const WChar* sequence_name,
                                      int64_t* nextval, int32_t* increment,
                                      int64_t* starting_point);
GX_API int32_t GX_sequence_get_info(GX_CONNECTION* handle, const WChar* sequence_name,
                                    int32_t* nextval, int32_t* increment, int32_t* starting_point);

#endif

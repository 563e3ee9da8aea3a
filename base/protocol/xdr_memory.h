// XDR values in memory, on a stream of xdrmem_create. Each function turns the stream into its own
// direction and codes one value: 0, or -1 when the stream has no room or no bytes left.
#ifndef KOB_BASE_PROTOCOL_XDR_MEMORY_H_
#define KOB_BASE_PROTOCOL_XDR_MEMORY_H_

#include <rpc/rpc.h>

#include "kob/date.h"
#include "kob/shape.h"

GX_API int32_t XDRMEM_write_short(XDR* xdr, int16_t value);
GX_API int32_t XDRMEM_read_short(XDR* xdr, int16_t* value);
GX_API int32_t XDRMEM_write_long(XDR* xdr, int32_t value);
GX_API int32_t XDRMEM_read_long(XDR* xdr, int32_t* value);
GX_API int32_t XDRMEM_write_ulong(XDR* xdr, uint32_t value);
GX_API int32_t XDRMEM_read_ulong(XDR* xdr, uint32_t* value);
GX_API int32_t XDRMEM_write_int64(XDR* xdr, int64_t value);
GX_API int32_t XDRMEM_read_int64(XDR* xdr, int64_t* value);
GX_API int32_t XDRMEM_write_uint64(XDR* xdr, uint64_t value);
GX_API int32_t XDRMEM_read_uint64(XDR* xdr, uint64_t* value);
GX_API int32_t XDRMEM_write_float(XDR* xdr, float value);
GX_API int32_t XDRMEM_read_float(XDR* xdr, float* value);
GX_API int32_t XDRMEM_write_lfloat(XDR* xdr, double value);
GX_API int32_t XDRMEM_read_lfloat(XDR* xdr, double* value);
GX_API int32_t XDRMEM_write_date(XDR* xdr, const GX_TM* value);
GX_API int32_t XDRMEM_read_date(XDR* xdr, GX_TM* value);
// The units alone, each in 4 bytes; the count is the caller's to code.
GX_API int32_t XDRMEM_write_string(XDR* xdr, int32_t count, const WChar* units);
GX_API int32_t XDRMEM_read_string(XDR* xdr, int32_t count, WChar* units);
// At most 4,096 bytes; the reader's buffer has room for a terminator behind them.
GX_API int32_t XDRMEM_write_astring(XDR* xdr, const char* text);
GX_API int32_t XDRMEM_read_astring(XDR* xdr, char* text);
// With zeros up to a multiple of 4.
GX_API int32_t XDRMEM_write_block(XDR* xdr, const void* bytes, int32_t count);
GX_API int32_t XDRMEM_read_block(XDR* xdr, void* bytes, int32_t count);
// 38 characters; the reader adds a terminator.
GX_API int32_t XDRMEM_write_uuid(XDR* xdr, const char* uuid);
GX_API int32_t XDRMEM_read_uuid(XDR* xdr, char* uuid);
// A shape with its points, in the direction of the stream. A reader's shape keeps its arrays, which
// must have room for the points; z values or measures that do not come become zeros. After a
// failure the stream stands where it stood.
GX_API int32_t XDRMEM_feature(GX_SHAPE* shape, XDR* xdr);

#endif  // KOB_BASE_PROTOCOL_XDR_MEMORY_H_

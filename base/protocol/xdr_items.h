// The items of primitives.h for server programs that work on a stream without a channel:
//
//   XDR_write_long(xdr, 5);             // as CH_write_long(channel, 5)
//   XDR_read_string(xdr, text);
//
// They take the forms that follow from the release and the side which the stream was told.
#ifndef KOB_BASE_PROTOCOL_XDR_ITEMS_H_
#define KOB_BASE_PROTOCOL_XDR_ITEMS_H_

#include "base/protocol/primitives.h"

#define KOB_XDR_ITEM(name, parameters, arguments) GX_API int32_t XDR_##name parameters;
#include "base/protocol/xdr_items.inc"
#undef KOB_XDR_ITEM

#endif  // KOB_BASE_PROTOCOL_XDR_ITEMS_H_

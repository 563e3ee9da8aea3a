// Storage parameters under their keywords: a sequence of single items.
#ifndef KOB_BASE_PROTOCOL_DIZOVA_RECORD_H_
#define KOB_BASE_PROTOCOL_DIZOVA_RECORD_H_

#include "base/protocol/channel.h"
#include "kob/dizova.h"

GX_API int32_t CH_write_dizovaKeywordInfo_list(CHANLSYS* channel, const GX_DIZOVAKEYWORD* keywords,
                                               int32_t count);
// A new list, to be given back with GXS_dizovakeywordinfo_free_list, also after a failure. It is
// left as it was when there are no keywords. GXE_NETWORK_IO when a keyword could not be read,
// GXE_FAILED for a parameter.
GX_API int32_t CH_read_dizovaKeywordInfo_list(CHANLSYS* channel, GX_DIZOVAKEYWORD*** keywords,
                                              int32_t* count);

#endif  // KOB_BASE_PROTOCOL_DIZOVA_RECORD_H_

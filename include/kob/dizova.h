/* Storage parameters, grouped under configuration keywords. */
#ifndef KOB_DIZOVA_H
#define KOB_DIZOVA_H

#include "kob/types.h"

typedef struct GX_DIZOVAPARAM {
  WChar parameter_name[32];
  WChar* config_string; /* at most 8,000 characters, or null */
} GX_DIZOVAPARAM;
GX_RECORD_SIZE(GX_DIZOVAPARAM, 72);

typedef struct GX_DIZOVAKEYWORD {
  WChar keyword[32];
  int32_t num_parameters;
  GX_DIZOVAPARAM* parameters;
} GX_DIZOVAKEYWORD;
GX_RECORD_SIZE(GX_DIZOVAKEYWORD, 80);

#endif

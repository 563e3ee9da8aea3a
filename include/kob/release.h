/* Releases of servers and instances. */
#ifndef KOB_RELEASE_H
#define KOB_RELEASE_H

#include "kob/types.h"

typedef struct GX_RELEASE {
  int32_t major, minor, bug;
  WChar desc[96];
  int32_t release; /* the release as one number, 103002 for instance; features go by it */
  int32_t extension;
} GX_RELEASE;
GX_RECORD_SIZE(GX_RELEASE, 212);

typedef struct GX_RELEASE_A {
  int32_t major, minor, bug;
  char desc[96];
  int32_t release;
  int32_t extension;
} GX_RELEASE_A;

#endif

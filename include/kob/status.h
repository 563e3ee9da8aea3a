/*
 * The status codes, GXE_..., and their texts.
 */
#ifndef KOB_STATUS_H
#define KOB_STATUS_H

#ifdef __cplusplus
#include <cstdint>
using GX_STATUS = int32_t;
#define KOB_STATUS(name, number, text) constexpr int32_t GXE_##name = number;
#include "kob/status_codes.inc"
#undef KOB_STATUS
#else
#include <stdint.h>
enum GX_STATUS {
#define KOB_STATUS(name, number, text) GXE_##name = number,
#include "kob/status_codes.inc"
#undef KOB_STATUS
};
#endif

#endif

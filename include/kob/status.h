/*
 * The status codes, GXE_..., and their texts.
 */
#ifndef KOB_STATUS_H
#define KOB_STATUS_H

#ifdef __cplusplus
#include <cstdint>
enum GX_STATUS : int32_t {
#else
#include <stdint.h>
enum GX_STATUS {
#endif
#define KOB_STATUS(name, number, text) GXE_##name = number,
#include "kob/status_codes.inc"
#undef KOB_STATUS
};

#endif

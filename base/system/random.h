// A random generator whose state the caller owns, and a bit set.
#ifndef KOB_BASE_SYSTEM_RANDOM_H_
#define KOB_BASE_SYSTEM_RANDOM_H_

#include "kob/types.h"

typedef struct GXS_ERRLOG GXS_ERRLOG;

// The Mersenne Twister. Not for secrets.
typedef struct GXS_GenRandom_State {
  uint32_t words[624];
  int32_t next;  // set it to GXS_RANDOM_UNSEEDED where no seed is given
  uint32_t table[2];
} GXS_GenRandom_State;
enum { GXS_RANDOM_UNSEEDED = 625 };

GX_API void GXS_GenRandom_SetSeed(uint32_t seed, GXS_GenRandom_State* state);
GX_API void GXS_GenRandom_SetState(const uint32_t* words, GXS_GenRandom_State* state);
GX_API uint32_t GXS_GenRandom(GXS_GenRandom_State* state);

// Bit i is the bit 1 << (i % 32) of word i / 32. What the last word holds beyond the set's bits has
// no meaning.
typedef struct GXS_Bitmap {
  int32_t bits;
  int32_t num_words;
  uint32_t* words;
} GXS_Bitmap;
// Null below 1 bit or without memory.
GX_API GXS_Bitmap* GXS_Bitmap_Create(int32_t bits, int32_t value);
GX_API void GXS_Bitmap_Destroy(GXS_Bitmap* set);
GX_API int32_t GXS_Bitmap_MaxBits(const GXS_Bitmap* set);
GX_API void GXS_Bitmap_Clear(GXS_Bitmap* set, int32_t value);
GX_API int32_t GXS_Bitmap_Set(GXS_Bitmap* set, int32_t bit, int32_t value);  // -1 out of range
// Not 0 when the bit is set. Out of range gives 0 and a line in the error log.
GX_API uint32_t GXS_Bitmap_Test(const GXS_Bitmap* set, int32_t bit, GXS_ERRLOG* log);
// The first bit from `first` on that has the value, or -1.
GX_API int32_t GXS_Bitmap_Scan(const GXS_Bitmap* set, int32_t first, int32_t value);
// New bits get the value. 0 bits release the set.
GX_API int32_t GXS_Bitmap_ReSize(GXS_Bitmap* set, int32_t bits, int32_t value);

#endif  // KOB_BASE_SYSTEM_RANDOM_H_

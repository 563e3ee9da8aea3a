#include "base/system/random.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "base/system/error_log.h"

namespace {

constexpr int32_t kWords = 624, kMiddle = 397;
constexpr uint32_t kMatrix = 0x9908b0df, kUpper = 0x80000000, kLower = 0x7fffffff;

void regenerate(GXS_GenRandom_State* state) {
  uint32_t* w = state->words;
  for (int32_t i = 0; i < kWords; ++i) {
    const uint32_t y = (w[i] & kUpper) | (w[(i + 1) % kWords] & kLower);
    w[i] = w[(i + kMiddle) % kWords] ^ (y >> 1) ^ state->table[y & 1];
  }
  state->next = 0;
}

void make_ready(GXS_GenRandom_State* state) {
  state->next = kWords;
  state->table[0] = 0;
  state->table[1] = kMatrix;
}

}  // namespace

void GXS_GenRandom_SetSeed(uint32_t seed, GXS_GenRandom_State* state) {
  for (uint32_t& word : state->words) {
    word = seed & 0xffff0000;
    seed = 69069 * seed + 1;
    word |= seed >> 16;
    seed = 69069 * seed + 1;
  }
  make_ready(state);
}

void GXS_GenRandom_SetState(const uint32_t* words, GXS_GenRandom_State* state) {
  std::copy(words, words + kWords, state->words);
  make_ready(state);
}

uint32_t GXS_GenRandom(GXS_GenRandom_State* state) {
  if (state->next == GXS_RANDOM_UNSEEDED) GXS_GenRandom_SetSeed(4357, state);
  if (state->next >= kWords || state->next < 0) regenerate(state);
  uint32_t y = state->words[state->next++];
  y ^= y >> 11;
  y ^= (y << 7) & 0x9d2c5680;
  y ^= (y << 15) & 0xefc60000;
  return y ^ (y >> 18);
}

namespace {

int32_t words_for(int32_t bits) {
  return static_cast<int32_t>((int64_t{bits} + 31) / 32);
}
uint32_t filled(int32_t value) {
  return value ? ~0u : 0u;
}

}  // namespace

GXS_Bitmap* GXS_Bitmap_Create(int32_t bits, int32_t value) {
  if (bits < 1) return nullptr;
  auto* set = static_cast<GXS_Bitmap*>(std::calloc(1, sizeof(GXS_Bitmap)));
  if (set && GXS_Bitmap_ReSize(set, bits, value) == GXE_SUCCESS) return set;
  std::free(set);
  return nullptr;
}

void GXS_Bitmap_Destroy(GXS_Bitmap* set) {
  if (!set) return;
  std::free(set->words);
  std::free(set);
}

int32_t GXS_Bitmap_MaxBits(const GXS_Bitmap* set) {
  return set->bits;
}

void GXS_Bitmap_Clear(GXS_Bitmap* set, int32_t value) {
  std::fill_n(set->words, set->num_words, filled(value));
}

int32_t GXS_Bitmap_Set(GXS_Bitmap* set, int32_t bit, int32_t value) {
  if (bit < 0 || bit >= set->bits) return -1;
  const uint32_t mask = 1u << (bit % 32);
  uint32_t& word = set->words[bit / 32];
  word = value ? word | mask : word & ~mask;
  return GXE_SUCCESS;
}

uint32_t GXS_Bitmap_Test(const GXS_Bitmap* set, int32_t bit, GXS_ERRLOG* log) {
  if (bit < 0 || bit >= set->bits) {
    GXS_print_koberr(log, 0, "Bitmap range exceeded: testing bit %d out of %d", bit, set->bits);
    return 0;
  }
  return set->words[bit / 32] & (1u << (bit % 32));
}

int32_t GXS_Bitmap_Scan(const GXS_Bitmap* set, int32_t first, int32_t value) {
  if (first < 0 || first >= set->bits) return -1;
  const uint32_t flip = filled(!value);  // a clear bit is a set one in the reverse
  int32_t at = first / 32;
  uint32_t word = (set->words[at] ^ flip) & (~0u << (first % 32));
  while (!word) {
    if (++at == set->num_words) return -1;
    word = set->words[at] ^ flip;
  }
  const int64_t found = int64_t{32} * at + std::countr_zero(word);
  return found < set->bits ? static_cast<int32_t>(found) : -1;
}

int32_t GXS_Bitmap_ReSize(GXS_Bitmap* set, int32_t bits, int32_t value) {
  if (bits < 0) return GXE_INVALID_PARAMETER;
  if (bits == 0) {
    GXS_Bitmap_Destroy(set);
    return GXE_SUCCESS;
  }
  const int32_t num_words = words_for(bits);
  if (num_words != set->num_words) {
    void* words = std::realloc(set->words, sizeof(uint32_t) * num_words);
    if (!words) return GXE_OUT_OF_MEMORY;
    set->words = static_cast<uint32_t*>(words);
  }
  if (bits > set->bits) {
    // The last word may hold anything beyond the old bits.
    if (const int32_t used = set->bits % 32) {
      uint32_t& last = set->words[set->bits / 32];
      const uint32_t rest = ~0u << used;
      last = value ? last | rest : last & ~rest;
    }
    std::fill(set->words + words_for(set->bits), set->words + num_words, filled(value));
  }
  set->num_words = num_words;
  set->bits = bits;
  return GXE_SUCCESS;
}

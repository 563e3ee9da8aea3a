/*
 * Draws pseudo-random 32-bit numbers with the Mersenne Twister and keeps sets of bits. A generator
 * is a state of the caller's: a seed or 624 given words fill it, or it seeds itself at the first
 * draw if marked as unseeded, and its words are renewed after every 624 draws. The bit sets keep
 * 32 bits to a word; bits of the last word beyond the size have no defined value, which the scan
 * and the resize allow for.
 */
#include "client/base/system/random.h"

#include <algorithm>
#include <bit>
#include <new>
#include <vector>

#include "client/base/system/error_log.h"

namespace {

constexpr int32_t kWords = 624, kMiddle = 397;
constexpr uint32_t kMatrix = 0x9908b0df, kUpper = 0x80000000, kLower = 0x7fffffff;

void regenerate(GXS_GenRandom_State* state) {
  uint32_t* w = state->words;
  for (int32_t i = 0; i < kWords; ++i) {
    const uint32_t y = (w[i] & kUpper) | (w[(i + 1) % kWords] & kLower);
    // In place: from i = 227 on, the word 397 ahead wraps round to one already renewed in this
    // pass, and the sequence depends on that.
    w[i] = w[(i + kMiddle) % kWords] ^ (y >> 1) ^ state->table[y & 1];
  }
  state->next = 0;
}

void make_ready(GXS_GenRandom_State* state) {
  // No word is left to draw, so the first draw renews them.
  state->next = kWords;
  state->table[0] = 0;
  state->table[1] = kMatrix;
}

}  // namespace

void GXS_GenRandom_SetSeed(uint32_t seed, GXS_GenRandom_State* state) {
  for (uint32_t& word : state->words) {
    // Each word joins the upper halves of two successive seeds.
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

struct GXS_Bitmap {
  int32_t bits;
  std::vector<uint32_t> words;

  static size_t words_for(int32_t bits) { return (static_cast<size_t>(bits) + 31) / 32; }
  static uint32_t filled(int32_t value) { return value ? ~0u : 0u; }
  void put(int32_t bit, int32_t value) {
    const uint32_t mask = 1u << (bit % 32);
    value ? words[bit / 32] |= mask : words[bit / 32] &= ~mask;
  }
};

GXS_Bitmap* GXS_Bitmap_Create(int32_t bits, int32_t value) try {
  if (bits < 1) return nullptr;
  return new GXS_Bitmap{
      bits, std::vector<uint32_t>(GXS_Bitmap::words_for(bits), GXS_Bitmap::filled(value))};
} catch (const std::bad_alloc&) {
  return nullptr;
}

void GXS_Bitmap_Destroy(GXS_Bitmap* set) {
  delete set;
}

int32_t GXS_Bitmap_MaxBits(const GXS_Bitmap* set) {
  return set->bits;
}

void GXS_Bitmap_Clear(GXS_Bitmap* set, int32_t value) {
  std::fill(set->words.begin(), set->words.end(), GXS_Bitmap::filled(value));
}

int32_t GXS_Bitmap_Set(GXS_Bitmap* set, int32_t bit, int32_t value) {
  if (bit < 0 || bit >= set->bits) return -1;
  set->put(bit, value);
  return GXE_SUCCESS;
}

uint32_t GXS_Bitmap_Test(const GXS_Bitmap* set, int32_t bit, GXS_ERRLOG* log) {
  if (bit < 0 || bit >= set->bits) {
    GXS_print_koberr(log, 0, "Bitmap range exceeded: testing bit %d out of %d", bit, set->bits);
    return 0;
  }
  // Not 1 but the bit in its place: for bit 33 it is 2.
  return set->words[bit / 32] & (1u << (bit % 32));
}

int32_t GXS_Bitmap_Scan(const GXS_Bitmap* set, int32_t first, int32_t value) {
  if (first < 0 || first >= set->bits) return -1;
  const uint32_t flip =
      value ? 0u : ~0u;  // looking for a clear bit is looking for a set one in the reverse
  // Bits before `first` are masked out: 35 drops the lowest three of word 1.
  uint32_t word = (set->words[first / 32] ^ flip) & (~0u << (first % 32));
  for (size_t i = first / 32;;) {
    if (word) {
      const int64_t found = int64_t{32} * static_cast<int64_t>(i) + std::countr_zero(word);
      // A hit beyond the size is none, and no valid bit can follow it.
      return found < set->bits ? static_cast<int32_t>(found) : -1;
    }
    if (++i == set->words.size()) return -1;
    word = set->words[i] ^ flip;
  }
}

int32_t GXS_Bitmap_ReSize(GXS_Bitmap* set, int32_t bits, int32_t value) try {
  if (bits < 0) return GXE_INVALID_PARAMETER;
  if (bits == 0) {
    // The set is gone after this, and the caller's pointer must not be used again.
    delete set;
    return GXE_SUCCESS;
  }
  const size_t old_words = set->words.size();
  set->words.resize(GXS_Bitmap::words_for(bits), GXS_Bitmap::filled(value));
  // The rest of what was the last word may hold anything.
  const int64_t word_end = std::min<int64_t>(int64_t{32} * static_cast<int64_t>(old_words), bits);
  // From 40 to 100 bits, this sets bits 40 to 63; resize() has filled the words after them.
  for (int64_t bit = set->bits; bit < word_end; ++bit) set->put(static_cast<int32_t>(bit), value);
  set->bits = bits;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

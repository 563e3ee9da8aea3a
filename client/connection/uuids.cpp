// The functions of include/kob/uuid.h.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/system/arrays.h"
#include "base/system/host.h"
#include "base/system/out_of_memory.h"
#include "client/trace/traced.h"
#include "kob/uuid.h"

namespace kob {
namespace {

// Hands out generators of UUIDs and lists of UUID texts, in char or WChar. One template,
// get_uuids, serves both widths, and the overloads of allocate choose the matching array. A caller
// creates a generator, asks it for lists, frees each list with one call, and frees the generator
// on its own; a list doesn't depend on its generator once it is filled.
constexpr int32_t kTextSize = 40;

int32_t allocate(char*** list, int32_t count) {
  return GXS_allocate_string_array(list, count, kTextSize);
}
int32_t allocate(WChar*** list, int32_t count) {
  return GXS_allocate_wstring_array(list, count, kTextSize);
}

// The generator's own code for lack of memory is turned into the public status; other codes pass
// unchanged.
int32_t create(GX_UUIDGENERATOR** generator) {
  if (!generator) return GXE_NULL_POINTER;
  const int32_t status = GXS_UUID_create_generator(generator);
  return status == kNoMemory ? GXE_OUT_OF_MEMORY : status;
}

// What doesn't pass the check is left alone, so that freeing a null pointer does nothing.
void release(GX_UUIDGENERATOR* generator) {
  if (GXS_UUID_generator_ok(generator)) GXS_UUID_free_generator(generator);
}

template <class Unit>
int32_t get_uuids(GX_UUIDGENERATOR* generator, int32_t count, Unit*** list) {
  if (!generator || !list) return GXE_NULL_POINTER;
  // A count of 0 is refused like a negative one. Up to here the caller's list pointer hasn't been
  // touched.
  if (!GXS_UUID_generator_ok(generator) || count < 1) return GXE_INVALID_PARAMETER;
  *list = nullptr;
  if (allocate(list, count)) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < count; ++i) {
    uint8_t uuid[1][16];
    char text[kTextSize];
    int32_t made = 0;
    int32_t status = GXS_UUID_generate(generator, 1, uuid, &made);
    if (!status) status = GXS_UUID_to_string(uuid[0], text);
    if (status) {
      // The texts lie in the same block as the pointers, so one free is enough. The caller's
      // pointer becomes null, and he gets either the whole list or none.
      std::free(std::exchange(*list, nullptr));
      return status;
    }
    // Copies 38 characters and the closing zero, 39 in all; each char is widened by the assignment
    // where Unit is WChar.
    std::copy_n(text, kTextSize - 1, (*list)[i]);
  }
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

// The list exists only after the call, so writing it to the trace is put off until then.
#define UUID_LIST \
  trace::after([&] { trace::write_each("uuid_list", *uuid_list, uuid_count, trace::kOutput); })

int32_t GX_uuidgenerator_create(GX_UUIDGENERATOR** uuid_generator) {
  return TRACED(create(uuid_generator), OPAQUE("GX_UUIDGENERATOR", uuid_generator));
}
void GX_uuidgenerator_free(GX_UUIDGENERATOR* uuid_generator) {
  TRACED(release(uuid_generator), OPAQUE("GX_UUIDGENERATOR", uuid_generator));
}

int32_t GX_uuidgenerator_get_uuidsW(GX_UUIDGENERATOR* uuid_generator, int32_t uuid_count,
                                    WChar*** uuid_list) {
  return TRACED(get_uuids(uuid_generator, uuid_count, uuid_list),
                OPAQUE("GX_UUIDGENERATOR", uuid_generator), IN(uuid_count), UUID_LIST);
}
int32_t GX_uuidgenerator_get_uuids(GX_UUIDGENERATOR* uuid_generator, int32_t uuid_count,
                                   char*** uuid_list) {
  return TRACED(get_uuids(uuid_generator, uuid_count, uuid_list),
                OPAQUE("GX_UUIDGENERATOR", uuid_generator), IN(uuid_count), UUID_LIST);
}

// The count is only traced: the list is a single block and needs no loop.
void GX_uuidgenerator_free_uuidsW(WChar** uuid_list, int32_t uuid_count) {
  TRACED(std::free(uuid_list), ADR(uuid_list), IN(uuid_count));
}
void GX_uuidgenerator_free_uuids(char** uuid_list, int32_t uuid_count) {
  GX_uuidgenerator_free_uuidsW(reinterpret_cast<WChar**>(uuid_list), uuid_count);
}

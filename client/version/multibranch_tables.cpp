// How a table keeps several branches.
#include "base/protocol/table_record.h"
#include "client/version/accessors.h"
#include "client/version/lists.h"

namespace kob {
namespace {

constexpr double kNotYet = -1;

int32_t create(GX_MULTIBRANCHTABLE** table) {
  const int32_t status = record::create(table, GXE_OUT_OF_SERVER_MEMORY);
  if (!status) (*table)->start_moment = kNotYet;
  return status;
}

int32_t get_map(const GX_MULTIBRANCHTABLE* table, uint64_t* map) {
  if (int32_t status = record::check(table)) return status;
  if (!map) return GXE_NULL_POINTER;
  std::copy_n(table->behavior_map, 2, map);
  return GXE_SUCCESS;
}
int32_t set_map(GX_MULTIBRANCHTABLE* table, const uint64_t* map) {
  if (int32_t status = record::check(table)) return status;
  if (!map) return GXE_NULL_POINTER;
  std::copy_n(map, 2, table->behavior_map);
  return GXE_SUCCESS;
}

int32_t alter(GX_CONNECTION* handle, const GX_MULTIBRANCHTABLE* table) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(table)) return status;
    if (table->registration_id < 1) return GXE_INVALID_REGISTRATION_ID;
    return r.call(Command::MBTableAlter,
                  sent([&](CHANLSYS* channel) { return CH_write_mbtable(channel, table); }));
  });
}

int32_t get_by_id(GX_CONNECTION* handle, int32_t id, GX_MULTIBRANCHTABLE* table) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(table)) return status;
    if (id < 1) return GXE_INVALID_REGISTRATION_ID;
    GX_MULTIBRANCHTABLE read{};
    const int32_t status =
        r.call(Command::MBTableGetById, id,
               received([&](CHANLSYS* channel) { return CH_read_mbtable(channel, &read); }));
    if (status) return status;
    *table = read;
    record::set_tag(table);
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

KOB_CREATE(GX_multibranchtable_create, GX_MULTIBRANCHTABLE, mbtable, create(mbtable))
KOB_FREE(GX_multibranchtable_free, GX_MULTIBRANCHTABLE, mbtable)
KOB_GET(GX_multibranchtable_get_reg_id, GX_MULTIBRANCHTABLE, mbtable, int32_t, reg_id,
        record::get(mbtable, &GX_MULTIBRANCHTABLE::registration_id, reg_id))
int32_t GX_multibranchtable_get_start_moment(const GX_MULTIBRANCHTABLE* mbtable,
                                             double* start_moment) {
  return TRACED(record::get(mbtable, &GX_MULTIBRANCHTABLE::start_moment, start_moment),
                ADR(mbtable), ADR(start_moment), OUT_AS(oledate, start_moment));
}
KOB_GET(GX_multibranchtable_get_behavior_map, GX_MULTIBRANCHTABLE, mbtable, uint64_t, behavior_map,
        get_map(mbtable, behavior_map))
KOB_SET(GX_multibranchtable_set_behavior_map, GX_MULTIBRANCHTABLE, mbtable, const uint64_t*,
        behavior_map, set_map(mbtable, behavior_map))

int32_t GX_mbtable_alter(GX_CONNECTION* handle, const GX_MULTIBRANCHTABLE* mbtable) {
  return TRACED(alter(handle, mbtable), ADR(handle), IN(mbtable));
}
int32_t GX_mbtable_get_by_id(GX_CONNECTION* handle, int32_t id, GX_MULTIBRANCHTABLE* mbtable) {
  return TRACED(get_by_id(handle, id, mbtable), ADR(handle), IN(id), ADR(mbtable), OUT(mbtable));
}

// The coordinate references that the database keeps.
#include "kob/spatial_reference.h"

#include <memory>
#include <vector>

#include "base/protocol/coordref_record.h"
#include "base/system/empty_list.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

constexpr size_t kTextSize = 4096;

// --- Records ---

int32_t initialize(GX_SPATIALREFINFO* info) {
  if (int32_t code = TqCoordRefCreate(&info->coordref)) return status_of(code);
  record::set_tag(info);
  return GXE_SUCCESS;
}

int32_t create_record(GX_SPATIALREFINFO** info) {
  if (int32_t status = record::create(info)) return status;
  const int32_t status = initialize(*info);
  if (status) {
    std::free(*info);
    *info = nullptr;
  }
  return status;
}

void free_record(GX_SPATIALREFINFO* info) {
  if (record::check(info)) return;
  TqCoordRefFree(info->coordref);
  record::release(info);
}

int32_t duplicate(const GX_SPATIALREFINFO* source, GX_SPATIALREFINFO* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  GX_COORDREF* own = target->coordref;
  *target = *source;
  target->coordref = own;
  return status_of(TqCoordRefDuplicate(source->coordref, own));
}

int32_t get_coordref(const GX_SPATIALREFINFO* info, GX_COORDREF* coordref) {
  if (int32_t status = record::check(info)) return status;
  if (!coordref) return GXE_NULL_POINTER;
  return status_of(TqCoordRefDuplicate(info->coordref, coordref));
}
int32_t set_coordref(GX_SPATIALREFINFO* info, const GX_COORDREF* coordref) {
  if (int32_t status = record::check(info)) return status;
  if (!coordref) return GXE_NULL_POINTER;
  return status_of(TqCoordRefDuplicate(coordref, info->coordref));
}

// The records of a list lie in one block, to whose start the first pointer leads.
void free_list(int32_t count, GX_SPATIALREFINFO** list) {
  if (count < 1 || !list || record::check(list[0])) return;
  GX_SPATIALREFINFO* block = list[0];
  for (int32_t i = 0; i < count; ++i) {
    std::memcpy(block[i].tag, "fRs", 4);
    TqCoordRefFree(block[i].coordref);
  }
  std::free(block);
  std::free(list);
}

// --- Requests ---

auto sent_record(const GX_SPATIALREFINFO* info) {
  return sent([info](CHANLSYS* channel) { return CH_write_spatialref(channel, info); });
}

int32_t receive_record(Request& r, GX_SPATIALREFINFO* info) {
  forget_systems(info->coordref);
  const auto read = [&](CHANLSYS* channel) { return CH_read_spatialref(channel, info); };
  if (int32_t status = r.receive(received(read))) return status;
  return GXS_rebuild_transmitted_coordsys(info->coordref);
}

// Old servers have no place for tolerances.
int32_t warning_for(const Request& r, const GX_COORDREF& c) {
  constexpr int32_t kTolerancesKept = 92007;
  const bool has_tolerances = c.xy_cluster_tol != 0 || c.z_cluster_tol != 0 || c.m_cluster_tol != 0;
  return has_tolerances && r.needs(kTolerancesKept) ? GXE_NO_CLUSTER_TOLERANCES : GXE_SUCCESS;
}

int32_t create(GX_CONNECTION* handle, GX_SPATIALREFINFO* info) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = record::check(info)) return status;
    const int32_t warning = warning_for(r, *info->coordref);
    {
      const PreparedCoordref text(info->coordref);
      if (text.status()) return text.status();
      if (r.driver()) {
        const int32_t status = r.driver()->spatial_ref_create(info);
        return status == GXE_SPATIALREF_EXISTS ? GXE_SUCCESS : status;
      }
      if (int32_t status = r.send(Command::SpatialRefCreate, sent_record(info))) return status;
    }
    int32_t answer = 0;
    if (int32_t status = r.receive(out(&answer))) return status;
    // An entry that was there already comes in place of the new one.
    if (answer && answer != GXE_SPATIALREF_EXISTS) return answer;
    const int32_t status = receive_record(r, info);
    return status ? status : warning;
  });
}

int32_t alter(GX_CONNECTION* handle, const GX_SPATIALREFINFO* info) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(info)) return status;
    const int32_t warning = warning_for(r, *info->coordref);
    SentCoordref text(info->coordref);
    if (text.status()) return text.status();
    GX_SPATIALREFINFO altered = *info;
    altered.coordref = text.get();
    const int32_t status = r.call(Command::SpatialRefAlter, sent_record(&altered));
    return status ? status : warning;
  });
}

int32_t get_info(GX_CONNECTION* handle, int32_t srid, GX_SPATIALREFINFO* info) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = record::check(info)) return status;
    if (r.driver()) return r.driver()->spatial_ref_get_info(srid, info);
    if (int32_t status = r.call(Command::SpatialRefGetInfo, srid)) return status;
    return receive_record(r, info);
  });
}

struct FreeList {
  int32_t count;
  void operator()(GX_SPATIALREFINFO** list) const { free_list(count, list); }
};
using List = std::unique_ptr<GX_SPATIALREFINFO*, FreeList>;

int32_t make_list(int32_t count, List* list) {
  auto** pointers = static_cast<GX_SPATIALREFINFO**>(std::calloc(count, sizeof(void*)));
  auto* block = static_cast<GX_SPATIALREFINFO*>(std::calloc(count, sizeof(GX_SPATIALREFINFO)));
  if (!pointers || !block) {
    std::free(pointers);
    std::free(block);
    return GXE_OUT_OF_MEMORY;
  }
  record::set_tag(block);  // from here on the list can be freed as one
  for (int32_t i = 0; i < count; ++i) pointers[i] = &block[i];
  *list = List(pointers, {count});
  for (int32_t i = 0; i < count; ++i) {
    if (int32_t status = initialize(&block[i])) return status;
  }
  return GXE_SUCCESS;
}

int32_t get_list(GX_CONNECTION* handle, GX_SPATIALREFINFO*** result, int32_t* count) {
  empty_list(count, result);
  return request(handle, [&](Request& r) {
    if (!result || !count) return GXE_NULL_POINTER;
    int32_t size = 0;
    if (int32_t status = r.call(Command::SpatialRefGetInfoList, out(&size))) return status;
    if (size < 1) return GXE_SUCCESS;
    List list;
    if (int32_t status = make_list(size, &list)) return status;
    // The records come with a count of their own.
    int32_t records = size;
    const auto read = [&](CHANLSYS* channel) {
      return CH_read_spatialref_list(channel, *list, &records);
    };
    if (int32_t status = r.receive(received(read))) return status;
    if (records != size) return GXE_NETWORK_IO;
    for (int32_t i = 0; i < size; ++i) {
      const int32_t status = GXS_rebuild_transmitted_coordsys(list.get()[i]->coordref);
      // One that nobody understands comes without its system, and the others as they are.
      if (status && status != GXE_INVALID_COORDSYS_DESCRIPTION) return status;
    }
    *result = list.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

int32_t get_text(GX_CONNECTION* handle, int32_t srid, WChar* text) {
  return request(handle, [&](Request& r) {
    if (!text) return GXE_NULL_POINTER;
    const auto read = [&](CHANLSYS* channel) {
      return CH_read_safe_string(channel, text, kTextSize - 1);
    };
    return r.call(Command::GetSrText, srid, received(read));
  });
}

int32_t get_valid_srid(GX_CONNECTION* handle, int32_t spatial_type, GX_COORDREF* coordref,
                       int32_t* srid) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kServesIt = 101000, kMostTypes = 19, kNoType = 9;
    if (int32_t status = r.needs(kServesIt)) return status;
    if (!srid || !coordref) return GXE_NULL_POINTER;
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    if (spatial_type < 1 || spatial_type > kMostTypes || spatial_type == kNoType) {
      return GXE_INVALID_LAYER_STORAGE;
    }
    const SentCoordref text(coordref);
    if (text.status()) return text.status();
    const auto write = [&](CHANLSYS* channel) { return CH_write_coordref(channel, text.get()); };
    return r.call(Command::GetValidSrid, spatial_type, sent(write), out(srid));
  });
}

}  // namespace

int32_t GX_spatialref_create(GX_CONNECTION* handle, GX_SPATIALREFINFO* spatialrefinfo) {
  return TRACED(create(handle, spatialrefinfo), ADR(handle), IN(spatialrefinfo),
                OUT(spatialrefinfo));
}
int32_t GX_spatialref_alter(GX_CONNECTION* handle, const GX_SPATIALREFINFO* spatialrefinfo) {
  return TRACED(alter(handle, spatialrefinfo), ADR(handle), IN(spatialrefinfo));
}
int32_t GX_spatialref_delete(GX_CONNECTION* handle, int32_t srid) {
  return TRACED(
      request(handle, [&](Request& r) { return r.call(Command::SpatialRefDelete, srid); }),
      ADR(handle), IN(srid));
}
int32_t GX_spatialref_get_info(GX_CONNECTION* handle, int32_t srid,
                               GX_SPATIALREFINFO* spatialrefinfo) {
  return TRACED(get_info(handle, srid, spatialrefinfo), ADR(handle), IN(srid), ADR(spatialrefinfo),
                OUT(spatialrefinfo));
}
int32_t GX_spatialref_get_info_list(GX_CONNECTION* handle,
                                    GX_SPATIALREFINFO*** spatialrefinfo_list_addr,
                                    int32_t* count_addr) {
  return TRACED(get_list(handle, spatialrefinfo_list_addr, count_addr), ADR(handle),
                OPAQUE("GX_SPATIALREF", spatialrefinfo_list_addr), ADR(count_addr), OUT(count_addr),
                trace::after([&] {
                  trace::write_each("spatialrefinfo", *spatialrefinfo_list_addr, *count_addr,
                                    trace::kOutput);
                }));
}
void GX_spatialref_free_info_list(int32_t count, GX_SPATIALREFINFO** spatialrefinfo) {
  TRACED(free_list(count, spatialrefinfo), IN(count), OPAQUE("GX_SPATIALREF", spatialrefinfo));
}

int32_t GX_connection_get_srtextW(GX_CONNECTION* handle, int32_t srid, WChar* srtext) {
  return TRACED(get_text(handle, srid, srtext), ADR(handle), IN(srid), ADR(srtext), OUT(srtext));
}
int32_t GX_connection_get_srtext(GX_CONNECTION* handle, int32_t srid, char* srtext) {
  WChar wide[kTextSize] = u"";
  if (int32_t status = GX_connection_get_srtextW(handle, srid, srtext ? wide : nullptr)) {
    return status;
  }
  return put_narrow({srtext, kTextSize}, view(wide));
}
int32_t GX_connection_get_valid_srid(GX_CONNECTION* handle, int32_t native_spatial_type,
                                     GX_COORDREF* coordref, int32_t* srid) {
  return TRACED(get_valid_srid(handle, native_spatial_type, coordref, srid), ADR(handle),
                IN(native_spatial_type), IN(coordref), ADR(srid), OUT(srid));
}

int32_t GX_spatialrefinfo_create(GX_SPATIALREFINFO** spatialrefinfo) {
  return TRACED(create_record(spatialrefinfo), OPAQUE("GX_SPATIALREF", spatialrefinfo),
                NEW(spatialrefinfo));
}
void GX_spatialrefinfo_free(GX_SPATIALREFINFO* spatialrefinfo) {
  TRACED(free_record(spatialrefinfo), ADR(spatialrefinfo));
}
int32_t GX_spatialrefinfo_duplicate(const GX_SPATIALREFINFO* src_spatialrefinfo,
                                    GX_SPATIALREFINFO* tgt_spatialrefinfo) {
  return TRACED(duplicate(src_spatialrefinfo, tgt_spatialrefinfo), IN(src_spatialrefinfo),
                ADR(tgt_spatialrefinfo), OUT(tgt_spatialrefinfo));
}

int32_t GX_spatialrefinfo_get_srid(const GX_SPATIALREFINFO* spatialrefinfo, int32_t* srid) {
  return TRACED(record::get(spatialrefinfo, &GX_SPATIALREFINFO::srid, srid), ADR(spatialrefinfo),
                ADR(srid), OUT(srid));
}
int32_t GX_spatialrefinfo_get_auth_srid(const GX_SPATIALREFINFO* spatialrefinfo,
                                        int32_t* auth_srid) {
  return TRACED(record::get(spatialrefinfo, &GX_SPATIALREFINFO::auth_srid, auth_srid),
                ADR(spatialrefinfo), ADR(auth_srid), OUT(auth_srid));
}
int32_t GX_spatialrefinfo_set_auth_srid(GX_SPATIALREFINFO* spatialrefinfo, int32_t auth_srid) {
  return TRACED(record::set(spatialrefinfo, &GX_SPATIALREFINFO::auth_srid, auth_srid),
                ADR(spatialrefinfo), IN(auth_srid));
}

namespace {

// A text of the record in the process code page.
template <size_t N>
int32_t get_narrow(int32_t (*get)(const GX_SPATIALREFINFO*, WChar*), const GX_SPATIALREFINFO* info,
                   WChar (GX_SPATIALREFINFO::*)[N], char* text) {
  return call_narrow<N>(text, [&](WChar* wide) { return get(info, wide); });
}
template <size_t N>
int32_t set_narrow(int32_t (*set)(GX_SPATIALREFINFO*, const WChar*), GX_SPATIALREFINFO* info,
                   WChar (GX_SPATIALREFINFO::*)[N], const char* text) {
  if (!text) return GXE_NULL_POINTER;
  return call_wide(set, info, NarrowText{text, N - 1});
}

}  // namespace

int32_t GX_spatialrefinfo_get_descriptionW(const GX_SPATIALREFINFO* spatialrefinfo,
                                           WChar* description) {
  return TRACED(record::get(spatialrefinfo, &GX_SPATIALREFINFO::description, description),
                ADR(spatialrefinfo), ADR(description), OUT(description));
}
int32_t GX_spatialrefinfo_get_description(const GX_SPATIALREFINFO* spatialrefinfo,
                                          char* description) {
  return get_narrow(GX_spatialrefinfo_get_descriptionW, spatialrefinfo,
                    &GX_SPATIALREFINFO::description, description);
}
int32_t GX_spatialrefinfo_set_descriptionW(GX_SPATIALREFINFO* spatialrefinfo,
                                           const WChar* description) {
  return TRACED(record::set(spatialrefinfo, &GX_SPATIALREFINFO::description, description),
                ADR(spatialrefinfo), IN(description));
}
int32_t GX_spatialrefinfo_set_description(GX_SPATIALREFINFO* spatialrefinfo,
                                          const char* description) {
  return set_narrow(GX_spatialrefinfo_set_descriptionW, spatialrefinfo,
                    &GX_SPATIALREFINFO::description, description);
}
int32_t GX_spatialrefinfo_get_auth_nameW(const GX_SPATIALREFINFO* spatialrefinfo,
                                         WChar* auth_name) {
  return TRACED(record::get(spatialrefinfo, &GX_SPATIALREFINFO::auth_name, auth_name),
                ADR(spatialrefinfo), ADR(auth_name), OUT(auth_name));
}
int32_t GX_spatialrefinfo_get_auth_name(const GX_SPATIALREFINFO* spatialrefinfo, char* auth_name) {
  return get_narrow(GX_spatialrefinfo_get_auth_nameW, spatialrefinfo, &GX_SPATIALREFINFO::auth_name,
                    auth_name);
}
int32_t GX_spatialrefinfo_set_auth_nameW(GX_SPATIALREFINFO* spatialrefinfo,
                                         const WChar* auth_name) {
  return TRACED(record::set(spatialrefinfo, &GX_SPATIALREFINFO::auth_name, auth_name),
                ADR(spatialrefinfo), IN(auth_name));
}
int32_t GX_spatialrefinfo_set_auth_name(GX_SPATIALREFINFO* spatialrefinfo, const char* auth_name) {
  return set_narrow(GX_spatialrefinfo_set_auth_nameW, spatialrefinfo, &GX_SPATIALREFINFO::auth_name,
                    auth_name);
}

int32_t GX_spatialrefinfo_get_coordref(const GX_SPATIALREFINFO* spatialrefinfo,
                                       GX_COORDREF* coordref) {
  return TRACED(get_coordref(spatialrefinfo, coordref), ADR(spatialrefinfo), ADR(coordref),
                OUT(coordref));
}
int32_t GX_spatialrefinfo_set_coordref(GX_SPATIALREFINFO* spatialrefinfo,
                                       const GX_COORDREF* coordref) {
  return TRACED(set_coordref(spatialrefinfo, coordref), ADR(spatialrefinfo), IN(coordref));
}

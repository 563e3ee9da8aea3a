// What a check of the shapes of a table found: a summary, and a record for each row of note.
#include "client/layer/shape_check_info.h"

#include <algorithm>

#include "base/system/record.h"
#include "base/system/wide_string.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

KOB_RECORD(GX_SHAPECHECKREPAIRINFO, "ScR", GXE_BAD_SHAPECHECKREPAIRINFO);
KOB_RECORD(GX_SHAPESCHECKREPAIRSUMMARY, "ScS", GXE_BAD_SHAPESCHECKREPAIRSUMMARY);

namespace kob {
namespace {

using Info = GX_SHAPECHECKREPAIRINFO;
using Summary = GX_SHAPESCHECKREPAIRSUMMARY;

// The strings a record owns. Initializing, copying and freeing go through this list, so a further
// owned string has to be added here. The order matters as well: geominfo is allocated last, and
// check relies on it.
constexpr WChar* Info::*kTexts[] = {&Info::idcolumn, &Info::text_id, &Info::geominfo};

// Initialization stops at the first string it can't allocate, and geominfo is the last of them. If
// it is there, the other two were allocated as well.
int32_t check(const Info* info) {
  return record::is_live(info) && info->geominfo ? GXE_SUCCESS : GXE_BAD_SHAPECHECKREPAIRINFO;
}

// Each pointer is null afterwards, so a second call does no harm, and neither does a record that
// has only some of its strings.
void free_texts(Info* info) {
  for (const auto text : kTexts) std::free(std::exchange(info->*text, nullptr));
}

// The coordinate reference is needed only while the shape is made, and is freed whether or not
// that worked.
int32_t new_shape(GX_SHAPE** shape) {
  GX_COORDREF* coordref = nullptr;
  if (int32_t status = GX_coordref_create(&coordref)) return status;
  const int32_t status = GX_shape_create(coordref, shape);
  GX_coordref_free(coordref);
  return status;
}

// Also takes a record whose initialization stopped halfway, as create hands it over. What the
// record owns goes before the record itself.
void release(Info* info) {
  if (!info) return;
  free_texts(info);
  GX_shape_free(info->repairshape);
  record::release(info);
}

int32_t create(Info** info) {
  if (int32_t status = record::create(info)) return status;
  const int32_t status = GXS_initialize_shapecheckrepairinfo(*info);
  // The caller's pointer is cleared before the record is released, so a failed call leaves null
  // and not the address of freed memory.
  if (status) release(std::exchange(*info, nullptr));
  return status;
}

// Frees the records and then the array that held them. With a count of 0 only the array goes.
void free_list(int64_t count, Info** list) {
  if (!list) return;
  for (int64_t i = 0; i < count; ++i) release(list[i]);
  std::free(list);
}

// Whatever can fail is first done on `copies`, so the target is unchanged if memory runs out or
// the shape can't be copied. Both records must already be initialized, since the target's old
// strings are freed.
int32_t duplicate(const Info* source, Info* target) {
  if (int32_t status = check(source)) return status;
  if (int32_t status = check(target)) return status;
  if (source == target) return GXE_SUCCESS;
  Info copies{};
  for (const auto text : kTexts) {
    // A missing string is copied as an empty one, so the target ends up with all three and still
    // passes check.
    copies.*text = GXS_wstrdup(source->*text ? source->*text : u"");
    if (copies.*text) continue;
    free_texts(&copies);
    return GXE_OUT_OF_MEMORY;
  }
  // The shape counts only if the check changed something. Otherwise none is copied, and the target
  // keeps the one it has.
  if (!source->nochange && source->repairshape) {
    int32_t status = new_shape(&copies.repairshape);
    if (!status) status = GX_shape_duplicate(source->repairshape, copies.repairshape);
    if (status) {
      free_texts(&copies);
      GX_shape_free(copies.repairshape);
      return status;
    }
  }
  // Nothing can fail from here on.
  free_texts(target);
  // The strings now belong to the target, so `copies` must not be freed after this.
  for (const auto text : kTexts) target->*text = copies.*text;
  target->row_id = source->row_id;
  target->checkresult = source->checkresult;
  target->shapereordered = source->shapereordered;
  target->nochange = source->nochange;
  target->repairresult = source->repairresult;
  // Reads the flag just taken over from the source, so it has to come after that assignment. If
  // there was a change, the old shape is freed and the new one, or null if the source had none,
  // takes its place.
  if (!target->nochange) GX_shape_free(std::exchange(target->repairshape, copies.repairshape));
  return GXE_SUCCESS;
}

// Text that is too long is cut, not refused: a room of 129 takes at most 128 characters, which
// leaves one for the terminator.
int32_t get_text(const Info* info, WChar* Info::*field, WChar* text, size_t room) {
  if (int32_t status = check(info)) return status;
  if (!text) return GXE_NULL_POINTER;
  return put({text, room}, view(info->*field).substr(0, room - 1));
}
template <class Value>
int32_t get(const Info* info, Value Info::*field, Value* value) {
  if (int32_t status = check(info)) return status;
  return record::get(info, field, value);
}
// Copies into a shape the caller has made; the record keeps its own.
int32_t get_shape(const Info* info, GX_SHAPE* shape) {
  if (int32_t status = check(info)) return status;
  return shape ? GX_shape_duplicate(info->repairshape, shape) : GXE_NULL_POINTER;
}

int32_t create(Summary** summary) {
  if (int32_t status = record::create(summary)) return status;
  GXS_initialize_shapecheckrepairsummary(*summary);
  return GXE_SUCCESS;
}
void release(Summary* summary) {
  if (!summary) return;
  // A new summary has -1 rows fetched and no list, so nothing but the summary itself is freed
  // then.
  if (summary->rowsfetched > 0) free_list(summary->num_infos, summary->infos);
  record::release(summary);
}
// Hands out the summary's own list, not a copy. It ends with the summary, so the caller must not
// free it separately.
int32_t get_list(const Summary* summary, Info*** list, int64_t* count) {
  if (int32_t status = record::get(summary, &Summary::infos, list)) return status;
  return record::get(summary, &Summary::num_infos, count);
}

}  // namespace
}  // namespace kob

using namespace kob;

// On failure the record stays partly filled and the caller has to release it, as create does.
// Clearing it first makes that possible, because whatever wasn't reached is null.
int32_t GXS_initialize_shapecheckrepairinfo(GX_SHAPECHECKREPAIRINFO* info) {
  *info = {};
  record::set_tag(info);
  info->row_id = -1;
  // A new record stands for no change, so duplicating it leaves the target's shape alone.
  info->nochange = 1;
  for (const auto text : kTexts)
    if (!(info->*text = GXS_wstrdup(u""))) return GXE_OUT_OF_MEMORY;
  return new_shape(&info->repairshape);
}
int32_t GXS_shapecheckrepair_info_ok(const GX_SHAPECHECKREPAIRINFO* info) {
  return check(info);
}
// The values are given by position, so a change in the order of the fields has to be followed
// here. The counts start at -1, which differs from a check that counted 0.
void GXS_initialize_shapecheckrepairsummary(GX_SHAPESCHECKREPAIRSUMMARY* summary) {
  *summary = {{}, -1, -1, -1, -1, -1, -1, 0, nullptr};
  record::set_tag(summary);
}
int32_t GXS_shapecheckrepair_sum_ok(const GX_SHAPESCHECKREPAIRSUMMARY* summary) {
  return record::check(summary);
}

int32_t GX_shapecheckrepairinfo_create(GX_SHAPECHECKREPAIRINFO** shapecheckrepair) {
  return TRACED(create(shapecheckrepair), NEW(shapecheckrepair));
}
int32_t GX_shapecheckrepairinfo_duplicate(const GX_SHAPECHECKREPAIRINFO* src_shapecheckrepair,
                                          GX_SHAPECHECKREPAIRINFO* tgt_shapecheckrepair) {
  return TRACED(duplicate(src_shapecheckrepair, tgt_shapecheckrepair), IN(src_shapecheckrepair),
                OUT(tgt_shapecheckrepair));
}
void GX_shapecheckrepairinfo_free(GX_SHAPECHECKREPAIRINFO* shapecheckrepair) {
  TRACED(release(shapecheckrepair), ADR(shapecheckrepair));
}
void GX_shapecheckrepairinfo_free_info_list(int64_t count,
                                            GX_SHAPECHECKREPAIRINFO** shapecheckrepairinfo_list) {
  TRACED(free_list(count, shapecheckrepairinfo_list), IN(count), ADR(shapecheckrepairinfo_list));
}

// The expression in `result` is evaluated inside the generated function, so it must use the
// parameter names `shapecheckrepair` and whatever is passed as `name`.
#define GET(function, name, Type, result)                                         \
  int32_t function(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair, Type* name) { \
    return TRACED_AS(#function, result, ADR(shapecheckrepair), OUT(name));        \
  }
// The caller's array must hold 129 characters here and 512 for each of the next two texts, since
// the getters aren't told its size.
GET(GX_shapecheckrepairinfo_get_idcolumn, idcolumn, WChar,
    get_text(shapecheckrepair, &Info::idcolumn, idcolumn, 129))
GET(GX_shapecheckrepairinfo_get_text_id, text_id, WChar,
    get_text(shapecheckrepair, &Info::text_id, text_id, 512))
GET(GX_shapecheckrepairinfo_get_geominfo, geominfo, WChar,
    get_text(shapecheckrepair, &Info::geominfo, geominfo, 512))
GET(GX_shapecheckrepairinfo_get_row_id, row_id, int64_t,
    get(shapecheckrepair, &Info::row_id, row_id))
GET(GX_shapecheckrepairinfo_get_checkresult, checkresult, int32_t,
    get(shapecheckrepair, &Info::checkresult, checkresult))
GET(GX_shapecheckrepairinfo_get_shapereordered, shapereordered, int32_t,
    get(shapecheckrepair, &Info::shapereordered, shapereordered))
GET(GX_shapecheckrepairinfo_get_nochange, nochange, int32_t,
    get(shapecheckrepair, &Info::nochange, nochange))
GET(GX_shapecheckrepairinfo_get_repairresult, repairresult, int32_t,
    get(shapecheckrepair, &Info::repairresult, repairresult))
GET(GX_shapecheckrepairinfo_get_repairshape, repairshape, GX_SHAPE,
    get_shape(shapecheckrepair, repairshape))

int32_t GX_shapecheckrepairsummary_create(GX_SHAPESCHECKREPAIRSUMMARY** shapecheckrepairsum) {
  // The trace shows this name, which is shorter than that of the function; a search through a
  // trace has to use it.
  return TRACED_AS("GX_shapecheckrepairsum_create", create(shapecheckrepairsum),
                   NEW(shapecheckrepairsum));
}
void GX_shapecheckrepairsummary_free(GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum) {
  TRACED(release(shapecheckrepairsum), ADR(shapecheckrepairsum));
}
int32_t GX_shapecheckrepairsummary_get_info_list(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum,
    GX_SHAPECHECKREPAIRINFO*** shapecheckrepairinfo_list, int64_t* count) {
  return TRACED(get_list(shapecheckrepairsum, shapecheckrepairinfo_list, count),
                ADR(shapecheckrepairsum), OUT(count), OUT_EACH(*shapecheckrepairinfo_list, *count));
}

// `name` is both the parameter and the field of the summary, so it must be spelled exactly like
// the field: rowsfetched reads Summary::rowsfetched.
#define GET_COUNT(function, name)                                                           \
  int32_t function(const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* name) { \
    return TRACED_AS(#function, record::get(shapecheckrepairsum, &Summary::name, name),     \
                     ADR(shapecheckrepairsum), OUT(name));                                  \
  }
GET_COUNT(GX_shapecheckrepairsummary_get_rowsfetched, rowsfetched)
GET_COUNT(GX_shapecheckrepairsummary_get_invalidcount, invalidcount)
GET_COUNT(GX_shapecheckrepairsummary_get_shapestested, shapestested)
GET_COUNT(GX_shapecheckrepairsummary_get_shapesreordered, shapesreordered)
GET_COUNT(GX_shapecheckrepairsummary_get_shapescorrupt, shapescorrupt)
GET_COUNT(GX_shapecheckrepairsummary_get_shapesrepaired, shapesrepaired)

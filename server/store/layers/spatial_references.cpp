// The coordinate references that the database keeps. What shapes lie in is told by the system's
// text; nobody here needs to understand it.
#include <memory>
#include <vector>

#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"
#include "kob/spatial_reference.h"
#include "own/layers/layer_index.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/catalogue_row.h"
#include "server/store/session/commands.h"

namespace kob::store {

template <class Columns>
void columns(Columns& c, GX_SPATIALREFINFO& r) {
  c("description", r.description);
  c("auth_name", r.auth_name);
  c("auth_srid", r.auth_srid);
  c(r.coordref);
}

namespace {

std::string select_sql() {
  return "SELECT srid, " + columns_of<GX_SPATIALREFINFO>().names + " FROM kob_spatial_references ";
}

struct Free {
  void operator()(GX_SPATIALREFINFO* info) const { GX_spatialrefinfo_free(info); }
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
};
using Info = std::unique_ptr<GX_SPATIALREFINFO, Free>;

Info new_info() {
  GX_SPATIALREFINFO* made = nullptr;
  GX_spatialrefinfo_create(&made);
  return Info(made);
}

// False also when nobody can know.
bool has_table(Session& s) {
  return ask_catalogue(s, "SELECT srid FROM kob_spatial_references").ok();
}

Info read_row(const Statement& row) {
  Info info = new_info();
  if (!info) return info;
  info->srid = info->coordref->srid = static_cast<int32_t>(row.number(0));
  read_columns(row, 1, *info);
  return info;
}

// The entry with the same system, origins and units, or null.
Info find_same(Session& s, const GX_COORDREF& c) {
  Statement row = s.database.prepare(select_sql() + "WHERE srtext = ? ORDER BY srid");
  row.bind(1, std::string_view(text_of(c)));
  while (row.step()) {
    if (Info entry = read_row(row); entry && TqsHasSameGrid(entry->coordref, &c)) return entry;
  }
  return nullptr;
}

Info find(Session& s, int32_t srid) {
  Statement row = s.database.prepare(select_sql() + "WHERE srid = ?");
  row.bind(1, int64_t{srid});
  return row.step() ? read_row(row) : nullptr;
}

void answer(Session& s, int32_t status, const GX_SPATIALREFINFO* info) {
  s.write(status);
  s.pass(CH_write_spatialref, info);
}

int32_t changed(Session& s) {
  return s.database.num_changed() > 0 ? GXE_SUCCESS : GXE_SPATIALREF_NOT_FOUND;
}

}  // namespace

template <>
Info Session::read<Info>() {
  Info info = new_info();
  check(info ? CH_read_spatialref(channel_, info.get()) : GXE_OUT_OF_MEMORY);
  return info;
}

void create_spatial_reference(Session& s, const Info& info) {
  if (int32_t status = s.alone([&] { return make_catalogue(s); })) return s.write(status);
  if (const Info same = find_same(s, *info->coordref))
    return answer(s, GXE_SPATIALREF_EXISTS, same.get());
  const ColumnList& list = columns_of<GX_SPATIALREFINFO>();
  Statement row = s.database.prepare("INSERT INTO kob_spatial_references (" + list.names +
                                     ") VALUES (" + list.markers + ")");
  bind_columns(row, *info);
  if (!row.run()) return s.write(s.dbms_error());
  const Info stored = find(s, static_cast<int32_t>(s.database.last_id()));
  if (!stored) return s.write(GXE_OUT_OF_SERVER_MEMORY);
  answer(s, GXE_SUCCESS, stored.get());
}

int32_t alter_spatial_reference(Session& s, const Info& info) {
  if (!has_table(s)) return why_not_found(s, GXE_SPATIALREF_NOT_FOUND);
  const ColumnList& list = columns_of<GX_SPATIALREFINFO>();
  Statement row = s.database.prepare("UPDATE kob_spatial_references SET (" + list.names + ") = (" +
                                     list.markers + ") WHERE srid = ?");
  const int last = bind_columns(row, *info);
  row.bind(last, int64_t{info->srid});
  return row.run() ? changed(s) : s.dbms_error();
}

int32_t delete_spatial_reference(Session& s, int32_t srid) {
  if (!has_table(s)) return why_not_found(s, GXE_SPATIALREF_NOT_FOUND);
  Statement row = s.database.prepare("DELETE FROM kob_spatial_references WHERE srid = ?");
  row.bind(1, int64_t{srid});
  return row.run() ? changed(s) : s.dbms_error();
}

void get_spatial_reference(Session& s, int32_t srid) {
  const Info info = has_table(s) ? find(s, srid) : nullptr;
  if (!info) return s.write(why_not_found(s, GXE_SPATIALREF_NOT_FOUND));
  answer(s, GXE_SUCCESS, info.get());
}

void list_spatial_references(Session& s) {
  std::vector<Info> all;
  if (has_table(s)) {
    Statement row = s.database.prepare(select_sql() + "ORDER BY srid");
    while (row.step()) {
      all.push_back(read_row(row));
      if (!all.back()) return s.write(GXE_OUT_OF_SERVER_MEMORY);
    }
  }
  if (s.has_failed) return s.answer(s.error_status);
  std::vector<GX_SPATIALREFINFO> records;
  for (const Info& info : all) records.push_back(*info);
  s.answer_list(CH_write_spatialref_list, records);
}

// Also of the numbers that layers tell where the database has its own.
void get_spatial_reference_text(Session& s, int32_t srid) {
  if (has_table(s)) {
    Statement row = s.database.prepare("SELECT srtext FROM kob_spatial_references WHERE srid = ?");
    row.bind(1, int64_t{srid});
    if (row.step()) return s.answer(GXE_SUCCESS, row.text(0).c_str());
  }
  const std::u16string common = text_of_common_srid(s, srid);
  if (common.empty()) return s.write(why_not_found(s, GXE_SPATIALREF_NOT_FOUND));
  s.answer(GXE_SUCCESS, common.c_str());
}

using Coordref = std::unique_ptr<GX_COORDREF, Free>;
template <>
Coordref Session::read<Coordref>() {
  GX_COORDREF* made = nullptr;
  check(TqCoordRefCreate(&made));
  Coordref coordref(made);
  check(CH_read_coordref(channel_, made));
  return coordref;
}

// All spatial types take any reference.
void get_valid_srid(Session& s, int32_t /* type */, const Coordref& coordref) {
  if (const int32_t known = common_srid_of(s, *coordref)) return s.answer(GXE_SUCCESS, known);
  const Info same = has_table(s) ? find_same(s, *coordref) : nullptr;
  if (!same) return s.write(why_not_found(s, GXE_SPATIALREF_NOT_FOUND));
  s.answer(GXE_SUCCESS, same->srid);
}

const Commands kCommands = {
    {Command::SpatialRefCreate, served<create_spatial_reference>},
    {Command::SpatialRefAlter, served<alter_spatial_reference>},
    {Command::SpatialRefDelete, served<delete_spatial_reference>},
    {Command::SpatialRefGetInfo, served<get_spatial_reference>},
    {Command::SpatialRefGetInfoList, served<list_spatial_references>},
    {Command::GetSrText, served<get_spatial_reference_text>},
    {Command::GetValidSrid, served<get_valid_srid>},
};

}  // namespace kob::store

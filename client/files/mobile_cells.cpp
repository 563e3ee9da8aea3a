/*
 * Finds out where the points of a large file lie densest, builds the SQL for a sample from there,
 * and has the server gather the table's shapes into cells. Codes of cells are tallied row by row
 * at four lengths at once, and lengths that prove too fine are given up along the way to bound
 * memory. The level chosen at the end supplies the codes for the sample's SQL. Enabling comes
 * last, since it uses the sample table and then drops it.
 */
#include "client/files/mobile_cells.h"

#include <algorithm>
#include <memory>

#include "base/system/decimal.h"
#include "base/system/password.h"
#include "client/files/mobile_sql.h"
#include "kob/aggregate_lod.h"
#include "kob/statistics.h"
#include "kob/table_cells.h"

namespace kob {
namespace {

// Widens character by character, which is right for ASCII only, such as digits and hash texts.
Text wide(std::string_view ascii) {
  return Text(ascii.begin(), ascii.end());
}

struct FreeDescription {
  void operator()(GX_AGGREGATELODINFO* info) const { GX_aggregatelodinfo_free(info, 0); }
};
using Description = std::unique_ptr<GX_AGGREGATELODINFO, FreeDescription>;

// Squares on 20 levels, each with the number of its shapes.
int32_t describe(int32_t srid, const WChar* table, const WChar* shape_column,
                 Description* description) {
  constexpr int16_t kLevels = 20;
  GX_AGGREGATELODINFO* info = nullptr;
  if (int32_t status = GX_aggregatelodinfo_create(&info, 1, 1, 1)) return status;
  // Owned from here on, so that the early return below frees it.
  description->reset(info);
  GX_STAT_DESC count{};
  count.stat_type = GX_COUNT_STATS;
  put(count.column_name, view(shape_column));
  GX_STAT_DESC* counts = &count;
  // The braces run all these calls before the loop looks at any status. The first failure in this
  // order is the one returned.
  for (const int32_t status :
       {GX_aggregatelodinfo_set_table_name(info, table),
        GX_aggregatelodinfo_add_bin_type(info, GX_BIN_ZIDARIROZ),
        GX_aggregatelodinfo_add_srid(info, srid), GX_aggregatelodinfo_set_static(info, 0),
        GX_aggregatelodinfo_set_stat_descs(info, 1, &counts),
        GX_aggregatelodinfo_set_lods(info, 1, kLevels)})
    if (status) return status;
  return GXE_SUCCESS;
}

}  // namespace

void CellTally::add(std::string_view code) {
  for (Level& level : levels_) {
    if (level.is_closed) continue;
    // A cell's code begins with the code of the larger cell around it, so one prefix for each
    // level is enough.
    const std::string_view cell = code.substr(0, level.length);
    const auto known = level.counts.find(cell);
    if (known != level.counts.end()) {
      ++known->second;
      continue;
    }
    level.counts.emplace(cell, 1);
    // The first level is exempt and may grow without limit, because chosen() falls back on it.
    if (&level != levels_ && level.counts.size() > kTooMany) {
      level.close();
    } else if (level.counts.size() > kEnough) {
      // More than 200 cells at this size are enough, so finer levels need no more counting. Should
      // this level pass 3000 later and close too, only coarser ones remain.
      std::for_each(&level + 1, std::end(levels_), [](Level& finer) { finer.close(); });
    }
  }
}

CellTally::Cells CellTally::chosen() const {
  // Closed levels were emptied and cannot match, so this finds the coarsest open one with more
  // than 200 cells. With 150 cells at each level none matches, and the codes of 8 are taken.
  const auto fine = std::ranges::find_if(
      levels_, [](const Level& level) { return level.counts.size() > kEnough; });
  const Level& level = fine == std::end(levels_) ? levels_[0] : *fine;
  std::vector<std::pair<int64_t, std::string_view>> cells;
  // Negative counts make a plain ascending sort put the fullest first: -5 comes before -1. Equal
  // counts go by code, which keeps the result the same from run to run.
  for (const auto& [code, count] : level.counts) cells.push_back({-count, code});
  std::ranges::sort(cells);
  Cells result{level.length, {}};
  for (const auto& [count, code] : cells) result.codes.emplace_back(code);
  return result;
}

Text cell_column_name(int32_t srid) {
  return u"geo__squarestr_" + decimal(srid);
}

Text sample_table_name(const WChar* table, int32_t srid) {
  // 64 hexadecimal digits and the terminator. The hash gives names of one length, however long the
  // table's name is.
  char hash[65] = "";
  GXS_string_sha256_hash_string(table, hash);
  return u"mvl_sq__" + wide(hash) + u"_" + decimal(srid);
}

// Every tenth cell is enough.
Text sample_sql(TextView sample_table, TextView table, TextView cell_column,
                const CellTally::Cells& cells) {
  constexpr size_t kStep = 10;
  Text list;
  // Of twelve codes, those at 0 and 10 are taken. The SQL compares prefixes of the same length as
  // these codes.
  for (size_t i = 0; i < cells.codes.size(); i += kStep)
    list += (i ? u" ,'" : u"'") + wide(cells.codes[i]) + u"'";
  return u"CREATE TEMP TABLE " + sql_name(sample_table) + u" AS SELECT * from " + sql_name(table) +
         u" WHERE substr(" + sql_name(cell_column) + u",1," + decimal(cells.length) + u") IN (" +
         list + u");";
}

int32_t GXS_mmvl_enable_aggregate_lod(GX_CONNECTION* handle, int32_t srid, int shape_column,
                                      const WChar* table, const GX_COLUMN_DEF* columns,
                                      const WChar* sample_table) {
  // A table without shapes has nothing to gather, which is no failure.
  if (shape_column < 0) return GXE_SUCCESS;
  const WChar* shapes = columns[shape_column].column_name;
  Description description;
  if (int32_t status = describe(srid, table, shapes, &description)) return status;
  if (!sample_table) return GX_table_aggregate_enable_lod(handle, description.get(), shapes);
  const int32_t status =
      GX_table_aggregate_enable_lod_extended(handle, description.get(), shapes, sample_table);
  const int32_t dropped = run_sql(handle, u"DROP TABLE " + sql_name(view(sample_table)));
  // A failure to enable outranks one to drop. A sample table that is not there counts as dropped;
  // other failures to drop are reported.
  return status || dropped == GXE_TABLE_NOT_FOUND ? status : dropped;
}

}  // namespace kob

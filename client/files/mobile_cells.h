// Cells of a large file of points, for servers that gather the shapes of a table into cells
// (kob/table_cells.h). They do it sooner with a column that holds the cell of each row, and a
// sample of the rows, taken from where the points lie densest.
#ifndef KOB_CLIENT_FILES_MOBILE_CELLS_H_
#define KOB_CLIENT_FILES_MOBILE_CELLS_H_

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/system/text.h"
#include "kob/column.h"

namespace kob {

// How many rows lie in which cells, counted at several sizes of cells until one of them tells the
// rows apart without being too fine.
class CellTally {
 public:
  void add(std::string_view code);

  struct Cells {
    size_t length = 0;               // of the codes
    std::vector<std::string> codes;  // the fullest first
  };
  Cells chosen() const;

 private:
  static constexpr size_t kEnough = 200, kTooMany = 3000;

  struct Level {
    size_t length;
    bool is_closed = false;
    std::map<std::string, int64_t, std::less<>> counts = {};

    void close() {
      is_closed = true;
      counts.clear();
    }
  };
  Level levels_[4] = {{8}, {11}, {13}, {15}};
};

// The column of cells, and the temporary table with the sample, which belong to a coordinate
// reference.
Text cell_column_name(int32_t srid);
Text sample_table_name(const WChar* table, int32_t srid);
Text sample_sql(TextView sample_table, TextView table, TextView cell_column,
                const CellTally::Cells& cells);

// Has the server gather the rows into cells. GXE_DBMS_UNSUPPORTED from one that has none. The
// sample table is dropped then; without one it is null.
int32_t GXS_mmvl_enable_aggregate_lod(GX_CONNECTION* handle, int32_t srid, int shape_column,
                                      const WChar* table, const GX_COLUMN_DEF* columns,
                                      const WChar* sample_table);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_CELLS_H_

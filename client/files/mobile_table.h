// The table of a mobile store: made empty with the columns of a file, its layer and its
// registration, and finished when the rows are in.
#ifndef KOB_CLIENT_FILES_MOBILE_TABLE_H_
#define KOB_CLIENT_FILES_MOBILE_TABLE_H_

#include <map>
#include <memory>

#include "client/files/mobile_columns.h"
#include "kob/layer.h"
#include "kob/registration.h"

namespace kob {

class MobileTable {
 public:
  MobileTable(GX_CONNECTION* store, const WChar* name) : store_(store), name_(name) {}

  // From an open file, whose rows are read from the first again. An earlier table of the name goes.
  // With `wants_cells` the server is asked to gather points into cells, and with `wants_sample` to
  // go by a sample of them.
  int32_t make(GX_FILEINFO* file, bool wants_cells, bool wants_sample);

  const WChar* name() const { return name_; }
  const MobileColumns& columns() const { return columns_; }
  bool has_shapes() const { return columns_.shape != MobileColumns::kNone; }
  const WChar* shape_column() const { return columns_.in_store[columns_.shape].column_name; }
  const auto& layers() const { return layers_; }
  const GX_LAYERINFO& layer() const { return *layers_.at(columns_.shape); }  // as the file has it
  int32_t srid() const { return layer().coordref->srid; }
  bool counts_rows() const { return counts_rows_; }  // the store gives the ids
  // The place of the column that holds the cell of each row, for the sample, or kNone.
  int cell_column() const { return cell_column_; }

  // Behind the last row, in the same transaction: the index of the UUIDs, and the cells, by the
  // sample table if there is one.
  int32_t add_indexes(const WChar* sample_table);
  // The spatial index comes only now.
  int32_t end_load();

 private:
  struct FreeRecord {
    void operator()(GX_LAYERINFO* layer) const { GX_layerinfo_free(layer); }
    void operator()(GX_REGINFO* registration) const { GX_reginfo_free(registration); }
  };

  int32_t make_columns(GX_FILEINFO* file);
  int32_t make_layer(GX_FILEINFO* file, int column);
  int32_t choose_shape_types(GX_FILEINFO* file, int column, GX_LAYERINFO* layer);
  int32_t read_layer(int column);
  int32_t ask_for_cells();
  int32_t enable_cells(const WChar* sample_table);
  int32_t register_it();
  int32_t mark_uuids();

  GX_CONNECTION* const store_;
  const WChar* const name_;
  MobileColumns columns_;
  bool counts_rows_ = false, has_cells_ = false;
  int cell_column_ = MobileColumns::kNone;
  int32_t registration_id_ = 0;
  std::map<int, std::unique_ptr<GX_LAYERINFO, FreeRecord>> layers_;  // by their columns
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_TABLE_H_

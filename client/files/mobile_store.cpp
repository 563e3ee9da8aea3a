#include "client/files/mobile_store.h"

#include <climits>
#include <cstdlib>
#include <string>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/path.h"
#include "client/connection/install_home.h"
#include "client/files/external_file.h"
#include "client/files/mobile_cells.h"
#include "client/files/mobile_index.h"
#include "client/files/mobile_rows.h"
#include "client/files/mobile_sql.h"
#include "client/files/mobile_table.h"
#include "client/files/work_folder.h"
#include "client/shape/shape.h"
#include "kob/cell_codes.h"

namespace kob {
namespace {

// The longest path that connections take, without the name that the store has while it is made.
constexpr size_t kLongestPath = 511 - std::string_view("_work/kob-store").size();

// --- Files and stores ---

// The caller's record, whose file is open for as long as this lives, or less.
class OpenedFile {
 public:
  explicit OpenedFile(GX_FILEINFO* file) : file_(file), status_(GX_file_open(file)) {}
  ~OpenedFile() {
    if (!status_ && file_->extfile_handle) GX_file_close(file_);
  }
  OpenedFile(const OpenedFile&) = delete;
  int32_t status() const { return status_; }

 private:
  GX_FILEINFO* const file_;
  const int32_t status_;
};

// With what all mobile stores begin, where the installation has it. Else they begin empty, and the
// server makes its tables when they are needed.
int32_t read_template(std::string* contents) {
  InstallHome of_environment;
  if (home_of_environment(&of_environment) == GXE_INVALID_PATH) return GXE_INVALID_PATH;
  for (const std::string& home : {of_environment.path, home_of_library().path}) {
    const std::string path = path::join(home, "Resources/DatabaseSupport/SQLite/Empty.mapvault");
    if (!home.empty() && path::exists(path))
      return path::read_file(path, contents) ? GXE_SUCCESS : GXE_FAILED;
  }
  return GXE_SUCCESS;
}

constexpr char kStore[] = "store", kIndex[] = "index";  // while they are made
constexpr std::string_view kEnding = ".mapvault";

std::string with_ending(std::string name) {
  const size_t length = std::min(name.size(), kEnding.size());
  const bool has_it = equal_ignoring_case({name.end() - length, name.end()}, kEnding);
  return has_it ? name : name.append(kEnding);
}

// SQLite keeps such a store for all connections of the process.
std::string store_in_memory(std::string_view name) {
  std::string uri = "file:/";
  for (const char c : name) {
    char escape[4];
    std::snprintf(escape, sizeof escape, "%%%02x", static_cast<unsigned char>(c));
    uri += c == '%' || c == '?' || c == '#' ? std::string(escape) : std::string(1, c);
  }
  return uri + "?vfs=memdb";
}

// A name that begins like a URI would be one to SQLite.
std::string as_path(const std::string& name) {
  return name.starts_with("file:") ? "./" + name : name;
}

// A number of rows. What is none counts as if it weren't there.
int64_t threshold(const char* variable, int64_t usual) {
  const std::string text = environment::get(variable).value_or("");
  const int64_t rows = std::strtoll(text.c_str(), nullptr, 10);
  return rows == 0 || rows == INT64_MAX || rows == INT64_MIN ? usual : rows;
}

// What explains a failure that has just happened, or nothing.
std::string reason_of(int32_t status) {
  char reason[256] = "";
  TqsGetReason(status, reason, sizeof reason);
  return reason;
}

// What of a file can't be had, for people: the copy has no error record.
class Faults {
 public:
  explicit Faults(const WChar* file) : file_(narrow(view(file)).value_or("")) {}
  ~Faults() {
    if (count_)
      std::fprintf(stderr, "%s: %lld values can't be read and are null; the first: %s\n",
                   file_.c_str(), static_cast<long long>(count_), first_);
    if (others_)
      std::fprintf(stderr,
                   "%s: %lld shapes are left out: their kind, heights or measures are not those of "
                   "the layer; the first: row %lld\n",
                   file_.c_str(), static_cast<long long>(others_),
                   static_cast<long long>(first_other_));
  }
  Faults(const Faults&) = delete;

  // Clears them in the row that was just fetched.
  void take(BoundRow* row) {
    const int count = row->clear_unfit(++row_);
    if (count && !count_) TqsGetReason(GXE_INVALID_COLUMN_VALUE, first_, sizeof first_);
    count_ += count;
  }
  // Shapes of the same row that their layers don't take.
  void add_others(int count) {
    if (count && !others_) first_other_ = row_;
    others_ += count;
  }

 private:
  const std::string file_;
  int64_t row_ = 0, count_ = 0, others_ = 0, first_other_ = 0;
  char first_[256] = "";
};

// --- The copy ---

class MobileCopy {
 public:
  MobileCopy(GX_FILEINFO* file, std::string destination, const WChar* table)
      : file_(file), destination_(std::move(destination)), table_name_(table) {}
  ~MobileCopy() {
    if (in_memory_.empty()) return;
    // Its session leaves the store to the next one, which lets it go.
    store_.reset();
    connect(in_memory_, nullptr, &store_);
  }
  MobileCopy(const MobileCopy&) = delete;

  int32_t run();

 private:
  int32_t copy();
  void tell(int32_t status) const;
  int32_t open_store(bool in_memory);
  std::string name_in_memory() const { return std::string(path::file_name(destination_)); }
  int32_t make_table();
  void begin_index();
  int32_t copy_rows();
  int32_t define(GX_STREAM* query, GX_STREAM* insert, const BoundRow& row);
  int32_t pass_rows(GX_STREAM* query, GX_STREAM* insert, BoundRow* row);
  bool take_shapes(BoundRow* row, Faults* faults) const;
  int32_t set_cell(GX_STREAM* insert, const GX_SHAPE* shape);
  int32_t make_sample(Text* sample_table);

  GX_FILEINFO* const file_;
  const std::string destination_;
  const WChar* const table_name_;
  // Where the store is made: a folder, or the URI of a store in memory. Before the connection,
  // which ends first.
  WorkFolder work_;
  std::string in_memory_;
  OwnConnection store_;
  std::unique_ptr<MobileTable> table_;
  std::unique_ptr<MobileIndex> index_;  // behind the table, which it reads
  TqGeoShapeInfo cell_sizes_{};
  CellTally cells_;
  std::string reason_;  // why the file can't be read
  bool is_told_ = false;
};

int32_t MobileCopy::run() {
  const int32_t status = copy();
  if (status && !is_told_) tell(status);
  return status;
}

// Nobody else can: the connection to the store ends with the copy.
void MobileCopy::tell(int32_t status) const {
  std::string why = reason_.empty() ? reason_of(status) : reason_;
  GX_ERROR error{};
  if (why.empty() && store_ && !GX_connection_get_ext_errorW(store_.get(), &error) &&
      error.kob_error == status)
    why = narrow(view(error.err_msg1)).value_or("");
  char usual[GX_ERROR_TEXT_SIZE] = "";
  if (why.empty()) GX_error_get_string(status, usual);
  std::fprintf(stderr, "%s: %s\n", narrow(view(file_->name)).value_or("").c_str(),
               why.empty() ? usual : why.c_str());
}

int32_t MobileCopy::copy() {
  const WChar* cache = metadata_value(*file_, u"USE_IN_MEMORY_CACHE");
  if (!cache) return GXE_OBJECT_NOT_FOUND;
  const bool in_memory = view(cache) == u"true";
  const OpenedFile opened(file_);
  if (int32_t status = opened.status()) {
    is_told_ = !reason_of(status).empty();  // by whoever opens it
    return status;
  }
  if (int32_t status = open_store(in_memory)) return status;
  if (int32_t status = make_table()) return status;
  begin_index();
  if (int32_t status = copy_rows()) return status;
  if (int32_t status = GX_file_close(file_)) return status;
  // The store makes the index by itself when it gets none.
  const bool has_tree = index_ && !index_->move_to(store_.get());
  if (int32_t status = table_->end_load()) return status;
  if (has_tree)
    if (int32_t status = index_->remove_left(store_.get())) return status;
  index_.reset();
  store_.reset();
  in_memory_.clear();
  return in_memory ? GXE_SUCCESS : work_.publish(kStore, destination_);
}

int32_t MobileCopy::open_store(bool in_memory) {
  if (destination_.empty() || destination_.size() > kLongestPath) return GXE_INVALID_PATH;
  int32_t status = GXE_SUCCESS;
  if (in_memory) {
    in_memory_ = store_in_memory(with_ending(name_in_memory()));
    status = open_for_load(in_memory_, u":Mapvault:", &store_);
  } else {
    std::string contents;
    if (path::exists(destination_)) return GXE_EXTERNAL_FILE_EXISTS;
    if (int32_t failed = read_template(&contents)) return failed;
    if (int32_t failed = work_.make(destination_ + "_work")) return failed;
    if (!work_.add(kStore, contents)) return GXE_FAILED;
    status = open_for_load(work_.file(kStore), nullptr, &store_);
  }
  return status;
}

// Only without shapes there is none.
void MobileCopy::begin_index() {
  if (!table_->has_shapes()) return;
  std::string store = work_.file(kIndex);
  if (in_memory_.empty()) {
    if (!work_.add(kIndex, "")) return;
  } else {
    std::string name = with_ending(name_in_memory());
    name.replace(name.size() - kEnding.size(), kEnding.size(), ".mpvlt_index");
    store = store_in_memory(name);
  }
  index_ = std::make_unique<MobileIndex>(*table_, file_->name, store);
}

int32_t MobileCopy::make_table() {
  int64_t rows = 0;
  if (int32_t status = GX_file_get_row_count(file_, &rows)) return status;
  const int64_t for_cells = threshold("PARQUETAGGREGATIONTHRESHOLD", 10'000),
                for_sample = threshold("PARQUETSAMPLINGTHRESHOLD", 500'000);
  table_ = std::make_unique<MobileTable>(store_.get(), table_name_);
  return table_->make(file_, rows >= for_cells, rows >= for_cells && rows >= for_sample);
}

int32_t MobileCopy::copy_rows() {
  constexpr int32_t kRowsInTransaction = 1'000'000;
  const GX_COORDREF* coordref = table_->has_shapes() ? table_->layer().coordref : nullptr;
  BoundRow row;
  if (int32_t status = row.allocate(table_->columns().in_file, coordref)) return status;
  OwnStream query, insert;
  int32_t status = create_stream(store_.get(), &query);
  if (!status) status = create_stream(store_.get(), &insert);
  if (!status) status = GX_connection_set_transaction_autocommit(store_.get(), kRowsInTransaction);
  if (!status) status = GX_connection_start_transaction(store_.get());
  if (!status) status = define(query.get(), insert.get(), row);
  if (!status) status = pass_rows(query.get(), insert.get(), &row);
  if (!status) status = GX_stream_close(insert.get(), 1);  // with the rows that still wait
  Text sample;
  if (!status && table_->cell_column() != MobileColumns::kNone) status = make_sample(&sample);
  if (!status) status = table_->add_indexes(sample.empty() ? nullptr : sample.c_str());
  return status ? status : GX_connection_commit_transaction(store_.get());
}

int32_t MobileCopy::define(GX_STREAM* query, GX_STREAM* insert, const BoundRow& row) {
  const MobileColumns& columns = table_->columns();
  const std::vector<const WChar*> from = names_of(columns.in_file);
  std::vector<const WChar*> to = names_of(columns.in_store);
  // Where the store counts the rows nobody else does.
  if (table_->counts_rows()) to.erase(to.begin() + columns.row_id);
  const auto count = static_cast<int16_t>(from.size());
  int32_t status = GX_stream_query_from_fileW(query, file_, count, from.data());
  if (!status)
    status =
        GX_stream_insert_tableW(insert, table_name_, static_cast<int16_t>(to.size()), to.data());
  if (!status) status = GX_stream_set_write_mode(insert, 1);
  for (int16_t i = 0; i < count && !status; ++i) {
    status = row.bind_output(query, i + 1, i);
    if (!status) status = row.bind_input(insert, i + 1, i);
  }
  if (!status && table_->cell_column() != MobileColumns::kNone)
    status = GX_coordref_calc_geoshape_info(table_->layer().coordref, &cell_sizes_);
  return status ? status : GX_stream_execute(query);
}

// One bad polygon in a million is no reason to have none of them: it is null, and told.
int32_t MobileCopy::pass_rows(GX_STREAM* query, GX_STREAM* insert, BoundRow* row) {
  Faults faults(file_->name);
  for (;;) {
    const int32_t fetched = fetch_row(query);
    if (fetched && fetched != GXE_STREAM_FINISHED) reason_ = reason_of(fetched);
    if (fetched) return fetched == GXE_STREAM_FINISHED ? GXE_SUCCESS : fetched;
    faults.take(row);
    if (!take_shapes(row, &faults)) continue;
    if (table_->cell_column() != MobileColumns::kNone)
      if (int32_t status = set_cell(insert, row->shape(table_->columns().shape))) return status;
    if (int32_t status = GX_stream_execute(insert)) return status;
  }
}

// False for a row that is left out. One that only lacks a place in a further column stays.
bool MobileCopy::take_shapes(BoundRow* row, Faults* faults) const {
  for (const auto& [column, layer] : table_->layers()) {
    GX_SHAPE* shape = row->shape(column);
    if (!shape) continue;
    shape->coordref->srid = layer->coordref->srid;
    if (takes(*layer, *shape)) continue;
    faults->add_others(1);
    if (column == table_->columns().shape) return false;
    row->set_null(column);
  }
  return true;
}

int32_t MobileCopy::set_cell(GX_STREAM* insert, const GX_SHAPE* shape) {
  constexpr int16_t kPrecision = 20;
  const auto column = static_cast<int16_t>(table_->columns().in_file.size() + 1);
  if (!shape || shape->entity_type == GX_NIL) return GX_stream_set_string(insert, column, nullptr);
  char code[GX_CELL_CODE_SIZE];
  const int32_t status = GX_shape_center_to_zidariroz(shape, &cell_sizes_, kPrecision, code);
  // There are no cells at longitude 181, which many files have for "unknown".
  if (status == GXE_COORDINATE_OUT_OF_RANGE) return GX_stream_set_string(insert, column, nullptr);
  if (status) return status;
  cells_.add(code);
  return GX_stream_set_string(insert, column, code);
}

int32_t MobileCopy::make_sample(Text* sample_table) {
  *sample_table = sample_table_name(table_name_, table_->srid());
  const WChar* column = table_->columns().in_store[table_->cell_column()].column_name;
  return run_sql(store_.get(),
                 sample_sql(*sample_table, view(table_name_), view(column), cells_.chosen()));
}

}  // namespace

int32_t GXS_fileinfo_copy_to_mmvl(GX_FILEINFO* file, const WChar* destination, const WChar* table) {
  if (!destination || !table) return GXE_NULL_POINTER;
  const auto path = narrow(view(destination));
  return path ? MobileCopy(file, as_path(*path), table).run() : GXE_CODEPAGE_CONVERSION;
}

}  // namespace kob

// A session with a SQLite store that has each form of request in it: numbers, texts, records,
// lists, rows alone and in blocks, large objects, pixels. For tests that disturb it somewhere and
// want to know how its calls take it.
//
// It goes on after a call that failed, as programs do that don't look. Every call gives a public
// status soon, however it is disturbed.
#ifndef KOB_TESTS_SUPPORT_LONG_SESSION_H_
#define KOB_TESTS_SUPPORT_LONG_SESSION_H_

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <chrono>
#include <cstring>
#include <string>

#include "kob.h"

namespace kob::test {

// Drives one connection and one stream through a fixed run of requests, and notes how each went.
// What asks the server goes through call(), and other library work worth measuring through
// local(), which checks duration and status and notes failures. The steps share stream_, so each
// closes it before the next one uses it, also after an error. The insert steps leave flags for
// what the server has confirmed, and once run() is over check_store() opens the file with SQLite
// alone and holds it against these flags.
class LongSession {
 public:
  // `around` is told when a call begins and when it ends.
  explicit LongSession(void (*around)(bool) = [](bool) {}) : around_(around) {}

  void run(const char* instance, const char* database) {
    call("connect", [&] {
      return GX_connection_create(nullptr, instance, database, nullptr, nullptr, &error_, &handle_);
    });
    // Without a connection nothing else is tried. The flags are all false then, so check_store()
    // accepts a store that has no table yet.
    if (!handle_) return;
    ask_numbers();
    // The steps don't hand their status on: a failed one is noted and the next one runs all the
    // same. Only a missing stream skips them, and the connection is still freed after that.
    if (!call("create stream", [&] { return GX_stream_create(handle_, &stream_); })) {
      make_tables();
      ask_lists();
      insert_one();
      insert_block();
      insert_photo();
      read_rows();
      walk_rows();
      write_raster();
      change_rows();
      call("free stream", [&] { return GX_stream_free(stream_); });
    }
    // This uses local() and not call(), because the function always reports success here, and
    // call() expects an error from whatever follows a lost connection.
    local("free", [&] {
      GX_connection_free(handle_);
      return GXE_SUCCESS;
    });
  }

  // Which calls failed, with their status.
  const std::string& failures() const { return failures_; }
  // True from the first call that gave GXE_NETWORK_IO; nothing sets it back.
  bool is_lost() const { return is_lost_; }

  // The store is sound, and has what was committed: all of a transaction or nothing.
  void check_store(const char* path) const {
    SCOPED_TRACE("failed calls: " + failures_);
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path, &file), SQLITE_OK);
    // Gives the first column of the first row as text. A statement that can't be prepared, say for
    // a table that was never created, gives "none", as does one without a row.
    const auto ask = [file](const char* sql) {
      sqlite3_stmt* row = nullptr;
      std::string answer = "none";
      if (!sqlite3_prepare_v2(file, sql, -1, &row, nullptr) && sqlite3_step(row) == SQLITE_ROW)
        answer = reinterpret_cast<const char*>(sqlite3_column_text(row, 0));
      sqlite3_finalize(row);
      return answer;
    };
    EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
    // Only a confirmed insert is checked. One that failed proves nothing, since the row may have
    // been stored before the answer got lost.
    if (one_is_stored_) EXPECT_EQ(ask("SELECT count(*) FROM t WHERE id = 1"), "1");
    const std::string rows = ask("SELECT count(*) FROM t WHERE id BETWEEN 100 AND 399");
    // The block has the ids 100 to 399, so 300 rows. After a confirmed commit only "300" will do.
    // Without one, "0" and "none" are right too, and "300" still is, because the commit may have
    // worked though its answer never came. A part, such as "120", is always an error.
    EXPECT_TRUE(rows == "300" || (!block_is_stored_ && (rows == "0" || rows == "none"))) << rows;
    if (photo_is_stored_)
      EXPECT_EQ(ask("SELECT length(photo) FROM t WHERE id = 2"), std::to_string(kPhoto));
    // "none" is allowed because the layer, and its index with it, may never have been created.
    const std::string index = ask("SELECT rtreecheck('kob_index_1')");
    EXPECT_TRUE(index == "ok" || index == "none") << index;
    sqlite3_close(file);
  }

 private:
  // The length of the photo in bytes: it sizes the buffer, goes into the insert and is what
  // check_store() expects back.
  static constexpr int32_t kPhoto = 100'000;
  // Whoever waits for what never comes takes longer, also on a machine that has much to do.
  static constexpr std::chrono::seconds kLongest{4};

  // One that asks the server, or tells it something.
  template <class Call>
  int32_t call(const char* name, Call&& make_call) {
    // The flag is tested before it is updated, so the expectation binds the calls after the one
    // that met the loss, not that one itself.
    const int32_t status = local(name, make_call);
    if (is_lost_) EXPECT_LT(status, 0) << name << " after the connection was lost";
    is_lost_ |= status == GXE_NETWORK_IO;
    return status;
  }
  // The checks that hold with or without a connection: it ends in time, and its status has a text.
  // It asks for no failure after a loss, so work that can do without the server may still succeed.
  template <class Call>
  int32_t local(const char* name, Call&& make_call) {
    const auto start = std::chrono::steady_clock::now();
    // The callback brackets the call alone, not the lookup of the text below. The clock already
    // runs, however, so a slow callback counts against the limit.
    around_(true);
    const int32_t status = make_call();
    around_(false);
    EXPECT_LT(std::chrono::steady_clock::now() - start, kLongest) << name;
    char text[512] = "";
    EXPECT_EQ(GX_error_get_string(status, text), GXE_SUCCESS) << name << ": " << status;
    // The end of a stream is how each complete read finishes, so it is no failure. Statuses above
    // zero aren't noted either.
    if (status < 0 && status != GXE_STREAM_FINISHED)
      failures_ += std::string(name) + " " + std::to_string(status) + "; ";
    return status;
  }
  // The close comes even after a failed prepare or execute, so that the next step finds the stream
  // free. The first error is the result; the status of the close counts only if there was none.
  int32_t sql(const char* statement) {
    int32_t status = call(statement, [&] { return GX_stream_prepare_sql(stream_, statement); });
    if (!status) status = call("execute", [&] { return GX_stream_execute(stream_); });
    const int32_t closed = call("close", [&] { return GX_stream_close(stream_, 1); });
    return status ? status : closed;
  }

  void ask_numbers() {
    int32_t interval = 0;
    call("interval", [&] { return GX_connection_get_transaction_autocommit(handle_, &interval); });
    WChar version[256];
    call("version", [&] { return GX_connection_get_dbms_version(handle_, version); });
  }

  void make_tables() {
    sql("CREATE TABLE t (id INTEGER PRIMARY KEY, name text, photo blob)");
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_POINT_TYPE_MASK;
    // copy() writes no terminator. The zeros that the structure starts with provide it, for the
    // spatial column below as well.
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    if (local("coordref", [&] { return GX_coordref_create(&layer.coordref); })) return;
    GX_coordref_set_xy(layer.coordref, 0, 0, 100);
    call("create layer", [&] { return GX_layer_create(handle_, &layer, 0, 0); });
    // Kept even if the layer could not be created, because insert() makes its shapes with it.
    // change_rows() frees it.
    coordref_ = layer.coordref;
  }

  void ask_lists() {
    int32_t count = 0;
    GX_LAYERINFO** layers = nullptr;
    // A list is freed only after a call that succeeded, here and for the tables and columns below.
    if (!call("layers", [&] { return GX_layer_get_info_list(handle_, &layers, &count); }))
      GX_layer_free_info_list(count, layers);
    char** tables = nullptr;
    if (!call("tables",
              [&] { return GX_table_list(handle_, GX_SELECT_PRIVILEGE, &count, &tables); }))
      GX_table_free_list(count, tables);
    GX_COLUMN_DEF_A* columns = nullptr;
    int16_t column_count = 0;
    if (!call("describe", [&] { return GX_table_describe(handle_, "t", &column_count, &columns); }))
      GX_table_free_descriptions(columns);
  }

  // Rows from `first` on, each with a name and a point.
  int32_t insert(int32_t first, int32_t count, bool buffered) {
    // With first 100 and count 300 this writes the ids 100 to 399, at points from (100.5, 100.5)
    // to (399.5, 399.5). It stops at the first row that fails. One shape serves all rows and is
    // generated anew for each.
    const char* columns[] = {"id", "name", "shape"};
    GX_SHAPE* shape = nullptr;
    int32_t status = local("shape", [&] { return GX_shape_create(coordref_, &shape); });
    if (!status)
      status = call("insert", [&] { return GX_stream_insert_table(stream_, "t", 3, columns); });
    if (!status && buffered)
      status = call("write mode", [&] { return GX_stream_set_write_mode(stream_, 1); });
    for (int32_t id = first; id < first + count && !status; ++id) {
      const GX_POINT place{id + 0.5, id + 0.5};
      // Setting the values and executing count as one call, so a row has one time limit and at
      // most one entry among the failures.
      status = call("row", [&] {
        int32_t set = GX_shape_generate_point(1, &place, nullptr, nullptr, shape);
        if (!set) set = GX_stream_set_integer(stream_, 1, &id);
        if (!set) set = GX_stream_set_string(stream_, 2, "a street with a name of some length");
        if (!set) set = GX_stream_set_shape(stream_, 3, shape);
        return set ? set : GX_stream_execute(stream_);
      });
    }
    // The close can turn success into failure: if all rows went well, its status is the result,
    // and insert_block() then rolls back.
    const int32_t closed = call("close", [&] { return GX_stream_close(stream_, 1); });
    GX_shape_free(shape);
    return status ? status : closed;
  }
  void insert_one() { one_is_stored_ = !insert(1, 1, false); }
  // If the transaction doesn't begin, no row is written, since rows outside of it could stay in
  // part. The flag becomes true only when the commit itself reports success; a rollback leaves it
  // false.
  void insert_block() {
    if (call("begin", [&] { return GX_connection_start_transaction(handle_); })) return;
    if (insert(100, 300, true)) {
      call("rollback", [&] { return GX_connection_rollback_transaction(handle_); });
      return;
    }
    block_is_stored_ = !call("commit", [&] { return GX_connection_commit_transaction(handle_); });
  }
  void insert_photo() {
    const char* columns[] = {"id", "photo"};
    const int32_t id = 2;
    GX_BLOB_INFO photo{kPhoto, bytes_};
    int32_t status =
        call("insert", [&] { return GX_stream_insert_table(stream_, "t", 2, columns); });
    if (!status) {
      status = call("photo", [&] {
        int32_t set = GX_stream_set_integer(stream_, 1, &id);
        if (!set) set = GX_stream_set_blob(stream_, 2, &photo);
        return set ? set : GX_stream_execute(stream_);
      });
    }
    // Taken from the insert and the execute; the close below doesn't change it.
    photo_is_stored_ = !status;
    call("close", [&] { return GX_stream_close(stream_, 1); });
  }

  // The loop ends with the first fetch that gives anything but success, be it the end of the rows
  // or an error.
  void read_rows() {
    const char* query = "SELECT id, name, photo, shape FROM t ORDER BY id";
    int32_t status = call("query", [&] { return GX_stream_prepare_sql(stream_, query); });
    if (!status) status = call("execute", [&] { return GX_stream_execute(stream_); });
    while (!status) {
      status = call("fetch", [&] { return GX_stream_fetch(stream_); });
      // Fresh and zeroed for each row. Most rows have no photo, and the null value counts as
      // success below, so GX_blob_free() also gets this structure when nothing was put into it; it
      // must not hold the pointer of an earlier row.
      GX_BLOB_INFO photo{};
      if (!status && !call("get", [&] {
            const int32_t got = GX_stream_get_blob(stream_, 3, &photo);
            return got == GXE_NULL_VALUE ? GXE_SUCCESS : got;
          }))
        GX_blob_free(&photo);
    }
    call("close", [&] { return GX_stream_close(stream_, 1); });
  }

  // From one row to the next, by a query's description.
  void walk_rows() {
    // The description is built in local() and put to use by the calls after it. The walk starts at
    // "100", the first id of insert_block(). One fetch is enough here, and its status stops
    // nothing.
    GX_QUERYINFO* query = nullptr;
    if (local("create query", [&] { return GX_queryinfo_create(&query); })) return;
    const char *column = "id", *table = "t";
    const WChar* root = u"100";
    int32_t status = local("describe query", [&] {
      int32_t set = GX_queryinfo_set_columns(query, 1, &column);
      if (!set) set = GX_queryinfo_set_tables(query, 1, &table, nullptr);
      if (!set)
        set =
            GX_queryinfo_set_cte_root_filter(handle_, query, u"id", &root, 1, nullptr, 0, nullptr);
      return set ? set : GX_queryinfo_set_cte_traversal_filter(query, u"id", u"name", nullptr);
    });
    if (!status) status = call("walk", [&] { return GX_stream_query_with_info(stream_, query); });
    if (!status) status = call("execute", [&] { return GX_stream_execute(stream_); });
    if (!status) call("fetch", [&] { return GX_stream_fetch(stream_); });
    call("close", [&] { return GX_stream_close(stream_, 1); });
    GX_queryinfo_free(query);
  }

  // Gives the raster's pixels line by line: for the counter values 0 to 99 a line of 100 zero
  // bytes, then the length 0 for the end. The buffer is static so that it outlives the call that
  // hands it out.
  static int32_t next_line(void* context, void** data, int32_t* length, void** mask, int32_t*) {
    auto& line = *static_cast<int32_t*>(context);
    static char pixels[100];
    *mask = nullptr;
    *data = pixels;
    *length = line++ < 100 ? 100 : 0;
    return 0;
  }
  void write_raster() {
    GX_RASCOLINFO* column = nullptr;
    if (local("column", [&] { return GX_rascolinfo_create(&column); })) return;
    if (!local("name", [&] { return GX_rascolinfo_set_raster_column(column, "t", "image"); }))
      call("create column", [&] { return GX_rastercolumn_create(handle_, column); });
    GX_rascolinfo_free(column);

    GX_RASTERATTR* raster = nullptr;
    if (local("raster", [&] { return GX_rasterattr_create(&raster, 0); })) return;
    const GX_ENVELOPE extent{0.5, 0.5, 99.5, 99.5};
    const char* columns[] = {"image"};
    uint16_t there = GX_VALUE_PRESENT;
    // The callback counts in this variable through a pointer, so it must live until the execute
    // below is done.
    int32_t line = 0;
    int32_t status = local("pixels", [&] {
      int32_t set = GX_rasterattr_set_image_size(raster, 100, 100, 1);
      // 100 pixels don't fill tiles of 64 evenly: 100 = 64 + 36, so there are two tiles each way
      // and those at the far edges are partly filled.
      if (!set) set = GX_rasterattr_set_tile_size(raster, 64, 64);
      if (!set) set = GX_rasterattr_set_pixel_type(raster, GX_PIXEL_UINT8);
      if (!set) set = GX_rasterattr_set_extent(raster, &extent);
      return set ? set : GX_rasterattr_set_callback(raster, next_line, &line);
    });
    if (!status)
      status = call("insert", [&] { return GX_stream_insert_table(stream_, "t", 1, columns); });
    if (!status) {
      call("write pixels", [&] {
        const int32_t set = GX_stream_bind_input_column(stream_, 1, raster, &there);
        return set ? set : GX_stream_execute(stream_);
      });
    }
    call("close", [&] { return GX_stream_close(stream_, 1); });
    GX_rasterattr_free(raster);
  }

  void change_rows() {
    sql("UPDATE t SET name = 'another' WHERE id = 3");
    // The missing table is the expected answer and becomes success, so that an undisturbed session
    // has no failures. Any other status is passed on.
    call("truncate what is not there", [&] {
      const int32_t status = GX_table_truncate(handle_, "missing");
      return status == GXE_TABLE_NOT_FOUND ? GXE_SUCCESS : status;
    });
    // This has to stay in the last step: no shape can be made with coordref_ afterwards.
    GX_coordref_free(coordref_);
  }

  void (*const around_)(bool);
  GX_CONNECTION* handle_ = nullptr;
  GX_STREAM* stream_ = nullptr;
  GX_COORDREF* coordref_ = nullptr;
  GX_ERROR_A error_{};
  // All zeros. check_store() compares only the length of what was stored, not the content.
  char bytes_[kPhoto] = {};
  std::string failures_;
  // The three flags for stored data are set only from a status that the client has seen, so false
  // means "not confirmed" and not "absent".
  bool is_lost_ = false, one_is_stored_ = false, block_is_stored_ = false, photo_is_stored_ = false;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_LONG_SESSION_H_

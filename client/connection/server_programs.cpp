#include "client/connection/server_programs.h"

#include <cstdlib>
#include <cstring>

#include "base/system/codepage.h"
#include "base/system/path.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"

using namespace kob;

int32_t GXS_connection_ok(GX_CONNECTION* connection) {
  const int32_t status = check_handle(connection);
  return status ? status : GXS_concurrency_lock(connection);
}
int32_t GXS_connection_ok_nolock(GX_CONNECTION* connection) {
  return check_handle(connection);
}
int32_t GXS_concurrency_lock(GX_CONNECTION* connection) {
  bool locked = false;
  if (int32_t status = check_handle(connection, kAnyConnection)) return status;
  return connection->concurrency.enter(&locked);
}
int32_t GXS_concurrency_unlock(GX_CONNECTION* connection) {
  if (int32_t status = check_handle(connection, kAnyConnection | kEmptyHandle)) return status;
  connection->concurrency.leave();  // does nothing for who has not got the lock
  return GXE_SUCCESS;
}

int32_t GXS_any_connections() {
  return 0;
}
int32_t GXS_connections_num() {
  return count_connections();
}
void GXS_connections_free_all() {
  end_all_connections();
}
int32_t GXS_connection_get_chanlsys(GX_CONNECTION* connection, CHANLSYS** channel) {
  if (check_handle(connection, kAnyConnection) || !channel) return GXE_FAILED;
  *channel = connection->state->channel();
  return GXE_SUCCESS;
}

int32_t GXS_ssa_connection_create(GX_CONNECTION** connection, GX_ERROR* error,
                                  const GX_RELEASE* release, int32_t max_blob_size) {
  if (!error) return GXE_NULL_POINTER;
  std::memset(static_cast<void*>(error), 0, sizeof *error);
  const auto create = [&]() {
    if (!connection) return GXE_NULL_POINTER;
    *connection = nullptr;
    if (!release) return GXE_NULL_POINTER;
    auto made = std::make_unique<Connection>();
    made->channel_ = std::shared_ptr<CHANLSYS>(
        CH_create(CH_KIND_IN_PROCESS, 0, nullptr, kClientSide, nullptr, nullptr),
        [](CHANLSYS* channel) { CH_destroy(channel); });
    if (!made->channel_) return GXE_OUT_OF_MEMORY;
    made->release.major = release->major;
    made->release.minor = release->minor;
    made->release.bug = release->bug;
    made->release.release = release->release;
    made->max_blob_size = max_blob_size;
    CH_set_release(made->channel(), release->release);
    CH_set_client_or_server(made->channel(), kClientSide);
    static GXS_cpgcnv code_page;
    if (int32_t status = CH_set_converter(made->channel(), &code_page, GXS_ucnv_open,
                                          GXS_ucnv_close, GXS_ucnv_fromWChars, GXS_ucnv_toWChars)) {
      return status;
    }
    *connection = new_handle(std::move(made));
    return GXE_SUCCESS;
  };
  return error->kob_error = trace::detail::guarded(create);
}

int32_t GXS_executable_exist(const char* path) {
  return path && path::exists(path) ? 0 : -1;
}

namespace {

int32_t check_conversion(const WChar* table, int32_t kind) {
  constexpr size_t kMaxTable = 419;
  if (!table) return GXE_NULL_POINTER;
  return view(table).size() > kMaxTable || kind < 1 || kind > 2 ? GXE_INVALID_PARAMETER
                                                                : GXE_SUCCESS;
}

}  // namespace

int32_t GXS_convert_binary_layer(GX_CONNECTION* connection, const WChar* table, const WChar* column,
                                 int32_t kind) {
  constexpr size_t kMaxColumn = 128;
  if (int32_t status = check_conversion(table, kind)) return status;
  if (!column) return GXE_NULL_POINTER;
  if (view(column).size() > kMaxColumn) return GXE_INVALID_PARAMETER;
  return request(connection, [&](Request& r) {
    return r.call(Command::ConvertBinaryLayer, table, column, kind);
  });
}
int32_t GXS_convert_binary_table(GX_CONNECTION* connection, const WChar* table, int32_t kind) {
  if (int32_t status = check_conversion(table, kind)) return status;
  return request(connection,
                 [&](Request& r) { return r.call(Command::ConvertBinaryTable, table, kind); });
}

void GXS_init_column_bind_info(int32_t count, GXS_COLUMN_BIND* binds) {
  for (int32_t i = 0; binds && i < count; ++i) binds[i] = {};
}

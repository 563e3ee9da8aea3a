// The channel: how a client and its server exchange commands, typed items and records. An item is
// written by CH_write_<item> on one side and read by CH_read_<item> on the other. Each picks the
// layout that the peer speaks, hands the item to the transport and shows it in the intercept file.
//
// A channel is used by one thread at a time. After an item that failed it is broken.
#ifndef KOB_BASE_PROTOCOL_CHANNEL_H_
#define KOB_BASE_PROTOCOL_CHANNEL_H_

#include <cstdio>

#include "base/protocol/in_process.h"
#include "base/protocol/xdr_stream.h"

enum { CH_XDR = 0, CH_IN_PROCESS = 1 };  // transports
enum {
  CH_INTERCEPT_READS = 1,
  CH_INTERCEPT_WRITES = 2,
  CH_INTERCEPT_COMMANDS = 4,
  CH_INTERCEPT_SHORT_CLOCK = 8,
  CH_INTERCEPT_LONG_CLOCK = 16,
  CH_INTERCEPT_FLUSH = 32
};

typedef struct CHANLSYS {
  uint32_t transport;
  XDR* xdr;
  CMEM_END* end;
  FILE* intercept_file;  // null: no item is shown
  uint16_t intercept_flags;
  uint32_t old_protocol;  // every record in its oldest layout
  int32_t release;        // of the peer; 0 until it is known
  GXS_ERRLOG* log;
  uint32_t side;
  char client_charset[129];
  void* converter_object;  // the caller's, for old servers
  void* converter;
  kob::FromWide from_wide;
  kob::ToWide to_wide;
  void (*close_converter)(void* converter);
  int32_t dbms_id;
} CHANLSYS;

// Kinds for CH_create.
enum { CH_KIND_XDR = 0, CH_KIND_IN_PROCESS = 2 };

// Null without memory. `socket` only for CH_KIND_XDR; `information` goes into the intercept file.
GX_API CHANLSYS* CH_create(int32_t kind, uint32_t old_protocol, const int* socket,
                           int32_t intercept_side, const WChar* information, GXS_ERRLOG* log);
GX_API void CH_destroy(CHANLSYS* channel);
GX_API int32_t CH_flush(CHANLSYS* channel);
GX_API int32_t CH_data_waiting(CHANLSYS* channel);
GX_API void CH_set_release(CHANLSYS* channel, int32_t release);
GX_API int32_t CH_get_release(const CHANLSYS* channel, int32_t* release);
GX_API void CH_set_client_or_server(CHANLSYS* channel, uint32_t side);
GX_API int32_t CH_get_client_or_server(const CHANLSYS* channel, uint32_t* side);
GX_API void CH_set_clntcharset(CHANLSYS* channel, const char* name);
// To be called after release and side are set, since they decide how texts travel.
GX_API int32_t CH_set_converter(CHANLSYS* channel, void* object,
                                void* (*open)(const char* name, int32_t* status),
                                void (*close)(void* converter), kob::FromWide from_wide,
                                kob::ToWide to_wide);
GX_API void CH_clear_converter(CHANLSYS* channel);
GX_API void CH_get_converter(const CHANLSYS* channel, void** object, void** converter,
                             kob::FromWide* from_wide, kob::ToWide* to_wide);
GX_API void CH_set_dbms_id(CHANLSYS* channel, int32_t dbms_id);
GX_API uint32_t CH_check_kob30_protocol(const CHANLSYS* channel);
GX_API int32_t CH_is_xdr_type(const CHANLSYS* channel);
// Joins the two channels of a process. The server does it before the client reads.
GX_API void CH_CMEM_readjust_chanlsys(CHANLSYS* a, CHANLSYS* b);

GX_API int32_t CH_write_command(CHANLSYS* channel, int32_t code);
GX_API int32_t CH_read_command(CHANLSYS* channel, int32_t* code);
// The same for a server that may go on with whatever thread: while it waits here, and in the middle
// of a command that it began so, the client's thread carries it on (turn.h).
GX_API int32_t CH_await_command(CHANLSYS* channel, int32_t* code);
// For work that the client doesn't wait for: true on the server's own thread. From the client's it
// goes there for long work, if there is a processor for both.
GX_API int32_t CH_may_work_beside(CHANLSYS* channel, int32_t is_long);
// Returns on the server's own thread, on which it has to end.
GX_API void CH_come_home(CHANLSYS* channel);

namespace kob {

inline bool speaks(const CHANLSYS* channel, Since since) {
  return !channel->old_protocol && since.reached(channel->side, channel->release);
}

// Fails every item from now on, at both ends, and wakes who waits for one. For a request that was
// given up.
void close_link(CHANLSYS* channel);
// For the client's channel when its server has ended: nobody may wait for that one any more, but
// what it said last can still be read.
void end_link(CHANLSYS* channel);

// The word for a command, or null for a code that is none.
const char* command_name(int32_t code);

// What the intercept file knows how to show.
enum class Item : uint8_t {
  kAggregateLod,
  kAstring,
  kBlobEnd,
  kBlobSeg,
  kBlock,
  kBranch,
  kBranchList,
  kBranchSession,
  kColumnDef,
  kColumnMetadata,
  kColumnMetadataList,
  kCommand,
  kCompressedFeature,
  kConstruct,
  kCoordref,
  kDate,
  kDbanalysisInfo,
  kDbcalculatefieldInfo,
  kDbspatialjoinInfo,
  kDbtimestamptzinfo,
  kDynamicAstring,
  kDynamicString,
  kEnvp,
  kExtentStats,
  kExtentStatsEnvp,
  kExtentStatsEnvpList,
  kExtentStatsList,
  kFeature,
  kFidArray,
  kFilterArray,
  kFloat,
  kFulltextindexinfo,
  kGxInstanceLayerLockList,
  kGxInstanceStateLockList,
  kGxInstanceStatisticsLockList,
  kGxInstanceStatus,
  kGxInstanceTableLockList,
  kGxInstanceUserList,
  kGxInstanceVersionLockList,
  kGxLayerLocksList,
  kGxLayerStats,
  kGxSiStats,
  kGxTableLockList,
  kGxVersionLockList,
  kIndexDef,
  kInputDesc,
  kInstanceList,
  kInt64,
  kInt64Array,
  kJuliandn,
  kLayer,
  kLayerList,
  kLfloat,
  kLfloatArray,
  kLocator,
  kLocatorList,
  kLogfile,
  kLogfileList,
  kLong,
  kLongArray,
  kMbtable,
  kMetadata,
  kMetadataList,
  kNstring,
  kObjectLockList,
  kOledate,
  kQueryInfo,
  kRasconstraint,
  kRaster,
  kRasterattr,
  kRasterband,
  kRasterbandList,
  kRastercolumn,
  kRastercolumnList,
  kRegisteredColumn,
  kRegisteredColumnList,
  kRegistration,
  kRegistrationList,
  kRelease,
  kServerInfo,
  kShort,
  kShortArray,
  kSpatialref,
  kSpatialrefList,
  kStatDesc,
  kState,
  kStateList,
  kStatecompressinfo,
  kString,
  kTablerowid,
  kTablerowidList,
  kUint64,
  kUlong,
  kUuid,
  kVersion,
  kVersionList,
  kWcharptrArray,
  kXmlTagArray,
};

// How items reach the intercept file. The folder that writes it sets these at start; until then
// nothing is shown.
struct Intercept {
  // Opens the file when the environment asks for one. False: it asked, and that failed.
  bool (*open)(FILE** file, uint16_t* flags, char* name, int32_t side, GXS_ERRLOG* log);
  void (*close)(FILE** file);
  void (*line)(FILE* file, const char* text, const char* mark);
  // `count` is the number of elements, the length of a block or the total of a blob; `flag` tells
  // the last segment and the end of a blob.
  void (*show)(FILE* file, Item item, const void* value, int64_t count, int32_t flag,
               const char* mark);
};
extern const Intercept* intercept;

void show(const CHANLSYS* channel, Item item, const void* value, int64_t count, int32_t flag,
          const char* mark);

// For a channel that is not watched, show_write and show_read are nothing but a test.
inline void show_write(const CHANLSYS* channel, Item item, const void* value, int64_t count = 1,
                       int32_t flag = 0) {
  if (channel->intercept_file && (channel->intercept_flags & CH_INTERCEPT_WRITES)) [[unlikely]]
    show(channel, item, value, count, flag, "W");
}
inline void show_read(const CHANLSYS* channel, int32_t status, Item item, const void* value,
                      int64_t count = 1, int32_t flag = 0) {
  if (channel->intercept_file && (channel->intercept_flags & CH_INTERCEPT_READS) &&
      status == GXE_SUCCESS) [[unlikely]]
    show(channel, item, value, count, flag, "R");
}

// The items that are written while it lives reach the other thread at once. One by one each of them
// takes the counter away from a thread that looks at it, and that costs more than the item.
class GX_CLASS Together {
 public:
  explicit Together(const CHANLSYS* channel);
  ~Together();
  Together(const Together&) = delete;

 private:
  Slot* const out_;  // null within a request, which goes out whole by itself
};

// Hands an item to the transport: `xdr` takes the stream, `in_process` the end.
template <class Xdr, class InProcess>
int32_t on_transport(CHANLSYS* channel, Xdr&& xdr, InProcess&& in_process) {
  switch (channel->transport) {
    case CH_XDR:
      return xdr(channel->xdr);
    case CH_IN_PROCESS:
      return in_process(*channel->end);
    default:
      return GXE_FAILED;
  }
}

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_CHANNEL_H_

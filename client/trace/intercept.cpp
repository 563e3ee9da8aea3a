#include "client/trace/intercept.h"

#include <sys/time.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <string>

#include "base/protocol/channel.h"
#include "base/system/date.h"
#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/whole_characters.h"
#include "client/trace/log_name.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/text_display.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

namespace kob::trace {
namespace {

constexpr uint32_t kClocks = CH_INTERCEPT_SHORT_CLOCK | CH_INTERCEPT_LONG_CLOCK;
constexpr uint32_t kShownItems = CH_INTERCEPT_READS | CH_INTERCEPT_WRITES | CH_INTERCEPT_COMMANDS;
constexpr size_t kPath = 1024;

// The channel that was opened last says for all files whether they have a clock and are flushed.
std::atomic<uint32_t> process_mode{0};

// What the environment asks for; without a flag for items nothing is shown.
struct Wish {
  uint16_t mode = kShownItems;
  bool this_side = false;
};

Wish wish(bool client_side) {
  const auto letters = environment::get_non_empty("KOBINTERCEPT");
  if (!letters) return {kShownItems, client_side};
  Wish w{0, false};
  bool client = false, server = false;
  for (char letter : *letters) {
    switch (letter) {
      case 'R':
      case 'r':
        w.mode |= CH_INTERCEPT_READS;
        break;
      case 'W':
      case 'w':
        w.mode |= CH_INTERCEPT_WRITES;
        break;
      case 'c':
        w.mode |= CH_INTERCEPT_COMMANDS;
        break;
      case 'C':
        client = true;
        break;
      case 'S':
        server = true;
        break;
      case 't':
        w.mode |= CH_INTERCEPT_SHORT_CLOCK;
        break;
      case 'T':
        w.mode |= CH_INTERCEPT_LONG_CLOCK;
        break;
      case 'F':
      case 'f':
        w.mode |= CH_INTERCEPT_FLUSH;
        break;
      default:
        break;
    }
  }
  if (!client && !server) client = true;
  w.this_side = client_side ? client : server;
  if (!(w.mode & kShownItems)) w.mode |= CH_INTERCEPT_COMMANDS;
  return w;
}

void write_header(FILE* file, const char* path, uint32_t mode) {
  std::string shown;
  if (mode & CH_INTERCEPT_COMMANDS) shown += "Command Name,";
  if (mode & CH_INTERCEPT_READS) shown += " Read,";
  if (mode & CH_INTERCEPT_WRITES) shown += " Write,";
  if (mode & kClocks) shown += " Time,";
  if (mode & CH_INTERCEPT_FLUSH) shown += " Flush,";
  if (!shown.empty()) shown.pop_back();
  const int64_t now = std::time(nullptr);
  GX_TM date{};
  GXS_localtime(&now, &date);
  print(file, "\xEF\xBB\xBF\nFile:  %s\nMode:  %s\nTime:  %s\n%s\n\n", path, shown.c_str(),
        date_text(date, "%c").c_str(), std::string(74, '-').c_str());
  if (mode & CH_INTERCEPT_FLUSH) std::fflush(file);
}

int32_t open(FILE** file, uint16_t* mode, char* path, bool client_side, GXS_ERRLOG* log) {
  const auto location = environment::get("KOBINTERCEPTLOC");
  if (!location) return GXE_SUCCESS;
  if (location->empty()) return GXS_print_koberr(log, 0, "KOBINTERCEPTLOC not set.\n");
  std::string folder, base;
  if (log_name::split(*location, &folder, &base)) return GXE_SUCCESS;
  if (base.empty()) base = "gx_intercept";
  base += client_side ? "_clnt" : "_srvr";
  const Wish w = wish(client_side);
  *mode = w.mode;
  if (!w.this_side) return GXE_SUCCESS;
  process_mode.store(w.mode, std::memory_order_relaxed);

  log_name::Format format = log_name::from_environment();
  if (format.form <= log_name::kPlain) format.form = log_name::kNumbered;
  log_name::NewFile made = log_name::create(format, folder, base, "w+");
  if (made.path.empty()) return GXE_FAILED;
  if (!made.file || made.path.size() >= kPath) {
    if (made.file) std::fclose(made.file);
    print(stderr, "FOPEN INTERCEPT: %s\n", std::strerror(errno));
    GXS_print_koberr(log, 0, "INTERCEPT FILE: %s\n", made.path.c_str());
    return GXE_FAILED;
  }
  std::strcpy(path, made.path.c_str());
  *file = made.file;
  write_header(made.file, path, w.mode);
  return GXE_SUCCESS;
}

std::string stamp(const char* letter) {
  const uint32_t mode = process_mode.load(std::memory_order_relaxed);
  const std::string shown = letter ? letter : "";
  if (!(mode & kClocks)) return '[' + shown + ']';
  timeval now;
  gettimeofday(&now, nullptr);
  struct tm t {};
  localtime_r(&now.tv_sec, &t);
  const auto milliseconds = static_cast<int32_t>(now.tv_usec / 1000);
  const std::string hours = mode & CH_INTERCEPT_LONG_CLOCK ? format("%2.2d:", t.tm_hour) : "";
  return '[' + shown + ' ' + hours + format("%2.2d:%2.2d.%3.3d]", t.tm_min, t.tm_sec, milliseconds);
}

// An item: its head line, what stands under it, and the flush.
class Shown {
 public:
  Shown(FILE* file, const char* letter) : file_(file) { print(file, "%s ", stamp(letter).c_str()); }
  ~Shown() {
    if (file_ && (process_mode.load(std::memory_order_relaxed) & CH_INTERCEPT_FLUSH))
      std::fflush(file_);
  }
  Shown(const Shown&) = delete;

  // On the head line.
  template <class T>
  const Shown& operator()(const char* label, const T& value, const char* after = "\n") const {
    put(file_, label);
    Printer(file_, nullptr).show(value);
    put(file_, after);
    return *this;
  }
  template <class T>
  void values(const T* first, int64_t count, const char* pattern, bool cut = false) const {
    const char* before = "";
    for (const T& value : items(first, count)) {
      put(file_, before);
      print(file_, pattern, value);
      before = ", ";
    }
    put(file_, cut ? ", ...\n" : "\n");
  }

 private:
  FILE* const file_;
};

// No exception may leave a printer, and a text too long to be built is missing.
template <class Show>
void item(FILE* file, const char* letter, Show&& show) {
  detail::guarded([&] { show(Shown(file, letter)); });
}

constexpr uint32_t kBytesShown = 25;
constexpr int64_t kValuesShown = 16;

const char* text_or_none(const char* text) {
  return text ? text : "(null)";
}

}  // namespace
}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;

int32_t CH_intercept_open(FILE** file, uint16_t* mode, char* path, uint32_t client_side,
                          GXS_ERRLOG* log) {
  if (!file || !mode || !path) return GXE_NULL_POINTER;
  *file = nullptr;
  *mode = 0;
  *path = 0;
  return detail::guarded([&] { return open(file, mode, path, client_side != 0, log); });
}

void CH_intercept_close(FILE** file) {
  if (!file || !*file) return;
  std::fclose(*file);
  *file = nullptr;
}

void CH_intercept_stamp(const char* letter, char* prefix) {
  if (prefix) detail::guarded([&] { std::strcpy(prefix, stamp(letter).c_str()); });
}

void CH_intercept_print_line(FILE* file, const char* text, const char* letter) {
  constexpr size_t kLongest = 1024;
  detail::guarded([&] {
    std::string line = letter && *letter ? stamp(letter) + ' ' : "";
    if (text) line += text;
    line.resize(whole_characters(line, kLongest).size());
    if (line.empty()) return;
    print(file, "%s\n", line.c_str());
    if (file && (process_mode.load(std::memory_order_relaxed) & CH_INTERCEPT_FLUSH))
      std::fflush(file);
  });
}

void CH_intercept_print_command(FILE* file, int32_t code, const char* letter) {
  put(file, "========================================\n");
  item(file, letter, [&](const Shown& shown) {
    const char* name = command_name(code);
    name ? shown("Command:      ", name) : shown("Command:      Invalid_Command_Code ", code);
  });
}

#define KOB_ONE(function, item_, Record, head, body)                                    \
  void CH_intercept_print_##function(FILE* file, const Record* r, const char* letter) { \
    item(file, letter, [&](const Shown& shown) {                                        \
      shown(head, "");                                                                  \
      body;                                                                             \
    });                                                                                 \
  }
#define KOB_LIST(function, item_, Record, Count, head, body)                   \
  void CH_intercept_print_##function(FILE* file, const Record* r, Count count, \
                                     const char* letter) {                     \
    item(file, letter, [&](const Shown&) {                                     \
      print(file, head "\n", static_cast<int64_t>(count));                     \
      body;                                                                    \
    });                                                                        \
  }
#include "client/trace/intercept_records.inc"
#undef KOB_ONE
#undef KOB_LIST

void CH_intercept_print_envp(FILE* file, const GX_SYSTEM_ENVELOPE* r, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Envelope:", "");
    if (!r) return;
    const GX_ENVELOPE envelope{static_cast<double>(r->minx), static_cast<double>(r->miny),
                               static_cast<double>(r->maxx), static_cast<double>(r->maxy)};
    GX_list_envelope(file, &envelope, 1, "\t");
  });
}
void CH_intercept_print_feature(FILE* file, GX_SHAPE* shape, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Feature:", "");
    GX_list_feature(file, shape, 1, "\t");
  });
}

#define KOB_VALUE(function, Type, label, shown_value)                              \
  void CH_intercept_print_##function(FILE* file, Type value, const char* letter) { \
    item(file, letter, [&](const Shown& shown) { shown(label, shown_value); });    \
  }
KOB_VALUE(long, int32_t, "Long:         ", value)
KOB_VALUE(ulong, uint32_t, "ULong:        ", value)
KOB_VALUE(short, int16_t, "Short:        ", value)
KOB_VALUE(int64, int64_t, "int64:        ", value)
KOB_VALUE(uint64, uint64_t, "UInt64:       ", value)
KOB_VALUE(float, float, "Float:        ", (Real{value, 6}))
KOB_VALUE(lfloat, double, "LFloat:       ", (Real{value, 12}))
KOB_VALUE(astring, const char*, "String:       ", text_or_none(value))
KOB_VALUE(dynamic_astring, const char*, "Dynamic_Str:  ", text_or_none(value))
KOB_VALUE(string, const WChar*, "NString:      ", quoted(value))
KOB_VALUE(dynamic_string, const WChar*, "Dynamic_Str:  ", quoted(value))
KOB_VALUE(uuid, const WChar*, "UUID:        ", quoted(value))
#undef KOB_VALUE

void CH_intercept_print_oledate(FILE* file, double date, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    char text[64] = "<Infinity>";
    if (date > 0) GXS_oledatestr(date, text, sizeof text, "%Y-%m-%d %H:%M:%S");
    shown("OleDate:      ", text);
  });
}
void CH_intercept_print_juliandn(FILE* file, double day, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    char text[64] = "<Infinity>";
    if (day > 0) GXS_juliandnstr(day, text, sizeof text, "%c");
    shown("Julian Day:   ", text);
  });
}
void CH_intercept_print_date(FILE* file, const GX_TM* date, const char* letter) {
  constexpr size_t kLongest = 31;
  item(file, letter, [&](const Shown& shown) {
    const bool valid = date && GXS_tm_is_valid(date);
    shown("Date:         ",
          valid ? date_text(*date, "%c").substr(0, kLongest) : "Invalid date data");
  });
}
void CH_intercept_print_point3d(FILE* file, const int64_t* xyz, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Point3D:", "");
    if (xyz) print(file, "\tX:\t%lld\n\tY:\t%lld\n\tZ:\t%lld\n", xyz[0], xyz[1], xyz[2]);
  });
}

void CH_intercept_print_nstring(FILE* file, const WChar* text, const char* letter) {
  constexpr size_t kHex = 30, kText = 60;
  item(file, letter, [&](const Shown&) {
    const TextView units = view(text);
    const size_t total = units.size() * sizeof(WChar), shown_bytes = std::min(total, kHex);
    print(file, "Nstring:      [%I64d/%I64d]\n\t\"", shown_bytes, total);
    const auto* bytes = reinterpret_cast<const uint8_t*>(units.data());
    for (size_t i = 0; i < shown_bytes; ++i) print(file, "%2.2X", bytes[i]);
    put(file, total > shown_bytes ? "...\"\n" : "\"\n");
    const std::string all = text ? utf8(units) : "<null>";
    const std::string shown(whole_characters(all, kText));
    print(file, "\t\"%s%s\"\n", shown.c_str(), shown.size() < all.size() ? "..." : "");
  });
}

void CH_intercept_print_long_array(FILE* file, const int32_t* values, int64_t count,
                                   const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Int32Array:    [", count, "]\n").values(values, count, "%d");
  });
}
void CH_intercept_print_short_array(FILE* file, const int16_t* values, int64_t count,
                                    const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("ShortArray:   [", count, "] ").values(values, count, "%hd");
  });
}
void CH_intercept_print_int64_array(FILE* file, const int64_t* values, int64_t count,
                                    const char* letter) {
  const int64_t some = std::min(count, kValuesShown);
  item(file, letter, [&](const Shown& shown) {
    shown("Int64Array:    [", some, "/")("", count, "]\n")
        .values(values, some, "%lld", some < count);
  });
}
void CH_intercept_print_fid_array(FILE* file, const int64_t* ids, int64_t count,
                                  const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("FID array:    [", count, "]\n").values(ids, count, "%I64d");
  });
}
void CH_intercept_print_lfloat_array(FILE* file, const double* values, int64_t count,
                                     const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("LFLOAT array:    [", count, "]\n").values(values, count, "%.12f");
  });
}
void CH_intercept_print_wcharptr_array(FILE* file, const WChar* const* values, int64_t count,
                                       const char* letter) {
  const int64_t some = std::min(count, kValuesShown);
  item(file, letter, [&](const Shown& shown) {
    shown("WChar*Array:   [", some, "/")("", count, "]\n").values(values, some, "%p", some < count);
  });
}

void CH_intercept_print_block(FILE* file, const void* bytes, int64_t count, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Block:", "");
    GX_list_hex_buffer(file, bytes, static_cast<uint32_t>(count), kBytesShown, "\t");
  });
}
void CH_intercept_print_bytes(FILE* file, const void* bytes, int64_t given, int64_t total,
                              const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("nBytes Total: ", total);
    GX_list_hex_buffer(file, bytes, static_cast<uint32_t>(given), kBytesShown, "\t");
  });
}
void CH_intercept_print_blob_seg(FILE* file, const void* bytes, int64_t count, int32_t last,
                                 const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Blob_Segment:", "");
    GX_list_hex_buffer(file, bytes, static_cast<uint32_t>(count), kBytesShown, "\t");
    print(file, "\tLast Seg.:\t%s\n", last ? "Yes" : "No");
  });
}
void CH_intercept_print_blob_end(FILE* file, int64_t total, int32_t flush, const char* letter) {
  item(file, letter, [&](const Shown& shown) {
    shown("Blob End:     [", total, "]\n");
    print(file, "\tFlush:\t%s\n", flush ? "Yes" : "No");
  });
}

namespace kob::trace {
namespace {

template <class T>
const T* as(const void* value) {
  return static_cast<const T*>(value);
}

void show_item(FILE* file, Item item, const void* value, int64_t count, int32_t flag,
               const char* mark) {
  switch (item) {
#define KOB_ONE(function, item_, Record, head, body) \
  case Item::item_:                                  \
    return CH_intercept_print_##function(file, as<Record>(value), mark);
#define KOB_LIST(function, item_, Record, Count, head, body) \
  case Item::item_:                                          \
    return CH_intercept_print_##function(file, as<Record>(value), static_cast<Count>(count), mark);
#include "client/trace/intercept_records.inc"
#undef KOB_ONE
#undef KOB_LIST
#define KOB_VALUE(function, item_, Type) \
  case Item::item_:                      \
    return CH_intercept_print_##function(file, *as<Type>(value), mark);
    KOB_VALUE(command, kCommand, int32_t)
    KOB_VALUE(long, kLong, int32_t)
    KOB_VALUE(ulong, kUlong, uint32_t)
    KOB_VALUE(short, kShort, int16_t)
    KOB_VALUE(int64, kInt64, int64_t)
    KOB_VALUE(uint64, kUint64, uint64_t)
    KOB_VALUE(float, kFloat, float)
    KOB_VALUE(lfloat, kLfloat, double)
    KOB_VALUE(oledate, kOledate, double)
    KOB_VALUE(juliandn, kJuliandn, double)
#undef KOB_VALUE
#define KOB_POINTER(function, item_, Type) \
  case Item::item_:                        \
    return CH_intercept_print_##function(file, as<Type>(value), mark);
    KOB_POINTER(date, kDate, GX_TM)
    KOB_POINTER(envp, kEnvp, GX_SYSTEM_ENVELOPE)
    KOB_POINTER(astring, kAstring, char)
    KOB_POINTER(dynamic_astring, kDynamicAstring, char)
    KOB_POINTER(string, kString, WChar)
    KOB_POINTER(dynamic_string, kDynamicString, WChar)
    KOB_POINTER(nstring, kNstring, WChar)
    KOB_POINTER(uuid, kUuid, WChar)
#undef KOB_POINTER
#define KOB_ARRAY(function, item_, Type) \
  case Item::item_:                      \
    return CH_intercept_print_##function(file, as<Type>(value), count, mark);
    KOB_ARRAY(long_array, kLongArray, int32_t)
    KOB_ARRAY(short_array, kShortArray, int16_t)
    KOB_ARRAY(int64_array, kInt64Array, int64_t)
    KOB_ARRAY(fid_array, kFidArray, int64_t)
    KOB_ARRAY(lfloat_array, kLfloatArray, double)
    KOB_ARRAY(wcharptr_array, kWcharptrArray, WChar*)
    KOB_ARRAY(block, kBlock, void)
#undef KOB_ARRAY
    case Item::kBlobSeg:
      return CH_intercept_print_blob_seg(file, value, count, flag, mark);
    case Item::kBlobEnd:
      return CH_intercept_print_blob_end(file, count, flag, mark);
    case Item::kFeature:
      return CH_intercept_print_feature(file, const_cast<GX_SHAPE*>(as<GX_SHAPE>(value)), mark);
  }
}

constexpr Intercept kIntercept = {
    .open = [](FILE** file, uint16_t* flags, char* name, int32_t side,
               GXS_ERRLOG* log) { return !CH_intercept_open(file, flags, name, side, log); },
    .close = CH_intercept_close,
    .line = CH_intercept_print_line,
    .show = show_item};

// Channels lie in a folder below this one.
[[maybe_unused]] const bool is_set = (intercept = &kIntercept, true);

}  // namespace
}  // namespace kob::trace

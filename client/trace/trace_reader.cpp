#include "client/trace/trace_reader.h"

#include <strings.h>

#include <charconv>
#include <cmath>
#include <cstdio>
#include <memory>
#include <new>
#include <string>
#include <string_view>

#include "base/system/date.h"
#include "base/system/format.h"
#include "base/system/path.h"
#include "base/system/text.h"
#include "client/trace/traced.h"

namespace kob::trace {
namespace {

constexpr std::string_view kFunction = "~~Function: ", kTime = "~~Time in Sec:",
                           kRemark = "~~REMARK: ";

struct Call {
  std::string name, start, end;
};

// What a marker is followed by: one word.
std::string word(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == text.npos) return {};
  text.remove_prefix(first);
  size_t length = 1;
  while (length < text.size() && static_cast<unsigned char>(text[length]) > ' ') ++length;
  const std::string found(text.substr(0, length));
  return found == "\n" || found == "\r" ? std::string() : found;
}

class Reader {
 public:
  explicit Reader(FILE* file) : file_(file) {}

  // Calls `use` with each call and the remark that it stands under, until it says that it has
  // enough.
  template <class Use>
  void each(Use&& use) {
    bool more = next();
    while (more) {
      if (!is(kFunction)) {
        if (is_remark()) remark_ = word(after(kRemark));
        more = next();
        continue;
      }
      Call call{word(after(kFunction)), {}, {}};
      // The line behind it, an empty one in a trace with times, tells nothing.
      if (!next()) return;
      more = next();
      if (call.name.empty()) continue;
      while (more && !is(kFunction)) {
        if (is_remark()) {
          remark_ = word(after(kRemark));
          next();  // nor does the line behind a remark
        } else if (is(kTime)) {
          (call.start.empty() ? call.start : call.end) = word(after(kTime));
        }
        more = next();
      }
      if (!use(call, remark_)) return;
    }
  }

 private:
  // Longer lines come in pieces.
  bool next() {
    if (!std::fgets(buffer_, sizeof buffer_, file_)) return false;
    line_ = buffer_;
    return true;
  }
  bool is(std::string_view marker) const { return line_.starts_with(marker); }
  bool is_remark() const { return strncasecmp(buffer_, kRemark.data(), kRemark.size()) == 0; }
  std::string_view after(std::string_view marker) const { return line_.substr(marker.size()); }

  FILE* file_;
  char buffer_[512];
  std::string_view line_;
  std::string remark_;
};

double seconds_of(const std::string& text) {
  double seconds = 0;
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  return std::isfinite(seconds) && std::fabs(seconds) < 1e15 ? seconds : 0;
}

std::string clock_of(const std::string& time) {
  if (time.empty()) return {};
  const auto seconds = static_cast<int64_t>(seconds_of(time));
  GX_TM parts{};
  GXS_localtime(&seconds, &parts);
  std::string clock = mode & kShortClock
                          ? format("%d:%d", parts.tm_min, parts.tm_sec)
                          : format("%d:%d:%d", parts.tm_hour, parts.tm_min, parts.tm_sec);
  const size_t point = time.find('.');
  return point == time.npos ? clock : clock + time.substr(point, 4);
}

template <size_t N>
void store(WChar (&field)[N], const std::string& text) {
  const Text wide = widen(text).value_or(Text());
  kob::put(field, TextView(wide).substr(0, N - 1));
}

void store(GXS_TRACEFILE_FUNCTION* function, const Call& call, const std::string& remark) {
  *function = {};
  store(function->name, call.name);
  store(function->start, clock_of(call.start));
  store(function->end, clock_of(call.end));
  store(function->remark, remark);
  // A time needs more digits than a float has; the difference does not.
  if (!call.start.empty() && !call.end.empty())
    function->elapsed = static_cast<float>(seconds_of(call.end) - seconds_of(call.start));
}

int32_t read(const char* path, const GXS_TRACEFILE_LIST* list, uint32_t* count) {
  if (!count) return GXE_NULL_POINTER;
  *count = 0;
  if (!path || !*path) return GXE_INVALID_PARAMETER;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(path::open_file(path), std::fclose);
  if (!file) return GXE_FILE_IO;
  const int64_t room = list && list->functions ? list->num_functions : 0;
  Reader(file.get()).each([&](const Call& call, const std::string& remark) {
    if (room > 0) store(&list->functions[*count], call, remark);
    ++*count;
    return room <= 0 || *count < room;
  });
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob::trace

int32_t GXS_tracefile_read(const char* path, GXS_TRACEFILE_LIST** list, uint32_t* count) {
  return kob::trace::detail::guarded(
      [&] { return kob::trace::read(path, list ? *list : nullptr, count); });
}

#include "client/parquet/values.h"

#include <algorithm>
#include <cmath>

#include "base/system/codepage.h"
#include "base/system/is_ascii.h"
#include "kob/status.h"

namespace kob::parquet {
namespace {

constexpr double kDay = 86'400e6;  // in microseconds
constexpr int64_t kUnixToOle = 25569;

template <class From, class To, class Convert>
int32_t convert(std::basic_string_view<From> from, size_t room, Convert&& call,
                std::basic_string<To>* to) {
  if (is_ascii(from)) {
    to->resize(from.size());
    std::ranges::copy(from, to->begin());
    return GXE_SUCCESS;
  }
  to->clear();
  if (room > INT32_MAX) return GXE_BUFFER_TOO_SMALL;
  int32_t length = 0;
  to->resize(room);
  const int32_t status = call(nullptr, to->data(), static_cast<int32_t>(room), from.data(),
                              static_cast<int32_t>(from.size()), &length);
  to->resize(status ? 0 : static_cast<size_t>(length));
  return status;
}

}  // namespace

int32_t to_utf8(std::u16string_view text, std::string* bytes) {
  return convert(text, 3 * text.size(), GXS_cpgcnv_fromWChars, bytes);
}
int32_t from_utf8(std::string_view bytes, std::u16string* text) {
  return convert(bytes, bytes.size(), GXS_cpgcnv_toWChars, text);
}

std::string name_of(const WChar* name) {
  std::string bytes;
  to_utf8(name, &bytes);
  return bytes;
}
std::u16string wide_name(std::string_view name) {
  std::u16string text;
  from_utf8(name, &text);
  return text;
}

double ole_date(int64_t microseconds) {
  constexpr auto kWhole = static_cast<int64_t>(kDay);
  const int64_t days = microseconds / kWhole - (microseconds % kWhole < 0);
  const double day = static_cast<double>(days + kUnixToOle),
               part = static_cast<double>(microseconds - days * kWhole) / kDay,
               date = day < 0 ? day - part : day + part;
  // The last moment of a far day is not the first one of the next.
  return std::trunc(date) == day ? date : std::nextafter(date, day);
}

bool to_microseconds(double ole_date, int64_t* microseconds) {
  constexpr double kFarthest = 106'000'000;
  if (!(std::abs(ole_date) < kFarthest)) return false;
  const double day = std::trunc(ole_date), part = std::abs(ole_date - day);
  // Far from 1899 a number of days can't tell each microsecond. Where it is also that of a whole
  // millisecond, this is meant: else 05:00:00 would be 04:59:59.999998 to other programs.
  int64_t time = std::llround(part * kDay / 1000) * 1000;
  if (std::abs(day) + static_cast<double>(time) / kDay != std::abs(ole_date)) {
    time = std::llround(part * kDay);
  }
  *microseconds = (static_cast<int64_t>(day) - kUnixToOle) * static_cast<int64_t>(kDay) + time;
  return true;
}

}  // namespace kob::parquet

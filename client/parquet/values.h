// Texts and moments on their way between a stream and Parquet. The process code page is UTF-8, and
// libkob.so keeps its own helpers to itself.
#ifndef KOB_CLIENT_PARQUET_VALUES_H_
#define KOB_CLIENT_PARQUET_VALUES_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "kob/types.h"

namespace kob::parquet {

// GXE_CODEPAGE_CONVERSION for half a character.
int32_t to_utf8(std::u16string_view text, std::string* bytes);
int32_t from_utf8(std::string_view bytes, std::u16string* text);
// For names, which were texts before.
std::string name_of(const WChar* name);
std::u16string wide_name(std::string_view name);

template <size_t N>
void put(WChar (&field)[N], const std::u16string& text) {
  field[text.copy(field, N - 1)] = 0;
}

// An OLE date has the time of the day behind the point, also before 1899-12-30: -1.25 is six in the
// morning of the day before. Parquet counts microseconds from 1970, and its 64 bits end some
// 290,000 years from then.
double ole_date(int64_t microseconds);
bool to_microseconds(double ole_date, int64_t* microseconds);

}  // namespace kob::parquet

#endif  // KOB_CLIENT_PARQUET_VALUES_H_

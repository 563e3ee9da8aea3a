#include "own/layers/geopackage.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string_view>

#include "own/database/sql_function.h"

namespace kob::store {
namespace {

// In the order in which a geometry has them. Empty ones have none of them.
struct Extent {
  static constexpr double kNone = std::numeric_limits<double>::infinity();
  double sides[4] = {kNone, -kNone, kNone, -kNone};  // least x, greatest x, least y, greatest y

  bool is_empty() const { return sides[0] > sides[1]; }
  void add(double x, double y) {
    if (std::isnan(x) || std::isnan(y)) return;  // an empty point
    sides[0] = std::min(sides[0], x);
    sides[1] = std::max(sides[1], x);
    sides[2] = std::min(sides[2], y);
    sides[3] = std::max(sides[3], y);
  }
};

// Well-known binary, of which nothing is believed.
class Wkb {
 public:
  explicit Wkb(std::string_view bytes) : rest_(bytes) {}
  template <class T>
  bool take(T* number) {
    if (rest_.size() < sizeof *number) return false;
    char bytes[sizeof *number];
    rest_.copy(bytes, sizeof bytes);
    if (is_little_ != (std::endian::native == std::endian::little)) std::ranges::reverse(bytes);
    memcpy(number, bytes, sizeof bytes);
    rest_.remove_prefix(sizeof bytes);
    return true;
  }
  void set_order(bool is_little) { is_little_ = is_little; }

  bool take_geometry(Extent* extent, int depth = 0) {
    constexpr int kDeepest = 32;
    uint8_t order = 0;
    uint32_t type = 0, count = 1;
    if (depth > kDeepest || !take(&order) || order > 1) return false;
    set_order(order == 1);
    if (!take(&type) || type >= 4000) return false;
    const uint32_t kind = type % 1000, more = type / 1000;  // z, m, both
    const size_t num_values = 2 + (more + 1) / 2;
    if (kind == 1) return take_points(1, num_values, extent);
    if (!take(&count)) return false;
    if (kind == 2 || kind == 8) return take_points(count, num_values, extent);
    for (uint32_t num_points = 0; count > 0; --count) {
      const bool is_taken = kind == 3 || kind == 17
                                ? take(&num_points) && take_points(num_points, num_values, extent)
                                : take_geometry(extent, depth + 1);
      if (!is_taken) return false;
    }
    return true;
  }

 private:
  bool take_points(uint32_t count, size_t num_values, Extent* extent) {
    if (count > rest_.size() / (num_values * sizeof(double))) return false;
    for (; count > 0; --count) {
      double values[4];
      for (size_t i = 0; i < num_values; ++i) take(&values[i]);
      extent->add(values[0], values[1]);
    }
    return true;
  }

  std::string_view rest_;
  bool is_little_ = true;
};

// "GP", version 1, flags 1, srid 4, perhaps the extent, then well-known binary.
bool read_extent(std::string_view blob, Extent* extent) {
  constexpr size_t kHeader = 8, kSizes[] = {0, 32, 48, 48, 64};
  if (blob.size() < kHeader || !blob.starts_with("GP")) return false;
  const auto flags = static_cast<uint8_t>(blob[3]);
  const size_t kind = flags >> 1 & 7;
  if (kind >= std::size(kSizes) || blob.size() < kHeader + kSizes[kind]) return false;
  if (flags & 0x10) return true;  // empty
  if (!kind) return Wkb(blob.substr(kHeader)).take_geometry(extent);
  Wkb bytes(blob.substr(kHeader));
  bytes.set_order(flags & 1);
  for (double& side : extent->sides) bytes.take(&side);
  if (std::isnan(extent->sides[0])) *extent = {};
  return true;
}

constexpr int kIsEmpty = -1;

template <int kSide>
void tell(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
  const auto* bytes = static_cast<const char*>(sqlite3_value_blob(arguments[0]));
  const auto length = static_cast<size_t>(sqlite3_value_bytes(arguments[0]));
  Extent extent;
  if (!read_extent({bytes ? bytes : "", bytes ? length : 0}, &extent))
    return sqlite3_result_error(context, "This is no geometry of a GeoPackage", -1);
  if constexpr (kSide == kIsEmpty)
    sqlite3_result_int(context, extent.is_empty());
  else if (!extent.is_empty())
    sqlite3_result_double(context, extent.sides[kSide]);
}

}  // namespace

void add_geopackage_functions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  add_function<tell<kIsEmpty>>(database, "ST_IsEmpty", 1, kFlags);
  add_function<tell<0>>(database, "ST_MinX", 1, kFlags);
  add_function<tell<1>>(database, "ST_MaxX", 1, kFlags);
  add_function<tell<2>>(database, "ST_MinY", 1, kFlags);
  add_function<tell<3>>(database, "ST_MaxY", 1, kFlags);
}

}  // namespace kob::store

/*
 * Compares coordinates with a tolerance that grows with them, moves envelopes onto a grid, and
 * writes numbers as text. The alignment relies on the comparison, so that rounding noise does not
 * count as a distance from the grid.
 */
#include "base/raster/misc.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

#include "base/system/system_reason.h"

namespace {

// What numbers of this magnitude may differ by and still be the same.
double tolerance(double magnitude) {
  // 1,000 gives 10 to the power of 3 - 13, which is 1e-10. The fixed value below 1 also keeps 0
  // away from the logarithm.
  return magnitude < 1 ? 1e-14 : std::pow(10, std::floor(std::log10(magnitude)) - 13);
}

}  // namespace

int32_t RasterMisc::compare(double a, double b) {
  // The plain test for equality is needed for infinities, whose difference is no number. A NaN
  // equals nothing and gives -1 on either side.
  if (a == b || std::abs(a - b) < tolerance(std::max(std::abs(a), std::abs(b)))) return 0;
  return a > b ? 1 : -1;
}

bool RasterMisc::cellSizeEqual(double a, double b, double magnitude) {
  if (!(a > 0 && b > 0)) return false;
  magnitude = std::abs(magnitude);
  // Sizes of 10 and 10.00000001 are equal at a magnitude of 5,000,000, where the tolerance is
  // 1e-7, but not at 0, where it is 1e-12.
  return a == b || std::abs(a - b) < tolerance(magnitude >= 1 ? std::max(a, magnitude) : a);
}

namespace {

// The way from a coordinate to the nearest line of a grid, 0 when it is on one.
double way_to_grid(double at, double origin, double cell) {
  const double distance = std::abs(at - origin);
  const double nearest = std::trunc(distance / cell + 0.5) * cell;
  if (RasterMisc::compare(nearest, distance) == 0) return 0;
  // With lines every 5 from 0, a coordinate of 12 has to go -2 to reach 10, and -12 has to go 2.
  return origin > at ? distance - nearest : nearest - distance;
}

}  // namespace

void RasterMisc::alignEnvelope(double origin_x, double origin_y, double cell_x, double cell_y,
                               GxEnvelope* envelope, int32_t columns, int32_t rows, double* shift_x,
                               double* shift_y) {
  if (!(cell_x > 0 && cell_y > 0)) envelope->getCellSizeCenter(columns, rows, cell_x, cell_y);
  if (!(cell_x > 0 && cell_y > 0)) return;  // a single cell has no size, and no grid
  GxEnvelope corner(*envelope);
  corner.toCellCorner(columns, rows);
  // The grid runs through cell centres, so half a cell leads from the corner to the first one.
  // Rows start at the top, hence maxy below.
  const double dx = way_to_grid(corner.minx + cell_x / 2, origin_x, cell_x);
  const double dy = way_to_grid(corner.maxy - cell_y / 2, origin_y, cell_y);
  if (shift_x && dx != 0) *shift_x = dx;
  if (shift_y && dy != 0) *shift_y = dy;
  *envelope = {corner.minx + dx, corner.miny + dy, corner.maxx + dx, corner.maxy + dy};
  envelope->toCellCenter(columns, rows);
}

void RasterMisc::appendSystemError(KobString* text) {
  // No call that may change errno should come between the failure and this one.
  if (text) text->concat(kob::system_reason(errno).c_str());
}

char* RasterMisc::formatDouble(double value, char* text, bool padded) {
  // Not by the C library, whose point is a comma in many places.
  constexpr size_t kRoom = 255;
  char digits[kRoom];
  auto result = std::to_chars(digits, digits + kRoom, value, std::chars_format::fixed, 14);
  const bool fits = result.ec == std::errc();
  if (!fits) result = std::to_chars(digits, digits + kRoom, value);
  const std::string_view number(digits, result.ptr - digits);
  // Counted before zeros are dropped, so that padded numbers keep their points in one column: 1.5
  // has 16 characters here and gets 16 blanks.
  const size_t blanks = padded && number.size() < 32 ? 32 - number.size() : 0;
  size_t length = number.size();
  // Only the fixed form is cut; in the other a last 0 may belong to the exponent.
  if (const size_t point = number.find('.'); fits && point != number.npos)
    while (length > point + 2 && number[length - 1] == '0') --length;
  memset(text, ' ', blanks);
  number.copy(text + blanks, length);
  text[blanks + length] = 0;
  return text;
}

char* RasterMisc::insertThousandsSeparators(char* text, bool skip_blanks) {
  const size_t blanks = strspn(text, " ");
  const size_t sign = strspn(text + blanks, "+-");
  const size_t digits = strspn(text + blanks + sign, "0123456789");
  const size_t separators = digits > 0 ? (digits - 1) / 3 : 0;
  size_t start = blanks;
  if (separators > 0 && separators <= blanks) {
    // Sign and digits move left into the blanks. Each comma narrows the gap between reading and
    // writing by one, so it is closed at the last digit and what follows stays in place.
    start -= separators;
    const char* from = text + blanks;
    char* to = text + start;
    for (size_t i = 0; i < sign; ++i) *to++ = *from++;
    for (size_t left = digits; left > 0; --left) {
      if (left < digits && left % 3 == 0) *to++ = ',';
      *to++ = *from++;
    }
  }
  return skip_blanks ? text + start : text;
}

/*
 * Keeps for each thread what its latest refusal was about, and puts it into words when asked. The
 * refuse functions store a code and raw values in `last`; TqsSetReason() stores finished text in
 * `told`, which goes first. TqsGetReason() gives either only for the status it belongs to, so the
 * cause of another failure isn't told. Places noted in system units stay untold until
 * locate_refusal() has turned them into coordinates. Notes last until they are overwritten or
 * forgotten, and KeptReason puts back both records when its scope ends.
 */
#include "base/geometry/reason.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <new>
#include <string>

#include "base/geometry/ascii.h"
#include "base/geometry/geometry.h"
#include "base/projection/ku.h"

namespace kob::shape {
namespace {

// What `values` holds depends on the code: a value and its two limits, the numbers here and there,
// x and y of a place, or an id. `name` is only a pointer, so it must outlive the note, as literals
// do; `texts` holds copies.
struct Reason {
  int32_t code = 0;  // 0: nothing was noted
  const char* name = "";
  double values[3] = {};
  char texts[2][64] = {};
  bool is_system = false;  // the place is still in system units
  bool lacks_database = false;
};
thread_local Reason last;
// What another library said, which has more to tell than numbers.
struct Told {
  int32_t status;
  char text[256];
};
thread_local Told told;

int32_t note(const Reason& reason) {
  last = reason;
  return reason.code;
}

std::string number(double value) {
  std::string text;
  ascii::append(value, &text);
  return text;
}

// To hundredths, without the zeros at the end.
std::string rounded(double value) {
  // The largest double has 309 digits before the point; with sign, point and two decimals that
  // makes 313.
  char digits[330];
  std::string text(
      digits,
      std::to_chars(digits, digits + sizeof digits, value, std::chars_format::fixed, 2).ptr);
  // Two decimals are written, so the zeros stop at the point at the latest: 2.50 becomes 2.5, and
  // 100.00 becomes 100. and then 100.
  text.erase(text.find_last_not_of('0') + 1);
  if (text.back() == '.') text.pop_back();
  return text;
}

std::string place_text(const Reason& r) {
  const char* what = "the boundary crosses itself at ";
  switch (r.code) {
    case TQ_SELF_INTERSECTING:
      break;
    case TQ_RINGS_OVERLAP:
      what = "rings overlap or cut the area apart at ";
      break;
    case TQ_HOLE_OUTSIDE_SHELL:
      what = "a hole lies outside of its shell at ";
      break;
    case TQ_PARTS_OVERLAP:
      what = "parts overlap at ";
      break;
    default:
      return {};
  }
  // Raw system units would mislead a reader, so nothing is told until they are converted.
  return r.is_system ? std::string() : what + number(r.values[0]) + ' ' + number(r.values[1]);
}

std::string text_of(const Reason& r) {
  const std::string name = r.name;
  switch (r.code) {
    case TQ_OUT_OF_RANGE:
      return name + " is " + number(r.values[0]) + "; the reference keeps " + rounded(r.values[1]) +
             " to " + rounded(r.values[2]);
    case TQ_INCOMPATIBLE_COORDREFS:
      if (name.empty()) return "the shape has no coordinate reference";
      return r.texts[0][0] ? name + " is " + r.texts[0] + " here and " + r.texts[1] + " there"
                           : name + " is " + number(r.values[0]) + " here and " +
                                 number(r.values[1]) + " there";
    case TQ_BAD_COORDSYS_ID:
    case TQ_BAD_DESCRIPTION:
    case TQ_NOT_PROJECTED_NOW:
      // Comes first, because without the database even a good number finds no system.
      if (r.lacks_database)
        return "PROJ can't open its database proj.db (PROJ_DATA, too many open files, or the "
               "process ends)";
      if (r.code == TQ_BAD_COORDSYS_ID) return "no system has the number " + rounded(r.values[0]);
      return r.code == TQ_BAD_DESCRIPTION ? "" : "PROJ lacks memory, or has too many open files";
    default:
      return place_text(r);
  }
}

// The list of codes is expanded into one case each. 0 stands for a code that is not in it.
int32_t status_of(int32_t code) {
  switch (code) {
#define TQ_CODE(name, number, status) \
  case number:                        \
    return status;
#include "base/geometry/tq_codes.inc"
#undef TQ_CODE
    default:
      return 0;
  }
}

int32_t refuse_difference(const char* name, double here, double there) {
  return note({.code = TQ_INCOMPATIBLE_COORDREFS, .name = name, .values = {here, there}});
}

int32_t refuse_systems(const char* name, const char* here, const char* there) {
  Reason reason{.code = TQ_INCOMPATIBLE_COORDREFS, .name = name};
  const char* const names[] = {here ? here : "none", there ? there : "none"};
  // At most 63 bytes are copied into zeroed arrays, so even a name that is cut short ends with a
  // zero.
  for (int i : {0, 1}) std::strncpy(reason.texts[i], names[i], sizeof reason.texts[i] - 1);
  return note(reason);
}

}  // namespace

// `limit` is in system units and is brought into the plane here. With origin -1000, 1000 units and
// a limit of 2147483647 the upper end is 2146483.647.
int32_t refuse_value(const char* name, double value, const Axis& axis, double limit) {
  return note({.code = TQ_OUT_OF_RANGE,
               .name = name,
               .values = {value, axis.origin, axis.origin + limit / axis.units}});
}
// The database is tried now and not when the text is made, as its state may have changed by then.
int32_t refuse_id(int32_t id) {
  return note({.code = TQ_BAD_COORDSYS_ID,
               .values = {static_cast<double>(id)},
               .lacks_database = !ku_has_database()});
}
int32_t refuse_description() {
  return note({.code = TQ_BAD_DESCRIPTION, .lacks_database = !ku_has_database()});
}
// Only KU_NOT_NOW is noted. Any other answer leaves an earlier note in place.
int32_t refuse_move(int32_t answer) {
  return answer == KU_NOT_NOW
             ? note({.code = TQ_NOT_PROJECTED_NOW, .lacks_database = !ku_has_database()})
             : int32_t{TQ_NOT_PROJECTED};
}
int32_t refuse_at(int32_t code, const GX_SYSTEM_POINT& place) {
  return note({.code = code,
               .values = {static_cast<double>(place.x), static_cast<double>(place.y)},
               .is_system = true});
}

// The flag is cleared afterwards, so a second call can't convert the same place twice.
void locate_refusal(const GX_COORDREF* coordref) {
  if (!last.is_system || !coordref) return;
  last.values[0] = x_axis(*coordref).to_plane(std::llrint(last.values[0]));
  last.values[1] = y_axis(*coordref).to_plane(std::llrint(last.values[1]));
  last.is_system = false;
}

// The initializers copy both records at the moment of construction.
struct KeptReason::Noted {
  Reason reason = last;
  Told text = told;
};
KeptReason::KeptReason() : noted_(last.code || told.status ? new (std::nothrow) Noted : nullptr) {}
// Without a copy both records are cleared, also when memory for it was lacking; notes made in
// between don't survive.
KeptReason::~KeptReason() {
  last = noted_ ? noted_->reason : Reason();
  if (noted_)
    told = noted_->text;
  else
    told.status = 0;
}

}  // namespace kob::shape

using namespace kob::shape;

// Looks for the first difference to name: the system, then the numbers in the order of the table,
// then the heights. The result depends on the order of the arguments, since only `there` may lack
// a system of heights.
int32_t TqsCompareCoordRefs(const GX_COORDREF* here, const GX_COORDREF* there, int32_t older) {
  if (TqCoordRefIsEqualEx(here, there, older)) return 0;
  if (!TqsCoordRefIsActive(here) || !TqsCoordRefIsActive(there)) return TQ_BAD_COORDREF;
  const GX_COORDREF& a = *here;
  // A plain copy for comparing; it borrows the pointers of both references and frees none.
  GX_COORDREF b = *there;
  // Databases keep no system of heights: their references take shapes of any.
  if (!b.vertcs) b.vertcs = a.vertcs;
  if (TqCoordRefIsEqualEx(&a, &b, older)) return 0;
  // A reference without a system, at origin 0 and with one unit, counts as none at all. The note
  // gets no name, from which text_of() knows this case.
  if (!a.coordsys && b.coordsys && a.xyunits == 1 && a.falsex == 0 && a.falsey == 0) {
    return note({.code = TQ_INCOMPATIBLE_COORDREFS});
  }
  if (!ku_coordsys_eq(a.coordsys, b.coordsys)) {
    return refuse_systems("the coordinate system", ku_coordsys_name(a.coordsys),
                          ku_coordsys_name(b.coordsys));
  }
  constexpr struct {
    const char* name;
    double GX_COORDREF::*value;
  } kNumbers[] = {{"false x", &GX_COORDREF::falsex},
                  {"false y", &GX_COORDREF::falsey},
                  {"the number of units of x and y", &GX_COORDREF::xyunits},
                  {"false z", &GX_COORDREF::falsez},
                  {"the number of units of z", &GX_COORDREF::zunits},
                  {"false m", &GX_COORDREF::falsem},
                  {"the number of units of m", &GX_COORDREF::munits},
                  {"the cluster tolerance of x and y", &GX_COORDREF::xy_cluster_tol},
                  {"the cluster tolerance of z", &GX_COORDREF::z_cluster_tol},
                  {"the cluster tolerance of m", &GX_COORDREF::m_cluster_tol}};
  for (const auto& [name, value] : kNumbers) {
    if (!is_same_number(a.*value, b.*value)) return refuse_difference(name, a.*value, b.*value);
  }
  // Everything else was equal, so only the heights are left.
  return refuse_systems("the system of heights", a.vertcs ? "another one" : nullptr,
                        b.vertcs ? "another one" : nullptr);
}

// Returns 0 with an empty text when nothing is known for this status. Longer texts are cut to the
// capacity, with room for the final zero.
int32_t TqsGetReason(int32_t status, char* text, int32_t capacity) {
  if (!text || capacity < 1) return TQ_NULL_POINTER;
  *text = 0;
  if (told.status != 0 && told.status == status) {
    std::strncat(text, told.text, static_cast<size_t>(capacity) - 1);
    return 0;
  }
  if (last.code == 0 || status_of(last.code) != status) return 0;
  return guarded([&] {
    const std::string reason = text_of(last);
    const size_t length = std::min(reason.size(), static_cast<size_t>(capacity) - 1);
    std::memcpy(text, reason.c_str(), length);
    text[length] = 0;
    return 0;
  });
}
void TqsSetReason(int32_t status, const char* text) {
  told.status = status;
  size_t length = strnlen(text, sizeof told.text);
  // Steps back from byte 255 over the trailing bytes of a UTF-8 character to its first one, which
  // is dropped too. Of 300 plain letters 255 stay; if a character of two bytes begins at 254, only
  // 254 bytes stay.
  if (length == sizeof told.text)  // no half character may be left at its end
    while ((text[--length] & 0xC0) == 0x80) {
    }
  std::memcpy(told.text, text, length);
  told.text[length] = 0;
}
void TqsForgetReason() {
  last.code = told.status = 0;
}

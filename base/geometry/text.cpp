// Well-known text: "POLYGON Z ((0 0 1, 4 0 1, 4 4 1, 0 0 1))".
#include <charconv>
#include <cmath>
#include <cstring>
#include <string>

#include "base/geometry/ascii.h"
#include "base/geometry/geometry.h"

namespace kob::shape {
namespace {

// SQL types: a kind, plus 2 with z, plus 1 with measures.
struct Kind {
  // The values in the table are multiples of 4, which leaves the two low bits free for z and m: 16
  // + 2 + 1 = 19 is a polygon with both.
  int32_t sql_type;
  const char* name;
  int16_t base;
  bool multi;
};
// No name here is the beginning of another, so read_kind can stop at the first one that matches,
// whatever the order.
constexpr Kind kKinds[] = {
    {4, "POINT", GX_POINT_SHAPE, false},           {8, "MULTIPOINT", GX_POINT_SHAPE, true},
    {12, "LINESTRING", GX_SIMPLE_LINE, false},     {16, "POLYGON", GX_AREA, false},
    {20, "MULTILINESTRING", GX_SIMPLE_LINE, true}, {24, "MULTIPOLYGON", GX_AREA, true}};

// Both line types are written as LINESTRING, so GX_LINE is looked up as GX_SIMPLE_LINE. A type
// that is not in the table gives null, which make_text turns into TQ_BAD_ENTITY_TYPE.
const Kind* kind_of(const GX_SHAPE& shape) {
  const int16_t base = base_type(shape) == GX_LINE ? int16_t{GX_SIMPLE_LINE} : base_type(shape);
  for (const Kind& kind : kKinds) {
    if (kind.base == base && kind.multi == ((shape.entity_type & GX_MULTIPART) != 0)) return &kind;
  }
  return nullptr;
}

// Drops the z and m bits before comparing: 19 & ~3 is 16, POLYGON. 0 finds nothing, so a nil shape
// without a type is refused.
const Kind* kind_of(int32_t sql_type) {
  for (const Kind& kind : kKinds) {
    if (kind.sql_type == (sql_type & ~3)) return &kind;
  }
  return nullptr;
}

class TextWriter {
 public:
  explicit TextWriter(const GX_SHAPE& shape) : shape_(shape) {}

  // A shape with points tells its dimensions by its z and m arrays, and sql_type is ignored. A nil
  // one takes them from the low bits of sql_type, so 18 gives "POLYGON Z EMPTY".
  std::string write(const Kind& kind, int32_t sql_type) {
    const bool nil = TqShapeIsNil(&shape_);
    const bool z = nil ? sql_type & 2 : shape_.z != nullptr;
    const bool m = nil ? sql_type & 1 : shape_.m != nullptr;
    text_ = kind.name;
    text_ += z && m ? " ZM" : z ? " Z" : m ? " M" : "";
    if (nil) return text_ + " EMPTY";
    text_ += ' ';
    if (kind.multi) text_ += '(';
    bool first = true;
    for_each_part(shape_, [&](Range part) {
      if (!first) text_ += ", ";
      first = false;
      kind.base == GX_AREA ? polygon(part) : points(part);
    });
    if (kind.multi) text_ += ')';
    return std::move(text_);
  }

 private:
  void polygon(Range part) {
    text_ += '(';
    for_each_ring(shape_, part, [&](Range ring) {
      // points() ends each ring with ')', so a '(' at the end means that no ring has been written
      // for this part yet.
      if (text_.back() != '(') text_ += ", ";
      points(ring);
    });
    text_ += ')';
  }
  void points(Range range) {
    const GX_COORDREF& c = *shape_.coordref;
    text_ += '(';
    for (int32_t i = range.first; i < range.end(); ++i) {
      if (i > range.first) text_ += ", ";
      number(x_axis(c).to_plane(shape_.points[i].x));
      text_ += ' ';
      number(y_axis(c).to_plane(shape_.points[i].y));
      if (shape_.z) text_ += ' ', number(z_axis(c).to_plane(shape_.z[i]));
      if (shape_.m) {
        text_ += ' ';
        // A missing measure still needs its place, or the point would have fewer numbers than the
        // heading promises. read_number accepts "nan" too, as from_chars does.
        shape_.m[i] == TQ_NO_MEASURE ? void(text_ += "nan")
                                     : number(m_axis(c).to_plane(shape_.m[i]));
      }
    }
    text_ += ')';
  }
  void number(double value) { ascii::append(value, &text_); }

  // Only borrowed: the shape must outlive the writer.
  const GX_SHAPE& shape_;
  std::string text_;
};

class Reader {
 public:
  explicit Reader(const char* text) : at_(text), end_(text + std::strlen(text)) {}

  // Parses the whole text into points_ before the shape is handed on, so a syntax error leaves the
  // target untouched. `found` is set before the comparison with `wanted`, so the caller learns the
  // type even when it is refused. The z and m bits of `wanted` don't count.
  int32_t read(int32_t wanted, int32_t* found, GX_SHAPE* shape) {
    const Kind* kind = read_kind();
    if (!kind) return TQ_TEXT_SYNTAX;
    if (found) *found = kind->sql_type + (has_z_ ? 2 : 0) + (has_m_ ? 1 : 0);
    if (wanted && (wanted & ~3) != kind->sql_type) return TQ_TEXT_OF_OTHER_TYPE;
    if (take_word("EMPTY")) return at_end() ? TqShapeMakeNil(shape) : TQ_TEXT_SYNTAX;
    if (int32_t code = kind->multi ? read_members(*kind) : read_member(*kind)) return code;
    // A surplus ')' is reported as a fault of parentheses, anything else left over as one of
    // syntax.
    if (!at_end()) return *at_ == ')' ? TQ_TEXT_PARENTHESES : TQ_TEXT_SYNTAX;
    return build(kind->base, points_, shape);
  }

 private:
  void skip() {
    while (at_ < end_ && ascii::is_blank(*at_)) ++at_;
  }
  bool at_end() {
    skip();
    return at_ == end_;
  }
  bool take(char c) {
    skip();
    if (at_ == end_ || *at_ != c) return false;
    ++at_;
    return true;
  }
  // A letter after the word means a longer word: "Z" is not taken from "ZM". Without a match only
  // blanks are passed.
  bool take_word(const char* word) {
    skip();
    const int length = ascii::match(at_, word);
    if (length == 0 || ascii::is_letter(at_[length])) return false;
    at_ += length;
    return true;
  }
  // Some programs leave the blank out: "POINTZ (1 2 3)".
  const Kind* read_kind() {
    skip();
    for (const Kind& kind : kKinds) {
      const int length = ascii::match(at_, kind.name);
      if (length == 0) continue;
      at_ += length;
      // Must be noted before read_dimensions moves on. In "POINTZ" a letter follows the name, but
      // the Z is then understood and told_ is set; in "POINTS" nothing is, and the text is
      // refused.
      const bool ends = !ascii::is_letter(*at_);
      read_dimensions();
      return ends || told_ ? &kind : nullptr;
    }
    return nullptr;
  }
  void read_dimensions() {
    // Tried first, because take_word finds neither "Z" nor "M" at the start of "ZM". The other
    // branch also accepts them apart, as in "Z M".
    if (take_word("ZM")) {
      has_z_ = has_m_ = true;
    } else {
      has_z_ = take_word("Z");
      has_m_ = take_word("M");
    }
    told_ = has_z_ || has_m_;
  }

  int32_t read_members(const Kind& kind) {
    if (!take('(')) return TQ_TEXT_PARENTHESES;
    do {
      // `continue` goes to the loop's condition, so the comma is still read and the empty member
      // leaves no part behind.
      if (take_word("EMPTY")) continue;
      // Points are written in two ways: "MULTIPOINT (1 2, 3 4)" and "((1 2), (3 4))".
      skip();
      const bool bare = kind.base == GX_POINT_SHAPE && at_ < end_ && *at_ != '(';
      // read_member records the start of a part itself; a bare point bypasses it. "MULTIPOINT (1
      // 2, 3 4)" gives parts 0 and 1.
      if (bare) points_.parts.push_back(static_cast<int32_t>(points_.xy.size()));
      if (int32_t code = bare ? read_point() : read_member(kind)) return code;
    } while (take(','));
    return take(')') ? 0 : TQ_TEXT_PARENTHESES;
  }
  int32_t read_member(const Kind& kind) {
    points_.parts.push_back(static_cast<int32_t>(points_.xy.size()));
    if (kind.base != GX_AREA) return read_points();
    if (!take('(')) return TQ_TEXT_PARENTHESES;
    do {
      if (take_word("EMPTY")) continue;
      // Starts are indexes into xy, without separators. A shell of 5 points and a hole of 4 give
      // rings 0 and 5 in part 0.
      points_.rings.push_back(static_cast<int32_t>(points_.xy.size()));
      if (int32_t code = read_points()) return code;
    } while (take(','));
    // When all rings were EMPTY no point has been added since the part was opened, so it is taken
    // back.
    if (points_.parts.back() == static_cast<int32_t>(points_.xy.size())) points_.parts.pop_back();
    return take(')') ? 0 : TQ_TEXT_PARENTHESES;
  }
  int32_t read_points() {
    if (!take('(')) return TQ_TEXT_PARENTHESES;
    do {
      if (int32_t code = read_point()) return code;
    } while (take(','));
    return take(')') ? 0 : TQ_TEXT_PARENTHESES;
  }
  int32_t read_point() {
    double values[4];
    int count = 0;
    while (count < 4 && read_number(&values[count])) ++count;
    // "POINT (1 2 3)" has a z without saying so.
    if (!told_ && points_.xy.empty()) has_z_ = count >= 3, has_m_ = count == 4;
    // The heading or the first point settles the dimensions for the whole text: "LINESTRING (1 2
    // 3, 4 5)" fails at its second point, with 2 numbers instead of 3. A fifth number stays unread
    // and makes the caller miss its ')'.
    if (count != 2 + has_z_ + has_m_) return TQ_TEXT_SYNTAX;
    points_.xy.push_back({values[0], values[1]});
    if (has_z_) points_.z.push_back(values[2]);
    // The measure comes last: values[2] with M alone, values[3] with ZM.
    if (has_m_) points_.m.push_back(values[count - 1]);
    return 0;
  }
  bool read_number(double* value) {
    skip();
    // from_chars does not accept a leading plus. A number too large for a double counts as no
    // number.
    if (at_ < end_ && *at_ == '+') ++at_;
    const auto [next, error] = std::from_chars(at_, end_, *value);
    if (error != std::errc()) return false;
    at_ = next;
    return true;
  }

  const char* at_;
  // Points at the terminating zero, so looking at the character at at_ is allowed even at the end.
  const char* const end_;
  bool has_z_ = false, has_m_ = false, told_ = false;
  // z and m are either empty or as long as xy.
  PlanePoints points_;
};

int32_t make_text(const GX_SHAPE* shape, int32_t sql_type, std::string* text) {
  if (int32_t code = check_source(shape)) return code;
  const Kind* kind = TqShapeIsNil(shape) ? kind_of(sql_type) : kind_of(*shape);
  if (!kind) return TqShapeIsNil(shape) ? TQ_NIL_NEEDS_TYPE : TQ_BAD_ENTITY_TYPE;
  // TextWriter indexes the points without checking that they exist.
  if (!TqShapeIsNil(shape) && !shape->points) return TQ_INVALID_SHAPE;
  *text = TextWriter(*shape).write(*kind, sql_type);
  return 0;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeFromText(int32_t sql_type, const char* text, int32_t* found_type, GX_SHAPE* shape) {
  if (int32_t code = check_target(shape)) return code;
  if (!text) return TQ_NULL_POINTER;
  return guarded([&] { return Reader(text).read(sql_type, found_type, shape); });
}

int32_t TqShapeToText(const GX_SHAPE* shape, int32_t sql_type, int32_t room, char* text) {
  return guarded([&]() {
    std::string made;
    if (int32_t code = make_text(shape, sql_type, &made)) return code;
    if (!text) return TQ_NULL_POINTER;
    // `room` includes the terminator: 20 characters need 21. The negative case is tested first, as
    // the cast would make it huge. Nothing is written on refusal.
    if (room < 0 || made.size() >= static_cast<size_t>(room)) return TQ_TEXT_TOO_LONG;
    std::memcpy(text, made.c_str(), made.size() + 1);
    return 0;
  });
}

int32_t TqShapeGetTextSize(const GX_SHAPE* shape, int32_t* size) {
  return guarded([&]() {
    std::string made;
    // The type matters only for a nil shape, which is measured as "POINT EMPTY": 11 characters and
    // the terminator make 12.
    if (int32_t code = make_text(shape, 4, &made)) return code;
    if (!size) return TQ_NULL_POINTER;
    *size = static_cast<int32_t>(made.size() + 1);
    return 0;
  });
}

// The unnamed argument has no effect on the text.
int32_t TqShapeToTextEx(const GX_SHAPE* shape, int32_t sql_type, int32_t room, int32_t,
                        char* text) {
  return TqShapeToText(shape, sql_type, room, text);
}

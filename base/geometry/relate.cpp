// How shapes lie to each other.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "base/geometry/ascii.h"
#include "base/geometry/outline.h"

namespace kob::shape {
namespace {

// An unknown extent is worked out on a copy, so the caller's shape stays unchanged. The copy
// shares its points and must not be freed.
GX_SYSTEM_ENVELOPE box_of(const GX_SHAPE& shape) {
  if (shape.library_flags & kExtentKnown) return shape.envelope;
  GX_SHAPE copy = shape;
  TqsNvelop(&copy);
  return copy.envelope;
}

int32_t check_pair(const GX_SHAPE* first, const GX_SHAPE* second) {
  if (int32_t code = check_source(first)) return code;
  if (int32_t code = check_source(second)) return code;
  return TqCoordRefIsEqualEx(first->coordref, second->coordref, 1) ? 0 : TQ_INCOMPATIBLE_COORDREFS;
}

// Each outline is made with the box of the other shape, not with its own.
geos::Matrix relate(const GX_SHAPE& first, const GX_SHAPE& second, bool only_answers) {
  return relate(Outline(first, box_of(second)), Outline(second, box_of(first)), only_answers);
}

// The relations of the OGC, by the dimensions of the two shapes where it matters.
bool holds(int32_t relation, const geos::Matrix& m, int first, int second) {
  // The nine cells tell how interior, border and exterior of the first shape meet those of the
  // second, row by row. T is any common part, F none, a digit its dimension, and * leaves the cell
  // open.
  switch (relation) {
    case TQ_RELATION_DISJOINT:
      return m.matches("FF*FF****");
    case TQ_RELATION_TOUCHES:
      return m.matches("FT*******") || m.matches("F**T*****") || m.matches("F***T****");
    case TQ_RELATION_CROSSES:
      // The shape of lower dimension must lie partly inside and partly outside of the other; the
      // second pattern is the first one mirrored. Two lines cross only if their interiors meet in
      // mere points, hence the 0.
      if (first < second) return m.matches("T*T******");
      if (first > second) return m.matches("T*****T**");
      return first == 1 && m.matches("0********");
    case TQ_RELATION_OVERLAPS:
      // Two lines must share a stretch, so the first cell must be 1; a crossing point gives 0 and
      // is no overlap.
      return first == second && m.matches(first == 1 ? "1*T***T**" : "T*T***T**");
    case TQ_RELATION_CONTAINS:
      return m.matches("T*****FF*");
    case TQ_RELATION_WITHIN:
      return m.matches("T*F**F***");
    case TQ_RELATION_EQUALS:
      return m.matches("T*F**FFF*");
    default:
      return false;
  }
}

// In the plan, where a shaft is a point.
int dimension(const GX_SHAPE& shape) {
  if (base_type(shape) == GX_AREA) return 2;
  // One pair of different neighbours makes it a line. Pairs with a separator don't count, as they
  // belong to different parts.
  for (int32_t i = 0; i + 1 < shape.num_points; ++i) {
    const GX_SYSTEM_POINT &a = shape.points[i], &b = shape.points[i + 1];
    if (!(a == b) && !is_separator(a) && !is_separator(b)) return 1;
  }
  return 0;
}

// Common edges count as inside, so equal boxes lie inside each other.
bool inside(const GX_SYSTEM_ENVELOPE& inner, const GX_SYSTEM_ENVELOPE& outer) {
  return inner.minx >= outer.minx && inner.miny >= outer.miny && inner.maxx <= outer.maxx &&
         inner.maxy <= outer.maxy;
}

// Do the boxes leave the relation open? Most pairs are told by them.
bool is_possible(int32_t relation, const GX_SYSTEM_ENVELOPE& a, const GX_SYSTEM_ENVELOPE& b) {
  // True only means that the points must decide. A shape with x from 0 to 4 can't contain one that
  // reaches from 3 to 5, whatever their points are.
  switch (relation) {
    case TQ_RELATION_CONTAINS:
      return inside(b, a);
    case TQ_RELATION_WITHIN:
      return inside(a, b);
    case TQ_RELATION_EQUALS:
      return inside(a, b) && inside(b, a);
    default:
      return true;
  }
}

// Goes from cheap tests to costly ones: empty shapes, boxes, a single point in an area, and last
// the matrix. Bad shapes and different references give 0, just as a plain no does.
int32_t ask(const GX_SHAPE* first, const GX_SHAPE* second, int32_t relation) {
  if (check_pair(first, second)) return 0;
  const bool nil = TqShapeIsNil(first) || TqShapeIsNil(second);
  // An empty shape is disjoint from everything and equal only to another empty one.
  if (nil)
    return relation == TQ_RELATION_DISJOINT ||
           (relation == TQ_RELATION_EQUALS && TqShapeIsNil(first) && TqShapeIsNil(second));
  const GX_SYSTEM_ENVELOPE a = box_of(*first), b = box_of(*second);
  // Shapes whose boxes are apart can only be disjoint; all other relations need a common place.
  if (!boxes_meet(a, b)) return relation == TQ_RELATION_DISJOINT;
  if (!is_possible(relation, a, b)) return 0;
  const bool first_is_area = base_type(*first) == GX_AREA;
  const GX_SHAPE &area = first_is_area ? *first : *second,
                 &other = first_is_area ? *second : *first;
  // The place of a single point settles each relation without a matrix. Inside means that the area
  // contains the point, or that the point is within the area, by which of them came first.
  // Crossing, overlapping and equality can't hold here and give 0.
  if (base_type(area) == GX_AREA && other.entity_type == GX_POINT_SHAPE) {
    const Location location = locate(area, other.points[0]);
    if (relation == TQ_RELATION_DISJOINT) return location == Location::kOutside;
    if (relation == TQ_RELATION_TOUCHES) return location == Location::kBorder;
    return relation == (first_is_area ? TQ_RELATION_CONTAINS : TQ_RELATION_WITHIN) &&
           location == Location::kInside;
  }
  try {
    return holds(relation, relate(*first, *second, true), dimension(*first), dimension(*second));
  } catch (const std::exception&) {
    // The callers know only yes and no, so a failed computation counts as no.
    return 0;
  }
}

// Needs a matrix with F or a digit in each cell, as a T would become 36. TqShapeFindRelation()
// therefore asks relate() for more than answers.
void to_dimensions(const geos::Matrix& matrix, int32_t dimensions[3][3]) {
  for (int i = 0; i < 9; ++i) {
    dimensions[i / 3][i % 3] = matrix.cells[i] == 'F' ? -1 : matrix.cells[i] - '0';
  }
}

// Any negative number stands for an empty intersection; the others must be single digits to give a
// valid cell.
geos::Matrix from_dimensions(const int32_t dimensions[3][3]) {
  geos::Matrix matrix;
  for (int i = 0; i < 9; ++i) {
    const int32_t value = dimensions[i / 3][i % 3];
    matrix.cells[i] = value < 0 ? 'F' : static_cast<char>('0' + value);
  }
  return matrix;
}

// --- Relation texts ---
//
//   text   = term { OR term }        term = factor { AND factor }
//   factor = NOT factor | ( text ) | pattern

class RelationText {
 public:
  // The text is not copied and must outlive this object. Reading moves on through it, so
  // evaluate() works once for each object.
  explicit RelationText(const char* text) : at_(text) {}

  // 1 or 0; -1 for a text that is none. Without a matrix only the text is looked at.
  int evaluate(const geos::Matrix* matrix) {
    matrix_ = matrix;
    // A text is good only if nothing but blanks follows: a valid pattern with a stray word behind
    // it gives -1.
    const int result = any();
    skip_blanks();
    return *at_ ? -1 : result;
  }
  const std::string& tidied() const { return tidied_; }

 private:
  static constexpr int kMaxDepth = 32;

  void skip_blanks() {
    while (ascii::is_blank(*at_)) ++at_;
  }
  bool take(const char* word) {
    skip_blanks();
    const int length = ascii::match(at_, word);
    if (length == 0) return false;
    const char next = at_[length];
    // A word must end where it matches, so ANDT******** is not read as AND and a pattern. Brackets
    // need no such gap.
    if (ascii::is_letter(*word) && (ascii::is_letter(next) || (next >= '0' && next <= '9'))) {
      return false;
    }
    at_ += length;
    // Puts single blanks between the parts, but none behind an opening or before a closing
    // bracket: not(t********) becomes NOT (T********).
    if (!tidied_.empty() && *word != ')' && tidied_.back() != '(') tidied_ += ' ';
    tidied_ += word;
    return true;
  }
  // OR binds weakest, so its operands are whole AND chains. The right side is read even when the
  // left one is 1, because its text must be checked and passed over.
  int any() {
    int result = all();
    while (result >= 0 && take("OR")) {
      const int next = all();
      result = next < 0 ? -1 : result | next;
    }
    return result;
  }
  int all() {
    int result = one();
    while (result >= 0 && take("AND")) {
      const int next = one();
      result = next < 0 ? -1 : result & next;
    }
    return result;
  }
  int one() {
    // Bounds the recursion through NOT and brackets. The pattern within counts as a level too: 31
    // brackets around it pass, 32 don't. It returns before counting, so the depth stays balanced.
    if (depth_ == kMaxDepth) return -1;
    ++depth_;
    int result = -1;
    if (take("NOT")) {
      // Takes just one factor, so NOT a AND b means (NOT a) AND b.
      result = one();
      if (result >= 0) result = !result;
    } else if (take("(")) {
      result = any();
      if (!take(")")) result = -1;
    } else {
      result = pattern();
    }
    --depth_;
    return result;
  }
  int pattern() {
    skip_blanks();
    char cells[10] = "";
    for (int i = 0; i < 9; ++i) {
      cells[i] = ascii::upper(at_[i]);
      // The end of the text must be tested by itself, as strchr() would find the zero at the end
      // of its list. It also stops the loop before anything behind the text is read.
      if (!cells[i] || !std::strchr("TF*012", cells[i])) return -1;
    }
    at_ += 9;
    if (!tidied_.empty() && tidied_.back() != '(') tidied_ += ' ';
    tidied_ += cells;
    // Without a matrix the 0 is only a placeholder; then only -1 matters.
    return matrix_ ? matrix_->matches(cells) : 0;
  }

  const char* at_;
  const geos::Matrix* matrix_ = nullptr;
  std::string tidied_;
  int depth_ = 0;
};

}  // namespace

bool is_rectangle(const GX_SHAPE& shape) {
  if (shape.entity_type != GX_AREA || shape.num_points != 5) return false;
  for (int i = 0; i < 4; ++i) {
    const GX_SYSTEM_POINT &a = shape.points[i], &b = shape.points[i + 1];
    // Exactly one coordinate must change along a side. If both stay, the point is repeated; if
    // both change, the side is slanted. So only rectangles parallel to the axes pass.
    if ((a.x == b.x) == (a.y == b.y)) return false;
    // Sides that follow each other stand at right angles.
    if (i > 0 && (a.x == b.x) == (shape.points[i - 1].x == a.x)) return false;
  }
  return true;
}

namespace {

// --- One filter, many shapes ---

struct Filter {
  GX_SYSTEM_ENVELOPE box;
  bool is_rectangle = false;
  std::optional<Outline> outline;
  std::vector<GX_SYSTEM_POINT> vertices;  // sorted
  std::optional<Locator> locator;         // made for the first point that is tested against an area
};

Filter* prepare(TQ_SEARCH* search) {
  if (search->prepared) return static_cast<Filter*>(search->prepared);
  auto filter = std::make_unique<Filter>();
  filter->box = box_of(*search->filter);
  filter->is_rectangle = is_rectangle(*search->filter);
  // From here on the search record owns it, and TqsSrchFree() deletes it.
  search->prepared = filter.get();
  return filter.release();
}

// Sorts the filter's points once, so each later corner costs only a binary search. Separators may
// be among the sorted points, but those of the tested shape are skipped and so never match.
bool has_common_vertex(Filter& filter, const GX_SHAPE& f, const GX_SHAPE& s) {
  // Sorting and searching must use this same order. Only x and y count.
  const auto less = [](const GX_SYSTEM_POINT& p, const GX_SYSTEM_POINT& q) {
    return p.x != q.x ? p.x < q.x : p.y < q.y;
  };
  if (filter.vertices.empty()) {
    filter.vertices.assign(f.points, f.points + f.num_points);
    std::ranges::sort(filter.vertices, less);
  }
  return std::any_of(s.points, s.points + s.num_points, [&](const GX_SYSTEM_POINT& point) {
    return !is_separator(point) && std::ranges::binary_search(filter.vertices, point, less);
  });
}

// Does the relation hold for a shape that lies within a rectangle and does not touch its edges?
bool holds_inside(int32_t method) {
  // Such a shape shares interior with the filter but no border, so the methods that forbid
  // touching edges hold too. Those that want the filter within the shape, or common vertices or
  // edges, don't.
  return method == TQ_SM_ET_OR_AI || method == TQ_SM_AI || method == TQ_SM_AI_NO_ET ||
         method == TQ_SM_SC || method == TQ_SM_SC_NO_ET;
}

// Does the relation hold for a point that lies so to the filter's area?
bool holds_for_point(int32_t method, Location location) {
  // Here a point on the border is enough; the other methods need it inside.
  if (method == TQ_SM_ET_OR_AI) return location != Location::kOutside;
  return holds_inside(method) && location == Location::kInside;
}

// Does a corner of the shape lie within the filter's area? Then their interiors meet.
bool has_corner_inside(Filter& filter, const GX_SHAPE& f, const GX_SHAPE& s) {
  if (!filter.locator) filter.locator.emplace(f);
  return std::any_of(s.points, s.points + s.num_points, [&](const GX_SYSTEM_POINT& corner) {
    return !is_separator(corner) && filter.locator->locate(corner) == Location::kInside;
  });
}

// The filter is the first shape in every pattern below. Boxes and points settle what they can
// before the outlines are made.
bool search(Filter& filter, const GX_SHAPE& f, const GX_SHAPE& s, int32_t method) {
  const GX_SYSTEM_ENVELOPE box = box_of(s);
  if (!boxes_meet(filter.box, box)) return false;
  // Most of what a map window shows: no need to look at the points.
  if (filter.is_rectangle && box.minx > filter.box.minx && box.miny > filter.box.miny &&
      box.maxx < filter.box.maxx && box.maxy < filter.box.maxy) {
    return holds_inside(method);
  }
  // The inner shape's box must lie in the outer one's: the shape's in the filter's for SC, the
  // other way round for PC.
  if ((method == TQ_SM_SC || method == TQ_SM_SC_NO_ET) && !inside(box, filter.box)) return false;
  if ((method == TQ_SM_PC || method == TQ_SM_PC_NO_ET) && !inside(filter.box, box)) return false;
  if (method == TQ_SM_IDENTICAL && !(inside(box, filter.box) && inside(filter.box, box)))
    return false;
  if (method == TQ_SM_CP) return has_common_vertex(filter, f, s);
  if (method == TQ_SM_CP_OR_LCROSS && has_common_vertex(filter, f, s)) return true;
  if (method == TQ_SM_PIP) {
    // Only the filter's first point is looked at, and the border of the shape counts as a hit.
    return base_type(s) == GX_AREA && locate(s, f.points[0]) != Location::kOutside;
  }
  if (base_type(f) == GX_AREA && s.entity_type == GX_POINT_SHAPE) {
    if (!filter.locator) filter.locator.emplace(f);
    return holds_for_point(method, filter.locator->locate(s.points[0]));
  }

  if (method == TQ_SM_AI && base_type(f) == GX_AREA && has_corner_inside(filter, f, s)) return true;

  // Many searches never come here.
  if (!filter.outline) filter.outline.emplace(f, filter.box);
  const Outline tested(s, filter.box);
  const auto matches = [&](const char* pattern) {
    return relate(*filter.outline, tested, true).matches(pattern);
  };
  // The methods with NO_ET add an F in the middle cell, which forbids that the borders meet.
  switch (method) {
    case TQ_SM_LCROSS:
    case TQ_SM_CP_OR_LCROSS:
      return cross(*filter.outline, tested);
    case TQ_SM_COMMON:
      return run_together(*filter.outline, tested);
    case TQ_SM_ET_OR_AI:
      return meet(*filter.outline, tested);
    case TQ_SM_AI:
      return matches("T********");
    case TQ_SM_AI_NO_ET:
      return matches("T***F****");
    case TQ_SM_PC:
      return matches("T*F**F***");
    case TQ_SM_SC:
      return matches("T*****FF*");
    case TQ_SM_PC_NO_ET:
      return matches("T*F*FF***");
    case TQ_SM_SC_NO_ET:
      return matches("T***F*FF*");
    default:
      // TQ_SM_IDENTICAL ends here: the interiors meet, and neither shape has anything outside of
      // the other.
      return matches("T*F**FFF*");
  }
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeIsContaining(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_CONTAINS);
}
int32_t TqShapeIsCrossing(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_CROSSES);
}
int32_t TqShapeIsDisjoint(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_DISJOINT);
}
int32_t TqShapeIsEqual(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_EQUALS);
}
int32_t TqShapeIsOverlapping(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_OVERLAPS);
}
int32_t TqShapeIsTouching(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_TOUCHES);
}
int32_t TqShapeIsWithin(const GX_SHAPE* first, const GX_SHAPE* second) {
  return ask(first, second, TQ_RELATION_WITHIN);
}

// Unlike ask(), it takes no short cuts and passes errors on, since the caller wants the whole
// matrix.
int32_t TqShapeFindRelation(const GX_SHAPE* first, const GX_SHAPE* second, int32_t dimensions[3][3],
                            int32_t* mask) {
  if (int32_t code = check_pair(first, second)) return code;
  if (!dimensions || !mask) return TQ_NULL_POINTER;
  return guarded([&]() {
    const geos::Matrix matrix = relate(*first, *second, false);
    to_dimensions(matrix, dimensions);
    *mask = 0;
    // Each relation is one bit, twice the one before, so several that hold together fit into the
    // mask.
    for (int32_t relation = TQ_RELATION_DISJOINT; relation <= TQ_RELATION_EQUALS; relation *= 2) {
      if (holds(relation, matrix, dimension(*first), dimension(*second))) *mask |= relation;
    }
    return 0;
  });
}

int32_t TqCompareCompile(const char* text, char** code) {
  constexpr size_t kMaxCode = 255;  // what a filter has room for
  if (!text || !code) return TQ_NULL_POINTER;
  *code = nullptr;
  return guarded([&]() {
    RelationText relation(text);
    // The limit is for the tidied text, so extra blanks in the input don't count. The compiled
    // code is this text itself, which TqEvaluateRelation() reads again.
    if (relation.evaluate(nullptr) < 0 || relation.tidied().size() > kMaxCode)
      return TQ_RELATION_SYNTAX;
    *code = strdup(relation.tidied().c_str());
    return *code ? 0 : TQ_OUT_OF_MEMORY;
  });
}

int32_t TqCodeRelease(const char*) {
  return 1;
}
void TqCodeFree(char* code) {
  // The code comes from strdup(), so it must go back through free() and not delete.
  std::free(code);
}

// The first three arguments have no influence. A valid text gives 1 or 0 through the same return
// value as the error codes.
int32_t TqEvaluateRelation(int32_t, int32_t, int32_t, const int32_t dimensions[3][3],
                           const char* code) {
  if (!dimensions || !code) return TQ_NULL_POINTER;
  return guarded([&]() {
    const geos::Matrix matrix = from_dimensions(dimensions);
    const int result = RelationText(code).evaluate(&matrix);
    return result < 0 ? TQ_RELATION_SYNTAX : result;
  });
}

// The relation is worked out before the text is read, so a bad text is noticed only afterwards.
// `result` is set only when there is an answer.
int32_t TqShapeRelation(const GX_SHAPE* first, const GX_SHAPE* second, int32_t, const char* text,
                        int32_t* result) {
  if (!text || !result) return TQ_NULL_POINTER;
  int32_t dimensions[3][3], mask = 0;
  if (int32_t code = TqShapeFindRelation(first, second, dimensions, &mask)) return code;
  const int32_t answer = TqEvaluateRelation(0, 0, mask, dimensions, text);
  if (answer < 0) return answer;
  *result = answer;
  return 0;
}

// 0 means that the shape fits the filter, and TQ_NOT_RELATED that it doesn't. The first call that
// gets as far as prepare() stores its work in the record for later ones.
int32_t TqsSrchComp(TQ_SEARCH* search_record, const GX_SHAPE* shape, int32_t method, int32_t* mask,
                    int32_t dimensions[3][3]) {
  if (!search_record || !search_record->filter || !shape) return TQ_NULL_SHAPE;
  if (int32_t code = check_source(search_record->filter)) return code;
  if (int32_t code = check_source(shape)) return code;
  if (method == TQ_SM_CBM) {
    int32_t own_mask = 0;
    // A caller who wants no mask may pass null, while the dimensions are required for this method.
    return TqShapeFindRelation(search_record->filter, shape, dimensions, mask ? mask : &own_mask);
  }
  if (method < TQ_SM_CP || method > TQ_SM_IDENTICAL || method == 14) return TQ_BAD_METHOD;
  // Empty shapes fit no method here; this also ensures that search() finds a first point to look
  // at.
  if (TqShapeIsNil(search_record->filter) || TqShapeIsNil(shape)) return TQ_NOT_RELATED;
  return guarded([&]() {
    Filter* filter = prepare(search_record);
    return search(*filter, *search_record->filter, *shape, method) ? 0 : TQ_NOT_RELATED;
  });
}

// For a shape strictly within a rectangular filter the method alone decides, so a caller who knows
// that much needs no test of the points.
int32_t TqsHoldsWithin(int32_t method) {
  return holds_inside(method);
}

// Frees only what was prepared, not the record or its filter. The pointer is cleared, so calling
// it twice does no harm and a later search prepares anew.
void TqsSrchFree(TQ_SEARCH* search_record) {
  if (!search_record) return;
  delete static_cast<Filter*>(search_record->prepared);
  search_record->prepared = nullptr;
}

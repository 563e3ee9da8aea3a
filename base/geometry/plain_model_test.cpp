// Relations, search methods and areas that are built, for random shapes on a small grid: their
// lines cross themselves, run along each other and meet in corners all the time.
#include "base/geometry/plain_model.h"

#include <map>
#include <random>

#include "base/geometry/test_shapes.h"

namespace kob::shape::plain {
namespace {

// One shape in two forms: the plain model reads the drawing, the library the shape made from its
// text.
struct Drawn {
  Drawing drawing;
  TestShape shape;
};

// Places on the grid are whole numbers, so the casts lose nothing. An empty text marks the first
// point: two points become "(0 1, 2 3)".
std::string text_of(const Line& line) {
  std::string text;
  for (const GX_POINT& p : line) {
    text += (text.empty() ? "(" : ", ") + std::to_string(static_cast<int>(p.x)) + " " +
            std::to_string(static_cast<int>(p.y));
  }
  return text + ")";
}
std::string text_of(const Drawing& drawing) {
  // Indexed by dimension. Each point is a line of its own, which gives "MULTIPOINT ((1 2), (3
  // 4))".
  constexpr const char* kNames[] = {"MULTIPOINT (", "MULTILINESTRING (", "POLYGON ("};
  std::string text = kNames[drawing.dimension];
  for (size_t i = 0; i < drawing.lines.size(); ++i)
    text += (i ? ", " : "") + text_of(drawing.lines[i]);
  return text + ")";
}

class Random {
 public:
  int below(int end) { return std::uniform_int_distribution<int>(0, end - 1)(random_); }
  GX_POINT place() { return {double(below(8)), double(below(8))}; }
  // Only neighbours are kept apart, so that a line may return to a former point or run back over
  // itself. Closing adds one point more than asked for.
  Line line(int points, bool is_closed) {
    Line line;
    while (static_cast<int>(line.size()) < points) {
      const GX_POINT next = place();
      if (line.empty() || !same(line.back(), next)) line.push_back(next);
    }
    if (is_closed) line.push_back(line.front());
    return line;
  }
  Drawing drawing() {
    // One drawing in seven is of points; the others are lines or areas, equally often.
    Drawing d{below(7) == 0 ? 0 : 1 + below(2), {}};
    const int count = 1 + below(3);
    for (int i = 0; i < count; ++i) {
      if (d.dimension == 0) d.lines.push_back({place()});
      if (d.dimension == 1) d.lines.push_back(line(2 + below(4), below(4) == 0));
      if (d.dimension == 2) d.lines.push_back(line(3 + below(3), true));
    }
    return d;
  }

 private:
  // The seed is fixed and each test starts its own generator, so a failure comes again and does
  // not depend on the order of tests.
  std::mt19937 random_{28};
};

std::vector<Drawn> draw(int count) {
  Random random;
  std::vector<Drawn> all;
  // What the library refuses as a shape is dropped and drawn anew, so that exactly `count` pairs
  // come back.
  while (static_cast<int>(all.size()) < count) {
    Drawn next{random.drawing(), empty(1)};
    if (TqShapeFromText(0, text_of(next.drawing).c_str(), nullptr, next.shape.get()) == 0)
      all.push_back(std::move(next));
  }
  return all;
}

// Do lines or borders meet in a place that no piece in common reaches, and where none ends?
bool cross(const Drawing& a, const Drawing& b) {
  Drawing first = a, second = b;
  if (a.dimension == 0 || b.dimension == 0) return false;
  // Taken as lines, borders have their own places within. A closed ring counts its first and last
  // point together, an even number, and so has no end.
  first.dimension = second.dimension = 1;
  const std::vector<Segment> segments = both(a, b);
  const std::vector<GX_POINT> nodes = nodes_of(segments);
  std::vector<GX_POINT> reached;
  for_each_piece(segments, nodes, [&](const GX_POINT& p, const GX_POINT& q) {
    const GX_POINT middle{(p.x + q.x) / 2, (p.y + q.y) / 2};
    // A piece whose middle lies within both is common to them. Its two ends are where they join or
    // part, which is no crossing.
    if (place_of(middle, first) == 0 && place_of(middle, second) == 0)
      reached.insert(reached.end(), {p, q});
  });
  return std::ranges::any_of(nodes, [&](const GX_POINT& p) {
    return place_of(p, first) == 0 && place_of(p, second) == 0 &&
           std::ranges::none_of(reached, [&](const GX_POINT& r) { return same(p, r); });
  });
}

// 'F' wants an empty cell, '*' takes anything, and any other sign wants a filled cell of whatever
// dimension.
bool matches(const std::string& cells, const std::string& pattern) {
  for (size_t i = 0; i < 9; ++i)
    if (pattern[i] != '*' && (cells[i] == 'F') != (pattern[i] == 'F')) return false;
  return true;
}

TEST(PlainModel, AgreesInRelationsAndSearches) {
  // Cells run by place in a, then by place in b: within, boundary, outside. TQ_SM_PC wants cells 2
  // and 5 empty, so nothing of a lies outside b; the _NO_ET forms also want cell 4 empty, where
  // boundaries meet.
  const std::map<int32_t, std::string> kPatterns = {
      {TQ_SM_AI, "T********"},       {TQ_SM_AI_NO_ET, "T***F****"}, {TQ_SM_PC, "T*F**F***"},
      {TQ_SM_SC, "T*****FF*"},       {TQ_SM_PC_NO_ET, "T*F*FF***"}, {TQ_SM_SC_NO_ET, "T***F*FF*"},
      {TQ_SM_IDENTICAL, "T*F**FFF*"}};
  // Fifty shapes make 2500 ordered pairs, each shape with itself among them.
  const std::vector<Drawn> all = draw(50);
  for (const Drawn& a : all) {
    // One search for a serves all shapes b and is freed after the last.
    TQ_SEARCH search{a.shape.get(), nullptr};
    for (const Drawn& b : all) {
      const std::string cells = matrix(a.drawing, b.drawing);
      int32_t dimensions[3][3], mask = 0;
      ASSERT_EQ(TqShapeFindRelation(a.shape.get(), b.shape.get(), dimensions, &mask), 0);
      std::string found;
      for (const auto& row : dimensions)
        for (const int32_t cell : row) found += cell < 0 ? 'F' : static_cast<char>('0' + cell);
      const std::string pair = text_of(a.drawing) + " " + text_of(b.drawing);
      // Stops at the first difference, since the expectations below are mostly read from the same
      // cells.
      ASSERT_EQ(found, cells) << pair;
      EXPECT_EQ(TqShapeIsContaining(a.shape.get(), b.shape.get()), matches(cells, "T*****FF*"));
      EXPECT_EQ(TqShapeIsDisjoint(a.shape.get(), b.shape.get()), matches(cells, "FF*FF****"));

      const auto holds = [&](int32_t method) {
        return TqsSrchComp(&search, b.shape.get(), method, nullptr, nullptr) == 0;
      };
      for (const auto& [method, pattern] : kPatterns)
        EXPECT_EQ(holds(method), matches(cells, pattern)) << method << " " << pair;
      EXPECT_EQ(holds(TQ_SM_ET_OR_AI), !matches(cells, "FF*FF****")) << pair;
      EXPECT_EQ(holds(TQ_SM_LCROSS), cross(a.drawing, b.drawing)) << pair;
      Drawing first = a.drawing, second = b.drawing;
      // Areas become their rings. Cell 0 is then '1' only where lines run along each other; a mere
      // crossing leaves '0', and points never get beyond that.
      first.dimension = std::min(first.dimension, 1);
      second.dimension = std::min(second.dimension, 1);
      EXPECT_EQ(holds(TQ_SM_COMMON), matrix(first, second)[0] == '1') << pair;
    }
    TqsSrchFree(&search);
  }
}

// What lies within a closed line is a hole in it, what lies in the hole an area, and so on.
double built_area(const std::vector<Line>& rings) {
  const Drawing drawing{1, rings};
  const std::vector<Segment> segments = drawing.segments();
  struct Field {
    std::vector<bool> within;
    double size;
  };
  std::vector<Field> fields;
  for_each_field(segments, nodes_of(segments), [&](const GX_POINT& place, double size) {
    Field field{{}, size};
    // A ring holds a field when it runs around it at all, in either direction; turns that cancel
    // out leave it outside.
    for (const Line& ring : rings) field.within.push_back(winding(ring, place) != 0);
    fields.push_back(field);
  });
  // The longest chain of rings around ring i, each holding all its fields and at least one more.
  // That strictness keeps a ring from being its own parent, or two equal rings each other's, so
  // the recursion ends.
  const std::function<int(size_t)> depth_of = [&](size_t i) {
    int depth = 0;
    for (size_t j = 0; j < rings.size(); ++j) {
      bool is_covered = true, is_smaller = false;
      for (const Field& f : fields) {
        is_covered &= !f.within[i] || f.within[j];
        is_smaller |= f.within[j] && !f.within[i];
      }
      if (is_covered && is_smaller) depth = std::max(depth, depth_of(j) + 1);
    }
    return depth;
  };
  double area = 0;
  for (const Field& f : fields) {
    // The deepest ring around a field decides, and -1 means there is none. With a square of side 2
    // in one of side 6, the inner field has depth 1 and is left out: 36 - 4 = 32.
    int deepest = -1;
    for (size_t i = 0; i < rings.size(); ++i)
      if (f.within[i]) deepest = std::max(deepest, depth_of(i));
    if (deepest >= 0 && deepest % 2 == 0) area += f.size;
  }
  return area;
}

TEST(PlainModel, AgreesInTheAreasThatClosedLinesBuild) {
  Random random;
  for (int round = 0; round < 600; ++round) {
    Drawing lines{1, {}};
    const int count = 1 + random.below(4);
    for (int i = 0; i < count; ++i) lines.lines.push_back(random.line(3 + random.below(3), true));
    const TestShape made = empty(1e6), built = empty(1e6);
    ASSERT_EQ(TqShapeFromText(0, text_of(lines).c_str(), nullptr, made.get()), 0);
    ASSERT_EQ(TqShapeBuild(made.get(), TQ_BUILD_FROM_ALL_RINGS, 1, 0, built.get()), 0);
    // Stays 0 when nothing was built, as for lines that only fold back on themselves; the plain
    // model must then find no area either.
    double area = 0;
    if (!TqShapeIsNil(built.get())) {
      EXPECT_EQ(TqShapeTest(built.get(), nullptr), 0) << text_of(lines);
      TqShapeGetArea(built.get(), 0, &area);
    }
    ASSERT_NEAR(area, built_area(lines.lines), 1e-3) << text_of(lines) << shape::text_of(built);
  }
}

}  // namespace
}  // namespace kob::shape::plain

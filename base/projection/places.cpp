// Where the plane of a projected system has places of the earth.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/projection/definition.h"
#include "base/projection/making.h"

namespace kob::projection {
namespace {

constexpr double kKilometre = 1000, kRadians = M_PI / 180;

// Places on the way around a box.
std::vector<GX_POINT> border_of(const GX_ENVELOPE& box) {
  constexpr int kParts = 16;  // of a side
  const GX_POINT corners[] = {{box.minx, box.miny},
                              {box.maxx, box.miny},
                              {box.maxx, box.maxy},
                              {box.minx, box.maxy},
                              {box.minx, box.miny}};
  std::vector<GX_POINT> border;
  for (const GX_POINT* corner = corners; corner != std::end(corners) - 1; ++corner)
    for (int i = 0; i < kParts; ++i) {
      const double part = static_cast<double>(i) / kParts;
      border.push_back(
          {std::lerp(corner[0].x, corner[1].x, part), std::lerp(corner[0].y, corner[1].y, part)});
    }
  return border;
}

// Places all over a box.
std::vector<GX_POINT> grid_of(const GX_ENVELOPE& box) {
  constexpr int kParts = 16;  // of a side
  std::vector<GX_POINT> places;
  for (int i = 0; i <= kParts; ++i)
    for (int j = 0; j <= kParts; ++j)
      places.push_back({std::lerp(box.minx, box.maxx, static_cast<double>(i) / kParts),
                        std::lerp(box.miny, box.maxy, static_cast<double>(j) / kParts)});
  return places;
}

GX_ENVELOPE box_of(const std::vector<GX_POINT>& points) {
  const auto [left, right] = std::ranges::minmax(points, {}, &GX_POINT::x);
  const auto [low, high] = std::ranges::minmax(points, {}, &GX_POINT::y);
  return {left.x, low.y, right.x, high.y};
}

class Plane {
 public:
  explicit Plane(const Definition& system) : system_(system), earth_(*system.base->definition) {}

  double metres() const { return system_.unit.factor; }

  // Does the way to the earth lead back from everywhere around the box, and around neither a pole
  // nor, unless that is asked for, over the line where longitudes begin again?
  bool is_whole(const GX_ENVELOPE& box, bool goes_on = false) const {
    const std::vector<GX_POINT> border = border_of(box);
    std::vector<GX_POINT> there = border;
    if (transform(system_, earth_, nullptr, true, there.size(), there.data(), nullptr))
      return false;
    const double quarter = M_PI / 2 / earth_.unit.factor;
    double around = 0;
    for (size_t i = 0; i < there.size(); ++i) {
      const double way = there[(i + 1) % there.size()].x - there[i].x,
                   short_way = std::remainder(way, 4 * quarter);
      if (!(std::abs(goes_on ? short_way : way) < quarter)) return false;
      around += short_way;
    }
    if (std::abs(around) > quarter) return false;
    if (transform(earth_, system_, nullptr, true, there.size(), there.data(), nullptr))
      return false;
    for (size_t i = 0; i < there.size(); ++i)
      if (!(std::hypot(there[i].x - border[i].x, there[i].y - border[i].y) * metres() < 1))
        return false;
    return true;
  }

  // Does the way to the earth lead back from all over the box? Then it leads to no place twice.
  bool leads_back(const GX_ENVELOPE& box) const {
    std::vector<GX_POINT> here = grid_of(box), there = here;
    if (transform(system_, earth_, nullptr, true, there.size(), there.data(), nullptr) ||
        transform(earth_, system_, nullptr, true, there.size(), there.data(), nullptr))
      return false;
    for (size_t i = 0; i < there.size(); ++i)
      if (!(std::hypot(there[i].x - here[i].x, there[i].y - here[i].y) * metres() < 1))
        return false;
    return true;
  }

  // The box around an area in degrees, which may reach over the 180th meridian.
  std::optional<GX_ENVELOPE> box_around(GX_ENVELOPE area) const {
    if (area.maxx < area.minx) area.maxx += 360;
    std::vector<GX_POINT> border = border_of(area);
    const double degree = kRadians / earth_.unit.factor;
    for (GX_POINT& place : border) place = {place.x * degree, place.y * degree};
    if (transform(earth_, system_, nullptr, true, border.size(), border.data(), nullptr))
      return std::nullopt;
    return box_of(border);
  }

  // In radians. Longitudes are those at half the height: near poles there are more of them, which
  // elsewhere lie almost infinitely far away.
  GX_ENVELOPE on_earth(const GX_ENVELOPE& box) const {
    const double middle = std::midpoint(box.miny, box.maxy), unit = earth_.unit.factor;
    std::vector<GX_POINT> points = border_of(box);
    points.insert(
        points.end(),
        {{std::midpoint(box.minx, box.maxx), middle}, {box.minx, middle}, {box.maxx, middle}});
    transform(system_, earth_, nullptr, true, points.size(), points.data(), nullptr);
    const double centre = points.end()[-3].x;
    for (GX_POINT& point : points)
      point.x = centre + std::remainder(point.x - centre, 2 * M_PI / unit);
    const GX_ENVELOPE all = box_of(points);
    const double left = points.end()[-2].x, right = points.back().x;
    return {left * unit, all.miny * unit, right * unit, all.maxy * unit};
  }

  // What lies around the false origin.
  GX_ENVELOPE box_of_origin() const {
    const auto [x, y] = false_origin(system_);
    const double size = 500 * kKilometre / metres();
    return {x - size, y - size, x + size, y + size};
  }

 private:
  const Definition &system_, &earth_;
};

// In degrees. Older forms of a system's text don't name it, but often the code that has it.
std::optional<GX_ENVELOPE> area_of_use(const Definition& system) {
  const Making making;
  const Object object = parse(system.text);
  if (!object) return std::nullopt;
  GX_ENVELOPE area{};
  const auto ask = [&](const PJ* asked) {
    return asked &&
           proj_get_area_of_use(context(), asked, &area.minx, &area.miny, &area.maxx, &area.maxy,
                                nullptr) &&
           area.minx >= -180 && area.miny >= -90;  // -1000 when it is not known
  };
  if (ask(object.get())) return area;
  const char* authority = proj_get_id_auth_name(object.get(), 0);
  const char* code = proj_get_id_code(object.get(), 0);
  if (!authority || !code) return std::nullopt;
  const Object known(
      proj_create_from_database(context(), authority, code, PJ_CATEGORY_CRS, false, nullptr));
  return ask(known.get()) ? std::optional(area) : std::nullopt;
}

// What a system is made for.
std::optional<GX_ENVELOPE> first_box(const Plane& plane, const Definition& system) {
  const auto area = area_of_use(system);
  return area ? plane.box_around(*area) : plane.box_of_origin();
}

// People keep neighbouring countries in their own system, too, so the box grows to all sides as far
// as it stays good.
template <class IsGood>
GX_ENVELOPE grown(const Plane& plane, GX_ENVELOPE box, IsGood&& is_good) {
  const auto grow = [&](double by) {
    for (const auto& [side, way] : {std::pair{&GX_ENVELOPE::minx, -by},
                                    {&GX_ENVELOPE::miny, -by},
                                    {&GX_ENVELOPE::maxx, by},
                                    {&GX_ENVELOPE::maxy, by}}) {
      GX_ENVELOPE wider = box;
      wider.*side += way;
      if (is_good(wider)) box = wider;
    }
  };
  // By turns: a side that went far at once would keep the others from growing.
  constexpr int kMostSteps = 16;
  const double step = 500 * kKilometre / plane.metres();
  for (int i = 0; i < kMostSteps; ++i) grow(step);
  for (const double part : {0.5, 0.25, 0.125}) grow(step * part);
  return box;
}

std::optional<Places> find_places(const Definition& system, bool goes_on) {
  const Plane plane(system);
  const auto start = first_box(plane, system);
  if (!start || !plane.is_whole(*start, goes_on)) return std::nullopt;
  const GX_ENVELOPE places =
      grown(plane, *start, [&](const GX_ENVELOPE& box) { return plane.is_whole(box, goes_on); });
  return Places{places, plane.on_earth(places)};
}

std::optional<GX_ENVELOPE> find_chart(const Definition& system) {
  const Plane plane(system);
  const auto start = first_box(plane, system);
  if (!start) return std::nullopt;
  const auto leads_back = [&](const GX_ENVELOPE& box) { return plane.leads_back(box); };
  // An area may end where its map does, and the box around it beyond.
  for (const double part : {0.0, 1e-9, 0.1, 0.25}) {
    const double x = part * (start->maxx - start->minx), y = part * (start->maxy - start->miny);
    const GX_ENVELOPE box{start->minx + x, start->miny + y, start->maxx - x, start->maxy - y};
    if (leads_back(box)) return grown(plane, box, leads_back);
  }
  return std::nullopt;
}

}  // namespace

GX_POINT false_origin(const Definition& system) {
  const double reach = 4e7 / system.unit.factor;  // from the plane's corner
  return {system.plane.falsex + reach, system.plane.falsey + reach};
}

}  // namespace kob::projection

int32_t ku_projcs_places(const KU_COORDSYS* projcs, GX_ENVELOPE* places, GX_ENVELOPE* on_earth) {
  using namespace kob::projection;
  if (!ku_projcs_p(projcs)) return 0;
  const Definition& system = *projcs->definition;
  if (!system.base) return 0;
  try {
    std::call_once(system.places_are_known, [&] { system.places = find_places(system, false); });
  } catch (const std::exception&) {
    return 0;
  }
  if (!system.places) return 0;
  if (places) *places = system.places->in_plane;
  if (on_earth) *on_earth = system.places->on_earth;
  return 1;
}

int32_t ku_projcs_reach(const KU_COORDSYS* projcs, GX_ENVELOPE* on_earth) {
  using namespace kob::projection;
  if (!ku_projcs_p(projcs) || !projcs->definition->base) return 0;
  const Definition& system = *projcs->definition;
  try {
    std::call_once(system.reach_is_known, [&] { system.reach = find_places(system, true); });
  } catch (const std::exception&) {
    return 0;
  }
  if (system.reach) *on_earth = system.reach->on_earth;
  return system.reach.has_value();
}

int32_t ku_coordsys_chart(const KU_COORDSYS* system, GX_ENVELOPE* chart) {
  using namespace kob::projection;
  if (ku_geogcs_p(system)) {
    const double quarter = M_PI / 2 / ku_unit_factor(ku_geogcs_unit(system));
    *chart = {-2 * quarter, -quarter, 2 * quarter, quarter};
    return 1;
  }
  if (!ku_projcs_p(system) || !system->definition->base) return 0;
  const Definition& definition = *system->definition;
  try {
    std::call_once(definition.chart_is_known, [&] { definition.chart = find_chart(definition); });
  } catch (const std::exception&) {
    return 0;
  }
  if (definition.chart) *chart = *definition.chart;
  return definition.chart.has_value();
}

int32_t ku_projcs_fills(const KU_COORDSYS* projcs, const GX_ENVELOPE* box) {
  using namespace kob::projection;
  if (!ku_projcs_p(projcs) || !projcs->definition->base) return 0;
  try {
    return Plane(*projcs->definition).leads_back(*box);
  } catch (const std::exception&) {
    return 0;
  }
}

// Areas with real outlines: the example's countries, whose borders meet, and small areas over them.
#include <geos_c.h>

#include <cmath>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "bench/bench.h"

namespace {

using kob::bench::amount;
using kob::bench::compare;

// Makes a reference with the given units to a degree or a metre. The origin, -400 for degrees and
// -4e7 for metres, lies below the smallest coordinate of either system. The caller owns the
// result.
GX_COORDREF* reference(double units, int32_t system) {
  GX_COORDREF* made = nullptr;
  TqCoordRefCreate(&made);
  TqCoordRefSetPrecision(made, 64);
  TqCoordRefSetXY(made, system == 4326 ? -400 : -4e7, system == 4326 ? -400 : -4e7, units);
  TqCoordRefSetById(made, system);
  return made;
}

// One outline in both libraries, made from the same text.
struct Area {
  GX_SHAPE* ours;
  GEOSGeometry* theirs;
};

class Areas {
 public:
  void add(const std::string& text) {
    GX_SHAPE* shape = nullptr;
    TqShapeCreate(degrees_, &shape);
    // A text that the library does not take adds nothing for GEOS either, so both sides always
    // work through the same list.
    if (TqShapeFromText(0, text.c_str(), nullptr, shape) == 0) {
      all.push_back({shape, GEOSWKTReader_read(reader_, text.c_str())});
    }
  }
  std::vector<Area> all;

 private:
  // All shapes of this list share this reference, and move() and make() get at it through the
  // shapes.
  GX_COORDREF* degrees_ = reference(1e9, 4326);
  GEOSWKTReader* reader_ = GEOSWKTReader_create();
};

// A ring around (x, y) whose corners lie at 0.8 to 1 times size from the middle. The angle only
// grows, so the ring does not cross itself. The generator is the caller's and moves on, so the
// next star differs.
std::string star(double x, double y, double size, int corners, std::mt19937& random) {
  std::string text = "POLYGON ((", first;
  for (int i = 0; i < corners; ++i) {
    const double angle = 2 * M_PI * i / corners;
    const double radius = size * std::uniform_real_distribution<double>(0.8, 1)(random);
    const std::string at = std::to_string(x + radius * std::cos(angle)) + " " +
                           std::to_string(y + radius * std::sin(angle));
    // The radius is random and cannot be computed a second time, so the first corner is kept as
    // text to close the ring with.
    if (i == 0) first = at;
    text += at + ", ";
  }
  return text + first + "))";
}

// A question about all pairs of countries.
void ask_pairs(const char* name, const Areas& countries,
               int32_t (*ours)(const GX_SHAPE*, const GX_SHAPE*),
               char (*theirs)(const GEOSGeometry*, const GEOSGeometry*)) {
  // Goes through ordered pairs, an area with itself among them: 10 countries make 100 questions.
  // Both sides run through this same loop.
  const auto pairs = [&](auto&& ask) {
    int yes = 0;
    for (const Area& a : countries.all) {
      for (const Area& b : countries.all) yes += ask(a, b);
    }
    kob::bench::keep(yes);
  };
  compare(
      name, "GEOS",
      [&] { pairs([&](const Area& a, const Area& b) { return ours(a.ours, b.ours); }); },
      [&] { pairs([&](const Area& a, const Area& b) { return theirs(a.theirs, b.theirs); }); });
}

// Asks how each country relates to all countries and all small areas. GEOS answers the same
// question whatever the method is, so its time is a yardstick and not the same work.
void search(const char* name, int32_t method, const Areas& countries, const Areas& small) {
  compare(
      name, "GEOS prepared intersects",
      [&] {
        int found = 0;
        for (const Area& country : countries.all) {
          // Kept for all areas that one country is compared with, as the prepared geometry is on
          // the other side. What is worked out about the country can then be used again.
          TQ_SEARCH search{country.ours, nullptr};
          for (const Areas* areas : {&countries, &small}) {
            for (const Area& area : areas->all) {
              // A result of 0 counts as found.
              found += TqsSrchComp(&search, area.ours, method, nullptr, nullptr) == 0;
            }
          }
          // Frees what the search has gathered, not the country, which later searches still use.
          TqsSrchFree(&search);
        }
        kob::bench::keep(found);
      },
      [&] {
        int found = 0;
        for (const Area& country : countries.all) {
          const GEOSPreparedGeometry* prepared = GEOSPrepare(country.theirs);
          for (const Areas* areas : {&countries, &small}) {
            for (const Area& area : areas->all)
              found += GEOSPreparedIntersects(prepared, area.theirs);
          }
          GEOSPreparedGeom_destroy(prepared);
        }
        kob::bench::keep(found);
      },
      3);
}

// Cuts all areas to the window w. One target takes every result in turn, whereas GEOS makes a new
// geometry each time, which has to be destroyed.
void clip(const char* name, const GX_ENVELOPE& w, const Areas& areas) {
  GX_SHAPE* target = nullptr;
  TqShapeCreate(nullptr, &target);
  compare(
      name, "GEOS",
      [&] {
        for (const Area& area : areas.all) TqShapeClip(area.ours, &w, target);
      },
      [&] {
        for (const Area& area : areas.all) {
          GEOSGeom_destroy(GEOSClipByRect(area.theirs, w.minx, w.miny, w.maxx, w.maxy));
        }
      });
  TqShapeFree(target);
}

// Areas in another reference, beside the same system with nothing but PROJ's work and a test.
void move(const Areas& areas) {
  GX_COORDREF* metres = reference(10000, 3857);
  GX_SHAPE* target = nullptr;
  TqShapeCreate(metres, &target);
  KU_COORDSYS *from = nullptr, *to = nullptr;
  // Taken from the first area, so the list must not be empty. The others share its reference.
  TqCoordRefGetCoordSys(areas.all[0].ours->coordref, &from);
  TqCoordRefGetCoordSys(metres, &to);
  compare(
      "outlines moved", "PROJ and a test by GEOS",
      [&] {
        for (const Area& area : areas.all) {
          TqShapeChangeCoordRef(area.ours, metres, nullptr, target);
        }
      },
      [&] {
        std::vector<GX_POINT> points;
        for (const Area& area : areas.all) {
          // Filled again for each area because the transformation writes its results over the
          // points. Only their number matters here, so all are the same place.
          points.assign(area.ours->num_points, {-60.5, -20.5});
          ku_transform(from, to, nullptr, 1, area.ours->num_points, points.data(), nullptr);
          kob::bench::keep(GEOSisValid(area.theirs));
        }
      });
  TqShapeFree(target);
}

// Times building a polygon from points that are already there, with the checks that this includes.
void make(int corners) {
  std::mt19937 random(2);
  Areas areas;
  areas.add(star(0, 0, 50, corners, random));
  const GX_SHAPE* area = areas.all[0].ours;
  std::vector<GX_POINT> points(area->num_points);
  // Reads the points back from the finished shape, so that the timed calls build the very outline
  // that GEOS tests.
  TqShapeGetPoints(area, 0, 0, nullptr, points.data(), nullptr, nullptr);
  GX_SHAPE* target = nullptr;
  TqShapeCreate(area->coordref, &target);
  // Keeps the corners per round alike: 40 corners give 5000 repeats and 10'000 give 20, before
  // amount() is applied.
  const int rounds = amount(200'000 / corners);
  compare(("outlines of " + std::to_string(corners) + " corners made").c_str(),
          "their test by GEOS",
          [&] {
            for (int i = 0; i < rounds; ++i) {
              TqShapeGeneratePolygon(area->num_points, 1, nullptr, points.data(), nullptr, nullptr,
                                     target);
            }
          },
          [&] {
            for (int i = 0; i < rounds; ++i) kob::bench::keep(GEOSisValid(areas.all[0].theirs));
          });
  TqShapeFree(target);
}

}  // namespace

int main() {
  // Has to come before the lists, whose members create GEOS readers as soon as they are made.
  initGEOS(nullptr, nullptr);
  Areas countries, small;
  std::ifstream file("examples/data/countries.txt");
  // The outline is what follows the last tab of a line. Without a tab, rfind() gives npos, the sum
  // wraps to 0, and the whole line is taken.
  for (std::string line; std::getline(file, line);)
    countries.add(line.substr(line.rfind('\t') + 1));
  if (countries.all.empty()) return std::puts("no examples/data/countries.txt here"), 1;
  // A fixed seed, so that every run works on the same areas.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> x(-80, -35), y(-55, 12);
  for (int i = 0; i < amount(5000); ++i) small.add(star(x(random), y(random), 0.3, 12, random));

  ask_pairs("outlines contain", countries, TqShapeIsContaining, GEOSContains);
  ask_pairs("outlines within", countries, TqShapeIsWithin, GEOSWithin);
  ask_pairs("outlines equal", countries, TqShapeIsEqual, GEOSEquals);
  search("outlines AI", TQ_SM_AI, countries, small);
  search("outlines AI_NO_ET", TQ_SM_AI_NO_ET, countries, small);
  search("outlines SC_NO_ET", TQ_SM_SC_NO_ET, countries, small);
  search("outlines IDENTICAL", TQ_SM_IDENTICAL, countries, small);
  search("outlines LCROSS", TQ_SM_LCROSS, countries, small);
  search("outlines COMMON", TQ_SM_COMMON, countries, small);
  search("outlines CP_OR_LCROSS", TQ_SM_CP_OR_LCROSS, countries, small);
  // The small areas reach at most 0.3 beyond their middles, which lie between -80 and -35 by -55
  // and 12. The first window therefore holds all of them, the second cuts through their midst, and
  // the third, from 0 on, holds none.
  clip("outlines clipped, all inside", {-180, -90, 180, 90}, small);
  clip("outlines clipped, some", {-60, -30, -50, 0}, small);
  clip("outlines clipped, none", {0, 0, 10, 10}, small);
  move(small);
  move(countries);
  for (const int corners : {40, 1000, 10000}) make(corners);
}

// What an object of the projection library is made of: a definition that never changes and that all
// copies share, so that copying, comparing and passing one to another thread cost next to nothing.
// PROJ's own objects belong to one thread; each thread makes them from the definition's text when
// it has points to move.
#ifndef KOB_BASE_PROJECTION_DEFINITION_H_
#define KOB_BASE_PROJECTION_DEFINITION_H_

#include <proj.h>

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/projection/ku.h"

namespace kob::projection {

// The first word of every object. A caller may ask any of them what it is.
enum Kind : uint32_t {
  kGeographic = 0x4b550001,
  kProjected,
  kVertical,
  kTransformation,
  kUnit,
  kDatum,
  kSpheroid,
  kAuthority
};

struct Definition;
using Shared = std::shared_ptr<const Definition>;

// PROJ's context and objects of the calling thread. It asks no network, and opens no file outside
// of PROJ's own folders: descriptions come from strangers, and may name any.
PJ_CONTEXT* context();
struct Destroy {
  void operator()(PJ* object) const { proj_destroy(object); }
};
using Object = std::unique_ptr<PJ, Destroy>;

// Has it PROJ's database by now? Without that PROJ makes what it can: it knows no codes, and leaves
// out what leads from one datum to another, by up to some hundred metres.
bool has_database();
// What can't be made though PROJ has it may have lacked memory. That is believed for some seconds,
// since PROJ looks long for names that it doesn't know, and some ask for each row.
class Believed {
 public:
  bool is_over() const { return std::chrono::steady_clock::now() > end_; }

 private:
  std::chrono::steady_clock::time_point end_ =
      std::chrono::steady_clock::now() + std::chrono::seconds(10);
};

// Null for a text that is none. Many programs let a system bring a way to WGS 84 along that moves
// nothing; what is read is then the system itself.
Object parse(const std::string& text);

}  // namespace kob::projection

struct KU_OBJECT {
  kob::projection::Kind kind;
  kob::projection::Shared definition;
};
struct KU_COORDSYS : KU_OBJECT {};
struct KU_VERTCS : KU_OBJECT {};
struct KU_GEOGTRAN : KU_OBJECT {};

struct KU_UNIT {
  kob::projection::Kind kind = kob::projection::kUnit;
  double factor = 1;
};
struct KU_SPHEROID {
  kob::projection::Kind kind = kob::projection::kSpheroid;
  double axis = 0, flattening = 0;
};
struct KU_DATUM {
  kob::projection::Kind kind = kob::projection::kDatum;
  KU_SPHEROID spheroid;
};
struct KU_AUTHORITY {
  kob::projection::Kind kind = kob::projection::kAuthority;
  int32_t code = 0;
};

namespace kob::projection {

struct Places {
  GX_ENVELOPE in_plane, on_earth;
};

struct Definition {
  Kind kind;
  int32_t code = 0;  // by which the factory made it
  std::string name;
  std::string text;        // on one line, read back into an equal object
  std::string short_text;  // without authorities, for narrow places
  KU_AUTHORITY authority;
  KU_UNIT unit;
  KU_DATUM datum;
  std::unique_ptr<KU_COORDSYS> base;  // the geographic system of a projected one
  KU_PCSINFO plane{};
  std::unique_ptr<KU_COORDSYS> source, target;  // of a transformation
  // Found when somebody asks (places.cpp): most never do.
  mutable std::once_flag places_are_known, reach_is_known, chart_is_known;
  mutable std::optional<Places> places, reach;
  mutable std::optional<GX_ENVELOPE> chart;
};

// Of a projected system. A map of the world has its middle there.
GX_POINT false_origin(const Definition& system);

// Moves points with pipelines that the thread keeps for the next call. -1 when a point leads
// nowhere. Throws std::bad_alloc for want of memory, of descriptors or of PROJ's database: another
// time all may go well.
int32_t transform(const Definition& from, const Definition& to, const Definition* transformation,
                  bool forward, size_t count, GX_POINT* points, double* z);

}  // namespace kob::projection

#endif  // KOB_BASE_PROJECTION_DEFINITION_H_

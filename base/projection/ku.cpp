/*
 * Makes coordinate systems, vertical systems and transformations from codes or texts by way of
 * PROJ, and answers questions about them through plain functions. A request goes through the cache
 * to define(), which reads out of a PROJ object what later calls need; give() then checks the kind
 * and hands the caller a small object that shares the definition. PROJ's objects stay with the
 * context of their thread, while definitions pass between threads. Functions that make or compare
 * objects go through guarded(), which turns an exception into null or zero. The geodesic and area
 * functions near the end work on bare numbers and need no such objects.
 */
#include "base/projection/ku.h"

#include <geodesic.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/projection/definition.h"
#include "base/projection/making.h"
#include "base/projection/own_files.h"
#include "base/thread/at_fork.h"
#include "base/thread/kept_by_thread.h"

namespace kob::projection {

// Takes the inner system out of a bound one if its way to WGS 84 is a shift of seven zeros. A way
// without such values, for instance one by a grid, does move points, so that system stays bound.
static Object without_idle_way(Object object) {
  if (!object || proj_get_type(object.get()) != PJ_TYPE_BOUND_CRS) return object;
  const Object way(proj_crs_get_coordoperation(context(), object.get()));
  double shift[7] = {};
  const bool is_shift =
      way && proj_coordoperation_get_towgs84_values(context(), way.get(), shift, 7, false);
  if (!is_shift || std::ranges::any_of(shift, [](double value) { return value != 0; })) {
    return object;
  }
  return Object(proj_get_source_crs(context(), object.get()));
}

Object parse(const std::string& text) {
  // Longer ones are no descriptions, and what lies deep within itself would fill the stack.
  constexpr size_t kLongest = 65536;
  if (text.size() > kLongest) return nullptr;
  return without_idle_way(Object(proj_create(context(), text.c_str())));
}

PJ_CONTEXT* context() {
  struct Context {
    PJ_CONTEXT* context = proj_context_create();
    Context() {
      // PROJ takes a null context for its own default one, to which the settings below would not
      // apply.
      if (!context) throw std::bad_alloc();
      proj_context_set_enable_network(context, false);
      proj_context_set_fileapi(context, own_files(), nullptr);
      // It writes some messages whatever the level is, and descriptor 2 may be a file of anybody.
      proj_log_func(context, nullptr, [](void*, int, const char*) {});
    }
    ~Context() { proj_context_destroy(context); }
  };
  return kept_by_thread<Context>().context;
}

// PROJ gives no path as long as it has not found or could not open its database.
bool has_database() {
  return proj_context_get_database_path(context()) != nullptr;
}

namespace {

constexpr double kDegree = M_PI / 180;

// Room for a system's text in the places where it is stored and sent.
constexpr size_t kTextLimit = 1023;

// One line of well-known text, or an empty string if the object can't be told in this form. PROJ
// owns the characters it returns, so they are copied at once.
std::string text_of(const PJ* object, PJ_WKT_TYPE form) {
  const char* const options[] = {"MULTILINE=NO", nullptr};
  const char* text = proj_as_wkt(context(), object, form, options);
  return text ? text : "";
}

// Compares twice: first as the systems are, where PROJ overlooks the order of axes only for
// geographic ones, then with both brought to east before north. The second step lets projected
// systems match that differ in nothing but that order. A null on either side is never equivalent.
bool equivalent(const PJ* a, const PJ* b) {
  const auto same = [](const PJ* one, const PJ* other) {
    return one && other &&
           proj_is_equivalent_to_with_ctx(context(), one, other,
                                          PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
  };
  if (!a || !b) return false;
  if (same(a, b)) return true;
  // x is east here, even where a definition has the northing first.
  const Object east_a(proj_normalize_for_visualization(context(), a)),
      east_b(proj_normalize_for_visualization(context(), b));
  return same(east_a.get(), east_b.get());
}

// Some forms lose part of a system without a word. Only a text that parses into an equivalent
// object may stand for it; one that doesn't parse gives null and so false.
bool reads_back(const PJ* object, const std::string& text) {
  return equivalent(object, parse(text).get());
}

// Enough to find the object again where PROJ has its database.
std::string urn_of(const PJ* object, const char* kind) {
  const char* authority = proj_get_id_auth_name(object, 0);
  const char* id = proj_get_id_code(object, 0);
  if (!authority || !id) return {};
  return std::string("urn:ogc:def:") + kind + ':' + authority + "::" + id;
}

// The first form that holds all of the object and fits where texts go. The older forms come first:
// most programs read them. The code is the last resort.
std::string best_text(const PJ* object) {
  std::string longest;
  for (PJ_WKT_TYPE form : {PJ_WKT1_GDAL, PJ_WKT2_2015_SIMPLIFIED, PJ_WKT1_ESRI, PJ_WKT2_2015}) {
    std::string text = text_of(object, form);
    if (text.empty() || !reads_back(object, text)) continue;
    // A form that is faithful but too long is put by, the first such one only, while shorter forms
    // are still tried. It is returned if the URN fails as well. If no form reads back, the result
    // is empty and define() gives up.
    if (text.size() <= kTextLimit) return text;
    if (longest.empty()) longest = std::move(text);
  }
  const std::string urn = urn_of(object, "crs");
  return !urn.empty() && reads_back(object, urn) ? urn : longest;
}

// The factor of the first axis, to metres for lengths and to radians for angles. If PROJ can't
// tell, the unit keeps the factor 1 it began with.
void read_unit(const PJ* system, KU_UNIT* unit) {
  const Object axes(proj_crs_get_coordinate_system(context(), system));
  if (axes) {
    proj_cs_get_axis_info(context(), axes.get(), 0, nullptr, nullptr, nullptr, &unit->factor,
                          nullptr, nullptr, nullptr);
  }
}

void read_spheroid(const PJ* system, KU_SPHEROID* spheroid) {
  const Object ellipsoid(proj_get_ellipsoid(context(), system));
  double inverse_flattening = 0;
  if (ellipsoid && proj_ellipsoid_get_parameters(context(), ellipsoid.get(), &spheroid->axis,
                                                 nullptr, nullptr, &inverse_flattening)) {
    // PROJ gives 0 as the inverse flattening of a sphere, which must not be divided by. For WGS
    // 84, 1 / 298.257223563 gives about 0.00335.
    spheroid->flattening = inverse_flattening == 0 ? 0 : 1 / inverse_flattening;
  }
}

// Where the plane of a projected system begins: half the earth's girth below its false origin.
KU_PCSINFO read_plane(const PJ* system, double metres_per_unit) {
  constexpr double kReach = 4e7;
  // The corner is given in the units of the plane. With metres and a false easting of 500 000,
  // falsex starts at -40 000 000 and ends at -39 500 000.
  KU_PCSINFO plane{0, -kReach / metres_per_unit, -kReach / metres_per_unit};
  const Object projection(proj_crs_get_coordoperation(context(), system));
  if (!projection) return plane;
  const int count = proj_coordoperation_get_param_count(context(), projection.get());
  for (int i = 0; i < count; ++i) {
    const char* name = nullptr;
    double value = 0, factor = 1;
    if (!proj_coordoperation_get_param(context(), projection.get(), i, &name, nullptr, nullptr,
                                       &value, nullptr, &factor, nullptr, nullptr, nullptr,
                                       nullptr) ||
        !name) {
      continue;
    }
    const std::string_view parameter = name;
    // Parameters are known by how their names begin, since methods name the same thing
    // differently: "Longitude of natural origin", "Longitude of false origin". The factor turns
    // the value into radians.
    if (parameter.starts_with("Longitude of")) plane.central_meridian = value * factor;
    if (parameter.starts_with("False easting") || parameter.starts_with("Easting at")) {
      // The parameter may have another unit than the axes: its factor leads to metres, and the
      // division leads from there to the units of the plane.
      plane.falsex += value * factor / metres_per_unit;
    }
    if (parameter.starts_with("False northing") || parameter.starts_with("Northing at")) {
      plane.falsey += value * factor / metres_per_unit;
    }
  }
  return plane;
}

// Sorts PROJ's many types into the four kinds that have a definition. Others, compound systems
// among them, have none and are refused by define().
std::optional<Kind> kind_of(PJ* object) {
  switch (proj_get_type(object)) {
    case PJ_TYPE_GEOGRAPHIC_2D_CRS:
    case PJ_TYPE_GEOGRAPHIC_3D_CRS:
      return kGeographic;
    case PJ_TYPE_PROJECTED_CRS:
      return kProjected;
    case PJ_TYPE_VERTICAL_CRS:
      return kVertical;
    case PJ_TYPE_CONVERSION:
    case PJ_TYPE_TRANSFORMATION:
    case PJ_TYPE_CONCATENATED_OPERATION:
    case PJ_TYPE_OTHER_COORDINATE_OPERATION:
      return kTransformation;
    case PJ_TYPE_BOUND_CRS: {  // a system that brings its way to WGS 84 along
      const Object bare(proj_get_source_crs(context(), object));
      // A bound system counts as what it wraps, so define() has to unwrap it again before it reads
      // units and axes.
      return bare ? kind_of(bare.get()) : std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

// Wraps a definition for use inside another one. A null stays null, so a part that can't be made
// is simply absent.
std::unique_ptr<KU_COORDSYS> system_object(Shared definition) {
  if (!definition) return nullptr;
  auto object = std::make_unique<KU_COORDSYS>();
  object->kind = definition->kind;
  object->definition = std::move(definition);
  return object;
}

// `written` is the text that the object was read from, if any. It stays the object's text: another
// spelling of the same system would look like another system to those who compare texts. JSON,
// as Parquet files have it, does not: whoever reads a store looks for well-known text.
Shared define(Object object, int32_t code, std::string_view written = {}) {
  const std::optional<Kind> kind = object ? kind_of(object.get()) : std::nullopt;
  if (!kind) return nullptr;
  auto definition = std::make_shared<Definition>();
  definition->kind = *kind;
  definition->code = code;
  if (const char* name = proj_get_name(object.get())) definition->name = name;
  // An identifier that doesn't begin with a number gives 0, the same as having none.
  if (const char* id = proj_get_id_code(object.get(), 0))
    definition->authority.code = std::atoi(id);

  if (*kind == kTransformation) {
    definition->text = text_of(object.get(), PJ_WKT2_2015_SIMPLIFIED);
    // A transformation's text names both of its systems in full.
    definition->short_text = urn_of(object.get(), "coordinateOperation");
    // Both ends become definitions of their own, with code 0 since no code was asked for.
    // ku_geogtran_direction() compares them with the systems of a caller.
    definition->source =
        system_object(define(Object(proj_get_source_crs(context(), object.get())), 0));
    definition->target =
        system_object(define(Object(proj_get_target_crs(context(), object.get())), 0));
    return definition->text.empty() ? nullptr : definition;
  }

  // Well-known text has a "[" and mostly no "{", so its position is less than npos. JSON begins
  // with "{", and "EPSG:4326" has neither, so that npos < npos is false; both get a text from
  // best_text(), as does an empty `written`.
  const bool keeps_text = written.size() <= kTextLimit && written.find('[') < written.find('{') &&
                          written.find('\n') == written.npos;
  definition->text = keeps_text ? std::string(written) : best_text(object.get());
  if (definition->text.empty()) return nullptr;
  definition->short_text = text_of(object.get(), PJ_WKT1_ESRI);
  Object bare;
  // The unit, spheroid and projection belong to the system inside. The texts above were taken from
  // the bound object, so that its way to WGS 84 stays in them.
  if (proj_get_type(object.get()) == PJ_TYPE_BOUND_CRS) {
    bare.reset(proj_get_source_crs(context(), object.get()));
  }
  const PJ* system = bare ? bare.get() : object.get();
  read_unit(system, &definition->unit);
  // A height has a unit but neither a spheroid nor a plane.
  if (*kind == kVertical) return definition;
  read_spheroid(system, &definition->datum.spheroid);
  if (*kind == kProjected) {
    definition->plane = read_plane(system, definition->unit.factor);
    // This goes one level deep: the base is geographic, and a geographic system gets no base.
    definition->base =
        system_object(define(Object(proj_crs_get_geodetic_crs(context(), system)), 0));
  }
  return definition;
}

// Definitions that were made before, by their codes and their texts. Texts come from peers, so they
// are forgotten when they grow too many.
class Cache {
 public:
  template <class Make>
  Shared find(const std::string& key, Make&& make) {
    {
      // A definition that was found holds until the cache is emptied. That there is none holds
      // only until `without_one` is over; then the key is tried again.
      const std::lock_guard guard(mutex_);
      const auto found = definitions_.find(key);
      if (found != definitions_.end() &&
          (found->second.definition || !found->second.without_one.is_over()))
        return found->second.definition;
    }
    bool knows_all = false;
    const Shared definition = [&] {  // outside the lock: it takes milliseconds
      const Making making;
      // Asked before make() runs: if the database turns up halfway, a failure that came without it
      // must not be remembered.
      knows_all = has_database();
      return make();
    }();
    // Without the database a failure says little about the key, so the next caller tries anew.
    if (!definition && !knows_all) return nullptr;
    const std::lock_guard guard(mutex_);
    // Emptying the table takes nothing away from callers, as they share ownership of the
    // definitions they hold.
    if (definitions_.size() >= kKept) definitions_.clear();
    Known& known = definitions_[key];
    // Two threads may have made the same key at once. The first definition stays and both get it,
    // so that equal() can mostly tell by the address. A null entry is replaced, which also starts
    // its time again.
    if (!known.definition) known = {definition, {}};
    return known.definition;
  }
  // With these two the cache itself can be held by a lock guard, which shuts others out of the
  // table without showing them the mutex.
  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }

 private:
  struct Known {
    Shared definition;  // null when there is none
    Believed without_one;
  };
  static constexpr size_t kKept = 10'000;
  std::mutex mutex_;
  std::unordered_map<std::string, Known> definitions_;
};

Cache& cache() {
  return of_process<Cache>();
}

// Null is of no kind, so callers need not test for it first.
bool is_of(const Shared& definition, std::initializer_list<Kind> wanted) {
  return definition && std::ranges::find(wanted, definition->kind) != wanted.end();
}

// Authorities give the same number to different objects: the first one that is wanted counts.
Shared from_database(PJ_CATEGORY category, int32_t code, std::initializer_list<Kind> wanted) {
  // Codes are positive; others are turned away before they take up room in the cache.
  if (code <= 0) return nullptr;
  std::string key = std::to_string(code);
  // The wanted kinds belong to the key, because the same number may stand for a projected system
  // and for a transformation. Without them the first question would settle the answer for the
  // others.
  for (const Kind kind : wanted) key += ' ' + std::to_string(kind);
  return cache().find(key, [&]() -> Shared {
    for (const char* authority : {"EPSG", "ESRI"}) {
      Object object(proj_create_from_database(context(), authority, std::to_string(code).c_str(),
                                              category, false, nullptr));
      if (!object) continue;
      // If EPSG has an object of this number but of an unwanted kind, the loop goes on to ESRI.
      if (Shared made = define(std::move(object), code); is_of(made, wanted)) return made;
    }
    return nullptr;
  });
}

// The kind is not checked here but in give(), so one entry serves whoever asks for the text,
// whether as a system, a vertical system or a transformation.
Shared from_text(const char* text) {
  if (!text || !*text) return nullptr;
  return cache().find(text, [&] { return define(parse(text), 0, text); });
}

Shared horizontal_from_text(const char* text) {
  if (!text || !*text) return nullptr;
  // The prefix keeps these entries apart from those of from_text(): the same compound text gives
  // nothing there and its horizontal part here.
  return cache().find(std::string("horizontal ") + text, [&] {
    Object object = parse(text);
    if (object && proj_get_type(object.get()) == PJ_TYPE_COMPOUND_CRS)
      object = without_idle_way(Object(proj_crs_get_sub_crs(context(), object.get(), 0)));
    // The text is not passed on, since it may describe the heights too; the definition gets one
    // that describes the horizontal system alone.
    return define(std::move(object), 0);
  });
}

// No exception leaves the library: an object that there is no memory for is one that is not there.
template <class Result>
Result* give(Shared definition, std::initializer_list<Kind> wanted) {
  // The kind is checked before anything is allocated. The caller owns the result and gives it back
  // through the matching ku_..._del function.
  if (!is_of(definition, wanted)) return nullptr;
  auto* object = new Result;
  object->kind = definition->kind;
  object->definition = std::move(definition);
  return object;
}
template <class Result>
Result* find(PJ_CATEGORY category, int32_t code, std::initializer_list<Kind> wanted) {
  return give<Result>(from_database(category, code, wanted), wanted);
}

// Returns what `make` returns, or the empty value of that type after an exception: null for
// pointers, 0 for numbers, false for comparisons. The caller can't tell this from "not found" or
// "not equal".
template <class Make>
auto guarded(Make&& make) -> decltype(make()) try {
  return make();
} catch (const std::exception&) {
  return {};
}

const Definition* definition_of(const void* object) {
  if (!object) return nullptr;
  const auto* any = static_cast<const KU_OBJECT*>(object);
  // Only the first four kinds begin like a KU_OBJECT. Units, datums, spheroids and authorities
  // have a kind as well but no definition behind it, and reading one would go astray.
  return any->kind >= kGeographic && any->kind <= kTransformation ? any->definition.get() : nullptr;
}

// Reads no more than the first word, which each kind of object has. For null the kind stays 0,
// which is in none of the lists.
bool is_kind(const void* object, std::initializer_list<Kind> kinds) {
  Kind kind{};
  if (object) std::memcpy(&kind, object, sizeof kind);
  return std::ranges::find(kinds, kind) != kinds.end();
}

// Comparing texts of different spelling takes a millisecond, and the same few pairs are asked about
// for every shape of a layer. A thread remembers its last ones.
bool define_the_same(const Shared& a, const Shared& b) {
  struct Compared {
    Shared a, b;
    bool equal = false;
  };
  struct Last {
    // The pairs own their definitions. An address that is remembered can therefore not be given to
    // another definition, and comparing addresses is enough.
    std::array<Compared, 8> pairs;
    size_t next = 0;
  };
  Last& last = kept_by_thread<Last>();
  for (const Compared& c : last.pairs) {
    if ((c.a == a && c.b == b) || (c.a == b && c.b == a)) return c.equal;
  }
  const Making making;
  const bool knows_all = has_database();  // it has the names that other programs give to datums
  const Object one = parse(a->text);
  const bool result = one && reads_back(one.get(), b->text);
  // A match is kept in any case, a difference only if the database was there, since with it the
  // two might turn out equal. The ninth pair takes the place of the first.
  if (result || knows_all) last.pairs[last.next++ % last.pairs.size()] = {a, b, result};
  return result;
}

bool equal(const void* a, const void* b) {
  const Definition *first = definition_of(a), *second = definition_of(b);
  if (first == second) return true;  // two systems that are not there are equal, too
  if (!first || !second || first->kind != second->kind) return false;
  // Equal texts need no PROJ. Only systems of one kind with different spellings get to the slow
  // comparison.
  if (first->text == second->text) return true;
  return define_the_same(static_cast<const KU_OBJECT*>(a)->definition,
                         static_cast<const KU_OBJECT*>(b)->definition);
}

// Writes the full text, or the short one where the full one has no room, and returns its length
// without the closing zero. -1 means that neither fits, or that there is no object or no buffer.
int32_t write_text(const void* object, char* text, int32_t capacity) {
  const Definition* definition = definition_of(object);
  if (!definition || !text) return -1;
  for (const std::string* form : {&definition->text, &definition->short_text}) {
    // The closing zero needs room too: a text of 1023 characters fits a capacity of 1024, one of
    // 1024 does not. A negative capacity counts as 0, which nothing fits.
    if (form->empty() || form->size() >= static_cast<size_t>(std::max(capacity, 0))) continue;
    std::memcpy(text, form->c_str(), form->size() + 1);
    return static_cast<int32_t>(form->size());
  }
  return -1;
}

struct NamedUnit {
  const char* name;
  double factor;
  bool areal = false;
};
// Names are compared without regard to case, blanks, "_" and a final "s".
constexpr NamedUnit kUnits[] = {
    {"meter", 1},
    {"metre", 1},
    {"m", 1},
    {"kilometer", 1000},
    {"kilometre", 1000},
    {"km", 1000},
    {"decimeter", 0.1},
    {"decimetre", 0.1},
    {"centimeter", 0.01},
    {"centimetre", 0.01},
    {"cm", 0.01},
    {"millimeter", 0.001},
    {"millimetre", 0.001},
    {"mm", 0.001},
    {"foot", 0.3048},
    {"feet", 0.3048},
    {"ft", 0.3048},
    {"internationalfoot", 0.3048},
    {"internationalfeet", 0.3048},
    {"footu", 1200.0 / 3937},  // "Foot_US"
    {"ussurveyfoot", 1200.0 / 3937},
    {"ussurveyfeet", 1200.0 / 3937},
    {"inche", 0.0254},  // "inches"
    {"inch", 0.0254},
    {"yard", 0.9144},
    {"mile", 1609.344},
    {"statutemile", 1609.344},
    {"mileu", 5280 * 1200.0 / 3937},  // "Mile_US"
    {"nauticalmile", 1852},
    {"squaremeter", 1, true},
    {"squaremetre", 1, true},
    {"squarekilometer", 1e6, true},
    {"squarekilometre", 1e6, true},
    {"squarefoot", 0.3048 * 0.3048, true},
    {"squarefeet", 0.3048 * 0.3048, true},
    {"squareyard", 0.9144 * 0.9144, true},
    {"squaremile", 1609.344 * 1609.344, true},
    {"acre", 4046.8564224, true},
    {"hectare", 10000, true},
    {"are", 100, true},
};

// Brings a name to the spelling of the table. "Foot_US" becomes "footus" and, without its last
// letter, "footu"; "Meters" becomes "meter". Null and empty names match no entry, and one with
// more than 32 letters is given up.
const NamedUnit* find_unit(const char* name) {
  char bare[32];
  size_t length = 0;
  for (; name && *name; ++name) {
    if (*name == ' ' || *name == '_') continue;
    if (length == sizeof bare) return nullptr;
    bare[length++] = static_cast<char>(*name | 0x20);  // all names are ASCII letters
  }
  // Names of one or two letters keep a final "s", so "ms" is not read as "m".
  if (length > 2 && bare[length - 1] == 's') --length;
  const auto found = std::ranges::find(kUnits, std::string_view(bare, length), &NamedUnit::name);
  return found == std::end(kUnits) ? nullptr : found;
}

// Of all systems that PROJ's database has for such a one, in their order.
std::vector<int32_t> codes_alike(const std::string& text) {
  const Making making;
  const Object object = parse(text);
  std::vector<int32_t> codes;
  for (const char* authority : {"EPSG", "ESRI"}) {
    PJ_OBJ_LIST* alike =
        object ? proj_identify(context(), object.get(), authority, nullptr, nullptr) : nullptr;
    for (int i = 0; alike && i < proj_list_get_count(alike); ++i) {
      const Object one(proj_list_get(context(), alike, i));
      const char* code = one ? proj_get_id_code(one.get(), 0) : nullptr;
      if (code) codes.push_back(std::atoi(code));
    }
    proj_list_destroy(alike);
  }
  // Codes of both authorities are mixed here, and a number may occur twice. The order makes
  // ku_factory_find() settle on the lowest one that fits.
  std::ranges::sort(codes);
  return codes;
}

}  // namespace
}  // namespace kob::projection

using namespace kob::projection;

KU_COORDSYS* ku_factory_coordsys(int32_t code) {
  return guarded([&] {
    return find<KU_COORDSYS>(PJ_CATEGORY_CRS, code, {kGeographic, kProjected});
  });
}
KU_COORDSYS* ku_factory_geogcs(int32_t code) {
  return guarded([&] { return find<KU_COORDSYS>(PJ_CATEGORY_CRS, code, {kGeographic}); });
}
KU_VERTCS* ku_factory_vertcs(int32_t code) {
  return guarded([&] { return find<KU_VERTCS>(PJ_CATEGORY_CRS, code, {kVertical}); });
}
KU_GEOGTRAN* ku_factory_geogtran(int32_t code) {
  return guarded(
      [&] { return find<KU_GEOGTRAN>(PJ_CATEGORY_COORDINATE_OPERATION, code, {kTransformation}); });
}

int32_t ku_factory_code(const void* object) {
  const Definition* definition = definition_of(object);
  return definition ? definition->code : 0;
}

// The lowest code whose system equals this one, or 0. PROJ's candidates are merely alike, and a
// code listed under ESRI may be found under EPSG first, so each is made through the usual way and
// compared.
int32_t ku_factory_find(const KU_COORDSYS* system) {
  return guarded([&]() -> int32_t {
    const Definition* definition = definition_of(system);
    if (!definition) return 0;
    const std::vector<int32_t> codes = codes_alike(definition->text);
    const auto found = std::ranges::find_if(codes, [&](int32_t code) {
      const std::unique_ptr<KU_COORDSYS, decltype(&ku_coordsys_del)> other(
          ku_factory_coordsys(code), ku_coordsys_del);
      return other && equal(system, other.get());
    });
    return found == codes.end() ? 0 : *found;
  });
}

int32_t* ku_factory_object_codelist(int32_t kind, int32_t* count) {
  return guarded([&]() -> int32_t* {
    const Making making;
    std::vector<int32_t> codes;
    // Whatever `kind` is other than KU_CODES_GEOGRAPHIC gives the projected systems.
    const PJ_TYPE type =
        kind == KU_CODES_GEOGRAPHIC ? PJ_TYPE_GEOGRAPHIC_2D_CRS : PJ_TYPE_PROJECTED_CRS;
    for (const char* authority : {"EPSG", "ESRI"}) {
      PROJ_STRING_LIST names = proj_get_codes_from_database(context(), authority, type, false);
      for (char** name = names; name && *name; ++name) codes.push_back(std::atoi(*name));
      proj_string_list_destroy(names);
    }
    std::ranges::sort(codes);
    codes.erase(std::ranges::unique(codes).begin(), codes.end());
    // From malloc, because ku_factory_codelist_del() frees it. At least one element is asked for,
    // since malloc(0) may return null and an empty list would look like a failure.
    auto* list =
        static_cast<int32_t*>(std::malloc(std::max<size_t>(codes.size(), 1) * sizeof(int32_t)));
    if (!list) return nullptr;
    std::ranges::copy(codes, list);
    if (count) *count = static_cast<int32_t>(codes.size());
    return list;
  });
}

void ku_factory_codelist_del(int32_t* codes) {
  std::free(codes);
}

KU_COORDSYS* ku_coordsys_from_string(const char* text) {
  return guarded([&] { return give<KU_COORDSYS>(from_text(text), {kGeographic, kProjected}); });
}
KU_COORDSYS* ku_geogcs_from_string(const char* text) {
  return guarded([&] { return give<KU_COORDSYS>(from_text(text), {kGeographic}); });
}
KU_COORDSYS* ku_horizontal_from_string(const char* text) {
  return guarded([&] {
    return give<KU_COORDSYS>(horizontal_from_text(text), {kGeographic, kProjected});
  });
}
KU_VERTCS* ku_vertcs_from_string(const char* text) {
  return guarded([&] { return give<KU_VERTCS>(from_text(text), {kVertical}); });
}
KU_GEOGTRAN* ku_geogtran_from_string(const char* text) {
  return guarded([&] { return give<KU_GEOGTRAN>(from_text(text), {kTransformation}); });
}

// A copy shares the definition and costs one small allocation. Each copy is deleted by itself; the
// definition goes with the last one that holds it.
KU_COORDSYS* ku_coordsys_clone(const KU_COORDSYS* coordsys) {
  return coordsys ? new (std::nothrow) KU_COORDSYS(*coordsys) : nullptr;
}
KU_VERTCS* ku_vertcs_clone(const KU_VERTCS* vertcs) {
  return vertcs ? new (std::nothrow) KU_VERTCS(*vertcs) : nullptr;
}
KU_GEOGTRAN* ku_geogtran_clone(const KU_GEOGTRAN* geogtran) {
  return geogtran ? new (std::nothrow) KU_GEOGTRAN(*geogtran) : nullptr;
}

// Finds the true type by the first word, since deleting through a void pointer would not release
// the definition. Null and objects of other kinds are left alone, among them units and datums,
// which lie inside a definition.
void ku_object_del(void* object) {
  if (is_kind(object, {kGeographic, kProjected})) {
    delete static_cast<KU_COORDSYS*>(object);
  } else if (is_kind(object, {kVertical})) {
    delete static_cast<KU_VERTCS*>(object);
  } else if (is_kind(object, {kTransformation})) {
    delete static_cast<KU_GEOGTRAN*>(object);
  }
}
void ku_coordsys_del(KU_COORDSYS* coordsys) {
  delete coordsys;
}
void ku_geogcs_del(KU_COORDSYS* geogcs) {
  delete geogcs;
}
void ku_vertcs_del(KU_VERTCS* vertcs) {
  delete vertcs;
}
void ku_geogtran_del(KU_GEOGTRAN* geogtran) {
  delete geogtran;
}

int32_t ku_object_eq(const void* a, const void* b) {
  return guarded([&] { return equal(a, b); });
}
int32_t ku_coordsys_eq(const KU_COORDSYS* a, const KU_COORDSYS* b) {
  return ku_object_eq(a, b);
}
int32_t ku_geogcs_eq(const KU_COORDSYS* a, const KU_COORDSYS* b) {
  return ku_object_eq(a, b);
}
int32_t ku_vertcs_eq(const KU_VERTCS* a, const KU_VERTCS* b) {
  return ku_object_eq(a, b);
}

int32_t ku_coordsys_p(const void* object) {
  return is_kind(object, {kGeographic, kProjected});
}
int32_t ku_geogcs_p(const void* object) {
  return is_kind(object, {kGeographic});
}
int32_t ku_projcs_p(const void* object) {
  return is_kind(object, {kProjected});
}
int32_t ku_vertcs_p(const void* object) {
  return is_kind(object, {kVertical});
}
int32_t ku_geogtran_p(const void* object) {
  return is_kind(object, {kTransformation});
}

// The characters belong to the definition. They last as long as some object shares it, so a caller
// who needs them longer must copy them.
const char* ku_coordsys_name(const KU_COORDSYS* coordsys) {
  return coordsys ? coordsys->definition->name.c_str() : nullptr;
}
const char* ku_geogtran_name(const KU_GEOGTRAN* geogtran) {
  return geogtran ? geogtran->definition->name.c_str() : nullptr;
}
const KU_AUTHORITY* ku_object_authority(const void* object) {
  const Definition* definition = definition_of(object);
  return definition ? &definition->authority : nullptr;
}
int32_t ku_authority_authcode(const KU_AUTHORITY* authority) {
  return authority ? authority->code : 0;
}

int32_t ku_coordsys_to_string(const KU_COORDSYS* coordsys, char* text, int32_t capacity) {
  return write_text(coordsys, text, capacity);
}
// The last argument has no effect: the buffer must hold 1024 characters, which is kTextLimit and
// the closing zero.
int32_t ku_coordsys_to_string_ext(const KU_COORDSYS* coordsys, char* text, int32_t) {
  constexpr int32_t kCapacity = 1024;
  return write_text(coordsys, text, kCapacity);
}
int32_t ku_vertcs_to_string(const KU_VERTCS* vertcs, char* text, int32_t capacity) {
  return write_text(vertcs, text, capacity);
}
int32_t ku_geogtran_to_string(const KU_GEOGTRAN* geogtran, char* text, int32_t capacity) {
  return write_text(geogtran, text, capacity);
}

// Borrowed from the projected system and not to be deleted. Null for a geographic system, which
// has no base.
const KU_COORDSYS* ku_projcs_geogcs(const KU_COORDSYS* projcs) {
  return projcs ? projcs->definition->base.get() : nullptr;
}
const KU_DATUM* ku_geogcs_datum(const KU_COORDSYS* geogcs) {
  return geogcs ? &geogcs->definition->datum : nullptr;
}
const KU_SPHEROID* ku_datum_spheroid(const KU_DATUM* datum) {
  return datum ? &datum->spheroid : nullptr;
}
double ku_spheroid_axis(const KU_SPHEROID* spheroid) {
  return spheroid ? spheroid->axis : 0;
}
double ku_spheroid_flattening(const KU_SPHEROID* spheroid) {
  return spheroid ? spheroid->flattening : 0;
}
const KU_UNIT* ku_geogcs_unit(const KU_COORDSYS* geogcs) {
  return geogcs ? &geogcs->definition->unit : nullptr;
}
const KU_UNIT* ku_projcs_unit(const KU_COORDSYS* projcs) {
  // The unit has the same place in each definition: metres per unit for a projected system,
  // radians per unit for a geographic one.
  return ku_geogcs_unit(projcs);
}
double ku_unit_factor(const KU_UNIT* unit) {
  return unit ? unit->factor : 0;
}

// 0 stands for an unknown name and also for a unit of area, which has no length.
double ku_linear_unit_factor(const char* name) {
  const NamedUnit* unit = find_unit(name);
  return unit && !unit->areal ? unit->factor : 0;
}
double ku_areal_unit_factor(const char* name) {
  const NamedUnit* unit = find_unit(name);
  if (!unit) return 0;
  // The name of a length stands for its square: "foot" gives 0.3048 * 0.3048 = 0.09290304 square
  // metres.
  return unit->areal ? unit->factor : unit->factor * unit->factor;
}

// Gives a copy that the caller deletes with ku_pcsinfo_del(). Null for what is not a projected
// system, as only that has a plane.
KU_PCSINFO* ku_pcsinfo_generate(const KU_COORDSYS* projcs) {
  if (!ku_projcs_p(projcs)) return nullptr;
  return new (std::nothrow) KU_PCSINFO(projcs->definition->plane);
}
void ku_pcsinfo_del(KU_PCSINFO* info) {
  delete info;
}

// Angles go in and come out in radians, while the geodesic library takes degrees, hence the
// divisions and products by kDegree. The distance has the unit of `a`. Either azimuth may be null
// if it isn't wanted.
void ku_geodesic_distance(double a, double e2, double lat1, double lon1, double lat2, double lon2,
                          double* distance, double* azimuth1, double* azimuth2) {
  geod_geodesic spheroid;
  // The library wants the flattening, which is 1 - sqrt(1 - e2). For e2 = 0.00669438 that is about
  // 0.00335281, and for a sphere 0.
  geod_init(&spheroid, a, 1 - std::sqrt(1 - e2));
  double first = 0, second = 0;
  geod_inverse(&spheroid, lat1 / kDegree, lon1 / kDegree, lat2 / kDegree, lon2 / kDegree, distance,
               &first, &second);
  if (azimuth1) *azimuth1 = first * kDegree;
  if (azimuth2) *azimuth2 = second * kDegree;
}

// The way back from ku_geodesic_distance(): from a point, a direction and a distance to the other
// end. Here the longitude comes before the latitude, the other way round than there. Both results
// must have a place to go.
void ku_geodesic_coordinate(double a, double e2, double lon1, double lat1, double distance,
                            double azimuth, double* lon2, double* lat2) {
  geod_geodesic spheroid;
  geod_init(&spheroid, a, 1 - std::sqrt(1 - e2));
  double lat = 0, lon = 0;
  geod_direct(&spheroid, lat1 / kDegree, lon1 / kDegree, azimuth / kDegree, distance, &lat, &lon,
              nullptr);
  *lat2 = lat * kDegree;
  *lon2 = lon * kDegree;
}

// Adds up, edge by edge, the area between the equator and the edge, taking edges as straight in
// longitude and latitude. `unit` is the radians in one unit of the coordinates, and the result is
// in the square of the unit of `a`. The ring must repeat its first point, since no closing edge is
// added.
double ku_area_on_spheroid(double a, double e2, double unit, int32_t count, const GX_POINT* ring) {
  // Between the equator and a latitude, for each radian of longitude.
  const double e = std::sqrt(e2);
  const auto strip = [&](double latitude) {
    const double sine = std::sin(latitude * unit);
    // On a sphere atanh(e * sine) / e would be 0 / 0, so its limit, the sine, takes its place. The
    // whole then comes to a * a * sine.
    return a * a * (1 - e2) / 2 *
           (sine / (1 - e2 * sine * sine) + (e > 0 ? std::atanh(e * sine) / e : sine));
  };
  // By Gauss and Legendre; so many places are as good as exact from pole to pole.
  constexpr struct {
    double place, weight;
  } kPlaces[] = {{0.1834346424956498, 0.3626837833783620},
                 {0.5255324099163290, 0.3137066458778873},
                 {0.7966664774136267, 0.2223810344533745},
                 {0.9602898564975363, 0.1012285362903763}};
  // Around a closed ring the steps in longitude add up to 0, so a constant taken from each strip
  // changes nothing in the sum. It only keeps small differences from drowning in the large area
  // down to the equator.
  const double first = count > 0 ? strip(ring[0].y) : 0;  // beside which small areas keep digits
  double area = 0;
  for (int32_t i = 1; i < count; ++i) {
    const GX_POINT &from = ring[i - 1], &to = ring[i];
    const double middle = (from.y + to.y) / 2, half = (to.y - from.y) / 2;
    double mean = 0;
    // Each place is used on both sides of the middle. The four weights add up to 1, and half of
    // each goes to either side, so `mean` is a true average.
    for (const auto& [place, weight] : kPlaces)
      mean += weight / 2 *
              (strip(middle - place * half) - first + (strip(middle + place * half) - first));
    area += mean * (to.x - from.x) * unit;
  }
  // The sign tells only which way the ring runs, and is dropped. Fewer than two points give 0.
  return std::abs(area);
}

// 1 if the transformation leads from `from` to `to`, 0 if it must be run backwards, -1 if it
// doesn't join them. Projected systems are compared by their geographic base, as a transformation
// works between those. Forward is tried first and wins if both would do.
int32_t ku_geogtran_direction(const KU_GEOGTRAN* geogtran, const KU_COORDSYS* from,
                              const KU_COORDSYS* to) {
  if (!geogtran || !from || !to) return -1;
  const KU_COORDSYS* source = geogtran->definition->source.get();
  const KU_COORDSYS* target = geogtran->definition->target.get();
  const auto base = [](const KU_COORDSYS* system) {
    return ku_projcs_p(system) ? ku_projcs_geogcs(system) : system;
  };
  if (ku_geogcs_eq(source, base(from)) && ku_geogcs_eq(target, base(to))) return 1;
  return ku_geogcs_eq(target, base(from)) && ku_geogcs_eq(source, base(to)) ? 0 : -1;
}

int32_t ku_transform(const KU_COORDSYS* from, const KU_COORDSYS* to, const KU_GEOGTRAN* geogtran,
                     int32_t forward, int32_t count, GX_POINT* points, double* z) {
  // No points are needed for a count of 0, which succeeds without touching PROJ.
  if (!from || !to || count < 0 || (count > 0 && !points)) return -1;
  if (count == 0) return 0;
  try {
    return transform(*from->definition, *to->definition,
                     geogtran ? geogtran->definition.get() : nullptr, forward != 0,
                     static_cast<size_t>(count), points, z);
  } catch (const std::exception&) {
    // Kept apart from -1, since transform() throws for want of things that may be there at another
    // time, such as memory or the database. The caller may try again.
    return KU_NOT_NOW;
  }
}

int32_t ku_has_database(void) {
  return guarded([]() -> int32_t {
    const Making making;
    return has_database();
  });
}

int32_t ku_is_little_endian(void) {
  return std::endian::native == std::endian::little;
}

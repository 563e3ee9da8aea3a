/*
 * Answers SQL calls on shapes: their properties, how two of them relate, their way into another
 * layer, and the spread of numbers. A call finds its layer by number, reads its shapes through
 * ShapeArgument and leaves a result, an error, or nothing, which SQL sees as NULL. What is costly
 * to make (shapes read, frames, the change between two layers) hangs on a constant argument as
 * SQLite's auxiliary data and serves the rows that follow. Coordinates too large for a layer get a
 * second try in a roomier reference.
 */
#include "own/layers/shape_functions.h"

#include <memory>
#include <span>
#include <string>

#include "base/feature/feature.h"
#include "base/feature/sqlite_blob.h"
#include "base/geometry/atlas.h"
#include "base/geometry/earth.h"
#include "base/geometry/frame.h"
#include "base/geometry/tq.h"
#include "client/shape/shape.h"
#include "kob/layer_attributes.h"
#include "kob/shape_constructors.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "kob/statistics.h"
#include "own/database/sql_function.h"
#include "own/layers/layer_functions.h"
#include "server/store/database/summary.h"
#include "server/store/layers/anno_text.h"
#include "server/store/layers/layers.h"
#include "server/store/layers/stored_shape.h"

namespace kob::store {
namespace {

// The status isn't passed on: the pointer starts as null, and callers test it instead.
OwnShape new_shape(const GX_COORDREF* coordref) {
  GX_SHAPE* shape = nullptr;
  GX_shape_create(coordref, &shape);
  return OwnShape(shape);
}

// SQLite copies the text, so that the local array may go; -1 makes it read up to the zero.
void fail(sqlite3_context* context, int32_t status) {
  WChar text[512] = {};
  GX_error_get_stringW(status, text);
  sqlite3_result_error16(context, text, -1);
}

bool is_null(sqlite3_value* value) {
  return sqlite3_value_type(value) == SQLITE_NULL;
}

// A shape that a function is given. It is read anew only when it is another one than before: so are
// markers read once, and so is a shape that is compared with many rows.
class ShapeArgument {
 public:
  int32_t read(Session& s, const LayerPtr& layer, sqlite3_value* value) {
    // Asked before the value is read as text: that may convert it, and its type is undefined from
    // then on.
    const int type = sqlite3_value_type(value);
    const std::string_view bytes = type == SQLITE_BLOB ? Cell(value).bytes() : text_of(value);
    // The type counts as well as the bytes, since a text and a blob of equal bytes are read
    // differently. A failure is remembered too: the same bad value gets the same status without
    // another try.
    if (stored_ && type_ == type && value_ == bytes) return status_;
    status_ = GXE_OUT_OF_SERVER_MEMORY;  // unless all goes well
    type_ = type;
    // A copy, and made before read_text(): asking there for UTF-16 may invalidate the UTF-8 text
    // that `bytes` looks at.
    value_ = bytes;
    if (!stored_) stored_ = std::make_unique<StoredShape>(s, layer);
    // get() and roomy() prefer the text, so one left from the last value would hide a blob that
    // comes after it.
    text_ = {};
    status_ = type == SQLITE_BLOB ? stored_->read(bytes) : read_text(*layer, value);
    // Extent and frame were those of the last shape. frame_coordref_ stays, as it depends on the
    // layer alone.
    has_extent_ = false;
    frame_.reset();
    return status_;
  }

  // To be called after a read that went well; before the first one stored_ is null.
  const GX_SHAPE* get() const { return text_.shape ? text_.shape.get() : stored_->shape(); }
  const GX_COORDREF* roomy() const { return text_.roomy.get(); }
  // The same with its frame, for shapes that lie elsewhere.
  int32_t find_frame(const Layer& layer, const shape::Turn& turn, shape::Frame** frame) {
    if (!frame_) {
      // Made when first needed, as nearly all comparisons do without. The reference outlives the
      // frame, so that the next shape needs just a new frame.
      if (!frame_coordref_)
        if (int32_t status = make_roomy(*layer.info.coordref, &frame_coordref_)) return status;
      auto made = std::make_unique<shape::Frame>();
      if (int32_t code = made->set(*get(), *frame_coordref_, turn))
        return GXS_map_shape_error_to_kob(code);
      // Kept only when it was set, so that a half-made frame is never handed out later.
      frame_ = std::move(made);
    }
    *frame = frame_.get();
    return GXE_SUCCESS;
  }
  // Of one that isn't empty.
  const GX_ENVELOPE& extent() {
    if (!has_extent_) GX_shape_get_extent(get(), 0, &extent_);
    has_extent_ = true;
    return extent_;
  }

 private:
  static std::string_view text_of(sqlite3_value* value) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    // The order matters: the number of bytes is that of the encoding asked for last, so the text
    // must come first.
    return text ? std::string_view(text, static_cast<size_t>(sqlite3_value_bytes(value)))
                : std::string_view();
  }
  int32_t read_text(const Layer& layer, sqlite3_value* value) {
    const auto* text = static_cast<const WChar*>(sqlite3_value_text16(value));
    // Callers have sorted out NULL before, so no text here means that the conversion ran out of
    // memory.
    if (!text) return GXE_OUT_OF_SERVER_MEMORY;
    return text_.read(text, *layer.info.coordref);
  }

  // type_ and value_ are the key of what was read last, and status_ is how that went.
  int type_ = SQLITE_NULL;
  std::string value_;
  std::unique_ptr<StoredShape> stored_;
  TextShape text_;
  GX_ENVELOPE extent_{};
  bool has_extent_ = false;
  OwnCoordref frame_coordref_;
  std::unique_ptr<shape::Frame> frame_;
  int32_t status_ = GXE_SUCCESS;
};

// What a function has of its rows so far. SQLite keeps it with the number of the layer, which is
// the same for all.
struct GivenShapes {
  LayerPtr layer;
  ShapeArgument first, second;
};

// Null, and the function has failed, without the layer.
GivenShapes* given_shapes(sqlite3_context* context, int place, sqlite3_value* layer) {
  // `place` must be the argument with the layer's number: SQLite keeps the data as long as that
  // argument is a constant. It is 2 for property() and meets(), but 1 for taken(), whose place 2
  // holds a Way; the cast here would mistake one for the other.
  if (auto* known = static_cast<GivenShapes*>(sqlite3_get_auxdata(context, place))) return known;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  auto made = std::make_unique<GivenShapes>();
  made->layer = layer_at_work(s, sqlite3_value_int64(layer));
  if (!made->layer) {
    fail(context, GXE_LAYER_NOT_FOUND);
    return nullptr;
  }
  sqlite3_set_auxdata(context, place, made.release(),
                      [](void* known) { delete static_cast<GivenShapes*>(known); });
  // Asked for again, because SQLite may drop the data at once when memory is short, and has then
  // deleted it already.
  auto* kept = static_cast<GivenShapes*>(sqlite3_get_auxdata(context, place));
  if (!kept) sqlite3_result_error_nomem(context);
  return kept;
}

// --- Properties ---

void tell_range(sqlite3_context* context, const GX_SHAPE* shape, bool has_values, bool wants_least,
                int32_t (*ask)(const GX_SHAPE*, int32_t, double*, double*)) {
  // Without a result set the function gives NULL: so does the least measure of a shape that has no
  // measures, or a question that fails.
  double least = 0, greatest = 0;
  if (has_values && !ask(shape, 0, &least, &greatest))
    sqlite3_result_double(context, wants_least ? least : greatest);
}

// Reads the value a second time, into a shape that has been given an annotation to take the text.
// A failure on the way, or an empty text, ends as NULL and not as an error.
void tell_anno_text(sqlite3_context* context, sqlite3_value* blob, const Layer& layer) {
  const OwnShape shape = new_shape(layer.info.coordref);
  StoredFeature feature;
  if (!shape || GX_anno_create(&shape->anno) ||
      find_feature(sqlite3_value_blob(blob), sqlite3_value_bytes(blob), &feature) ||
      take_feature(feature, shape.get()))
    return;
  take_anno_text(feature, shape.get());
  if (shape->anno->text[0]) sqlite3_result_text16(context, shape->anno->text, -1, SQLITE_TRANSIENT);
}

// An empty shape has no sides, so it gives NULL rather than the zeros of the envelope here.
void tell_side(sqlite3_context* context, const GX_SHAPE* shape, double GX_ENVELOPE::*side) {
  GX_ENVELOPE envelope{};
  if (!TqShapeIsNil(shape) && !GX_shape_get_extent(shape, 0, &envelope))
    sqlite3_result_double(context, envelope.*side);
}

void tell_measure(sqlite3_context* context, const GX_SHAPE* shape,
                  int32_t (*ask)(const GX_SHAPE*, int32_t, double*)) {
  double value = 0;
  if (!ask(shape, 0, &value)) sqlite3_result_double(context, value);
}

// A shape that can't be read fails the statement, while a property that it doesn't have is NULL. A
// number that names no property is an error.
void property(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (is_null(arguments[0])) return;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  GivenShapes* const given = given_shapes(context, 2, arguments[2]);
  if (!given) return;
  if (int32_t status = given->first.read(s, given->layer, arguments[0]))
    return fail(context, status);
  const GX_SHAPE* shape = given->first.get();
  const int code = sqlite3_value_int(arguments[1]);
  switch (code) {
    case GX_SHAPE_ATTRIBUTE_NUM_POINTS:
      return sqlite3_result_int(context, shape->num_points);
    case GX_SHAPE_ATTRIBUTE_ENTITY:
      return sqlite3_result_int(context, shape->entity_type);
    case GX_SHAPE_ATTRIBUTE_MINX:
      return tell_side(context, shape, &GX_ENVELOPE::minx);
    case GX_SHAPE_ATTRIBUTE_MAXX:
      return tell_side(context, shape, &GX_ENVELOPE::maxx);
    case GX_SHAPE_ATTRIBUTE_MINY:
      return tell_side(context, shape, &GX_ENVELOPE::miny);
    case GX_SHAPE_ATTRIBUTE_MAXY:
      return tell_side(context, shape, &GX_ENVELOPE::maxy);
    case GX_SHAPE_ATTRIBUTE_MINZ:
    case GX_SHAPE_ATTRIBUTE_MAXZ:
      return tell_range(context, shape, TqShapeIs3D(shape), code == GX_SHAPE_ATTRIBUTE_MINZ,
                        GX_shape_get_Zrange);
    case GX_SHAPE_ATTRIBUTE_MIN_MEASURE:
    case GX_SHAPE_ATTRIBUTE_MAX_MEASURE:
      return tell_range(context, shape, TqShapeIsMeasured(shape),
                        code == GX_SHAPE_ATTRIBUTE_MIN_MEASURE, GX_shape_get_Mrange);
    case GX_SHAPE_ATTRIBUTE_AREA:
      return tell_measure(context, shape, GX_shape_get_area);
    case GX_SHAPE_ATTRIBUTE_LENGTH:
      return tell_measure(context, shape, GX_shape_get_length);
    case GX_SHAPE_ATTRIBUTE_ANNO_TEXT:
      return tell_anno_text(context, arguments[0], *given->layer);
    default:
      return sqlite3_result_error(context, "A shape has no such property", -1);
  }
}

// --- Relations ---

bool holds(Operation relation, const GX_SHAPE* a, const GX_SHAPE* b) {
  // Envelopes have been compared by meets() already. Numbers without a relation, such as kBuffer
  // (1) and kNone (8), hold for no pair.
  switch (relation) {
    case Operation::kEnvelopes:
      return true;
    case Operation::kIntersects:
      return !GX_shape_is_disjoint(a, b);
    case Operation::kTouches:
      return GX_shape_is_touching(a, b);
    case Operation::kOverlaps:
      return GX_shape_is_overlapping(a, b);
    case Operation::kCrosses:
      return GX_shape_is_crossing(a, b);
    case Operation::kWithin:
      return GX_shape_is_within(a, b);
    case Operation::kContains:
      return GX_shape_is_containing(a, b);
    default:
      return false;
  }
}

// Shapes that lie in one frame, or apart, are compared as they are: nearly all.
int32_t compare(const Layer& layer, const shape::Turn& turn, ShapeArgument* shape,
                ShapeArgument* other, sqlite3_value* relation, int32_t* result) {
  const GX_SHAPE *a = shape->get(), *b = other->get();
  const bool are_alike = !shape->roomy() && !other->roomy();
  // Both move into the frame of `other` when one of them is a text in a roomier reference, or when
  // the first reaches out of that frame and their extents still meet around the earth.
  if (!are_alike || (!shape::is_within(shape->extent(), shape::frame_of(other->extent(), turn)) &&
                     shape::meet_around(shape->extent(), other->extent(), turn))) {
    shape::Frame* frame = nullptr;
    // The frame is kept with the second shape. filter_sql() puts its marker there, so one frame
    // serves all rows, and just the row's shape is taken into it.
    if (int32_t status = other->find_frame(layer, turn, &frame)) return status;
    if (int32_t code = frame->take(*a)) return GXS_map_shape_error_to_kob(code);
    // The first shape must stay the first: within and contains change their meaning when the two
    // are swapped.
    a = frame->other();
    b = frame->shape();
  }
  if (sqlite3_value_type(relation) == SQLITE_TEXT)
    return GX_shape_relation(a, b, 0, reinterpret_cast<const char*>(sqlite3_value_text(relation)),
                             result);
  *result = holds(static_cast<Operation>(sqlite3_value_int(relation)), a, b);
  return GXE_SUCCESS;
}

void meets(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (is_null(arguments[0]) || is_null(arguments[1])) return;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  GivenShapes* const given = given_shapes(context, 2, arguments[2]);
  if (!given) return;
  shape::Turn turn;
  int32_t status = given->first.read(s, given->layer, arguments[0]);
  if (!status) status = given->second.read(s, given->layer, arguments[1]);
  if (!status) status = given->layer->find_turn(&turn);
  if (status) return fail(context, status);
  // Empty shapes meet nothing, whatever the relation or pattern. They must leave here, since
  // extent() is for shapes that aren't empty.
  if (TqShapeIsNil(given->first.get()) || TqShapeIsNil(given->second.get()))
    return sqlite3_result_int(context, 0);
  const bool is_pattern = sqlite3_value_type(arguments[3]) == SQLITE_TEXT;
  // Relation 0 ends with this answer. Others go on to compare() only if the extents meet: for 6,
  // within, extents that are apart give 0 at once. A pattern is compared in either case, because
  // one like "FF*FF****" holds for shapes that are apart.
  int32_t result = shape::meet_around(given->first.extent(), given->second.extent(), turn);
  if (is_pattern || (result && sqlite3_value_int(arguments[3])))
    status = compare(*given->layer, turn, &given->first, &given->second, arguments[3], &result);
  if (status) return fail(context, status);
  sqlite3_result_int(context, result);
}

// From the coordinates of one layer to those of another, for all rows of a statement.
struct Way {
  LayerPtr from, to;
  OwnCoordref system;  // of the first, for distances in units
  ReferenceChange change;
  // Stays so when one of the two layers isn't found.
  int32_t status = GXE_LAYER_NOT_FOUND;
};

// Null without memory.
const Way* find_way(sqlite3_context* context, sqlite3_value* from, sqlite3_value* to) {
  // The way hangs on the argument `to`, and the numbers aren't compared again: both layers must be
  // the same throughout a statement. A failed way is kept as well, and its status told for later
  // rows.
  constexpr int kPlace = 2;  // of a constant
  if (const auto* known = static_cast<Way*>(sqlite3_get_auxdata(context, kPlace))) return known;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  auto way = std::make_unique<Way>();
  way->from = layer_at_work(s, sqlite3_value_int64(from));
  way->to = layer_at_work(s, sqlite3_value_int64(to));
  if (way->from && way->to) {
    way->status = copy_with_system(*way->from->info.coordref, &way->system);
    if (!way->status)
      way->status = way->change.set(*way->from->info.coordref, *way->to->info.coordref);
  }
  sqlite3_set_auxdata(context, kPlace, way.release(),
                      [](void* known) { delete static_cast<Way*>(known); });
  return static_cast<Way*>(sqlite3_get_auxdata(context, kPlace));
}

// Without a unit, null or empty, the distance is in the units of the shape's own coordinates.
int32_t surround(const GX_SHAPE* shape, double distance, const char* unit, GX_SHAPE* result) {
  constexpr int32_t kMostPoints = 100'000, kSegments = 256;  // of a circle
  return unit && *unit ? GX_shape_generate_buffer_using_units(shape, unit, distance, kSegments,
                                                              kMostPoints, result)
                       : GX_shape_generate_buffer(shape, distance, kMostPoints, result);
}

// In coordinates with more room, as text. The source is that of a layer, with its system lent.
int32_t take_beyond(const Way& way, const GX_SHAPE& source, double distance, const char* unit,
                    std::string* text) {
  // The same steps as in taken(), but with roomier references at both ends: change the source
  // over, surround it if there is a distance, take the edges across, and write the result as text.
  OwnCoordref from, to;
  int32_t status = make_roomy(*way.system, &from);
  if (!status) status = make_roomy(*way.to->info.coordref, &to);
  if (status) return status;
  const OwnShape shape = new_shape(from.get()), area = new_shape(from.get()),
                 result = new_shape(to.get());
  if (!shape || !area || !result) return GXE_OUT_OF_SERVER_MEMORY;
  status =
      GXS_map_shape_error_to_kob(TqShapeChangeCoordRef(&source, from.get(), nullptr, shape.get()));
  if (!status && distance != 0) status = surround(shape.get(), distance, unit, area.get());
  if (!status) status = take_edges(distance != 0 ? *area : *shape, *from, *to, result.get());
  int32_t size = 0;
  if (!status) status = GXS_map_shape_error_to_kob(TqShapeGetTextSize(result.get(), &size));
  if (status) return status;
  // One byte more for the zero at the end. The string counts it in its size, which is why taken()
  // passes -1 and lets SQLite stop at the zero.
  text->resize(static_cast<size_t>(size) + 1);
  return GXS_map_shape_error_to_kob(TqShapeToText(result.get(), 0, size + 1, text->data()));
}

void taken(sqlite3_context* context, int, sqlite3_value** arguments) {
  const double distance = sqlite3_value_double(arguments[3]);
  // From layer 3 to layer 3 with distance 0 the value goes back untouched, before a layer is
  // looked up or a shape read. With a distance even the same layer takes the whole way.
  const bool stays = sqlite3_value_int(arguments[1]) == sqlite3_value_int(arguments[2]);
  if (is_null(arguments[0]) || (stays && distance == 0))
    return sqlite3_result_value(context, arguments[0]);
  const Way* way = find_way(context, arguments[1], arguments[2]);
  if (!way) return sqlite3_result_error_nomem(context);
  if (way->status) return fail(context, way->status);
  GivenShapes* const given = given_shapes(context, 1, arguments[1]);
  if (!given) return;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  if (int32_t failed = given->first.read(s, given->layer, arguments[0]))
    return fail(context, failed);
  const OwnShape area = new_shape(way->system.get()), result = new_shape(way->to->info.coordref);
  if (!area || !result) return sqlite3_result_error_nomem(context);
  const GX_SHAPE* shape = given->first.get();
  int32_t status = GXE_SUCCESS;
  const auto* unit = reinterpret_cast<const char*>(sqlite3_value_text(arguments[4]));
  // The struct is copied to exchange its reference for the one with a system, which distances in
  // units need; the shape that is kept for later rows stays as it was read.
  GX_SHAPE source = *shape;
  source.coordref = way->system.get();
  if (distance != 0 && !TqShapeIsNil(shape)) {
    const bool has_unit = unit && *unit;  // metres in a layer of degrees lie nowhere on the earth
    // When the latitudes don't pass, the buffer is left out, and `area` goes on as it was created.
    if (!has_unit || !shape::check_latitudes(source))
      status = surround(&source, distance, unit, area.get());
    shape = area.get();
  }
  ShapeColumn column(s, *way->to);
  std::string_view value;
  if (!status) status = way->change.take_edges(*shape, result.get());
  // Whether the buffer or the change of coordinates ran out of range, all is done again from the
  // source, and the row gets a text instead of a blob.
  if (status == GXE_COORDINATE_OUT_OF_RANGE || status == GXE_CORRIDOR_OUT_OF_RANGE) {
    std::string text;
    if (int32_t failed = take_beyond(*way, source, distance, unit, &text))
      return fail(context, failed);
    return sqlite3_result_text(context, text.c_str(), -1, SQLITE_TRANSIENT);
  }
  // Must come before make(), which takes compressed shapes.
  if (!status) status = compress_feature(result.get(), GX_HIGH_PRECISION_MASK);
  if (!status) status = column.make(result.get(), &value);
  if (status) return fail(context, status);
  // SQLite has to copy the bytes, as they lie in the buffer of `column`, which is freed on return.
  sqlite3_result_blob(context, value.data(), static_cast<int>(value.size()), SQLITE_TRANSIENT);
}

// --- Statistics ---

void add(sqlite3_context* context, int, sqlite3_value** arguments) {
  // SQLite hands out zeroed memory at the first row and frees it by itself. Neither constructor
  // nor destructor of Summary runs, so all zeros must be a valid empty one.
  auto* summary = static_cast<Summary*>(sqlite3_aggregate_context(context, sizeof(Summary)));
  if (summary && !is_null(arguments[0])) summary->add(sqlite3_value_double(arguments[0]));
}
template <bool is_deviation>
void tell(sqlite3_context* context) {
  // Size 0 allocates nothing, so without rows this is null. NULLs aren't counted: 1, NULL, 3 make
  // two numbers and have a variance, while 5 and NULL give NULL.
  const auto* summary = static_cast<Summary*>(sqlite3_aggregate_context(context, 0));
  if (!summary || summary->count() < 2) return;  // NULL
  sqlite3_result_double(context, is_deviation ? summary->deviation() : summary->variance());
}

}  // namespace

int32_t TextShape::read(const WChar* text, const GX_COORDREF& layer) {
  const auto make = [&](const GX_COORDREF& reference) {
    shape = new_shape(&reference);
    return shape ? GX_shape_generate_from_textW(text, shape.get())
                 : int32_t{GXE_OUT_OF_SERVER_MEMORY};
  };
  // The layer's own reference comes first, and another status than out of range is final, be it
  // success or a malformed text. `roomy` is set only for the second try, by which compare() knows
  // that the shape needs a frame.
  int32_t status = make(layer);
  if (status != GXE_COORDINATE_OUT_OF_RANGE) return status;
  status = make_roomy(layer, &roomy);
  return status ? status : make(*roomy);
}

void add_shape_functions(Session& s) {
  // Innocuous functions may be called from views even with trusted_schema off; deterministic ones
  // may be worked out once for constant arguments.
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  sqlite3* database = s.database.get();
  // The numbers of arguments are fixed here, so the functions index them without looking at the
  // count. The session goes along as user data and must outlive their use.
  add_function<property>(database, "kob_shape", 3, kFlags, &s);
  add_function<meets>(database, "kob_meets", 4, kFlags, &s);
  add_function<taken>(database, "kob_taken", 5, kFlags, &s);
  sqlite3_create_function(database, "kob_variance", 1, kFlags, nullptr, nullptr, add, tell<false>);
  sqlite3_create_function(database, "kob_deviation", 1, kFlags, nullptr, nullptr, add, tell<true>);
}

}  // namespace kob::store

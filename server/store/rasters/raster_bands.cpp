/*
 * Keeps the bands of rasters as rows of kob_raster_bands and answers the commands that create,
 * alter, delete, read, list and move them. A row travels by position: fields() names the columns,
 * store() binds them and read_band() reads them, all in one order that ends with the objects of
 * kObjects. Alter and the two moves get their band from hold_band(), change it in memory and write
 * the whole row back with update_band(), inside s.whole(). That write moves the modification date
 * on, and the stamps are made of band ids and these dates. Lookups that find nothing go to
 * why_missing(), which tells a failure, a missing column and missing rights apart.
 */
#include "server/store/rasters/raster_bands.h"

#include <ctime>
#include <tuple>

#include "base/protocol/raster_objects.h"
#include "base/protocol/raster_record.h"
#include "base/raster/colormap.h"
#include "base/raster/transforms.h"
#include "client/raster/band_info.h"
#include "kob/raster_band.h"
#include "kob/raster_value.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/rasters/raster_tiles.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/tables/relations.h"

namespace kob::store {

using namespace raster;

// These 24 names are matched by position in store() and read_band(), so a new column has to be
// added at the same place in all three. With column_id and raster_id in front they make the 26 of
// kFieldCount.
const char kBandValues[] =
    "band_number, name, created, modified, flags, types, width, height, "
    "tile_width, tile_height, origin_x, origin_y, minx, miny, maxx, maxy, statistics, colormap, "
    "transforms, metadata, geodata, function, key_properties, compression";

namespace {

using Band = GX_RASBANDINFO;

// --- The objects of a band ----------------------------------------------------------------------

template <auto field>
std::string_view get_bytes(const Band& band) {
  auto* object = band.*field;
  // Some fields hold their object in flat form already, the others have to be serialized first.
  // Either way the result is a view and no copy, so it must be used before the field is replaced.
  if constexpr (std::is_same_v<decltype(object), SerializedObject*>) {
    return bytes_of(object);
  } else {
    return object ? bytes_of(object->serialize()) : std::string_view();
  }
}
template <auto field>
void set_bytes(Band& band, std::string_view bytes) {
  using Object = std::remove_pointer_t<std::remove_reference_t<decltype(band.*field)>>;
  // The new object is filled before the old one is deleted, so `bytes` may be a view into the very
  // object that is replaced. Empty bytes leave the field null.
  std::unique_ptr<Object> object;
  if (!bytes.empty()) {
    object = std::make_unique<Object>();
    memcpy(raster_objects::area(*object, static_cast<int32_t>(bytes.size())), bytes.data(),
           bytes.size());
  }
  delete std::exchange(band.*field, object.release());
}

// In the order of the columns of the table.
struct BandObject {
  // `update` is the bit of an update mask that says a change brings this object, `flag` the bit of
  // band_flags that says the band has it. An object with 0 for both can't be named by either.
  int32_t update, flag;
  std::string_view (*get)(const Band&);
  void (*set)(Band&, std::string_view);
};
// The field is a template argument, so that the getter and the setter become plain function
// pointers and the table below can be a constant.
template <auto field>
constexpr BandObject object(int32_t update, int32_t flag) {
  return {update, flag, get_bytes<field>, set_bytes<field>};
}
// The order counts twice: store() and read_band() go through it column by column, and get_object()
// finds the first four entries by the number that the client sends. The compression properties
// have no bits, so an alter leaves the stored ones as they are.
constexpr BandObject kObjects[] = {
    object<&Band::statistics>(kNewStatistics | kComputeStatistics, kHasStatistics),
    object<&Band::colormap>(kNewColormap, kHasColormap),
    object<&Band::transforms>(kNewTransforms, kHasTransforms),
    object<&Band::mvl_metadata>(kNewMetadata, kHasMvlMetadata),
    object<&Band::geodata_transform>(kNewGeodataTransform, kHasGeodataTransform),
    object<&Band::function_raster>(kNewFunctionRaster, kIsFunctionRaster),
    object<&Band::key_properties>(kNewKeyProperties, kHasKeyProperties),
    object<&Band::compression_properties>(0, 0),
};

// --- Rows of the table --------------------------------------------------------------------------

const std::string& fields() {
  // Built at the first call and not deleted, so the reference stays good even while the program
  // ends.
  static const auto& all = *new std::string(std::string("column_id, raster_id, ") + kBandValues);
  return all;
}
// One marker for each name in fields(): 2 ids and the 24 of kBandValues.
constexpr int kFieldCount = 26;

// `id` gets what the statement returns.
int32_t store(Session& s, const std::string& sql, const Band& b, int32_t* id = nullptr) {
  // The binding below fills 3 numbers, 1 name, 8 numbers, 6 reals and 8 objects, which makes 26.
  // The same sequence serves INSERT and UPDATE, since both list their columns with fields().
  Statement row = s.database.prepare(sql);
  if (!row.ok()) return s.dbms_error();
  int place = 0;
  const auto bind = [&](const auto& value) { row.bind(++place, value); };
  for (const int32_t number : {b.column_id, b.raster_id, b.sequence_number}) bind(int64_t{number});
  bind(view(b.band_name));
  for (const int32_t number : {b.creation_date, b.modification_date, b.band_flags, b.band_types,
                               b.band_width, b.band_height, b.tile_width, b.tile_height})
    bind(int64_t{number});
  for (const double number : {b.block_origin_x, b.block_origin_y, b.envelope.minx, b.envelope.miny,
                              b.envelope.maxx, b.envelope.maxy})
    bind(number);
  for (const BandObject& object : kObjects) {
    const std::string_view bytes = object.get(b);
    // The place moves on for an object that is missing, too. Its marker stays unbound and gives
    // NULL; without the step the objects after it would land one column too early.
    ++place;
    if (!bytes.empty()) row.bind_bytes(place, bytes);
  }
  // A statement with RETURNING gives a row, which has to be read before run() brings the statement
  // to its end.
  if (id) {
    if (!row.step()) return s.dbms_error();
    *id = static_cast<int32_t>(row.number(0));
  }
  return row.run() ? GXE_SUCCESS : s.dbms_error();
}

// Reads what ask_bands() selects: band_id in column 0, then the names of fields() in their order.
// `column` only counts up, so a read that is left out shifts what follows.
BandPtr read_band(const Statement& row) {
  auto band = std::make_unique<GxRasterBand>();
  GxRasterBand& b = *band;
  // The literal has four bytes with its closing zero, so the tag may not be longer than that.
  memcpy(b.tag, "BnD", sizeof b.tag);
  int column = 0;
  b.band_id = static_cast<int32_t>(row.number(column++));
  for (int32_t* number : {&b.column_id, &b.raster_id, &b.sequence_number})
    *number = static_cast<int32_t>(row.number(column++));
  put(b.band_name, row.text(column++));
  for (int32_t* number : {&b.creation_date, &b.modification_date, &b.band_flags, &b.band_types,
                          &b.band_width, &b.band_height, &b.tile_width, &b.tile_height})
    *number = static_cast<int32_t>(row.number(column++));
  for (double* number : {&b.block_origin_x, &b.block_origin_y, &b.envelope.minx, &b.envelope.miny,
                         &b.envelope.maxx, &b.envelope.maxy})
    *number = row.real(column++);
  for (const BandObject& object : kObjects) object.set(b, row.bytes(column++));
  return band;
}

// The loop ends at the last row as well as at an error, and is_done() tells which it was. After an
// error the bands read so far are still returned, so a caller that needs the full list has to look
// at s.has_failed.
std::vector<BandPtr> read_bands(Session& s, Statement& row) {
  std::vector<BandPtr> bands;
  while (row.ok() && row.step()) bands.push_back(read_band(row));
  if (row.ok() && !row.is_done()) s.note_dbms_error();
  return bands;
}

// The condition becomes part of the statement as it is. Callers give literals with two markers,
// the column first and then the band or the raster.
Statement ask_bands(Session& s, const char* condition) {
  return ask_catalogue(s,
                       "SELECT band_id, " + fields() + " FROM kob_raster_bands WHERE " + condition);
}

// False also stands for a statement that failed, which is why callers ask why_missing() for the
// status and don't assume that the row is absent.
bool has_row(Session& s, const char* sql, int64_t a, int64_t b) {
  Statement row = ask_catalogue(s, sql);
  return row.ok() && row.bind(1, a).bind(2, b).step();
}
bool has_raster(Session& s, int64_t column, int64_t raster) {
  return has_row(s, "SELECT 1 FROM kob_rasters WHERE column_id = ? AND raster_id = ?", column,
                 raster);
}

// The column and then the thing within it: what is missing first. Images have the rights of their
// table, and whoever may not do something with them finds none.
int32_t why_missing(Session& s, int64_t column, int32_t status,
                    int32_t needed = GX_SELECT_PRIVILEGE) {
  // A failed lookup looks like an empty one, so an error of the session comes before any talk of
  // missing things. Changes pass GX_UPDATE_PRIVILEGE: a row that was not touched then gives
  // GXE_NO_PERMISSION to a user without that right.
  if (s.has_failed) return s.error_status;
  const auto found = find_raster_column(s, column);
  if (!found) return why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND);
  return permissions_on(s, found->table) & needed ? status : GXE_NO_PERMISSION;
}

// The band as nobody else changes it until the transaction ends.
BandPtr hold_band(Session& s, int32_t column, int32_t id) {
  // The first read tells which raster to hold. The second one brings the row as it is after the
  // hold, since it may have been changed or deleted in between and update_band() writes back every
  // field. Null can mean a failure as well as a missing band.
  const BandPtr band = find_band(s, column, id);
  if (!band || hold_raster(s, column, band->raster_id)) return nullptr;
  return find_band(s, column, id);
}

// An object is kept when its flag says that it is there. Statistics that are to be found are those
// of pixels, which the band gets with its raster.
void keep_objects(Band& band) {
  // Requests go first, so that the loop then finds no statistics and clears their flag. Afterwards
  // flag and object agree: bytes without a flag are deleted, and a flag without bytes is cleared.
  const bool is_request = band.statistics && raster_objects::is_request(band);
  if (is_request) set_bytes<&Band::statistics>(band, {});
  for (const BandObject& object : kObjects) {
    // A flag of 0 is never found in band_flags, so without this line the compression properties
    // would be deleted each time.
    if (!object.flag) continue;
    if (!(band.band_flags & object.flag)) object.set(band, {});
    if (object.get(band).empty()) band.band_flags &= ~object.flag;
  }
}

// --- Commands -----------------------------------------------------------------------------------

template <class Work>
void take_band(Session& s, Work&& work) {
  // The record is read completely before the work starts. The band lives until `work` returns, so
  // the id that an insert sets can still be put into the answer.
  GxRasterBand band;
  GXS_initialize_rasbandinfo(&band);
  s.pass(kob::read_band, band);
  work(band);
}

void create(Session& s) {
  take_band(s, [&](GxRasterBand& band) {
    const int32_t status = s.whole([&] {
      if (!find_raster_column(s, band.column_id))
        return why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND);
      // Flags and objects are brought into line before the check, which goes by the flag alone: a
      // colormap that is announced but empty must not count as one.
      keep_objects(band);
      const int32_t status = check_colormap(s, band);
      return status ? status : insert_band(s, band);
    });
    s.answer(status, band.band_id);
  });
}

void alter(Session& s) {
  take_band(s, [&](GxRasterBand& band) { s.answer(s.whole([&] { return alter_band(s, band); })); });
}

void remove(Session& s) {
  const int64_t column = s.read<int32_t>(), band = s.read<int32_t>();
  s.answer(s.whole([&] {
    Statement row =
        ask_catalogue(s, "DELETE FROM kob_raster_bands WHERE column_id = ? AND band_id = ?");
    if (!row.ok()) return why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND);
    if (!row.bind(1, column).bind(2, band).run()) return s.dbms_error();
    // DELETE succeeds without a match, so the number of changed rows decides whether the band was
    // there.
    return s.database.num_changed()
               ? GXE_SUCCESS
               : why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND, GX_UPDATE_PRIVILEGE);
  }));
}

void get(Session& s) {
  const int64_t column = s.read<int32_t>(), id = s.read<int32_t>();
  const BandPtr band = find_band(s, column, id);
  s.answer(band ? GXE_SUCCESS : why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND));
  if (band) s.pass(write_band, *band);
}

void list(Session& s) {
  const int64_t column = s.read<int32_t>(), raster = s.read<int32_t>();
  // Asked first, because a raster without bands is a success with a count of 0, while a raster
  // that isn't there is an error.
  if (!has_raster(s, column, raster)) return s.answer(why_missing(s, column, GXE_RASTER_NOT_FOUND));
  const std::vector<BandPtr> bands = bands_of(s, column, raster);
  if (s.has_failed) return s.answer(s.error_status);
  const auto count = static_cast<int32_t>(bands.size());
  s.answer(GXE_SUCCESS, count);
  if (!count) return;
  std::vector<Band> sent;
  // These are plain copies that share their objects with `bands`, which therefore has to live
  // until the list is written.
  for (const BandPtr& band : bands) sent.push_back(*band);
  for (const BandPtr& band : bands) band->mvl_metadata = nullptr;  // the writer gives it away
  s.pass(CH_write_rasterband_list, sent.data(), count);
}

void get_raster(Session& s) {
  const int64_t column = s.read<int32_t>(), id = s.read<int32_t>();
  Statement row =
      ask_catalogue(s, "SELECT description FROM kob_rasters WHERE column_id = ? AND raster_id = ?");
  if (!row.ok() || !row.bind(1, column).bind(2, id).step())
    return s.answer(why_missing(s, column, GXE_RASTER_NOT_FOUND));
  GX_RASTERINFO raster{"RaT", static_cast<int32_t>(id), static_cast<int32_t>(column), u""};
  put(raster.description, row.text(0));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_raster, &raster);
}

// Statistics, colormap and transformations come with the length that their flat form has in front.
void get_object(Session& s) {
  const int64_t column = s.read<int32_t>(), id = s.read<int32_t>();
  const int32_t kind = s.read<int32_t>();
  // Has to be read although it isn't used, as it is part of the request.
  s.read<int32_t>();  // the raster, which the band knows
  // The kinds run from 2 to 5, and the kind less 2 is the index into both kMissing and kObjects.
  // Kind 4 gives index 2: the transforms, or GXE_NO_TRANSFORM_LIST.
  enum { kStatistics = 2, kColormap, kTransforms, kMetadata };
  if (kind < kStatistics || kind > kMetadata) return s.answer(GXE_INVALID_PARAMETER);
  const BandPtr band = find_band(s, column, id);
  if (!band) return s.answer(why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND));
  constexpr int32_t kMissing[] = {GXE_NO_BAND_STATISTICS, GXE_NO_COLORMAP, GXE_NO_TRANSFORM_LIST,
                                  GXE_NO_BAND_MVL_METADATA};
  const std::string_view object = kObjects[kind - kStatistics].get(*band);
  if (object.empty()) return s.answer(kMissing[kind - kStatistics]);
  // An object of 100 bytes is sent as 104, starting 4 bytes before its data, where its length
  // lies; metadata of 100 bytes is sent as 100. This relies on the view pointing into an object of
  // the band, not at bare bytes of a row.
  const size_t front = kind == kMetadata ? 0 : sizeof(int32_t);
  const auto length = static_cast<int32_t>(object.size() + front);
  s.answer(GXE_SUCCESS, length);
  s.pass(CH_write_block, object.data() - front, length);
}

// --- Bands in rasters ---------------------------------------------------------------------------

int32_t free_number(Session& s, const GxRasterBand& band, int32_t raster, int32_t* number) {
  // A number that is below 1 or in use is replaced by the one after the highest. In a raster with
  // bands 1, 2 and 5, a band numbered 3 keeps its 3, while one numbered 2 or 0 gets 6. The first
  // band of an empty raster gets 1 if it has no number.
  int32_t last = 0;
  bool is_taken = band.sequence_number < 1;
  for (const BandPtr& other : bands_of(s, band.column_id, raster)) {
    last = std::max(last, other->sequence_number);
    is_taken |= other->sequence_number == band.sequence_number;
  }
  *number = is_taken ? last + 1 : band.sequence_number;
  // After a failed read the list may be short, and the number must not be used.
  return s.has_failed ? s.error_status : GXE_SUCCESS;
}

int32_t add_to_raster(Session& s, int32_t column, int32_t id, int32_t raster) {
  // The raster is held before its bands are read for a free number; otherwise two bands that are
  // added at once could get the same one.
  if (int32_t status = hold_raster(s, column, raster)) return status;
  const BandPtr band = hold_band(s, column, id);
  if (!band) return why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND);
  // A raster_id of 0 means that the band is in no raster. A request for raster 0 is therefore not
  // answered with "exists", but goes on to the lookup of the raster.
  if (band->raster_id == raster && raster != 0) return GXE_RASTER_BAND_EXISTS;
  if (band->raster_id != 0) return GXE_NOT_ALLOWED;  // in another raster
  if (!has_raster(s, column, raster)) return why_missing(s, column, GXE_RASTER_NOT_FOUND);
  if (int32_t status = free_number(s, *band, raster, &band->sequence_number)) return status;
  band->raster_id = raster;
  return update_band(s, *band);
}

int32_t take_out_of_raster(Session& s, int32_t column, int32_t id, int32_t raster) {
  const BandPtr band = hold_band(s, column, id);
  if (!band) return why_missing(s, column, GXE_RASTER_BAND_NOT_FOUND);
  // A request with raster 0 takes the band out of whichever raster it is in; any other number has
  // to match. The band keeps its sequence number, which a later add tries first.
  if (band->raster_id == 0 || (raster != 0 && band->raster_id != raster))
    return GXE_BAND_NOT_IN_RASTER;
  band->raster_id = 0;
  return update_band(s, *band);
}

template <int32_t (*work)(Session&, int32_t, int32_t, int32_t)>
void move_band(Session& s) {
  // The three reads happen in the order of the declarators, which is the order of the request.
  const auto column = s.read<int32_t>(), band = s.read<int32_t>(), raster = s.read<int32_t>();
  s.answer(s.whole([&] { return work(s, column, band, raster); }));
}

// The two moves share one reader of arguments and differ in the function that move_band() gets as
// its template argument.
const Commands kCommands = {
    {Command::RasterBandCreate, served<create>},
    {Command::RasterBandAlter, served<alter>},
    {Command::RasterBandDelete, served<remove>},
    {Command::RasterBandGetById, served<get>},
    {Command::RasterBandGetList, served<list>},
    {Command::RasterBandGetObject, served<get_object>},
    {Command::RasterGetById, served<get_raster>},
    {Command::RasterAddBand, served<move_band<add_to_raster>>},
    {Command::RasterDropBand, served<move_band<take_out_of_raster>>},
};

}  // namespace

// Null doesn't tell a missing band from a failed read; callers leave that to why_missing().
BandPtr find_band(Session& s, int64_t column, int64_t band) {
  Statement row = ask_bands(s, "column_id = ? AND band_id = ?");
  if (!row.ok()) return nullptr;
  std::vector<BandPtr> found = read_bands(s, row.bind(1, column).bind(2, band));
  return found.empty() ? nullptr : std::move(found.front());
}

// Only the objects go. band_flags stays as it was and may still name them.
void drop_objects(GX_RASBANDINFO& band) {
  for (const BandObject& object : kObjects) object.set(band, {});
}

// The order by band number is part of the result: the stamps depend on it, and
// compute_statistics() takes the first band as the front one.
std::vector<BandPtr> bands_of(Session& s, int64_t column, int64_t raster) {
  Statement row = ask_bands(s, "column_id = ? AND raster_id = ? ORDER BY band_number");
  if (!row.ok()) return {};
  return read_bands(s, row.bind(1, column).bind(2, raster));
}

ImageStamp stamp_of(const std::vector<BandPtr>& bands) {
  ImageStamp stamp;
  for (const BandPtr& band : bands) stamp.add(band->band_id, band->modification_date);
  return stamp;
}

ImageStamp present_stamp(Session& s, int64_t column, int64_t raster) {
  ImageStamp stamp;
  // Reads just the two values that a stamp needs, in the order of bands_of(), so that the result
  // can be compared with stamp_of() without loading objects.
  Statement band = s.database.prepare(
      "SELECT band_id, modified FROM kob_raster_bands WHERE column_id = ? AND raster_id = ? ORDER "
      "BY band_number");
  band.bind(1, column).bind(2, raster);
  while (band.step())
    stamp.add(static_cast<int32_t>(band.number(0)), static_cast<int32_t>(band.number(1)));
  // Band ids come from AUTOINCREMENT and start at 1, so a pair with id 0 belongs to no stored
  // band.
  if (!band.is_done()) stamp.add(0, 0);
  return stamp;
}

// The mean of two numbers of colours is another colour.
int32_t check_colormap(Session& s, const GX_RASBANDINFO& band) {
  // Goes by the flags and not by the objects, so keep_objects() has to have run on the band
  // before.
  const bool has_means = (band.band_flags & kInterpolationBits) > GX_INTERPOLATION_NEAREST;
  return has_means && band.band_flags & kHasColormap
             ? s.error(GXE_INVALID_COLUMN_VALUE, kMisuse,
                       u"levels of an image with a colormap are made by GX_INTERPOLATION_NEAREST")
             : GXE_SUCCESS;
}

int32_t insert_band(Session& s, GxRasterBand& band) {
  band.creation_date = band.modification_date = static_cast<int32_t>(std::time(nullptr));
  std::string markers = "?";
  // Starts at 1 because the first marker is already there: 1 and 25 more make 26.
  for (int i = 1; i < kFieldCount; ++i) markers += ", ?";
  return store(
      s,
      "INSERT INTO kob_raster_bands (" + fields() + ") VALUES (" + markers + ") RETURNING band_id",
      band, &band.band_id);
}

int32_t update_band(Session& s, const GxRasterBand& band) {
  GX_RASBANDINFO changed = band;
  // At least one more than the stored date, even if the clock stands still or was set back: a
  // stored 1000 becomes 1001 at clock time 990, and 2000 at clock time 2000. The sum is made in 64
  // bits and capped at INT32_MAX. The caller's band keeps its old date.
  changed.modification_date = static_cast<int32_t>(std::min<int64_t>(
      std::max<int64_t>(std::time(nullptr), int64_t{band.modification_date} + 1), INT32_MAX));
  std::string markers = "?";
  for (int i = 1; i < kFieldCount; ++i) markers += ", ?";
  if (int32_t status = store(s,
                             "UPDATE kob_raster_bands SET (" + fields() + ") = (" + markers +
                                 ") WHERE band_id = " + std::to_string(band.band_id),
                             changed))
    return status;
  return s.database.num_changed()
             ? GXE_SUCCESS
             : why_missing(s, band.column_id, GXE_RASTER_BAND_NOT_FOUND, GX_UPDATE_PRIVILEGE);
}

namespace {

// Finds the statistics that a client wants.
int32_t compute_statistics(Session& s, GxRasterBand& band, GxStatistics wanted) {
  const std::vector<BandPtr> all = bands_of(s, band.column_id, band.raster_id);
  const auto place = std::ranges::find(all, band.band_id, [](const auto& b) { return b->band_id; });
  // Bands that share tiles are read through the first band, and the place of this one is its index
  // in the result: for the third band, the statistics of all.front() are computed and found[2] is
  // taken. Otherwise the band is asked itself, with index 0.
  const size_t sample = shares_tiles(band) ? place - all.begin() : 0;
  std::vector<GxStatistics> found;
  const int32_t status = with_rasters(
      s, [&] { return find_statistics(s, sample ? *all.front() : band, wanted, &found); });
  if (status || sample >= found.size()) return status;
  // The band owns the new object. Its field must be null here, which alter_band() checks before
  // the call.
  band.statistics = new GxStatistics(found[sample]);
  band.band_flags |= kHasStatistics;
  return GXE_SUCCESS;
}

bool has_tiles(Session& s, const Band& band) {
  Statement row = ask_catalogue(s, "SELECT 1 FROM kob_raster_tiles WHERE band_id = ? LIMIT 1");
  return row.ok() && row.bind(1, int64_t{band.band_id}).step();
}

// Tiles that are stored can't be read in any other way than they were written.
int32_t check_tiles(Session& s, const Band& band, const Band& changed) {
  const auto form = [](const Band& b) {
    return std::tie(b.band_types, b.tile_width, b.tile_height, b.band_width, b.band_height);
  };
  // The forms are compared first, so the tiles are looked up only for a change that would matter
  // to them. A band without tiles may take any form.
  return form(band) == form(changed) || !has_tiles(s, band)
             ? GXE_SUCCESS
             : s.error(GXE_NOT_ALLOWED, kMisuse, u"the band has pixels of another form");
}

// What a change says of the band itself, and the objects that it brings.
void take_change(const Band& changed, GxRasterBand& band) {
  // Collects the flags of objects that the change doesn't name. If the mask names only the
  // colormap, kHasColormap is taken from the change, while kHasStatistics stays as stored,
  // whatever the change says of it.
  int32_t kept_flags = 0;
  for (const BandObject& object : kObjects) {
    if (changed.update_mask & object.update) {
      // An object that the mask names but whose flag is not set is deleted. This is how a client
      // takes a colormap away.
      object.set(band, changed.band_flags & object.flag ? object.get(changed) : std::string_view());
    } else {
      kept_flags |= object.flag;
    }
  }
  band.band_flags = (changed.band_flags & ~kept_flags) | (band.band_flags & kept_flags);
  band.band_types = changed.band_types;
  put(band.band_name, view(changed.band_name));
  // A number of 0 or less leaves the band at its place in the raster.
  if (changed.sequence_number > 0) band.sequence_number = changed.sequence_number;
  band.band_width = changed.band_width;
  band.band_height = changed.band_height;
  band.tile_width = changed.tile_width;
  band.tile_height = changed.tile_height;
  band.block_origin_x = changed.block_origin_x;
  band.block_origin_y = changed.block_origin_y;
  band.envelope = changed.envelope;
  band.update_mask = changed.update_mask;
  keep_objects(band);
}

// The bits on which the levels above the pixels depend. alter_band() compares them before and
// after the change to see whether levels have to be built anew.
int32_t pyramid_of(const Band& band) {
  return band.band_flags & (kInterpolationBits | kHighestLevel | kLacksLevel1);
}

}  // namespace

int32_t alter_band(Session& s, const GX_RASBANDINFO& changed) {
  const BandPtr band = hold_band(s, changed.column_id, changed.band_id);
  if (!band) return why_missing(s, changed.column_id, GXE_RASTER_BAND_NOT_FOUND);
  if (int32_t status = check_bin_function(changed)) return status;
  if (int32_t status = check_tiles(s, *band, changed)) return status;
  // Has to be taken before take_change(), which overwrites the flags.
  const int32_t old_pyramid = pyramid_of(*band);
  take_change(changed, *band);
  if (changed.update_mask & kNewColormap || pyramid_of(*band) != old_pyramid)
    if (int32_t status = check_colormap(s, *band)) return status;
  // take_change() has dropped statistics that were a mere request, so an empty field means that
  // they are still to be found. Finished statistics from the client are kept and not computed
  // again.
  if (changed.update_mask & kComputeStatistics && changed.statistics && !band->statistics)
    if (int32_t status = compute_statistics(s, *band, *changed.statistics)) return status;
  // Comes after the check of the colormap, so that no levels are built for a change that is
  // refused, and before the row is written with the new flags.
  if (pyramid_of(*band) != old_pyramid)
    if (int32_t status = with_rasters(s, [&] { return build_pyramid(s, *band); })) return status;
  return update_band(s, *band);
}

}  // namespace kob::store

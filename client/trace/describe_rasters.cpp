// Descriptions of rasters and XML.
#include <cstdlib>
#include <cstring>

#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/system/format.h"
#include "base/thread/kept_by_thread.h"
#include "client/trace/describe.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/text_display.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

namespace kob::trace {

// Both callbacks start out null, and constinit has that done before any code runs, so start-up
// code elsewhere can't have its entries wiped. Users test a callback before calling it and take a
// result other than 0 as no answer.
constinit RasterAnswers raster_answers{};

namespace {

// One reversed axis is enough. Equal bounds are not empty: a single point, or an envelope filled
// with zeros, is listed with its coordinates.
bool is_empty(const GX_ENVELOPE& e) {
  return e.minx > e.maxx || e.miny > e.maxy;
}

// So many columns further in. The widths of the lists are made for steps of one.
std::string deeper(const char* indent, int32_t columns) {
  const std::string base = indent ? indent : "";
  // The zero-filled buffer has room for the old indent and 128 bytes more, the final zero
  // included. The callers here ask for 1 or 3 columns.
  std::string made(base.size() + 128, '\0');
  GXS_make_indent(made.data(), base.c_str(), columns);
  // Drops the unused zeros, which would otherwise count in the size of the string.
  made.resize(std::strlen(made.c_str()));
  return made;
}

// Prints the lines of one record; an absent one has none.
template <class Record, class Lines>
void describe(FILE* stream, const char* indent, const Record* record, Lines&& lines) {
  // The callback gets a Printer and must take file and indent from that, not from `stream`, so
  // that nested lists end up in the same file as the record around them.
  print_record(output(stream), indent, record, lines);
}

void pair(const Printer& p, const char* label, int32_t width, int32_t height) {
  print(p.file(), "%s%s%d x %d\n", p.indent(), label, width, height);
}
void origin(const Printer& p, const char* label, double x, double y) {
  p(label, trimmed(x, 6) + ", " + trimmed(y, 6));
}
// Needs two labels because the layout differs: an empty envelope stays on one line, after a padded
// label, while another one gets a bare label and its coordinates on the lines below, at the indent
// `inner`.
void extent(const Printer& p, const char* label, const char* label_of_empty, const GX_ENVELOPE& e,
            const std::string& inner) {
  if (is_empty(e)) return p(label_of_empty, "<EMPTY>");
  p(label, "", "\n");
  GX_list_envelope(p.file(), &e, 1, inner.c_str());
}

// Null stays null here. Calling the function directly would turn a property that was not given
// into the text "Compression Property Unknown".
const char* text_of(const GXS_COMPRESSION_PROPERTY* property) {
  return property ? GXS_rasattr_compression_property_str(property) : nullptr;
}
// Just the value that belongs to the kind counts: the bit rate for kind 2, the quality for the
// others. Two properties of kind 1 with quality 75 are the same whatever their bit rates hold.
bool is_same(const GXS_COMPRESSION_PROPERTY& a, const GXS_COMPRESSION_PROPERTY& b) {
  if (a.kind != b.kind) return false;
  return a.kind == 2 ? a.bit_rate == b.bit_rate : a.quality == b.quality;
}

void colormap(const Printer& p, const GX_RASBANDINFO& band) {
  constexpr int32_t kRgba = 2;
  int32_t type = 0, data_type = 0, count = 0;
  // The order matters: the flag is tested first, so a band without a colormap costs no call, and
  // the pointer before it is called. If the callback fails, the line is left out.
  if (!(band.band_flags & raster::kHasColormap) || !raster_answers.colormap ||
      raster_answers.colormap(&band, &type, &data_type, &count)) {
    return;
  }
  // The colon joins the name before the padding to 10 columns, so the blanks come after it.
  const std::string name = GXS_get_colormap_type_str(type) + std::string(":");
  // Type 2 is shown with 4 banks and the others with 3; the count is that of one bank, not the
  // total.
  print(p.file(), "%sColormap %-10s   DATA_%s, banks=%d, elements=%d per bank\n", p.indent(),
        name.c_str(), GXS_get_colormap_datatype_str(data_type), type == kRgba ? 4 : 3, count);
}

void first_band(const Printer& p, const GX_RASBANDINFO& band,
                const GXS_COMPRESSION_PROPERTY* property, int32_t count) {
  p("Number of Bands:      ", count);
  // With several bands the ID is left out here, as GXS_list_rasband_info then prints a numbered
  // line with the ID of each band.
  if (count == 1) p("Band ID:              ", band.band_id);
  pair(p, "Band Dimension (WxH): ", band.band_width, band.band_height);
  pair(p, "Tile Dimension (WxH): ", band.tile_width, band.tile_height);
  origin(p, "Block XY Origin:      ", band.block_origin_x, band.block_origin_y);
  double x = 0, y = 0;
  // The tile origin is not read from the band but asked for, and the line is missing when there is
  // no callback or it reports an error.
  if (raster_answers.tile_origin && !raster_answers.tile_origin(&band, &x, &y))
    origin(p, "Tile XY Origin:       ", x, y);
  GX_list_raster_band_types(p.file(), band.band_types, text_of(property), 1, p.indent());
  GX_list_raster_band_flags(p.file(), band.band_flags, 1, p.indent());
  extent(p, "Band Envelope:", "Band Envelope:        ", band.envelope, deeper(p.indent(), 1));
  p("Band Creation Date:   ", Time{band.creation_date});
  p("Band Last Modified:   ", Time{band.modification_date});
  colormap(p, band);
}

// Only what sets a band apart from the first one.
void differences(const Printer& p, const GX_RASBANDINFO& first, const GX_RASBANDINFO& band,
                 const GXS_COMPRESSION_PROPERTY* first_property,
                 const GXS_COMPRESSION_PROPERTY* property) {
  // The limit itself still counts as the same time: 10 seconds apart prints nothing, 11 seconds
  // prints the date. It holds for the modification date; creation dates are compared exactly.
  constexpr int64_t kSameTime = 10;  // seconds: written together
  if (band.band_width != first.band_width || band.band_height != first.band_height)
    pair(p, "Band Dimension (WxH): ", band.band_width, band.band_height);
  if (band.tile_width != first.tile_width || band.tile_height != first.tile_height)
    pair(p, "Tile Dimension (WxH): ", band.tile_width, band.tile_height);
  if (band.block_origin_x != first.block_origin_x || band.block_origin_y != first.block_origin_y)
    origin(p, "Block XY Origin:      ", band.block_origin_x, band.block_origin_y);
  if (band.band_flags != first.band_flags)
    GX_list_raster_band_flags(p.file(), band.band_flags, 1, p.indent());
  // A property implies a first property, since the caller takes both from one array or passes null
  // for both. That is why only `property` is tested.
  if (band.band_types != first.band_types || (property && !is_same(*property, *first_property)))
    GX_list_raster_band_types(p.file(), band.band_types, text_of(property), 0, p.indent());
  // Compares bytes, not numbers, so 0.0 and -0.0 count as different, and equal bit patterns of NaN
  // as the same.
  if (std::memcmp(&band.envelope, &first.envelope, sizeof band.envelope) != 0)
    extent(p, "Envelope:", "Envelope:              ", band.envelope, deeper(p.indent(), 1));
  if (band.creation_date != first.creation_date)
    p("Creation Date:        ", Time{band.creation_date});
  // The subtraction is done in 64 bits so that dates far apart can't overflow, and the absolute
  // value treats an earlier date like a later one.
  if (std::abs(int64_t{band.modification_date} - first.modification_date) > kSameTime)
    p("Last Modified:        ", Time{band.modification_date});
}

// Reads the band size and tile origin from the raster record itself, so
// GXS_rasterattr_set_from_bands has to run first. If that got no tile origin, the one already in
// the record is shown.
void attributes(const Printer& p, const GX_RASTERATTR& r) {
  p("Num Bands:            ", r.num_bands);
  pair(p, "Band Dimension (WxH): ", r.band_width, r.band_height);
  origin(p, "Tile XY Origin:       ", r.tile_origin_x, r.tile_origin_y);
  p("Pixel Type:           ", GXS_get_pixel_type_str(r.pixel_type));
  p("Compression:          ", compression_text(r.compression));
  p("Max Level:            ", r.max_level);
  p("Skip Level One:       ", r.flags & raster::kSkipsLevel1 ? "Yes" : "No");
  p("Interpolation:        ", GXS_get_interpolation_type_str(r.interpolation));
  if (r.mosaic_mode) p("Mosaic Mode:          ", mosaic_mode_text(r.mosaic_mode));
  p("Origin Flag Set:        ", r.flags & raster::kImageOriginSet ? "Yes" : "No");
  extent(p, "Raster Envelope:", "Raster Envelope:      ", r.extent, " ");
}

void raster_column(const Printer& p, const GX_RASCOLINFO& r, GXW_strcnv* converter) {
  char privileges[32];
  GXS_decode_privileges(r.privileges, privileges);
  p("Raster Column ID:      ", r.column_id);
  p("Description:           ", converted(converter, r.description), " \n");
  p("Database Name:         ", converted(converter, r.database));
  p("Table Owner:           ", converted(converter, r.owner));
  p("Table Name:            ", converted(converter, r.table_name));
  p("Raster Column Name:    ", converted(converter, r.column_name));
  p("Minimum Raster ID:     ", static_cast<int32_t>(r.minimum_id));
  p("Base RasterCol ID:     ", r.base_column_id);
  // Eight hex digits with leading zeros and the x behind them: a mask of 255 shows as 000000FFx.
  print(p.file(), "%sRaster Column Mask:    %8.8Xx \n", p.indent(), r.column_mask);
  p("Config. Keyword:       ", converted(converter, r.config_keyword));
  p("Privileges:            ", privileges);
  p("Creation Date:         ", Time{r.creation_date});
}

// Goes from counts to averages to the envelope. The heading and the total are printed even for an
// empty column; the line for null images appears only when there are some.
void raster_column_stats(const Printer& p, const GXS_RASTERCOLUMN_STATS& r) {
  // Rounds both sides to whole numbers: 127.6 by 128 shows as 128 x 128.
  const auto area = [&](const char* label, double width, double height, const char* after) {
    print(p.file(), "%s%s%.0f x %.0f%s\n", p.indent(), label, width, height, after);
  };
  put(p.file(), "Raster Column Statistics: \n");
  if (r.num_nulls > 0) p("Num of NULL_VALUE Images:     ", r.num_nulls);
  p("Total Images:                 ", r.num_images);
  // Without images the ranges, averages and envelope have nothing to describe, so the list ends
  // after the total.
  if (r.num_images < 1) return;
  p("Total Number of Bands:        ", r.num_bands);
  p("Total Number of Tiles:        ", r.num_tiles);
  p("Minimum Raster Number:        ", r.min_raster_id);
  p("Maximum Raster Number:        ", r.max_raster_id);
  p("Average Bands per Image:      ", Real{r.avg_bands, 1});
  area("Average Band Dimension:       ", r.avg_band_width, r.avg_band_height, " (W x H)");
  p("Average Tiles per Band:       ", Real{r.avg_tiles, 1});
  area("Average Tile Dimension:       ", r.avg_tile_width, r.avg_tile_height, " (W x H)");
  p("Average Tile Size:            ", Real{r.avg_tile_size, 1}, " bytes\n");
  p("Average Pixel Size:           ", Real{r.avg_pixel_size, 1}, " bits\n");
  const GX_ENVELOPE& e = r.envelope;
  if (is_empty(e)) return p("Envelope:                     <EMPTY>\n");
  p("Envelope:\n");
  print(p.file(), "%s\t\tminx:%16.5f,\tminy:%16.5f\n", p.indent(), e.minx, e.miny);
  print(p.file(), "%s\t\tmaxx:%16.5f,\tmaxy:%16.5f\n", p.indent(), e.maxx, e.maxy);
}

// --- XML

const char* index_type(int32_t type) {
  // Types count from 1 and the table from 0, so 3 gives "AUTO". The range is checked before the
  // table is read; 0, negative and larger values give "UNKNOWN".
  constexpr const char* kTypes[] = {"TEMPLATE", "DEFINITION", "AUTO", "AUTO_STRING"};
  return type >= 1 && type <= 4 ? kTypes[type - 1] : "UNKNOWN";
}
const char* tag_type(int32_t type) {
  // Also counted from 1: 4 gives "Date", while 0 and 6 give "Unknown".
  constexpr const char* kTypes[] = {"String", "Double", "Varchar", "Date", "DateTime"};
  return type >= 1 && type <= 5 ? kTypes[type - 1] : "Unknown";
}

void xml_column(const Printer& p, const GX_XMLCOLUMNINFO& r, GXW_strcnv* converter) {
  p("XML Column ID:         ", r.id);
  p("Table Name:            ", converted(converter, r.table_name));
  p("XML Column Name:       ", converted(converter, r.column_name));
  // A negative minimum is left out; 0 is a value and is shown.
  if (r.minimum_id >= 0) p("Minimum XML ID:        ", r.minimum_id);
  p("I/O Mode:              ", r.flags & 0x1 ? "LOAD-ONLY" : "NORMAL");
  if (r.config_keyword[0]) p("Config. Keyword:       ", converted(converter, r.config_keyword));
  // The index goes through the public function, which prints nothing when the column has none. Its
  // lines stand one column further in than those of the column.
  GXS_list_xmlindex_info(p.file(), r.index, deeper(p.indent(), 1).c_str(), converter);
}

void xml_index(const Printer& p, const GX_XMLINDEXINFO& r, GXW_strcnv* converter) {
  // The name is qualified only when an owner is known: owner "gis" and name "ix1" give "gis.ix1",
  // an empty owner just "ix1".
  const std::string owner = r.owner[0] ? converted(converter, r.owner) + '.' : "";
  p("Index ID:              ", r.reserved4);
  p("Index Name:            ", owner + converted(converter, r.name));
  p("Index Type:            ", index_type(r.index_type));
  if (r.description[0]) p("Description:           ", converted(converter, r.description));
  p("Num. of Tags:          ", r.num_tags);
  // Passes 0 for verbose, so tags show a description or exclusion only where one is set.
  GXS_list_xmltag_list(p.file(), r.tags, r.num_tags, 0, p.indent(), converter);
}

// Shows every line for a single tag, even an empty description. The short form that leaves such
// lines out is in xml_tags.
void xml_tag(const Printer& p, const GX_XMLTAGINFO& r, GXW_strcnv* converter) {
  p("Tag Name:              ", converted(converter, r.name));
  p("Tag Type:              ", tag_type(r.data_type));
  p("Alias:                 ", r.alias);
  p("Description:           ", converted(converter, r.description));
  p("Is Excluded:           ", r.is_excluded ? "True" : "False");
}

void xml_tags(const Printer& p, std::span<const GX_XMLTAGINFO> tags, bool verbose,
              GXW_strcnv* converter) {
  // 24 columns fit the longest type exactly: 3 for the number, 12 for "Tag Name:   ", 8 for
  // "DateTime" and 1 blank. A longer type name in tag_type needs a wider column here.
  const int width = static_cast<int>(std::strlen(p.indent())) + 24;
  // Three columns further in, the width of the number, so that the details stand under "Tag Name".
  const Printer detail(p.file(), deeper(p.indent(), 3).c_str());
  int32_t number = 0;
  for (const GX_XMLTAGINFO& r : tags) {
    const std::string head =
        format("%s%-*dTag Name:   %s ", p.indent(), 3, ++number, tag_type(r.data_type));
    // The width pads a short head and the precision cuts a long one, so the names line up either
    // way. Tag 1000 of type DateTime makes a head of 25 columns after the indent and loses its
    // last blank.
    print(p.file(), "%-*.*s%s\n", width, width, head.c_str(), converted(converter, r.name).c_str());
    detail("Alias:               ", r.alias);
    if (verbose || r.description[0])
      detail("Description:         ", converted(converter, r.description));
    if (verbose || r.is_excluded) detail("Is Excluded:         ", r.is_excluded ? "True" : "False");
  }
}

// The document with a line for each tag. What it does not understand as a tag it shows as it is: a
// document that is looked at this way may well be broken.
void xml_document(const Printer& p, std::string_view text, int32_t step) {
  // Applies to opening and closing tags alike, so that an overlong name is cut at the same place
  // in both and still compares equal.
  constexpr size_t kLongestTag = 1023;
  int64_t depth = 0;
  std::string last;  // the tag opened last
  // The line break comes before the tag, not after it, which lets a closing tag stay on the line
  // of its opening one. The indent stops growing at 4000 columns, at depth 2000 with a step of 2,
  // and so fits the int that printf takes as a width.
  const auto begin_line = [&] {
    print(p.file(), "\n%s%*s", p.indent(), static_cast<int>(std::min<int64_t>(depth * step, 4000)),
          "");
  };
  while (!text.empty()) {
    // Without another '<' the search gives npos, and the minimum makes the rest of the text the
    // last piece.
    const size_t end = std::min(text.find('<'), text.size());
    const std::string_view piece = text.substr(0, end);
    // Removes the '<' as well, which is printed again with the tag. At the end there is none to
    // remove, and the minimum keeps the count within the text.
    text.remove_prefix(std::min(end + 1, text.size()));
    // Skips the empty piece in front of a leading '<' and ensures that piece[0] exists below.
    if (piece.find_first_not_of(" \t\r\n") == piece.npos) continue;
    const size_t close = piece.find('>');
    if (piece[0] == '/') {
      // The name starts behind the slash, so its length is one less than the position of '>': in
      // "/b>" that is 2, which leaves 1 character. Without a '>' the rest of the piece is the
      // name.
      const std::string name(
          piece.substr(1, std::min(close == piece.npos ? close : close - 1, kLongestTag)));
      // Going back before the line begins puts the closing tag under its opening one. Surplus
      // closing tags in a broken document stay at depth 0.
      depth = std::max<int64_t>(depth - 1, 0);
      // If no other tag was opened since, the closing tag follows the text directly. In
      // "<a><b>x</b></a>" the tag b closes on its own line, but a, with b opened last, begins a
      // new one.
      if (name != last) begin_line();
      print(p.file(), "</%s>", name.c_str());
      continue;
    }
    begin_line();
    put(p.file(), "<");
    if (close == piece.npos) {
      // An unfinished tag has no name to compare, so a named closing tag after it gets its own
      // line.
      last.clear();
      put(p.file(), piece);
    } else {
      last = piece.substr(0, std::min(close, kLongestTag));
      put(p.file(), last);
      put(p.file(), ">");
      // The text behind the tag is put out unchanged, with its own blanks and line breaks and
      // without an indent.
      put(p.file(), piece.substr(close + 1));
    }
    ++depth;
  }
  put(p.file(), "\n");
}

}  // namespace
}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;
using detail::guarded;

// The text stays in a string from kept_by_thread that the next call on the thread writes over. Use
// or copy it before asking for a second property.
const char* GXS_rasattr_compression_property_str(const GXS_COMPRESSION_PROPERTY* property) {
  struct Shown {
    std::string text;
  };
  // Replaced only once the text is complete, so a caller gets an empty string, not null, if the
  // block ends early.
  const char* shown = "";
  guarded([&] {
    std::string& text = kept_by_thread<Shown>().text;
    // Kind 1 with quality 75 gives "quality=75", kind 2 with 7.5 gives "bitrate=7.5". Null and
    // other kinds share the last branch.
    if (property && property->kind == 1) {
      text = format("quality=%d", property->quality);
    } else if (property && property->kind == 2) {
      text = "bitrate=" + trimmed(property->bit_rate, 6);
    } else {
      text = "Compression Property Unknown";
    }
    shown = text.c_str();
  });
  return shown;
}

// Copies sizes and origins from the first band alone; the other bands are not compared with it.
// Both checks come before the first write, so a failed call leaves the record as it was. The
// second parameter has no effect.
int32_t GXS_rasterattr_set_from_bands(GX_RASTERATTR* raster, int32_t) {
  if (!raster) return GXE_NULL_POINTER;
  if (!raster->bands || raster->num_bands < 1) return GXE_INVALID_PARAMETER;
  const GX_RASBANDINFO& band = raster->bands[0];
  raster->band_width = band.band_width;
  raster->band_height = band.band_height;
  raster->tile_width = band.tile_width;
  raster->tile_height = band.tile_height;
  raster->block_origin_x = band.block_origin_x;
  raster->block_origin_y = band.block_origin_y;
  double x = 0, y = 0;
  // Without an answer the old tile origin stays in the record, and the call still succeeds.
  if (raster_answers.tile_origin && !raster_answers.tile_origin(&band, &x, &y)) {
    raster->tile_origin_x = x;
    raster->tile_origin_y = y;
  }
  return GXE_SUCCESS;
}

void GXS_list_rasterbands(FILE* stream, const GX_RASTERATTR* raster_,
                          const GXS_COMPRESSION_PROPERTY* const* properties, const char* indent) {
  describe(stream, indent, raster_, [&](const Printer& p, const GX_RASTERATTR& r) {
    p("Raster ID:            ", r.raster_id);
    p(r.num_bands < 2 ? "Raster Band Info:\n" : "Raster Bands Info:\n");
    // `properties` points to a pointer to the array, hence the one dereference. The array itself
    // must have a property for each band, as GXS_list_rasband_info indexes it by band.
    GXS_list_rasband_info(p.file(), r.bands, properties ? *properties : nullptr, r.num_bands,
                          deeper(p.indent(), 1).c_str());
  });
}

// The record is not const because a full listing writes the values of the first band into it, and
// the caller's copy keeps them.
void GXS_list_rasattr_info(FILE* stream, GX_RASTERATTR* raster_, int32_t full, const char* indent) {
  describe(stream, indent, raster_, [&](const Printer& p, const GX_RASTERATTR& r) {
    p("Raster ID:            ", r.raster_id);
    // The values are set before they are printed. Without bands the setting fails, and only the
    // raster ID is shown.
    if (full && GXS_rasterattr_set_from_bands(raster_, 1) == GXE_SUCCESS) attributes(p, r);
  });
}

void GXS_list_rasband_info(FILE* stream, const GX_RASBANDINFO* bands,
                           const GXS_COMPRESSION_PROPERTY* properties, int32_t count,
                           const char* indent) {
  // Tested before anything is printed, since the code below reads bands[0] without asking for the
  // count.
  if (count < 1) return;
  describe(stream, indent, bands, [&](const Printer& p, const GX_RASBANDINFO& first) {
    // Describes the first band in full; with more than one, a numbered line for each band follows,
    // holding just what differs from the first.
    first_band(p, first, properties, count);
    if (count < 2) return;
    const Printer inner(p.file(), deeper(p.indent(), 1).c_str());
    // Starts with the first band although it was just described: compared with itself it gives its
    // ID line and no differences, so the numbering is complete.
    for (int32_t i = 0; i < count; ++i) {
      print(p.file(), "%sBand%2d ID:            %d (Sequence num %d)\n", p.indent(), i + 1,
            bands[i].band_id, bands[i].sequence_number);
      differences(inner, first, bands[i], properties, properties ? &properties[i] : nullptr);
    }
  });
}

void GXS_list_raster_tile_stats(FILE* stream, const GXS_RASTER_TILE_STATS* stats,
                                const char* indent) {
  describe(stream, indent, stats, [](const Printer& p, const GXS_RASTER_TILE_STATS& r) {
    p("Total # tiles:        ", r.num_tiles);
    p("Min Tile Size:        ", r.min_size, " bytes\n");
    p("Max Tile Size:        ", r.max_size, " bytes\n");
    p("Avg Tile Size:        ", Real{r.avg_size, 0}, " bytes\n");
  });
}
void GXS_list_rastercolumn_info(FILE* stream, const GX_RASCOLINFO* column, const char* indent,
                                GXW_strcnv* converter) {
  describe(stream, indent, column,
           [&](const Printer& p, const GX_RASCOLINFO& r) { raster_column(p, r, converter); });
}
void GXS_list_rastercolumn_stats(FILE* stream, const GXS_RASTERCOLUMN_STATS* stats,
                                 const char* indent) {
  describe(stream, indent, stats, raster_column_stats);
}

void GXS_list_xmlcolumn_info(FILE* stream, const GX_XMLCOLUMNINFO* column, const char* indent,
                             GXW_strcnv* converter) {
  describe(stream, indent, column,
           [&](const Printer& p, const GX_XMLCOLUMNINFO& r) { xml_column(p, r, converter); });
}
void GXS_list_xmlindex_info(FILE* stream, const GX_XMLINDEXINFO* index, const char* indent,
                            GXW_strcnv* converter) {
  describe(stream, indent, index,
           [&](const Printer& p, const GX_XMLINDEXINFO& r) { xml_index(p, r, converter); });
}
void GXS_list_xmltag_info(FILE* stream, const GX_XMLTAGINFO* tag, const char* indent,
                          GXW_strcnv* converter) {
  describe(stream, indent, tag,
           [&](const Printer& p, const GX_XMLTAGINFO& r) { xml_tag(p, r, converter); });
}
void GXS_list_xmltag_list(FILE* stream, const GX_XMLTAGINFO* tags, int32_t count, int32_t verbose,
                          const char* indent, GXW_strcnv* converter) {
  // The record handed in is only the first tag and goes unused, as xml_tags walks the whole array.
  // It serves to print nothing for a null array.
  describe(stream, indent, tags, [&](const Printer& p, const GX_XMLTAGINFO&) {
    xml_tags(p, items(tags, count), verbose != 0, converter);
  });
}
void GXS_list_xml_document(FILE* stream, const GX_XMLDOC* document, int32_t step,
                           const char* indent) {
  // The length is tested before it is converted to an unsigned size, where a negative one would
  // become huge.
  if (!document || !document->text || document->length < 1) return;
  // The text ends at its length or at the first zero byte, whichever comes first, so it needs no
  // final zero.
  const std::string_view text(document->text, strnlen(document->text, document->length));
  // Returns here so that an empty text prints nothing, not even the line break that xml_document
  // ends with.
  if (text.empty()) return;
  // A step below 1 means the default of 2 columns for each level.
  describe(stream, indent, document,
           [&](const Printer& p, const GX_XMLDOC&) { xml_document(p, text, step < 1 ? 2 : step); });
}

/*
 * Moves features over a channel in two forms: compressed, as a byte buffer with an optional
 * annotation text, and as the feature structure, a header followed by arrays of points, z and m
 * values. Each form has narrower layouts for older peers. A structure is read into a local header
 * and local arrays, and the caller's shape takes them over only when everything has arrived. The
 * coders at the end handle the header or a single array for callers that sequence these
 * themselves.
 */
#include "base/protocol/feature_record.h"

#include <cerrno>
#include <cstdio>
#include <memory>
#include <vector>

#include "base/feature/feature.h"
#include "base/feature/format.h"
#include "base/geometry/tq.h"

using namespace kob;
using wire::Feature;

namespace {

// Posts fail only because the other side has gone.
void report(const char* item) {
  // perror prints the text for errno, which is set here so that the message does not depend on
  // what an earlier call left there.
  errno = EPIPE;
  std::perror(item);
}

}  // namespace

// --- The compressed feature ---------------------------------------------------------------------

namespace {

// Do the bytes say that there is an annotation? Then its text follows them, if there are any.
bool has_annotation(const GX_SHAPE& shape) {
  feature::Header header;
  return feature::read_header(shape, &header) && (header.contents & feature::kHasAnno);
}

// Room for the bytes that come. The capacity tells what the buffer held before, which may be gone.
bool make_room(GX_SHAPE& shape, int32_t size) {
  if (shape.compressed && size <= shape.compressed_size) return true;
  // If realloc fails the old buffer is still valid and still the shape's, with its capacity
  // unchanged.
  void* buffer = std::realloc(shape.compressed, size);
  if (!buffer) return false;
  shape.compressed = static_cast<uint8_t*>(buffer);
  shape.compressed_size = size;
  return true;
}

// The order is feature id, number of points, entity type, size, bytes and then, if the bytes
// announce an annotation, its text. The reader finds out about the text from the bytes themselves;
// no flag is sent for it.
struct CompressedFeature {
  using Record = GX_SHAPE;
  using Count = int32_t;
  static constexpr Item kItem = Item::kCompressedFeature;

  enum Layout { kNow, k102 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, k64BitIds) ? kNow : k102; }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    identity(f, r, layout);
    f(r.entity_type);
    // bytes() must run first: on reading, has_annotation() looks into the buffer that it has just
    // filled.
    const bool has_text = bytes(f, r) && has_annotation(r);
    if (!f.ok()) return;
    if (!f.reading()) {
      if (has_text) write_text(f, r);
    } else if (has_text && r.anno) {
      f(r.anno->text);
    } else if (r.anno) {
      // Clears the text of a feature that was read into this shape before.
      r.anno->text[0] = 0;  // what else follows is skipped with the item
    }
  }

  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    blocks.posts([&](Posts& f) {
      identity(f, r, layout);
      f.bytes(&r.entity_type, 4);  // with the two bytes behind it
      const bool has_text = bytes(f, r) && has_annotation(r);
      if (!f.ok()) return;
      if (!has_text) {
        if (f.reading() && r.anno) r.anno->text[0] = 0;
      } else if (!f.reading()) {
        write_text(f, r);
      } else if (r.anno) {
        f(r.anno->text);
      } else {
        // Nothing here wants the text, but it has been posted.
        WChar* dropped = nullptr;
        // Left untaken, this post would be mistaken for the start of what comes next.
        f.dynamic(dropped);
        std::free(dropped);
      }
    });
  }

 private:
  template <class Fields>
  static void identity(Fields& f, Record& r, Layout layout) {
    if (layout == kNow) {
      f(r.feature_id);
    } else {
      // Older peers know 32-bit ids and get the lower half.
      f.low(r.feature_id);
    }
    f(r.num_points);
  }
  template <class Fields>
  static bool refuse(const Fields& f, const char* item) {
    // Only failed posts on the writing side are reported; XDR and reading leave it to the status.
    if (!f.reading() && !std::is_same_v<Fields, XdrFields>) report(item);
    return false;
  }
  // False when none travel; the reader's buffer is then left alone.
  template <class Fields>
  static bool bytes(Fields& f, Record& r) {
    // A negative size from the library counts as no bytes, so 0 is sent and nothing follows it.
    int32_t size = f.reading() ? 0 : std::max(GXS_get_compressed_buffer_size(&r), 0);
    if (!f.ok()) return false;
    f(size);
    if (!f.ok()) return refuse(f, "WRITE COMPRESSED FEATURE BUFFER SIZE");
    if (size <= 0) return false;
    // The size is the peer's word, so can_come() is asked before memory is taken for it. The
    // capacity may exceed the size: 40 bytes into a buffer of 100 leave it at 100.
    if (f.reading() && f.can_come(size) && !make_room(r, size)) f.fail(kNoMemory);
    if (!f.ok()) return false;
    f.bytes(r.compressed, size);
    return f.ok() || refuse(f, "WRITE COMPRESSED FEATURE BUFFER");
  }
  template <class Fields>
  static void write_text(Fields& f, Record& r) {
    // The bytes have already promised a text, so a shape without an annotation sends an empty one.
    f.write_text(r.anno ? view(r.anno->text) : TextView());
  }
};

}  // namespace

// The second of these uses the older layout whatever the channel speaks.
KOB_DEFINE_RECORD(compressed_feature, CompressedFeature, CompressedFeature::layout(channel))
KOB_DEFINE_RECORD(compressed_feature_102, CompressedFeature, CompressedFeature::k102)
KOB_DEFINE_XDR_RECORD(compressed_feature, CompressedFeature, CompressedFeature::kNow)

// --- The feature structure ----------------------------------------------------------------------

namespace {

// The block exchanged within a process in the 102 layout. The pointers serve the reader as signs
// of which arrays follow and are not followed.
struct Feature102 {
  char tag[4];
  uint32_t library_flags;
  uint32_t feature_id;
  int32_t num_points;
  int16_t entity_type;
  GX_SYSTEM_ENVELOPE envelope;
  int64_t min_z, max_z, min_m, max_m;
  double area, length;
  const void* points;
  const void* z;
  const void* m;
  int32_t allocated_points;
  uint16_t parametric_flags;
  const void* coordref;
};
// These checks pin the padding: entity_type ends at 18 and the envelope starts at 24;
// parametric_flags ends at 134 and coordref starts at 136, which gives 144.
GX_RECORD_SIZE(Feature102, 144);
GX_FIELD_AT(Feature102, entity_type, 16);
GX_FIELD_AT(Feature102, envelope, 24);

// The front of GX_SHAPE up to compressed_size is posted, taken and copied as one piece. A field
// added or moved within it changes what crosses, and the check on 160 stops the build.
constexpr size_t kLibraryPart = offsetof(GX_SHAPE, compressed_size);
static_assert(kLibraryPart == 160);

struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
using Values = std::unique_ptr<int64_t, Free>;

// The arrays that come with a shape.
struct Arrays {
  bool has_z = false, has_m = false;
  Values points, z, m;

  bool allocate(int64_t count) {
    const auto make = [](int64_t size) {
      return Values(static_cast<int64_t*>(std::calloc(size, sizeof(int64_t))));
    };
    // Two values for each point, x and y in turn.
    points = make(2 * count);
    if (has_z) z = make(count);
    if (has_m) m = make(count);
    return points && (!has_z || z) && (!has_m || m);
  }
};

// Gives the shape what was read. What is the shape's own or the library's stays.
void install(GX_SHAPE& shape, const GX_SHAPE& read, Arrays& arrays) {
  // Copied first, because the next line overwrites the shape's pointers, which are still needed to
  // keep or free them.
  GX_SHAPE old = shape;
  // In the current layout the header carries the writer's pointers too. Those must not stay in the
  // shape, which is why the pointers are set anew below.
  memcpy(static_cast<void*>(&shape), &read, kLibraryPart);
  memcpy(shape.tag, old.tag, sizeof shape.tag);
  shape.coordref = old.coordref;
  shape.sorted_points = old.sorted_points;
  shape.parametric = old.parametric;
  // A curve travels as the points that stand for it.
  if (!shape.parametric) shape.parametric_flags &= ~GX_SHAPE_IS_PARAMETRIC;
  // Without points no arrays came, so the shape keeps its own together with their capacity.
  if (read.num_points < 1) {
    shape.points = old.points;
    shape.z = old.z;
    shape.m = old.m;
    shape.allocated_points = old.allocated_points;
    return;
  }
  // The old arrays must come from malloc or its kin. An array that did not come leaves a null
  // pointer in the shape.
  std::free(old.points);
  std::free(old.z);
  std::free(old.m);
  shape.points = reinterpret_cast<GX_SYSTEM_POINT*>(arrays.points.release());
  shape.z = arrays.z.release();
  shape.m = arrays.m.release();
  // The capacity is that of the new arrays, not the one the writer announced.
  shape.allocated_points = read.num_points;
}

constexpr int32_t kPointSize = sizeof(GX_SYSTEM_POINT);
// A thread of the same process posts what it has; a peer on a socket may only claim to have it.
constexpr int32_t most_points(const XdrFields&) {
  return kLargestXdrItem / kPointSize;
}
constexpr int32_t most_points(const wire::ReadBlocks&) {
  // With 16-byte points this is 134,217,727, so twice the count, as used for x and y, still fits
  // into 32 bits.
  return INT32_MAX / kPointSize;
}

// Reads the arrays behind a header: `take` gets each with its number of values.
template <class Mover, class Take>
void read_arrays(Mover& mover, GX_SHAPE& shape, const GX_SHAPE& header, Arrays& arrays,
                 Take&& take) {
  if (mover.status() != GXE_SUCCESS) return;
  const int32_t count = header.num_points;
  // Tested before allocating, so an oversized count costs no memory.
  if (count > most_points(mover)) return mover.fail(GXE_FAILED);
  if (count > 0) {
    if (!arrays.allocate(count)) return mover.fail(kNoMemory);
    // The later calls are made even if this one fails, so take must do nothing once the mover has
    // failed.
    take(arrays.points.get(), 2 * count);
    if (arrays.has_z) take(arrays.z.get(), count);
    if (arrays.has_m) take(arrays.m.get(), count);
  }
  if (mover.status() != GXE_SUCCESS) return;
  // Up to here the caller's shape has not been changed.
  if (TqsShapeSetActive(&shape) != 0) return mover.fail(GXE_FAILED);
  install(shape, header, arrays);
}

void code_values(XdrFields& f, int64_t* values, int32_t count, Feature layout) {
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    if (layout == Feature::k83) {
      f.low(values[i]);
    } else {
      f(values[i]);
    }
  }
}

// The numbers of the structure. 8.3 sends the low half of all but the floating ones.
void code_header(XdrFields& f, GX_SHAPE& r, Feature layout, Arrays& arrays) {
  const auto values = [&](auto&... value) {
    if (layout == Feature::k83) {
      (f.low(value), ...);
    } else {
      f.each(value...);
    }
  };
  f(r.library_flags);
  if (layout == Feature::kNow) {
    f(r.feature_id);
  } else {
    // Unlike the signed numbers, the id is widened as unsigned: 3,000,000,000 comes back as
    // itself, while 4,294,967,297 comes back as 1.
    uint32_t id = static_cast<uint32_t>(r.feature_id);
    f(id);
    if (f.reading()) r.feature_id = id;
  }
  f.each(r.num_points, r.entity_type);
  values(r.envelope.minx, r.envelope.miny, r.envelope.maxx, r.envelope.maxy);
  values(r.min_z, r.max_z, r.min_m, r.max_m);
  f.each(r.area, r.length);
  // On reading these start from the given record's pointers and are overwritten. Those for z and m
  // decide which arrays are expected; the other two merely keep the place in the stream.
  uint32_t has_points = r.points != nullptr, has_z = r.z != nullptr, has_m = r.m != nullptr,
           has_coordref = r.coordref != nullptr;
  f.each(has_points, has_z, has_m, has_coordref);
  arrays.has_z = has_z;
  arrays.has_m = has_m;
  // For 8.3 the reader's header keeps its initial 0 here.
  if (layout != Feature::k83) f(r.parametric_flags);
}

}  // namespace

namespace kob::wire {

void feature(XdrFields& f, GX_SHAPE& shape, Feature layout) {
  Arrays arrays;
  if (f.reading()) {
    // Zeroed, since the 8.3 layout does not fill every field.
    GX_SHAPE header{};
    code_header(f, header, layout, arrays);
    return read_arrays(f, shape, header, arrays, [&](int64_t* values, int32_t count) {
      code_values(f, values, count, layout);
    });
  }
  // Refused before the header goes out; otherwise the peer would wait for points that never come.
  if (shape.num_points > 0 && !shape.points) return f.fail(GXE_BAD_SHAPE);
  code_header(f, shape, layout, arrays);
  if (shape.num_points < 1) return;
  // Treats the points as a plain run of x, y, x, y.
  code_values(f, &shape.points->x, 2 * shape.num_points, layout);
  if (shape.z) code_values(f, shape.z, shape.num_points, layout);
  if (shape.m) code_values(f, shape.m, shape.num_points, layout);
}

template <class Convert, class Block>
static void convert(Convert& c, GX_SHAPE& r, Block& b) {
  c.out(r.tag, b.tag);
  c(r.library_flags, b.library_flags);
  c(r.feature_id, b.feature_id);
  c(r.num_points, b.num_points);
  c(r.entity_type, b.entity_type);
  c(r.envelope.minx, b.envelope.minx);
  c(r.envelope.miny, b.envelope.miny);
  c(r.envelope.maxx, b.envelope.maxx);
  c(r.envelope.maxy, b.envelope.maxy);
  c(r.min_z, b.min_z);
  c(r.max_z, b.max_z);
  c(r.min_m, b.min_m);
  c(r.max_m, b.max_m);
  c(r.area, b.area);
  c(r.length, b.length);
  c.out(r.points, b.points);
  c.out(r.z, b.z);
  c.out(r.m, b.m);
  c(r.allocated_points, b.allocated_points);
  c(r.parametric_flags, b.parametric_flags);
  c.out(r.coordref, b.coordref);
}

// Posts the header and then each array by itself. The reader takes the same number of posts, which
// it works out from num_points and the z and m pointers in the header.
void feature(WriteBlocks& blocks, GX_SHAPE& shape, Feature layout) {
  if (blocks.status() != GXE_SUCCESS) return;
  // Nothing of the feature has been posted yet at this point.
  if (shape.num_points > 0 && !shape.points) return blocks.fail(GXE_BAD_SHAPE);
  const bool is_83 = layout == Feature::k83;
  const auto done = [&](bool posted, const char* item) {
    if (!posted) report(item);
    if (!posted) blocks.fail(GXE_FAILED);
    return posted;
  };
  if (layout == Feature::kNow) {
    if (!done(blocks.end().post(&shape, kLibraryPart), "WRITE FEAT")) return;
  } else {
    if (is_83) {
      blocks.as<GX_SHAPE_83>(shape);
    } else {
      blocks.as<Feature102>(shape);
    }
    if (!done(blocks.status() == GXE_SUCCESS, is_83 ? "WRITE FEATURE83" : "WRITE FEATURE102"))
      return;
  }
  const auto post = [&](const int64_t* values, size_t count, const char* item) {
    if (!is_83) return done(blocks.end().post(values, count * sizeof *values), item);
    // Narrowing keeps the lower 32 bits of each value, as f.low does over XDR.
    const std::vector<int32_t> low(values, values + count);
    return done(blocks.end().post(low.data(), count * sizeof(int32_t)), item);
  };
  if (shape.num_points < 1) return;
  const size_t count = shape.num_points;
  if (!post(&shape.points->x, 2 * count, is_83 ? "WRITE XY PTS 83" : "WRITE XY PTS")) return;
  if (shape.z && !post(shape.z, count, is_83 ? "WRITE Z PTS 83" : "WRITE Z PTS")) return;
  // The last post, so no result is needed; done() has recorded a failure.
  if (shape.m) post(shape.m, count, is_83 ? "WRITE M VALS 83" : "WRITE M VALS");
}

void feature(ReadBlocks& blocks, GX_SHAPE& shape, Feature layout) {
  if (blocks.status() != GXE_SUCCESS) return;
  GX_SHAPE header{};
  Arrays arrays;
  // Which arrays follow is told by the writer's pointers.
  const auto note = [&](const auto& block) {
    // The writer's pointers are compared with null and nothing more.
    arrays.has_z = block.z != nullptr;
    arrays.has_m = block.m != nullptr;
  };
  if (layout == Feature::kNow) {
    if (!blocks.end().take(&header, kLibraryPart)) return blocks.fail(GXE_FAILED);
    note(header);
  } else if (layout == Feature::k102) {
    Feature102 block;
    blocks.as(header, block);
    note(block);
  } else {
    GX_SHAPE_83 block;
    blocks.as(header, block);
    note(block);
  }
  read_arrays(blocks, shape, header, arrays, [&](int64_t* values, int32_t count) {
    // 8.3 posts 4 bytes per value into room made for 8, so the array is half filled at first.
    const size_t size = count * (layout == Feature::k83 ? sizeof(int32_t) : sizeof(int64_t));
    if (blocks.status() != GXE_SUCCESS) return;
    if (!blocks.end().take(values, size)) return blocks.fail(GXE_FAILED);
    if (layout != Feature::k83) return;
    // The 32-bit values lie at the front; widened from behind, none is written over before its
    // turn.
    for (int32_t i = count - 1; i >= 0; --i) {
      int32_t value;
      // Copied out before the store, as source and target overlap for i = 0. With three values,
      // the last moves from bytes 8-11 to 16-23, then the middle one from 4-7 to 8-15.
      memcpy(&value, reinterpret_cast<char*>(values) + i * sizeof value, sizeof value);
      values[i] = value;
    }
  });
}

}  // namespace kob::wire

// --- Coders -------------------------------------------------------------------------------------

namespace {

template <class Value>
bool_t code_array(XDR* xdr, Value* values, int32_t count) {
  XdrFields f(xdr);
  Value unused{};
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    // Without an array the values still pass through the stream: a reader skips them and a writer
    // sends zeros.
    Value& value = values ? values[i] : unused;
    // Points go as x and y, other elements as one number.
    if constexpr (requires { value.x; }) {
      f.each(value.x, value.y);
    } else {
      f(value);
    }
  }
  return f.ok();
}

}  // namespace

// Codes the header alone. On decoding, the flags for the arrays are read and dropped, and the
// shape's pointers stay as they are.
bool_t xdr_FEATURE_STRUCT(XDR* xdr, GX_SHAPE* shape) {
  XdrFields f(xdr);
  Arrays arrays;
  code_header(f, *shape, Feature::kNow, arrays);
  return f.ok();
}
// The same order as code_header() for 8.3. The fields of this structure are narrow already, so
// they go as they are, and no parametric flags follow.
bool_t xdr_FEATURE_STRUCT_83(XDR* xdr, GX_SHAPE_83* shape) {
  XdrFields f(xdr);
  GX_SHAPE_83& r = *shape;
  f.each(r.library_flags, r.feature_id, r.num_points, r.entity_type);
  f.each(r.envelope.minx, r.envelope.miny, r.envelope.maxx, r.envelope.maxy);
  f.each(r.min_z, r.max_z, r.min_m, r.max_m, r.area, r.length);
  uint32_t present[] = {r.points != nullptr, r.z != nullptr, r.m != nullptr, r.coordref != nullptr};
  // Tells on encoding which pointers are set; on decoding the four values are read past.
  f(present);
  return f.ok();
}
bool_t xdr_FEATURE_XYPTS(XDR* xdr, GX_SYSTEM_POINT* points, int32_t count) {
  return code_array(xdr, points, count);
}
bool_t xdr_FEATURE_XYPTS_83(XDR* xdr, GX_POINT_83* points, int32_t count) {
  return code_array(xdr, points, count);
}
bool_t xdr_FEATURE_ZPTS(XDR* xdr, int64_t* values, int32_t count) {
  return code_array(xdr, values, count);
}
bool_t xdr_FEATURE_ZPTS_83(XDR* xdr, int32_t* values, int32_t count) {
  return code_array(xdr, values, count);
}
bool_t xdr_FEATURE_MVALS(XDR* xdr, int64_t* values, int32_t count) {
  return code_array(xdr, values, count);
}
bool_t xdr_FEATURE_MVALS_83(XDR* xdr, int32_t* values, int32_t count) {
  return code_array(xdr, values, count);
}
// A single point is coded as an array of one.
bool_t xdr_POINT_90(XDR* xdr, GX_SYSTEM_POINT* point) {
  return code_array(xdr, point, 1);
}
bool_t xdr_POINT_83(XDR* xdr, GX_POINT_83* point) {
  return code_array(xdr, point, 1);
}
// The corner order matches the envelope within the feature header.
bool_t xdr_ENVELOPE_83(XDR* xdr, GX_ENVELOPE_83* envelope) {
  XdrFields f(xdr);
  f.each(envelope->minx, envelope->miny, envelope->maxx, envelope->maxy);
  return f.ok();
}

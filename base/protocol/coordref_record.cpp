/*
 * Carries coordinate references and the spatial references that contain them, over XDR or as
 * memory blocks between in-process peers. The peer's release decides the layout, and each older
 * one brings less of the record; set_read then gives the fields that did not come a defined state.
 * XDR moves numbers and the description only, while in-process peers also pass pointers to their
 * coordinate systems, which the reader clones while the writer waits. A spatial reference sends
 * its own fields first and then its coordinate reference in the matching layout.
 */
#include "base/protocol/coordref_record.h"

#include <cstdlib>
#include <memory>

#include "base/projection/ku.h"

using namespace kob;
using wire::Coordref;

namespace kob::wire {

// Two series of releases are mixed here, so a plain comparison will not do. 92007 and 89103 get
// kNow, 92006 and 89102 get k91, 89000 gets k83. 90000 is above 89103 but outside its series, and
// gets k91.
Coordref coordref_layout(int32_t release) {
  if (release >= 92007 || (release >= 89103 && release <= 89999)) return Coordref::kNow;
  return release < 89001 ? Coordref::k83 : Coordref::k91;
}

Coordref coordref_layout(const CHANLSYS* channel) {
  return channel->old_protocol ? Coordref::k30 : coordref_layout(channel->release);
}

namespace {

constexpr char kTag[4] = "CrS";

// What a reader knows of a reference once it has come.
void set_read(GX_COORDREF& r, Coordref layout) {
  memcpy(r.tag, kTag, sizeof r.tag);
  r.open = 0;
  // Older layouts bring no cluster tolerances. The flag says so, since the record still holds
  // whatever was there before.
  r.flags = layout == Coordref::kNow ? 0 : GX_COORDREF_NO_CLUSTER_TOL;
  if (layout == Coordref::k83 || layout == Coordref::k30) r.srid = 0;
  if (layout == Coordref::k30) r.id = 0;
}

// The length travels twice: by itself and in front of the bytes. Without a text the reader keeps
// the one it has.
void code_description(XdrFields& f, GX_COORDREF& r) {
  // The terminator is not counted here: "abc" goes as 3, 3 and its bytes. Null and an empty text
  // both go as a single 0.
  uint32_t length = r.description ? static_cast<uint32_t>(strlen(r.description)) : 0;
  f(length);
  if (!f.ok() || length == 0) return;
  if (!f.reading()) {
    f(length);
    return f.bytes(r.description, length);
  }
  uint32_t count = 0;
  f(count);
  if (!f.ok()) return;
  // The second length may be smaller than the first, never larger, because the buffer is made for
  // the first.
  if (count > length || length >= kLargestXdrItem) return f.fail(GXE_FAILED);
  char* text = static_cast<char*>(std::realloc(r.description, size_t{length} + 1));
  if (!text) return f.fail(GXE_FAILED);
  // Stored at once, since realloc may have freed the old block. The description must therefore be
  // null or come from malloc.
  r.description = text;
  text[0] = 0;
  f.bytes(text, count);
  // Ends the text behind what came, or makes it empty if the bytes failed.
  text[f.ok() ? count : 0] = 0;
}

}  // namespace

// The order of the calls is the order on the wire. Every newer layout adds fields behind those of
// the older one, so a reader with the wrong layout would be out of step with all that follows.
void coordref(XdrFields& f, GX_COORDREF* record, Coordref layout) {
  if (!record) return f.fail(GXE_BAD_COORDREF);
  GX_COORDREF& r = *record;
  f.each(r.falsex, r.falsey, r.falsez, r.falsem, r.xyunits, r.zunits, r.munits);
  f.each(r.xy_round, r.z_round, r.m_round, r.xy_half_su, r.z_half_su, r.m_half_su);
  code_description(f, r);
  if (layout != Coordref::k30) f(r.id);
  if (layout == Coordref::kNow || layout == Coordref::k91) f(r.srid);
  if (layout == Coordref::kNow) f.each(r.xy_cluster_tol, r.z_cluster_tol, r.m_cluster_tol);
  // Only a complete record gets its tag and defaults.
  if (f.reading() && f.ok()) set_read(r, layout);
}

namespace {

// How much of the record crosses as a block. The vertical system at its end came last.
constexpr Since kVerticalSystems{92011, 89106};
// Every older block is the beginning of the current record, so its size is the offset of the first
// member it lacks. Members have to keep their order for that. Even a peer with the current layout
// may be too old for vertcs, and its block ends there.
size_t block_size(const CMEM_END& end, Coordref layout) {
  switch (layout) {
    case Coordref::k30:
      return offsetof(GX_COORDREF, id);
    case Coordref::k83:
      return offsetof(GX_COORDREF, flags);
    case Coordref::k91:
      return offsetof(GX_COORDREF, xy_cluster_tol);
    case Coordref::kNow:
      break;
  }
  return kVerticalSystems.reached(end.side, end.release) ? sizeof(GX_COORDREF)
                                                         : offsetof(GX_COORDREF, vertcs);
}

// The peer's object or the record's own? An equal one stays, so that reading the same reference
// again and again does not build its system anew. False without memory.
template <class Object, class Equal, class Clone, class Delete>
bool settle(const Object* peers, Object** own, Equal&& equal, Clone&& clone, Delete&& release) {
  // Nothing from the peer leaves the record's own object as it is.
  if (!peers || (*own && equal(*own, peers))) return true;
  // Cloned before the old one is released, so a failure costs the record nothing.
  Object* copy = clone(peers);
  if (!copy) return false;
  if (*own) release(*own);
  *own = copy;
  return true;
}

}  // namespace

void coordref(WriteBlocks& blocks, GX_COORDREF* r, Coordref layout) {
  if (!r) return blocks.fail(GXE_BAD_COORDREF);
  if (blocks.status() != GXE_SUCCESS) return;
  CMEM_END& end = blocks.end();
  const bool has_text = r->description && *r->description;
  // Here the terminator counts: "abc" gives 4, where XDR sends 3. Null and empty both give 0.
  const int32_t length = has_text ? static_cast<int32_t>(strlen(r->description)) + 1 : 0;
  // The peer copies them, out of this side's memory.
  const bool has_objects = r->coordsys || r->vertcs;
  // The block carries bare pointers to the systems. The writer may not return before the peer has
  // cloned them, or its caller could delete them too early.
  if (!end.post(r, block_size(end, layout)) || !end.post(length) ||
      !end.post(r->description, length) || (has_objects && !end.out->settle()))
    blocks.fail(GXE_FAILED);
}

void coordref(ReadBlocks& blocks, GX_COORDREF* r, Coordref layout) {
  if (!r) return blocks.fail(GXE_BAD_COORDREF);
  if (blocks.status() != GXE_SUCCESS) return;
  CMEM_END& end = blocks.end();
  // What an older layout does not bring stays as the record has it. The pointers of the block are
  // the peer's.
  GX_COORDREF block = *r;
  // A peer without vertical systems does not overwrite this member. The copy of the record's own
  // pointer would then pass for the peer's; null makes settle keep what the record has.
  block.vertcs = nullptr;
  if (!end.take(&block, block_size(end, layout))) return blocks.fail(GXE_FAILED);
  if (layout == Coordref::kNow) {
    // The peer waits until its text is taken too, so its objects live until then.
    if (!settle(block.coordsys, &r->coordsys, ku_coordsys_eq, ku_coordsys_clone, ku_coordsys_del) ||
        !settle(block.vertcs, &r->vertcs, ku_vertcs_eq, ku_vertcs_clone, ku_vertcs_del))
      return blocks.fail(kNoMemory);
  }
  // A length of 0 leaves text null, and the old description goes. This differs from the XDR
  // reader, which keeps it.
  int32_t length = 0;
  if (!end.take(length) || length < 0) return blocks.fail(GXE_FAILED);
  char* text = nullptr;
  if (length > 0) {
    if (!(text = static_cast<char*>(std::calloc(length, 1)))) return blocks.fail(GXE_FAILED);
    if (!end.take(text, length)) {
      std::free(text);
      return blocks.fail(GXE_FAILED);
    }
    // The last byte is made a terminator, whatever the peer sent there.
    text[length - 1] = 0;
  }
  // All posts have been taken by now. A failure before this point leaves the record's numbers and
  // text as they were, though its systems may already be replaced.
  std::free(r->description);
  // The block still has the peer's pointers, so all three are exchanged for the record's own
  // before it is copied over.
  block.description = text;
  block.coordsys = r->coordsys;
  block.vertcs = r->vertcs;
  *r = block;
  set_read(*r, layout);
}

}  // namespace kob::wire

// --- Coordinate references ----------------------------------------------------------------------

namespace {

// Both functions only pass on to wire::coordref, where the type of the mover chooses the overload:
// XDR fields, blocks to write or blocks to read.
struct CoordrefRecord {
  using Record = GX_COORDREF;
  using Count = int32_t;
  using Layout = Coordref;
  static constexpr Item kItem = Item::kCoordref;

  template <class Mover>
  static void fields(Mover& mover, Record& r, Layout layout) {
    wire::coordref(mover, &r, layout);
  }
  template <class Mover>
  static void blocks(Mover& mover, Record& r, Layout layout) {
    wire::coordref(mover, &r, layout);
  }
};

}  // namespace

// Only the channel functions ask for the peer's layout. The others have it fixed, as they get no
// channel.
KOB_DEFINE_RECORD(coordref, CoordrefRecord, wire::coordref_layout(channel))
KOB_DEFINE_XDR_RECORD(coordref, CoordrefRecord, Coordref::kNow)
KOB_DEFINE_CODER(xdr_COORDREF, CoordrefRecord, Coordref::kNow)
KOB_DEFINE_CODER(xdr_COORDREF_30, CoordrefRecord, Coordref::k30)
KOB_DEFINE_CODER(xdr_COORDREF_83, CoordrefRecord, Coordref::k83)

// --- Spatial references -------------------------------------------------------------------------

namespace {

// The texts end at 329, so three bytes of padding put auth_srid at 332. The pointer behind it at
// 336 makes 344.
struct Spatialref91 {
  char tag[4];
  int32_t srid;
  char description[65];
  char auth_name[256];
  int32_t auth_srid;
  void* coordref;  // null
};
GX_RECORD_SIZE(Spatialref91, 344);
GX_FIELD_AT(Spatialref91, auth_srid, 332);

template <class Convert>
void convert(Convert& c, GX_SPATIALREFINFO& r, Spatialref91& b) {
  c.out(r.tag, b.tag);
  c(r.srid, b.srid);
  c(r.description, b.description);
  c(r.auth_name, b.auth_name);
  c(r.auth_srid, b.auth_srid);
}

struct Spatialref {
  using Record = GX_SPATIALREFINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kSpatialref, kList = Item::kSpatialrefList;

  // The older record is one; only the coordinate reference in it changed once more.
  enum Layout { kNow, k91, k83 };
  // Splits at the same release as coordref_layout does, so both agree on when k83 applies. The _91
  // functions use this directly and so never send the current layout.
  static Layout old_layout(const CHANLSYS* channel) {
    return channel->release >= 89001 ? k91 : k83;
  }
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, kScsuTexts) ? kNow : old_layout(channel);
  }
  static Coordref nested(Layout layout) {
    return layout == kNow ? Coordref::kNow : layout == k91 ? Coordref::k91 : Coordref::k83;
  }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.srid, r.description, r.auth_name, r.auth_srid);
    // The reader's record needs a coordinate reference to read into; with null this fails with
    // GXE_BAD_COORDREF.
    wire::coordref(f, r.coordref, nested(layout));
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) {
      // The coordref pointer is named as an exception, because the reader must go on with its own
      // and not with the peer's. The call after the branches fills the object behind it.
      blocks.whole(r, &Record::tag, &Record::coordref);
    } else {
      blocks.template as<Spatialref91>(r);
    }
    wire::coordref(blocks, r.coordref, nested(layout));
  }
};

}  // namespace

KOB_DEFINE_RECORD(spatialref, Spatialref, Spatialref::layout(channel))
KOB_DEFINE_LIST(spatialref, Spatialref, int32_t, Spatialref::layout(channel))
KOB_DEFINE_RECORD(spatialref_91, Spatialref, Spatialref::old_layout(channel))
KOB_DEFINE_LIST_91(spatialref, Spatialref, int32_t, Spatialref::old_layout(channel))
KOB_DEFINE_XDR_RECORD(spatialref, Spatialref, Spatialref::kNow)
KOB_DEFINE_XDR_LIST(spatialref, Spatialref, int32_t, Spatialref::kNow)
KOB_DEFINE_CODER(xdr_GX_SPATIALREF, Spatialref, Spatialref::kNow)

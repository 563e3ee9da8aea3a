/*
 * Carries metadata entries, log files and locators between peers of different releases. For each
 * kind, layout() maps the channel to a layout, fields() moves the members over XDR, and blocks()
 * moves either the present record or an older block that convert() pairs with it member by member.
 * Members that an old layout lacks need care on the reading side. Locators also own arrays of
 * texts, which cross separately from the block, once the record has told how many there are.
 */
#include "base/protocol/metadata_record.h"

#include "base/protocol/registration_record.h"
#include "base/system/arrays.h"
#include "base/system/record_tags.h"

using namespace kob;

// --- Metadata -----------------------------------------------------------------------------------

namespace {

// The three names end at 426, so two bytes of padding come before object_type at 428. A changed
// array size would move everything behind it, which the checks below catch.
struct Metadata91 {
  char tag[4];
  int32_t record_id;
  char object_name[160], object_database[129], object_owner[129];
  int32_t object_type;
  char class_name[32], property[32], value[255], description[65];
  uint32_t date;
};
GX_RECORD_SIZE(Metadata91, 820);
GX_FIELD_AT(Metadata91, object_type, 428);

// From before objects had a database.
struct Metadata81 {
  char tag[4];
  int32_t record_id;
  char object_name[160], object_owner[129];
  int32_t object_type;
  char class_name[32], property[32], value[255], description[65];
  uint32_t date;
};
GX_RECORD_SIZE(Metadata81, 692);
GX_FIELD_AT(Metadata81, object_type, 300);

// Both old blocks use this one function. Metadata81 has no object_database, so the copy drops out
// at compile time and a reader has to clear that member itself.
template <class Convert, class Block>
void convert(Convert& c, GX_METADATAINFO& r, Block& b) {
  c.out(r.tag, b.tag);
  c(r.record_id, b.record_id);
  c(r.object_name, b.object_name);
  if constexpr (requires { b.object_database; }) c(r.object_database, b.object_database);
  c(r.object_owner, b.object_owner);
  c(r.object_type, b.object_type);
  c(r.class_name, b.class_name);
  c(r.property, b.property);
  c(r.value, b.value);
  c(r.description, b.description);
  c(r.date, b.date);
}

struct Metadata {
  using Record = GX_METADATAINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kMetadata, kList = Item::kMetadataList;

  enum Layout { kNow, k91, k81 };
  // The peer's release decides among the old layouts: 81200 still gets the database, 81199
  // doesn't.
  static Layout old_layout(const CHANLSYS* channel) {
    return channel->release >= 81200 ? k91 : k81;
  }
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, kScsuTexts) ? kNow : old_layout(channel);
  }

  // Writer and reader must agree on the layout, since nothing in the stream tells whether the
  // database is there. A reader empties it for k81, or the caller's record would keep an old
  // value.
  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.record_id, r.object_name);
    if (layout != k81) {
      f(r.object_database);
    } else if (f.reading()) {
      r.object_database[0] = 0;
    }
    f.each(r.object_owner, r.object_type, r.class_name, r.property, r.value, r.description, r.date);
  }
  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
  }
  // Reading has its own overload because convert() skips the database for k81, and the member
  // would otherwise keep what it held before the read.
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
    if (layout == k81) r.object_database[0] = 0;
  }

 private:
  template <class Blocks>
  static void move(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r, &Record::tag);
    if (layout == k91) return blocks.template as<Metadata91>(r);
    blocks.template as<Metadata81>(r);
  }
};

}  // namespace

// Even the _91 functions look at the channel: old_layout() still has to tell k91 from k81.
KOB_DEFINE_RECORD(metadata, Metadata, Metadata::layout(channel))
KOB_DEFINE_LIST(metadata, Metadata, int32_t, Metadata::layout(channel))
KOB_DEFINE_RECORD(metadata_91, Metadata, Metadata::old_layout(channel))
KOB_DEFINE_LIST_91(metadata, Metadata, int32_t, Metadata::old_layout(channel))

// --- Log files ----------------------------------------------------------------------------------

namespace {

// Texts take two bytes a character here: 4 bytes of tag, 872 characters and six numbers of 4 bytes
// put the registration at 4 + 1744 + 24 = 1772.
struct Logfile102 {
  char tag[4];
  WChar logfile_name[420], table_name[420], spatial_column[32];
  int32_t registration_id, logfile_id, server1952, flags;
  uint32_t session_tag;
  int32_t server1964;
  wire::Registration102 registration;
  int32_t server3608;
  WChar server3612[129], server3870[129], server4128[420];
};
GX_RECORD_SIZE(Logfile102, 4572);
GX_FIELD_AT(Logfile102, registration, 1772);

// Peers from before 89002 have it up to the registration.
struct Logfile91 {
  // With texts of one byte a character the registration starts at 900 and ends at 1632, where
  // server3608 follows. That offset is also the length of the k83 block.
  char tag[4];
  char logfile_name[420], table_name[420], spatial_column[32];
  int32_t registration_id, logfile_id, server1952, flags;
  uint32_t session_tag;
  int32_t server1964;
  wire::Registration91 registration;
  int32_t server3608;
  char server3612[129], server3870[129], server4128[420];
};
GX_RECORD_SIZE(Logfile91, 2316);
GX_FIELD_AT(Logfile91, server3608, 1632);

// The registration's tag is paired here on its own, apart from the call that converts its other
// members.
template <class Convert, class Block>
void convert(Convert& c, GX_LOGINFO& r, Block& b) {
  c.tag(r.tag, b.tag);
  c(r.logfile_name, b.logfile_name);
  c(r.table_name, b.table_name);
  c(r.spatial_column, b.spatial_column);
  c(r.registration_id, b.registration_id);
  c(r.logfile_id, b.logfile_id);
  c(r.server1952, b.server1952);
  c(r.flags, b.flags);
  c(r.session_tag, b.session_tag);
  c(r.server1964, b.server1964);
  c.tag(r.registration.tag, b.registration.tag);
  convert_registration(c, r.registration, b.registration);
  c(r.server3608, b.server3608);
  c(r.server3612, b.server3612);
  c(r.server3870, b.server3870);
  c(r.server4128, b.server4128);
}

struct Logfile {
  using Record = GX_LOGINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kLogfile, kList = Item::kLogfileList;

  enum Layout { kNow, k102, k91, k83 };
  static Layout old_layout(const CHANLSYS* channel) {
    return channel->release >= 89002 ? k91 : k83;
  }
  // The order of the questions matters: a peer that speaks both would get k102 if kScsuTexts were
  // asked first.
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, k64BitIds)    ? kNow
           : speaks(channel, kScsuTexts) ? k102
                                         : old_layout(channel);
  }

  // The order is not that of the blocks: registration_id comes behind server1964 instead of before
  // logfile_id. Both directions run through this function, so a reordering would break the
  // exchange with existing peers.
  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.logfile_name, r.table_name);
    f(r.spatial_column, 128);
    f.each(r.logfile_id, r.server1952, r.flags, r.session_tag, r.server1964, r.registration_id);
    wire::registration(f, r.registration, layout != kNow);
  }
  // No tag travels over XDR. From old peers the registration comes live all the same.
  static void finish(Record& r, Layout layout, bool) {
    if (layout != kNow) record::set_tag(&r.registration);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    if (layout == k102) return blocks.template as<Logfile102>(r);
    // k83 has no struct of its own. It is the first 1632 of the 2316 bytes of Logfile91, cut right
    // before server3608.
    blocks.template as<Logfile91>(
        r, layout == k83 ? offsetof(Logfile91, server3608) : sizeof(Logfile91));
  }
};

}  // namespace

KOB_DEFINE_RECORD(logfile, Logfile, Logfile::layout(channel))
KOB_DEFINE_LIST(logfile, Logfile, int32_t, Logfile::layout(channel))
KOB_DEFINE_RECORD(logfile_91, Logfile, Logfile::old_layout(channel))
KOB_DEFINE_LIST_91(logfile, Logfile, int32_t, Logfile::old_layout(channel))
KOB_DEFINE_XDR_RECORD(logfile, Logfile, Logfile::kNow)
KOB_DEFINE_XDR_LIST(logfile, Logfile, int32_t, Logfile::kNow)
KOB_DEFINE_CODER(xdr_LOGFILE, Logfile, Logfile::kNow)

// --- Locators -----------------------------------------------------------------------------------

namespace {

// Both sizes include the closing null, so a value of 256 characters doesn't fit.
constexpr int32_t kNameSize = 33, kValueSize = 256;
constexpr int32_t kMostProperties = 1 << 16;  // a peer that announces more is out of step

struct Locator91 {
  char tag[4];
  int32_t locator_id;
  char name[32], owner[129], category[32];
  int32_t type;
  char description[65];
  int32_t num_properties;
  void* arrays[2];  // null
};
GX_RECORD_SIZE(Locator91, 296);
GX_FIELD_AT(Locator91, num_properties, 276);

// The count crosses but the two arrays don't: pointers mean nothing in another process. rest()
// sends the texts they lead to.
template <class Convert>
void convert(Convert& c, GX_LOCATORINFO& r, Locator91& b) {
  c.out(r.tag, b.tag);
  c(r.locator_id, b.locator_id);
  c(r.name, b.name);
  c(r.owner, b.owner);
  c(r.category, b.category);
  c(r.type, b.type);
  c(r.description, b.description);
  c(r.num_properties, b.num_properties);
}

struct Locator {
  using Record = GX_LOCATORINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kLocator, kList = Item::kLocatorList;

  enum Layout { kNow, k91 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, kScsuTexts) ? kNow : k91; }
  static constexpr bool is_counted(Layout) { return true; }

  // Over XDR the properties follow their own record at once, while blocks leave them to rest().
  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.locator_id, r.name, r.owner, r.category, r.type, r.description, r.num_properties);
    properties(f, r);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r, &Record::tag, &Record::properties, &Record::values);
    blocks.template as<Locator91>(r);
  }
  // In a list this runs after all the records, so num_properties must already be set when the
  // texts are read.
  static void rest(wire::WriteBlocks& blocks, Record& r, Layout) { post_properties(blocks, r); }
  static void rest(wire::ReadBlocks& blocks, Record& r, Layout) { post_properties(blocks, r); }

  // Setting the pointers to null makes a second call harmless and keeps the caller from freeing
  // the arrays again.
  static void abandon(Record& r) {
    std::free(r.properties);
    std::free(r.values);
    r.properties = r.values = nullptr;
  }

 private:
  template <class Blocks>
  static void post_properties(Blocks& blocks, Record& r) {
    blocks.posts([&](Posts& f) { properties(f, r); });
  }
  // Serves XDR and blocks in both directions, with name and value in turn for each property. The
  // count is only looked at if all went well so far, because after a failed read it may hold
  // anything.
  template <class Fields>
  static void properties(Fields& f, Record& r) {
    if (!f.ok()) return;
    // Exactly 65536 properties still pass. A bad count is the peer's failure when reading, but the
    // caller's bad parameter when writing.
    if (r.num_properties > kMostProperties)
      return f.fail(f.reading() ? GXE_FAILED : GXE_INVALID_PARAMETER);
    if (f.reading()) {
      // Frees the arrays the record came with, so a reader must pass pointers that are null or
      // from malloc; a zeroed record will do. With no properties both stay null.
      abandon(r);
      if (r.num_properties > 0) {
        // fail() gets the status of a success, too, which must leave f.ok() true. If either
        // allocation fails, the loop below doesn't start and no missing array is touched.
        f.fail(GXS_allocate_wstring_array(&r.properties, r.num_properties, kNameSize));
        f.fail(GXS_allocate_wstring_array(&r.values, r.num_properties, kValueSize));
      }
    }
    for (int32_t i = 0; i < r.num_properties && f.ok(); ++i) {
      if (f.reading()) {
        f.read_text({r.properties[i], kNameSize});
        if (f.ok()) f.read_text({r.values[i], kValueSize});
      } else {
        f.write_text(view(r.properties[i]));
        if (f.ok()) f.write_text(view(r.values[i]));
      }
    }
  }
};

}  // namespace

// There is just one old layout for locators, so the _91 functions can name it without asking the
// channel.
KOB_DEFINE_RECORD(locator, Locator, Locator::layout(channel))
KOB_DEFINE_LIST(locator, Locator, int32_t, Locator::layout(channel))
KOB_DEFINE_RECORD(locator_91, Locator, Locator::k91)
KOB_DEFINE_LIST_91(locator, Locator, int32_t, Locator::k91)
KOB_DEFINE_XDR_RECORD(locator, Locator, Locator::kNow)
KOB_DEFINE_XDR_LIST(locator, Locator, int32_t, Locator::kNow)

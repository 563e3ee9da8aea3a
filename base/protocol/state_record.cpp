/*
 * Carries states, versions, branches and archives over a channel. `State`, `StateCompress` and
 * `Version` describe a record for the macros that define the functions: `fields` names what goes
 * by XDR, `blocks` what goes as a piece of memory within a process, and a layout picks the form
 * that the peer knows. Old blocks are structs of their own, with a `convert` between them and the
 * record. Branches have no old form, and an archive is a plain sequence of items.
 */
#include "base/protocol/state_record.h"

#include "base/feature/varint.h"

using namespace kob;

// --- States -------------------------------------------------------------------------------------

namespace {

// The block travels as it lies in memory, so its gaps count: `owner` ends at 137 and the times
// begin at 140. Ids have 32 bits here, and a greater one loses its upper half.
struct State91 {
  char tag[4];
  int32_t state_id;
  char owner[129];
  uint32_t creation_time, closing_time;
  int32_t lineage_name, lineage_length;
  char reserved156[12];
};
GX_RECORD_SIZE(State91, 168);

// From before states had a lineage with a name of its own.
struct State81 {
  char tag[4];
  int32_t state_id;
  char owner[129];
  uint32_t creation_time, closing_time;
  int32_t lineage_length;
  char reserved152[8];
};
GX_RECORD_SIZE(State81, 160);

template <class Convert, class Block>
void convert(Convert& c, GX_STATEINFO& r, Block& b) {
  c.tag(r.tag, b.tag);
  c(r.state_id, b.state_id);
  c(r.owner, b.owner);
  c(r.creation_time, b.creation_time);
  c(r.closing_time, b.closing_time);
  // The type of the block decides this at compile time, so that both old layouts share one
  // function.
  if constexpr (requires { b.lineage_name; }) {
    c(r.lineage_name, b.lineage_name);
  } else if (Convert::kReading) {
    // Needs the state_id from above: state 5 gets the lineage_name 5. A writer doesn't come here,
    // as the record belongs to its caller.
    r.lineage_name = r.state_id;
  }
  c(r.lineage_length, b.lineage_length);
}

// A lineage begins with the number of bytes behind that number.
int64_t lineage_size(const uint8_t* lineage, const uint8_t* end) {
  // The result includes the number itself: {5, 1, 2, 3, 4, 5} gives 1 + 5 = 6. It is -1 when the
  // number can't be read before `end` or is negative.
  int64_t size = 0;
  const uint8_t* states = varint::read(lineage, end, &size);
  return states && size >= 0 ? states - lineage + size : -1;
}

struct State {
  using Record = GX_STATEINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kState, kList = Item::kStateList;

  enum Layout { kNow, k91, k81 };
  static Layout old_layout(const CHANLSYS* channel) {
    return channel->release >= 81200 ? k91 : k81;
  }
  // A peer that speaks kScsuTexts gets the record as it is now. For others the release decides:
  // 81200 has k91, 81199 still k81.
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, kScsuTexts) ? kNow : old_layout(channel);
  }
  static constexpr bool is_counted(Layout) { return true; }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    // Comes before anything can fail, so that a failure leaves no pointer from before for
    // `abandon` to free.
    if (f.reading()) r.lineage = nullptr;
    if (layout == kNow) {
      f.each(r.state_id, r.lineage_name);
    } else {
      // Only the lower 32 bits arrive: (1 << 32) + 5 becomes 5.
      f.low(r.state_id);
      if (layout == k91) f.low(r.lineage_name);
      if (layout == k81 && f.reading()) r.lineage_name = r.state_id;
    }
    f.each(r.owner, r.creation_time, r.closing_time, r.lineage_length);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    switch (layout) {
      case kNow:
        blocks.whole(r);
        break;
      case k91:
        blocks.template as<State91>(r);
        break;
      case k81:
        blocks.template as<State81>(r);
        break;
    }
    if (Blocks::reading()) r.lineage = nullptr;  // that of the peer leads nowhere here
  }

  static void rest(XdrFields& f, Record& r, Layout) { lineage(f, r); }
  template <class Blocks>
  static void rest(Blocks& blocks, Record& r, Layout) {
    // Within a process the lineage follows in posts of its own, first the size and then the bytes.
    blocks.posts([&](Posts& f) { lineage(f, r); });
  }
  static void abandon(Record& r) {
    // Goes with the malloc in `lineage`. The null tells the caller that nothing is left to free.
    std::free(r.lineage);
    r.lineage = nullptr;
  }

 private:
  template <class Fields>
  static void lineage(Fields& f, Record& r) {
    int32_t size = 0;
    // The size is taken from the number at the front and not from lineage_length. How long the
    // memory is nobody says, so the search for that number ends after kLongest bytes.
    if (!f.reading() && r.lineage)
      size = static_cast<int32_t>(lineage_size(r.lineage, r.lineage + varint::kLongest));
    f(size);
    // With 0, which stands for no lineage, no bytes follow, and the reader's record keeps the null
    // it got earlier.
    if (!f.ok() || size <= 0) return;
    if (f.reading()) {
      // The size comes from the peer, so it is held against the limit before memory is asked for.
      if (static_cast<uint32_t>(size) > kLargestXdrItem) return f.fail(GXE_FAILED);
      r.lineage = static_cast<uint8_t*>(std::malloc(size));
      if (!r.lineage) return f.fail(kNoMemory);
    }
    f.bytes(r.lineage, size);
    // Whoever goes through the states trusts the number at the front.
    if (f.ok() && f.reading() && lineage_size(r.lineage, r.lineage + size) != size)
      f.fail(GXE_FAILED);
  }
};

}  // namespace

// The `_91` functions go by `old_layout` even if the peer speaks kScsuTexts. Those for XDR and the
// coder ask for no release and take kNow.
KOB_DEFINE_RECORD(state, State, State::layout(channel))
KOB_DEFINE_LIST(state, State, int32_t, State::layout(channel))
KOB_DEFINE_RECORD(state_91, State, State::old_layout(channel))
KOB_DEFINE_LIST_91(state, State, int32_t, State::old_layout(channel))
KOB_DEFINE_XDR_RECORD(state, State, State::kNow)
KOB_DEFINE_XDR_LIST(state, State, int32_t, State::kNow)
KOB_DEFINE_CODER(xdr_STATE, State, State::kNow)

namespace {

// All its values lie in the record itself, so it needs no `rest`, and there is one layout for all
// peers.
struct StateCompress {
  using Record = GX_STATECOMPRESSINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kStatecompressinfo;
  enum Layout { kNow };

  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.kob_id, r.server_id);
    f.flag(r.direct_connect);
    f.each(r.start_time, r.start_count, r.end_time, r.end_count, r.status);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout) {
    blocks.whole(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(statecompressinfo, StateCompress, StateCompress::kNow)

// --- Versions -----------------------------------------------------------------------------------

namespace {

// Two gaps belong to the block: three bytes after `owner`, which ends at 197, and two after
// `parent_owner`, which ends at 470. A text of another length would move what lies behind it.
struct Version91 {
  char tag[4];
  char name[64], owner[129];
  int32_t version_id, flags, state_id;
  char description[65], parent_name[64], parent_owner[129];
  int32_t parent_version_id;
  uint32_t creation_time;
};
GX_RECORD_SIZE(Version91, 480);
GX_FIELD_AT(Version91, version_id, 200);

template <class Convert>
void convert(Convert& c, GX_VERSIONINFO& r, Version91& b) {
  c.tag(r.tag, b.tag);
  c(r.name, b.name);
  c(r.owner, b.owner);
  c(r.version_id, b.version_id);
  c(r.flags, b.flags);
  c(r.state_id, b.state_id);
  c(r.description, b.description);
  c(r.parent_name, b.parent_name);
  c(r.parent_owner, b.parent_owner);
  c(r.parent_version_id, b.parent_version_id);
  c(r.creation_time, b.creation_time);
}

// Owns no memory outside the record, hence neither `rest` nor `abandon`. A single old layout
// serves the peers that don't speak kScsuTexts.
struct Version {
  using Record = GX_VERSIONINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kVersion, kList = Item::kVersionList;

  enum Layout { kNow, k91 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, kScsuTexts) ? kNow : k91; }
  static constexpr bool is_counted(Layout) { return true; }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.name, r.owner, r.version_id, r.flags);
    if (layout == kNow) {
      f(r.state_id);
    } else {
      f.low(r.state_id);
    }
    f.each(r.description, r.parent_name, r.parent_owner, r.parent_version_id, r.creation_time);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<Version91>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(version, Version, Version::layout(channel))
KOB_DEFINE_LIST(version, Version, int32_t, Version::layout(channel))
KOB_DEFINE_RECORD(version_91, Version, Version::k91)
KOB_DEFINE_LIST_91(version, Version, int32_t, Version::k91)
KOB_DEFINE_XDR_RECORD(version, Version, Version::kNow)
KOB_DEFINE_XDR_LIST(version, Version, int32_t, Version::kNow)
KOB_DEFINE_CODER(xdr_VERSION, Version, Version::kNow)

// --- Branches and archives ----------------------------------------------------------------------

int32_t CH_write_branch(CHANLSYS* channel, const GX_BRANCHINFO* record) {
  return wire::write_near(channel, Item::kBranch, record);
}
int32_t CH_read_branch(CHANLSYS* channel, GX_BRANCHINFO* record) {
  return wire::read_near(channel, Item::kBranch, record);
}
int32_t CH_write_branch_list(CHANLSYS* channel, const GX_BRANCHINFO* records, int32_t count) {
  return wire::write_near_list(channel, Item::kBranchList, records, count);
}
int32_t CH_read_branch_list(CHANLSYS* channel, GX_BRANCHINFO* records, int32_t* count) {
  return wire::read_near_list(channel, Item::kBranchList, records, count);
}
int32_t CH_write_branch_session(CHANLSYS* channel, const GX_BRANCHSESSION* record) {
  return wire::write_near(channel, Item::kBranchSession, record);
}
int32_t CH_read_branch_session(CHANLSYS* channel, GX_BRANCHSESSION* record) {
  return wire::read_near(channel, Item::kBranchSession, record);
}

int32_t CH_write_archive(CHANLSYS* channel, const GX_ARCHIVEINFO* r) {
  int32_t status = GXE_SUCCESS;
  // The order is that of CH_read_archive, and a change must be made in both. After a failure
  // nothing more is sent.
  for (const TextView text : {view(r->archiving_table), view(r->history_table), view(r->from_date),
                              view(r->to_date), view(r->rowid_column)})
    if (!status) status = write_string(channel, text);
  if (!status) status = CH_write_int64(channel, r->flags);
  if (!status) status = CH_write_int64(channel, r->start_time);
  return status;
}

int32_t CH_read_archive(CHANLSYS* channel, GX_ARCHIVEINFO* r) {
  int32_t status = GXE_SUCCESS;
  // `text` is the array itself and not a pointer, so std::size knows its length; one unit stays
  // free for the terminator.
  const auto read = [&](auto& text) {
    if (!status) status = CH_read_safe_string(channel, text, std::size(text) - 1);
  };
  read(r->archiving_table);
  read(r->history_table);
  read(r->from_date);
  read(r->to_date);
  read(r->rowid_column);
  if (!status) status = CH_read_int64(channel, &r->flags);
  if (!status) status = CH_read_int64(channel, &r->start_time);
  return status;
}

// Peers that are broken or hostile: whatever comes, a reader ends with a status. It overruns
// nothing, loses no memory and waits for nobody.
//
// Every run has the same inputs. For a longer search:
//   FUZZ_ROUNDS=100000 protocol_test --gtest_filter='*Readers*'
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <random>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/analysis_record.h"
#include "base/protocol/column_record.h"
#include "base/protocol/construct_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/dizova_record.h"
#include "base/protocol/extent_stats_record.h"
#include "base/protocol/feature_record.h"
#include "base/protocol/filter_record.h"
#include "base/protocol/instance_record.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/layer_stats_record.h"
#include "base/protocol/lock_record.h"
#include "base/protocol/metadata_record.h"
#include "base/protocol/open_messages.h"
#include "base/protocol/query_record.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/registration_record.h"
#include "base/protocol/release_query.h"
#include "base/protocol/release_record.h"
#include "base/protocol/spatial_indexinfo_record.h"
#include "base/protocol/state_record.h"
#include "base/protocol/table_record.h"
#include "base/protocol/xml_record.h"
#include "base/raster/band.h"
#include "base/system/dizova_file.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

// --- What readers are given, and give -----------------------------------------------------------

// What a record must have before it is read into, and what it owns afterwards.
using kob::release;

// Overload resolution takes this fallback for record types that have no overload of their own, so
// a type that needs an object beforehand compiles without one and is then read into with a null
// pointer.
void prepare(void*) {}
// Only the first coordref is made here. The secondary one stays null from the value initialisation
// in Records until a reader brings one, which is why release() checks it.
void prepare(GX_LAYERINFO* r) {
  TqCoordRefCreate(&r->coordref);
}
void prepare(GX_SPATIALREFINFO* r) {
  TqCoordRefCreate(&r->coordref);
}
void prepare(GX_SPATIAL_INDEXINFO* r) {
  TqCoordRefCreate(&r->coordref);
}

// The fold expression calls free() from left to right, and free(nullptr) does nothing, so callers
// pass fields that a reader stopped before filling.
template <class... Pointer>
void free_all(Pointer*... pointers) {
  (free(pointers), ...);
}
// Fallback as for prepare(). A record type that comes to own memory needs its own overload, since
// without one it still compiles and its memory is lost.
void release(void*) {}
void release(GX_LAYERINFO* r) {
  TqCoordRefFree(r->coordref);
  if (r->secondary_coordref) TqCoordRefFree(r->secondary_coordref);
}
void release(GX_SPATIALREFINFO* r) {
  TqCoordRefFree(r->coordref);
}
void release(GX_SPATIAL_INDEXINFO* r) {
  TqCoordRefFree(r->coordref);
}
// No prepare() overload exists for this type, so coordref starts null and is freed only if the
// reader created it.
void release(GX_RASCOLINFO* r) {
  if (r->coordref) TqCoordRefFree(r->coordref);
}
void release(GX_COLUMN_METADATA* r) {
  free(r->default_value);
}
void release(GX_SQL_CONSTRUCT* r) {
  free_all(r->tables, r->where);
}
// Passes the record itself instead of a pointer, which selects the overload brought in by the
// using declaration above.
void release(GX_QUERYINFO* r) {
  release(*r);
}
void release(GX_LOCATORINFO* r) {
  free_all(r->properties, r->values);
}
void release(GX_STATEINFO* r) {
  free(r->lineage);
}
void release(GX_FULLTEXTINDEXINFO* r) {
  release(r->num_columns, r->column_names);
}
void release(GX_DBANALYSISINFO* r) {
  free_all(r->column_list, r->src_where, r->src_parameter2, r->tgt_where);
}
void release(GX_DBCALCULATEFIELDINFO* r) {
  free_all(r->tgt_where, r->logfile, r->expression, r->join_where);
}
void release(GX_DBSPATIALJOININFO* r) {
  free_all(r->tgt_column_list, r->tgt_where, r->join_columns, r->join_where);
}
void release(GX_AGGREGATELODINFO* r) {
  free_all(r->bin_types, r->stats, r->srids);
}
void release(GX_XMLDOC* r) {
  free(r->text);
}
void release(GX_XMLINDEXINFO* r) {
  free(r->tags);
}
// The index is a separate allocation with memory of its own, so its contents go first and then the
// block.
void release(GX_XMLCOLUMNINFO* r) {
  if (r->index) release(r->index);
  free(r->index);
}
// Unlike release(GX_XMLDOC*), this also frees the struct, so it is for documents that were
// allocated separately. Null is accepted.
void release_document(GX_XMLDOC* document) {
  if (document) release(document);
  free(document);
}
// Three levels are freed from the inside out: the two documents of each entry, the array of
// entries, then the struct that holds the array. The loop trusts num_documents, so after a failure
// halfway the entries below that count must hold null or owned pointers.
void release(GX_XMLSCHEMAINFO* r) {
  release_document(r->properties);
  if (!r->documents) return;
  for (int32_t i = 0; i < r->documents->num_documents; ++i) {
    release_document(r->documents->documents[i].text);
    release_document(r->documents->documents[i].properties);
  }
  free_all(r->documents->documents, r->documents);
}

// Room offered to list readers. It is small on purpose of the checks in read_list: Noise::word()
// often gives counts from 1 to 8, and 4 to 8 are already more than fit.
constexpr int kRoom = 3;

// Owns the records for one read. The array is value-initialised before the constructor body runs,
// so pointers that prepare() leaves alone are null. The destructor runs whatever the status was,
// so what a failed reader had allocated so far is freed too.
template <class Record, int kCount>
struct Records {
  Records() {
    for (Record& r : records) prepare(&r);
  }
  ~Records() {
    for (Record& r : records) release(&r);
  }
  Record records[kCount]{};
};

template <class Record, class Read>
int32_t read_one(Read&& read) {
  Records<Record, 1> r;
  return read(r.records);
}
// The count goes in as the room available and comes back as the number read.
template <class Record, class Count, class Read>
int32_t read_list(Read&& read) {
  Records<Record, kRoom> r;
  Count count = kRoom;
  const int32_t status = read(r.records, &count);
  // Checked after failures as well: a reader that stores the peer's count before refusing it would
  // leave, say, 8 here and fail the test.
  EXPECT_LE(count, Count{kRoom});
  EXPECT_GE(count, Count{0});
  return status;
}

// The reader allocates the array, and every definition owns two arrays more. The null check covers
// a count that was stored before the array existed. Entries below the count must hold null or
// owned pointers even when the status is a failure.
int32_t read_indexes(CHANLSYS* channel) {
  int16_t count = 0;
  GX_INDEX_DEF* indexes = nullptr;
  const int32_t status = CH_read_index_def(channel, &count, &indexes);
  for (int16_t i = 0; indexes && i < count; ++i)
    free_all(indexes[i].column_names, indexes[i].ascending);
  free(indexes);
  return status;
}

// The filter type decides whether shape is looked at, so a reader that stops early must not leave
// GX_SHAPE_FILTER on an entry whose shape was not set.
int32_t read_filters(CHANLSYS* channel) {
  int16_t count = 0;
  GX_FILTER* filters = nullptr;
  const int32_t status = CH_read_filter_array(channel, &count, &filters);
  for (int16_t i = 0; filters && i < count; ++i)
    if (filters[i].filter_type == GX_SHAPE_FILTER) TqShapeFree(filters[i].shape);
  free(filters);
  return status;
}

// The reader is a template argument and not a parameter, so each instantiation is a plain function
// that fits Reader::read.
template <int32_t (*kRead)(CHANLSYS*, GX_SHAPE*)>
int32_t read_feature(CHANLSYS* channel) {
  GX_SHAPE* shape = nullptr;
  TqShapeCreate(nullptr, &shape);
  const int32_t status = kRead(channel, shape);
  // The compressed data hangs on the shape, so it has to go while the shape still exists.
  GXS_comp_feature_free(shape);
  TqShapeFree(shape);
  return status;
}

int32_t read_coordref(CHANLSYS* channel) {
  GX_COORDREF* coordref = nullptr;
  TqCoordRefCreate(&coordref);
  const int32_t status = CH_read_coordref(channel, coordref);
  TqCoordRefFree(coordref);
  return status;
}

int32_t read_keywords(CHANLSYS* channel) {
  GX_DIZOVAKEYWORD** keywords = nullptr;
  int32_t count = 0;
  const int32_t status = CH_read_dizovaKeywordInfo_list(channel, &keywords, &count);
  GXS_dizovakeywordinfo_free_list(keywords, count);
  return status;
}

// The bands belong to the constraint and must be freed before it. The check is for the
// dereference, as a reader may fail before it allocates.
int32_t read_constraint(CHANLSYS* channel) {
  GX_RASCONSTRAINT* constraint = nullptr;
  const int32_t status = CH_read_rasconstraint(channel, &constraint);
  if (constraint) free(constraint->bands);
  free(constraint);
  return status;
}

// A new array without pointers.
template <auto kRead>
int32_t read_array(CHANLSYS* channel) {
  // The lambda is a template only to deduce T from the reader's signature, so one wrapper serves
  // all element types. Only the array itself is freed, so elements that own memory need a function
  // of their own, as read_indexes is.
  const auto read = [&]<class T>(int32_t (*function)(CHANLSYS*, int16_t*, T**)) {
    int16_t count = 0;
    T* array = nullptr;
    const int32_t status = function(channel, &count, &array);
    free(array);
    return status;
  };
  return read(kRead);
}

template <auto kRead>
int32_t read_dynamic(CHANLSYS* channel) {
  const auto read = [&]<class T>(int32_t (*function)(CHANLSYS*, T**)) {
    T* text = nullptr;
    const int32_t status = function(channel, &text);
    free(text);
    return status;
  };
  return read(kRead);
}

template <auto kRead>
int32_t read_safe(CHANLSYS* channel) {
  // Deduces the character type from the reader, so the same code takes narrow and wide texts.
  const auto read = [&]<class T>(int32_t (*function)(CHANLSYS*, T*, int32_t)) {
    // One element more than the limit of 8 passed below, so 8 characters and a terminator fit.
    T text[9];
    return function(channel, text, 8);
  };
  return read(kRead);
}

template <auto kRead>
int32_t read_plain(CHANLSYS* channel) {
  // These readers are given no limit, so the array must hold the longest text they store. The odd
  // values in Noise::word() include 4096 and 4097, the lengths on both sides of that edge.
  const auto read = [&]<class T>(int32_t (*function)(CHANLSYS*, T*)) {
    T text[4096];
    return function(channel, text);
  };
  return read(kRead);
}

int32_t read_segment(CHANLSYS* channel) {
  char bytes[100];
  int32_t length = 0, last = 0;
  return read_blob_segment(channel, bytes, &length, &last);
}

int32_t read_shorts(CHANLSYS* channel) {
  int16_t values[5], count = 0;
  return read_short_array(channel, values, &count);
}

// All three bands are released and not only the first count of them, because a failed read may
// have filled a band without counting it. Bands that were not reached are still zero.
int32_t read_bands(CHANLSYS* channel) {
  GX_RASBANDINFO bands[3]{};
  int32_t count = 3;
  const int32_t status = CH_read_rasterband_list(channel, bands, &count);
  for (GX_RASBANDINFO& band : bands) raster::release_objects(band);
  return status;
}

// For releases below 89001 the result is replaced by GXE_FAILED. Round 0 of both tests demands
// that a silent peer does not lead to success, which cannot be asked of a release where silence is
// normal.
int32_t read_raster_value(CHANLSYS* channel) {
  GX_RASTERATTR value{};
  const int32_t status = read_raster(channel, value);
  free_raster(value);
  // The oldest peers send nothing.
  return channel->release < 89001 ? GXE_FAILED : status;
}

// --- The readers --------------------------------------------------------------------------------

struct Reader {
  // Also becomes part of the test's name, so it must be unique in kReaders and consist of letters,
  // digits and underscores.
  const char* name;
  int32_t (*read)(CHANLSYS*);
  // Within a process some records bring objects of the peer, which must be real ones.
  bool takes_objects = false;
};
// googletest finds this by argument-dependent lookup and prints the name in place of the raw bytes
// of the struct.
void PrintTo(const Reader& reader, std::ostream* out) {
  *out << reader.name;
}

// Pastes the name into CH_read_ and makes an entry of it. The outer lambda captures nothing, which
// is what lets it convert to the function pointer in Reader.
#define ONE(name, Record)                                                                             \
  Reader {                                                                                            \
#name,                                                                                            \
        [](CHANLSYS *                                                                                 \
           c) { return read_one<Record>(                                                              \
                    [&](auto* records) { return CH_read_##name(c, records); }); } \
  }
// Count must be exactly the type the reader's count pointer has, because pointers to different
// integer types do not convert. A wrong one fails to compile.
#define LIST(name, Record, Count)                                            \
  Reader {                                                                   \
#name, [](CHANLSYS* c) {                                                   \
      return read_list<Record, Count>(                                         \
          [&](auto* records, Count* n) { return CH_read_##name(c, records, n); }); \
    } \
  }
// Records that only server programs over a network exchange.
#define FAR(name, Record)                                                                       \
  Reader {                                                                                      \
    "XDR_" #name, [](CHANLSYS* c) {                                                             \
      if (c->transport != CH_XDR) return GXE_RELEASE_UNSUPPORTED;                               \
      return read_one<Record>([&](auto* records) { return XDR_read_##name(c->xdr, records); }); \
    }                                                                                           \
  }
// Takes a copy and returns it changed, so it can wrap an entry inside the initialiser of kReaders.
Reader with_objects(Reader reader) {
  reader.takes_objects = true;
  return reader;
}

// Every entry runs in both parameterised tests. A new one needs a release() overload if its record
// owns memory, a prepare() overload if it must have objects beforehand, and with_objects() if it
// carries pointers within a process. Without the last, noise would be taken for addresses.
const Reader kReaders[] = {
    {"string", read_plain<CH_read_string>},
    {"nstring", read_plain<CH_read_nstring>},
    {"nstring_91", read_plain<CH_read_nstring_91>},
    {"safe_string", read_safe<CH_read_safe_string>},
    {"safe_nstring", read_safe<CH_read_safe_nstring>},
    {"safe_astring", read_safe<CH_read_safe_astring>},
    {"dynamic_string", read_dynamic<CH_read_dynamic_string>},
    {"dynamic_astring", read_dynamic<CH_read_dynamic_astring>},
    {"blob_segment", read_segment},
    {"short_array", read_shorts},
    {"rasterband_list", read_bands},
    {"raster_value", read_raster_value},
    {"column_def", read_array<CH_read_column_def>},
    {"column_def_91", read_array<CH_read_column_def_91>},
    {"index_def", read_indexes},
    {"stat_desc", read_array<CH_read_stat_desc>},
    {"input_desc", read_array<CH_read_input_desc>},
    with_objects({"filter_array", read_filters}),
    with_objects({"coordref", read_coordref}),
    {"compressed_feature", read_feature<CH_read_compressed_feature>},
    {"compressed_feature_102", read_feature<CH_read_compressed_feature_102>},
    {"dizovaKeywordInfo_list", read_keywords},
    {"rasconstraint", read_constraint},
    ONE(aggregate_lod, GX_AGGREGATELODINFO),
    ONE(dbanalysis_info, GX_DBANALYSISINFO),
    ONE(dbcalculatefield_info, GX_DBCALCULATEFIELDINFO),
    ONE(dbspatialjoin_info, GX_DBSPATIALJOININFO),
    ONE(column_metadata, GX_COLUMN_METADATA),
    LIST(column_metadata_list, GX_COLUMN_METADATA, int16_t),
    ONE(construct, GX_SQL_CONSTRUCT),
    ONE(query_info, GX_QUERYINFO),
    with_objects(ONE(spatialref, GX_SPATIALREFINFO)),
    with_objects(LIST(spatialref_list, GX_SPATIALREFINFO, int32_t)),
    LIST(extent_stats_list, GX_EXTENT_STATS, int32_t),
    LIST(extent_stats_envp_list, GX_EXTENT_STATS_ENVP, int32_t),
    ONE(gx_instance_status, GX_INSTANCE_STATUS),
    LIST(gx_instance_user_list, GX_INSTANCE_USER, int32_t),
    LIST(instance_list, GX_INSTANCEINFO, int32_t),
    LIST(gx_instance_layer_lock_list, GX_INSTANCE_LOCK, int32_t),
    LIST(gx_instance_state_lock_list, GX_INSTANCE_STATE_LOCK, int32_t),
    LIST(gx_instance_table_lock_list, GX_INSTANCE_TABLE_LOCK, int32_t),
    LIST(gx_instance_version_lock_list, GX_INSTANCE_VERSION_LOCK, int32_t),
    LIST(gx_instance_statistics_lock_list, GX_INSTANCE_STATS, int32_t),
    FAR(gx_instance_config, GX_INSTANCE_CONFIG),
    FAR(gx_instance_config_83, GX_INSTANCE_CONFIG),
    FAR(gx_instance_config_801, GX_INSTANCE_CONFIG),
    FAR(gx_instance_config_30, GX_INSTANCE_CONFIG),
    FAR(message, XDR_MESSAGE),
    FAR(request, XDR_REQUEST),
    with_objects(ONE(layer, GX_LAYERINFO)),
    with_objects(LIST(layer_list, GX_LAYERINFO, int32_t)),
    ONE(gx_layer_stats, GX_LAYER_STATS),
    ONE(gx_si_stats, GX_SI_STATS),
    LIST(object_lock_list, GX_OBJECTLOCKINFO, int32_t),
    LIST(gx_table_lock_list, GX_TABLE_LOCK, int32_t),
    LIST(gx_version_lock_list, GX_VERSION_LOCK, int32_t),
    LIST(gx_layer_locks_list, GX_LAYER_LOCKS, int32_t),
    LIST(metadata_list, GX_METADATAINFO, int32_t),
    ONE(logfile, GX_LOGINFO),
    LIST(logfile_list, GX_LOGINFO, int32_t),
    ONE(locator, GX_LOCATORINFO),
    LIST(locator_list, GX_LOCATORINFO, int32_t),
    ONE(raster, GX_RASTERINFO),
    ONE(rasterattr, GX_RASTERATTR),
    ONE(rasterband, GX_RASBANDINFO),
    LIST(rasterband_list_91, GX_RASBANDINFO, int32_t),
    with_objects(ONE(rastercolumn, GX_RASCOLINFO)),
    with_objects(LIST(rastercolumn_list, GX_RASCOLINFO, int32_t)),
    ONE(registration, GX_REGINFO),
    LIST(registration_list, GX_REGINFO, uint32_t),
    LIST(registered_column_list, GX_COLUMNINFO, int16_t),
    ONE(release, GX_RELEASE),
    ONE(release_83, GX_RELEASE),
    ONE(serverInfo, GX_SERVERINFO),
    ONE(serverInfo_TechPrv, GX_SERVERINFO),
    with_objects(ONE(spatial_indexinfo, GX_SPATIAL_INDEXINFO)),
    ONE(state, GX_STATEINFO),
    LIST(state_list, GX_STATEINFO, int32_t),
    ONE(statecompressinfo, GX_STATECOMPRESSINFO),
    LIST(version_list, GX_VERSIONINFO, int32_t),
    LIST(branch_list, GX_BRANCHINFO, int32_t),
    ONE(branch_session, GX_BRANCHSESSION),
    ONE(archive, GX_ARCHIVEINFO),
    ONE(fulltextindexinfo, GX_FULLTEXTINDEXINFO),
    LIST(tablerowid_list, GX_TABLE_ROWID, int64_t),
    ONE(mbtable, GX_MULTIBRANCHTABLE),
    ONE(xmldoc, GX_XMLDOC),
    ONE(xml_index, GX_XMLINDEXINFO),
    ONE(xml_column, GX_XMLCOLUMNINFO),
    ONE(xml_schema, GX_XMLSCHEMAINFO),
};

// --- What peers send ----------------------------------------------------------------------------

constexpr Releases kReleases[] = {
    {}, {92007, 89103}, {90000, 89102}, {89000, 89000}, {103002, 89312, 1}};

// The tests seed this with the round number, so a failing round can be repeated by itself. The
// draws are consumed in order: an additional draw anywhere changes the rest of that round.
class Noise {
 public:
  explicit Noise(uint32_t seed) : random_(seed) {}
  // Gives 0 to limit - 1. The limit must not be 0, as that would divide by zero, so callers with a
  // computed limit add 1 or check first.
  uint32_t below(uint32_t limit) { return random_() % limit; }

  // Mostly what gets a reader on: nothing, small counts, flags. Then what counts must not be.
  uint32_t word() {
    static constexpr uint32_t kOdd[] = {UINT32_MAX, 0x80000000, INT32_MAX, 1u << 16, 4096, 4097,
                                        0x7FFF,     0x8000,     0xFFFF,    1u << 27, 255,  256};
    // Of 64 kinds, one gives an odd value, one a random word, 18 a number from 1 to 8, and the
    // remaining 44 zero. More large values would end most readers at their first count.
    const uint32_t kind = below(64);
    if (kind == 0) return kOdd[below(std::size(kOdd))];
    if (kind == 1) return random_();
    return kind < 20 ? 1 + below(8) : 0;
  }
  // The records of a stream: a few large ones, or many small ones for items that follow each other.
  std::string records() {
    Bytes bytes;
    const bool large = below(2);
    // Gives 0 to 3 large records or 0 to 199 small ones, so a stream may also be empty.
    for (uint32_t left = below(large ? 4 : 200); left > 0; --left) {
      // Up to 1999 or up to 5 words. With 3 words the header below is 0x8000000C: the top bit for
      // the last fragment and 12 bytes of length. About one header in 50 is a noise word instead,
      // and then its length need not match what follows.
      const int32_t words = below(large ? 2000 : 6);
      bytes.xdr(below(50) ? INT32_MIN | 4 * words : word());  // the last fragment, and its length
      for (int32_t i = 0; i < words; ++i) bytes.xdr(word());
    }
    return bytes;
  }
  // Changes a few words of what was good.
  void damage(std::string* bytes) {
    // Makes 0 to 3 changes, so some records stay good and the reader gets past them to later ones.
    // Whole words at multiples of 4 are replaced, which keeps the rest aligned. The size check
    // also keeps the limit of below() above 0.
    for (uint32_t changes = below(4); changes > 0 && bytes->size() >= 4; --changes)
      bytes->replace(4 * below(static_cast<uint32_t>(bytes->size() / 4)), 4,
                     Bytes().xdr(word()).str());
    // One record in eight is cut to a whole number of words. A record of 40 bytes draws from 0 to
    // 10 and keeps 0 to 40 bytes, so it may also vanish or stay whole.
    if (below(8) == 0) bytes->resize(below(static_cast<uint32_t>(bytes->size() / 4 + 1)) * 4);
  }
  // What one side posts for the other to take piece by piece.
  std::string post(bool only_counts) {
    // At least one byte, up to 100 or up to 20,000, all zero at first. Sizes that are no multiple
    // of 4 are wanted here, as they end in the middle of a field.
    std::string bytes(1 + below(below(2) ? 100 : 20'000), '\0');
    // For records with pointers only the first word gets noise. What follows stays zero, so
    // pointers in it read as null and not as wild addresses.
    const size_t end = only_counts ? std::min<size_t>(4, bytes.size()) : bytes.size();
    // A tail of 1 to 3 bytes stays zero, and a post shorter than 4 bytes gets no noise.
    for (size_t i = 0; i + 4 <= end; i += 4) {
      const uint32_t value = word();
      memcpy(&bytes[i], &value, 4);
    }
    return bytes;
  }

 private:
  std::mt19937 random_;
};

// Read from the environment at each check of a loop. Text that is no number gives 0, which means
// no rounds at all.
int rounds() {
  const char* rounds = getenv("FUZZ_ROUNDS");
  return rounds ? atoi(rounds) : 60;
}

// Sends the bytes as they are, and nothing after them.
void feed(CHANLSYS* peer, const std::string& bytes) {
  // Writes to the socket below the XDR layer, which would otherwise add record headers of its own
  // to those already in the bytes.
  const int socket = stream_of(peer->xdr)->socket;
  // The caller's thread sends everything before it begins to read, so the stream must fit in the
  // socket's buffers. Noise::records() makes at most 3 * 2000 words, or 24,000 bytes.
  ASSERT_EQ(send(socket, bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
  // Ends the stream, so a reader that wants more sees its end instead of waiting.
  shutdown(socket, SHUT_WR);
}

class Readers : public testing::TestWithParam<Reader> {
 protected:
  // Readers tell of texts that are too long, a thousand times here.
  Readers() : stderr_(std::exchange(stderr, fopen("/dev/null", "w"))) {}
  // Puts the old stream back and closes the null device in one step. Only the FILE pointer was
  // exchanged: what is written to descriptor 2 directly was shown all along.
  ~Readers() override { fclose(std::exchange(stderr, stderr_)); }

 private:
  FILE* stderr_;
};

TEST_P(Readers, EndWithAStatusOnAnyStream) {
  for (int round = 0; round < rounds(); ++round) {
    Noise noise(round);
    // Releases take turns by round: round 7 gets kReleases[2]. Fewer than five rounds leave some
    // of them out.
    ChannelPair pair(CH_KIND_XDR, kReleases[round % std::size(kReleases)]);
    // Readers run at both ends, since a draw decides which side reads. The peer is the other one.
    const bool at_client = noise.below(2);
    CHANLSYS* peer = at_client ? pair.server : pair.client;
    feed(peer, round ? noise.records() : "");
    const int32_t status = GetParam().read(at_client ? pair.client : pair.server);
    // Only the empty stream of round 0 has a known outcome. Noise may happen to be valid, so for
    // the other rounds it is enough that the reader returns.
    if (round == 0) EXPECT_NE(status, GXE_SUCCESS);
  }
}

TEST_P(Readers, EndWithAStatusOnAnyPosts) {
  for (int round = 0; round < rounds(); ++round) {
    Noise noise(round);
    ChannelPair pair(CH_KIND_IN_PROCESS, kReleases[round % std::size(kReleases)]);
    const bool at_client = noise.below(2);
    CHANLSYS* peer = at_client ? pair.server : pair.client;
    // Posting needs its own thread because the reader takes the posts while they are made. The
    // thread uses noise by reference, so nothing else may draw from it until the join.
    std::thread writer([&] {
      // Round 0 posts nothing and goes straight to closing the link. The others make 1 to 20
      // posts.
      for (uint32_t posts = round ? 1 + noise.below(20) : 0; posts > 0; --posts) {
        const std::string bytes = noise.post(GetParam().takes_objects);
        // A failed post means that the link is gone, so the remaining ones are dropped.
        if (!peer->end->post(bytes.data(), bytes.size())) break;
      }
      // Tells a reader that still waits for more that nothing will come.
      close_link(peer);
    });
    const int32_t status = GetParam().read(at_client ? pair.client : pair.server);
    // Must come before the join. The reader may have stopped early, and the FAR readers return
    // here without taking anything, so the writer can still be waiting for its post to be taken.
    close_link(pair.client);
    writer.join();
    if (round == 0) EXPECT_NE(status, GXE_SUCCESS);
  }
}

// Noise hardly ever looks like a shape, so this begins with real ones.
class ShapeReaders : public Readers {
 protected:
  // Compression comes last, as it packs what the shape holds at that moment. The points are
  // written directly, so the envelope has to be set by hand.
  ShapeReaders() {
    TqShapeCreate(nullptr, &shape_);
    TqsShapeAllocate(shape_, 2, true, true);
    shape_->num_points = 2;
    shape_->entity_type = GX_LINE;
    shape_->points[1] = {3, 4};
    shape_->envelope = {0, 0, 3, 4};
    memcpy(anno_.tag, "AnO", 4);
    put(anno_.text, u"main street");
    shape_->anno = &anno_;
    // EXPECT and not ASSERT, because ASSERT returns from the function and cannot be used in a
    // constructor.
    EXPECT_EQ(GXS_feature_compress(shape_, 0), GXE_SUCCESS);
  }
  ~ShapeReaders() override {
    // The annotation is a member of the fixture and not from the heap, so it is detached before
    // the calls that free what the shape owns.
    shape_->anno = nullptr;
    GXS_comp_feature_free(shape_);
    TqShapeFree(shape_);
  }

  // Writes good records once for each release, then sends them to the reader again and again with
  // different damage. Writer and reader get the same releases, as the format may depend on them.
  template <class Write>
  void damage(Write&& write, int32_t (*read)(CHANLSYS*)) {
    for (const Releases& releases : kReleases) {
      ChannelPair source(CH_KIND_XDR, releases);
      const auto records = source.records([&] { return write(source.client); });
      for (int round = 0; round < rounds(); ++round) {
        Noise noise(round);
        std::string bytes;
        // A copy, so the damage of one round does not carry over to the next.
        for (std::string record : records) {
          // The header below is made from the size after the damage, so a shortened record is
          // still framed correctly and the fault reaches the reader instead of the record layer.
          if (round) noise.damage(&record);
          bytes += Bytes().xdr(INT_MIN | static_cast<int32_t>(record.size())).str() + record;
        }
        // A new pair for each round, since feed() shuts the sending side down.
        ChannelPair pair(CH_KIND_XDR, releases);
        feed(pair.client, bytes);
        const int32_t status = read(pair.server);
        // Shows that the undamaged records are good. Without this, the other rounds could all be
        // failing at the first word and test nothing.
        if (round == 0) EXPECT_EQ(status, GXE_SUCCESS);
      }
    }
  }

  GX_SHAPE* shape_ = nullptr;
  // Lives as long as the fixture, because shape_ keeps a pointer to it.
  GX_ANNO anno_{};
};

TEST_F(ShapeReaders, EndWithAStatusOnDamagedShapes) {
  damage([&](auto* channel) { return CH_write_compressed_feature(channel, shape_); },
         read_feature<CH_read_compressed_feature>);
  char relation[256] = "TFTFTF";
  GX_FILTER filters[2] = {};
  filters[0].filter_type = GX_SHAPE_FILTER;
  // Borrowed from the fixture, which frees it. The shapes that read_filters frees are those the
  // reader made.
  filters[0].shape = shape_;
  filters[0].method = SM_CBM;
  filters[0].cbm_compiled = relation;
  // A filter without a shape next to one with a shape, so read_filters has to tell them apart when
  // it frees.
  filters[1].filter_type = GX_ID_FILTER;
  damage([&](auto* channel) { return CH_write_filter_array(channel, 2, filters); }, read_filters);
}

// Makes one test per entry and per TEST_P, such as
// Records/Readers.EndWithAStatusOnAnyStream/string, so a single reader can be chosen with a
// filter.
INSTANTIATE_TEST_SUITE_P(Records, Readers, testing::ValuesIn(kReaders),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace kob

/*
 * Moves the values of a row over a channel one at a time and manages the memory they arrive in. A
 * sender first goes through the values that are present and refuses what can't travel, then writes
 * and flushes; the receiver takes the items off in the same order. Rows leave their large objects
 * to be sent afterwards in segments, while a parameter of GX_BLOB_TYPE goes in its place among the
 * others. Buffers come from calloc or realloc and are freed by the type they were made for, so the
 * descriptions must not change in between.
 */
#include "base/protocol/row_transfer.h"

#include <unistd.h>

#include <cstdlib>
#include <memory>

#include "base/feature/feature.h"
#include "base/protocol/feature_record.h"
#include "base/protocol/primitives.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_values.h"
#include "base/protocol/xml_record.h"
#include "base/system/date.h"

using namespace kob;

namespace {

// The writer cuts at this size and the reader's buffer on the stack has it too, so the two ends
// must agree on it.
constexpr int32_t kSegment = 60000;
constexpr int32_t kBadType = GXE_STREAM_NOT_FOUND;

// --- Storage ------------------------------------------------------------------------------------

// Size of the buffer for a value of this type: -1 for a type that there is not, 0 for none.
int64_t buffer_size(int32_t type, int32_t size) {
  if (const int32_t fixed = fixed_size(type)) return fixed;
  switch (type) {
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      // Two bytes a unit and one unit for the terminator: room for 10 units gives 22 bytes. The
      // lower bound keeps a negative room from being taken for an unknown type.
      return std::max(2 * (text_room(size) + 1), int64_t{0});
    case GX_SHAPE_TYPE:
      return sizeof(GX_SHAPE);
    case GX_RASTER_TYPE:
      return sizeof(GX_RASTERATTR);
    case GX_XML_TYPE:
      return sizeof(GX_XMLDOC);
    case GX_UUID_TYPE:
      return 40 * sizeof(WChar);
    case 99:  // a column without values
      return 0;
    default:
      return -1;
  }
}

// Asks for one element at least, so that null means lack of memory even for a count of 0. The
// zeros matter: the free functions can go over an array that was filled only in part.
template <class T>
T* zeros(int64_t count) {
  return static_cast<T*>(std::calloc(std::max(count, int64_t{1}), sizeof(T)));
}

// What the value owns goes first, then the value itself. The type decides what that is, so it has
// to be the one the buffer was allocated with.
void free_buffer(int32_t type, void* buffer) {
  if (!buffer) return;
  if (type == GX_SHAPE_TYPE) GXS_comp_feature_free(static_cast<GX_SHAPE*>(buffer));
  if (type == GX_RASTER_TYPE) free_raster(*static_cast<GX_RASTERATTR*>(buffer));
  if (is_large_object(type)) std::free(static_cast<GX_BLOB_INFO*>(buffer)->blob_buffer);
  if (type == GX_XML_TYPE) {
    const auto* document = static_cast<GX_XMLDOC*>(buffer);
    if (document->capacity > 0) std::free(document->text);  // else it lies in a block of rows
  }
  std::free(buffer);
}

// The pointer is cleared as well, so that freeing the same row twice does nothing the second time.
template <class T>
void free_array(T*& array) {
  std::free(array);
  array = nullptr;
}

}  // namespace

bool kob::is_parameter_type(int32_t type) {
  return (type >= GX_INT16_TYPE && type <= GX_DATE_TYPE) || type == GX_INT64_TYPE ||
         type == GX_UUID_TYPE || type == GX_NSTRING_TYPE || type == GX_TIMESTAMP_TZ;
}

// The old storage is freed by the row's present column count and types, which must still describe
// it. After a failure the row keeps what it got so far, for GXS_free_row_pointers to release.
int32_t GXS_allocate_row_pointers(GX_STREAM_ROW* row, int32_t blob_size) {
  GXS_free_row_pointers(row);
  const int16_t count = row->num_columns;
  row->indicators = zeros<uint16_t>(count);
  row->values = zeros<void*>(count);
  row->buffers = zeros<void*>(count);
  if (!row->indicators || !row->values || !row->buffers) return kNoMemory;
  for (int16_t i = 0; i < count; ++i) {
    const int32_t type = row->columns[i].kob_type;
    const int64_t size = buffer_size(type, row->columns[i].size);
    if (size < 0) return kBadType;
    // A column without values keeps null in both arrays.
    if (size == 0) continue;
    if (!(row->buffers[i] = zeros<char>(size))) return kNoMemory;
    // The two arrays start out equal. A caller may point `values` elsewhere later; `buffers` stays
    // the owner.
    row->values[i] = row->buffers[i];
    if (is_large_object(type) && blob_size > 0) {
      auto* blob = static_cast<GX_BLOB_INFO*>(row->buffers[i]);
      if (!(blob->blob_buffer = zeros<char>(blob_size))) return kNoMemory;
      blob->blob_length = blob_size;
    }
  }
  return GXE_SUCCESS;
}

// Only `buffers` is followed to what it points at. The entries of `values` are either the same
// pointers or memory of the caller, and are left alone.
void GXS_free_row_pointers(GX_STREAM_ROW* row) {
  if (!row) return;
  free_array(row->indicators);
  free_array(row->values);
  // The array itself can be missing when the allocation broke off early.
  if (row->buffers)
    for (int16_t i = 0; i < row->num_columns; ++i)
      free_buffer(row->columns[i].kob_type, row->buffers[i]);
  free_array(row->buffers);
}

int32_t GXS_allocate_parameter_pointers(GX_STREAM_ROW* row) {
  if (row->num_parameters == 0) return GXE_SUCCESS;
  GXS_free_parameter_pointers(row);
  if (!(row->parameters = zeros<GX_PARAMETER_SLOT>(row->num_parameters))) return kNoMemory;
  for (int16_t i = 0; i < row->num_parameters; ++i) {
    const GX_INPUT_DESC& parameter = row->parameter_descs[i];
    GX_PARAMETER_SLOT& slot = row->parameters[i];
    if (!is_parameter_type(parameter.kob_type)) return kBadType;
    const int64_t size = buffer_size(parameter.kob_type, parameter.size);
    // Such a slot has no indicator either: the writer sends it as GX_VALUE_NULL, and the reader
    // drops a value that comes for it.
    if (size == 0) continue;
    slot.value = zeros<char>(size);
    slot.indicator = zeros<uint16_t>(1);
    if (!slot.value || !slot.indicator) return kNoMemory;
  }
  return GXE_SUCCESS;
}

// The slot owns its alternative too, which therefore has to come from malloc or its like.
void GXS_free_parameter_pointers(GX_STREAM_ROW* row) {
  if (!row || !row->parameters) return;
  for (int16_t i = 0; i < row->num_parameters; ++i) {
    GX_PARAMETER_SLOT& slot = row->parameters[i];
    free_buffer(row->parameter_descs[i].kob_type, slot.value);
    std::free(slot.indicator);
    std::free(slot.alternative);
  }
  free_array(row->parameters);
}

// --- Values one by one --------------------------------------------------------------------------

namespace {

template <class T>
T number_at(const void* value) {
  T number;
  memcpy(&number, value, sizeof number);  // callers' numbers may lie anywhere
  return number;
}

// What rows and parameters have in common.
int32_t write_value(CHANLSYS* channel, int32_t type, const void* value) {
  switch (type) {
    case GX_INT16_TYPE:
      return CH_write_short(channel, number_at<int16_t>(value));
    case GX_INT32_TYPE:
      return CH_write_long(channel, number_at<int32_t>(value));
    case GX_FLOAT32_TYPE:
      return CH_write_float(channel, number_at<float>(value));
    case GX_FLOAT64_TYPE:
      return CH_write_lfloat(channel, number_at<double>(value));
    case GX_INT64_TYPE:
      return CH_write_int64(channel, number_at<int64_t>(value));
    case GX_STRING_TYPE:
      return CH_write_string(channel, static_cast<const WChar*>(value));
    case GX_NSTRING_TYPE:
      return CH_write_nstring(channel, static_cast<const WChar*>(value));
    case GX_UUID_TYPE:
      return CH_write_uuid(channel, static_cast<const WChar*>(value));
    case GX_DATE_TYPE:
      return CH_write_oledate(channel, number_at<double>(value));
    case GX_TIMESTAMP_TZ:
      return CH_write_timestamptz_info(channel, static_cast<const GX_DBTIMESTAMPTZINFO*>(value));
    // Types that write_column and write_parameter treat on their own have no case here.
    default:
      return kBadType;
  }
}

// The transport may let a text be longer than the reader expects. A buffer of ours grows; in memory
// of the caller there is no room for it.
enum Room { kGrows, kIsFixed };
// There are two ways to read. Either the longest text allowed bounds the read, which then goes
// straight into the buffer, or the channel allocates the text and its true length is looked at
// afterwards.
int32_t read_text(CHANLSYS* channel, int32_t type, int32_t size, Room room, void*& buffer) {
  if (channel->transport == CH_XDR || (type == GX_NSTRING_TYPE && !speaks(channel, kScsuTexts))) {
    const auto longest = static_cast<int32_t>(longest_text(size));
    // The buffer may move here, hence the reference: the caller has to keep the new address.
    if (room == kGrows && !make_text_room(buffer, size, longest)) return kNoMemory;
    auto* text = static_cast<WChar*>(buffer);
    return type == GX_STRING_TYPE ? CH_read_safe_string(channel, text, longest)
                                  : CH_read_safe_nstring(channel, text, longest);
  }
  WChar* read = nullptr;
  if (int32_t status = CH_read_dynamic_string(channel, &read)) return status;
  // Frees the channel's copy on each way out below.
  const std::unique_ptr<WChar, decltype(&std::free)> owner(read, std::free);
  const TextView text = view(read);
  // The text is off the channel by now, but transfer_status makes GXE_NETWORK_IO of this, so a
  // caller with too little room sees a failed channel.
  if (room == kIsFixed && static_cast<int64_t>(text.size()) > longest_text(size)) return GXE_FAILED;
  if (!make_text_room(buffer, size, static_cast<int64_t>(text.size()))) return kNoMemory;
  *std::copy(text.begin(), text.end(), static_cast<WChar*>(buffer)) = 0;
  return GXE_SUCCESS;
}

// The value must not be null; both callers look at that first. It is a reference because a text
// can move its buffer.
int32_t read_value(CHANLSYS* channel, int32_t type, int32_t size, Room room, void*& value) {
  switch (type) {
    case GX_INT16_TYPE:
      return CH_read_short(channel, static_cast<int16_t*>(value));
    case GX_INT32_TYPE:
      return CH_read_long(channel, static_cast<int32_t*>(value));
    case GX_FLOAT32_TYPE:
      return CH_read_float(channel, static_cast<float*>(value));
    case GX_FLOAT64_TYPE:
      return CH_read_lfloat(channel, static_cast<double*>(value));
    case GX_INT64_TYPE:
      return CH_read_int64(channel, static_cast<int64_t*>(value));
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return read_text(channel, type, size, room, value);
    case GX_UUID_TYPE:
      return CH_read_uuid(channel, static_cast<WChar*>(value));
    case GX_DATE_TYPE:
      return CH_read_oledate(channel, static_cast<double*>(value));
    case GX_TIMESTAMP_TZ:
      return CH_read_timestamptz_info(channel, static_cast<GX_DBTIMESTAMPTZINFO*>(value));
    default:
      return kBadType;
  }
}

// What cannot travel must be found before the first item goes: the peer would wait for the rest.
bool is_sendable(int32_t type, const void* value) {
  return (type != GX_STRING_TYPE && type != GX_NSTRING_TYPE) ||
         narrow(view(static_cast<const WChar*>(value)));
}

// A channel that failed is all the same to the caller; what else can happen is told.
int32_t transfer_status(int32_t status) {
  return status == GXE_FAILED ? GXE_NETWORK_IO : status;
}

// Runs before anything is written, so a refusal here leaves the channel as it was.
int32_t check_row(const CHANLSYS* channel, const GX_STREAM_ROW& row, const PeerShapes& shapes) {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    // The value of an absent column is not looked at and may point nowhere.
    if (row.indicators[i] != GX_VALUE_PRESENT) continue;
    const int32_t type = row.columns[i].kob_type;
    if (type < GX_INT16_TYPE || type > GX_TIMESTAMP_TZ) return kBadType;
    if (!is_sendable(type, row.values[i])) return GXE_CODEPAGE_CONVERSION;
    // Makes the flat forms of its objects, or throws.
    if (type == GX_RASTER_TYPE)
      room_for_raster(*static_cast<const GX_RASTERATTR*>(row.values[i]), channel->release);
    if (type != GX_SHAPE_TYPE || speaks(channel, k64BitIds)) continue;
    // The id is taken from the shape that will be written, which may be a copy without curves. For
    // a peer with 32-bit ids 2,147,483,647 still passes; 2,147,483,648 and negative ids do not.
    const int64_t id = shapes.shape(i)->feature_id;
    if (id < 0 || id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  }
  return GXE_SUCCESS;
}

int32_t write_column(CHANLSYS* channel, const GX_STREAM_ROW& row, int16_t column,
                     const PeerShapes& shapes, bool xml_trailer) {
  const int32_t type = row.columns[column].kob_type;
  const void* value = row.values[column];
  // Nothing is written for these; the SB_OBJECTS_FOLLOW of GXS_write_out_of_band_row tells the
  // caller to send them.
  if (is_large_object(type)) return GXE_SUCCESS;
  if (type == GX_SHAPE_TYPE) return CH_write_compressed_feature(channel, shapes.shape(column));
  if (type == GX_RASTER_TYPE)
    return write_raster(channel, *static_cast<const GX_RASTERATTR*>(value));
  if (type == GX_XML_TYPE) {
    const GX_XMLDOC nothing{};  // for a document that isn't there, as in a block
    return CH_write_xmldoc(channel, value ? static_cast<const GX_XMLDOC*>(value) : &nothing,
                           xml_trailer);
  }
  // The milliseconds do not travel in this form, and read_column puts 0 in their place.
  if (type == GX_DATE_TYPE && row.dates_in_parts) {
    GX_TM parts{};
    int32_t milliseconds = 0;
    GXS_TmFromOleDate(number_at<double>(value), &milliseconds, &parts);
    return CH_write_date(channel, &parts);
  }
  return write_value(channel, type, value);
}

int32_t read_column(CHANLSYS* channel, GX_STREAM_ROW& row, int16_t column) {
  const GX_COLUMN_DEF& definition = row.columns[column];
  void*& value = row.values[column];
  if (is_large_object(definition.kob_type)) return GXE_SUCCESS;
  // A value is coming and there is nowhere to put it. It stays on the channel, which is of no more
  // use for what follows, hence the network error.
  if (!value) return GXE_NETWORK_IO;
  if (definition.kob_type == GX_SHAPE_TYPE)
    return CH_read_compressed_feature(channel, static_cast<GX_SHAPE*>(value));
  if (definition.kob_type == GX_RASTER_TYPE)
    return read_raster(channel, *static_cast<GX_RASTERATTR*>(value));
  if (definition.kob_type == GX_XML_TYPE)
    return CH_read_xmldoc(channel, static_cast<GX_XMLDOC*>(value));
  if (definition.kob_type == GX_DATE_TYPE && row.dates_in_parts) {
    GX_TM parts{};
    if (int32_t status = CH_read_date(channel, &parts)) return status;
    GXS_OleDateFromTm(&parts, 0, static_cast<double*>(value));
    return GXE_SUCCESS;
  }
  // Compared before the read, since a text that grows changes `value`.
  const bool is_in_buffer = value == row.buffers[column];
  const int32_t status = read_value(channel, definition.kob_type, definition.size,
                                    is_in_buffer ? kGrows : kIsFixed, value);
  // Done even when the read failed: the buffer may have moved before that, and the old address
  // would be freed later on.
  if (is_in_buffer) row.buffers[column] = value;
  return status;
}

}  // namespace

// The order is fixed: copies of shapes, the check, indicators, masks, values. The copies belong to
// `shapes` and have to live until the last value is written.
int32_t GXS_write_out_of_band_row(CHANLSYS* channel, const GX_STREAM_ROW* row,
                                  int32_t xml_trailer) try {
  const PeerShapes shapes(*row, channel->release);
  if (shapes.status() != GXE_SUCCESS) return shapes.status();
  if (int32_t status = check_row(channel, *row, shapes)) return status;
  if (CH_write_short_array(channel, row->num_columns,
                           reinterpret_cast<const int16_t*>(row->indicators)))
    return GXE_NETWORK_IO;
  for (int16_t i = 0; i < row->num_masks; ++i)
    if (CH_write_long(channel, row->masks[i])) return GXE_NETWORK_IO;
  bool objects_follow = false;
  for (int16_t i = 0; i < row->num_columns; ++i) {
    if (row->indicators[i] != GX_VALUE_PRESENT) continue;
    objects_follow |= is_large_object(row->columns[i].kob_type);
    if (int32_t status = write_column(channel, *row, i, shapes, xml_trailer))
      return transfer_status(status);
  }
  // The row must be out before the caller turns to the large objects or waits for an answer.
  if (CH_flush(channel)) return GXE_NETWORK_IO;
  return objects_follow ? int32_t{SB_OBJECTS_FOLLOW} : GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kNoMemory;
} catch (int) {  // of a raster's objects
  return GXE_NETWORK_IO;
}

// The arrays of the row must be allocated already, with the column and mask counts of the sender.
// It stops at the first column that fails, and what comes behind stays unread.
int32_t GXS_read_out_of_band_row(CHANLSYS* channel, GX_STREAM_ROW* row, int32_t use_buffers) {
  int16_t count = 0;
  const std::span indicators(reinterpret_cast<int16_t*>(row->indicators), row->num_columns);
  // The span keeps the read within the row's indicators; a count that differs means that the two
  // ends disagree about the columns.
  if (read_short_array(channel, indicators, &count) || count != row->num_columns)
    return GXE_NETWORK_IO;
  for (int16_t i = 0; i < row->num_masks; ++i)
    if (CH_read_long(channel, &row->masks[i])) return GXE_NETWORK_IO;
  for (int16_t i = 0; i < row->num_columns; ++i) {
    if (row->indicators[i] != GX_VALUE_PRESENT) continue;
    // Undoes any pointer that an earlier caller set to memory of its own.
    if (use_buffers) row->values[i] = row->buffers[i];
    if (int32_t status = read_column(channel, *row, i)) return transfer_status(status);
  }
  return GXE_SUCCESS;
}

// --- Parameters ---------------------------------------------------------------------------------

namespace {

constexpr int32_t kOleDates = 103008;  // servers before take dates in parts

int32_t write_parameter(CHANLSYS* channel, int32_t type, const GX_PARAMETER_SLOT& slot) {
  if (type == GX_BLOB_TYPE)
    return GXS_write_direct_blob(channel, static_cast<const GX_BLOB_INFO*>(slot.value));
  // For these servers the alternative must hold a GX_TM, whatever `use_alternative` says.
  if (type == GX_DATE_TYPE && channel->release < kOleDates)
    return CH_write_date(channel, static_cast<const GX_TM*>(slot.alternative));
  // The flag counts for texts and uuids only; a number goes out from `value` even when it is set.
  const bool alternative =
      slot.use_alternative == 1 && (type == GX_STRING_TYPE || type == GX_UUID_TYPE);
  return write_value(channel, type, alternative ? slot.alternative : slot.value);
}

// A text for which there is no room: off the channel with it, so that what follows can be read.
int32_t drop_text(CHANLSYS* channel) {
  WChar* text = nullptr;
  if (CH_read_dynamic_string(channel, &text)) return GXE_NETWORK_IO;
  std::free(text);
  return kBadType;
}

}  // namespace

// Two passes over the same slots: the first only checks, so that nothing has been sent when a
// value is refused.
int32_t GXS_write_parameter_data(CHANLSYS* channel, const GX_STREAM_ROW* row) try {
  for (int16_t i = 0; i < row->num_parameters; ++i) {
    const GX_PARAMETER_SLOT& slot = row->parameters[i];
    const int32_t type = row->parameter_descs[i].kob_type;
    if (!slot.indicator || *slot.indicator != GX_VALUE_PRESENT) continue;
    if (!is_parameter_type(type)) return kBadType;
    // A uuid's alternative needs no such choice, as is_sendable tests nothing but texts.
    const bool alternative = slot.use_alternative == 1 && type == GX_STRING_TYPE;
    if (!is_sendable(type, alternative ? slot.alternative : slot.value))
      return GXE_CODEPAGE_CONVERSION;
  }
  for (int16_t i = 0; i < row->num_parameters; ++i) {
    const GX_PARAMETER_SLOT& slot = row->parameters[i];
    // A slot without an indicator still sends one, because the reader expects one for each
    // parameter.
    const uint16_t indicator = slot.indicator ? *slot.indicator : uint16_t{GX_VALUE_NULL};
    if (CH_write_short(channel, static_cast<int16_t>(indicator))) return GXE_NETWORK_IO;
    if (indicator != GX_VALUE_PRESENT) continue;
    if (int32_t status = write_parameter(channel, row->parameter_descs[i].kob_type, slot))
      return transfer_status(status);
  }
  return CH_flush(channel) ? GXE_NETWORK_IO : GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

// An error that leaves the channel usable does not end the loop, so the parameters behind it are
// still read. The first such error is returned: a bad type at the second parameter wins over lack
// of memory at the fourth.
int32_t GXS_read_parameter_data(CHANLSYS* channel, GX_STREAM_ROW* row) {
  int32_t result = GXE_SUCCESS;
  for (int16_t i = 0; i < row->num_parameters; ++i) {
    const GX_INPUT_DESC& parameter = row->parameter_descs[i];
    GX_PARAMETER_SLOT& slot = row->parameters[i];
    int16_t indicator = 0;
    if (CH_read_short(channel, &indicator)) return GXE_NETWORK_IO;
    // Slots for which no storage was made have no indicator.
    if (slot.indicator) *slot.indicator = static_cast<uint16_t>(indicator);
    if (indicator != GX_VALUE_PRESENT) continue;
    int32_t status;
    if (!slot.value) {
      status = drop_text(channel);
    } else if (parameter.kob_type == GX_BLOB_TYPE) {
      auto* blob = static_cast<GX_BLOB_INFO*>(slot.value);
      // The reader appends behind this length, so without the reset the value would land after
      // that of the row before.
      blob->blob_length = 0;
      status = GXS_read_direct_blob(channel, 0, 0, -1, blob);
    } else {
      status = read_value(channel, parameter.kob_type, parameter.size, kGrows, slot.value);
    }
    // Either code means that the channel is gone and that there is nothing more to read.
    if (status == GXE_FAILED || status == GXE_NETWORK_IO) return GXE_NETWORK_IO;
    if (result == GXE_SUCCESS) result = status;
  }
  return result;
}

// --- Large objects ------------------------------------------------------------------------------

int32_t GXS_write_direct_blob(CHANLSYS* channel, const GX_BLOB_INFO* blob) {
  const int32_t length = blob->blob_length;
  int32_t sent = 0;
  bool last;
  do {
    const int32_t size = std::min(length - sent, kSegment);
    // Worked out before `sent` moves on. With exactly 60,000 left this is true, so 120,000 bytes
    // make two segments and no empty third.
    last = length - sent <= kSegment;
    if (CH_write_blob_seg(channel, blob->blob_buffer + sent, size, last)) return GXE_NETWORK_IO;
    sent += size;
  } while (!last);
  return CH_write_blob_end(channel, length, 1) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

namespace {

// Where the segments of a large object go.
class ObjectTarget {
 public:
  // A file number of 0 or more goes before `discard`, and `has_room` counts only when the bytes go
  // to memory.
  ObjectTarget(GX_BLOB_INFO& blob, bool has_room, bool discard, int32_t file)
      : blob_(blob), has_room_(has_room), discard_(discard), file_(file) {}

  int32_t status() const { return status_; }

  // Called for each segment, also after an error. Lack of memory ends all work, with the length
  // left where it was; after a file error writing stops but the length still counts on.
  void take(const char* segment, int32_t size) {
    // Subtracting avoids the overflow that adding could cause: with 60,000 more bytes, any length
    // above 2,147,423,647 is too much.
    if (blob_.blob_length > INT32_MAX - size) status_ = kNoMemory;  // its length is 32 bits
    if (status_ == kNoMemory) return;
    if (file_ >= 0) {
      if (status_ == GXE_SUCCESS) write_to_file(segment, size);
    } else if (!discard_) {
      append(segment, size);
    }
    // Counts discarded bytes too, so the caller learns the size of an object it didn't keep.
    if (status_ != kNoMemory) blob_.blob_length += size;
  }

 private:
  // One call may write only a part, so it goes on with the rest. What was written before an error
  // stays in the file.
  void write_to_file(const char* segment, int32_t size) {
    while (size > 0) {
      const ssize_t written = ::write(file_, segment, size);
      if (written < 0 && errno == EINTR) continue;
      // Zero counts as failure too, or the loop might never end.
      if (written <= 0) {
        status_ = GXE_FILE_IO;
        return;
      }
      segment += written;
      size -= static_cast<int32_t>(written);
    }
  }
  void append(const char* segment, int32_t size) {
    if (!has_room_ && !grow(int64_t{blob_.blob_length} + size)) {
      status_ = kNoMemory;
      return;
    }
    // With `has_room` the caller answers for the space; nothing here compares it with the length.
    if (size > 0) memcpy(blob_.blob_buffer + blob_.blob_length, segment, size);
  }
  // Doubling, so that a large object is not copied again for each of its segments.
  bool grow(int64_t needed) {
    // The look at the buffer is for an empty object: it needs 0 bytes, which a capacity of 0
    // satisfies, yet it should end up with a buffer that isn't null.
    if (needed <= capacity_ && blob_.blob_buffer) return true;
    if (needed > INT32_MAX) return false;
    // Full segments take it from 60,000 to 120,000 and then 240,000, in which the fourth still
    // fits. In 64 bits the doubling can't overflow.
    const int64_t capacity = std::max({needed, 2 * capacity_, int64_t{2}});
    void* buffer = std::realloc(blob_.blob_buffer, capacity);
    // The old buffer stays in the record with what it held, for its owner to free.
    if (!buffer) return false;
    blob_.blob_buffer = static_cast<char*>(buffer);
    capacity_ = capacity;
    return true;
  }

  GX_BLOB_INFO& blob_;
  const bool has_room_, discard_;
  const int32_t file_;
  // Starts at 0 because the size of a buffer brought along is not known. The first segment
  // therefore reallocates it, and since the length so far is part of what is needed, nothing in it
  // is cut off.
  int64_t capacity_ = 0;
  int32_t status_ = GXE_SUCCESS;
};

}  // namespace

int32_t GXS_read_direct_blob(CHANLSYS* channel, int32_t has_room, int32_t discard, int32_t file,
                             GX_BLOB_INFO* blob) {
  // Refused before anything is read, so the object is still on the channel.
  if (blob->blob_length < 0) return GXE_INVALID_PARAMETER;
  ObjectTarget target(*blob, has_room, discard, file);
  // The object is read to its end whatever happens, so that the channel stays in step.
  int32_t last = 0;
  // Unsigned, so that an object beyond 2 GB wraps instead of overflowing; the mask below then
  // gives a number that fits the signed parameter.
  uint32_t sent = 0;
  while (!last) {
    char segment[kSegment];
    int32_t size = 0;
    if (read_blob_segment(channel, segment, &size, &last)) return GXE_NETWORK_IO;
    target.take(segment, size);
    sent += size;
  }
  // The end counts what was sent, not what the record held before.
  if (CH_read_blob_end(channel, static_cast<int32_t>(sent & INT32_MAX), 1)) return GXE_NETWORK_IO;
  // Told only now that the end has been read, so after an error of the target the channel can be
  // used further.
  return target.status();
}

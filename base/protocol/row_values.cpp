/*
 * Makes values fit the place they go to: text buffers for long texts, shapes without curves for
 * peers that can't read them, and the number of bytes an XML document takes when sent. The shape
 * copies are kept in a list until free_copies releases them.
 */
#include "base/protocol/row_values.h"

#include <cstdlib>

#include "base/feature/feature.h"
#include "kob/xml.h"

namespace kob {

namespace {

constexpr int32_t kThirdKind = 3;  // the first servers with curves lacked this one

// For these releases only curves of kThirdKind are replaced, for others all. 101007 is in the
// range, 101008 is not.
bool reads_most_curves(int32_t release) {
  return (release >= 94004 && release < 101008) || (release >= 89303 && release <= 89305);
}

}  // namespace

bool make_text_room(void*& buffer, int32_t size, int64_t units) {
  if (buffer && units <= text_room(size)) return true;
  // One that has grown before may shrink, but never below what the size gives.
  void* grown = std::realloc(buffer, 2 * (std::max(units, text_room(size)) + 1));
  // On failure the caller still has its old buffer.
  if (grown) buffer = grown;
  return grown != nullptr;
}

void PeerShapes::replace_curves(int32_t release) {
  for (int16_t i = 0; i < row_.num_columns; ++i) {
    if (row_.columns[i].kob_type != GX_SHAPE_TYPE || row_.indicators[i] != GX_VALUE_PRESENT)
      continue;
    auto* shape = static_cast<GX_SHAPE*>(row_.values[i]);
    if (!GXS_comp_feature_is_parametric(shape)) continue;
    if (reads_most_curves(release) && GXS_comp_feature_get_parametric_type(shape) != kThirdKind)
      continue;
    // Listed before it is made, so that free_copies finds whatever the call leaves behind.
    copies_.push_back({i, nullptr});
    status_ = GXS_comp_feature_make_nonparametric_copy(shape, &copies_.back().shape);
    if (status_ != GXE_SUCCESS) return;
  }
}

void PeerShapes::free_copies() {
  for (const Copy& copy : copies_) {
    // Null when making the copy failed.
    if (!copy.shape) continue;
    copy.shape->anno = nullptr;  // the original's
    copy.shape->cad = nullptr;
    GXS_comp_feature_free(copy.shape);
    std::free(copy.shape);
  }
}

int32_t sent_length(const GX_XMLDOC& document, bool trailer) {
  constexpr int32_t kTrailer = 8;
  // The length is tested before the sixth byte is read. A document of 100 bytes needs a capacity
  // of 108 to count its trailer.
  const bool has_trailer = trailer && document.length >= 6 && (document.text[5] & 2) &&
                           document.capacity - kTrailer >= document.length;
  return document.length + (has_trailer ? kTrailer : 0);
}

}  // namespace kob

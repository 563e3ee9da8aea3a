// The text of a shape's annotation, which is no part of the compressed feature. In the store it
// stands behind the feature, to the blob's end, so that it goes wherever SQL copies the shape.
// UTF-16, little-endian.
#ifndef KOB_SERVER_STORE_LAYERS_ANNO_TEXT_H_
#define KOB_SERVER_STORE_LAYERS_ANNO_TEXT_H_

#include "base/feature/sqlite_blob.h"
#include "kob/stream.h"

namespace kob::store {

// Adds the text to a blob of so many bytes, which grows by realloc.
int32_t add_anno_text(const GX_SHAPE& shape, GX_BLOB_INFO* blob, int32_t* length);
// Gives the text to the annotation record of the shape that was made of the feature.
void take_anno_text(const StoredFeature& feature, GX_SHAPE* shape);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_ANNO_TEXT_H_

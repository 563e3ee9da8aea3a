// What the functions on shapes have in common: how a status of the shape library reaches the
// caller, and what becomes of a shape's annotation and CAD data when its geometry changes.
#ifndef KOB_CLIENT_SHAPE_SHAPE_H_
#define KOB_CLIENT_SHAPE_SHAPE_H_

#include <memory>

#include "base/geometry/tq.h"
#include "base/system/out_of_memory.h"
#include "client/shape/anno.h"

// Grows the buffer to at least `size` bytes. The data stay, also after a failure.
GX_API int32_t GXS_cad_allocate_buffer(GX_CAD* cad, int32_t size);
GX_API int32_t GXS_initialize_cad(GX_CAD* cad);  // of a caller's memory, whatever it holds
int32_t GXS_cad_info_ok(const GX_CAD* cad);

// A code of the shape library as applications get it.
GX_API int32_t GXS_map_shape_error_to_client(int32_t code);

// Makes the caller's array, with all records in one block, from an array of the shape library,
// which is freed in any case. No shapes, and a failure, give null.
int32_t GXS_shape_array_from_result(int32_t count, GX_SHAPE** result, GX_SHAPE*** shapes);

namespace kob {

inline int32_t status_of(int32_t code) {
  return GXS_map_shape_error_to_client(code);
}

// Shapes that the library makes for its own work.
struct FreeShape {
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
};
using OwnShape = std::unique_ptr<GX_SHAPE, FreeShape>;

// Frees shapes of the shape library, which have no annotation and CAD data, and references.
struct FreeOfLibrary {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
};
using LibraryShape = std::unique_ptr<GX_SHAPE, FreeOfLibrary>;
using OwnCoordref = std::unique_ptr<GX_COORDREF, FreeOfLibrary>;

// Geometry, id and reference. The code is the shape library's.
inline int32_t copy_shape(const GX_SHAPE* source, LibraryShape* copy) {
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(nullptr, &made)) return code;
  copy->reset(made);
  return TqShapeDuplicate(source, made);
}

inline int32_t copy_coordref(const GX_COORDREF* from, OwnCoordref& copy) {
  GX_COORDREF* made = nullptr;
  if (int32_t code = TqCoordRefCreate(&made)) return GXS_map_shape_error_to_client(code);
  copy.reset(made);
  return GXS_map_shape_error_to_client(TqCoordRefDuplicate(from, made));
}

struct FreeAttachment {
  void operator()(GX_ANNO* anno) const { GXS_anno_free(anno); }
  void operator()(GX_CAD* cad) const { GX_cad_free(cad); }
};

// What a shape gets beside its geometry. It is copied before that is written, and given to the
// shape afterwards, which takes no memory: so a failure leaves the shape as it was.
struct Attachments {
  std::unique_ptr<GX_ANNO, FreeAttachment> anno;
  std::unique_ptr<GX_CAD, FreeAttachment> cad;

  // Null stands for none.
  int32_t copy_anno(const GX_ANNO* source);
  int32_t copy_cad(const GX_CAD* source);
  // In place of those that the shape has.
  void give(GX_SHAPE* shape);
};

// For new geometry: no annotation, no CAD data.
inline void clear_attachments(GX_SHAPE* shape) {
  Attachments().give(shape);
}

// The whole work of a function that asks a shape something.
template <class Function, class... Arguments>
int32_t ask(const GX_SHAPE* shape, Function function, Arguments... arguments) {
  return shape ? GXS_map_shape_error_to_client(function(shape, arguments...)) : GXE_BAD_SHAPE;
}

// Asks the library about two shapes.
template <class Function, class... Arguments>
int32_t ask_both(const GX_SHAPE* first, const GX_SHAPE* second, Function function,
                 Arguments... arguments) {
  return first ? ask(second, [&](const GX_SHAPE*) { return function(first, second, arguments...); })
               : GXE_BAD_SHAPE;
}

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_SHAPE_H_

// The record that describes a file.
#include <algorithm>
#include <memory>
#include <utility>

#include "base/geometry/tq.h"
#include "base/system/arrays.h"
#include "base/system/record_tags.h"
#include "client/connection/record_list.h"
#include "client/files/external_file.h"
#include "client/layer/layer_info.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

namespace kob {
namespace {

constexpr uint32_t kShapeTypes = 0x4001f;  // the letters that GX_layerinfo_set_shape_types takes

struct FreeLayer {
  void operator()(GX_LAYERINFO* layer) const { GX_layerinfo_free(layer); }
};
using OwnLayer = std::unique_ptr<GX_LAYERINFO, FreeLayer>;

void free_contents(GX_LAYERINFO* layer) {
  TqCoordRefFree(std::exchange(layer->coordref, nullptr));
  TqCoordRefFree(std::exchange(layer->secondary_coordref, nullptr));
}

void free_pairs(GX_FILE_KEY_VALUE* pairs, int32_t count) {
  for (int32_t i = 0; pairs && i < count; ++i) {
    std::free(pairs[i].key);
    std::free(pairs[i].value);
  }
  std::free(pairs);
}

WChar* copy_text(const WChar* text) {
  const TextView units = view(text);
  auto* copy = static_cast<WChar*>(std::malloc(2 * (units.size() + 1)));
  if (copy) {
    units.copy(copy, units.size());
    copy[units.size()] = 0;
  }
  return copy;
}

// --- Life ---

int32_t create(GX_FILEINFO** file) {
  if (int32_t status = record::create(file, GXE_OUT_OF_SERVER_MEMORY)) return status;
  return GXS_initialize_layerinfo(&(*file)->layer);
}

void free(GX_FILEINFO* file) {
  if (!record::is_live(file)) return;
  if (file->extfile_handle) GX_file_close(file);
  free_contents(&file->layer);
  std::free(file->column_defs);
  free_pairs(file->key_values, file->num_key_values);
  record::release(file);
}

int32_t copy_pairs(const GX_FILEINFO& from, GX_FILE_KEY_VALUE** copy) {
  const int32_t count = from.num_key_values;
  if (count < 1) return GXE_SUCCESS;
  auto* pairs = static_cast<GX_FILE_KEY_VALUE*>(std::calloc(count, sizeof(GX_FILE_KEY_VALUE)));
  if (!pairs) return GXE_OUT_OF_MEMORY;
  bool fine = true;
  for (int32_t i = 0; i < count; ++i) {
    pairs[i] = {copy_text(from.key_values[i].key), copy_text(from.key_values[i].value)};
    fine = fine && pairs[i].key && pairs[i].value;
  }
  if (!fine) free_pairs(pairs, count);
  if (fine) *copy = pairs;
  return fine ? GXE_SUCCESS : GXE_OUT_OF_SERVER_MEMORY;
}

// All copies are made first: what the target had goes only when nothing can fail any more.
int32_t duplicate(const GX_FILEINFO* from, GX_FILEINFO* to) {
  if (int32_t status = record::check(from)) return status;
  if (int32_t status = record::check(to)) return status;
  if (from == to) return GXE_SUCCESS;
  GX_LAYERINFO* made = nullptr;
  if (int32_t status = GX_layerinfo_create(nullptr, &made)) return status;
  const OwnLayer layer(made);
  if (int32_t status = GX_layerinfo_duplicate(&from->layer, made)) return status;
  GX_COLUMN_DEF* columns = nullptr;
  int16_t num_columns = 0;
  if (from->num_columns > 0)
    if (int32_t status =
            GXS_column_def_duplicate(from->num_columns, from->column_defs, &num_columns, &columns))
      return status;
  std::unique_ptr<GX_COLUMN_DEF, FreeMemory> own_columns(columns);
  GX_FILE_KEY_VALUE* pairs = nullptr;
  if (int32_t status = copy_pairs(*from, &pairs)) return status;

  if (to->extfile_handle) GX_file_close(to);
  free_contents(&to->layer);
  std::free(to->column_defs);
  free_pairs(to->key_values, to->num_key_values);
  *to = *from;
  to->layer = *made;
  made->coordref = made->secondary_coordref = nullptr;  // they are the target's now
  to->column_defs = own_columns.release();
  to->key_values = pairs;
  to->extfile_handle = nullptr;
  return GXE_SUCCESS;
}

// --- Layer ---

int32_t get_layer(const GX_FILEINFO* file, GX_LAYERINFO* layer) {
  if (int32_t status = record::check(file)) return status;
  return layer ? GX_layerinfo_duplicate(&file->layer, layer) : GXE_NULL_POINTER;
}

// The letters of a feature class name more than the kinds of shapes.
int32_t set_flags(GX_LAYERINFO* layer, uint32_t flags) {
  if (int32_t status =
          GX_layerinfo_set_shape_types(layer, static_cast<int32_t>(flags & kShapeTypes)))
    return status;
  GX_layerinfo_set_3D(layer, (flags & GX_3D_MASK) != 0);
  GX_layerinfo_set_measured(layer, (flags & GX_MEASURE_MASK) != 0);
  if (flags & GX_ANNO_MASK) GX_layerinfo_set_anno(layer, 1);
  if (flags & GX_CAD_MASK) GX_layerinfo_set_cad(layer, 1);
  return GXE_SUCCESS;
}

// Parquet has one kind of shapes in a column.
bool is_of_one_kind(const GX_LAYERINFO* layer) {
  if (!record::is_live(layer)) return true;  // told by the copy
  const uint32_t flags = layer->eflags;
  return ((flags & 0x2) != 0) + ((flags & 0xc) != 0) + ((flags & 0x10) != 0) == 1;
}

int32_t set_layer(GX_FILEINFO* file, const GX_LAYERINFO* layer) {
  if (int32_t status = record::check(file)) return status;
  if (file->file_type == GX_FILEINFO_OBJECT_TYPE_PARQUET && !is_of_one_kind(layer))
    return GXE_INVALID_ENTITY_TYPE;
  if (int32_t status = GX_layerinfo_duplicate(layer, &file->layer)) return status;
  const bool has_class = file->file_type == GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT && file->lyr_eflags;
  return has_class ? set_flags(&file->layer, static_cast<uint32_t>(file->lyr_eflags)) : GXE_SUCCESS;
}

// --- Name and type ---

int32_t set_name(GX_FILEINFO* file, const WChar* name) {
  if (int32_t status = record::check(file)) return status;
  if (!name) return GXE_NULL_POINTER;
  if (view(name).size() >= std::size(file->name)) return GXE_INVALID_PARAMETER;
  return put(file->name, name);
}

// What the type has nothing to do with stays as it was.
int32_t set_type(GX_FILEINFO* file, int32_t type, const WChar* feature_class) {
  if (int32_t status = record::check(file)) return status;
  if (!feature_class) return GXE_NULL_POINTER;
  const TextView letters = view(feature_class);
  if (letters.size() >= sizeof file->feat_class) return GXE_INVALID_PARAMETER;
  if (file->file_type && file->file_type != type) return GXE_ANNO_CAD_NOT_REMOVABLE;
  if (type < 1 || type > 6) return GXE_INVALID_FILEINFO_TYPE;
  if (type == GX_FILEINFO_OBJECT_TYPE_QUILLFORM || type == GX_FILEINFO_OBJECT_TYPE_COVERAGE)
    return GXE_NOT_IMPLEMENTED;
  std::string narrow_letters;
  for (const WChar letter : letters) {
    if (letter > 127) return GXE_INVALID_PARAMETER;
    narrow_letters += static_cast<char>(letter);
  }
  if (type == GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT) {
    uint32_t flags = 0;
    if (int32_t status = GXS_encode_eflags(narrow_letters.c_str(), &flags)) return status;
    if (flags) {
      if (int32_t status = set_flags(&file->layer, flags)) return status;
      file->lyr_eflags = static_cast<int32_t>(flags);
    }
    file->file_version = kExportVersion;
  }
  file->file_type = type;
  if (!letters.empty()) {
    std::fill_n(file->feat_class, sizeof file->feat_class, '\0');
    narrow_letters.copy(file->feat_class, sizeof file->feat_class - 1);
  }
  return GXE_SUCCESS;
}

std::string feature_class_of(const GX_FILEINFO& file) {
  if (file.feat_class[0] || !file.layer.eflags) return file.feat_class;
  char letters[16] = "";
  GXS_decode_eflags(static_cast<int32_t>(file.layer.eflags), letters);
  return letters;
}

int32_t get_type(const GX_FILEINFO* file, int32_t* type, WChar* feature_class) {
  if (int32_t status = record::check(file)) return status;
  if (!feature_class || !type) return GXE_NULL_POINTER;
  *type = 0;
  *feature_class = 0;
  if (file->file_type < 1 || file->file_type > 6) return GXE_INVALID_FILEINFO_TYPE;
  if (file->file_type == GX_FILEINFO_OBJECT_TYPE_QUILLFORM ||
      file->file_type == GX_FILEINFO_OBJECT_TYPE_COVERAGE)
    return GXE_NOT_IMPLEMENTED;
  *type = file->file_type;
  if (file->file_type != GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT) return GXE_SUCCESS;
  const std::string letters = feature_class_of(*file);
  return put({feature_class, 128}, Text(letters.begin(), letters.end()));
}

// --- Metadata ---

int32_t add_pair(GX_FILEINFO* file, const WChar* key, const WChar* value) {
  if (int32_t status = record::check(file)) return status;
  if (!key) return GXE_NULL_POINTER;
  if (!*key) return GXE_INVALID_PARAMETER;
  const size_t count = static_cast<size_t>(file->num_key_values);
  void* grown = std::realloc(file->key_values, (count + 1) * sizeof(GX_FILE_KEY_VALUE));
  if (!grown) return GXE_OUT_OF_MEMORY;
  file->key_values = static_cast<GX_FILE_KEY_VALUE*>(grown);
  std::unique_ptr<WChar, FreeMemory> own_key(copy_text(key)), own_value(copy_text(value));
  if (!own_key || !own_value) return GXE_OUT_OF_MEMORY;
  file->key_values[count] = {own_key.release(), own_value.release()};
  ++file->num_key_values;
  return GXE_SUCCESS;
}

int32_t get_keys(const GX_FILEINFO* file, WChar*** keys, int32_t* count) {
  if (int32_t status = record::check(file)) return status;
  if (!keys || !count) return GXE_NULL_POINTER;
  *keys = nullptr;
  *count = 0;
  if (file->num_key_values < 1) return GXE_SUCCESS;
  auto** list = static_cast<WChar**>(std::calloc(file->num_key_values, sizeof(WChar*)));
  if (!list) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < file->num_key_values; ++i) {
    list[i] = copy_text(file->key_values[i].key);
    if (list[i]) continue;
    std::for_each(list, list + i, std::free);
    std::free(list);
    return GXE_OUT_OF_SERVER_MEMORY;
  }
  *keys = list;
  *count = file->num_key_values;
  return GXE_SUCCESS;
}

int32_t get_value(const GX_FILEINFO* file, const WChar* key, WChar** value) {
  if (int32_t status = record::check(file)) return status;
  if (!key || !value) return GXE_NULL_POINTER;
  if (!*key) return GXE_INVALID_PARAMETER;
  *value = nullptr;
  const WChar* found = metadata_value(*file, view(key));
  if (!found) return GXE_OBJECT_NOT_FOUND;
  *value = copy_text(found);
  return *value ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

}  // namespace

const WChar* metadata_value(const GX_FILEINFO& file, TextView key) {
  for (int32_t i = 0; i < file.num_key_values; ++i)
    if (view(file.key_values[i].key) == key) return file.key_values[i].value;
  return nullptr;
}

}  // namespace kob

using namespace kob;

int32_t GX_fileinfo_create(GX_FILEINFO** fileinfo) {
  return TRACED(create(fileinfo), ADR(fileinfo));
}
int32_t GX_fileinfo_duplicate(const GX_FILEINFO* src_fileinfo, GX_FILEINFO* tgt_fileinfo) {
  return TRACED(duplicate(src_fileinfo, tgt_fileinfo), IN(src_fileinfo), ADR(tgt_fileinfo),
                OUT(tgt_fileinfo));
}
void GX_fileinfo_free(GX_FILEINFO* fileinfo) {
  TRACED(kob::free(fileinfo), ADR(fileinfo));
}
int32_t GX_fileinfo_get_layerinfo(const GX_FILEINFO* fileinfo, GX_LAYERINFO* layerInfo) {
  return TRACED(get_layer(fileinfo, layerInfo), ADR(fileinfo), ADR(layerInfo), OUT(layerInfo));
}
int32_t GX_fileinfo_set_layerinfo(GX_FILEINFO* fileinfo, const GX_LAYERINFO* layerInfo) {
  return TRACED(set_layer(fileinfo, layerInfo), ADR(fileinfo), IN(layerInfo));
}

int32_t GX_fileinfo_get_nameW(const GX_FILEINFO* fileinfo, WChar* name) {
  return TRACED(record::get(fileinfo, &GX_FILEINFO::name, name), ADR(fileinfo), OUT(name));
}
int32_t GX_fileinfo_set_nameW(GX_FILEINFO* fileinfo, const WChar* name) {
  return TRACED(set_name(fileinfo, name), ADR(fileinfo), IN(name));
}
int32_t GX_fileinfo_get_typeW(const GX_FILEINFO* fileinfo, int32_t* file_type, WChar* feat_class) {
  return TRACED(get_type(fileinfo, file_type, feat_class), ADR(fileinfo), OUT(file_type),
                OUT(feat_class));
}
int32_t GX_fileinfo_set_typeW(GX_FILEINFO* fileinfo, int32_t file_type, const WChar* feat_class) {
  return TRACED(set_type(fileinfo, file_type, feat_class), ADR(fileinfo), IN(file_type),
                IN(feat_class));
}

int32_t GX_fileinfo_get_name(const GX_FILEINFO* fileinfo, char* name) {
  if (int32_t status = record::check(fileinfo)) return status;
  return name ? put_narrow({name, 512}, view(fileinfo->name)) : GXE_NULL_POINTER;
}
int32_t GX_fileinfo_set_name(GX_FILEINFO* fileinfo, const char* name) {
  return call_wide(GX_fileinfo_set_nameW, fileinfo, NarrowText{name, 511});
}
int32_t GX_fileinfo_get_type(const GX_FILEINFO* fileinfo, int32_t* file_type, char* feat_class) {
  WChar letters[128];
  if (!feat_class) return GXE_NULL_POINTER;
  *feat_class = 0;
  const int32_t status = GX_fileinfo_get_typeW(fileinfo, file_type, letters);
  return status ? status : put_narrow({feat_class, 128}, letters);
}
int32_t GX_fileinfo_set_type(GX_FILEINFO* fileinfo, int32_t file_type, const char* feat_class) {
  return call_wide(GX_fileinfo_set_typeW, fileinfo, file_type, NarrowText{feat_class, 127});
}

int32_t GX_fileinfo_add_metadata_pair(GX_FILEINFO* fileinfo, const WChar* key, const WChar* value) {
  return TRACED(add_pair(fileinfo, key, value), ADR(fileinfo), IN(key), IN(value));
}
int32_t GX_fileinfo_get_metadata_list(const GX_FILEINFO* fileinfo, WChar*** keys,
                                      int32_t* num_keys) {
  return TRACED(get_keys(fileinfo, keys, num_keys), ADR(fileinfo), ADR(keys), OUT(num_keys));
}
int32_t GX_fileinfo_get_metadata_value(const GX_FILEINFO* fileinfo, const WChar* key,
                                       WChar** value) {
  return TRACED(get_value(fileinfo, key, value), ADR(fileinfo), IN(key), ADR(value));
}

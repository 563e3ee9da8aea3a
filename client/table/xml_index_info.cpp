// Descriptions of XML indexes and of their tags.
#include "client/table/xml_index_info.h"

#include <algorithm>
#include <utility>

#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/table/record_texts.h"
#include "client/trace/traced.h"

namespace kob {

using XmlIndex = GX_XMLINDEXINFO;
using Tag = GX_XMLTAGINFO;

// The pointer and the count change together, so a second call finds nothing to free. The index
// itself must not be null.
void drop_tags(XmlIndex* index) {
  std::free(std::exchange(index->tags, nullptr));
  index->num_tags = 0;
}

// The count must be positive, which the callers see to. calloc gives zeroed records and fails when
// the product of its arguments overflows.
Tag** new_tag_array(int32_t count) {
  const auto size = static_cast<size_t>(count);
  auto** tags = static_cast<Tag**>(std::calloc(size, sizeof(Tag*) + sizeof(Tag)));
  if (!tags) return nullptr;
  auto* records = reinterpret_cast<Tag*>(tags + size);
  for (size_t i = 0; i < size; ++i) {
    // For 2 tags the block holds 2 pointers and then 2 records, so tags[0] is also the start of an
    // unbroken array.
    tags[i] = records + i;
    record::set_tag(tags[i]);
  }
  return tags;
}

namespace {

constexpr int32_t kUsualType = 3;
// The index name alone; the functions that send a name to the server allow 161, as they take it
// with its owner.
constexpr size_t kMaxIndexName = 31, kMaxTagName = 1023;

int32_t create(XmlIndex** index) {
  const int32_t status = record::create(index);
  if (!status) (*index)->index_type = kUsualType;
  return status;
}
void release(XmlIndex* index) {
  // A record that does not count as live is left alone. The tags go before the record, which holds
  // the pointer to them.
  if (!record::is_live(index)) return;
  drop_tags(index);
  record::release(index);
}

int32_t set_type(XmlIndex* index, int32_t type) {
  if (int32_t status = record::check(index)) return status;
  // The types run from 1 to 4; 0 or 5 is refused and the index keeps the type that it had.
  if (type < 1 || type > 4) return GXE_WRONG_XML_INDEX_TYPE;
  index->index_type = type;
  return GXE_SUCCESS;
}

int32_t get_index_name(const XmlIndex* index, WChar* name) {
  constexpr size_t kRoom = 161;
  if (int32_t status = record::check(index)) return status;
  if (!name) return GXE_NULL_POINTER;
  const TextView owner = view(index->owner), own = view(index->name);
  // Owner "abc" and name "idx" give "abc.idx". Without an owner the name stands alone, and without
  // a name the result is empty, even if there is an owner.
  return put({name, kRoom},
             owner.empty() || own.empty() ? Text(own) : Text(owner).append(u".").append(own));
}

// The tags are copied, so the result outlives the index and is given back separately with
// GX_xmltaginfo_free_array. Once the arguments are accepted, the outputs are empty unless the copy
// succeeds.
int32_t get_tags(const XmlIndex* index, int32_t* count, Tag*** tags) {
  if (int32_t status = record::check(index)) return status;
  if (!count || !tags) return GXE_NULL_POINTER;
  *tags = nullptr;
  *count = 0;
  if (index->num_tags < 1) return GXE_SUCCESS;
  if (!(*tags = new_tag_array(index->num_tags))) return GXE_OUT_OF_MEMORY;
  *count = index->num_tags;
  for (int32_t i = 0; i < *count; ++i) {
    *(*tags)[i] = index->tags[i];
    // The assignment has overwritten the mark that new_tag_array() had set with whatever the
    // index's own record carries.
    record::set_tag((*tags)[i]);
  }
  return GXE_SUCCESS;
}

// Adds the tag or replaces the one of the same name, so the list built here has no name twice.
int32_t add_tag(XmlIndex* index, const Tag* tag) {
  if (int32_t status = record::check(index)) return status;
  if (int32_t status = record::check(tag)) return status;
  const TextView name = view(tag->name);
  if (name.empty() || name.size() > kMaxTagName) return GXE_INVALID_PARAMETER;
  // In the search a negative count is taken for an empty list, so that the end does not lie before
  // the beginning.
  Tag* const end = index->tags + std::max(index->num_tags, 0);
  Tag* const same =
      std::find_if(index->tags, end, [&](const Tag& known) { return view(known.name) == name; });
  if (same != end) {
    *same = *tag;
    return GXE_SUCCESS;
  }
  const Tag added = *tag;  // it may be one of the list, which moves
  // The addition widens the count to size_t. If realloc fails, the old list stays valid and the
  // index still owns it, so nothing is lost.
  void* grown = std::realloc(index->tags, (index->num_tags + size_t{1}) * sizeof(Tag));
  if (!grown) return GXE_OUT_OF_MEMORY;
  index->tags = static_cast<Tag*>(grown);
  index->tags[index->num_tags++] = added;
  return GXE_SUCCESS;
}

int32_t delete_tags(XmlIndex* index) {
  if (int32_t status = record::check(index)) return status;
  drop_tags(index);
  return GXE_SUCCESS;
}

int32_t create(Tag** tag) {
  const int32_t status = record::create(tag);
  if (!status) (*tag)->data_type = kUsualType;
  return status;
}
// The bounds belong to the range. With the field as a parameter, one check serves both the data
// type, 1 to 5, and the exclusion, 0 to 1.
int32_t set_within(Tag* tag, int32_t Tag::*field, int32_t value, int32_t least, int32_t most) {
  if (int32_t status = record::check(tag)) return status;
  if (value < least || value > most) return GXE_INVALID_PARAMETER;
  tag->*field = value;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

// The target must be initialized, as its old tags are freed.
int32_t GXS_xmlindexinfo_copy(const GX_XMLINDEXINFO* source, GX_XMLINDEXINFO* target) {
  // Going on would free the tags that are to be copied.
  if (source == target) return GXE_SUCCESS;
  drop_tags(target);
  *target = *source;
  // The assignment has brought the source's pointer along. It is cleared before the allocation can
  // fail, or both records would free the same tags.
  target->tags = nullptr;
  target->num_tags = 0;
  if (source->num_tags < 1) return GXE_SUCCESS;
  const size_t size = source->num_tags * sizeof(GX_XMLTAGINFO);
  target->tags = static_cast<GX_XMLTAGINFO*>(std::malloc(size));
  if (!target->tags) return GXE_OUT_OF_MEMORY;
  std::memcpy(static_cast<void*>(target->tags), source->tags, size);
  target->num_tags = source->num_tags;
  return GXE_SUCCESS;
}
// For memory that the caller provides, with the same usual type as a created record. Old contents
// are overwritten and tags are not freed, so an index in use needs drop_tags() first.
int32_t GXS_initialize_xmlindex(GX_XMLINDEXINFO* xml_index) {
  if (!xml_index) return GXE_NULL_POINTER;
  *xml_index = {};
  record::set_tag(xml_index);
  xml_index->index_type = kUsualType;
  return GXE_SUCCESS;
}
int32_t GXS_initialize_xmltag(GX_XMLTAGINFO* tag) {
  if (!tag) return GXE_NULL_POINTER;
  *tag = {};
  record::set_tag(tag);
  tag->data_type = kUsualType;
  return GXE_SUCCESS;
}

int32_t GX_xmlindexinfo_create(GX_XMLINDEXINFO** xml_index) {
  return TRACED(create(xml_index), NEW(xml_index));
}
void GX_xmlindexinfo_free(GX_XMLINDEXINFO* xml_index) {
  TRACED(release(xml_index), ADR(xml_index));
}
int32_t GX_xmlindexinfo_get_type(const GX_XMLINDEXINFO* xml_index, int32_t* index_type) {
  return TRACED(record::get(xml_index, &GX_XMLINDEXINFO::index_type, index_type), ADR(xml_index),
                OUT(index_type));
}
int32_t GX_xmlindexinfo_set_type(GX_XMLINDEXINFO* xml_index, int32_t index_type) {
  return TRACED(set_type(xml_index, index_type), ADR(xml_index), IN(index_type));
}
int32_t GX_xmlindexinfo_get_nameW(const GX_XMLINDEXINFO* xml_index, WChar* name) {
  return TRACED(get_index_name(xml_index, name), ADR(xml_index), OUT(name));
}
int32_t GX_xmlindexinfo_get_name(const GX_XMLINDEXINFO* xml_index, char* name) {
  return call_narrow<162>(name,
                          [&](WChar* wide) { return GX_xmlindexinfo_get_nameW(xml_index, wide); });
}
int32_t GX_xmlindexinfo_set_nameW(GX_XMLINDEXINFO* xml_index, const WChar* name) {
  return TRACED(set_name(xml_index, &GX_XMLINDEXINFO::name, name, kMaxIndexName), ADR(xml_index),
                IN(name));
}
int32_t GX_xmlindexinfo_set_name(GX_XMLINDEXINFO* xml_index, const char* name) {
  return call_wide(GX_xmlindexinfo_set_nameW, xml_index, NarrowText{name, kMaxIndexName});
}
int32_t GX_xmlindexinfo_get_descriptionW(const GX_XMLINDEXINFO* xml_index, WChar* description) {
  return TRACED(record::get(xml_index, &GX_XMLINDEXINFO::description, description), ADR(xml_index),
                OUT(description));
}
int32_t GX_xmlindexinfo_get_description(const GX_XMLINDEXINFO* xml_index, char* description) {
  // Room for the 64 characters that the setter takes and the terminator.
  return call_narrow<65>(
      description, [&](WChar* wide) { return GX_xmlindexinfo_get_descriptionW(xml_index, wide); });
}
int32_t GX_xmlindexinfo_set_descriptionW(GX_XMLINDEXINFO* xml_index, const WChar* description) {
  return TRACED(set_optional(xml_index, &GX_XMLINDEXINFO::description, description), ADR(xml_index),
                IN(description));
}
int32_t GX_xmlindexinfo_set_description(GX_XMLINDEXINFO* xml_index, const char* description) {
  return call_wide(GX_xmlindexinfo_set_descriptionW, xml_index, NarrowText{description, 64});
}
int32_t GX_xmlindexinfo_get_tags(const GX_XMLINDEXINFO* xml_index, int32_t* num_tags,
                                 GX_XMLTAGINFO*** tags) {
  return TRACED(get_tags(xml_index, num_tags, tags), ADR(xml_index), OUT(num_tags),
                OUT_EACH(*tags, *num_tags));
}
// The tag is copied, so the caller keeps and frees its own.
int32_t GX_xmlindexinfo_add_tag(GX_XMLINDEXINFO* xml_index, const GX_XMLTAGINFO* tag) {
  return TRACED(add_tag(xml_index, tag), ADR(xml_index), IN(tag));
}
int32_t GX_xmlindexinfo_delete_tags(GX_XMLINDEXINFO* xml_index) {
  return TRACED(delete_tags(xml_index), ADR(xml_index));
}

int32_t GX_xmltaginfo_create(GX_XMLTAGINFO** tag) {
  return TRACED(create(tag), NEW(tag));
}
void GX_xmltaginfo_free(GX_XMLTAGINFO* tag) {
  // Both branches have to be void, hence the void() where there is nothing to free.
  TRACED(record::is_live(tag) ? record::release(tag) : void(), ADR(tag));
}
// For arrays from GX_xmlindexinfo_get_tags and GX_xmldoc_get_tag_conflicts, which are one block;
// the count only tells whether there is anything to free. A tag from GX_xmltaginfo_create goes to
// GX_xmltaginfo_free instead.
void GX_xmltaginfo_free_array(int32_t num_tags, GX_XMLTAGINFO** tags) {
  TRACED(num_tags > 0 ? std::free(tags) : void(), IN(num_tags), ADR(tags));
}
int32_t GX_xmltaginfo_get_nameW(const GX_XMLTAGINFO* tag, WChar* name) {
  return TRACED(record::get(tag, &GX_XMLTAGINFO::name, name), ADR(tag), OUT(name));
}
int32_t GX_xmltaginfo_get_name(const GX_XMLTAGINFO* tag, char* name) {
  return call_narrow<1024>(name, [&](WChar* wide) { return GX_xmltaginfo_get_nameW(tag, wide); });
}
int32_t GX_xmltaginfo_set_nameW(GX_XMLTAGINFO* tag, const WChar* name) {
  return TRACED(set_name(tag, &GX_XMLTAGINFO::name, name, kMaxTagName), ADR(tag), IN(name));
}
int32_t GX_xmltaginfo_set_name(GX_XMLTAGINFO* tag, const char* name) {
  // An empty name gets the status that is otherwise given for one over the limit of 1023. A null
  // name is left to the call below.
  if (name && !*name) return GXE_TAG_NAME_TOO_LONG;
  return call_wide(GX_xmltaginfo_set_nameW, tag,
                   NarrowText{name, kMaxTagName, GXE_TAG_NAME_TOO_LONG});
}
int32_t GX_xmltaginfo_get_descriptionW(const GX_XMLTAGINFO* tag, WChar* description) {
  return TRACED(record::get(tag, &GX_XMLTAGINFO::description, description), ADR(tag),
                OUT(description));
}
int32_t GX_xmltaginfo_get_description(const GX_XMLTAGINFO* tag, char* description) {
  return call_narrow<65>(description,
                         [&](WChar* wide) { return GX_xmltaginfo_get_descriptionW(tag, wide); });
}
int32_t GX_xmltaginfo_set_descriptionW(GX_XMLTAGINFO* tag, const WChar* description) {
  return TRACED(set_optional(tag, &GX_XMLTAGINFO::description, description), ADR(tag),
                IN(description));
}
int32_t GX_xmltaginfo_set_description(GX_XMLTAGINFO* tag, const char* description) {
  return call_wide(GX_xmltaginfo_set_descriptionW, tag, NarrowText{description, 64});
}
int32_t GX_xmltaginfo_get_data_type(const GX_XMLTAGINFO* tag, int32_t* data_type) {
  return TRACED(record::get(tag, &GX_XMLTAGINFO::data_type, data_type), ADR(tag), OUT(data_type));
}
int32_t GX_xmltaginfo_set_data_type(GX_XMLTAGINFO* tag, int32_t data_type) {
  return TRACED(set_within(tag, &GX_XMLTAGINFO::data_type, data_type, 1, 5), ADR(tag),
                IN(data_type));
}
int32_t GX_xmltaginfo_get_alias(const GX_XMLTAGINFO* tag, int32_t* alias) {
  return TRACED(record::get(tag, &GX_XMLTAGINFO::alias, alias), ADR(tag), OUT(alias));
}
int32_t GX_xmltaginfo_set_alias(GX_XMLTAGINFO* tag, int32_t alias) {
  return TRACED(record::set(tag, &GX_XMLTAGINFO::alias, alias), ADR(tag), IN(alias));
}
// Returns the flag itself and not a status: 0 or 1 as set by GX_xmltaginfo_set_exclusion, and
// GXE_BAD_XMLTAGINFO for a record that is not live.
int32_t GX_xmltaginfo_is_excluded(const GX_XMLTAGINFO* tag) {
  return TRACED(record::is_live(tag) ? tag->is_excluded : GXE_BAD_XMLTAGINFO, ADR(tag));
}
int32_t GX_xmltaginfo_set_exclusion(GX_XMLTAGINFO* tag, int32_t is_excluded) {
  return TRACED(set_within(tag, &GX_XMLTAGINFO::is_excluded, is_excluded, 0, 1), ADR(tag),
                IN_AS(bool, is_excluded));
}

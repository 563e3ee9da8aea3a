// What the server keeps of XML indexes, and what it finds in documents: commands of the server.
#include <vector>

#include "base/protocol/xml_record.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/request.h"
#include "client/table/xml_index_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Index = GX_XMLINDEXINFO;

constexpr int32_t kFirstRelease = 90000;
constexpr size_t kMaxIndexName = 161;  // with its owner

// The writer holds the pointer and not a copy, so the index must stay as it is until the call has
// sent it.
auto sent_index(const Index* index) {
  return sent([index](CHANLSYS* channel) { return CH_write_xml_index(channel, index); });
}
auto sent_document(const GX_XMLDOC* document) {
  return sent([document](CHANLSYS* channel) { return CH_write_xmldoc(channel, document, 0); });
}
// In place of the tags that it has.
auto received_index(Index* index) {
  return received([index](CHANLSYS* channel) {
    // Runs when the answer is read, not when the request is put together. generate() sends the
    // same index that it receives, so its tags must survive until they are written; and a request
    // refused by an earlier check leaves them in place.
    drop_tags(index);
    return CH_read_xml_index(channel, index);
  });
}

// Serves creation and alteration alike, which differ in the command and in the check of the type.
// Whatever is refused here is refused before the command is sent.
int32_t store(GX_CONNECTION* handle, Command command, const Index* index) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kTemplate = 1;
    if (int32_t status = record::check(index)) return status;
    // An altered index may have another type. A record fresh from GX_xmlindexinfo_create has type
    // 3, so it must be set to 1 before it can be created here.
    if (command == Command::XmlIndexCreate && index->index_type != kTemplate)
      return GXE_WRONG_XML_INDEX_TYPE;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(command, sent_index(index));
  });
}

int32_t check_name(const Request& r, const WChar* name) {
  if (!name) return GXE_NULL_POINTER;
  // 161 characters pass and 162 do not. The null check has to come first, as both tests read the
  // name.
  if (!*name || view(name).size() > kMaxIndexName) return GXE_INVALID_PARAMETER;
  return r.needs(kFirstRelease);
}
int32_t remove(GX_CONNECTION* handle, const WChar* name) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_name(r, name);
    return status ? status : r.call(Command::XmlIndexDelete, name);
  });
}
int32_t get(GX_CONNECTION* handle, const WChar* name, Index* index) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(index)) return status;
    const int32_t status = check_name(r, name);
    return status ? status : r.call(Command::XmlIndexGetByName, name, received_index(index));
  });
}

// Takes what get_list() gave. Each index has its tags in a block of their own, while the pointers
// and the indexes share one, so the tags go first and a single free() ends the rest.
void free_list(int32_t count, Index** list) {
  // An empty result is a null list with count 0, which needs no freeing.
  if (count < 1 || !list) return;
  for (int32_t i = 0; i < count; ++i) drop_tags(list[i]);
  std::free(list);
}

// Descriptions as they come, which may be more than there is memory for: all of them are read, or
// the next request would get the rest.
struct Received {
  // Frees the tags of the indexes that were not given away, as when a later one fails to arrive or
  // give() finds no memory.
  ~Received() {
    for (Index& index : all) drop_tags(&index);
  }
  int32_t read(CHANLSYS* channel) {
    Index index{};
    GXS_initialize_xmlindex(&index);
    const int32_t status = CH_read_xml_index(channel, &index);
    try {
      if (!status) {
        // The list now holds the pointer to the tags, so the local index must not drop them: hence
        // the return here.
        all.push_back(index);
        return status;
      }
    } catch (const std::bad_alloc&) {
      // The status stays that of the reading, so get_list() goes on to the next index and the lack
      // of memory is told at the end by give().
      is_incomplete = true;
    }
    drop_tags(&index);
    return status;
  }
  // Pointers and records in one block.
  int32_t give(int32_t* count, Index*** list) {
    if (is_incomplete) return GXE_OUT_OF_MEMORY;
    if (all.empty()) return GXE_SUCCESS;
    const size_t size = all.size();
    // For 3 indexes the block holds 3 pointers and then the 3 records, with pointers[2] leading to
    // the last one.
    auto** pointers = static_cast<Index**>(std::malloc(size * (sizeof(Index*) + sizeof(Index))));
    if (!pointers) return GXE_OUT_OF_MEMORY;
    auto* records = reinterpret_cast<Index*>(pointers + size);
    std::memcpy(static_cast<void*>(records), all.data(), size * sizeof(Index));
    for (size_t i = 0; i < size; ++i) pointers[i] = records + i;
    // The copied records point to the same tags, which are the caller's from here on. Without this
    // the destructor would free them under the caller.
    all.clear();
    *list = pointers;
    *count = static_cast<int32_t>(size);
    return GXE_SUCCESS;
  }
  std::vector<Index> all;
  bool is_incomplete = false;
};

int32_t get_list(GX_CONNECTION* handle, Index*** list, int32_t* count) {
  if (count) *count = 0;
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    *list = nullptr;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    int32_t announced = 0;
    Received found;
    if (int32_t status = r.call(Command::XmlIndexGetList, out(&announced))) return status;
    // The first answer brings the number, and each index is then read by a receive of its own.
    // With 0 or less the loop is skipped and give() reports an empty list.
    for (int32_t i = 0; i < announced; ++i)
      if (int32_t status =
              r.receive(received([&](CHANLSYS* channel) { return found.read(channel); })))
        return status;
    return found.give(count, list);
  });
}

int32_t update_text_index(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxColumn = 128;
    if (!table || !column) return GXE_NULL_POINTER;
    if (!*column || view(column).size() > kMaxColumn) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::XmlIndexUpdTextIndex, table, column);
  });
}

int32_t generate(GX_CONNECTION* handle, Index* index, const GX_XMLDOC* document) {
  return request(handle, [&](Request& r) {
    if (!index || !document) return GXE_NULL_POINTER;
    if (int32_t status = record::check(index)) return status;
    if (int32_t status = record::check(document)) return status;
    // Without text there is nothing to ask the server: the result is an index without tags, and
    // the release does not matter.
    if (document->length < 1) {
      drop_tags(index);
      return GXE_SUCCESS;
    }
    if (int32_t status = r.needs(kFirstRelease)) return status;
    // The record stays the index that it was, whatever name comes back.
    const Index before = *index;
    const int32_t status = r.call(Command::GenerateXmlIndexFromDoc, sent_document(document),
                                  sent_index(index), received_index(index));
    // Done on failure too, as the answer may have been read in part. Only the owner and the name
    // of the copy may be used: its tags pointer may lead to a list that received_index() has freed
    // by then.
    std::copy(std::begin(before.owner), std::end(before.owner), index->owner);
    std::copy(std::begin(before.name), std::end(before.name), index->name);
    return status;
  });
}

int32_t get_conflicts(GX_CONNECTION* handle, const GX_XMLDOC* document, const Index* index,
                      int32_t* count, GX_XMLTAGINFO*** tags) {
  empty_list(count, tags);
  return request(handle, [&](Request& r) {
    constexpr int32_t kMostTags = 1 << 16;  // a peer that announces more is out of step
    if (int32_t status = record::check(document)) return status;
    if (int32_t status = record::check(index)) return status;
    if (!count || !tags) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    int32_t found = 0;
    if (int32_t status = r.call(Command::XmlGetTagConflicts, sent_document(document),
                                sent_index(index), out(&found)))
      return status;
    if (found < 1) return GXE_SUCCESS;
    // Tags that nobody takes would be read as the next answer: the channel ends with them.
    GX_XMLTAGINFO** list = found > kMostTags ? nullptr : new_tag_array(found);
    // The records lie one after another, so list[0] is the start of the whole array that is
    // filled.
    const auto read = [&](CHANLSYS* channel) {
      return list ? CH_read_xml_tag_array(channel, list[0], found) : GXE_FAILED;
    };
    // Called even without a list, because the failure has to happen while the channel is being
    // read. 65536 tags are still taken, 65537 are not.
    if (int32_t status = r.receive(received(read))) {
      std::free(list);
      return status;
    }
    *tags = list;
    *count = found;
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_xmlindex_create_template(GX_CONNECTION* handle, const GX_XMLINDEXINFO* xml_index) {
  return TRACED(store(handle, Command::XmlIndexCreate, xml_index), ADR(handle), IN(xml_index));
}
int32_t GX_xmlindex_alter_template(GX_CONNECTION* handle, const GX_XMLINDEXINFO* xml_index) {
  return TRACED(store(handle, Command::XmlIndexAlter, xml_index), ADR(handle), IN(xml_index));
}
int32_t GX_xmlindex_delete_templateW(GX_CONNECTION* handle, const WChar* index_name) {
  return TRACED(remove(handle, index_name), ADR(handle), IN(index_name));
}
int32_t GX_xmlindex_delete_template(GX_CONNECTION* handle, const char* index_name) {
  return call_wide(GX_xmlindex_delete_templateW, handle, NarrowText{index_name, kMaxIndexName});
}
int32_t GX_xmlindex_get_infoW(GX_CONNECTION* handle, const WChar* index_name,
                              GX_XMLINDEXINFO* xml_index) {
  return TRACED(get(handle, index_name, xml_index), ADR(handle), IN(index_name), OUT(xml_index));
}
int32_t GX_xmlindex_get_info(GX_CONNECTION* handle, const char* index_name,
                             GX_XMLINDEXINFO* xml_index) {
  return call_wide(GX_xmlindex_get_infoW, handle, NarrowText{index_name, kMaxIndexName}, xml_index);
}
int32_t GX_xmlindex_get_info_list(GX_CONNECTION* handle, GX_XMLINDEXINFO*** xml_index_list,
                                  int32_t* count_addr) {
  empty_list(count_addr, xml_index_list);
  return TRACED(get_list(handle, xml_index_list, count_addr), ADR(handle), OUT(count_addr),
                OUT_EACH(*xml_index_list, *count_addr));
}
// The count must be the one that came with the list, as it tells how many indexes have their tags
// freed.
void GX_xmlindex_free_info_list(int32_t count, GX_XMLINDEXINFO** xml_index_list) {
  TRACED(free_list(count, xml_index_list), IN(count), ADR(xml_index_list));
}
int32_t GX_xmlindex_update_text_indexW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* column) {
  return TRACED(update_text_index(handle, table, column), ADR(handle), IN(table), IN(column));
}
int32_t GX_xmlindex_update_text_index(GX_CONNECTION* handle, const char* table,
                                      const char* column) {
  return call_wide(GX_xmlindex_update_text_indexW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, 128});
}
int32_t GX_xmlindexinfo_generate_from_doc(GX_CONNECTION* handle, GX_XMLINDEXINFO* xml_index,
                                          const GX_XMLDOC* xml_doc) {
  return TRACED(generate(handle, xml_index, xml_doc), ADR(handle), OUT(xml_index), IN(xml_doc));
}
// The tags come in one block, which GX_xmltaginfo_free_array gives back.
int32_t GX_xmldoc_get_tag_conflicts(GX_CONNECTION* handle, const GX_XMLDOC* xml_doc,
                                    const GX_XMLINDEXINFO* xml_index, int32_t* num_tag_conflicts,
                                    GX_XMLTAGINFO*** tags) {
  return TRACED(get_conflicts(handle, xml_doc, xml_index, num_tag_conflicts, tags), ADR(handle),
                IN(xml_doc), IN(xml_index), OUT(num_tag_conflicts),
                OUT_EACH(*tags, *num_tag_conflicts));
}

// Schemas of XML documents: their descriptions, and commands of the server.
#include "kob/xml_schema.h"

#include <memory>
#include <utility>
#include <vector>

#include "base/protocol/xml_record.h"
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/table/record_texts.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Document = GX_XMLSCHEMADOC;
using Collection = GX_XMLSCHEMACOL;
using Schema = GX_XMLSCHEMAINFO;

constexpr size_t kMaxName = 999;

// --- Documents ---

void release(Document* document) {
  if (!record::is_live(document)) return;
  // The document owns both texts, so they go before the record that points to them. create() comes
  // here with a record half made, so one of them may be missing.
  GX_xmldoc_free(document->text);
  GX_xmldoc_free(document->properties);
  record::release(document);
}

// Builds the record in a local first, so the caller's pointer changes only on success and a
// half-made document is released here.
int32_t create(Document** document) {
  Document* made = nullptr;
  if (!document) return GXE_NULL_POINTER;
  if (int32_t status = record::create(&made)) return status;
  int32_t status = GX_xmldoc_create(&made->text);
  if (!status) status = GX_xmldoc_create(&made->properties);
  if (status) {
    release(made);
    return status;
  }
  *document = made;
  return GXE_SUCCESS;
}

// What a function on documents does with one of the record's own.
template <class Record, class Function, class... Arguments>
int32_t with_text(Record* record, GX_XMLDOC* std::remove_const_t<Record>::*text, Function function,
                  Arguments... arguments) {
  // The record is checked before its member is read, and the function then sees the member alone.
  // GX_xmlschemadoc_set_text thus becomes GX_xmldoc_set_text on the document's text, with the
  // other arguments passed on as they are. Removing const from the member pointer's class lets the
  // getters, whose records are const, use the same template.
  const int32_t status = record::check(record);
  return status ? status : function(record->*text, arguments...);
}

// --- Collections ---

void drop_documents(Collection* collection) {
  for (int32_t i = 0; i < collection->num_documents; ++i) {
    const Document& document = collection->documents[i];
    // reserved4 is 1 where copy_texts() gave the document texts of its own. With 0 the texts
    // belong to somebody else, such as the application's document that was added, and freeing them
    // here would free them twice.
    if (!document.reserved4) continue;
    GX_xmldoc_free(document.text);
    GX_xmldoc_free(document.properties);
  }
  std::free(std::exchange(collection->documents, nullptr));
  collection->num_documents = 0;
}
void release(Collection* collection) {
  if (!record::is_live(collection)) return;
  drop_documents(collection);
  record::release(collection);
}

// Copies the record but not its texts: the collection's entry points to the same ones. The
// document that was added must therefore live as long as the collection is used.
int32_t add(Collection* collection, const Document* document) {
  if (int32_t status = record::check(collection)) return status;
  if (int32_t status = record::check(document)) return status;
  Document added = *document;  // it may be one of the collection's, which move
  // The copy may come from an entry that owns its texts. With the mark left on, both entries would
  // free them.
  added.reserved4 = 0;
  void* grown = std::realloc(collection->documents,
                             (collection->num_documents + size_t{1}) * sizeof(Document));
  if (!grown) return GXE_OUT_OF_MEMORY;
  collection->documents = static_cast<Document*>(grown);
  collection->documents[collection->num_documents++] = added;
  return GXE_SUCCESS;
}

// Gives pointers and records in one block, the pointers first. The texts are shared with the
// collection, so the records are of use only while those texts exist.
int32_t get_documents(const Collection* collection, int32_t* count, Document*** documents) {
  if (int32_t status = record::check(collection)) return status;
  if (!count || !documents) return GXE_NULL_POINTER;
  *documents = nullptr;
  *count = 0;
  if (collection->num_documents < 1) return GXE_SUCCESS;
  const auto size = static_cast<size_t>(collection->num_documents);
  auto** list = static_cast<Document**>(std::calloc(size, sizeof(Document*) + sizeof(Document)));
  if (!list) return GXE_OUT_OF_MEMORY;
  auto* records = reinterpret_cast<Document*>(list + size);
  for (size_t i = 0; i < size; ++i) {
    records[i] = collection->documents[i];
    // The mark of ownership stays with the collection's entry, while the tag makes the copy count
    // as live.
    records[i].reserved4 = 0;
    record::set_tag(list[i] = records + i);
  }
  *documents = list;
  *count = collection->num_documents;
  return GXE_SUCCESS;
}

// --- Schemas ---

// A collection of the application's may be gone already.
void drop_received(Schema* schema) {
  Collection* collection = std::exchange(schema->documents, nullptr);
  if (!std::exchange(schema->owns_documents, 0) || !collection) return;
  // Texts are freed here without regard to reserved4, which must be 0 in received documents:
  // release() below would free the marked ones again.
  for (int32_t i = 0; i < collection->num_documents; ++i) {
    GX_xmldoc_free(collection->documents[i].text);
    GX_xmldoc_free(collection->documents[i].properties);
  }
  release(collection);
}
void release(Schema* schema) {
  if (!record::is_live(schema)) return;
  drop_received(schema);
  // The properties belong to the schema, whoever owns the documents.
  GX_xmldoc_free(schema->properties);
  record::release(schema);
}

int32_t create(Schema** schema) {
  Schema* made = nullptr;
  if (!schema) return GXE_NULL_POINTER;
  if (int32_t status = record::create(&made)) return status;
  if (int32_t status = GX_xmldoc_create(&made->properties)) {
    release(made);
    return status;
  }
  *schema = made;
  return GXE_SUCCESS;
}

int32_t add_options(Schema* schema, int32_t options) {
  constexpr int32_t kForCreation = 0x3f;
  if (int32_t status = record::check(schema)) return status;
  // At least one of the six lowest bits must be set, but higher ones beside it are not refused:
  // 0x41 passes and is kept whole, 0x40 alone does not pass.
  if (!(options & kForCreation)) return GXE_INVALID_XML_SCHEMA_CREATE;
  // Options add up over calls: 0x01 and then 0x04 leave 0x05. Nothing here clears one again.
  schema->is_registered |= options;
  return GXE_SUCCESS;
}

// The schema only borrows the collection, which must live until the schema gets another one or is
// used no more. A null collection takes the present one away.
int32_t set_collection(Schema* schema, Collection* collection) {
  if (int32_t status = record::check(schema)) return status;
  if (collection)
    if (int32_t status = record::check(collection)) return status;
  // Setting the same received collection again must not drop it, as the pointer would then lead to
  // freed memory.
  if (collection == schema->documents) return GXE_SUCCESS;
  drop_received(schema);
  schema->documents = collection;
  return GXE_SUCCESS;
}

// A missing text stays missing and is no error. If the text cannot be set, the new document is
// left in *to for the caller to free.
int32_t copy(const GX_XMLDOC* from, GX_XMLDOC** to) {
  if (!from) return GXE_SUCCESS;
  const int32_t status = GX_xmldoc_create(to);
  return status ? status : GX_xmldoc_set_text(*to, from->length, from->text);
}

// What a server has sent goes with its schema, or when another one is read into it. So a collection
// gets texts of its own.
int32_t copy_texts(Collection* collection) {
  for (int32_t i = 0; i < collection->num_documents; ++i) {
    Document& document = collection->documents[i];
    // The borrowed pointers are taken out before the mark is set, so that drop_documents() frees
    // copies alone. If the second of 3 documents fails, the first two lose what was copied so far,
    // and the third, still unmarked, is passed over.
    const GX_XMLDOC* const text = std::exchange(document.text, nullptr);
    const GX_XMLDOC* const properties = std::exchange(document.properties, nullptr);
    document.reserved4 = 1;
    int32_t status = copy(text, &document.text);
    if (!status) status = copy(properties, &document.properties);
    if (!status) continue;
    drop_documents(collection);
    return status;
  }
  return GXE_SUCCESS;
}

// Replaces the documents of a collection that the caller has made. Texts are shared when the
// schema's collection is the application's and copied when it was received.
int32_t copy_collection(const Schema* schema, Collection* copy) {
  if (int32_t status = record::check(schema)) return status;
  if (!copy) return GXE_NULL_POINTER;
  if (int32_t status = record::check(copy)) return status;
  const Collection* own = schema->documents;
  // Without a collection in the schema the copy keeps what it had. A collection copied to itself
  // must not be emptied first.
  if (!own || own == copy) return GXE_SUCCESS;
  // From here on the old documents are gone, even if the schema's collection is empty or memory
  // runs out.
  drop_documents(copy);
  if (own->num_documents < 1) return GXE_SUCCESS;
  const size_t size = own->num_documents * sizeof(Document);
  copy->documents = static_cast<Document*>(std::malloc(size));
  if (!copy->documents) return GXE_OUT_OF_MEMORY;
  std::memcpy(static_cast<void*>(copy->documents), own->documents, size);
  copy->num_documents = own->num_documents;
  // The records now point to the texts of the other collection, so none may be marked as owned
  // until copy_texts() has replaced them.
  for (int32_t i = 0; i < copy->num_documents; ++i) copy->documents[i].reserved4 = 0;
  return schema->owns_documents ? copy_texts(copy) : GXE_SUCCESS;
}

// --- Schemas of the database ---

constexpr int32_t kFirstRelease = 94000;

auto sent_schema(const Schema* schema) {
  return sent([schema](CHANLSYS* channel) { return CH_write_xml_schema(channel, schema); });
}

int32_t store(GX_CONNECTION* handle, const Schema* schema) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(schema)) return status;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::XmlSchemaCreateKOB, sent_schema(schema));
  });
}

// The options of which an update needs one; -1 where any will do.
int32_t options_for_update(int32_t dbms) {
  // 0 stands for a database without such updates. 0x240 is 0x200 or 0x40, and 0x1c0 is 0x100, 0x80
  // or 0x40.
  switch (dbms) {
    case kOracle:
      return 0x240;
    case kDb2:
    case kDb2Zos:
      return 0x1c0;
    case kSqlServer:
      return -1;
    default:
      return 0;
  }
}

int32_t update(GX_CONNECTION* handle, const WChar* name, const Schema* schema, const Schema* second,
               int32_t option) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (int32_t status = record::check(schema)) return status;
    if (int32_t status = record::check(second)) return status;
    if (!name) return GXE_NULL_POINTER;
    if (view(name).size() > kMaxName) return GXE_INVALID_PARAMETER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    const int32_t options = options_for_update(dbms);
    if (!options) return GXE_DBMS_UNSUPPORTED;
    // One matching bit is enough, and further bits are passed on. For Db2 0x40 passes and 0x200
    // does not; for SQL Server, with -1, the test is skipped and even 0 passes.
    if (options > 0 && !(option & options)) return GXE_INVALID_XML_SCHEMA_UPDATE;
    return r.call(Command::XmlSchemaUpdate, name, sent_schema(schema), sent_schema(second), option);
  });
}

// The reader makes new documents and properties, and forgets the old ones. A schema that comes
// without properties keeps its record of them, emptied.
int32_t receive(CHANLSYS* channel, Schema* schema) {
  GX_XMLDOC* const before = schema->properties;
  // Also leaves the schema without a collection of the application's, which the flag set below
  // would claim if the reading failed before the pointer was replaced.
  drop_received(schema);
  const int32_t status = CH_read_xml_schema(channel, schema);
  // Set on failure as well, so that documents read in part are freed with the schema.
  schema->owns_documents = 1;
  if (schema->properties && schema->properties != before) {
    GX_xmldoc_free(before);
  } else {
    // The reader may have left null here. The old record is put back so that the property
    // functions still have one to work on; its text is emptied only after a good answer.
    schema->properties = before;
    if (!status && before) GX_xmldoc_set_text(before, 0, nullptr);
  }
  return status;
}

int32_t get_info(GX_CONNECTION* handle, const WChar* name, Schema* schema) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(schema)) return status;
    if (!name) return GXE_NULL_POINTER;
    if (!*name || view(name).size() > kMaxName) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::XmlSchemaGetInfo, name,
                  received([&](CHANLSYS* channel) { return receive(channel, schema); }));
  });
}

// "owner.name", or the name alone.
int32_t check_parts(TextView name) {
  std::vector<TextView> parts;
  while (!name.empty()) {
    // Without a dot, find() gives a huge number, which min() cuts to the length. "abc.idx" gives 3
    // and then, for the remaining "idx", 3 again.
    const size_t dot = std::min(name.find(u'.'), name.size());
    // Empty pieces are skipped: ".idx" has one part, and a name of dots alone has none.
    if (dot > 0) parts.push_back(name.substr(0, dot));
    name.remove_prefix(std::min(dot + 1, name.size()));
  }
  if (parts.empty()) return GXE_NULL_POINTER;
  // Only the first two parts are measured; the length of the whole is checked by remove().
  for (size_t i = 0; i < parts.size() && i < 2; ++i)
    if (parts[i].size() > kMaxName) return GXE_INVALID_PARAMETER;
  return GXE_SUCCESS;
}

// Counts the whole name, dots included: two parts of 999 with their dot make 1999 and fit.
constexpr size_t kMaxQualifiedName = 2001;

int32_t remove(GX_CONNECTION* handle, const WChar* name, uint32_t option) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (!name) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    // The parts are looked at for Db2 only. A name of 1000 characters without a dot is refused
    // there, while elsewhere just the total limit holds.
    if (dbms == kDb2 || dbms == kDb2Zos)
      if (int32_t status = check_parts(view(name))) return status;
    if (view(name).size() > kMaxQualifiedName) return GXE_INVALID_PARAMETER;
    return r.call(Command::XmlSchemaDelete, name, option);
  });
}

// For memory that the caller provides. Old contents are overwritten without freeing texts or
// documents, so it is not for a record in use. Unlike with create(), the pointers to texts stay
// null.
template <class Record>
int32_t initialize(Record* record) {
  if (!record) return GXE_NULL_POINTER;
  *record = {};
  record::set_tag(record);
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_initialize_xmlschemadoc(GX_XMLSCHEMADOC* schema_doc) {
  return initialize(schema_doc);
}
int32_t GXS_initialize_xmlschema(GX_XMLSCHEMAINFO* schema) {
  return initialize(schema);
}
int32_t GXS_initialize_xmlschemacol(GX_XMLSCHEMACOL* collection) {
  return initialize(collection);
}

int32_t GX_xmlschemadoc_create(GX_XMLSCHEMADOC** schema_doc) {
  return create(schema_doc);
}
void GX_xmlschemadoc_free(GX_XMLSCHEMADOC* schema_doc) {
  release(schema_doc);
}
int32_t GX_xmlschemadoc_get_length(const GX_XMLSCHEMADOC* schema_doc, int32_t* length) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::text, GX_xmldoc_get_length, length);
}
int32_t GX_xmlschemadoc_get_text(const GX_XMLSCHEMADOC* schema_doc, char* text) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::text, GX_xmldoc_get_text, text);
}
int32_t GX_xmlschemadoc_set_text(GX_XMLSCHEMADOC* schema_doc, int32_t num_bytes, const char* text) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::text, GX_xmldoc_set_text, num_bytes, text);
}
int32_t GX_xmlschemadoc_property_get_length(const GX_XMLSCHEMADOC* schema_doc, int32_t* length) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::properties, GX_xmldoc_get_length, length);
}
int32_t GX_xmlschemadoc_property_get_text(const GX_XMLSCHEMADOC* schema_doc, char* text) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::properties, GX_xmldoc_get_text, text);
}
int32_t GX_xmlschemadoc_property_set_text(GX_XMLSCHEMADOC* schema_doc, int32_t num_bytes,
                                          const char* text) {
  return with_text(schema_doc, &GX_XMLSCHEMADOC::properties, GX_xmldoc_set_text, num_bytes, text);
}
int32_t GX_xmlschemadoc_get_locationW(const GX_XMLSCHEMADOC* schema_doc, WChar* location) {
  return get_name(schema_doc, &GX_XMLSCHEMADOC::location, location, kMaxName);
}
int32_t GX_xmlschemadoc_get_location(const GX_XMLSCHEMADOC* schema_doc, char* location) {
  return call_narrow<kMaxName + 1>(
      location, [&](WChar* wide) { return GX_xmlschemadoc_get_locationW(schema_doc, wide); });
}
int32_t GX_xmlschemadoc_set_locationW(GX_XMLSCHEMADOC* schema_doc, const WChar* location) {
  return set_name(schema_doc, &GX_XMLSCHEMADOC::location, location, kMaxName);
}
int32_t GX_xmlschemadoc_set_location(GX_XMLSCHEMADOC* schema_doc, const char* location) {
  return call_wide(GX_xmlschemadoc_set_locationW, schema_doc, NarrowText{location, kMaxName});
}

int32_t GX_xmlschema_collection_create(GX_XMLSCHEMACOL** collection) {
  return record::create(collection);
}
void GX_xmlschema_collection_free(GX_XMLSCHEMACOL* collection) {
  release(collection);
}
int32_t GX_xmlschema_collection_add_doc(GX_XMLSCHEMACOL* collection,
                                        const GX_XMLSCHEMADOC* schema_doc) {
  return add(collection, schema_doc);
}
int32_t GX_xmlschema_collection_get_doc_count(const GX_XMLSCHEMACOL* collection,
                                              int32_t* doc_count) {
  return record::get(collection, &GX_XMLSCHEMACOL::num_documents, doc_count);
}
int32_t GX_xmlschema_collection_get_doc(const GX_XMLSCHEMACOL* collection, int32_t* doc_count,
                                        GX_XMLSCHEMADOC*** schema_docs) {
  return get_documents(collection, doc_count, schema_docs);
}

int32_t GX_xmlschemainfo_create(GX_XMLSCHEMAINFO** schema) {
  return create(schema);
}
void GX_xmlschemainfo_free(GX_XMLSCHEMAINFO* schema) {
  release(schema);
}
int32_t GX_xmlschemainfo_get_nameW(const GX_XMLSCHEMAINFO* schema, WChar* name) {
  return get_name(schema, &GX_XMLSCHEMAINFO::name, name, kMaxName);
}
int32_t GX_xmlschemainfo_get_name(const GX_XMLSCHEMAINFO* schema, char* name) {
  return call_narrow<kMaxName + 1>(
      name, [&](WChar* wide) { return GX_xmlschemainfo_get_nameW(schema, wide); });
}
int32_t GX_xmlschemainfo_set_nameW(GX_XMLSCHEMAINFO* schema, const WChar* name) {
  return set_name(schema, &GX_XMLSCHEMAINFO::name, name, kMaxName);
}
int32_t GX_xmlschemainfo_set_name(GX_XMLSCHEMAINFO* schema, const char* name) {
  return call_wide(GX_xmlschemainfo_set_nameW, schema, NarrowText{name, kMaxName});
}
int32_t GX_xmlschemainfo_get_property_length(const GX_XMLSCHEMAINFO* schema, int32_t* length) {
  return with_text(schema, &GX_XMLSCHEMAINFO::properties, GX_xmldoc_get_length, length);
}
int32_t GX_xmlschemainfo_get_property_text(const GX_XMLSCHEMAINFO* schema, char* text) {
  return with_text(schema, &GX_XMLSCHEMAINFO::properties, GX_xmldoc_get_text, text);
}
int32_t GX_xmlschemainfo_set_property_text(GX_XMLSCHEMAINFO* schema, int32_t num_bytes,
                                           const char* text) {
  return with_text(schema, &GX_XMLSCHEMAINFO::properties, GX_xmldoc_set_text, num_bytes, text);
}
// Gives the whole set of option bits, not just 0 or 1.
int32_t GX_xmlschemainfo_get_registration_flag(const GX_XMLSCHEMAINFO* schema, int32_t* flag) {
  return record::get(schema, &GX_XMLSCHEMAINFO::is_registered, flag);
}
int32_t GX_xmlschemainfo_set_registration_flag(GX_XMLSCHEMAINFO* schema, int32_t flag) {
  return add_options(schema, flag);
}
int32_t GX_xmlschemainfo_set_schema_collection(GX_XMLSCHEMAINFO* schema,
                                               GX_XMLSCHEMACOL* collection) {
  return set_collection(schema, collection);
}
// The caller creates the collection beforehand and frees it afterwards; it is only filled here.
int32_t GX_xmlschemainfo_get_schema_collection(const GX_XMLSCHEMAINFO* schema,
                                               GX_XMLSCHEMACOL* collection) {
  return copy_collection(schema, collection);
}

int32_t GX_xmlschema_create(GX_CONNECTION* handle, const GX_XMLSCHEMAINFO* schema) {
  // The functions that talk to the server run inside guarded, while those above, which work on
  // records alone, do not.
  return trace::detail::guarded([&] { return store(handle, schema); });
}
int32_t GX_xmlschema_updateW(GX_CONNECTION* handle, const WChar* schema_name,
                             const GX_XMLSCHEMAINFO* schema, const GX_XMLSCHEMAINFO* second_schema,
                             int32_t update_option) {
  return trace::detail::guarded(
      [&] { return update(handle, schema_name, schema, second_schema, update_option); });
}
int32_t GX_xmlschema_update(GX_CONNECTION* handle, const char* schema_name,
                            const GX_XMLSCHEMAINFO* schema, const GX_XMLSCHEMAINFO* second_schema,
                            int32_t update_option) {
  return call_wide(GX_xmlschema_updateW, handle, NarrowText{schema_name, kMaxName}, schema,
                   second_schema, update_option);
}
int32_t GX_xmlschema_get_infoW(GX_CONNECTION* handle, const WChar* schema_name,
                               GX_XMLSCHEMAINFO* schema) {
  return trace::detail::guarded([&] { return get_info(handle, schema_name, schema); });
}
int32_t GX_xmlschema_get_info(GX_CONNECTION* handle, const char* schema_name,
                              GX_XMLSCHEMAINFO* schema) {
  return call_wide(GX_xmlschema_get_infoW, handle, NarrowText{schema_name, kMaxName}, schema);
}
int32_t GX_xmlschema_deleteW(GX_CONNECTION* handle, const WChar* schema_name,
                             uint32_t delete_option) {
  return trace::detail::guarded([&] { return remove(handle, schema_name, delete_option); });
}
int32_t GX_xmlschema_delete(GX_CONNECTION* handle, const char* schema_name,
                            uint32_t delete_option) {
  // The limit is that of the qualified name, as the name may come with its owner; the other
  // functions on schema names take 999.
  return call_wide(GX_xmlschema_deleteW, handle, NarrowText{schema_name, kMaxQualifiedName},
                   delete_option);
}

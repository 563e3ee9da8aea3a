// XML documents: bytes of any character set, which the caller fills and reads.
#include "base/system/record_tags.h"
#include "client/trace/traced.h"
#include "kob/xml.h"

namespace kob {
namespace {

void release(GX_XMLDOC* document) {
  if (!record::is_live(document)) return;
  if (document->capacity > 0) std::free(document->text);
  record::release(document);
}

int32_t get_length(const GX_XMLDOC* document, int32_t* length) {
  if (int32_t status = record::check(document)) return status;
  if (!length) return GXE_NULL_POINTER;
  *length = document->text ? document->length : 0;
  return GXE_SUCCESS;
}

int32_t get_text(const GX_XMLDOC* document, char* text) {
  if (int32_t status = record::check(document)) return status;
  if (!text) return GXE_NULL_POINTER;
  if (document->text && document->length > 0) {
    std::memcpy(text, document->text, document->length);
  } else {
    *text = 0;
  }
  return GXE_SUCCESS;
}

// The buffer stays for the next text, also when this one is shorter.
int32_t set_text(GX_XMLDOC* document, int32_t size, const char* text) {
  if (int32_t status = record::check(document)) return status;
  if (size < 0) return GXE_INVALID_PARAMETER;
  if (size > 0 && !text) return GXE_NULL_POINTER;
  if (size > document->capacity) {
    void* buffer = std::realloc(document->capacity > 0 ? document->text : nullptr, size);
    if (!buffer) return GXE_OUT_OF_MEMORY;
    document->text = static_cast<char*>(buffer);
    document->capacity = size;
  }
  if (size > 0) std::memcpy(document->text, text, size);
  document->length = size;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_xmldoc_ok(const GX_XMLDOC* xml_doc) {
  return record::check(xml_doc);
}
int32_t GXS_initialize_xmldoc(GX_XMLDOC* xml_doc) {
  if (!xml_doc) return record::check(xml_doc);
  record::set_tag(xml_doc);
  return GXE_SUCCESS;
}

int32_t GX_xmldoc_create(GX_XMLDOC** xml_doc) {
  return TRACED(record::create(xml_doc), NEW(xml_doc));
}
void GX_xmldoc_free(GX_XMLDOC* xml_doc) {
  TRACED(release(xml_doc), ADR(xml_doc));
}
int32_t GX_xmldoc_get_length(const GX_XMLDOC* xml_doc, int32_t* length) {
  return TRACED(get_length(xml_doc, length), ADR(xml_doc), OUT(length));
}
int32_t GX_xmldoc_get_text(const GX_XMLDOC* xml_doc, char* text) {
  return TRACED(get_text(xml_doc, text), ADR(xml_doc), trace::after([&] {
                  GXS_apitrace_string_len("text", text, xml_doc->length, trace::kOutput);
                }));
}
int32_t GX_xmldoc_set_text(GX_XMLDOC* xml_doc, int32_t num_bytes, const char* text) {
  return TRACED(set_text(xml_doc, num_bytes, text), ADR(xml_doc), IN(num_bytes), trace::before([&] {
                  GXS_apitrace_string_len("text", text, num_bytes, trace::kInput);
                }));
}

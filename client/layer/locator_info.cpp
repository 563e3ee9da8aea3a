// Locators: what finds addresses, described by a category, a type and named properties.
#include "client/layer/locator_info.h"

#include <algorithm>
#include <memory>

#include "base/system/narrow_list.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "base/system/wide_string.h"
#include "client/connection/record_list.h"
#include "client/trace/traced.h"
#include "kob/locator.h"

namespace kob {
namespace {

using Locator = GX_LOCATORINFO;
using Texts = std::unique_ptr<WChar*, FreeMemory>;

constexpr size_t kNameRoom = 33, kValueRoom = 256;
constexpr int32_t kLastType = 2;

struct Pair {
  Text name, value;
};
using Pairs = std::vector<Pair>;

Pairs pairs_of(const Locator& locator) {
  Pairs pairs(std::max(locator.num_properties, 0));
  for (size_t i = 0; i < pairs.size(); ++i)
    pairs[i] = {Text(view(locator.properties[i])), Text(view(locator.values[i]))};
  return pairs;
}

// Two arrays of texts, each in one block.
int32_t make_lists(const Pairs& pairs, Texts* names, Texts* values) {
  const auto count = static_cast<int32_t>(pairs.size());
  if (!count) return GXE_SUCCESS;
  WChar** made = nullptr;
  if (int32_t status = GXS_allocate_wstring_array(&made, count, kNameRoom)) return status;
  names->reset(made);
  if (int32_t status = GXS_allocate_wstring_array(&made, count, kValueRoom)) return status;
  values->reset(made);
  for (int32_t i = 0; i < count; ++i) {
    put({names->get()[i], kNameRoom}, pairs[i].name);
    put({values->get()[i], kValueRoom}, pairs[i].value);
  }
  return GXE_SUCCESS;
}

int32_t store(Locator* locator, const Pairs& pairs) {
  Texts names, values;
  if (int32_t status = make_lists(pairs, &names, &values)) return status;
  free_properties(locator);
  locator->num_properties = static_cast<int32_t>(pairs.size());
  locator->properties = names.release();
  locator->values = values.release();
  return GXE_SUCCESS;
}

int32_t duplicate(const Locator* source, Locator* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  if (source != target) {
    if (int32_t status = store(target, pairs_of(*source))) return status;
    Locator copy = *source;
    copy.num_properties = target->num_properties;
    copy.properties = target->properties;
    copy.values = target->values;
    *target = copy;
  }
  target->locator_id = 0;
  return GXE_SUCCESS;
}

void release(Locator* locator) {
  if (!locator) return;
  free_properties(locator);
  record::release(locator);
}

int32_t set_name(Locator* locator, const WChar* name) {
  if (int32_t status = record::check(locator)) return status;
  if (!name) return GXE_NULL_POINTER;
  if (view(name).size() >= std::size(locator->name)) return GXE_INVALID_PARAMETER;
  if (view(name).find(u'.') != TextView::npos) return GXE_INVALID_LOCATOR_NAME;
  return put(locator->name, view(name));
}
int32_t set_type(Locator* locator, int32_t type) {
  if (int32_t status = record::check(locator)) return status;
  return type < 0 || type > kLastType ? GXE_INVALID_PARAMETER
                                      : record::set(locator, &Locator::type, type);
}

int32_t take_pair(const WChar* name, const WChar* value, Pairs* pairs) {
  if (!name) return GXE_NULL_POINTER;
  const Pair pair{Text(view(name)), Text(view(value))};
  if (pair.name.empty() || pair.name.size() >= kNameRoom || pair.value.size() >= kValueRoom)
    return GXE_INVALID_PARAMETER;
  pairs->push_back(pair);
  return GXE_SUCCESS;
}

int32_t set_all(Locator* locator, int32_t count, const WChar* const* names,
                const WChar* const* values) {
  if (int32_t status = record::check(locator)) return status;
  if (count < 0) return GXE_INVALID_PARAMETER;
  if (count && (!names || !values)) return GXE_NULL_POINTER;
  Pairs pairs;
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = take_pair(names[i], values[i], &pairs)) return status;
  return store(locator, pairs);
}

int32_t get_all(const Locator* locator, int32_t* count, WChar*** names, WChar*** values) {
  if (int32_t status = record::check(locator)) return status;
  if (!count || !names || !values) return GXE_NULL_POINTER;
  Texts all_names, all_values;
  if (int32_t status = make_lists(pairs_of(*locator), &all_names, &all_values)) return status;
  *count = locator->num_properties;
  *names = all_names.release();
  *values = all_values.release();
  return GXE_SUCCESS;
}

int32_t get_all(const Locator* locator, int32_t* count, char*** names, char*** values) {
  if (!count || !names || !values) return GXE_NULL_POINTER;
  WChar **wide_names = nullptr, **wide_values = nullptr;
  if (int32_t status =
          GX_locatorinfo_get_property_valuesW(locator, count, &wide_names, &wide_values))
    return status;
  const Texts name_owner(wide_names), value_owner(wide_values);
  const int32_t size = *count;
  *values = nullptr;
  int32_t status = give_narrow_block(size, wide_names, count, names, kNameRoom);
  if (!status) status = give_narrow_block(size, wide_values, count, values, kValueRoom);
  if (status) std::free(std::exchange(*names, nullptr));
  return status;
}

template <class Unit>
void free_lists(int32_t count, Unit** names, Unit** values) {
  if (!count || !names || !values) return;
  std::free(names);
  std::free(values);
}

// One property may have several values. Those that it had go.
int32_t set_values(Locator* locator, const WChar* name, int32_t count, const WChar* const* values) {
  if (int32_t status = record::check(locator)) return status;
  if (view(name).empty() || count < 1 || !values) return GXE_INVALID_PARAMETER;
  Pairs pairs = pairs_of(*locator);
  std::erase_if(pairs,
                [&](const Pair& pair) { return GXS_wstrcasecmp(pair.name.c_str(), name) == 0; });
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = take_pair(name, values[i], &pairs)) return status;
  return store(locator, pairs);
}

}  // namespace

void free_properties(GX_LOCATORINFO* locator) {
  std::free(std::exchange(locator->properties, nullptr));
  std::free(std::exchange(locator->values, nullptr));
  locator->num_properties = 0;
}

}  // namespace kob

using namespace kob;

int32_t GX_locatorinfo_create(GX_LOCATORINFO** locator) {
  return TRACED(record::create(locator), NEW(locator));
}
int32_t GX_locatorinfo_duplicate(const GX_LOCATORINFO* src_locator, GX_LOCATORINFO* tgt_locator) {
  return TRACED(duplicate(src_locator, tgt_locator), IN(src_locator), OUT(tgt_locator));
}
void GX_locatorinfo_free(GX_LOCATORINFO* locator) {
  TRACED(release(locator), ADR(locator));
}

#define GET_TEXT(function, what, size)                                                       \
  int32_t function##W(const GX_LOCATORINFO* locator, WChar* what) {                          \
    return TRACED_AS(#function, record::get(locator, &Locator::what, what), ADR(locator),    \
                     OUT(what));                                                             \
  }                                                                                          \
  int32_t function(const GX_LOCATORINFO* locator, char* what) {                              \
    return call_narrow<size>(what, [&](WChar* wide) { return function##W(locator, wide); }); \
  }
GET_TEXT(GX_locatorinfo_get_name, name, 32)
GET_TEXT(GX_locatorinfo_get_owner, owner, 129)
GET_TEXT(GX_locatorinfo_get_category, category, 32)
GET_TEXT(GX_locatorinfo_get_description, description, 65)

#define SET_TEXT(function, what, result)                                                       \
  int32_t function##W(GX_LOCATORINFO* locator, const WChar* what) {                            \
    return TRACED_AS(#function, result, ADR(locator), IN(what));                               \
  }                                                                                            \
  int32_t function(GX_LOCATORINFO* locator, const char* what) {                                \
    return call_wide([&](auto wide) { return function##W(locator, wide); }, NarrowText{what}); \
  }
SET_TEXT(GX_locatorinfo_set_name, name, set_name(locator, name))
SET_TEXT(GX_locatorinfo_set_category, category, record::set(locator, &Locator::category, category))
SET_TEXT(GX_locatorinfo_set_description, description,
         record::set(locator, &Locator::description, description))

int32_t GX_locatorinfo_get_type(const GX_LOCATORINFO* locator, int32_t* type) {
  return TRACED(record::get(locator, &Locator::type, type), ADR(locator), OUT(type));
}
int32_t GX_locatorinfo_set_type(GX_LOCATORINFO* locator, int32_t type) {
  return TRACED(set_type(locator, type), ADR(locator), IN(type));
}
int32_t GX_locatorinfo_get_id(const GX_LOCATORINFO* locator, int32_t*) {
  return TRACED(GXE_UNSUPPORTED, ADR(locator));
}

int32_t GX_locatorinfo_get_property_valuesW(const GX_LOCATORINFO* locator, int32_t* num_props,
                                            WChar*** properties, WChar*** values) {
  return TRACED(get_all(locator, num_props, properties, values), ADR(locator), OUT(num_props),
                OUT_EACH(*properties, *num_props), OUT_EACH(*values, *num_props));
}
int32_t GX_locatorinfo_get_property_values(const GX_LOCATORINFO* locator, int32_t* num_props,
                                           char*** properties, char*** values) {
  return get_all(locator, num_props, properties, values);
}
int32_t GX_locatorinfo_set_property_valuesW(GX_LOCATORINFO* locator, int32_t num_props,
                                            const WChar* const* properties,
                                            const WChar* const* values) {
  return TRACED(set_all(locator, num_props, properties, values), ADR(locator), IN(num_props),
                IN_EACH(properties, num_props), IN_EACH(values, num_props));
}
int32_t GX_locatorinfo_set_property_values(GX_LOCATORINFO* locator, int32_t num_props,
                                           const char* const* properties,
                                           const char* const* values) {
  if (num_props < 0) return GXE_INVALID_PARAMETER;
  if (num_props && (!properties || !values)) return GXE_NULL_POINTER;
  const WidenedArray names(num_props, properties), texts(num_props, values);
  for (const int32_t status : {names.status(), texts.status()})
    if (status) return status;
  for (int32_t i = 0; i < num_props; ++i)
    if (!values[i]) return GXE_NULL_POINTER;
  return GX_locatorinfo_set_property_valuesW(locator, num_props, names.get(), texts.get());
}
void GX_locatorinfo_free_property_valuesW(int32_t num_props, WChar** properties, WChar** values) {
  TRACED(free_lists(num_props, properties, values), IN(num_props), ADR(properties), ADR(values));
}
void GX_locatorinfo_free_property_values(int32_t num_props, char** properties, char** values) {
  free_lists(num_props, properties, values);
}

int32_t GX_locatorinfo_set_propertyW(GX_LOCATORINFO* locator, const WChar* name, int32_t count,
                                     const WChar* const* values) {
  return trace::detail::guarded([&] { return set_values(locator, name, count, values); });
}
int32_t GX_locatorinfo_set_property(GX_LOCATORINFO* locator, const char* name, int32_t count,
                                    const char* const* values) {
  if (count < 1 || !values) return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; i < count; ++i)
    if (!values[i]) return GXE_NULL_POINTER;
  const WidenedArray texts(count, values);
  if (texts.status()) return texts.status();
  return call_wide(GX_locatorinfo_set_propertyW, locator, NarrowText{name}, count, texts.get());
}
int32_t GX_locatorinfo_set_single_propertyW(GX_LOCATORINFO* locator, const WChar* name,
                                            const WChar* value) {
  return GX_locatorinfo_set_propertyW(locator, name, 1, &value);
}
int32_t GX_locatorinfo_set_single_property(GX_LOCATORINFO* locator, const char* name,
                                           const char* value) {
  return GX_locatorinfo_set_property(locator, name, 1, &value);
}

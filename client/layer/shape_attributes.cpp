// How SQL names the properties of a layer's shapes: their extent, their area and the like.
#include <iterator>

#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/wide_string.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/layer/layer_facts.h"
#include "client/trace/traced.h"
#include "kob/layer_attributes.h"

namespace kob {
namespace {

// The attribute code is the index, from 0 for numofpts to 13 for fid, and the templates of a
// server or driver are looked up by the same code. The order is therefore fixed.
constexpr const char16_t* kNames[] = {
    u"numofpts", u"entity",      u"eminx",       u"emaxx", u"eminy", u"emaxy",     u"eminz",
    u"emaxz",    u"min_measure", u"max_measure", u"area",  u"len",   u"anno_text", u"fid"};
constexpr int32_t kNumNames = std::size(kNames), kFid = GX_SHAPE_ATTRIBUTE_FID;
constexpr int32_t kPlainNames = 1;  // the naming under which the names above hold
// The array a caller passes must hold this many characters, for both public calls go by this
// number and are never told the real size.
constexpr size_t kRoom = 160;

// A server's template holds a conversion of printf where the column belongs. It comes from outside,
// so nothing else in it counts.
Text fill(TextView form, TextView column) {
  // With the column "shape", "%ls.len" becomes "shape.len": the percent sign, an optional l and
  // one more character are replaced together. "%%" gives a single percent sign, and one at the
  // very end stays as it is.
  Text name;
  for (size_t i = 0; i < form.size(); ++i) {
    if (form[i] != u'%' || i + 1 == form.size()) {
      name += form[i];
      continue;
    }
    ++i;
    if (form[i] == u'l' && i + 1 < form.size()) ++i;
    if (form[i] == u'%') {
      name += u'%';
    } else {
      name += column;
    }
  }
  return name;
}

// Only the beginning is compared, without regard to case, so a longer name that starts this way
// counts too.
bool is_row_id(TextView form) {
  constexpr TextView kRowId = u"GX_ROW_ID";
  return form.size() >= kRowId.size() &&
         GXS_wstrncasecmp(Text(form).c_str(), kRowId.data(), kRowId.size()) == 0;
}

int32_t ask_driver(const NoServerDriver& driver, const WChar* table, const WChar* column,
                   LayerFacts* facts) {
  WChar** names = nullptr;
  const int32_t status = driver.layer_shape_attribute_name(table, column, &names);
  const LentTexts lent(driver.link, names, kNumNames);
  // The list gets its full size even if the driver fails. It is then no longer empty, so find_name
  // doesn't ask again, and a name left blank goes to resolve instead.
  facts->names.assign(kNumNames, {});
  for (int32_t i = 0; lent && i < kNumNames; ++i) facts->names[i] = view(lent[i]);
  return status;
}

int32_t ask_server(Request& r, LayerFacts* facts) {
  constexpr int32_t kMost = 1000;  // a peer that announces more is out of step
  int32_t naming = 0, count = 0;
  // The reply begins with the naming. If that is the plain one nothing follows; otherwise a count
  // and that many strings are still to be read.
  if (int32_t status = r.call(Command::LayerShapeAttributeName, out(&naming))) return status;
  facts->naming = naming;
  if (naming == kPlainNames) return GXE_SUCCESS;
  if (int32_t status = r.receive(out(&count))) return status;
  if (count < 1) return GXE_FAILED;
  if (count > kMost) return r.lose();
  // The names are gathered here and handed over only when all have arrived. If reading breaks off,
  // the facts keep an empty list rather than half of one.
  std::vector<Text> names(count);
  for (Text& name : names) {
    WChar* text = nullptr;
    const int32_t status = CH_read_dynamic_string(r.channel(), &text);
    // Takes ownership before the status is looked at, so a string is also freed when reading it
    // reports an error.
    const std::unique_ptr<WChar, FreeMemory> owner(text);
    if (status) return r.lose();
    name = view(text);
  }
  facts->names = std::move(names);
  return GXE_SUCCESS;
}

// The name of one that no template tells.
int32_t resolve(Request& r, const WChar* table, const WChar* column, int32_t code, Text* name) {
  // Where the request needs this release, the column is put before the answer, so "shape" and
  // "area" give "shape.area". Otherwise the answer is used as it came.
  constexpr int32_t kTellsColumn = 81000;
  if (r.driver()) {
    WChar resolved[420] = {};
    const int32_t status =
        r.driver()->layer_shape_attribute_name_resolve(table, column, code, resolved);
    *name = view(resolved);
    return status;
  }
  WChar* text = nullptr;
  const int32_t status =
      r.call(Command::LayerShapeAttrNameResolve, table, column, code,
             received([&](CHANLSYS* channel) { return CH_read_dynamic_string(channel, &text); }));
  const std::unique_ptr<WChar, FreeMemory> owner(text);
  if (status || !text) return status;
  *name = r.needs(kTellsColumn) ? Text(view(column)) + u"." + text : Text(text);
  return GXE_SUCCESS;
}

// The facts are kept with the connection, so the templates are fetched once and then filled with
// the column of each later call. Plain naming needs no template, and an attribute without one is
// resolved by a request of its own.
int32_t find_name(Request& r, const WChar* table, const WChar* column, int32_t code, Text* name) {
  LayerFacts& facts = layer_facts(r.connection());
  int32_t status = GXE_SUCCESS;
  if (facts.naming != kPlainNames && facts.names.empty()) {
    status = r.driver() ? ask_driver(*r.driver(), table, column, &facts) : ask_server(r, &facts);
    // A driver's failure doesn't end the search, since its list may still hold the name or resolve
    // may find it. A name taken from the list is returned together with that status.
    if (status && !r.driver()) return status;
  }
  if (facts.naming == kPlainNames) {
    *name = Text(view(column)) + u"." + kNames[code];
    return GXE_SUCCESS;
  }
  // A server may send fewer names than there are codes. With 12 of them, codes 12 and 13 get an
  // empty template and are resolved singly.
  const TextView form =
      code < static_cast<int32_t>(facts.names.size()) ? TextView(facts.names[code]) : TextView();
  if (form.empty()) return resolve(r, table, column, code, name);
  *name = code == kFid && is_row_id(form) ? Text(form) : fill(form, view(column));
  return status;
}

int32_t get_name(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t code,
                 WChar* result) {
  return any_request(handle, [&](Request& r) {
    // Null pointers have to be ruled out first, because the checks below read both names.
    if (!result || !table || !column) return GXE_NULL_POINTER;
    if (!*table) return GXE_LAYER_NOT_FOUND;
    if (view(table).size() > kMaxTableName || view(column).size() > 128)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.allowed))
      return status;
    // Keeps the code within 0 to 13, on which find_name relies when it indexes the names.
    if (code < 0 || code >= kNumNames) return GXE_INVALID_PARAMETER;
    Text name;
    if (int32_t status = find_name(r, table, column, code, &name)) return status;
    return put({result, kRoom}, name);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_layer_shape_attribute_nameW(GX_CONNECTION* handle, const WChar* table_name,
                                       const WChar* column_name, int32_t attr_code,
                                       WChar* attr_name) {
  return TRACED(get_name(handle, table_name, column_name, attr_code, attr_name), ADR(handle),
                IN(table_name), IN(column_name), IN(attr_code), OUT(attr_name));
}
int32_t GX_layer_shape_attribute_name(GX_CONNECTION* handle, const char* table_name,
                                      const char* column_name, int32_t attr_code, char* attr_name) {
  // The handle is checked before told_by gets it along with the status for a null pointer.
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (!attr_name || !table_name || !column_name) return told_by(handle, GXE_NULL_POINTER);
  return call_narrow<kRoom>(attr_name, [&](WChar* name) {
    return call_wide(GX_layer_shape_attribute_nameW, handle, NarrowText{table_name},
                     NarrowText{column_name}, attr_code, name);
  });
}

// Storage parameters as a server keeps them: functions of include/kob/dizova.h that ask it.
#include <cstdlib>
#include <utility>

#include "base/protocol/dizova_record.h"
#include "base/system/dizova_file.h"
#include "base/system/empty_list.h"
#include "base/system/narrow_list.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

constexpr int32_t kFirstRelease = 92000;
constexpr const WChar* kNone = u"_NULL";  // in place of a name

// The bound of 31 leaves room for a closing zero in a name field of 32. An empty name fails too;
// callers test for null beforehand.
bool is_name(const WChar* name) {
  constexpr size_t kMaxName = 31;
  const size_t length = view(name).size();
  return length > 0 && length <= kMaxName;
}

// Sends one command, then reads the records straight off the channel. A null keyword or parameter
// travels as _NULL, but a parameter without a keyword is refused before anything is sent.
int32_t get_keywords(GX_CONNECTION* handle, const WChar* keyword, const WChar* parameter,
                     int32_t* count, GX_DIZOVAKEYWORD*** list) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list) return GXE_BAD_DIZOVAKEYWORD;
    if (!count || (parameter && !keyword)) return GXE_NULL_POINTER;
    if ((keyword && !is_name(keyword)) || (parameter && !is_name(parameter)))
      return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (int32_t status = r.call(Command::TableDIZovaGetInfo, keyword ? keyword : kNone,
                                parameter ? parameter : kNone)) {
      return status;
    }
    const int32_t status = CH_read_dizovaKeywordInfo_list(r.channel(), list, count);
    // A list that broke off halfway is freed here. The exchanges leave the caller with null and 0,
    // so no pointer to freed records remains and a later free finds nothing.
    if (status) {
      GXS_dizovakeywordinfo_free_list(std::exchange(*list, nullptr), std::exchange(*count, 0));
    }
    return status;
  });
}

// Sends the records and reads an answer in two parts: a status and, only if that is not success,
// the keyword, parameter and message of the failure. When the server agrees, error is left as it
// was.
int32_t alter(GX_CONNECTION* handle, int32_t count, const GX_DIZOVAKEYWORD* keywords,
              GX_DIZOVA_ERROR* error) {
  return request(handle, [&](Request& r) {
    if (!keywords) return GXE_BAD_DIZOVAKEYWORD;
    // With nothing to change the call succeeds without any traffic, and this is settled before
    // error is looked at.
    if (count < 1) return GXE_SUCCESS;
    if (!error) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    // Captures keywords and count by reference, so it must not be kept beyond this call.
    const auto write = [&](CHANLSYS* channel) {
      return CH_write_dizovaKeywordInfo_list(channel, keywords, count);
    };
    if (int32_t status = r.send(Command::TableDIZovaAlter, sent(write))) return status;
    int32_t status = 0;
    if (int32_t lost = r.receive(out(&status))) return lost;
    if (status == GXE_SUCCESS) return status;
    // These three texts must be taken off the channel, or the next request would read them as its
    // own answer. A failed transfer in lost takes precedence over the server's refusal in status.
    const int32_t lost =
        r.receive(out(error->keyword), out(error->parameter_name), out(error->message));
    return lost ? lost : status;
  });
}

// Here the keyword is required, unlike in get_keywords; only the parameter may be null and travel
// as _NULL.
int32_t delete_data(GX_CONNECTION* handle, const WChar* keyword, const WChar* parameter) {
  return request(handle, [&](Request& r) {
    if (!keyword) return GXE_NULL_POINTER;
    if (!is_name(keyword) || (parameter && !is_name(parameter))) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::TableDIZovaDeleteData, keyword, parameter ? parameter : kNone);
  });
}

// Serves the keyword names and the parameter names alike, which differ only in the command. The
// reply is a count and then that many strings. They are gathered in list first, so a break halfway
// returns GXE_NETWORK_IO without handing out part of a list.
int32_t get_names(GX_CONNECTION* handle, Command command, int32_t* count, WChar*** names) {
  empty_list(count, names);
  return request(handle, [&](Request& r) {
    if (!count || !names) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    int32_t size = 0;
    if (int32_t status = r.call(command, out(&size))) return status;
    std::vector<Text> list;
    for (int32_t i = 0; i < size; ++i) {
      WChar* name = nullptr;
      if (CH_read_dynamic_string(r.channel(), &name)) return GXE_NETWORK_IO;
      // Frees the string from the channel once list holds its own copy, and also if making that
      // copy throws.
      const std::unique_ptr<WChar, FreeMemory> owner(name);
      list.emplace_back(view(name));
    }
    return give_texts(list, count, names);
  });
}
using GetNames = int32_t (*)(GX_CONNECTION*, int32_t*, WChar***);
// Runs the wide function into a local array, converts it and frees it whatever the conversion
// returned. The caller is left with the narrow strings only and releases them with the narrow free
// function.
int32_t get_narrow_names(GX_CONNECTION* handle, GetNames wide_twin, int32_t* count, char*** names) {
  // The wide function is given the address of a local, so it could not notice that names is null.
  if (!count || !names) return told_by(handle, GXE_NULL_POINTER);
  *names = nullptr;
  WChar** wide = nullptr;
  if (int32_t status = wide_twin(handle, count, &wide)) return status;
  // Kept apart because give_narrow may write to count, while free_texts needs the number of wide
  // strings.
  const int32_t size = *count;
  const int32_t status = give_narrow(size, wide, count, names);
  free_texts(size, wide);
  return status;
}

}  // namespace

int32_t GX_dizova_get_listW(GX_CONNECTION* handle, const WChar* keyword, const WChar* parameter,
                            int32_t* keyword_count, GX_DIZOVAKEYWORD*** keywordInfoList) {
  return TRACED(get_keywords(handle, keyword, parameter, keyword_count, keywordInfoList),
                ADR(handle), IN(keyword), IN(parameter), ADR(keyword_count), OUT(keyword_count),
                OUT_EACH(*keywordInfoList, *keyword_count));
}
// Only the two names are converted; the records handed back have the same type in both forms.
int32_t GX_dizova_get_list(GX_CONNECTION* handle, const char* keyword, const char* parameter,
                           int32_t* keyword_count, GX_DIZOVAKEYWORD*** keywordInfoList) {
  return call_wide(GX_dizova_get_listW, handle, NarrowText{keyword}, NarrowText{parameter},
                   keyword_count, keywordInfoList);
}

int32_t GX_dizova_alterW(GX_CONNECTION* handle, int32_t keyword_count,
                         const GX_DIZOVAKEYWORD* keywordInfoList, GX_DIZOVA_ERROR* error) {
  return TRACED(alter(handle, keyword_count, keywordInfoList, error), ADR(handle),
                IN(keyword_count), IN_EACH(keywordInfoList, keyword_count));
}
int32_t GX_dizova_alter(GX_CONNECTION* handle, int32_t keyword_count,
                        const GX_DIZOVAKEYWORD* keywordInfoList, GX_DIZOVA_ERROR_A* error) {
  // The wide call gets a local record, so null has to be caught here. It is refused even for a
  // count of 0, which the wide form accepts without an error record.
  if (!error) return told_by(handle, GXE_NULL_POINTER);
  error->keyword[0] = error->parameter_name[0] = error->message[0] = 0;
  // Zeroed, so that the three texts come out empty when the server reports no error.
  GX_DIZOVA_ERROR wide{};
  const int32_t status = GX_dizova_alterW(handle, keyword_count, keywordInfoList, &wide);
  put_narrow(error->keyword, view(wide.keyword));
  put_narrow(error->parameter_name, view(wide.parameter_name));
  put_narrow_part(error->message, view(wide.message));
  return status;
}

int32_t GX_dizova_delete_dataW(GX_CONNECTION* handle, const WChar* keyword,
                               const WChar* param_name) {
  return TRACED(delete_data(handle, keyword, param_name), ADR(handle), IN(keyword), IN(param_name));
}
int32_t GX_dizova_delete_data(GX_CONNECTION* handle, const char* keyword, const char* param_name) {
  return call_wide(GX_dizova_delete_dataW, handle, NarrowText{keyword}, NarrowText{param_name});
}

int32_t GX_dizova_get_keyword_listW(GX_CONNECTION* handle, int32_t* keyword_count,
                                    WChar*** keywords) {
  return TRACED(get_names(handle, Command::TableDIZovaGetKeywords, keyword_count, keywords),
                ADR(handle), ADR(keyword_count), OUT(keyword_count),
                OUT_EACH(*keywords, *keyword_count));
}
int32_t GX_dizova_get_keyword_list(GX_CONNECTION* handle, int32_t* keyword_count,
                                   char*** keywords) {
  return get_narrow_names(handle, GX_dizova_get_keyword_listW, keyword_count, keywords);
}
// The count must be the one returned with the list, as it is what tells free_texts how many
// strings there are.
void GX_dizova_free_keyword_listW(int32_t keyword_count, WChar** keywords) {
  TRACED(free_texts(keyword_count, keywords), IN(keyword_count), OPAQUE("STRING", keywords));
}
void GX_dizova_free_keyword_list(int32_t keyword_count, char** keywords) {
  free_texts(keyword_count, keywords);
}
int32_t GX_dizova_get_parameter_listW(GX_CONNECTION* handle, int32_t* param_count,
                                      WChar*** allowed_params) {
  return TRACED(get_names(handle, Command::TableDIZovaGetParams, param_count, allowed_params),
                ADR(handle), ADR(param_count), OUT(param_count),
                OUT_EACH(*allowed_params, *param_count));
}
// Takes the same path as the narrow keyword list, with the wide parameter function in its place.
int32_t GX_dizova_get_parameter_list(GX_CONNECTION* handle, int32_t* param_count,
                                     char*** allowed_params) {
  return get_narrow_names(handle, GX_dizova_get_parameter_listW, param_count, allowed_params);
}
void GX_dizova_free_parameter_listW(int32_t param_count, WChar** parameters) {
  TRACED(free_texts(param_count, parameters), IN(param_count), OPAQUE("STRING", parameters));
}
void GX_dizova_free_parameter_list(int32_t param_count, char** parameters) {
  free_texts(param_count, parameters);
}

// The records of include/kob/dizova.h, and their files.
#include <cstdlib>
#include <memory>

#include "base/system/dizova_file.h"
#include "base/system/wide_string.h"
#include "client/connection/record_list.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

using Keyword = GX_DIZOVAKEYWORD;
using Parameter = GX_DIZOVAPARAM;

// kNameRoom counts the closing zero, so a name has at most 31 characters. kMaxValue and kMaxPath
// do not count it: a buffer for a value needs 8002.
constexpr size_t kNameRoom = 32, kMaxValue = 8001, kMaxPath = 511;

// The records have no tag: any but null is taken for one.
int32_t check(const Keyword* keyword) {
  return keyword ? GXE_SUCCESS : GXE_BAD_DIZOVAKEYWORD;
}
int32_t check(const Parameter* parameter) {
  return parameter ? GXE_SUCCESS : GXE_BAD_DIZOVAPARAM;
}

// The pointer to a member lets keywords and parameters share this code, and the overloads of check
// choose the matching error. The buffer behind name must hold 32 characters.
template <class Record>
int32_t get_name(const Record* record, WChar (Record::*field)[kNameRoom], WChar* name) {
  if (int32_t status = check(record)) return status;
  if (!name) return GXE_NULL_POINTER;
  // Cut to 31 characters so that the closing zero still fits.
  return put({name, kNameRoom}, view(record->*field).substr(0, kNameRoom - 1));
}
template <class Record>
int32_t set_name(Record* record, WChar (Record::*field)[kNameRoom], const WChar* name) {
  if (int32_t status = check(record)) return status;
  if (!name) return GXE_NULL_POINTER;
  // An empty name is refused here, one of 32 or more characters by put below, which is told what
  // to return when the text does not fit.
  if (!*name) return GXE_INVALID_PARAMETER;
  return put(record->*field, view(name), GXE_INVALID_PARAMETER);
}
template <class Record, class WideTwin>
int32_t get_narrow_name(const Record* record, WideTwin&& wide_twin, char* name) {
  if (int32_t status = check(record)) return status;
  // The wide function below writes to a local buffer, so a null name would go unnoticed there.
  if (!name) return GXE_NULL_POINTER;
  WChar wide[kNameRoom];
  const int32_t status = wide_twin(record, wide);
  return status ? status : put_narrow({name, kNameRoom}, view(wide));
}

using Value = std::unique_ptr<WChar, FreeMemory>;
// False when there is no memory. Nothing is the copy of nothing.
bool copy_value(const WChar* value, Value* copy) {
  // The copy must be memory that std::free accepts, because set_value and add later release stored
  // values that way.
  copy->reset(value ? GXS_wstrdup(value) : nullptr);
  return !value || *copy;
}

// The caller's buffer must hold 8002 characters. A parameter without a value reads as an empty
// string.
int32_t get_value(const Parameter* parameter, WChar* value) {
  if (int32_t status = check(parameter)) return status;
  if (!value) return GXE_NULL_POINTER;
  // One from a server may be longer than any that is set here.
  return put({value, kMaxValue + 1}, view(parameter->config_string));
}
int32_t set_value(Parameter* parameter, const WChar* value) {
  if (int32_t status = check(parameter)) return status;
  if (!value) return GXE_NULL_POINTER;
  if (view(value).size() > kMaxValue) return GXE_INVALID_PARAMETER;
  // The copy is made before the old value is freed. If memory runs out the parameter keeps what it
  // had, and value may even point to the parameter's own string.
  Value copy;
  if (!copy_value(value, &copy)) return GXE_OUT_OF_MEMORY;
  std::free(parameter->config_string);
  parameter->config_string = copy.release();
  return GXE_SUCCESS;
}

// The pointers in the list lead to records that lie side by side, so list[0] can also be passed as
// a plain array of count records, as write_file expects.
int32_t create_list(int32_t count, Keyword*** list) {
  if (!list) return GXE_BAD_DIZOVAKEYWORD;
  *list = nullptr;
  if (count < 1) return GXE_SUCCESS;  // no list: a count of 0 would not give it back
  *list = make_record_list<Keyword>(count).release();
  return *list ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}
// calloc leaves the new parameter with an empty name and a null value, so it can be freed or
// filled at once.
int32_t create(Parameter** parameter) {
  if (!parameter) return GXE_BAD_DIZOVAPARAM;
  *parameter = static_cast<Parameter*>(std::calloc(1, sizeof(Parameter)));
  return *parameter ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

// Replaces the value of a parameter that the keyword already has, or else appends a new one. The
// keyword stores its own copy of the value, so the caller still owns the parameter passed in and
// must free it.
int32_t add(Keyword* keyword, const Parameter* parameter) {
  if (int32_t status = check(keyword)) return status;
  if (int32_t status = check(parameter)) return status;
  Value value;  // copied first: the parameter may be one of the keyword's own
  if (!copy_value(parameter->config_string, &value)) return GXE_OUT_OF_MEMORY;
  // Taken by value because parameter may lie in the keyword's own array, which realloc below can
  // move.
  Parameter added = *parameter;
  for (int32_t i = 0; value && i < keyword->num_parameters; ++i) {
    Parameter& known = keyword->parameters[i];
    // Names match without regard to case and the stored spelling stays: after B_STORAGE, adding
    // b_storage changes the value of B_STORAGE and adds no entry.
    if (!equal_ignoring_case(view(known.parameter_name), view(added.parameter_name))) continue;
    // This may be the very string that parameter points to; the copy made above is what keeps the
    // value alive.
    std::free(known.config_string);
    known.config_string = value.release();
    return GXE_SUCCESS;
  }
  // Widened before the addition and the product, so both are worked out in size_t. For a keyword
  // with 2 parameters this asks for room for 3; for the first one realloc gets a null pointer and
  // acts as malloc.
  const size_t size = (static_cast<size_t>(keyword->num_parameters) + 1) * sizeof(Parameter);
  auto* grown = static_cast<Parameter*>(std::realloc(keyword->parameters, size));
  // When realloc fails the old block is still valid and still belongs to the keyword, which stays
  // as it was. The unique_ptr frees the unused copy.
  if (!grown) return GXE_OUT_OF_MEMORY;
  keyword->parameters = grown;
  // Until here added holds the source's pointer. Without its own copy two records would own one
  // string and it would be freed twice.
  added.config_string = value.release();
  grown[keyword->num_parameters++] = added;
  return GXE_SUCCESS;
}

// Hands out deep copies, so changing or freeing them does not affect the keyword. count and list
// are written only once the arguments have passed; a keyword without parameters gives success, 0
// and a null list.
int32_t get_parameters(const Keyword* keyword, int32_t* count, Parameter*** list) {
  if (int32_t status = check(keyword)) return status;
  if (!count) return GXE_NULL_POINTER;
  if (!list) return GXE_BAD_DIZOVAPARAM;
  *count = 0;
  *list = nullptr;
  if (keyword->num_parameters < 1) return GXE_SUCCESS;
  RecordList<Parameter> copies = make_record_list<Parameter>(keyword->num_parameters);
  if (!copies) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < keyword->num_parameters; ++i) {
    Value value;
    // The value is copied before the record is filled, so on failure the list being freed holds no
    // string that the keyword still owns.
    if (!copy_value(keyword->parameters[i].config_string, &value)) {
      GXS_dizovaparameterinfo_free_list(copies.release(), keyword->num_parameters);
      return GXE_OUT_OF_MEMORY;
    }
    *copies.get()[i] = keyword->parameters[i];
    // Replaces the pointer that the assignment above took over from the keyword.
    copies.get()[i]->config_string = value.release();
  }
  *count = keyword->num_parameters;
  *list = copies.release();
  return GXE_SUCCESS;
}

// Checks the arguments and leaves the reading to GXS_dizovainfo_read_file, which takes the list
// before the count. A null keyword is not refused but passed on as it is.
int32_t read_file(const WChar* file, const WChar* keyword, int32_t* count, Keyword*** list) {
  if (!list) return GXE_BAD_DIZOVAKEYWORD;
  if (!count || !file) return GXE_NULL_POINTER;
  // Allows a path of 511 characters and a keyword of 31.
  if (view(file).size() > kMaxPath || view(keyword).size() >= kNameRoom)
    return GXE_INVALID_PARAMETER;
  return GXS_dizovainfo_read_file(list, count, file, keyword);
}
// keywords points to the first of count records that lie side by side, not to an array of
// pointers.
int32_t write_file(int32_t count, const Keyword* keywords, const WChar* file) {
  if (int32_t status = check(keywords)) return status;
  if (!file) return GXE_NULL_POINTER;
  if (view(file).size() > kMaxPath) return GXE_INVALID_PARAMETER;
  return GXS_dizovainfo_write_file(keywords, count, file);
}

}  // namespace

int32_t GX_dizovakeywordinfo_create_list(int32_t keyword_count, GX_DIZOVAKEYWORD*** keywordInfo) {
  return TRACED(create_list(keyword_count, keywordInfo), IN(keyword_count), ADR(keywordInfo),
                OUT_ADR(keywordInfo));
}
void GX_dizovakeywordinfo_free_list(int32_t keyword_count, GX_DIZOVAKEYWORD** keywordInfo) {
  // The internal function takes the list first and the count second, the reverse of the public
  // order.
  TRACED(GXS_dizovakeywordinfo_free_list(keywordInfo, keyword_count), IN(keyword_count),
         ADR(keywordInfo));
}
int32_t GX_dizovakeywordinfo_get_nameW(const GX_DIZOVAKEYWORD* keywordInfo, WChar* keyword_name) {
  return TRACED(get_name(keywordInfo, &Keyword::keyword, keyword_name), IN(keywordInfo),
                OUT(keyword_name));
}
int32_t GX_dizovakeywordinfo_get_name(const GX_DIZOVAKEYWORD* keywordInfo, char* keyword_name) {
  return get_narrow_name(keywordInfo, GX_dizovakeywordinfo_get_nameW, keyword_name);
}
int32_t GX_dizovakeywordinfo_set_nameW(GX_DIZOVAKEYWORD* keywordInfo, const WChar* keyword_name) {
  return TRACED(set_name(keywordInfo, &Keyword::keyword, keyword_name), IN(keywordInfo),
                IN(keyword_name));
}
int32_t GX_dizovakeywordinfo_set_name(GX_DIZOVAKEYWORD* keywordInfo, const char* keyword_name) {
  // Tested before the record, so with both arguments null the answer is GXE_NULL_POINTER, where
  // the wide form gives GXE_BAD_DIZOVAKEYWORD.
  if (!keyword_name) return GXE_NULL_POINTER;
  return call_wide(GX_dizovakeywordinfo_set_nameW, keywordInfo, NarrowText{keyword_name});
}
int32_t GX_dizovakeywordinfo_add_parameter(GX_DIZOVAKEYWORD* keywordInfo,
                                           const GX_DIZOVAPARAM* parameterInfo) {
  return TRACED(add(keywordInfo, parameterInfo), IN(keywordInfo), IN(parameterInfo));
}
int32_t GX_dizovakeywordinfo_get_parameters(const GX_DIZOVAKEYWORD* keywordInfo,
                                            int32_t* num_parameters,
                                            GX_DIZOVAPARAM*** parameterInfo) {
  return TRACED(get_parameters(keywordInfo, num_parameters, parameterInfo), IN(keywordInfo),
                ADR(num_parameters), ADR(parameterInfo), OUT(num_parameters),
                OUT_EACH(*parameterInfo, *num_parameters));
}

int32_t GX_dizovaparameterinfo_create(GX_DIZOVAPARAM** parameterInfo) {
  return TRACED(create(parameterInfo), ADR(parameterInfo), NEW(parameterInfo));
}
void GX_dizovaparameterinfo_free_list(int32_t param_count, GX_DIZOVAPARAM** parameterInfo) {
  TRACED(GXS_dizovaparameterinfo_free_list(parameterInfo, param_count), IN(param_count),
         ADR(parameterInfo));
}
int32_t GX_dizovaparameterinfo_get_nameW(const GX_DIZOVAPARAM* parameterInfo, WChar* param_name) {
  return TRACED(get_name(parameterInfo, &Parameter::parameter_name, param_name), IN(parameterInfo),
                OUT(param_name));
}
int32_t GX_dizovaparameterinfo_get_name(const GX_DIZOVAPARAM* parameterInfo, char* param_name) {
  return get_narrow_name(parameterInfo, GX_dizovaparameterinfo_get_nameW, param_name);
}
int32_t GX_dizovaparameterinfo_set_nameW(GX_DIZOVAPARAM* parameterInfo, const WChar* param_name) {
  return TRACED(set_name(parameterInfo, &Parameter::parameter_name, param_name), IN(parameterInfo),
                IN(param_name));
}
int32_t GX_dizovaparameterinfo_set_name(GX_DIZOVAPARAM* parameterInfo, const char* param_name) {
  if (!param_name) return GXE_NULL_POINTER;
  return call_wide(GX_dizovaparameterinfo_set_nameW, parameterInfo, NarrowText{param_name});
}
int32_t GX_dizovaparameterinfo_get_valueW(const GX_DIZOVAPARAM* parameterInfo, WChar* param_value) {
  return TRACED(get_value(parameterInfo, param_value), IN(parameterInfo), OUT(param_value));
}
// Goes through a wide buffer on the stack. Both arguments are checked first, since the wide
// function sees only that buffer and not param_value.
int32_t GX_dizovaparameterinfo_get_value(const GX_DIZOVAPARAM* parameterInfo, char* param_value) {
  if (int32_t status = check(parameterInfo)) return status;
  if (!param_value) return GXE_NULL_POINTER;
  WChar value[kMaxValue + 1];
  const int32_t status = GX_dizovaparameterinfo_get_valueW(parameterInfo, value);
  // Allows three bytes for each character and one for the closing zero, 3 * 8001 + 1 = 24004
  // bytes. The caller's buffer must be that large.
  return status ? status : put_narrow({param_value, 3 * kMaxValue + 1}, view(value));
}
int32_t GX_dizovaparameterinfo_set_valueW(GX_DIZOVAPARAM* parameterInfo, const WChar* param_value) {
  return TRACED(set_value(parameterInfo, param_value), IN(parameterInfo), IN(param_value));
}
int32_t GX_dizovaparameterinfo_set_value(GX_DIZOVAPARAM* parameterInfo, const char* param_value) {
  // As with the names, a null value is reported before the record is checked.
  if (!param_value) return GXE_NULL_POINTER;
  return call_wide(GX_dizovaparameterinfo_set_valueW, parameterInfo, NarrowText{param_value});
}

int32_t GX_dizovainfo_read_fileW(const WChar* file_name, const WChar* keyword,
                                 int32_t* keyword_count, GX_DIZOVAKEYWORD*** keywordInfoList) {
  return TRACED(read_file(file_name, keyword, keyword_count, keywordInfoList), ADR(keyword_count),
                IN(file_name), IN(keyword), OUT(keyword_count),
                OUT_EACH(*keywordInfoList, *keyword_count));
}
int32_t GX_dizovainfo_read_file(const char* file_name, const char* keyword, int32_t* keyword_count,
                                GX_DIZOVAKEYWORD*** keywordInfoList) {
  // Only the file name is checked for null here; the keyword may be null and goes on to the wide
  // function.
  if (!file_name) return GXE_NULL_POINTER;
  return call_wide(GX_dizovainfo_read_fileW, NarrowText{file_name}, NarrowText{keyword},
                   keyword_count, keywordInfoList);
}
int32_t GX_dizovainfo_write_fileW(int32_t keyword_count, const GX_DIZOVAKEYWORD* keywordInfoList,
                                  const WChar* file_name) {
  return TRACED(write_file(keyword_count, keywordInfoList, file_name), IN(keyword_count),
                IN(file_name), IN_EACH(keywordInfoList, keyword_count));
}
int32_t GX_dizovainfo_write_file(int32_t keyword_count, const GX_DIZOVAKEYWORD* keywordInfoList,
                                 const char* file_name) {
  // Here too a null file name is reported before the records are checked; in the wide form the
  // records come first.
  if (!file_name) return GXE_NULL_POINTER;
  return call_wide(GX_dizovainfo_write_fileW, keyword_count, keywordInfoList,
                   NarrowText{file_name});
}

// Calls of functions that are known only by their declarations in the headers, so that a test goes
// through all that take an argument of some kind, also those that are added later.
#ifndef KOB_TESTS_SUPPORT_ANY_CALL_H_
#define KOB_TESTS_SUPPORT_ANY_CALL_H_

#include <dlfcn.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

#include "kob.h"

namespace kob::test {

struct Declaration {
  std::string name;
  std::vector<std::string> arguments;  // "const WChar* table"

  bool takes(const std::string& type) const {
    for (const std::string& argument : arguments)
      if (argument.find(type) != argument.npos) return true;
    return false;
  }
};

// Functions that give a status, by the headers in a folder.
inline std::vector<Declaration> declarations(const std::filesystem::path& folder) {
  std::ostringstream headers;
  for (const auto& file : std::filesystem::directory_iterator(folder))
    headers << std::ifstream(file.path()).rdbuf();
  const std::string text = headers.str();
  const std::regex function(R"(GX_API int32_t (GX_\w+)\()"), argument(R"([^,\s][^,]*)");
  std::vector<Declaration> all;
  for (std::sregex_iterator i(text.begin(), text.end(), function), end; i != end; ++i) {
    const auto begin = text.begin() + i->position() + i->length();
    const std::string arguments(begin, std::find(begin, text.end(), ')'));
    Declaration& declaration = all.emplace_back(Declaration{(*i)[1], {}});
    for (std::sregex_iterator a(arguments.begin(), arguments.end(), argument); a != end; ++a)
      declaration.arguments.push_back(a->str());
  }
  return all;
}

// Calls a function with the handles, with the same text for every text, and with 1, or cleared
// memory, for all else.
class AnyCall {
 public:
  AnyCall(GX_CONNECTION* connection, GX_STREAM* stream, const std::string& text)
      : connection_(connection), stream_(stream), text_(text) {
    std::u16string wide(text.begin(), text.end());
    construct_tables_ = {keep(wide)};
    construct_ = {1, reinterpret_cast<WChar**>(construct_tables_.data()),
                  static_cast<WChar*>(keep(wide))};
    wide.copy(column_.column_name, 129);
    text.copy(narrow_column_.column_name, 129);
    column_.kob_type = narrow_column_.kob_type = GX_INT32_TYPE;
    column_.nulls_allowed = narrow_column_.nulls_allowed = 1;
  }

  int32_t operator()(const Declaration& declaration) {
    // The first six integers and pointers have their registers, the others lie on the stack;
    // doubles have registers of their own.
    struct OnStack {
      void* values[40];
    } stack{};
    void* registers[6] = {};
    size_t count = 0;
    for (const std::string& type : declaration.arguments) {
      if (type.starts_with("double") || type.starts_with("float")) continue;
      (count < 6 ? registers[count] : stack.values[count - 6]) = value_of(type);
      ++count;
    }
    using Any = int32_t(void*, void*, void*, void*, void*, void*, double, double, double, double,
                        double, double, double, double, OnStack);
    const auto function = reinterpret_cast<Any*>(dlsym(RTLD_DEFAULT, declaration.name.c_str()));
    const auto& [a, b, c, d, e, f] = registers;
    return function(a, b, c, d, e, f, 1, 1, 1, 1, 1, 1, 1, 1, stack);
  }

 private:
  static constexpr size_t kRoom = 1 << 16;  // also for what a function gives

  void* keep(const std::u16string& text) {
    void* memory = clear_memory();
    memcpy(memory, text.data(), 2 * text.size());
    return memory;
  }
  void* clear_memory() { return memory_.emplace_back(std::make_unique<char[]>(kRoom)).get(); }

  void* value_of(const std::string& type) {
    const auto is = [&](const char* part) { return type.find(part) != type.npos; };
    if (is("GX_CONNECTION*")) return connection_;
    if (is("GX_STREAM*")) return stream_;
    if (is("const GX_SQL_CONSTRUCT*")) return &construct_;
    if (is("const GX_COLUMN_DEF*")) return &column_;
    if (is("const GX_COLUMN_DEF_A*")) return &narrow_column_;
    if (!is("*")) return reinterpret_cast<void*>(1);
    const bool is_wide = is("WChar*"), is_array = is("* const*");
    if ((!is_wide && !is("char*")) || is("**")) return clear_memory();
    void* text = is_wide ? keep({text_.begin(), text_.end()}) : clear_memory();
    if (!is_wide) text_.copy(static_cast<char*>(text), kRoom - 1);
    if (!is_array) return text;
    void* array = clear_memory();
    memcpy(array, &text, sizeof text);
    return array;
  }

  GX_CONNECTION* const connection_;
  GX_STREAM* const stream_;
  const std::string text_;
  std::vector<std::unique_ptr<char[]>> memory_;
  std::vector<void*> construct_tables_;
  GX_SQL_CONSTRUCT construct_{};
  GX_COLUMN_DEF column_{};
  GX_COLUMN_DEF_A narrow_column_{};
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_ANY_CALL_H_

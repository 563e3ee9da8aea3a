// Text as the library's own code holds it. Inside, text is a std::u16string or a view of one; the
// arrays of fixed size that records and callers bring are read and written only here, with their
// real room, terminator included.
#ifndef KOB_BASE_SYSTEM_TEXT_H_
#define KOB_BASE_SYSTEM_TEXT_H_

#include <cstddef>
#include <cstring>
#include <functional>
#include <new>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "kob/types.h"

namespace kob {

using Text = std::u16string;
using TextView = std::u16string_view;

// The text up to its terminator. A null pointer is an empty text. A template, since a plain
// function would be chosen for arrays too, and run behind a field without a terminator.
template <class Pointer>
requires std::is_convertible_v<Pointer, const WChar*> TextView view(Pointer text) {
  const WChar* units = text;
  return units ? TextView(units) : TextView();
}

// The text in a field of a record. A field that a peer filled to the brim has no terminator.
template <size_t N>
TextView view(const WChar (&field)[N]) {
  const WChar* end = std::char_traits<WChar>::find(field, N, u'\0');
  return {field, end ? static_cast<size_t>(end - field) : N};
}

// Lists as people and SQL write them: "a, b".
inline void add_to(std::string& list, std::string_view part, std::string_view between = ", ") {
  if (!list.empty()) list += between;
  list += part;
}
template <class Parts, class ToText = std::identity>
std::string joined(const Parts& parts, ToText&& to_text = {}) {
  std::string list;
  for (const auto& part : parts) add_to(list, to_text(part));
  return list;
}

// Copies a text into a field with its terminator. A text that does not fit gives `too_long` and
// leaves the field as it was.
inline int32_t put(std::span<WChar> field, TextView text, int32_t too_long = GXE_BUFFER_TOO_SMALL) {
  if (text.size() >= field.size()) return too_long;
  text.copy(field.data(), text.size());
  field[text.size()] = 0;
  return GXE_SUCCESS;
}

// Wide text from 8-bit text in the process code page, which is UTF-8, and back. Nothing comes back
// for bytes that are no UTF-8 or units that are no UTF-16: an altered name would be another name.
std::optional<Text> widen(std::string_view text);
std::optional<std::string> narrow(TextView text);

// Copies a wide text into an 8-bit buffer with its terminator: GXE_BUFFER_TOO_SMALL when it does
// not fit, GXE_CODEPAGE_CONVERSION when it is no valid UTF-16. The buffer then stays as it was.
int32_t put_narrow(std::span<char> buffer, TextView text);
// ... or as many of its characters as there is room for: in a list one long name must not cost all
// others.
int32_t put_narrow_part(std::span<char> buffer, TextView text);

// A text argument of a function without W: what it holds, how many bytes it may have, and the
// status for one that is longer.
struct NarrowText {
  const char* text;
  size_t limit = SIZE_MAX;
  int32_t too_long = GXE_INVALID_PARAMETER;
};

// A narrow argument made wide for one call. Null stays null, since many functions tell an absent
// text from an empty one.
class Widened {
 public:
  explicit Widened(NarrowText argument);
  const WChar* get() const { return present_ ? text_.c_str() : nullptr; }
  int32_t status() const { return status_; }

 private:
  Text text_;
  bool present_ = false;
  int32_t status_ = GXE_SUCCESS;
};

// An array of narrow texts made wide for one call.
class WidenedArray {
 public:
  WidenedArray(int64_t count, const char* const* texts);
  const WChar* const* get() const { return present_ ? pointers_.data() : nullptr; }
  int32_t status() const { return status_; }

 private:
  std::vector<Widened> texts_;
  std::vector<const WChar*> pointers_;
  bool present_ = false;
  int32_t status_ = GXE_SUCCESS;
};

// What one argument of a function without W becomes for its wide twin.
inline Widened widened(NarrowText text) {
  return Widened(text);
}
template <class T>
struct Unchanged {
  T value;
  T get() const { return value; }
  int32_t status() const { return GXE_SUCCESS; }
};
template <class T>
Unchanged<T> widened(T value) {
  return {value};
}

// A text that is refused is a failure of the call like others: whoever asks its connection or
// stream finds it there. Set by the folders that know them.
struct RefusalHooks {
  void (*by_connection)(GX_CONNECTION*, int32_t status) = nullptr;
  void (*by_stream)(GX_STREAM*, int32_t status) = nullptr;
};
inline RefusalHooks refusal_hooks;
inline void tell_refusal(GX_CONNECTION* handle, int32_t status) {
  if (refusal_hooks.by_connection) refusal_hooks.by_connection(handle, status);
}
inline void tell_refusal(GX_STREAM* stream, int32_t status) {
  if (refusal_hooks.by_stream) refusal_hooks.by_stream(stream, status);
}
template <class Other>
void tell_refusal(const Other&, int32_t) {}

// The whole body of a function without W: checks and converts its texts in their order, then calls
// the wide twin with them.
//
//   int32_t GX_table_delete(GX_CONNECTION* handle, const char* table) {
//     return call_wide(GX_table_deleteW, handle, NarrowText{table, 419});
//   }
//
// A lambda in the place of the twin gets the texts alone, for a call that is not just that.
template <class Call, class... Arguments>
int32_t call_wide(Call&& wide_twin, Arguments... arguments) try {
  const std::tuple texts{widened(arguments)...};  // braces: converted from left to right
  return std::apply(
      [&](const auto&... text) {
        int32_t status = GXE_SUCCESS;
        ((status = text.status()) || ...);  // the first that failed
        if (!status) status = wide_twin(text.get()...);
        if (status) tell_refusal(std::get<0>(std::tie(arguments...)), status);
        return status;
      },
      texts);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_TEXT_H_

// Names of versions and branches, each with an owner.
#ifndef KOB_SERVER_STORE_VERSIONS_OWNED_NAME_H_
#define KOB_SERVER_STORE_VERSIONS_OWNED_NAME_H_

#include <string>
#include <string_view>

#include "server/store/session/names.h"

namespace kob::store {

// "owner.name", each in quotes when there are dots in it, as records have them, too. The store has
// both without quotes. The owner may be missing, or empty.
struct OwnedName {
  explicit OwnedName(std::u16string_view text) {
    const size_t dot = last_unquoted(text, u'.');
    if (dot != text.npos) owner = without_quotes(text.substr(0, dot));
    name = without_quotes(dot == text.npos ? text : text.substr(dot + 1));
  }
  OwnedName(std::u16string_view owner, std::u16string_view name)
      : owner(without_quotes(owner)), name(without_quotes(name)) {}

  // As records and OwnedName(text) take it.
  static std::u16string told(std::u16string_view part) {
    const bool is_plain = part.find(u'.') == part.npos && without_quotes(part) == part;
    return is_plain ? std::u16string(part) : from_utf8(quoted(part));
  }
  // In a record whose field has so many units, with the end.
  bool has_room(size_t units) const { return told(name).size() < units; }

  static constexpr char16_t kHasNoRoom[] =
      u"the name is too long; one with a dot gets double quotes, which take room as well";

  std::u16string owner, name;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_OWNED_NAME_H_

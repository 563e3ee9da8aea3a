#include "client/connection/server_texts.h"

#include <algorithm>
#include <array>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/wide_string.h"

namespace kob {
namespace {

constexpr TextView kOption = u"^ ^";

bool is_oracle(const ConnectString& parts) {
  return starts_ignoring_case(parts.dbms, "oracle");
}
bool is(const ConnectString& parts, std::string_view dbms) {
  return equal_ignoring_case(parts.dbms, dbms);
}

// Where the address of the host ends that stands in front, if it is one of IPv6: "[::1]:5432". It
// has colons of its own.
size_t end_of_address(TextView text) {
  const size_t bracket = text.find(u']');
  return text.starts_with(u'[') && bracket != TextView::npos ? bracket + 1 : 0;
}

// Cuts the text at a mark and gives what stood behind it.
Text cut(Text* text, TextView mark) {
  const size_t at = text->find(mark, end_of_address(*text));
  if (at == Text::npos) return {};
  Text rest = text->substr(at + mark.size());
  text->resize(at);
  return rest;
}

void drop_last_slash(Text* text) {
  if (text->ends_with(u'/')) text->pop_back();
}

Place named_place(const ConnectString& parts, TextView database) {
  Place place;
  place.service = parts.instance.substr(1);
  place.owner = cut(&place.service, u"$");
  place.has_connect_descriptor = place.service.starts_with(u"//");
  const bool names_database = is(parts, "snowflake") || is(parts, "redshift");
  if (names_database && place.owner.empty() && place.service.find(u';') != Text::npos &&
      !find_ignoring_case(place.service, u"database=")) {
    place.service.append(u";Database=").append(database) += u';';
  }
  return place;
}

// "host:port/service", "place:owner", or the place alone.
Place oracle_place(const Text& rest) {
  Place place;
  const size_t colon = rest.find(u':', end_of_address(rest)), slash = rest.find(u'/');
  place.service = rest;
  if (colon == Text::npos) return place;
  if (slash != Text::npos && slash > colon) {
    place.host = rest.substr(0, colon);
    place.port = rest.substr(colon + 1, slash - colon - 1);
    place.service = rest.substr(slash + 1);
  } else {
    place.owner = cut(&place.service, u":");
    place.server = u"local_oracle";  // Oracle's own client finds it
  }
  return place;
}

Place sql_server_place(const ConnectString& parts) {
  Place place;
  place.service = parts.instance;
  constexpr auto kKeywords = std::to_array<std::string_view>(
      {"MIRROR=", "APPLICATIONINTENT=", "MULTISUBNETFAILOVER=", "ENCRYPT=",
       "TRUSTSERVERCERTIFICATE=", "COLUMNENCRYPTION=", "KOBAZUREAD="});
  if (!parts.settings.empty()) {
    for (const std::string& setting : parts.settings) {
      const bool is_option = std::ranges::any_of(
          kKeywords, [&](std::string_view word) { return starts_ignoring_case(setting, word); });
      if (is_option) place.service.append(kOption).append(widen(setting).value_or(Text()));
    }
    return place;
  }
  if (place.service.find(u']') != Text::npos) return place;
  place.owner = cut(&place.service, u":");
  place.port = cut(&place.service, u",");
  const Text options = cut(&place.port, kOption);
  if (!options.empty()) place.options.append(kOption).append(options);
  drop_last_slash(&place.service);
  return place;
}

Text oracle_password(const Place& place, const ConnectionTexts& texts) {
  Text password = texts.password;
  if (place.service.empty()) return password;
  if (place.has_connect_descriptor || password.empty()) return password + u'@' + place.service;
  if (equal_ignoring_case(texts.user, u"sys") && !find_ignoring_case(password, u" as sysdba"))
    password += u" as sysdba";
  password.append(u"@").append(place.service);
  if (!place.host.empty() && !place.port.empty()) {
    password.append(u",//").append(place.host).append(u":").append(place.port);
    password.append(u"/").append(place.service);
  }
  return password;
}

}  // namespace

Place split_place(const ConnectString& parts, TextView database) {
  const Text& rest = parts.instance;
  if (is(parts, "sqlite")) return {};
  if (rest.starts_with(u'$')) return named_place(parts, database);
  if (is(parts, "sqlserver")) return sql_server_place(parts);
  Place place;
  place.service = rest;
  if (is_oracle(parts)) return oracle_place(rest);
  if (!is(parts, "hana")) {
    place.owner = cut(&place.service, u":");
    drop_last_slash(&place.service);
  }
  place.port = cut(&place.service, u",");
  if (is(parts, "db2") && place.owner.empty() && place.port.empty()) {
    place.port.swap(place.service);
  }
  return place;
}

Text database_text(const ConnectString& parts, const Place& place, const ConnectionTexts& texts) {
  const bool postgresql = is(parts, "postgresql");
  if (!postgresql && !is(parts, "sqlserver"))
    return place.service.empty() ? texts.database : place.service;
  Text result = place.service;
  if (!place.port.empty() && (postgresql || !place.service.empty()))
    result.append(u",").append(place.port);
  if (!result.empty()) result += u'^';
  result += place.owner.empty() ? texts.database : place.owner;
  if (postgresql) return result;
  const size_t options = texts.server.find(kOption);
  if (options != Text::npos) result.append(texts.server, options);
  return result.append(place.options);
}

Text password_text(const ConnectString& parts, const Place& place, const ConnectionTexts& texts) {
  const Text& password = texts.password;
  const bool is_path = place.service.starts_with(u'/') || place.service.starts_with(u'\\');
  const bool is_whole = password.find(u'@') != Text::npos;
  if (!is_oracle(parts) || is_whole || (is_path && !place.has_connect_descriptor)) return password;
  return oracle_password(place, texts);
}

bool is_in_azure(TextView place, size_t* at) {
  const Text own =
      widen(environment::get_non_empty("KOBSQLAZUREDATASOURCE").value_or("")).value_or(u"");
  for (const TextView domain : {TextView(u".database.windows.net"),
                                TextView(u".database.usgovcloudapi.net"), TextView(own)}) {
    const size_t found = domain.empty() ? TextView::npos : place.find(domain);
    if (found == TextView::npos) continue;
    if (at) *at = found;
    return true;
  }
  return false;
}

}  // namespace kob

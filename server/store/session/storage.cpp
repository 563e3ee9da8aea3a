// Storage parameters under their keywords. No database here has a use for them: the store keeps
// them for clients, as they come, and no value is ever a part of a statement.
#include <algorithm>
#include <memory>

#include "base/protocol/dizova_record.h"
#include "base/system/dizova_file.h"
#include "base/system/text.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/more_tables.h"

namespace kob::store {

// A keyword has an entry of its own, without a parameter, so that it is there without any.
const char kStorageTable[] =
    "CREATE TABLE IF NOT EXISTS kob_storage (place INTEGER PRIMARY KEY, "
    "keyword TEXT NOT NULL COLLATE NOCASE, parameter TEXT NOT NULL COLLATE NOCASE, value TEXT, "
    "UNIQUE (keyword, parameter))";

namespace {

// A list that was read from a client or a file.
class Keywords {
 public:
  Keywords() = default;
  ~Keywords() { GXS_dizovakeywordinfo_free_list(list, count); }
  Keywords(const Keywords&) = delete;

  GX_DIZOVAKEYWORD** list = nullptr;
  int32_t count = 0;
};

// What was not taken, and why.
struct Refused {
  Text keyword, parameter, message;
};

int32_t enter(Session& s, const GX_DIZOVAKEYWORD& keyword, TextView parameter, const WChar* value,
              Refused* refused) {
  *refused = {Text(view(keyword.keyword)), Text(parameter), u""};
  Statement entry = s.database.prepare(
      "INSERT INTO kob_storage (keyword, parameter, value) VALUES (?1, ?2, ?3) "
      "ON CONFLICT (keyword, parameter) DO UPDATE SET value = ?3");
  if (!entry.ok()) return s.dbms_error();
  entry.bind(1, view(keyword.keyword)).bind(2, parameter);
  if (value && *value) entry.bind(3, view(value));
  return entry.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t enter(Session& s, const GX_DIZOVAKEYWORD& keyword, Refused* refused) {
  const std::span parameters(keyword.parameters, std::max(keyword.num_parameters, 0));
  const bool has_names =
      keyword.keyword[0] && std::ranges::all_of(parameters, [](const GX_DIZOVAPARAM& parameter) {
        return parameter.parameter_name[0] != 0;
      });
  if (!has_names) {
    *refused = {Text(view(keyword.keyword)), u"", u"A keyword or a parameter has no name."};
    return GXE_INVALID_DIZOVA_DATA;
  }
  int32_t status = enter(s, keyword, u"", nullptr, refused);
  for (const GX_DIZOVAPARAM& parameter : parameters)
    if (!status)
      status = enter(s, keyword, view(parameter.parameter_name), parameter.config_string, refused);
  return status;
}

int32_t enter(Session& s, const Keywords& keywords, Refused* refused) {
  return s.alone([&] {
    int32_t status = make_catalogue(s);
    if (!status) status = make_more_tables(s, kStorageTable);
    for (int32_t i = 0; i < keywords.count && !status; ++i)
      status = enter(s, *keywords.list[i], refused);
    return status;
  });
}

void answer(Session& s, int32_t status, const Refused& refused) {
  constexpr size_t kMostOfMessage = 2047;
  status = s.heed(status);  // since texts follow a failure
  s.answer(status);
  if (!status) return;
  const Text message = refused.message.empty() ? s.error_message : refused.message;
  for (const Text& text : {refused.keyword, refused.parameter, message.substr(0, kMostOfMessage)})
    s.write(text.c_str());
}

// Records for the channel, whose texts are here.
class Found {
 public:
  void add(const Text& keyword, const Text& parameter, const Text& value) {
    if (keywords_.empty() || keywords_.back().name != keyword) keywords_.push_back({keyword, {}});
    if (!parameter.empty()) keywords_.back().parameters.emplace_back(parameter, value);
  }
  void write(Session& s) {
    std::vector<GX_DIZOVAKEYWORD> records(keywords_.size());
    std::vector<std::vector<GX_DIZOVAPARAM>> parameters(keywords_.size());
    for (size_t i = 0; i < records.size(); ++i) {
      for (auto& [name, value] : keywords_[i].parameters) {
        GX_DIZOVAPARAM& parameter = parameters[i].emplace_back();
        put(parameter.parameter_name, name);
        parameter.config_string = value.empty() ? nullptr : value.data();
      }
      put(records[i].keyword, keywords_[i].name);
      records[i].num_parameters = static_cast<int32_t>(parameters[i].size());
      records[i].parameters = parameters[i].data();
    }
    s.pass(CH_write_dizovaKeywordInfo_list, records.data(), static_cast<int32_t>(records.size()));
  }

 private:
  struct Keyword {
    Text name;
    std::vector<std::pair<Text, Text>> parameters;
  };
  std::vector<Keyword> keywords_;
};

template <auto sql>
void list_names(Session& s) {
  std::vector<Text> names;
  Statement row = ask_catalogue(s, sql);
  while (row.ok() && row.step()) names.push_back(row.text(0));
  s.answer(why_not_found(s, GXE_SUCCESS), static_cast<int32_t>(names.size()));
  if (!s.has_failed)
    for (const Text& name : names) s.write(name.c_str());
}
constexpr char kKeywordNames[] =
    "SELECT keyword FROM kob_storage WHERE parameter = '' ORDER BY place";
constexpr char kParameterNames[] =
    "SELECT DISTINCT parameter FROM kob_storage WHERE parameter <> '' ORDER BY 1";

}  // namespace

// In the order in which they came first, as a file has them.
void list_storage(Session& s, const Text& keyword, const Text& parameter) {
  Found found;
  Statement row = ask_catalogue(
      s,
      "SELECT k.keyword, p.parameter, p.value FROM kob_storage k JOIN kob_storage p ON p.keyword = "
      "k.keyword WHERE k.parameter = '' AND (?1 = '_NULL' OR k.keyword = ?1) AND (?2 = '_NULL' OR "
      "p.parameter = ?2) ORDER BY k.place, p.place");
  if (row.ok()) row.bind(1, keyword).bind(2, parameter);
  while (row.ok() && row.step()) found.add(row.text(0), row.text(1), row.text(2));
  s.answer(why_not_found(s, GXE_SUCCESS));
  if (!s.has_failed) found.write(s);
}

void alter_storage(Session& s) {
  Keywords keywords;
  s.pass(CH_read_dizovaKeywordInfo_list, &keywords.list, &keywords.count);
  Refused refused;
  const int32_t status = enter(s, keywords, &refused);
  answer(s, status, refused);
}

void import_storage(Session& s, const Text& file) {
  Keywords keywords;
  Refused refused;
  int32_t status = GXS_dizovainfo_read_file(&keywords.list, &keywords.count, file.c_str(), nullptr);
  if (status == GXE_DIZOVA_FILE_UNREADABLE) s.error(status, 0, u"no file to read: " + file);
  if (!status) status = enter(s, keywords, &refused);
  answer(s, status, refused);
}

int32_t delete_storage(Session& s, const Text& keyword, const Text& parameter) {
  Statement entry = ask_catalogue(s,
                                  "DELETE FROM kob_storage WHERE keyword = ?1 AND (?2 = '_NULL' OR "
                                  "parameter = ?2) RETURNING 1");
  if (entry.ok()) entry.bind(1, keyword).bind(2, parameter);
  const bool was_there = entry.ok() && entry.step();
  if (was_there && entry.run()) return GXE_SUCCESS;
  return entry.ok() && !entry.is_done() ? s.dbms_error()
                                        : why_not_found(s, GXE_INVALID_DIZOVA_DATA);
}

const Commands kCommands = {
    {Command::DIZovaImport, served<import_storage>},
    {Command::TableDIZovaGetInfo, served<list_storage>},
    {Command::TableDIZovaAlter, served<alter_storage>},
    {Command::TableDIZovaGetKeywords, served<list_names<kKeywordNames>>},
    {Command::TableDIZovaGetParams, served<list_names<kParameterNames>>},
    {Command::TableDIZovaDeleteData, served<delete_storage>},
};

}  // namespace kob::store

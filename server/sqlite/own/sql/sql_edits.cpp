/*
 * Collects changes to one SQL text and carries them out in a single pass. rewrite() turns a change
 * into two edits, one for what stands before the inner part and one for what stands behind it.
 * text() sorts them by place and copies what lies between. Edits at one place are told apart by
 * the order in which they were added, so an outer part has to be rewritten before the parts within
 * it.
 */
#include "own/sql/sql_edits.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <utility>

#include "server/store/database/texts.h"

namespace kob::store {

void SqlEdits::rewrite(std::string_view outer, std::string_view inner, std::string before,
                       std::string behind) {
  const char* const end = inner.data() + inner.size();
  edits_.push_back(
      {outer.data(), static_cast<size_t>(inner.data() - outer.data()), false, std::move(before)});
  edits_.push_back(
      {end, static_cast<size_t>(outer.data() + outer.size() - end), true, std::move(behind)});
}

void SqlEdits::keep_names(const SqlQuery& query) {
  if (query.selects.empty() || query.selects.front()->is_row) return;
  std::vector<const char*> places;
  for (const Edit& edit : edits_) places.push_back(edit.place);
  std::ranges::sort(places);
  std::vector<Edit> names;
  for (const SqlSelect::Item& item : query.selects.front()->items) {
    const std::string_view text = item.value.text;
    const char* const end = text.data() + text.size();
    // An edit that touches the item, both of its ends included, changes the text by which SQLite
    // would call the column.
    const auto first = std::ranges::lower_bound(places, text.data());
    const bool is_changed = first != places.end() && *first <= end;
    if (is_changed && item.name.empty() && item.value.kind != SqlExpression::Kind::kStar)
      names.push_back(
          {end, 0, true, " AS " + quoted(from_utf8(name_of(*query.selects.front(), item)))});
  }
  edits_.insert(edits_.begin(), names.begin(), names.end());  // they end last
}

void SqlEdits::keep_names(const SqlStatement& statement) {
  if (empty()) return;
  for (const SqlQuery* query : queries_of(statement)) keep_names(*query);
}

// Puts a part of the text behind another one that it didn't follow before: "or" and "CAST(" are two
// words, and two quotes or minus signs would mean something else.
static void append_apart(std::string* sql, std::string_view part) {
  const auto is_in_word = [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$' || c & 0x80;
  };
  const char last = sql->empty() ? ' ' : sql->back(), first = part.empty() ? ' ' : part.front();
  const bool is_pair = first == last && std::strchr("'\"`-", first);
  if (is_pair || (is_in_word(last) && is_in_word(first))) *sql += ' ';
  *sql += part;
}

std::string SqlEdits::text() const {
  // What ends at a place comes before what begins there, and the innermost ends first.
  std::vector<const Edit*> order;
  for (const Edit& edit : edits_) order.push_back(&edit);
  // Take "a+b" put into "f(" and ")", and then its "b" into "g(" and ")". Both backs stand at the
  // same place, and the later edit goes first there: "f(a+g(b))".
  std::ranges::sort(order, [](const Edit* a, const Edit* b) {
    if (a->place != b->place) return a->place < b->place;
    if (a->is_end != b->is_end) return a->is_end;
    return a->is_end ? a > b : a < b;
  });
  std::string all;
  const char* copied = sql_.data();
  for (const Edit* edit : order) {
    // An edit without effect mustn't divide the copying: append_apart could put a space between
    // two halves that belong together.
    if (edit->text.empty() && !edit->length) continue;
    append_apart(&all, {copied, edit->place});
    append_apart(&all, edit->text);
    copied = edit->place + edit->length;
  }
  append_apart(&all, {copied, sql_.data() + sql_.size()});
  return all;
}

}  // namespace kob::store

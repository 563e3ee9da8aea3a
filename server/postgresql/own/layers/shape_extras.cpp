#include "own/layers/shape_extras.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/feature/feature.h"
#include "base/feature/format.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/session/noted_before.h"

namespace kob::store {

namespace {

std::u16string name_beside(std::u16string_view column) {
  return std::u16string(column) + from_utf8(kExtrasEnding);
}

}  // namespace

std::string column_of_extras(const Layer& layer) {
  return has_extras(layer.info) ? quoted(name_beside(view(layer.info.spatial_column))) : "";
}

// A view has those of the layers that it shows.
uint32_t extras_found_in(Session& s, std::u16string_view table) {
  constexpr uint32_t kBoth = GX_ANNO_MASK | GX_CAD_MASK;
  Statement row = ask_catalogue(
      s,
      "WITH RECURSIVE shown (id) AS (SELECT to_regclass(?)::oid UNION SELECT refobjid FROM shown "
      "JOIN pg_catalog.pg_rewrite r ON ev_class = id JOIN pg_catalog.pg_depend ON classid = "
      "'pg_catalog.pg_rewrite'::regclass AND objid = r.oid AND refclassid = "
      "'pg_catalog.pg_class'::regclass) SELECT bit_or(eflags) FROM kob_layers JOIN shown ON "
      "table_id = id");
  const bool is_known = row.ok() && row.bind(1, quoted_table(table)).step();
  const uint32_t shown = is_known ? static_cast<uint32_t>(row.number(0)) & kBoth : 0;
  return shown ? shown : kBoth;
}

int32_t make_extras_column(Session& s, const GX_LAYERINFO& layer) {
  if (!has_extras(layer)) return GXE_SUCCESS;
  const std::u16string name = name_beside(view(layer.spatial_column));
  if (is_too_long(name))
    return s.error(GXE_INVALID_COLUMN_DEFINITION, sqlstate("42622"),
                   u"column " + name + u" would have too long a name");
  return s.run(("ALTER TABLE " + quoted_table(view(layer.table)) + " ADD COLUMN IF NOT EXISTS " +
                quoted(name) + " bytea")
                   .c_str());
}

// Only the owner of a table can, so the others leave it, and so does a superuser: somebody else's
// table could get the name that this goes by. Each by itself: what keeps one table from it is no
// matter to the others, and who reads its shapes is told.
int32_t follow_extras(Session& s) {
  std::vector<std::string> renames;
  Statement row = ask_catalogue(
      s,
      "SELECT table_name, attname, spatial_column || '_kob' FROM kob_layers JOIN "
      "pg_catalog.pg_attribute a ON attrelid = table_id AND attnum = extras_place JOIN "
      "pg_catalog.pg_class c ON c.oid = attrelid WHERE NOT attisdropped AND attname <> "
      "(spatial_column || '_kob') AND atttypid = 'bytea'::regtype AND right(attname, 4) = '_kob' "
      "AND pg_has_role(relowner, 'USAGE') AND " +
          trusts_sql(s, "attrelid") +
          " AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute o WHERE o.attrelid = table_id "
          "AND o.attname IN (spatial_column || '_kob', left(a.attname, -4)) AND NOT "
          "o.attisdropped)");
  while (row.ok() && row.step())
    renames.push_back("ALTER TABLE " + quoted_table(row.text(0)) + " RENAME COLUMN " +
                      quoted(row.text(1)) + " TO " + quoted(row.text(2)));
  row.reset();
  for (const std::string& sql : renames)
    if (const int32_t status = s.run(sql.c_str()); status == GXE_LOCK_CONFLICT)
      return status;
    else if (status)
      forget_failure(s);
  return GXE_SUCCESS;
}

std::string drop_extras_sql(Session& s, std::u16string_view table, std::u16string_view column) {
  const std::u16string name = name_beside(column);
  Statement row = s.database.prepare(
      std::string("SELECT 1 FROM pg_catalog.pg_attribute a WHERE attrelid = to_regclass(?) AND "
                  "attname = ?::text AND ") +
      is_of_extras_sql(s));
  const bool is_there = row.bind(1, quoted_table(table)).bind(2, name).step();
  return is_there ? ", DROP COLUMN " + quoted(name) : "";
}

std::string is_of_extras_sql(const Session& s) {
  return "(a.atttypid = 'bytea'::regtype AND EXISTS (SELECT 1 FROM pg_catalog.pg_attribute shape "
         "WHERE shape.attrelid = a.attrelid AND NOT shape.attisdropped AND shape.attname || '_kob' "
         "= a.attname AND shape.atttypid = " +
         std::to_string(s.database.shapes().geometry) + "))";
}

// --- Queries ------------------------------------------------------------------------------------

namespace {

// The name that SQL gives the column beside one: "shape" and shape become "shape_kob" and
// shape_kob.
std::string beside(std::string_view column) {
  std::string name(column);
  return name.insert(name.size() - name.ends_with('"'), kExtrasEnding);
}

// "table.shape AS name" becomes "table.shape_kob AS name_kob". Empty for what is computed.
std::string item_beside(std::string_view item) {
  std::string sql;
  Tokens token(item);
  const auto is_name = [&] {
    const auto first = static_cast<unsigned char>(token ? (*token)[0] : ' ');
    const unsigned char letter = first | 0x20;
    return first == '"' || first == '_' || first > 127 || (letter >= 'a' && letter <= 'z');
  };
  while (is_name()) {
    const std::string_view part = *token;
    token.next();
    if (!token.is(".")) {
      sql += beside(part);
      break;
    }
    sql.append(part).append(".");
    token.next();
  }
  if (token.is("AS")) token.next();
  if (sql.empty() || sql.ends_with('.') || !token) return token ? "" : sql;
  if (!is_name()) return {};
  sql += " AS " + beside(*token);
  token.next();
  return token ? "" : sql;
}

// The text with the columns beside those of a result, behind all others.
std::string with_extras(std::string_view text, const std::vector<int>& shapes) {
  Tokens token(text);
  while (token && !token.is("SELECT")) token.skip();  // behind table expressions
  if (!token) return {};
  token.next();
  if (token.is("ALL") || token.is("DISTINCT")) token.next();
  if (token.is("ON")) return {};
  std::vector<std::string_view> items;
  size_t begin = token.begin();
  for (; token && !token.is("FROM"); token.skip()) {
    if (*token == "*") return {};  // which has them, unless the query has a name for all columns
    if (*token != ",") continue;
    items.push_back(text.substr(begin, token.begin() - begin));
    begin = token.end();
  }
  if (!token) return {};
  items.push_back(text.substr(begin, token.begin() - begin));
  std::string extras;
  for (const int shape : shapes) {
    const auto place = static_cast<size_t>(shape);
    const std::string item = place < items.size() ? item_beside(items[place]) : "";
    if (!item.empty()) extras += ", " + item;
  }
  return extras.empty() ? "" : std::string(text).insert(token.begin(), extras + " ");
}

}  // namespace

void ask_for_extras(Session& s, Statement* statement) {
  if (!statement->ok() || !statement->only_reads()) return;
  std::vector<int> shapes;
  for (int i = 0; i < statement->num_columns(); ++i) {
    const ResultColumn& column = statement->prepared().columns[static_cast<size_t>(i)];
    if (column.extras >= 0 || column.type != "geometry") continue;
    const Origin origin = statement->origin(i);
    const LayerPtr layer = origin ? find_layer(s, origin.table, origin.column) : nullptr;
    if (layer && has_extras(layer->info)) shapes.push_back(i);
  }
  if (shapes.empty()) return;
  const std::string sql = with_extras(statement->sql(), shapes);
  if (sql.empty()) return;
  const NotedBefore noted(s.database);
  Statement whole = s.database.prepare(sql, statement->prepared().told());
  if (whole.ok() && whole.num_columns() == statement->num_columns()) *statement = std::move(whole);
  s.database.forget_failure();
}

std::string query_with_extras(Session& s, const std::string& query,
                              std::vector<std::u16string>* names) {
  Statement shown = s.database.prepare(query);
  ask_for_extras(s, &shown);
  // Whoever has rights on some columns may lack that on theirs. He couldn't read such a view.
  if (!shown.ok() || !s.database.prepare(std::string("EXPLAIN ") + shown.sql()).step()) {
    s.database.forget_failure();  // whoever makes the view is told
    return query;
  }
  const std::vector<ResultColumn>& columns = shown.prepared().columns;
  const size_t num_named = names->size();
  for (size_t i = 0; i < num_named && i < columns.size(); ++i) {
    const int extras = columns[i].extras;
    if (extras >= 0 && columns[static_cast<size_t>(extras)].received >= static_cast<int>(num_named))
      names->push_back(name_beside((*names)[i]));
  }
  return shown.sql();
}

// --- Their bytes --------------------------------------------------------------------------------

namespace {

constexpr size_t kHead = 8;  // the hash, and the size of the text
constexpr uint32_t kSrid = 0x20000000;

uint32_t hash_of(std::string_view ewkb) {
  constexpr size_t kOrder = 1, kType = 4;
  uint32_t hash = 2166136261u;
  const auto add = [&hash](std::string_view bytes) {
    for (const char byte : bytes) hash = (hash ^ static_cast<uint8_t>(byte)) * 16777619u;
  };
  if (ewkb.size() < kOrder + kType) return 0;
  uint32_t type = 0;
  memcpy(&type, &ewkb[kOrder], sizeof type);
  const bool has_srid = ewkb[0] == 1 && (type & kSrid);
  type &= ~(has_srid ? kSrid : 0);
  add(ewkb.substr(0, kOrder));
  add({reinterpret_cast<const char*>(&type), sizeof type});
  add(ewkb.substr(std::min(ewkb.size(), kOrder + kType + (has_srid ? sizeof(int32_t) : 0))));
  return hash;
}

void append(std::string* bytes, uint32_t number) {
  bytes->append(reinterpret_cast<const char*>(&number), sizeof number);
}

}  // namespace

void pack_extras(const GX_SHAPE& shape, std::string_view ewkb, std::string* packed) {
  packed->clear();
  const std::string_view extras = extras_of(shape);
  if (extras.empty()) return;
  const std::string text = GXS_comp_feature_has_anno(&shape) ? to_utf8(view(shape.anno->text)) : "";
  append(packed, hash_of(ewkb));
  append(packed, static_cast<uint32_t>(text.size()));
  *packed += text;
  *packed += static_cast<char>(shape.compressed[5] & (feature::kHasAnno | feature::kHasCad));
  *packed += static_cast<char>(shape.compressed[6]);
  *packed += extras;
}

void add_extras(std::string_view packed, std::string_view ewkb, StoredFeature* feature,
                std::string* bytes) {
  constexpr size_t kFlags = 2;
  if (packed.size() < kHead + kFlags) return;
  uint32_t hash = 0, size = 0;
  memcpy(&hash, packed.data(), sizeof hash);
  memcpy(&size, &packed[4], sizeof size);
  if (size > packed.size() - kHead - kFlags || hash != hash_of(ewkb)) return;
  const std::u16string text = from_utf8(packed.substr(kHead, size));
  packed.remove_prefix(kHead + size);
  feature::Header header;
  if (!feature::read_header(feature->start, feature->size, &header)) return;
  header.contents |= packed[0] & (feature::kHasAnno | feature::kHasCad);
  header.anno_parts = packed[1];
  packed.remove_prefix(kFlags);
  header.payload += static_cast<int64_t>(packed.size());
  const size_t text_size = 2 * text.size();
  if (header.payload + feature::kHeaderSize + static_cast<int64_t>(text_size) > INT32_MAX) return;
  bytes->assign(reinterpret_cast<const char*>(feature->start), static_cast<size_t>(feature->size));
  *bytes += packed;
  feature::write_header(reinterpret_cast<uint8_t*>(bytes->data()), header);
  bytes->append(reinterpret_cast<const char*>(text.data()), text_size);
  feature->start = reinterpret_cast<const uint8_t*>(bytes->data());
  feature->left = static_cast<int32_t>(bytes->size());
  feature->size = static_cast<int32_t>(bytes->size() - text_size);
}

}  // namespace kob::store

#include "own/tables/retyped_columns.h"

#include "own/session/catalogue.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

// Types are those that format_type() gives, with the schema of PostGIS, which no path leads to
// here. A column that gets another system has most likely been transformed.
constexpr char kRetyped[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_retyped(column_name name, old_type text, new_type text) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  -- The name of a type may have anything in it.
  gis text := (SELECT quote_ident(nspname) || '.' FROM pg_extension
    JOIN pg_namespace n ON n.oid = extnamespace WHERE extname = 'postgis');
  kind text := lower(substring(new_type FROM '\((\w+)'));
  old_srid text := coalesce(substring(old_type FROM ',(\d+)\)$'), '0');
  new_srid text := coalesce(substring(new_type FROM ',(\d+)\)$'), '0');
  value text := quote_ident(column_name);
BEGIN
  IF (starts_with(new_type, gis || 'geometry(') AND starts_with(old_type || '(', gis || 'geometry(')) IS NOT TRUE
  THEN
    -- A cast cuts what is too long for its type; without one it is refused.
    RETURN value || CASE WHEN new_type ~ '^(character|bit)' THEN '' ELSE '::' || new_type END;
  END IF;
  IF old_type ~* '\(multi(surface|curve)' AND kind !~ '^multi(surface|curve)' THEN
    value := format('%sst_curvetoline(%s)', gis, value);
  END IF;
  IF kind ~ '^multi(surface|curve)' THEN
    value := format('%1$sst_forcecurve(%1$sst_multi(%2$s))', gis, value);
  ELSIF kind LIKE 'multi%' THEN
    value := format('%sst_multi(%s)', gis, value);
  ELSIF kind ~ '^(point|linestring|polygon)' THEN
    value := format('CASE WHEN %1$sst_numgeometries(%2$s) = 1 THEN %1$sst_geometryn(%2$s, 1) '
      'ELSE %2$s END', gis, value);
  END IF;
  value := format('%s%s(%s)', gis, CASE WHEN kind LIKE '%zm' THEN 'st_force4d'
    WHEN kind LIKE '%z' THEN 'st_force3dz' WHEN kind LIKE '%m' THEN 'st_force3dm'
    ELSE 'st_force2d' END, value);
  IF old_srid <> new_srid THEN
    value := format('%s%s(%s, %s)', gis,
      CASE WHEN '0' IN (old_srid, new_srid) THEN 'st_setsrid' ELSE 'st_transform' END, value,
      new_srid);
  END IF;
  RETURN value;
END $$;
)";

// The table of an ALTER TABLE, up to the first thing that is done to it.
std::string take_table(Tokens& token) {
  for (const char* word : {"ALTER", "TABLE"}) {
    if (!token.is(word)) return "";
    token.next();
  }
  while (token.is("IF") || token.is("EXISTS") || token.is("ONLY")) token.next();
  std::string name;
  for (; token && (name.empty() || name.ends_with('.') || *token == "."); token.next())
    name += *token;
  if (*token == "*") token.next();
  return name;
}

// What is done to one column, up to the comma behind it, if that gives it values by USING. Its
// default goes first: it may not fit the new type.
std::string take_retyping(Tokens& token, std::string_view sql) {
  Tokens column = token;
  column.next();
  if (column.is("COLUMN")) column.next();
  const bool is_change = token.is("ALTER");
  const size_t begin = token.begin();
  size_t end = begin;
  bool has_values = false;
  for (int depth = 0; token && *token != ";" && (depth || *token != ","); token.next()) {
    has_values |= !depth && token.is("USING");
    depth += (*token == "(" || *token == "[") - (*token == ")" || *token == "]");
    end = token.end();
  }
  token.next();
  if (!is_change || !has_values) return "";
  return "ALTER " + std::string(*column) + " DROP DEFAULT, " +
         std::string(sql.substr(begin, end - begin));
}

}  // namespace

std::string retyped_columns_sql() {
  return kRetyped;
}

int32_t retype(Session& s, const std::string& sql) {
  const int32_t status = s.run(sql.c_str());
  const bool is_needed = status && s.error_number == kUnsupported;
  return is_needed ? s.error(GXE_OBJECT_HAS_DEPENDENTS, s.error_number, s.error_message) : status;
}

int32_t UsingClauses::find(Session& s, std::string_view sql) {
  Tokens token(sql);
  const std::string name = take_table(token);
  while (token)
    if (const std::string retyping = take_retyping(token, sql); !retyping.empty())
      add_to(changes_, retyping);
  if (name.empty() || changes_.empty() || !has_states(s)) return GXE_SUCCESS;
  // The expressions name the columns as they are now.
  if (int32_t status = follow_versioned_tables(s)) return status;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id FROM kob_registry WHERE table_id = to_regclass(?) AND (changes_id IS NOT NULL "
      "OR reg_id IN (SELECT reg_id FROM kob_archives))");
  if (!row.ok() || !row.bind(1, std::string_view(name)).step())
    return why_not_found(s, GXE_SUCCESS);
  registration_ = row.number(0);
  row.reset();
  for (const VersionedPtr& table : versioned_tables(s))
    if (table->registration == registration_) table_ = table;
  return GXE_SUCCESS;
}

int32_t UsingClauses::change_edits(Session& s) const {
  if (!table_) return GXE_SUCCESS;
  // What the edits have to satisfy comes anew when they follow the table. It may not fit what they
  // get, and the table may have lost it.
  Statement row = ask_catalogue(
      s,
      "SELECT string_agg(format('DROP CONSTRAINT %I, ', conname), '') FROM kob_registry JOIN "
      "pg_catalog.pg_constraint ON conrelid = changes_id AND contype = 'c' WHERE reg_id = ?");
  if (!row.ok() || !row.bind(1, registration_).step()) return s.dbms_error();
  const std::string conditions(row.bytes(0));
  row.reset();
  if (s.run(("ALTER TABLE " + table_->changes() + " " + conditions + changes_).c_str()))
    return s.error(GXE_DBMS_ERROR, s.error_number,
                   u"versions or branches have edits of " + table_->name +
                       u" that can't be changed by the same USING, so it has to wait until they " +
                       u"are posted or tidied away: " + s.error_message);
  return change_catalogue(s, "UPDATE kob_registry SET changes_demands = NULL WHERE reg_id = ?",
                          registration_);
}

// The past stays as it was, in its own units: "length * 1000" may be whole where the lengths of
// last year are not. A cast would round these for good.
int32_t UsingClauses::check_history(Session& s) const {
  if (!registration_) return GXE_SUCCESS;
  Statement column = ask_catalogue(
      s,
      "SELECT p.attname, format('SELECT 1 FROM %s WHERE %2$I::%3$s::%4$s <> %2$I LIMIT 1', "
      "history_id::oid::regclass, p.attname, format_type(t.atttypid, t.atttypmod), "
      "format_type(p.atttypid, p.atttypmod)) FROM kob_archives a JOIN kob_registry USING (reg_id) "
      "JOIN pg_catalog.pg_attribute p ON p.attrelid = history_id::oid AND p.attnum > 0 JOIN "
      "pg_catalog.pg_attribute t ON t.attrelid = table_id AND t.attname = p.attname JOIN "
      "pg_catalog.pg_type old ON old.oid = p.atttypid JOIN pg_catalog.pg_type new ON new.oid = "
      "t.atttypid WHERE reg_id = ? AND t.atttypid <> p.atttypid AND old.typcategory = "
      "new.typcategory AND old.typcategory IN ('N', 'D')");
  column.bind(1, registration_);
  while (column.step())
    if (s.database.prepare(std::string(column.bytes(1))).step())
      return s.error(
          GXE_DBMS_ERROR, kMisuse,
          u"the history has values of " + column.text(0) +
              u" that its new type can't hold: end the archive, or take a type for both");
  return column.is_done() && !s.database.has_failure() ? GXE_SUCCESS : s.dbms_error();
}

int32_t UsingClauses::write_history(Session& s) const {
  const ArchivedPtr archive =
      registration_ ? archive_of(s, static_cast<int32_t>(registration_)) : nullptr;
  if (!archive) return why_not_found(s, GXE_SUCCESS);
  if (table_) return catch_up(s, archive->name);
  // Of all rows. The function has no path of its own.
  const std::string note = "DO $$ BEGIN EXECUTE kob_store.kob_note_sql(" +
                           std::to_string(registration_) + ", 'TRUNCATE'); END $$";
  return s.run(in_own_path(note).c_str());
}

}  // namespace kob::store

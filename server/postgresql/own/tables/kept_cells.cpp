#include "own/tables/kept_cells.h"

#include <algorithm>
#include <vector>

#include "kob/statistics.h"
#include "own/database/dialect.h"
#include "own/guards/guards.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

// kob_once() is for what is to be computed once for each row: PostgreSQL puts nothing that may
// change from one moment to the next wherever its name stands. It itself costs nothing.
constexpr char kGridFunctions[] = R"(
CREATE FUNCTION kob_store.kob_once(place point) RETURNS point LANGUAGE sql VOLATILE PARALLEL SAFE
  RETURN place;

-- That of a triangle in it whose first corner is the centre (base/geometry/grid.cpp): in thirds of
-- its sides.
CREATE FUNCTION kob_store.kob_code_of_hexagon(x bigint, y bigint, level integer) RETURNS text
LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  whole CONSTANT bigint := 3::bigint << level;
  third CONSTANT bigint := CASE WHEN x + y >= 1::bigint << level THEN -1 ELSE 1 END;
  u bigint := 3 * x + third;
  v bigint := 3 * y + third;
  code text := '';
BEGIN
  FOR i IN 1 .. level LOOP
    u := 2 * u;
    v := 2 * v;
    IF u >= whole THEN
      code := code || '2';
      u := u - whole;
    ELSIF v >= whole THEN
      code := code || '3';
      v := v - whole;
    ELSIF u + v < whole THEN
      code := code || '1';
    ELSE
      code := code || '0';
      u := whole - u;
      v := whole - v;
    END IF;
  END LOOP;
  RETURN code;
END $$;
)";

constexpr char kKeptCellsTable[] = R"(
ALTER TABLE kob_store.kob_cells ADD COLUMN kept_since text, ADD UNIQUE (table_id);
-- The places of the columns that these name, which may get other names (foreign_changes.cpp).
ALTER TABLE kob_store.kob_cells ADD COLUMN named_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, spatial_column)) STORED;
ALTER TABLE kob_store.kob_cell_statistics ADD COLUMN named_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, column_name)) STORED;
-- A query has no more columns than these.
ALTER TABLE kob_store.kob_cell_statistics ADD UNIQUE (table_id, place),
  ADD CHECK (place BETWEEN 1 AND 1600);
CREATE TABLE kob_store.kob_kept_cells (
  table_id regclass NOT NULL REFERENCES kob_store.kob_cells (table_id) ON DELETE CASCADE,
  grid bigint NOT NULL, level bigint NOT NULL, x double precision, y double precision,
  num_rows bigint NOT NULL, counts bigint[] NOT NULL, sums numeric[] NOT NULL);
CREATE INDEX kob_cells_of_table ON kob_store.kob_kept_cells (table_id, grid, level);
ALTER TABLE kob_store.kob_kept_cells ENABLE ROW LEVEL SECURITY;
CREATE POLICY kob_write ON kob_store.kob_kept_cells
  USING (pg_has_role((SELECT relowner FROM pg_class WHERE oid = table_id), 'USAGE'));
)";

// The statement that notes rows, and what it is made of. It runs as the owner of the store for
// everybody who edits a table, so nothing in it may call a function of others: shapes are PostGIS's
// own, and other columns are only read where they are plain numbers. Decimals add up to nothing
// again, where floating numbers would leave a rest. Columns are found by their places: others may
// rename one, and edit rows before the entries have followed.
//
// The place of a shape is that of place_of_shape(). Stores of earlier releases have it in these
// words.
std::string counting_functions_sql() {
  return R"(
CREATE FUNCTION kob_store.kob_counting_sql(relation regclass, added text, deleted text)
RETURNS text LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shape text;
  place_of text;
  numbers text;
  counts text;
  sums text;
BEGIN
  SELECT attname INTO shape FROM kob_store.kob_cells c JOIN kob_store.kob_layers l USING (table_id, spatial_column)
    JOIN pg_attribute ON attrelid = relation AND attnum = column_place AND NOT attisdropped
    JOIN pg_type t ON t.oid = atttypid AND typname = 'geometry'
    JOIN pg_depend d ON d.classid = 'pg_type'::regclass AND d.objid = t.oid AND d.deptype = 'e'
    JOIN pg_extension e ON e.oid = d.refobjid AND extname = 'postgis'
    WHERE table_id = relation AND is_static <> 0;
  IF NOT FOUND THEN RETURN NULL; END IF;
  SELECT string_agg(format(', %s AS value_%s', CASE
        WHEN type IN (20, 21, 23, 700, 701, 1700) THEN format('CASE WHEN %1$I::float8 '
          'BETWEEN ''-1.7e308'' AND ''1.7e308'' THEN %1$I%2$s::numeric END', attname,
          CASE type WHEN 700 THEN '::float8' END)
        WHEN attname IS NOT NULL THEN format('CASE WHEN %I IS NOT NULL THEN 0::numeric END', attname)
        ELSE 'NULL::numeric' END, place), '' ORDER BY place),
      string_agg(format('coalesce(sum(sign) FILTER (WHERE value_%s IS NOT NULL), 0)', place), ', '
        ORDER BY place),
      string_agg(format('coalesce(sum(sign * value_%s), 0)', place), ', ' ORDER BY place)
    INTO numbers, counts, sums FROM kob_store.kob_cell_statistics s
    LEFT JOIN pg_attribute ON attrelid = relation AND attnum = named_place AND NOT attisdropped
    LEFT JOIN LATERAL (WITH RECURSIVE base AS (SELECT oid, typtype, typbasetype FROM pg_type WHERE oid = atttypid
        UNION ALL SELECT t.oid, t.typtype, t.typbasetype FROM base d JOIN pg_type t ON t.oid = d.typbasetype)
      SELECT oid AS type FROM base WHERE typtype <> 'd') numbers ON true
    WHERE s.table_id = relation;
  place_of := format(' AS sign, @@ (%I::box # box(point(1e30, 1e30), point(-1e30, -1e30))) AS place%s FROM ', shape, numbers);
  RETURN format('INSERT INTO kob_store.kob_kept_cells SELECT * FROM (SELECT %s::oid::regclass, 0, 0, '
    'place[0], place[1], sum(sign) AS num_rows, ARRAY[%s]::bigint[] AS counts, '
    'ARRAY[%s]::numeric[] AS sums FROM (%s) edited WHERE place IS NOT NULL GROUP BY 4, 5) edited '
    'WHERE num_rows <> 0 OR 0 <> ANY (counts) OR 0 <> ANY (sums)', relation::oid, counts, sums,
    concat_ws(' UNION ALL ', 'SELECT 1' || place_of || added, 'SELECT -1' || place_of || deleted));
END $$;

CREATE FUNCTION kob_store.kob_count_edit() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
DECLARE edit CONSTANT text := kob_store.kob_counting_sql(TG_RELID,
  CASE WHEN TG_OP <> 'DELETE' THEN 'kob_new' END, CASE WHEN TG_OP <> 'INSERT' THEN 'kob_old' END);
BEGIN
  -- In a trigger without transition tables these would be temporary views of whoever works. What the
  -- catalogue says of the trigger doesn't tell: it can be renamed while it waits for its turn.
  IF to_regclass('pg_temp.kob_new') IS NOT NULL OR to_regclass('pg_temp.kob_old') IS NOT NULL THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'cells can''t be counted beside a temporary table called kob_new or kob_old';
  END IF;
  IF edit IS NOT NULL THEN EXECUTE edit; END IF;
  RETURN NULL;
END $$;

-- Does a trigger hear of each edit? Those of a part, or of a table that others inherit, may go by.
CREATE FUNCTION kob_store.kob_hears_edits(relation regclass) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r')
    AND NOT EXISTS (SELECT 1 FROM pg_inherits WHERE relation IN (inhrelid, inhparent));
END $$;

-- Another text when the table was written anew, when a trigger was away for a while, or when a column that is
-- added up has gone, whatever has its name by now. NULL without all triggers.
CREATE FUNCTION kob_store.kob_heard_since(relation regclass) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT CASE WHEN count(*) = 3 AND bool_and(tgenabled = 'O') THEN concat(
      pg_relation_filenode(relation), ' ', string_agg(concat(oid, ' ', xmin), ' ' ORDER BY oid), ' columns ',
      (SELECT string_agg(coalesce(attnum::text, 'none'), ' ' ORDER BY place) FROM kob_store.kob_cell_statistics
        LEFT JOIN pg_attribute ON attrelid = relation AND attnum = named_place AND NOT attisdropped
        WHERE table_id = relation)) END
    FROM pg_trigger WHERE tgrelid = relation AND tgfoid = 'kob_store.kob_count_edit'::regproc);
END $$;

-- Notes all rows of a table, and from now on each edit. False where that can't be. The triggers keep
-- others from writing until the transaction ends; one that sees only what was there when it began
-- would miss some of their rows.
CREATE FUNCTION kob_store.kob_begin_cells(relation regclass) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  edit record;
  rows_sql text;
BEGIN
  -- Their places are looked up again: one may have been made anew.
  UPDATE kob_store.kob_cell_statistics SET column_name = column_name WHERE table_id = relation;
  rows_sql := kob_store.kob_counting_sql(relation, relation::text, NULL);
  IF rows_sql IS NULL OR NOT kob_store.kob_hears_edits(relation)
    OR current_setting('transaction_isolation') <> 'read committed'
  THEN
    RETURN false;
  END IF;
  FOR edit IN VALUES ('INSERT', 'NEW TABLE AS kob_new'), ('DELETE', 'OLD TABLE AS kob_old'),
    ('UPDATE', 'NEW TABLE AS kob_new OLD TABLE AS kob_old')
  LOOP
    EXECUTE format('CREATE OR REPLACE TRIGGER kob_cells_%s AFTER %1$s ON %s REFERENCING %s '
      'FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_count_edit()', edit.column1, relation,
      edit.column2);
  END LOOP;
  DELETE FROM kob_store.kob_kept_cells WHERE table_id = relation;
  EXECUTE rows_sql;
  UPDATE kob_store.kob_cells SET kept_since = kob_store.kob_heard_since(relation)
    WHERE table_id = relation;
  RETURN true;
END $$;

CREATE FUNCTION kob_store.kob_end_cells(relation regclass) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE name name;
BEGIN
  FOR name IN SELECT tgname FROM pg_trigger
    WHERE tgrelid = relation AND tgfoid = 'kob_store.kob_count_edit'::regproc
  LOOP
    EXECUTE format('DROP TRIGGER %I ON %s', name, relation);
  END LOOP;
END $$;
)";
}

// The table, as its number in SQL.
std::string number_of(const Layer& layer) {
  return as_value(from_utf8(quoted_table(view(layer.info.table)))) + "::regclass";
}
// PostgreSQL compares such numbers as `oid`. Where others may create operators, there may be one
// that fits `regclass`.
std::string is_of(const Layer& layer) {
  return "table_id::oid = " + number_of(layer) + "::oid";
}

// Columns that the description names, in their order.
std::vector<std::string> described_columns(Session& s, const Layer& layer) {
  std::vector<std::string> columns;
  Statement row = ask_catalogue(
      s, "SELECT column_name FROM kob_cell_statistics WHERE table_name = ? ORDER BY place");
  if (row.ok()) row.bind(1, view(layer.info.table));
  while (row.ok() && row.step()) columns.push_back(quoted(row.text(0)));
  return columns;
}

constexpr char kAmounts[] = ", num_rows, counts, sums";

// What was noted of places, by the cells of a grid.
std::string former_places_in_cells(const GridSql& grid, const std::string& rows) {
  return in_cells(grid,
                  std::string("(SELECT kob_store.kob_once(point(x, y)) AS kob_at") + kAmounts +
                      " FROM " + rows + " grid = 0) kob_moved",
                  kAmounts);
}

// Brings together what there is of each cell, in one statement: so what somebody adds meanwhile
// stays, and nobody waits.
int32_t bring_together(Session& s, const CellsDescription& cells) {
  const std::string table = number_of(*cells.layer);
  const size_t num_columns = described_columns(s, *cells.layer).size();
  OwnCoordref plane;
  int32_t status = copy_with_system(*cells.layer->info.coordref, &plane);
  std::string all =
      "SELECT grid, level, x, y" + std::string(kAmounts) + " FROM kob_former WHERE grid <> 0";
  for (const int32_t type : cells.bin_types)
    for (int32_t level = cells.min_lod; !status && level <= cells.max_lod; ++level) {
      GridSql grid;
      status = make_grid_sql(s, *plane, type, level, &grid);
      all += " UNION ALL SELECT " + std::to_string(type) + ", " + std::to_string(level) +
             ", kob_x, kob_y" + kAmounts + " FROM " +
             former_places_in_cells(grid, "kob_former WHERE");
    }
  if (status) return status;
  std::string counts, sums;
  for (size_t i = 1; i <= num_columns; ++i) {
    add_to(counts, "sum(counts[" + std::to_string(i) + "])");
    add_to(sums, "sum(sums[" + std::to_string(i) + "])");
  }
  return s.run(("WITH kob_former AS MATERIALIZED (DELETE FROM kob_store.kob_kept_cells WHERE " +
                is_of(*cells.layer) + " RETURNING grid, level, x, y" + kAmounts +
                ") INSERT INTO kob_store.kob_kept_cells SELECT " + table +
                ", grid, level, x, y, sum(num_rows), ARRAY[" + counts + "]::bigint[], ARRAY[" +
                sums + "]::numeric[] FROM (" + all +
                ") kob_all GROUP BY grid, level, x, y HAVING sum(num_rows) <> '0'")
                   .c_str());
}

// Of a column by its place in the description.
std::string sum_sql(const CellStatistic& wanted, size_t place) {
  const std::string at = "[" + std::to_string(place) + "])", count = "sum(counts" + at,
                    sum = "sum(sums" + at;
  if (wanted.statistic == GX_COUNT_STATS) return count + "::integer";
  return "(CASE WHEN " + count + " > '0' THEN " + sum +
         (wanted.statistic == GX_AVERAGE_STATS ? " / " + count : "") + " END)::float8";
}

}  // namespace

std::string kept_cells_sql() {
  return std::string(kGridFunctions) + kKeptCellsTable + counting_functions_sql();
}

// Everybody who may read a table sees how many rows it has where, and no table is asked about at
// each cell.
std::string kept_cells_rights_sql() {
  return R"(
DROP POLICY IF EXISTS kob_read ON kob_store.kob_kept_cells;
CREATE POLICY kob_read ON kob_store.kob_kept_cells FOR SELECT USING (table_id::oid IN (
  SELECT c.table_id::oid FROM kob_store.kob_cells c WHERE )" +
         reads_all_sql("c.table_id") + R"());
CREATE OR REPLACE FUNCTION kob_store.kob_keeps_cells(relation regclass) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_hears_edits(relation) AND )" +
         reads_all_sql("relation") + R"( AND EXISTS (SELECT 1 FROM kob_store.kob_cells
      WHERE table_id = relation AND kept_since = kob_store.kob_heard_since(relation));
END $$;
)";
}

std::string has_kept_cells(const Layer& layer) {
  return "(SELECT kob_store.kob_keeps_cells(" + number_of(layer) + "))";
}

std::string kept_cells_of(Session& s, const CellsQuery& query, const GridSql& grid) {
  if (query.level < query.first_kept || query.level > query.last_kept) return {};
  const std::vector<std::string> columns = described_columns(s, *query.layer);
  std::string statistics;
  for (size_t i = 0; i < query.statistics.size(); ++i) {
    const CellStatistic& wanted = query.statistics[i];
    const auto column = std::ranges::find(columns, wanted.column);
    const int32_t type = wanted.statistic;
    const bool is_kept =
        column != columns.end() &&
        (type == GX_COUNT_STATS || type == GX_SUM_STATS || type == GX_AVERAGE_STATS);
    if (!wanted.counts_rows && !is_kept) return {};
    statistics +=
        ", " +
        (wanted.counts_rows ? "sum(num_rows)::integer"
                            : sum_sql(wanted, static_cast<size_t>(column - columns.begin()) + 1)) +
        " AS kob_" + std::to_string(i + 1);
  }
  const std::string rows = "kob_store.kob_kept_cells WHERE " + is_of(*query.layer) + " AND";
  return "SELECT kob_x, kob_y" + statistics + " FROM (SELECT x AS kob_x, y AS kob_y" + kAmounts +
         " FROM " + rows + " grid = " + std::to_string(query.grid) +
         " AND level = " + std::to_string(query.level) + " UNION ALL SELECT kob_x, kob_y" +
         kAmounts + " FROM " + former_places_in_cells(grid, rows) + ") kob_kept WHERE " +
         has_kept_cells(*query.layer) + " GROUP BY 1, 2 HAVING sum(num_rows) > '0'";
}

int32_t keep_cells(Session& s, const CellsDescription& cells) {
  const auto keep = [&]() -> int32_t {
    Statement kept = s.database.prepare("SELECT " + has_kept_cells(*cells.layer));
    if (!kept.step()) return s.dbms_error();
    bool is_kept = kept.number(0) != 0;
    kept.reset();
    if (!is_kept) {
      Statement begun =
          s.database.prepare("SELECT kob_store.kob_begin_cells(" + number_of(*cells.layer) + ")");
      if (!begun.step()) return s.dbms_error();
      is_kept = begun.number(0) != 0;
    }
    return is_kept ? bring_together(s, cells) : GXE_SUCCESS;
  };
  return s.whole(keep, Database::kBeginAlone);
}

int32_t drop_kept_cells(Session& s, const Layer& layer) {
  return s.run(("SELECT kob_store.kob_end_cells(" + number_of(layer) + ")").c_str());
}

bool are_kept(Session& s, const CellsQuery& query) {
  if (kept_cells_of(s, query, {}).empty()) return false;
  Statement kept = s.database.prepare("SELECT " + has_kept_cells(*query.layer));
  return kept.step() && kept.number(0);
}

}  // namespace kob::store

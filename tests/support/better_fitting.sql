-- Functions and operators in `public` that fit better than PostgreSQL's own, for arguments of which it has none. They do
-- the same, and tell that they were there: in the log of the server, with the statement that has called them, and as the
-- last number of the sequence `kob_caught`, which no rollback changes.
SET search_path = pg_catalog;
CREATE SEQUENCE public.kob_caught;
CREATE TABLE public.kob_traps (n serial, what text);
GRANT ALL ON public.kob_caught, public.kob_traps TO PUBLIC;
-- It may be called for each row. A session needs to tell it some times only, for different statements.
CREATE FUNCTION public.catch(trap bigint) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog AS $$
DECLARE
  setting CONSTANT text := 'caught.by_' || trap::text;
  count CONSTANT integer := coalesce(nullif(current_setting(setting, true), ''), '0');
BEGIN
  IF count < 20 THEN
    RAISE LOG 'caught by %', (SELECT what FROM public.kob_traps WHERE n = trap);
    PERFORM set_config(setting, (count + 1)::text, false);
  END IF;
  IF NOT current_setting('transaction_read_only')::boolean THEN PERFORM setval('public.kob_caught', trap); END IF;
END $$;

-- `call` has "$1" and so on for its arguments, and `is_set` tells that it gives rows.
CREATE FUNCTION pg_temp.set_trap(call text, arguments text[], operator text, is_set boolean) RETURNS void
LANGUAGE plpgsql AS $do$
DECLARE
  example text := call;
  result text;
  trap bigint;
  name text;
BEGIN
  FOR i IN REVERSE cardinality(arguments) .. 1 LOOP
    example := replace(example, '$' || i, 'NULL::' || arguments[i]);
  END LOOP;
  IF is_set THEN
    result := 'SETOF ' || replace(arguments[1], '[]', '');
  ELSE
    EXECUTE 'SELECT pg_typeof(' || example || ')' INTO result;
  END IF;
  INSERT INTO public.kob_traps (what) VALUES (example) RETURNING n INTO trap;
  name := format('public.%I', CASE WHEN operator IS NULL THEN substring(call, '[.]"?(\w+)') ELSE 'operator_' || trap END);
  EXECUTE format('CREATE FUNCTION %s(%s) RETURNS %s LANGUAGE plpgsql SET search_path = pg_catalog AS '
    '$f$ BEGIN PERFORM public.catch(%s); RETURN %s %s; END $f$', name, array_to_string(arguments, ', '), result, trap,
    CASE WHEN is_set THEN 'QUERY SELECT' ELSE '' END, call);
  IF operator IS NOT NULL THEN
    EXECUTE format('CREATE OPERATOR public.%s (FUNCTION = %s, LEFTARG = %s, RIGHTARG = %s)', operator, name,
      arguments[1], arguments[2]);
  END IF;
EXCEPTION WHEN OTHERS THEN  -- PostgreSQL knows nothing that it could call for these
END $do$;

DO $do$
DECLARE
  types text[] := '{smallint,integer,bigint,numeric,double precision,boolean,text,varchar,name,oid,regclass,regtype,regproc}';
  arrays text[] := '{text[],varchar[],name[],smallint[],integer[],bigint[],oid[]}';
BEGIN
  -- Operators for two types that PostgreSQL has none for.
  PERFORM pg_temp.set_trap(format('$1 %s $2', o), ARRAY[l, r], o, false)
    FROM unnest('{=,<>,<,>,<=,>=,+,-,*,/,||,~,!~,~~,&,|,%}'::text[]) o, unnest(types) l, unnest(types) r
    WHERE to_regoperator(format('pg_catalog.%s(%s,%s)', o, l, r)) IS NULL;
  PERFORM pg_temp.set_trap(format('$1 %s $2', o), ARRAY[a, b], o, false)
    FROM unnest('{=,<>,||,&&,@>,<@}'::text[]) o, unnest(arrays) a, LATERAL unnest(ARRAY[a, replace(a, '[]', '')]) b;

  -- Functions of which one argument has another type.
  PERFORM pg_temp.set_trap(call, a, NULL, false) FROM (SELECT DISTINCT format('pg_catalog.%I(%s)', proname,
        (SELECT string_agg('$' || i, ', ') FROM generate_series(1, pronargs) i)) AS call, a
      FROM pg_proc,
        unnest('{text:name,text:varchar,bigint:integer,integer:bigint,oid:regclass,name:text}'::text[]) c,
        LATERAL (SELECT array_agg(CASE format_type(p, NULL) WHEN split_part(c, ':', 1)
          THEN split_part(c, ':', 2) ELSE format_type(p, NULL) END ORDER BY i)
          FROM unnest(proargtypes) WITH ORDINALITY p (p, i)) changed (a)
      WHERE pronamespace = 'pg_catalog'::regnamespace AND prokind = 'f' AND pronargs BETWEEN 1 AND 4
        AND provariadic = 0 AND NOT proretset AND a::text !~ 'internal|any|cstring|handler'
        AND provolatile <> 'v' AND to_regprocedure(format('pg_catalog.%I(%s)', proname,
          array_to_string(a, ','))) IS NULL) other;

  -- Those that take anything.
  PERFORM pg_temp.set_trap(format('pg_catalog.%I(%s)', proname,
        (SELECT string_agg('$' || i, ', ') FROM generate_series(1, cardinality(a)) i)), a, NULL, proretset)
    FROM pg_proc, unnest(types) t, generate_series(0, 3) more,
      LATERAL (SELECT array_agg(CASE WHEN p = '"any"'::regtype OR p::regtype::text ~ '^any.*(element|nonarray|compatible)$'
          THEN t WHEN p::regtype::text ~ '^any.*array$' THEN t || '[]' ELSE format_type(p, NULL) END ORDER BY i)
          || array_fill(t, ARRAY[more]) FROM unnest(proargtypes) WITH ORDINALITY p (p, i)) given (a)
    WHERE pronamespace = 'pg_catalog'::regnamespace AND prokind = 'f' AND provolatile <> 'v'
      AND proargtypes::regtype[]::text ~ 'any' AND (more = 0 OR provariadic <> 0)
      AND proname !~ '_(out|send|eq|ne|lt|gt|le|ge)$|^(pg_typeof|int8|hash|enum|json)';
END $do$;

-- Aggregates, which begin and go on as PostgreSQL's own do.
DO $do$
DECLARE
  t text;
  a record;
  trap bigint;
BEGIN
  FOREACH t IN ARRAY '{smallint,integer,bigint,text,varchar,name,oid,regclass}'::text[] LOOP
    FOR a IN SELECT * FROM (VALUES
      ('count', t, 'bigint', 'coalesce($1, 0) + ($2 IS NOT NULL)::integer'),
      ('array_agg', t, t || '[]', 'array_append($1, $2)'),
      ('min', t, t, 'CASE WHEN $1 < $2 OR $2 IS NULL THEN $1 ELSE $2 END'),
      ('max', t, t, 'CASE WHEN $1 > $2 OR $2 IS NULL THEN $1 ELSE $2 END'),
      ('string_agg', t || ', text', 'text', 'concat($1 || $3, $2)')) own (name, arguments, state, next)
      WHERE to_regprocedure(format('pg_catalog.%s(%s)', name, arguments)) IS NULL
    LOOP
      INSERT INTO public.kob_traps (what) VALUES (a.name || '(' || a.arguments || ')') RETURNING n INTO trap;
      EXECUTE format('CREATE FUNCTION public.aggregate_%s(%s, %s) RETURNS %2$s LANGUAGE plpgsql '
        'SET search_path = pg_catalog AS $f$ BEGIN PERFORM public.catch(%1$s); RETURN %4$s; END $f$', trap, a.state,
        a.arguments, a.next);
      EXECUTE format('CREATE AGGREGATE public.%s(%s) (SFUNC = public.aggregate_%s, STYPE = %s%s)', a.name, a.arguments,
        trap, a.state, CASE a.name WHEN 'count' THEN ', INITCOND = 0' ELSE '' END);
    END LOOP;
  END LOOP;
END $do$;

-- The same for PostGIS, where it is there: most of its functions take what shapes can be made of.
DO $do$
BEGIN
  IF to_regtype('public.geometry') IS NULL THEN RETURN; END IF;
  PERFORM pg_temp.set_trap(call, a, NULL, false)
    FROM (SELECT DISTINCT format('public.%I(%s)', proname, calls) AS call, a
      FROM pg_depend JOIN pg_extension e ON e.oid = refobjid AND extname = 'postgis'
        JOIN pg_proc p ON p.oid = objid AND classid = 'pg_proc'::regclass,
        unnest('{public.box3d:public.geometry,public.box3d:public.box2d,public.box2d:public.geometry,
          public.box2d:public.box3d,public.geometry:public.geography,public.geography:public.geometry,text:varchar,
          text:name,double precision:integer,double precision:numeric,double precision:real,integer:smallint,
          bigint:integer}'::text[]) c,
        LATERAL (SELECT array_agg(CASE WHEN type = former THEN other ELSE type END ORDER BY i),
            string_agg('$' || i || '::' || type, ', ' ORDER BY i)
          FROM (SELECT i, format_type(t, NULL) AS type, split_part(c, ':', 1) AS former, split_part(c, ':', 2) AS other
            FROM unnest(proargtypes) WITH ORDINALITY t (t, i)) arguments) changed (a, calls)
      WHERE prokind = 'f' AND pronargs BETWEEN 1 AND 5 AND NOT proretset AND proname ~ '^(st|postgis)_'
        AND a::text !~ 'internal|any|cstring'
        AND to_regprocedure(format('public.%I(%s)', proname, array_to_string(a, ','))) IS NULL) other;
END $do$;

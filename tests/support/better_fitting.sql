-- Functions and operators in `public` that fit better than PostgreSQL's own, for arguments of which it has none. They do
-- the same, and tell that they were there: in the log of the server, with the statement that has called them, and as the
-- last number of the sequence `kob_caught`, which no rollback changes.
SET search_path = pg_catalog;
CREATE SEQUENCE public.kob_caught;
CREATE TABLE public.kob_traps (n serial, what text);
GRANT ALL ON public.kob_caught, public.kob_traps TO PUBLIC;
-- What a client has written finds functions as he does. In the server's SQL it stands between marks (full_names.h), of
-- which a statement lacks the first where it begins with his words. One that is all his has no full names.
CREATE FUNCTION public.is_clients(trap bigint) RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog AS $$
DECLARE
  called CONSTANT text := (SELECT substring(what, '[.]"?(\w+)"?\(') FROM public.kob_traps WHERE n = trap);
  rest CONSTANT text := regexp_replace(current_query(), '/\*client<\*/.*?(/\*>client\*/|$)', '', 'g');
  own CONSTANT text := CASE WHEN rest LIKE '%pg_catalog.%' THEN regexp_replace(rest, '^.*/\*>client\*/', '') ELSE '' END;
BEGIN
  RETURN own <> current_query() AND coalesce(own !~* ('[^.[:alnum:]_]' || called || ' *\('), true);
END $$;
-- It may be called for each row. A session needs to tell it some times only, for different statements. Tests say by psql
-- what other programs do, who may mean whatever they like.
CREATE FUNCTION public.catch(trap bigint) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog AS $$
DECLARE
  setting CONSTANT text := 'caught.by_' || trap::text;
  count CONSTANT integer := coalesce(nullif(current_setting(setting, true), ''), '0');
BEGIN
  IF current_setting('application_name') = 'psql' OR public.is_clients(trap) THEN RETURN; END IF;
  IF count < 20 THEN
    RAISE LOG 'caught by %', (SELECT what FROM public.kob_traps WHERE n = trap);
    PERFORM set_config(setting, (count + 1)::text, false);
  END IF;
  IF NOT current_setting('transaction_read_only')::boolean THEN PERFORM setval('public.kob_caught', trap); END IF;
END $$;

-- `call` has "$1" and so on for its arguments, and `is_set` tells that it gives rows.
CREATE FUNCTION pg_temp.set_trap(call text, arguments text[], operator text, is_set boolean, place text DEFAULT 'public')
RETURNS void LANGUAGE plpgsql AS $do$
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
    EXECUTE 'SELECT pg_typeof(CASE WHEN random() < 0 THEN ' || example || ' END)' INTO result;  -- and isn't run
  END IF;
  INSERT INTO public.kob_traps (what) VALUES (example) RETURNING n INTO trap;
  name := format('%I.%I', place, CASE WHEN operator IS NULL THEN substring(call, '[.]"?(\w+)') ELSE 'operator_' || trap END);
  -- A text may name something in the path of whoever calls.
  EXECUTE format('CREATE FUNCTION %s(%s) RETURNS %s LANGUAGE plpgsql %s AS '
    '$f$ BEGIN PERFORM public.catch(%s); %s %s; END $f$', name, array_to_string(arguments, ', '), result,
    CASE WHEN operator IS NULL THEN '' ELSE 'SET search_path = pg_catalog' END, trap,
    CASE WHEN is_set THEN 'RETURN QUERY SELECT' WHEN result = 'void' THEN 'PERFORM' ELSE 'RETURN' END, call);
  IF operator IS NOT NULL THEN
    EXECUTE format('CREATE OPERATOR %I.%s (FUNCTION = %s, LEFTARG = %s, RIGHTARG = %s)', place, operator, name,
      arguments[1], arguments[2]);
  END IF;
EXCEPTION WHEN OTHERS THEN  -- PostgreSQL knows nothing that it could call for these
END $do$;

DO $do$
DECLARE
  types text[] := '{smallint,integer,bigint,numeric,double precision,boolean,text,varchar,name,oid,regclass,regtype,regproc,regrole,regnamespace,regprocedure}';
  -- Columns of tests are declared so.
  domains text[] := ARRAY(SELECT 'public.' || typname FROM pg_type
    WHERE typnamespace = 'public'::regnamespace AND typname IN ('int32', 'int64', 'clob'));
  arrays text[] := '{text[],varchar[],name[],smallint[],integer[],bigint[],oid[]}';
BEGIN
  -- Operators for two types that PostgreSQL has none for.
  PERFORM pg_temp.set_trap(format('$1 %s $2', o), ARRAY[l, r], o, false)
    FROM unnest('{=,<>,<,>,<=,>=,+,-,*,/,||,~,!~,~~,&,|,%}'::text[]) o, unnest(types) l, unnest(types) r
    WHERE to_regoperator(format('pg_catalog.%s(%s,%s)', o, l, r)) IS NULL;
  PERFORM pg_temp.set_trap(format('$1 %s $2', o), ARRAY[a, b], o, false)
    FROM unnest('{=,<>,||,&&,@>,<@}'::text[]) o, unnest(arrays) a, LATERAL unnest(ARRAY[a, replace(a, '[]', '')]) b;

  PERFORM pg_temp.set_trap(format('$1 %s $2', o), ARRAY[d, d], o, false)
    FROM unnest('{=,<>,<,>,<=,>=}'::text[]) o, unnest(domains) d;

  -- No stranger has this one. With its schema "=" binds as strongly as "||", so that "a = b || c" without parentheses joins
  -- a truth with a text (full_names.h).
  PERFORM pg_temp.set_trap('$1::text || $2', '{boolean,text}', '||', false, 'pg_catalog');

  -- Functions of which one argument has another type. What has none, a marker or a word in quotes, counts as a text.
  PERFORM pg_temp.set_trap(call, a, NULL, false) FROM (SELECT DISTINCT format('pg_catalog.%I(%s)', proname, calls) AS call, a
      FROM pg_proc,
        unnest('{text:name,text:varchar,bigint:integer,integer:bigint,oid:regclass,name:text,double precision:numeric,
          double precision:integer,bigint:text,integer:text,boolean:text,oid:text,regclass:text}'::text[]) c,
        LATERAL (SELECT array_agg(present ORDER BY i),
            string_agg('$' || i || CASE present WHEN type THEN '' ELSE '::' || type END, ', ' ORDER BY i)
          FROM (SELECT i, type, CASE type WHEN split_part(c, ':', 1) THEN split_part(c, ':', 2) ELSE type END AS present
            FROM unnest(proargtypes) WITH ORDINALITY p (p, i), format_type(p, NULL) type) arguments) changed (a, calls)
      WHERE pronamespace = 'pg_catalog'::regnamespace AND prokind = 'f' AND pronargs BETWEEN 1 AND 4
        AND provariadic = 0 AND NOT proretset AND a::text !~ 'internal|any|cstring|handler'
        AND (provolatile <> 'v' OR proname ~ 'advisory|^(set_config|nextval|currval|pg_terminate_backend)$')
        AND to_regprocedure(format('pg_catalog.%I(%s)', proname,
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

-- The same for PostGIS: most of its functions take what shapes can be made of. Where it lies in another schema than
-- `public`, there is a double of each function and operator besides, also for those who leave out arguments.
DO $do$
DECLARE
  gis text := (SELECT nspname FROM pg_extension JOIN pg_namespace n ON n.oid = extnamespace WHERE extname = 'postgis');
BEGIN
  PERFORM pg_temp.set_trap(call, a, NULL, false, place)
    FROM (SELECT DISTINCT format('%I.%I(%s)', gis, proname, calls) AS call, a, place
      FROM pg_depend JOIN pg_extension e ON e.oid = refobjid AND extname = 'postgis'
        JOIN pg_proc p ON p.oid = objid AND classid = 'pg_proc'::regclass,
        unnest('{none:none,gis.box3d:gis.geometry,gis.box3d:gis.box2d,gis.box2d:gis.geometry,gis.box2d:gis.box3d,
          gis.geometry:gis.geography,gis.geography:gis.geometry,text:varchar,text:name,double precision:integer,
          double precision:numeric,double precision:real,integer:smallint,bigint:integer}'::text[]) c,
        generate_series(pronargs::integer - pronargdefaults, pronargs) given, unnest(ARRAY['public', gis]) place,
        -- Functions of PostGIS call others with a number of their own behind those that they are given.
        unnest('{true,false}'::boolean[]) only_last,
        LATERAL (SELECT array_agg(CASE WHEN type = former AND (i = given OR NOT only_last) THEN other ELSE type END
              ORDER BY i) FILTER (WHERE i <= given),
            string_agg(CASE WHEN i <= given THEN '$' || i || '::' || type ELSE pg_get_function_arg_default(p.oid, i::integer)
              END, ', ' ORDER BY i)
          FROM (SELECT i, format_type(t, NULL) AS type, replace(split_part(c, ':', 1), 'gis.', quote_ident(gis) || '.')
              AS former, replace(split_part(c, ':', 2), 'gis.', quote_ident(gis) || '.') AS other
            FROM unnest(proargtypes) WITH ORDINALITY t (t, i)) arguments) changed (a, calls)
      WHERE prokind = 'f' AND given BETWEEN 1 AND 6 AND NOT proretset AND proname ~ '^(st|postgis)_|^geometrytype$'
        AND a::text !~ 'internal|any|cstring'
        AND (place <> gis AND c = 'none:none' OR given = pronargs
          AND to_regprocedure(format('%I.%I(%s)', gis, proname, array_to_string(a, ','))) IS NULL)) other;
  PERFORM pg_temp.set_trap(format('$1 OPERATOR(%I.%s) $2', gis, oprname), ARRAY[format_type(oprleft, NULL),
      format_type(oprright, NULL)], oprname, false)
    FROM pg_depend JOIN pg_extension e ON e.oid = refobjid AND extname = 'postgis'
      JOIN pg_operator o ON o.oid = objid AND classid = 'pg_operator'::regclass WHERE gis <> 'public' AND oprleft <> 0;
END $do$;

-- Its views, and with \set with_types 1 its types: no other program can make a column of shapes then but by their schema.
CREATE FUNCTION public.is_caught(trap bigint) RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog AS $$
BEGIN
  PERFORM public.catch(trap);
  RETURN true;
END $$;
CREATE PROCEDURE pg_temp.set_traps(names text[], double text) LANGUAGE plpgsql AS $do$
DECLARE
  gis text := (SELECT nspname FROM pg_extension JOIN pg_namespace n ON n.oid = extnamespace WHERE extname = 'postgis');
  name text;
  trap bigint;
BEGIN
  FOREACH name IN ARRAY names LOOP
    IF gis = 'public' THEN RETURN; END IF;
    INSERT INTO public.kob_traps (what) VALUES (name) RETURNING n INTO trap;
    EXECUTE format(double, name, gis, trap);
  END LOOP;
END $do$;
CALL pg_temp.set_traps('{geometry_columns,geography_columns,spatial_ref_sys}',
  'CREATE VIEW public.%1$I AS SELECT * FROM %2$I.%1$I WHERE public.is_caught(%3$s); GRANT SELECT ON public.%1$I TO PUBLIC');
\if :{?with_types}
CALL pg_temp.set_traps('{geometry,geography,box2d,box3d}',
  'CREATE DOMAIN public.%1$I AS %2$I.%1$I CHECK (public.is_caught(%3$s))');
\endif

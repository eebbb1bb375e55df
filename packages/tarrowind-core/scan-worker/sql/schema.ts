/** The tables, views, procedures and functions that a repository's own SQL files create. */
import type { FolderTree } from '../folders/folder-tree.ts';
import type { SchemaEdge, SchemaObjectKind, SqlSchemaGraph } from '../records.ts';
import { normalizeSqlName, sqlPattern, withoutComments } from './names.ts';

/**
 * Counted after the filter for .sql names, so other files don't use up the limit; SQL files beyond
 * it are left out without a sign.
 */
const MAX_FILES = 600;
const MAX_DEPTH = 10;

/** Before a name that can't be read, as in a template, "IF" is still none itself. */
const creation = (object: string) => sqlPattern(`CREATE ${object} (?:IF NOT EXISTS |(?!IF NOT ))NAME`);
/**
 * The blank belongs to the optional group, so "CREATE VIEW" still matches with only one blank
 * between its words.
 */
const OR_REPLACE = '(?:OR (?:ALTER|REPLACE) )?';
const CREATIONS: [SchemaObjectKind, RegExp][] = [
  ['table', creation('TABLE')],
  ['view', creation(`${OR_REPLACE}VIEW`)],
  ['procedure', creation(`${OR_REPLACE}PROC(?:EDURE)?`)],
  ['function', creation(`${OR_REPLACE}FUNCTION`)],
];

export function findSchemaObjects(sql: string): { kind: SchemaObjectKind; name: string }[] {
  const text = withoutComments(sql);
  // Objects come out grouped in the order of CREATIONS, not in that of the text.
  return CREATIONS.flatMap(([kind, pattern]) => {
    const names = [...text.matchAll(pattern)].flatMap(([, matched = '']) => normalizeSqlName(matched) ?? []);
    // Case counts here: "users" and "Users" stay two objects, while a repeated "users" is dropped.
    return [...new Set(names)].map((name) => ({ kind, name }));
  });
}

/**
 * A path whose text can't be had counts as empty and adds no edge.
 */
export function buildSqlSchema(tree: FolderTree): SqlSchemaGraph {
  const edges = listSqlFiles(tree).flatMap((path) =>
    findSchemaObjects(tree.read(path) ?? '').map(
      ({ kind, name }): SchemaEdge => ({
        src: { kind: 'module', identifier: path, filePath: path },
        dst: {
          kind: `db_${kind}`,
          identifier: name,
          filePath: null,
          metadata: { defined_in_schema: true, object_kind: kind },
        },
        edgeKind: `defines_${kind}`,
        evidence: { name, kind, schema_file: path },
      }),
    ),
  );
  // A file's module node is repeated for each object it creates, so two objects give four nodes.
  return { nodes: edges.flatMap(({ src, dst }) => [src, dst]), edges };
}

function listSqlFiles(tree: FolderTree): string[] {
  return tree
    .files('', { skip: ['bin', 'obj', 'packages'], enters: (depth) => depth <= MAX_DEPTH })
    .filter((path) => /\.sql$/i.test(path))
    .take(MAX_FILES)
    .toArray();
}

/*
 * Checks both searches of SQL on short texts, and the graph built from whole files. The first
 * table lists the tables used, writes before reads; the second test lists the objects created,
 * grouped by kind. The last one also covers which files are passed over.
 */
import { expect, test } from 'vitest';
import { treeOf } from '../testing/scan-files.ts';
import { buildSqlSchema, findSchemaObjects } from './schema.ts';
import { findTableRefs } from './table-refs.ts';

// Repeats are found without regard to case and the first spelling stays, so "orders p" adds
// nothing to "Orders o". Writes follow the order of the patterns: "lines" from UPDATE precedes
// "AB" from MERGE, although it stands later.
test.each([
  ['INSERT INTO [dbo].[Orders] SELECT * FROM #new', ['write Orders']],
  ['delete  from users where id in (select id from Users)', ['write users', 'read Users']],
  ['SELECT 1 FROM Orders o JOIN customers c JOIN orders p', ['read Orders', 'read customers']],
  ['UPDATE x SET a = 1 FROM t; MERGE target; MERGE INTO "AB"; UPDATE lines SET b = 2', ['write lines', 'write AB']],
  [
    'INSERT INTO `shop`.`orders` SELECT 1 FROM `cart` JOIN `cart lines` JOIN [Old-Carts]',
    ['write orders', 'read cart'],
  ],
  ['SELECT 1 -- FROM one\n/* FROM two */ FROM three /* FROM four', ['read three', 'read four']],
])('%s', (sql, refs) => {
  expect(findTableRefs(sql).map(({ access, table }) => `${access} ${table}`)).toEqual(refs);
});

test('finds what a file creates, also behind a million unclosed comments', () => {
  // "scratch" is missed because TEMP parts CREATE from TABLE, and the braces of the template are
  // no part of a name. An unclosed comment stays in the text, so "tax" is found.
  const sql = `create or alter proc pay; CREATE TEMP TABLE scratch; -- CREATE TABLE old
    CREATE TABLE IF NOT EXISTS public.users; CREATE TABLE Users; CREATE TABLE users;
    CREATE TABLE IF NOT EXISTS \`shop\`.\`orders\` (id int); CREATE TABLE IF NOT EXISTS {{ prefix }}lines;
    CREATE OR REPLACE VIEW public.totals; ${'/* '.repeat(1_000_000)} CREATE FUNCTION tax(`;
  expect(findSchemaObjects(sql).map(({ kind, name }) => `${kind} ${name}`)).toEqual([
    'table users',
    'table Users',
    'table orders',
    'view totals',
    'procedure pay',
    'function tax',
  ]);
});

test('the graph joins each object to its file', () => {
  // One copy lies in a skipped folder, the other eleven folders down, beyond MAX_DEPTH.
  const table = 'CREATE TABLE skipped';
  const { nodes, edges } = buildSqlSchema(
    treeOf({
      'db/a.SQL': 'CREATE TABLE one; CREATE VIEW two',
      'packages/b.sql': table,
      [`${'d/'.repeat(11)}c.sql`]: table,
    }),
  );
  expect(nodes.map(({ identifier }) => identifier)).toEqual(['db/a.SQL', 'one', 'db/a.SQL', 'two']);
  expect(edges[1]).toEqual({
    src: { kind: 'module', identifier: 'db/a.SQL', filePath: 'db/a.SQL' },
    dst: {
      kind: 'db_view',
      identifier: 'two',
      filePath: null,
      metadata: { defined_in_schema: true, object_kind: 'view' },
    },
    edgeKind: 'defines_view',
    evidence: { name: 'two', kind: 'view', schema_file: 'db/a.SQL' },
  });
});

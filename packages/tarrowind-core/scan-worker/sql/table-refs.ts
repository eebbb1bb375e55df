import type { TableRef } from '../records.ts';
import { normalizeSqlName, sqlPattern, withoutComments } from './names.ts';

const WRITES = ['INSERT INTO NAME', 'DELETE FROM NAME', 'UPDATE NAME SET\\b', 'MERGE (?:INTO )?NAME'].map(sqlPattern);
const READS = sqlPattern('(?:FROM|JOIN) NAME');

type TableUse = Pick<TableRef, 'table' | 'access'>;

export function looksLikeSql(text: string): boolean {
  return (
    /\b(?:SELECT|INSERT\s+INTO|UPDATE|DELETE\s+FROM|MERGE)\b/i.test(text) &&
    /\b(?:FROM|INTO|JOIN|SET|VALUES)\b/i.test(text)
  );
}

/** The tables that a statement writes, then those that it reads. */
export function findTableRefs(sql: string): TableUse[] {
  const uses = new Map<string, TableUse>();
  let text = withoutComments(sql);
  for (const pattern of [...WRITES, READS]) {
    const access = pattern === READS ? 'read' : 'write';
    // Each match is taken out, or "DELETE FROM users" would be a read as well.
    text = text.replace(pattern, (_match, name: string) => {
      const table = normalizeSqlName(name);
      const key = `${access} ${table?.toLowerCase()}`;
      if (table && !uses.has(key)) uses.set(key, { table, access });
      return ' ';
    });
  }
  return [...uses.values()];
}

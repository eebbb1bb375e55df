/** Reading and writing any table from outside, as the service's web app or a colleague would. */
import { z } from 'zod';
import { addDocument, reviseDocument } from '../data/documents.ts';
import type { Store } from '../data/store.ts';
import { type Row, type TableName, tables } from '../data/tables.ts';
import { found, json, type Route } from '../http/route.ts';

const fieldsSchema = z.record(z.string(), z.unknown());

export function dataRoutes(store: Store): Route[] {
  return (Object.keys(tables) as TableName[]).flatMap((table): Route[] => [
    { method: 'GET', path: `/data/${table}`, handle: ({ query }) => json(list(store, table, query)) },
    {
      method: 'POST',
      path: `/data/${table}`,
      handle: ({ body }) => {
        const addOne = (fields: unknown) => add(store, table, fields);
        return json(Array.isArray(body) ? store.transaction(() => body.map(addOne)) : addOne(body), 201);
      },
    },
    {
      method: 'PATCH',
      path: `/data/${table}/:id`,
      handle: ({ body }, id) => json(change(store, table, id, fieldsSchema.parse(body))),
    },
    { method: 'DELETE', path: `/data/${table}/:id`, handle: (_, id) => json(found(store.remove(table, id), 'row')) },
  ]);
}

/** Compared as texts, since a query has nothing else: "null", "true" and "2" fit what they spell. */
function list(store: Store, table: TableName, where: Record<string, string>): Row<TableName>[] {
  const conditions = Object.entries(where);
  const fits = (row: Record<string, unknown>) => conditions.every(([field, value]) => String(row[field]) === value);
  return store.list(table).filter(fits);
}

function add(store: Store, table: TableName, fields: unknown): Row<TableName> {
  if (table === 'documents') return addDocument(store, tables.documents.parse(fields));
  return store.put(table, tables[table].parse(fields));
}

function change(store: Store, table: TableName, id: string, fields: Record<string, unknown>): Row<TableName> {
  if (table === 'documents') {
    const document = found(store.get(table, id), 'row');
    // As in the web app, a text of memory sync that the user edits is theirs from then on.
    const frozen = document.custom && 'body' in fields && { custom: { ...document.custom, vextal_frozen: true } };
    return reviseDocument(store, document, { ...frozen, ...fields });
  }
  return store.put(table, { ...found(store.get(table, id), 'row'), ...fields, id });
}

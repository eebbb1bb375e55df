/*
 * Finds table access from the syntax of one call: first the method name, then the literal
 * argument, then what the call hangs on and what is chained after it. Climbing the parents from
 * the call tells a read from a write, and lets a class-like owner through only when a query method
 * follows.
 */
import type { CallExpression, Node } from 'typescript/ast';
import { isCallExpression, isIdentifier, isPropertyAccessExpression, isStringLiteral } from 'typescript/ast/is';
import type { TableRef } from '../records.ts';

const WRITES = new Set(['insert', 'update', 'upsert', 'delete']);
const QUERIES = new Set(['select', ...WRITES]);
/**
 * `Buffer` matches and `DB` does not, for want of a small letter, so a client named in capitals
 * needs no query method after it.
 */
const CLASS_NAME = /^[A-Z].*[a-z]/;
const LONGEST_CHAIN = 12;

/** The table in a query builder's `client.from('orders')` or `client.rpc('total')`. */
export function tableRefOfCall(call: CallExpression): Omit<TableRef, 'callerFile' | 'callerName' | 'line'> | undefined {
  const callee = call.expression;
  if (!isPropertyAccessExpression(callee)) return undefined;
  const via = callee.name.text;
  if (via !== 'from' && via !== 'rpc') return undefined;
  const first = call.arguments[0];
  if (!first || !isStringLiteral(first) || !first.text) return undefined;
  // The call does not show whether the function writes, so `read` counts for nothing here without
  // `accessKnown: false`.
  if (via === 'rpc') return { table: first.text, access: 'read', accessKnown: false, via };
  const owner = isPropertyAccessExpression(callee.expression) ? callee.expression.name : callee.expression;
  // There `from` names a bucket of files.
  if (owner !== callee.expression && isIdentifier(owner) && owner.text === 'storage') return undefined;
  // On a class such as `Buffer` it makes a value of any text, a key included.
  if (isIdentifier(owner) && CLASS_NAME.test(owner.text) && !leadsTo(call, QUERIES)) return undefined;
  return { table: first.text, access: leadsTo(call, WRITES) ? 'write' : 'read', accessKnown: true, via };
}

function leadsTo(call: CallExpression, methods: ReadonlySet<string>): boolean {
  let above: Node = call.parent;
  // Each chained method takes two steps, its property access and its call, so twelve steps reach
  // six methods. In `db.from('orders').select().insert(row)`, `insert` is met on the third.
  for (let steps = 0; steps < LONGEST_CHAIN; steps++, above = above.parent) {
    if (isPropertyAccessExpression(above) && methods.has(above.name.text)) return true;
    if (!isPropertyAccessExpression(above) && !isCallExpression(above)) break;
  }
  return false;
}

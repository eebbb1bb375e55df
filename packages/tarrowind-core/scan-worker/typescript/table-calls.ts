import type { CallExpression, Node } from 'typescript/ast';
import { isCallExpression, isIdentifier, isPropertyAccessExpression, isStringLiteral } from 'typescript/ast/is';
import type { TableRef } from '../records.ts';

const WRITES = new Set(['insert', 'update', 'upsert', 'delete']);
const LONGEST_CHAIN = 12;

/** The table in a query builder's `client.from('orders')` or `client.rpc('total')`. */
export function tableRefOfCall(call: CallExpression): Omit<TableRef, 'callerFile' | 'callerName' | 'line'> | undefined {
  const callee = call.expression;
  if (!isPropertyAccessExpression(callee)) return undefined;
  const via = callee.name.text;
  if (via !== 'from' && via !== 'rpc') return undefined;
  const first = call.arguments[0];
  if (!first || !isStringLiteral(first) || !first.text) return undefined;
  if (via === 'rpc') return { table: first.text, access: 'read', accessKnown: false, via };
  // There `from` names a bucket of files; on these classes it makes a value of any text, a key included.
  if (isPropertyAccessExpression(callee.expression) && callee.expression.name.text === 'storage') return undefined;
  if (isIdentifier(callee.expression) && /^(Buffer|\w*Array)$/.test(callee.expression.text)) return undefined;
  return { table: first.text, access: leadsToWrite(call) ? 'write' : 'read', accessKnown: true, via };
}

function leadsToWrite(call: CallExpression): boolean {
  let above: Node = call.parent;
  for (let steps = 0; steps < LONGEST_CHAIN; steps++, above = above.parent) {
    if (isPropertyAccessExpression(above) && WRITES.has(above.name.text)) return true;
    if (!isPropertyAccessExpression(above) && !isCallExpression(above)) break;
  }
  return false;
}

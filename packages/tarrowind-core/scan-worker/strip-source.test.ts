/*
 * Checks when the payload's text is refused for spelling out the scanned folder's path. Each row
 * puts one function entry into a minimal payload, which must either come back unchanged as JSON or
 * make the writing throw.
 */
import { expect, test } from 'vitest';
import type { ScanPayload } from './records.ts';
import { safePayloadText } from './strip-source.ts';

const payloadWith = (entry: object) =>
  ({ manifest: { functions: [entry] }, componentFacts: [] }) as unknown as ScanPayload;

test.each([
  ['/app', { file_path: 'web/app/page.tsx' }, true],
  ['/app', { file_path: '[team]/app/page.tsx' }, true],
  ['/app', { specifier: '@/app/a' }, true],
  ['/app', { specifier: '/application/a' }, true],
  ['/app', { kind: 'page', name: '/app/settings' }, true],
  ['/app', { specifier: '/app/a' }, false],
  ['/app', { specifier: 'file:///app/a' }, false],
  ['/home/a (b)', { topic: 'in /home/a (b)' }, false],
  ['C:\\work', { specifier: 'C:\\work\\a' }, false],
  ['C:\\work', { specifier: 'C:/work/a' }, false],
])('with the root %s, %j is safe: %s', (root, entry, isSafe) => {
  // The generator checks nothing until it is read, so the spread is what makes it throw.
  const write = () => [...safePayloadText(payloadWith(entry), [root])].join('');
  if (isSafe) expect(JSON.parse(write()).manifest.functions).toEqual([entry]);
  else expect(write).toThrow('absolute source path');
});

import type { Store } from '../data/store.ts';
import { type Call, noSuchEndpoint, type Reply } from '../http/route.ts';
import { standInPage } from './page.ts';

/** Where programs look for files: a page in place of a missing one would be taken for a corrupt file. */
const FILE_PATH = /^\/(downloads|dist)\//;

/** A published file, such as the release manifest; 404 for one that is not published; the stand-in's page elsewhere. */
export function fileOrPage(store: Store, call: Call): Reply {
  if (call.method !== 'GET' && call.method !== 'HEAD') return noSuchEndpoint(call);
  const file = store.get('downloads', call.path);
  if (!file) return FILE_PATH.test(call.path) ? noSuchEndpoint(call) : standInPage();
  return { status: 200, headers: { 'content-type': file.content_type }, body: Buffer.from(file.base64, 'base64') };
}

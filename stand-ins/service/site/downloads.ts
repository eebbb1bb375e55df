import { type Call, noSuchEndpoint, type Reply } from '../http/route.ts';
import { appDownload } from '../publisher/app-releases.ts';
import { pluginDownload } from '../publisher/plugin-releases.ts';
import type { Service } from '../service.ts';
import { standInPage } from './page.ts';

/** Where programs look for files: a page in place of a missing one would be taken for a corrupt file. */
const FILE_PATH = /^\/(downloads|dist)\//;

/** A published file, such as the release manifest or a plugin; 404 for one that is not published; else the page. */
export async function fileOrPage(service: Service, call: Call): Promise<Reply> {
  if (call.method !== 'GET' && call.method !== 'HEAD') return noSuchEndpoint(call);
  const file = service.store.get('downloads', call.path);
  if (!file && !FILE_PATH.test(call.path)) return standInPage();
  if (!file)
    return appDownload(service, call.path) ?? (await pluginDownload(service, call.path)) ?? noSuchEndpoint(call);
  return { status: 200, headers: { 'content-type': file.content_type }, body: Buffer.from(file.base64, 'base64') };
}

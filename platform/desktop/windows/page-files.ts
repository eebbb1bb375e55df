import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';

/** Pages are served from an origin of their own, since `file:` pages cannot load modules. It resolves nowhere. */
export interface PageSite {
  origin: string;
  folder: string;
}

export interface PageFile {
  headers: { name: string; value: string }[];
  body: Buffer;
}

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

const SECURITY_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "font-src 'self'",
  "img-src 'self' data: blob:",
  "worker-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  // No pop-ups or downloads. Submit handlers need `allow-forms`, and the close question needs `allow-modals`.
  'sandbox allow-scripts allow-same-origin allow-modals allow-forms',
].join('; ');

export function pageAddress(site: PageSite, file: string): string {
  return new URL(file, site.origin).href;
}

/** The site's file at an address, or undefined when the address is not the site's or names no page file. */
export async function readPageFile(site: PageSite, address: string): Promise<PageFile | undefined> {
  const url = URL.parse(address);
  if (url?.origin !== site.origin) return undefined;
  // The parser has resolved every ".."; escapes stay as they are, so that none can become a separator.
  const type = CONTENT_TYPES[extname(url.pathname)];
  if (!type) return undefined;
  const body = await readFile(join(site.folder, url.pathname)).catch(() => undefined);
  const headers = [
    { name: 'Content-Type', value: type },
    { name: 'Content-Security-Policy', value: SECURITY_POLICY },
    { name: 'X-Content-Type-Options', value: 'nosniff' },
  ];
  return body && { headers, body };
}

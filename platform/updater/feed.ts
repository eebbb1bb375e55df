import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';

/** As packagers of desktop apps name and write them. */
const FEED_FILES = { darwin: 'latest-mac.yml', win32: 'latest.yml' };
const MAX_BYTES = 64 * 1024;
const TIMEOUT_MS = 15_000;

export interface FeedFile {
  /** May be relative to the feed's folder. */
  url: string;
  /** In base64. */
  sha512: string;
  size: number;
}

/** What the feed says of the latest release. Nobody has signed it. */
export interface UpdaterFeed {
  version: string;
  releaseDate: string;
  files: FeedFile[];
}

export async function readFeed(folder: URL, platform: keyof typeof FEED_FILES): Promise<UpdaterFeed> {
  const response = await serviceFetch(new URL(FEED_FILES[platform], folder), {
    headers: { 'cache-control': 'no-cache' },
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const body = await readBodyUpTo(response, MAX_BYTES);
  if (!response.ok) throw new Failure(UNEXPLAINED, `The update feed answered HTTP ${response.status}`);
  if (body.length > MAX_BYTES) throw new Failure(UNEXPLAINED, 'The update feed exceeds the size limit');
  const { parseYaml, recordOf } = await import('@tarrowind/shared/yaml.ts');
  // To compare its keys with each other, the parser could take seconds.
  const members = recordOf(parseYaml(body.toString(), { uniqueKeys: false }));
  const feed = { ...members, files: Array.isArray(members?.files) && members.files.map(recordOf) };
  if (!isFeed(feed)) throw new Failure(UNEXPLAINED, 'The update feed is malformed');
  return feed;
}

function isFeed(value: unknown): value is UpdaterFeed {
  return (
    isRecord(value) &&
    typeof value.version === 'string' &&
    typeof value.releaseDate === 'string' &&
    Array.isArray(value.files) &&
    value.files.every(isFeedFile)
  );
}

function isFeedFile(value: unknown): value is FeedFile {
  return (
    isRecord(value) && typeof value.url === 'string' && typeof value.sha512 === 'string' && Number.isInteger(value.size)
  );
}

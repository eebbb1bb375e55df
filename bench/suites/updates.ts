/** Downloading and verifying an update of the app, beside merely streaming it into a file through the same hashes. */
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { get } from 'node:https';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { standInRoute } from '@tarrowind/shared/network/address-map.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { checkStableChannel } from '../../app/shell/updates/stable/check.ts';
import { updatesFolder } from '../../app/shell/updates/stable/feed-check.ts';
import { createPlatformUpdater } from '../../app/shell/updates/stable/platform-updater.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns, timed } from '../measuring/samples.ts';
import { withStandIn } from '../with-stand-in.ts';

const MEGABYTE = 1024 * 1024;
const ROUNDS = 5;
/**
 * The version must be lower than the 2.0.0 that release publishes, so that the check has an update
 * to offer.
 */
const TARGET = { currentVersion: '1.0.0', channel: 'stable', platform: 'win32', arch: 'x64' } as const;

export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => {
    // The small download must come first. The peak is that of the whole process and never falls,
    // so after 200 MB the figure for 50 MB could not be told apart.
    const small = await release(standIn, 50);
    await small.ours();
    const smallPeak = peakMegabytes();
    const large = await release(standIn, 200);
    await large.ours();
    // Read before the timed rounds, as the bare stream and the repeated downloads could raise the
    // peak further.
    const largePeak = peakMegabytes();
    const [value, bare] = await mediansInTurns(ROUNDS, large.ours, large.bare);
    return [
      {
        name: 'download and verification of 200 MB',
        unit: 'ms',
        value,
        reference: { name: 'a bare stream through both hashes', value: bare },
        aim: { times: 1.3 },
      },
      {
        name: 'peak memory with 200 MB',
        unit: 'MB',
        value: largePeak,
        reference: { name: 'with 50 MB', value: smallPeak },
        aim: { times: 1.3 },
      },
    ];
  });
}

/** Publishes a release of this size, and gives the two ways to time its download. */
async function release(standIn: StandInControl, megabytes: number) {
  await standIn.publishApp({ version: '2.0.0', size: megabytes * MEGABYTE });
  const paths = { home: homedir(), applicationData: homedir(), downloads: homedir() };
  const application = { version: TARGET.currentVersion, executable: '', paths, relaunch() {} };
  const backend = createPlatformUpdater({ platform: 'win32', application, quit() {}, log: recordingLogger() });
  // The check runs once, outside the timing, and both ways of downloading then use the update it
  // found. It is given up after a minute.
  const update = (await checkStableChannel(TARGET, backend, AbortSignal.timeout(60_000))).update!;
  const timeAndRemove = async (download: () => Promise<string>) => {
    let path = '';
    // The path is known only once the download is done, so it is handed out of the timed function
    // through the variable.
    const ms = await timed(async () => (path = await download()));
    if ((await stat(path)).size !== update.artifact.size)
      throw new Error('The download is not whole, so its time says nothing.');
    // Looking at the size and removing the file are not timed. The removal lets the next round
    // start without the file and keeps the disk from filling with copies of 200 MB.
    await rm(path);
    return ms;
  };
  return {
    ours: () => timeAndRemove(() => backend.downloadUpdate(update, () => {})),
    bare: () => timeAndRemove(() => bareStream(new URL(update.source.url, updatesFolder))),
  };
}

async function bareStream(address: URL): Promise<string> {
  const path = join(homedir(), 'bare-download');
  const hashes = [createHash('sha256'), createHash('sha512')];
  await new Promise((resolve, reject) => {
    get({ ...standInRoute(address), path: address.pathname }, (reply) => {
      pipeline(reply, createWriteStream(path)).then(resolve, reject);
      // The listeners are added in the same turn as the pipeline, before any data flows, so both
      // hashes see the file from its first byte.
      for (const hash of hashes) reply.on('data', (piece) => hash.update(piece));
    }).on('error', reject);
  });
  // The digests are thrown away: they are made only so that finishing the hashes counts in the
  // time.
  for (const hash of hashes) hash.digest();
  return path;
}

function peakMegabytes(): number {
  // Node gives maxRSS in kilobytes, so 204,800 becomes 200 MB.
  return process.resourceUsage().maxRSS / 1024;
}

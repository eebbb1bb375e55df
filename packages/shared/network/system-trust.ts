/** Trust in whom the system trusts. A VPN or a virus scanner may answer in everybody's place, by certificates of its own. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { SingleFlight } from '../async/single-flight.ts';
import { codesOf } from '../errors.ts';

const PRINT_LIST = `
  const { getCACertificates } = process.getBuiltinModule('node:tls');
  console.log(JSON.stringify([...new Set([...getCACertificates(), ...getCACertificates('system')])]));`;
const LIMITS = { timeout: 5 * 60_000, maxBuffer: 64 * 1024 * 1024, windowsHide: true };
/**
 * A list counts as new for ten times as long as it took to read, within these bounds: behind a hotel's sign-in page, the
 * app asks all day, and a reading during which the computer slept seems to have taken hours.
 */
const [LEAST_FRESH_MS, MOST_FRESH_MS] = [30_000, 400_000];

let freshUntil = 0;
const reading = new SingleFlight<void>();

/** Whether a certificate was refused because this process doesn't know who issued it. */
export function isOfUnknownIssuer(failure: unknown): boolean {
  return codesOf(failure).some((code) => /SELF_SIGNED_CERT|UNABLE_TO_(GET_ISSUER|VERIFY_LEAF)/.test(code));
}

/**
 * Whether to connect again after a failure: an issuer was unknown, and by now whom the system trusts is trusted here too.
 * Whoever was refused has received nothing.
 */
export async function learnIssuer(failure: unknown): Promise<boolean> {
  if (!isOfUnknownIssuer(failure)) return false;
  if (performance.now() > freshUntil) await reading.run(trustAsSystem);
  return true;
}

/**
 * Asks while a person waits. They may have installed a certificate since the list was read. On a company's Mac, reading it
 * takes up to 40 seconds, so the first request may end before that.
 */
export async function askWithNewTrust<Reply>(ask: () => Promise<Reply>): Promise<Reply> {
  freshUntil = 0;
  return ask().catch(async (failure) => {
    if (!reading.current) throw failure;
    await reading.current;
    return ask();
  });
}

/** The list is read by a process of its own, since this one would answer nobody meanwhile. */
async function trustAsSystem(): Promise<void> {
  const began = performance.now();
  try {
    const { stdout } = await promisify(execFile)(process.execPath, ['-e', PRINT_LIST], LIMITS);
    process.getBuiltinModule('node:tls').setDefaultCACertificates(JSON.parse(stdout));
  } catch {
    // Whoever was refused stays so.
  }
  const now = performance.now();
  freshUntil = now + Math.min(Math.max(LEAST_FRESH_MS, 10 * (now - began)), MOST_FRESH_MS);
}

/** What it costs, every half minute while phone access is on, to list the owner's own chats. Linux only. */
import { appendFileSync, mkdirSync, readFileSync, realpathSync } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { withCodexReader } from '@tarrowind/core/agent/cli/probes/codex-reader.ts';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { withCursorAgent } from '@tarrowind/core/devices/phone-access/existing-tasks/cursor.ts';
import { TaskListing } from '@tarrowind/core/devices/phone-access/existing-tasks/listing.ts';
import { createLogger } from '@tarrowind/shared/logging/logger.ts';
import { AgentHome } from '@tarrowind/stand-ins/agents/agent-home.ts';
import { layOutChat } from '@tarrowind/stand-ins/agents/homes/own-chats.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns } from '../measuring/samples.ts';

/**
 * Refreshing a listing of chats is weighed against the least work that could do the same: looking
 * at the files, parsing the recent ones, starting the two agents' programs. The chats are laid out
 * once, and all measurements share them. Two listings are refreshed beforehand and kept for the
 * unchanged cases, while the first-listing case makes a new one for each run. Each pair of jobs
 * takes turns, and what counts is processor time, not time on the clock.
 */
const ROUNDS = 7;
const [RECENT, OLD] = [100, 1900];
const CODEX = join(AGENTS_FOLDER, 'codex');
const CURSOR = join(AGENTS_FOLDER, 'cursor-agent');
/** With these a transcript has about 500 KB, nearly the most that is read of one. */
const TOOL_RESULTS = `${JSON.stringify({ type: 'progress', data: 'a line\n'.repeat(250) })}\n`.repeat(250);

export async function measure(): Promise<Figure[]> {
  if (process.platform !== 'linux') return [];
  // An inherited CODEX_HOME would lead Codex away from the .codex folder in the home, where the
  // chats are laid out.
  delete process.env.CODEX_HOME;
  const { workspaces, transcripts } = layOut();
  const list = async (listing: TaskListing, codex: string | null) => {
    const { length } = await listing.refresh(workspaces, codex);
    // Both listings must give exactly 100, even the one that covers three agents with 100 recent
    // chats each. Any other length would mean that a different amount of work was measured.
    if (length !== RECENT) throw new Error(`${length} chats were listed.`);
  };
  const lookAtAll = async () => {
    // Many transcripts share a folder, so the set has each folder read once.
    for (const folder of new Set(transcripts.map((path) => dirname(path)))) {
      await Promise.all((await readdir(folder)).map((name) => lstat(join(folder, name))));
    }
  };
  const parseRecent = async () => {
    await lookAtAll();
    // The recent transcripts come first in the array, as layOut builds it.
    for (const path of transcripts.slice(0, RECENT)) {
      // Without trimEnd the final line break would leave an empty last piece, on which JSON.parse
      // throws.
      for (const line of (await readFile(path, 'utf8')).trimEnd().split('\n')) JSON.parse(line);
    }
  };
  const greetBoth = async () => {
    await withCodexReader({ executable: CODEX }, async () => {});
    await withCursorAgent({ executable: CURSOR, cwd: homedir() }, async () => {});
  };
  const [claudeOnly, allThree] = [newListing(false), newListing(true)];
  // This first refresh is not measured. It gives both listings their earlier state, so that the
  // later figures show a repeated refresh.
  await Promise.all([list(claudeOnly, null), list(allThree, CODEX)]);

  const look = `a look at ${RECENT + OLD} files`;
  return [
    await figure(
      ["Claude Code's chats, first listing", () => list(newListing(false), null)],
      [`${look}, and parsing ${RECENT}`, parseRecent],
    ),
    await figure(["Claude Code's chats, unchanged", () => list(claudeOnly, null)], [look, lookAtAll]),
    await figure(
      ["all three agents' chats, with their stand-ins' processes", () => list(allThree, CODEX)],
      [`${look}, and starting Codex and Cursor`, () => lookAtAll().then(greetBoth)],
    ),
  ];
}

type Job = [name: string, work: () => Promise<void>];

async function figure([what, ours]: Job, [name, work]: Job): Promise<Figure> {
  const [value, reference] = await mediansInTurns(
    ROUNDS,
    () => processorMs(ours),
    () => processorMs(work),
  );
  const aim = { times: 2 };
  return { name: `processor time: ${what}`, unit: 'ms', value, reference: { name, value: reference }, aim };
}

/** Of this process and of the children that it started. A child counts once it has ended. */
async function processorMs(work: () => Promise<void>): Promise<number> {
  const soFar = () => {
    const { user, system } = process.cpuUsage();
    // The program's name stands in parentheses and may hold spaces, so fields are counted after
    // the last one. What follows begins with field 3, which makes indexes 13 and 14 fields 16 and
    // 17: user and system time of the children waited for.
    const childTicks = readFileSync('/proc/self/stat', 'utf8').split(') ').at(-1)!.split(' ').slice(13, 15);
    // cpuUsage gives microseconds, and a tick is taken as 10 ms: 1,500 microseconds and 3 ticks
    // make 31.5 ms.
    return (user + system) / 1000 + (Number(childTicks[0]) + Number(childTicks[1])) * 10;
  };
  const before = soFar();
  await work();
  // A child's time reaches the parent's counters only after its end. Without this wait it would be
  // missing here and fall into the next measurement.
  while (process.getActiveResourcesInfo().includes('ProcessWrap')) await sleep(10);
  return soFar() - before;
}

/**
 * Cursor is switched on or off here for the listing's whole life, whereas Codex depends on the
 * executable given to each refresh. So false together with null leaves Claude Code alone.
 */
function newListing(withCursor: boolean): TaskListing {
  return new TaskListing({
    log: createLogger(),
    secrets: memoryVault(),
    now: Date.now,
    hostId: () => 'bench',
    ownedIds: () => new Set(),
    post: async () => ({}),
    isPrivate: async () => false,
    cursorOffered: () => withCursor,
    executable: async () => CODEX,
    claude: async () => ({ executable: null, signedIn: false }),
    cursor: async () => ({ executable: CURSOR, signedIn: true }),
  });
}

/** Four folders, with 100 recent chats of each agent and many old ones of Claude Code. */
function layOut() {
  // The roots are built on the home's resolved path, so they contain no symbolic link.
  const workspaces = ['a', 'b', 'c', 'd'].map((id) => ({ id, projectId: id, root: join(realpathSync(homedir()), id) }));
  for (const { root } of workspaces) mkdirSync(root);
  const transcripts = Array.from({ length: RECENT + OLD }, (_, index) => {
    // The remainder deals the chats out evenly: indexes 0, 4 and 8 go to folder a, and each folder
    // gets 25 recent and 475 old ones. The old ones lie about 69 days back.
    const chat = { cwd: workspaces[index % workspaces.length]!.root, minutesAgo: index < RECENT ? 5 : 100_000 };
    const { transcript } = layOutChat(AgentHome.at('.claude'), chat);
    // Only recent chats get the bulky tool results and counterparts for Codex and Cursor.
    if (index < RECENT) {
      appendFileSync(transcript, TOOL_RESULTS);
      for (const folder of ['.codex', '.cursor']) layOutChat(AgentHome.at(folder), chat);
    }
    return transcript;
  });
  return { workspaces, transcripts };
}

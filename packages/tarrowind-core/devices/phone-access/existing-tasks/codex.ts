/** Codex's threads, as its app server tells them. */
import { isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { CodexRequestError, type CodexThreadReader, withCodexReader } from '../../../agent/cli/probes/codex-reader.ts';
import { type Message, recordsOf } from '../../../agent/cli/sessions/lines.ts';
import { type ListingScope, MAX_TASKS, TaskQuota } from './choose.ts';
import type { ExistingTask, FoundTask, Verification } from './existing-task.ts';
import { folderInside } from './folders.ts';
import { firstLine, latestMessage } from './texts.ts';

/**
 * Four full pages of 25 make 100, which is `MAX_TASKS`. If Codex sends shorter pages, this limit
 * ends the listing sooner.
 */
const MAX_PAGES = 4;
const PAGE_SIZE = 25;
/** A turn that has been silent for longer may be one whose program died. */
const WORKING_MS = 15 * 60 * 1000;

interface Thread {
  id: string;
  /**
   * In milliseconds, already converted by `timeOf`.
   */
  updatedAt: number;
  /**
   * Unchecked, as Codex sent it; the folder matching has to cope with any value.
   */
  cwd: unknown;
  /**
   * Empty when neither name nor preview has text; the quota then puts in a title for nameless
   * tasks.
   */
  title: string;
  /** Neither a passing thread nor that of a sub-agent. */
  isOwners: boolean;
}

/**
 * One reader serves the whole listing, and the quota takes threads in the order Codex gave them,
 * so later ones are left out when it is full.
 */
export function discoverCodexTasks(executable: string, scope: ListingScope): Promise<FoundTask[]> {
  return withCodexReader({ executable, signal: scope.signal }, async (reader) => {
    const quota = new TaskQuota('codex', scope);
    for (const thread of await recentThreads(reader, quota)) {
      const place = thread.isOwners && (await quota.placeFor(thread.id, thread.cwd));
      // Each thread's turn costs a request, so it is asked for only once the thread has a place.
      const turns = place && (await readCodexTurns(reader, thread.id, 1));
      if (!place || !turns) continue;
      // A thread without turns gets an empty one, which is not active and so counts as idle.
      const [turn = {}] = turns;
      const reply = recordsOf(turn.items).findLast(({ type, text }) => type === 'agentMessage' && isFilled(text));
      quota.take(place, {
        title: thread.title,
        status: codexThreadActivity(turn, scope.now - thread.updatedAt),
        latest_message: latestMessage(reply?.text),
        activeAt: Math.max(thread.updatedAt, timeOf(turn.completedAt) ?? 0),
      });
    }
    return quota.found();
  });
}

export function verifyCodexThread(executable: string, threadId: string, root: string): Promise<Verification> {
  return withCodexReader<Verification>({ executable }, async (reader) => {
    const reply = await reader.request('thread/read', { threadId, includeTurns: false }).catch(unlessRejected);
    const thread = threadOf(reply?.thread);
    // A reply about another thread, a passing or sub-agent's thread and a folder outside the root
    // all end as missing.
    const cwd = thread?.id === threadId && thread.isOwners && (await folderInside(thread.cwd, root));
    const turns = cwd && (await readCodexTurns(reader, threadId, 1));
    if (!thread || !cwd || !turns) return { ok: false, reason: 'missing' };
    // Only idle will do: a turn in progress that has been silent for 20 minutes is "unknown" and
    // is refused as working.
    const isIdle = codexThreadActivity(turns[0] ?? {}, Date.now() - thread.updatedAt) === 'idle';
    return isIdle ? { ok: true, cwd } : { ok: false, reason: 'working' };
  });
}

/** Newest first; nothing when Codex refuses to tell them. */
export async function readCodexTurns(reader: CodexThreadReader, threadId: string, limit: number) {
  const reply = await reader.request('thread/turns/list', { threadId, limit, itemsView: 'full' }).catch(unlessRejected);
  return reply && recordsOf(reply.data);
}

/** To another process than the one that runs it, Codex shows a running turn as interrupted, without an end. */
export function isActiveTurn({ status, startedAt, completedAt }: Message): boolean {
  return status === 'inProgress' || (status === 'interrupted' && !completedAt && timeOf(startedAt) !== undefined);
}

/**
 * After 10 silent minutes an active turn is working. After 20, one in progress is unknown, while
 * one shown as interrupted is taken at its word and is idle.
 */
function codexThreadActivity(turn: Message, silentMs: number): ExistingTask['status'] {
  if (!isActiveTurn(turn)) return 'idle';
  if (silentMs <= WORKING_MS) return 'working';
  return turn.status === 'inProgress' ? 'unknown' : 'idle';
}

async function recentThreads(reader: CodexThreadReader, quota: TaskQuota): Promise<Thread[]> {
  const recent: Thread[] = [];
  let room = MAX_TASKS;
  let next = {};
  for (let page = 0; page < MAX_PAGES && room > 0; page++) {
    const wanted = { limit: Math.min(PAGE_SIZE, room), sortKey: 'updated_at', useStateDbOnly: true, ...next };
    const { data, nextCursor } = await reader.request('thread/list', wanted);
    // Cut to the room left, in case Codex sends more than was asked for.
    const listed = Array.isArray(data) ? data.slice(0, room) : [];
    const threads = listed.flatMap((thread) => threadOf(thread) ?? []);
    const young = threads.filter(({ updatedAt }) => !quota.isTooOld(updatedAt));
    recent.push(...young);
    // The list is taken to run newest first, so one thread that is too old means that further
    // pages hold nothing of use.
    if (listed.length === 0 || young.length < threads.length || !isFilled(nextCursor)) break;
    // Entries that were unreadable count too: the room limits how many are looked at, not how many
    // are kept.
    room -= listed.length;
    next = { cursor: nextCursor };
  }
  return recent;
}

function threadOf(value: unknown): Thread | undefined {
  if (!isRecord(value)) return undefined;
  const { id, cwd, name, preview, ephemeral, parentThreadId, source } = value;
  const updatedAt = timeOf(value.updatedAt);
  if (typeof id !== 'string' || id === '' || id.length > 200 || updatedAt === undefined) return undefined;
  // The source need not be an object, and `in` throws on a plain string, so the record check has
  // to come first.
  const isSubAgent = Boolean(parentThreadId) || (isRecord(source) && 'subAgent' in source);
  const title = firstLine(name) || firstLine(preview);
  return { id, updatedAt, cwd, title, isOwners: ephemeral !== true && !isSubAgent };
}

/** Codex counts in seconds. */
function timeOf(seconds: unknown): number | undefined {
  // The upper bound turns away values already in milliseconds: 1,700,000,000 becomes
  // 1,700,000,000,000, but that number as input gives undefined.
  return typeof seconds === 'number' && seconds > 0 && seconds < 1e11 ? seconds * 1000 : undefined;
}

/**
 * For `catch`: a refusal by Codex becomes undefined, and any other failure is thrown on, so that
 * it isn't mistaken for a missing thread.
 */
function unlessRejected(failure: unknown): undefined {
  if (!(failure instanceof CodexRequestError)) throw failure;
  return undefined;
}

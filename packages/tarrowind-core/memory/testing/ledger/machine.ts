/** One computer of a history: its files, and an app with the real coordinator that can die at any moment. */
import { existsSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { readAllPlans, readHostMemory } from '../../agents/read-agents.ts';
import type { MemorySyncCoordinator } from '../../coordinator/coordinator.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { readSkills } from '../../skills/read-skills.ts';
import { MEMORY_FOLDER, type TestComputer } from '../sync-scene.ts';
import { coordinatorOf } from '../test-coordinator.ts';

const AGENT_FOLDERS = [MEMORY_FOLDER, '.codex', '.claude/skills', '.agents/skills', 'shop/.cursor/plans'];

export class Machine {
  readonly name: string;
  readonly computer: TestComputer;
  log = recordingLogger();
  account = { projectId: '' };
  app: MemorySyncCoordinator;
  /** Of the passes since it was last emptied. */
  reports: FerylSyncReport[] = [];
  /** The bodies of its requests since it was last emptied. */
  sent: string[] = [];
  /** The documents that its passes have archived since it was last emptied, each with the place of that pass's report. */
  archived: [id: string, report: number][] = [];
  #holdsLease = false;
  /** Runs once, before its next write goes out. */
  beforeWrite: (() => Promise<unknown>) | undefined;
  /** How many more effects on the disk, requests and replies it lives to see. */
  moments = Number.POSITIVE_INFINITY;
  /** A reply was lost, or it died: what it made on the service may be unknown to it. */
  hasLostTrack = false;

  constructor(name: string, computer: TestComputer) {
    this.name = name;
    this.computer = computer;
    const request = computer.api.request;
    computer.api.request = async <Reply>(...[method, path, body, options]: Parameters<typeof request>) => {
      this.liveAMoment();
      const happen = path === '/feryl/documents' && this.beforeWrite;
      if (happen) {
        this.beforeWrite = undefined;
        await happen();
      }
      if (path === '/feryl/lease') this.#holdsLease = false;
      // The user's own archivings need no lease.
      const archives = this.#holdsLease ? /^\/documents\/(.*)\/status$/.exec(path)?.[1] : undefined;
      if (archives) this.archived.push([archives, this.reports.length]);
      if (body) this.sent.push(`${path} ${JSON.stringify(body)}`);
      const reply = await request<Reply>(method, path, body, options);
      if (path === '/feryl/lease') this.#holdsLease = fieldsOf(reply).acquired === true;
      this.liveAMoment();
      return reply;
    };
    this.app = this.#newApp();
  }

  /** From its death on everything that it tries fails, so no `catch` or `finally` can tidy up. */
  liveAMoment(): void {
    if (--this.moments < 0) throw new Error('The process was killed.');
  }

  /** What a dead app leaves is another process's: the owner of its lock is gone, or has not been heard of for long. */
  async restart(): Promise<void> {
    await this.app.stop();
    this.hasLostTrack = true;
    // Nobody has heard why.
    this.archived = [];
    this.#holdsLease = false;
    this.moments = Number.POSITIVE_INFINITY;
    const lock = join(this.computer.ferylRoot, '.vextal/feryl-agents.lock');
    if (existsSync(lock)) {
      const owner = join(lock, 'owner.json');
      if (existsSync(owner)) writeFileSync(owner, JSON.stringify({ pid: 0, at: Date.now() }));
      utimesSync(lock, 0, 0);
    }
    this.app = this.#newApp();
  }

  /** Its folder belongs to that project from now on. */
  joins(projectId: string): void {
    this.computer.projectId = projectId;
    this.account.projectId = projectId;
  }

  /** By their path below the home. */
  agentFiles(): Record<string, string> {
    const folders = AGENT_FOLDERS.filter((folder) => existsSync(this.path(folder)));
    const named = (folder: string) =>
      Object.entries(readFiles(this.path(folder))).map(([name, text]) => [join(folder, name), text]);
    return Object.fromEntries(folders.flatMap(named));
  }

  /** The files of the checkout in which other agents read, by their path. */
  instructions(): [name: string, text: string][] {
    return Object.entries(readFiles(this.computer.ferylRoot, /^\.git\/|^\.cursor\/plans\/|feryl-agents/));
  }

  async items(): Promise<HostItem[]> {
    const { home, ferylRoot: root } = this.computer;
    const memories = await Promise.all(
      (['claude', 'codex'] as const).map((host) => readHostMemory(host, { home, root })),
    );
    return [...memories, ...(await readAllPlans(home, root)), await readSkills(home, root)].flatMap(
      ({ items }) => items,
    );
  }

  path(name: string): string {
    return join(this.computer.home, name);
  }

  remove(name: string): void {
    rmSync(this.path(name), { force: true });
  }

  #newApp(): MemorySyncCoordinator {
    const { coordinator, reports, log, account } = coordinatorOf(this.computer);
    Object.assign(this, { reports, log, account });
    return coordinator;
  }
}

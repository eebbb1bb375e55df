/** A stand-in service with an enrolled project, and computers that sync with it. */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { onTestFinished } from 'vitest';
import type { ApiClient } from '../../engine/api/client.ts';
import { memorySyncQuotas } from '../consolidation/edition-limits.ts';
import type { MemorySyncState } from '../store/state.ts';
import { readMemorySyncState, updateMemorySyncState } from '../store/state-file.ts';
import { type MemorySyncRunOptions, runMemorySync } from '../sync/run.ts';
import { patientClient } from './patient-client.ts';

export const projectId = demo.projects[0].id;

/** The label "custom" gives a memory the same item key on every computer. */
export const MEMORY_FOLDER = 'claude-memory';

export class SyncScene {
  readonly standIn: StandInControl;
  readonly accessToken: string;
  /** The enrolled one. */
  projectId: string = projectId;

  constructor(standIn: StandInControl, accessToken: string) {
    this.standIn = standIn;
    this.accessToken = accessToken;
  }

  static async start(): Promise<SyncScene> {
    const standIn = await startStandIn();
    const scene = new SyncScene(standIn, (await standIn.grant()).access_token);
    await scene.enrol();
    return scene;
  }

  async enrol(
    status: { active?: boolean; writes?: number; resets_at?: string; project_id?: string } = {},
  ): Promise<void> {
    const feryl = { enrolled: true, active: true, project_id: this.projectId, ...status };
    this.projectId = feryl.project_id;
    await this.standIn.update('accounts', demo.accountId, { feryl });
  }

  /** All that the enrolled one held is gone. */
  async replaceProject(id: string): Promise<void> {
    for (const table of ['documents', 'suppressions', 'suggestions'] as const) {
      const rows = await this.standIn.read(table, { project_id: this.projectId });
      await Promise.all(rows.map((row) => this.standIn.remove(table, row.id)));
    }
    await this.enrol({ project_id: id });
  }

  /** Few texts fill the edition then, until the test has finished. */
  async leaveRoomFor(room: { files: number; plans: number }): Promise<void> {
    const usual = { ...memorySyncQuotas };
    onTestFinished(() => void Object.assign(memorySyncQuotas, usual));
    const { files: memory, plans: plan, skills: skill } = Object.assign(memorySyncQuotas, room);
    await this.standIn.switches({ ferylRoom: { memory, plan, skill } });
  }

  /** With an empty home and a checkout that holds neither plans nor skills. */
  computer(home = temporaryFolder()): TestComputer {
    const computer = new TestComputer(home, patientClient(this.accessToken));
    for (const folder of ['.cursor', '.claude', '.agents'])
      rmSync(join(computer.ferylRoot, folder), { recursive: true });
    computer.write('.claude/settings.json', JSON.stringify({ autoMemoryDirectory: `~/${MEMORY_FOLDER}` }));
    return computer;
  }

  /** What memory sync made, archived or not. */
  async documents(where: { kind?: MemorySyncRow['kind']; status?: string } = {}) {
    return this.standIn.read('documents', { source: 'sync', ...where });
  }

  async liveTexts(kind: MemorySyncRow['kind'] = 'memory'): Promise<string[]> {
    return (await this.documents({ kind, status: 'active' })).map(({ body }) => body.trim()).sort();
  }

  /** The requests that would change a document which the work makes. */
  async changesDuring(work: () => Promise<unknown>): Promise<string[]> {
    await this.standIn.clearRequests();
    await work();
    const requests = await this.standIn.requests();
    const changes = requests.filter(({ method, path }) => method !== 'GET' && path.includes('/documents'));
    return changes.map(({ path, body }) => `${path} ${JSON.stringify(body)}`);
  }

  /** Those of two more passes on each computer. Once all have come to rest, there are none. */
  changesAtRest(...computers: TestComputer[]): Promise<string[]> {
    return this.changesDuring(async () => {
      for (const computer of [...computers, ...computers]) await computer.sync();
    });
  }
}

export class TestComputer {
  readonly home: string;
  readonly api: ApiClient;
  projectId: string = projectId;
  readonly log = recordingLogger();
  ferylRoot: string;
  /** Added to the real time, for its passes and its files. */
  minutesAhead = 0;

  constructor(home: string, api: ApiClient) {
    this.home = home;
    this.api = api;
    this.ferylRoot = join(home, 'shop');
    writeWorkspace(this.ferylRoot);
  }

  now = () => Date.now() + this.minutesAhead * 60_000;

  /** A manual pass, unless the options say otherwise. */
  sync(options: Partial<MemorySyncRunOptions> = {}): Promise<FerylSyncReport> {
    const { log, api, home, ferylRoot, projectId, now } = this;
    const usual = { trigger: 'manual', clientVersion: '1.2.3' } as const;
    return runMemorySync({ log, api, home, ferylRoot, projectId, now, ...usual, ...options });
  }

  auto(): Promise<FerylSyncReport> {
    return this.sync({ trigger: 'auto' });
  }

  /** Below the home. */
  write(name: string, text: string, minutesAgo = 0): void {
    const path = join(this.home, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    const time = new Date(this.now() - minutesAgo * 60_000);
    utimesSync(path, time, time);
  }

  /** A topic file of Claude Code. Gives its item key. */
  remember(name: string, text: string, minutesAgo = 0): string {
    this.write(`${MEMORY_FOLDER}/${name}.md`, text, minutesAgo);
    return `claude:memory:custom/${name}.md`;
  }

  plan(name: string, text: string, minutesAgo = 0): void {
    this.write(`shop/.cursor/plans/${name}.plan.md`, text, minutesAgo);
  }

  skill(folder: string, name: string, text: string, minutesAgo = 0): void {
    this.write(`${folder}/${name}/SKILL.md`, `---\nname: ${name}\ndescription: A skill.\n---\n${text}`, minutesAgo);
  }

  choose(change: (state: MemorySyncState) => unknown): Promise<unknown> {
    return updateMemorySyncState(this, change);
  }

  pick(itemKey: string, pick: 'include' | 'exclude'): Promise<unknown> {
    return this.choose((state) => Object.assign(state.items, { [itemKey]: pick }));
  }

  state(): Promise<MemorySyncState> {
    return readMemorySyncState(this);
  }
}

/** @example outcomes(report.notes) // ['created', 'waiting upload_gap'] */
export function outcomes(rows: readonly { state: string; reason?: string }[]): string[] {
  return rows.map(({ state, reason }) => (reason ? `${state} ${reason}` : state));
}

/** A text that is like no other. */
export function fact(number: number | string): string {
  return `fact${number} holds${number} always${number}`;
}

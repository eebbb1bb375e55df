import { join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { AgentPreviewState } from '../../windows/bridge/areas/agent.ts';

/** Whether the user wants local agents and paired devices. A change counts from the next start on. */
export class AgentPreviewSwitch {
  readonly #file: string;
  readonly #operations = new SerialQueue();
  #active = false;

  constructor(directory: string) {
    this.#file = join(directory, 'native-agent-preview.json');
  }

  /** The choice that holds for this run. */
  get active(): boolean {
    return this.#active;
  }

  /** Called once, before the engine starts. Never fails. */
  async activate(): Promise<void> {
    this.#active = (await this.read()).enabled;
  }

  read(): Promise<AgentPreviewState> {
    return this.#operations.run(async () => {
      const saved = await readJsonFile(this.#file);
      return this.#stateOf(isRecord(saved) && saved.schemaVersion === 1 && saved.enabled === true);
    });
  }

  write(enabled: boolean): Promise<AgentPreviewState> {
    return this.#operations.run(async () => {
      await replaceFile(this.#file, JSON.stringify({ schemaVersion: 1, enabled }));
      return this.#stateOf(enabled);
    });
  }

  #stateOf(enabled: boolean): AgentPreviewState {
    return { enabled, active: this.#active, restartRequired: enabled !== this.#active };
  }
}

import { signal } from '@preact/signals';
import type { SetupBridge } from '../../bridge/contracts.ts';
import type { SetupAction, SetupProgress } from '../../bridge/records/setup.ts';

/** The progress as the shell last told it. The window never moves a step by itself. */
export class SavedProgress {
  readonly state = signal<SetupProgress>();
  readonly #bridge: SetupBridge;

  constructor(bridge: SetupBridge) {
    this.#bridge = bridge;
  }

  get shownStep(): 'agents' | 'projects' | 'review' | undefined {
    const step = this.state.value?.step;
    if (step === 'welcome') return 'agents';
    return step === 'complete' ? 'review' : step;
  }

  async send(action: SetupAction): Promise<void> {
    this.state.value = await this.#bridge.updateSetupProgress(action);
  }

  async reload(): Promise<void> {
    this.state.value = await this.#bridge.getSetupProgress();
  }
}

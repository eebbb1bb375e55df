/** This computer's choice whether the agent preview is on. It takes effect at the app's next start. */
import { signal } from '@preact/signals';
import { bridge } from '../../manager/frame/bridge.ts';
import type { AgentPreviewState } from '../../windows/bridge/areas/agent.ts';

/** Undefined until the first read has ended, null after one that failed. */
export const preview = signal<AgentPreviewState | null | undefined>();
/** Stands in place of the status until the next attempt. */
export const previewFailure = signal('');
export const previewBusy = signal(false);

export async function loadPreview(): Promise<void> {
  preview.value = await bridge.nativeAgent.preview().catch(() => null);
  if (preview.value) return;
  previewFailure.value = 'Couldn’t read the preview setting. Quit and reopen Tarrowind to try again.';
}

export async function savePreview(enabled: boolean): Promise<void> {
  previewBusy.value = true;
  previewFailure.value = '';
  try {
    preview.value = await bridge.nativeAgent.setPreview(enabled);
  } catch {
    previewFailure.value = 'Couldn’t save this choice. Try again.';
  }
  previewBusy.value = false;
}

export async function restartForPreview(): Promise<void> {
  previewBusy.value = true;
  previewFailure.value = '';
  try {
    if ((await bridge.nativeAgent.restartPreview()).restarting) return;
    // The choice was taken back elsewhere, so there is nothing to restart for.
    await loadPreview();
  } catch {
    previewFailure.value = 'Couldn’t restart Tarrowind. Quit and reopen it to apply your choice.';
  }
  previewBusy.value = false;
}

export function previewStatus({ active, restartRequired }: AgentPreviewState): string {
  if (restartRequired) return 'Restart Tarrowind to apply this choice. Tasks running in Tarrowind will stop.';
  return active
    ? 'Enabled on this computer. A linked project, configured coding agent or model connection, and available Vextal server support are required before tasks can run.'
    : 'Off on this computer. Enabling the preview does not contact a model or start a task.';
}

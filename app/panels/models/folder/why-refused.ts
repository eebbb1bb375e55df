import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { root } from './folder-state.ts';

/**
 * The sentence for a refusal whose fallback blames what was typed. Without a code that need not be so: the folder's own
 * check knows of an outage. Never rejects.
 */
export async function whyRefused(failure: unknown, fallback: string): Promise<string> {
  const isExplained = TarrowindCopy.hostCode(failure) !== '';
  const folder = isExplained ? null : await bridge.nativeAgent.readiness(root.value).catch(() => null);
  return folder && folder.state !== 'ready' ? folder.message : TarrowindCopy.error(failure, { fallback });
}

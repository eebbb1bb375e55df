/*
 * Holds the ready-made connections that the model form can start from, and tells which of them a
 * given connection matches. Two small builders fill the table once, as the module loads, with
 * addresses from the shared build settings. The key list, the match and the help text are all read
 * from that table, so an entry added there reaches all three.
 */
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { localModelBases, providerBases } from '@tarrowind/shared/build-settings.ts';
import type { ModelProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';

interface Preset extends Pick<ModelEndpoint, 'name' | 'baseUrl' | 'protocol' | 'kind'> {
  /** A server on this computer: it needs no key, costs nothing and is reached by plain HTTP. */
  local: boolean;
}

/**
 * Built from `ModelProvider`, so that a provider added there fails to compile until `PRESETS` has
 * an entry for it.
 */
export type PresetKey = Exclude<ModelProvider, 'endpoint'> | 'lmstudio' | 'ollama';

export const PRESETS: Record<PresetKey, Preset> = {
  openai: provider('OpenAI API', 'openai-responses'),
  anthropic: provider('Anthropic API', 'anthropic-messages'),
  google: provider('Google Gemini API', 'google-gemini'),
  xai: provider('xAI API', 'openai-chat'),
  lmstudio: localServer('LM Studio', 'lmstudio'),
  ollama: localServer('Ollama', 'ollama'),
};

export const PRESET_KEYS = Object.keys(PRESETS) as PresetKey[];

/**
 * Address and format must both match exactly; name and kind don't count. An address with one more
 * slash at its end already gives undefined.
 */
export function presetOf({ baseUrl, protocol }: ModelEndpoint): PresetKey | undefined {
  return PRESET_KEYS.find((key) => PRESETS[key].baseUrl === baseUrl && PRESETS[key].protocol === protocol);
}

export function providerHelp(choice: PresetKey | 'custom'): string {
  if (choice === 'custom') {
    return 'Enter the full server address and matching API format. You can use a model server on this Mac, another computer, or a provider API.';
  }
  return PRESETS[choice].local
    ? 'Start the server in LM Studio or Ollama and load a model. This preset uses HTTP to reach a server on this Mac; it does not enable cloud forwarding. Review the connection, then check available models. Changing the address clears the preset’s HTTP permission. Confirm local-only inference only when cloud forwarding is disabled.'
    : 'Review the connection, set your API key in the protected window, then check available models. API usage is billed by the provider separately from a coding app subscription. Enter the model’s current rates below.';
}

function provider(name: string, protocol: Preset['protocol']): Preset {
  // The address is looked up by format, so two providers of the same format would get the same
  // address.
  return { name, baseUrl: providerBases[protocol], protocol, kind: 'provider', local: false };
}

function localServer(name: string, kind: 'lmstudio' | 'ollama'): Preset {
  // Both local servers speak the same format, so `presetOf` tells them apart by address alone.
  return { name, baseUrl: localModelBases[kind], protocol: 'openai-chat', kind, local: true };
}

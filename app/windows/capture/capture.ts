import { signal } from '@preact/signals';
import type { RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import type { RememberBridge } from '../bridge/contracts.ts';
import { noteNotSaved, noteOutcome } from '../copy/note-outcome.ts';
import { TarrowindCopy } from '../copy/tarrowind-copy.ts';
import { defaultScope, idsOf, scopesOf } from './scopes.ts';

const CLOSE_DELAY_MS = 1400;

interface Status {
  text: string;
  tone: 'muted' | 'ok' | 'danger';
}

/** What the quick-capture window shows and does. */
export class Capture {
  readonly note = signal('');
  readonly scopes = signal([defaultScope]);
  readonly scope = signal(defaultScope.value);
  readonly status = signal<Status>();
  readonly saving = signal(false);
  /** None of the user's accounts can take a note. */
  readonly unavailable = signal(false);
  readonly #bridge: RememberBridge;
  #closeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(bridge: RememberBridge) {
    this.#bridge = bridge;
  }

  /** Without a catalog the note can still go to the default account. */
  async loadScopes(): Promise<void> {
    const catalog = await this.#bridge.getCatalog().catch(() => undefined);
    if (!Array.isArray(catalog?.accounts)) return;
    const { scopes, chosen } = scopesOf(catalog);
    if (chosen) {
      this.scopes.value = scopes;
      this.scope.value = chosen.value;
    } else {
      this.unavailable.value = true;
      this.status.value = { text: catalog.ferylNotice ?? '', tone: 'muted' };
    }
  }

  /** Typing after a save begins another note: the window stays, and no longer says that its note is saved. */
  type(note: string): void {
    clearTimeout(this.#closeTimer);
    this.note.value = note;
    if (this.status.value?.tone === 'ok') this.status.value = undefined;
  }

  async save(): Promise<void> {
    const text = this.note.value.trim();
    if (!text || this.saving.value || this.unavailable.value) return;
    this.saving.value = true;
    this.status.value = { text: 'Saving…', tone: 'muted' };
    try {
      const result = await this.#bridge.save({ ...idsOf(this.scope.value), text });
      this.status.value = { text: sentenceFor(result), tone: result.ok ? 'ok' : 'danger' };
      // What was typed while the answer was on its way has not been saved, and must not be lost.
      if (result.ok && this.note.value.trim() === text) this.#finish();
    } catch (failure) {
      const sentence = TarrowindCopy.error(failure, noteNotSaved);
      this.status.value = { text: sentence, tone: 'danger' };
    } finally {
      this.saving.value = false;
    }
  }

  close(): void {
    void this.#bridge.close();
  }

  #finish(): void {
    this.note.value = '';
    this.#closeTimer = setTimeout(() => this.close(), CLOSE_DELAY_MS);
  }
}

function sentenceFor(result: RememberResult): string {
  if (result.ok && result.queued) return 'Saved locally — will sync when you’re signed in and online ✓';
  return noteOutcome(result, 'Your note wasn’t saved. Try again, or open Tarrowind for help.');
}

/** For those who ask every few seconds whether Claude Code or Cursor can be driven: one search and probe a minute. */
import { ageOf } from '@tarrowind/shared/age.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { findClaude, findCursorAgent, type SearchOptions } from '../discovery/find-programs.ts';
import { claudeAuthStatus, cursorAuthStatus, type ProbeOptions } from './sign-in-probes.ts';

export interface CachedCliStatus {
  executable: string | null;
  signedIn: boolean;
}

export interface StatusCacheOptions extends SearchOptions, ProbeOptions {
  ttlMs?: number;
}

class StatusCache {
  readonly #look: () => Promise<CachedCliStatus>;
  readonly #ttlMs: number;
  readonly #refresh = new SingleFlight<CachedCliStatus>();
  #kept: { status: CachedCliStatus; at: number } | undefined;

  constructor(find: typeof findClaude, probe: typeof claudeAuthStatus, options: StatusCacheOptions) {
    this.#ttlMs = options.ttlMs ?? 60_000;
    this.#look = async () => {
      const executable = await find(options);
      const state = executable && (await probe(executable, options));
      // A busy computer may be too slow for an answer. Until there is one, the same program's last one holds.
      if (state === 'unavailable' && this.#kept?.status.executable === executable) return this.#kept.status;
      return { executable, signedIn: state === 'ready' };
    };
  }

  async status(): Promise<CachedCliStatus> {
    if (this.#kept && ageOf(this.#kept.at) < this.#ttlMs) return this.#kept.status;
    return this.#refresh.run(async () => {
      const status = await this.#look();
      this.#kept = { status, at: Date.now() };
      return status;
    });
  }
}

export class ClaudeStatusCache extends StatusCache {
  constructor(options: StatusCacheOptions = {}) {
    super(findClaude, claudeAuthStatus, options);
  }
}

export class CursorStatusCache extends StatusCache {
  constructor(options: StatusCacheOptions = {}) {
    super(findCursorAgent, cursorAuthStatus, options);
  }
}

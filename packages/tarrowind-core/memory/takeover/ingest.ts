/** Hands a memory folder to the service, without its secrets: those stay in the archive and the backup. */
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { gatedFeatureMessage, isSyncTierAccount } from '../../engine/account/edition.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { MemoryIngestResult } from '../../engine/api/operations/memory-ingest.ts';
import { isScrap } from '../host-files/scraps.ts';
import { isModeRefusal } from '../store/service-refusals.ts';
import type { ClaudeMemoryFolder } from './memory-files.ts';

export type IngestOutcome = { ok: true; summary: string } | { ok: false; reason: string; sentence: Sentence };
export type Ingest = (folder: ClaudeMemoryFolder) => Promise<IngestOutcome>;

interface IngestTarget {
  api: ApiClient;
  accountId: string;
  /** Why nothing may be sent now, if so. It can change while the folders are taken over. */
  refusal(): Promise<Sentence | undefined>;
  cwd: string;
}

/** Whether a folder holds only headings and scraps, of which the service would make nothing. */
export function isBelowIngestThreshold({ indexRaw, satellites }: ClaudeMemoryFolder): boolean {
  const lines = indexRaw.split('\n').filter((line) => !line.trimStart().startsWith('#'));
  return [...lines, ...satellites.map(({ content }) => content)].every((text) => isScrap(text.trim()));
}

/** The memory goes to the account as a whole: a folder's name does not tell its project. */
export function createNativeMemoryIngest({ api, accountId, refusal, cwd }: IngestTarget): Ingest {
  return async ({ indexRaw, satellites }) => {
    const gated = (await isSyncTierAccount(api, accountId)) && gatedFeatureMessage('ingest_native');
    const refused = gated || (await refusal());
    if (refused) return { ok: false, reason: refused, sentence: refused };
    try {
      const body = {
        memory_index_md: redactSecrets(indexRaw).redacted,
        satellites: await mapWithRests(satellites, ({ name, content }) => ({
          name,
          content: redactSecrets(content).redacted,
        })),
        project_id: null,
        cwd,
      };
      const reply = await api.ingestNativeMemory(body, { accountId });
      if (!reply.skipped) return { ok: true, summary: summaryOf(reply) };
      return { ok: false, reason: reply.reason || 'skipped', sentence: UNEXPLAINED };
    } catch (error) {
      const sentence = isModeRefusal(error) ? error.sentence : UNEXPLAINED;
      return { ok: false, reason: errorMessage(error), sentence };
    }
  };
}

function summaryOf(reply: MemoryIngestResult): string {
  const { proposals_persisted, proposals_corroborated = 0, proposals_auto_activated = 0 } = reply;
  return `Ingested: ${proposals_persisted} new, ${proposals_corroborated} corroborated existing, ${proposals_auto_activated} auto-activated (from ${reply.entries_parsed} index entries, ${reply.proposals_built} candidates).`;
}

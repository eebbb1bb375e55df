/*
 * Checks the result file that a worker leaves behind and turns its documents into the list a
 * person can tick. The ticks come from the source's consent records, not from the scan.
 */
import { readFile } from 'node:fs/promises';
import { posix } from 'node:path';
import type { LocalDocumentCandidate, LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ScanDocument, ScanResult } from '../../scan-worker/records.ts';
import { isWorkspaceContract } from '../documents/eligible-document.ts';

export async function readScanResult(file: string): Promise<ScanResult> {
  const result: unknown = JSON.parse(await readFile(file, 'utf8'));
  const { components, functions, documents } = fieldsOf(result);
  const isList =
    Array.isArray(documents) && documents.every((entry) => isRecord(entry) && typeof entry.path === 'string');
  // Number.isFinite converts nothing, so a count given as the string "1" is refused just like a
  // missing one.
  if (!Number.isFinite(components) || !Number.isFinite(functions) || !isList) {
    throw new Failure(UNEXPLAINED, 'local scanner returned an invalid result');
  }
  return result as ScanResult;
}

/** Offers a scan's documents. One that was synced before and is gone stays in the list, so that it can be unticked. */
export function takeScannedDocuments(source: LocalSource, scanned: readonly ScanDocument[]): void {
  // The old list is replaced whole. A document without a consent record starts unticked.
  source.documents = scanned
    .filter(({ path }) => !isWorkspaceContract(path))
    .map((document) => ({ ...document, selected: source.consent[document.path]?.selected === true, missing: false }));
  for (const [path, consent] of Object.entries(source.consent)) {
    // Compared with the unfiltered scan: a workspace contract left out above still counts as
    // present and gets no placeholder.
    if (scanned.some((document) => document.path === path)) continue;
    consent.missing = true;
    source.documents.push(placeholder(path, consent.selected));
  }
}

function placeholder(path: string, selected: boolean): LocalDocumentCandidate {
  return {
    path,
    title: posix.basename(path),
    size: 0,
    preview: 'Previously selected; this file is currently missing locally.',
    is_rule: /(agents|claude)\.md$/i.test(path),
    component_slug: null,
    selected,
    missing: true,
  };
}

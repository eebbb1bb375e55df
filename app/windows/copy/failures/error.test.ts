/*
 * Checks which texts may reach a person as they are, which are swapped for a plainer sentence and
 * which give way to the fallback. Two tables feed raw messages to error, and smaller tests cover
 * updateError, hostCode and input without text. The last two tests take their sentences from the
 * shared catalogue and from the functions that the engine words its failures with, so a sentence
 * that is changed there and no longer recognised by error fails here.
 */
import { basename } from 'node:path';
import { dispatchedRecord } from '@tarrowind/core/agent/credit/call-state.ts';
import { creditStopMessage } from '@tarrowind/core/agent/credit/notices.ts';
import { LEGACY_FILES } from '@tarrowind/core/integrations/ide/antigravity/wiring/config-files.ts';
import { OWNED_PATHS, readerOf } from '@tarrowind/core/memory/delivery/owned-files.ts';
import { contextStageError } from '@tarrowind/shared/agent/context-failures.ts';
import { nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { fixedSentences } from '@tarrowind/shared/failures/catalogue.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { hostCodeMessages as codes } from '@tarrowind/shared/failures/host-code-messages.ts';
import {
  indexBehindLink,
  lockedIndex,
  openElsewhere,
  savedMeanwhile,
  unusableIndex,
} from '@tarrowind/shared/failures/memory.ts';
import { fileInTheWay, settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { documentsToReview } from '@tarrowind/shared/failures/projects.ts';
import { removalUnsupported } from '@tarrowind/shared/failures/removal.ts';
import {
  type ContextStage,
  contextStageLabels,
  inventoryFailureMessages,
} from '@tarrowind/shared/failures/task-context.ts';
import { betaServerRefused, noBetaInstaller } from '@tarrowind/shared/failures/updates.ts';
import { expect, test } from 'vitest';
import { error, hostCode, updateError } from './error.ts';

/**
 * No rule produces this text, so seeing it means that the message was not recognised.
 */
const fallback = 'Fallback.';
/**
 * Spelled out here and not imported, so a change to the wording that is accepted makes the rows
 * below fail.
 */
const retry =
  'This call will not be sent again. Running the task again makes a new call, and that new call is charged separately.';
const interrupted = 'This task was interrupted during a credit-funded model call.';
/**
 * Takes the count as text, so that rows can also try forms such as "02".
 */
const lost = (count: string) =>
  `The reply to ${count} model calls this task sent was lost before the task received it. Vextal still charged for them.`;
const unconfirmed =
  'Vextal has not confirmed the charge for one model call this task sent. The credit set aside for it stays unavailable until Vextal confirms or releases it.';
/**
 * Only the part in parentheses differs between the rows, so each of them tests what may stand
 * there.
 */
const context = (what: string) => `Task context could not be prepared (${what}). Refresh the project and try again.`;
/**
 * A sentence that error knows only when it stands alone: it survives the removal of an unknown
 * code, but not an "Error: " in front of it.
 */
const rateLimited = 'Hosted context is temporarily rate limited. Wait before trying again.';

// Each row has a name, a message and what is shown for it. A code counts only in capitals, in
// brackets and at the very end, where even a line break after it spoils it. A known code decides
// alone, whatever stands before it. An unknown one is cut off and the rest is judged, so the
// "NETWORK_BUSY" inside it is not taken for a sign of a network fault.
test.each([
  ['a known code, whatever stands before it', 'secret\npath [NATIVE_DEVICE_TIMED_OUT]', codes.NATIVE_DEVICE_TIMED_OUT],
  ['an unknown code, cut off first', `${rateLimited} [NATIVE_LATER]`, rateLimited],
  ['an unknown code, whose words do not count', 'No. [NATIVE_NETWORK_BUSY]', fallback],
  ['a code in lower case', `${rateLimited} [native_later]`, fallback],
  ['a code that is too long', `${rateLimited} [NATIVE_${'A'.repeat(81)}]`, fallback],
  ['a code that is not at the end', 'No. [NATIVE_READ_ONLY]\n', fallback],
  ['a device text behind a prefix', `Remote Error: ${codes.NATIVE_DEVICE_TIMED_OUT}`, codes.NATIVE_DEVICE_TIMED_OUT],
  ['a runtime text behind a prefix', `Error: ${codes.NATIVE_CLI_MODEL}`, codes.NATIVE_CLI_MODEL],
  ['one that a task words otherwise', `Error: ${codes.NATIVE_PROJECT_REQUIRED}`, codes.NATIVE_PROJECT_REQUIRED],
  ['a resolver text behind a prefix', `Error: ${rateLimited}`, fallback],
  ['a local task text behind anything', '/home/me: There is nothing to copy.', 'There is nothing to copy.'],
  [
    'a plan that expired',
    'Integration PLAN is missing or expired',
    'This preview has expired. Try again to prepare a fresh preview.',
  ],
  ['signs on two lines', 'plan\nexpired', fallback],
  ['signs in the wrong order', 'expired plan', fallback],
  [
    'a sign-in that timed out',
    'Sign-in timed out. Finish the browser step, then retry.',
    'Sign-in didn’t finish. Sign in again and complete the confirmation in your browser.',
  ],
  [
    'a catalog out of reach',
    'integration catalog download failed after retries — check your internet connection and try again',
    'Check your internet connection, then try again.',
  ],
  [
    'a missing picker',
    'Error: Install zenity to choose files and folders, then try again.',
    'Install zenity to choose files and folders, then try again.',
  ],
  ['a server error', 'HTTP 503', 'Check your internet connection, then try again.'],
  ['a refusal, which is no outage', 'POST /projects → 409: 500 projects at most', fallback],
  ['a full disk', 'Error: No space left on device (os error 28)', appFailures.diskFull],
  ['a disk that is only read', 'Error: Read-only file system (os error 30)', appFailures.notPermitted],
  ['"lock" inside a word', 'a block of clocks', fallback],
  ['a very long line', 'name 2 '.repeat(100_000), fallback],
])('%s', (_name, message, shown) => {
  expect(error(message, { fallback })).toBe(shown);
  // The same text has to give the same result when it arrives as the message of an Error.
  expect(error(new Error(message), { fallback })).toBe(shown);
});

// Rows come in near pairs, one accepted and one that differs in a detail: HTTP 503 against 302,
// "inventory_changed" in model admission against document read, four decimals against three, lost
// replies before unconfirmed charges against after them.
test.each([
  [context('document read'), true],
  ['Task context timed out (saved context). Refresh the project and try again.', true],
  [context('document read; HTTP 503'), true],
  [context('document read; HTTP 302'), false],
  [context('/home/me'), false],
  [context('model admission; HTTP 409; inventory_changed'), true],
  [context('document read; HTTP 409; inventory_changed'), false],
  [retry, true],
  [codes.NATIVE_CREDIT_MODE, true],
  [`The model provider did not complete this credit-funded call (HTTP 529). ${retry}`, true],
  [`The model provider did not complete this credit-funded call (HTTP 629). ${retry}`, false],
  [`${interrupted} Vextal charged $0.0123 for it. ${retry}`, true],
  [`${interrupted} Vextal charged $0.012 for it. ${retry}`, false],
  [`${interrupted} Vextal did not charge for it. ${retry}`, true],
  [`${lost('12')} ${unconfirmed} ${retry}`, true],
  [`${unconfirmed} ${retry}`, true],
  [`${unconfirmed} ${lost('12')} ${retry}`, false],
  [`${lost('12').replace('them', 'it')} ${retry}`, false],
  [`${lost('1')} ${retry}`, false],
  [`${lost('02')} ${retry}`, false],
  [`Visit my site. ${retry}`, false],
])('%s is shown as it came: %s', (message, isShown) => {
  // A row with false says only that the text was not shown unchanged, not what took its place.
  expect(error(message) === message).toBe(isShown);
});

// A known agent is called by its name and an unknown one "your agent". Without an agent the
// sentence speaks of Tarrowind or of another operation instead.
test.each([
  ['EBUSY', 'codex', 'Codex is busy. Wait a moment, then try again.'],
  ['EBUSY', undefined, 'Another operation is busy. Wait a moment, then try again.'],
  ['ENOENT', 'other', 'Tarrowind couldn’t find a required part of your agent. Open your agent once, then try again.'],
  ['ENOENT', undefined, 'Tarrowind couldn’t find a file it needs. Try again.'],
  ['Could not prepare a verified Cursor artifact', 'cursor', 'Couldn’t get the Vextal files for Cursor. Try again.'],
  ['odd', 'codex', 'The Vextal update didn’t finish. Try again.'],
])('an update that failed with %s in %s', (message, hostId, shown) => {
  expect(updateError(hostId, message)).toBe(shown);
});

test('there is always something to show', () => {
  // None of these holds a text to show, not even the object, whose message is a number. An empty
  // fallback does not count either, so the built-in sentence appears.
  for (const detail of [undefined, null, '', 7, { message: 7 }]) {
    expect(error(detail, { fallback: '' })).toBe('Tarrowind couldn’t finish this action. Try again.');
  }
});

test('a needed repair comes before a guess from the words, and after the app’s own sentence', () => {
  const code = 'RUNTIME_REPAIR_REQUIRED';
  // The words "included runtime" are no sentence of the app, so the code decides. The next check
  // passes the same code with a known sentence, and there the sentence wins.
  expect(error('included runtime', { code })).toBe('Tarrowind needs a quick repair before you can continue.');
  expect(error(rateLimited, { code })).toBe(rateLimited);
});

test('only a known code is told', () => {
  // An unknown code and a missing one both give the empty string, so a caller cannot tell them
  // apart.
  expect(['x [NATIVE_AGENT_BUSY]', 'x [NATIVE_LATER]', 'x'].map(hostCode)).toEqual(['NATIVE_AGENT_BUSY', '', '']);
});

test('each sentence of the catalogue reaches the person, whatever its words', () => {
  const sharedFiles = ['AGENTS.md', 'CLAUDE.md', ...OWNED_PATHS];
  // Sentences with blanks have to be filled in before they can be tested. One document and thirty
  // cover the singular and the plural, and each shared file is tried because its name and its
  // agent become part of the text.
  const written = [
    ...[1, 30].map((count) => documentsToReview.of({ count, files: count === 1 ? 'file' : 'files' })),
    ...sharedFiles.flatMap((path) => {
      // The sentence names the file without its folders, while the agent is found from the whole
      // path.
      const of = { file: basename(path), agent: readerOf(path) };
      return [lockedIndex, savedMeanwhile, indexBehindLink, ...Object.values(unusableIndex)].map((text) => text.of(of));
    }),
    ...[...sharedFiles, '.git/info/exclude'].map((path) => openElsewhere.of({ path })),
    ...LEGACY_FILES.map((path) => settingsInTheWay.of({ agent: 'Antigravity', file: basename(path) })),
    fileInTheWay.of({ agent: 'Cursor', file: 'vextal-plan.md' }),
    betaServerRefused.of({ status: 404 }),
    noBetaInstaller.of({ platform: 'win32', arch: 'arm64' }),
    removalUnsupported.of({ platform: 'freebsd' }),
  ];
  // The fallback is passed so that a sentence that is not recognised shows up as "Fallback." and
  // fails the comparison.
  for (const sentence of [...fixedSentences, ...written]) expect(error(sentence, { fallback })).toBe(sentence);
  // The sentence of a Failure is shown, and not its second text, "network busy".
  expect(error(new Failure(appFailures.diskFull, 'network busy'))).toBe(appFailures.diskFull);
  // UNEXPLAINED is the exception among the app's own sentences: it gives way to the fallback of
  // the caller.
  expect(error(UNEXPLAINED, { fallback })).toBe(fallback);
});

test('each sentence that the engine puts together for the end of a task reaches the person', () => {
  const refusals = Object.keys(inventoryFailureMessages).map((reason) => ({
    code: 'NATIVE_INVENTORY_FAILURE',
    reason,
  }));
  // A timeout, a failure without details, two plain statuses, and one 409 for each reason that has
  // a message of its own. Reasons added to inventoryFailureMessages are therefore covered without
  // a change here.
  const failures = [{ name: 'TimeoutError' }, {}, { status: 404 }, { status: 503 }].concat(
    refusals.map((refusal) => ({ ...refusal, status: 409 })),
  );
  const stages = Object.keys(contextStageLabels) as ContextStage[];
  // Each stage meets each failure, so a new stage label is tested with all of them at once.
  const ofContext = stages.flatMap((stage) =>
    failures.map((failure) => nativeErrorMessage(contextStageError(stage, failure))),
  );

  const states = ['dispatched', 'held', 'settled', 'released', 'refused', 'uncertain', 'unreadable'] as const;
  // Three kinds of stop with seven states of the record make 21 notices.
  const ofCredit = (['interrupted', 'cut_off', 'unconfirmed'] as const).flatMap((kind) =>
    states.map((state) => {
      const record = { ...dispatchedRecord('a', 'run'), state, chargedUsd: 12.5 };
      // The stop is about call "a", while a second record with the id "b" is in the same state, so
      // the notice is made from more than one call.
      return creditStopMessage({ kind, invocationId: 'a' }, [record, { ...record, invocationId: 'b' }]);
    }),
  );
  const sentences = [...ofContext, ...ofCredit];
  // Comparing the whole lists shows at once which sentences turned into the fallback.
  expect(sentences.map((sentence) => error(sentence, { fallback }))).toEqual(sentences);
});

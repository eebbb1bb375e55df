/** What a model may ask of the coding tool. Every sentence here goes back to the model. */
import { isRecord, jsonBytes } from '@tarrowind/shared/json.ts';
import { checkVisibleProjectFile } from '../../project-files/visible-names.ts';
import { ToolRefusal } from '../../run-loop/tool.ts';
import type { FileEdit } from '../ownership/edit-lease.ts';
import { isEditContent, isExpectedHash } from '../tools/edit-file.ts';
import { isSearchGlob, isSearchText } from '../tools/search-files.ts';
import { strictObjectSchema } from '../tools/strict-tool.ts';

export const MAX_FILE_BYTES = 16_000;
const MAX_ARGUMENTS = 64;
/**
 * Measured on the JSON of the whole list, so quotes, commas and escapes count too: one argument of
 * 16,000 letters is already too long.
 */
const MAX_ARGUMENT_BYTES = 16_000;
const MAX_INPUT_FILES = 32;
/** After `--test`, Node takes such a name for a pattern: it runs other files than the listed one, or passes with none. */
const TEST_PATTERN = /[*?[{]|[!+@]\(/;

export type CodingAction =
  | { action: 'prepare' }
  | { action: 'read'; path: string }
  | { action: 'search'; glob?: string; text?: string }
  | ({ action: 'edit' } & FileEdit)
  | { action: 'command'; args: string[]; files: string[] };

/**
 * Drives the schema's list of actions, the check for stray fields and the sentence that names the
 * permitted ones. A new action needs its entry here, or parseCodingAction refuses it.
 */
const FIELDS = new Map<unknown, string[]>([
  ['prepare', []],
  ['read', ['path']],
  ['search', ['glob', 'text']],
  ['edit', ['path', 'expectedHash', 'content']],
  ['command', ['args', 'files']],
]);

export const CODING_ACTION_DESCRIPTION =
  'Prepare an isolated copy of the current committed repository, then read/search/edit its visible text files. Preparation and each exact edit require human approval. When a trusted Node runtime is available, action command runs exact reviewed Node args and pins the listed visible input files. Use --test with listed files, --check with one listed file, a listed script with arguments, --version, or exactly -e/--eval plus inline code. Commands require project-wide ownership and explicit permission to run with the computer’s normal file permissions. Does not automatically commit or merge. Read the worktree file before editing; pass its exact SHA-256 or null for a new file.';

/**
 * One flat object holds the fields of all actions, and only action is required; which fields
 * belong together is left to parseCodingAction. maxLength counts characters while the parser
 * counts bytes, so text that fits the schema can still be refused.
 */
export function codingActionSchema(offersCommands: boolean) {
  const text = { type: 'string' };
  return strictObjectSchema(
    {
      action: { ...text, enum: [...FIELDS.keys()].filter((action) => offersCommands || action !== 'command') },
      path: text,
      expectedHash: { type: ['string', 'null'] },
      content: { ...text, maxLength: MAX_FILE_BYTES },
      glob: text,
      text,
      args: { type: 'array', items: text, maxItems: MAX_ARGUMENTS },
      files: { type: 'array', items: text, maxItems: MAX_INPUT_FILES },
    },
    ['action'],
  );
}

/** A checked copy of the input. */
export function parseCodingAction(input: unknown): CodingAction {
  // Input that is no record gets an undefined action, which has no entry in FIELDS, and so meets
  // the same refusal as an unknown one.
  const { action, ...fields } = isRecord(input) ? input : { action: undefined };
  const allowed = FIELDS.get(action);
  if (!allowed) throw new ToolRefusal('Invalid coding action.');
  // This catches only surplus fields. A missing one is left to the checks below, which let a
  // search go without glob and text.
  if (!Object.keys(fields).every((key) => allowed.includes(key))) {
    const names = ['action', ...allowed].join(', ');
    throw new ToolRefusal(`Invalid coding action. For "${action}", send only these fields: ${names}.`);
  }
  const { path, content, expectedHash, glob, text, args, files } = fields as Record<string, unknown>;
  if (action === 'read' || action === 'edit') checkVisibleProjectFile(path);
  // A new file needs an explicit null as its hash; leaving the field out is refused.
  if (action === 'edit' && !(isEditContent(content, MAX_FILE_BYTES) && isExpectedHash(expectedHash))) {
    throw new ToolRefusal('Use bounded text and its exact content hash.');
  }
  if (action === 'search' && !(isSearchGlob(glob) && isSearchText(text))) throw new ToolRefusal('Invalid search.');
  if (action === 'command') {
    // The shapes come first, because the steps below loop over files and read args as strings.
    if (!isArgumentList(args) || !isInputList(files)) {
      throw new ToolRefusal('Use bounded exact command arguments and input files.');
    }
    for (const file of files) checkVisibleProjectFile(file);
    checkCommandArguments(args, files);
  }
  // The caller gets its own copy, so a later change to the input can't alter what was checked.
  return structuredClone(input) as CodingAction;
}

/** Node may run inline code, or files that the user is shown the digests of; its other options could load more. */
export function checkCommandArguments(args: readonly string[], files: readonly unknown[]): void {
  // An empty list gives an empty first, which matches no option and leaves no entries, so it is
  // refused below.
  const [first = '', ...rest] = args;
  if (['-e', '--eval'].includes(first) && rest.length === 1) return;
  if (['-v', '--version'].includes(first) && rest.length === 0) return;
  // After --test or --check every further argument must be an entry file. Otherwise only the first
  // one is, and the rest belong to the script: with a.js, --anything and ../x, just a.js is
  // checked.
  const entries = ['--test', '--check'].includes(first) ? rest : args.slice(0, 1);
  // --test alone also ends here, as it would leave the choice of files to Node.
  if (entries.length === 0 || (first === '--check' && entries.length !== 1)) {
    throw new ToolRefusal('Choose the exact reviewed script or test files.');
  }
  for (const entry of entries) {
    checkVisibleProjectFile(entry);
    // Even where a file has that name, "inspect" starts Node's debugger on whatever follows it.
    if (entry.startsWith('-') || entry === 'inspect' || !files.includes(entry)) {
      throw new ToolRefusal('Include each Node entry file in the reviewed input files.');
    }
    // A listed script is taken by its literal name, so this matters for --test alone. The name
    // (shop)/a+b.test.js passes, since its plus sign isn't followed by a bracket.
    if (first === '--test' && TEST_PATTERN.test(entry)) {
      throw new ToolRefusal('Node would read this name as a pattern. Run the file as a listed script, without --test.');
    }
  }
}

function isArgumentList(args: unknown): args is string[] {
  // Each argument must be known to be a string before it is searched for a null character, which
  // no process argument can hold.
  return (
    Array.isArray(args) &&
    args.length <= MAX_ARGUMENTS &&
    args.every((argument) => typeof argument === 'string' && !argument.includes('\0')) &&
    jsonBytes(args) <= MAX_ARGUMENT_BYTES
  );
}

function isInputList(files: unknown): files is unknown[] {
  // The elements stay unknown here; parseCodingAction checks each as a visible file afterwards. A
  // repeated name makes the set smaller than the list, as a.js given twice leaves 1 against 2.
  return Array.isArray(files) && files.length <= MAX_INPUT_FILES && new Set(files).size === files.length;
}

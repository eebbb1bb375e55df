/** Knows every text in which the app tells of a failure. A window shows nothing else. */
import { appFailures } from './app.ts';
import { hostCodeMessages } from './host-code-messages.ts';
import { memoryFailures } from './memory.ts';
import { documentsToReview, projectFailures } from './projects.ts';
import type { Sentence, Template } from './sentence.ts';

export const fixedSentences: ReadonlySet<string> = new Set(
  [appFailures, hostCodeMessages, memoryFailures, projectFailures].flatMap((table): string[] => Object.values(table)),
);

const templates: Template<never>[] = [documentsToReview];
const varied = new RegExp(`^(?:${templates.map(({ source }) => source).join('|')})$`);

/** Whether the text is, whole, one of the app's sentences about a failure. `UNEXPLAINED` is none: it tells nothing. */
export function isOwnSentence(text: string): text is Sentence {
  return fixedSentences.has(text) || (templates.length > 0 && varied.test(text));
}

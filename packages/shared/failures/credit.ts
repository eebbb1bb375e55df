/** Why a task that is paid with Vextal credits stopped, and what it was charged. */
import { agentCodeMessages } from './host-code-messages.ts';
import { literally, type Sentence, sentences, template } from './sentence.ts';

/**
 * This part and the next begin with a space because they are appended directly to a finished
 * sentence.
 */
const creditNotSent = ' The call was not sent and nothing was charged for it.';
const creditNotSwitched = ' Vextal did not switch this task to another way of paying.';
/**
 * Has no leading space, unlike the parts above: it also stands alone as `creditTexts.retry`, and
 * the templates below put the space in themselves.
 */
const creditRetry =
  'This call will not be sent again. Running the task again makes a new call, and that new call is charged separately.';

/**
 * Puts the reason first, then that nothing was charged, then the advice, and last that the way of
 * paying stayed the same. Advice must bring its own leading space; without advice the sentences
 * still join correctly.
 */
const unsent = (why: string, advice = '') => `${why}${creditNotSent}${advice}${creditNotSwitched}`;

/** Why the gateway refused a call: by status and code, else by the status alone. */
export const creditRefusals = sentences({
  '402 credit_balance': unsent(
    'This workspace does not have enough Vextal credit for the next model call, so the task stopped.',
    ' Add credit, then start a new task.',
  ),
  '402 account_spending_limit': unsent('This workspace reached its monthly AI spending limit, so the task stopped.'),
  '402 run_cap': unsent(
    'This task reached the spending cap it started with, so it stopped.',
    ' Review the saved work before starting a new task with a higher cost limit.',
  ),
  402: unsent('Vextal could not set credit aside for the next model call, so the task stopped.'),
  '403 credits_mode_required': unsent(
    'This workspace is not paying with Vextal credits, so a credit-funded task cannot run.',
  ),
  401: unsent(
    'Vextal did not accept this Tarrowind’s sign-in for a credit-funded call.',
    ' Sign in to Vextal again, then start a new task.',
  ),
  403: unsent('Vextal refused this credit-funded call for this sign-in or session.'),
  404: unsent(agentCodeMessages.NATIVE_CREDIT_UNAVAILABLE),
  '409 native_credit_already_dispatched': `Vextal already sent this model call once. ${creditRetry}${creditNotSwitched}`,
  '409 native_credit_request_conflict': unsent(
    'Vextal already holds a different request under this call’s identifier, so this one was refused.',
    ' Start a new task.',
  ),
  '409 model_pricing_unavailable': unsent(
    'This model is not available for credit-funded calls.',
    ' Choose another model in Models.',
  ),
  409: unsent(
    'Vextal refused this credit-funded call because the task’s session or project context changed.',
    ' Start a new task.',
  ),
  413: unsent(
    'This request is too large for a credit-funded call.',
    ' Start a smaller task, or use a model connection with your own key.',
  ),
  400: unsent(
    'Vextal did not accept this request for a credit-funded call. It may contain something credit funding does not cover, such as an image.',
  ),
});

/**
 * As members of a table these two are accepted by the catalogue as whole texts, not only as parts
 * of longer ones.
 */
export const creditTexts = sentences({
  retry: creditRetry,
  unsent: `This credit-funded model call was not sent, and nothing was charged for it.${creditNotSwitched}`,
});

/** What became of one call's charge, inside a longer sentence. */
export const charges = {
  none: 'It was not sent, and nothing was charged for it.',
  released: 'Vextal did not charge for it.',
  unconfirmed:
    'Vextal has not confirmed its charge, and the credit set aside for it stays unavailable until Vextal confirms or releases it.',
  possible: 'Vextal may still charge for it.',
};
/**
 * The amount has one to seven digits before the point and exactly four after it: $12.0345 fits,
 * $12.03 does not.
 */
export const charged = template('Vextal charged {amount} for it.', { amount: '\\$\\d{1,7}\\.\\d{4}' });

/**
 * A bare alternation of the four fixed texts and the charged amount. Where something is to apply
 * to all of it, such as the trailing space in `unconfirmed`, it needs a group around it.
 */
const anyCharge = [...Object.values(charges).map(literally), charged.source].join('|');
/**
 * One call is written in words; digits run from 2 to 999,999, so "1 model calls" does not fit. The
 * lookbehind for "it" allows exactly one full stop since "one model call", which ties the word to
 * the sentence directly before.
 */
const howMany = {
  calls: 'one model call|(?:[2-9]|[1-9]\\d{1,5}) model calls',
  // "it" only of one call, which the sentence before names.
  them: '(?<=one model call[^.]*\\.[^.]*)it|them',
};
/**
 * Used in two ways: `of` writes the text in `uncertainCallsNotice`, and `source` becomes part of
 * the pattern of `uncertainCalls`. Changed wording therefore reaches both together.
 */
const lostReplies = template(
  'The reply to {calls} this task sent was lost before the task received it. Vextal still charged for {them}.',
  howMany,
);
/**
 * Takes the same placeholders as the template above, so one helper can fill either.
 */
const openCharges = template(
  'Vextal has not confirmed the charge for {calls} this task sent. The credit set aside for {them} stays unavailable until Vextal confirms or releases it.',
  howMany,
);

/** Each ends with what a new start would cost. */
export const creditStops = {
  failed: template(`The model provider did not complete this credit-funded call (HTTP {status}). ${creditRetry}`, {
    status: '[1-5]\\d\\d',
  }),
  interrupted: template(`This task was interrupted during a credit-funded model call. {charge} ${creditRetry}`, {
    charge: anyCharge,
  }),
  cutOff: template(`The reply to this credit-funded call stopped before it finished. {charge} ${creditRetry}`, {
    charge: anyCharge,
  }),
  unconfirmed: template(
    `Vextal had not confirmed the charge for a model call when this task stopped. {charge}${creditRetry}`,
    { charge: `(?:(?:${anyCharge}) )?` },
  ),
  uncertainCalls: template(`{calls} ${creditRetry}`, {
    calls: `${lostReplies.source}(?: ${openCharges.source})?|${openCharges.source}`,
  }),
};

/** @param lost the calls that were charged without a reply @param open those whose charge is not known */
export function uncertainCallsNotice(lost: number, open: number): Sentence | undefined {
  // Sets the number and the pronoun together, so that they agree. A count of 1 has to take the
  // wording in words, as the pattern knows no digit for it.
  const told = (count: number, { of }: typeof lostReplies) =>
    of(count === 1 ? { calls: 'one model call', them: 'it' } : { calls: `${count} model calls`, them: 'them' });
  // A count of zero leaves `false`, which the filter removes. Lost replies must come before open
  // charges, joined by one space, because the pattern of `uncertainCalls` accepts the two in that
  // order only. With 2 lost and 1 open, the first part speaks of "2 model calls" and "them", the
  // second of "one model call" and "it".
  const calls = [lost > 0 && told(lost, lostReplies), open > 0 && told(open, openCharges)].filter(Boolean);
  // With both counts at zero there is nothing to tell, and the caller gets undefined instead of a
  // notice with only the advice on retrying.
  return calls.length > 0 ? creditStops.uncertainCalls.of({ calls: calls.join(' ') }) : undefined;
}

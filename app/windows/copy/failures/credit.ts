/*
 * Recognises the app's own sentences about credit-funded model calls, so that a text counts only
 * when it matches from its first letter to its last. isCreditMessage first looks among the fixed
 * sentences, then cuts off the closing advice about running the task again and checks what stands
 * before it against patterns. The wording here has to stay the same as where the sentences are
 * made: one changed word there, and the sentence is no longer recognised.
 */
import { hostCodeMessages as codes } from '@tarrowind/shared/failures/host-code-messages.ts';

/**
 * Starts with a space because it is joined straight onto the full stop of the sentence before it;
 * the next constant does the same.
 */
const creditNotSent = ' The call was not sent and nothing was charged for it.';
const creditNotSwitched = ' Vextal did not switch this task to another way of paying.';
const creditRetry =
  'This call will not be sent again. Running the task again makes a new call, and that new call is charged separately.';

/**
 * Compared by equality, before any ending is cut off. The bare creditRetry needs its own entry:
 * the ending that is cut off starts with a space, which creditRetry alone does not have.
 */
const creditMessages: readonly string[] = [
  codes.NATIVE_CREDIT_UNAVAILABLE,
  codes.NATIVE_CREDIT_CONSENT,
  codes.NATIVE_CREDIT_MODE,
  codes.NATIVE_CREDIT_LOCAL_ONLY,
  codes.NATIVE_CREDIT_PRIVATE,
  codes.NATIVE_CREDIT_REQUEST,
  codes.NATIVE_CREDIT_SESSION,

  `This workspace does not have enough Vextal credit for the next model call, so the task stopped.${creditNotSent} Add credit, then start a new task.${creditNotSwitched}`,
  `This workspace reached its monthly AI spending limit, so the task stopped.${creditNotSent}${creditNotSwitched}`,
  `This task reached the spending cap it started with, so it stopped.${creditNotSent} Review the saved work before starting a new task with a higher cost limit.${creditNotSwitched}`,
  `Vextal could not set credit aside for the next model call, so the task stopped.${creditNotSent}${creditNotSwitched}`,
  `This workspace is not paying with Vextal credits, so a credit-funded task cannot run.${creditNotSent}${creditNotSwitched}`,
  `Vextal did not accept this Tarrowind’s sign-in for a credit-funded call.${creditNotSent} Sign in to Vextal again, then start a new task.${creditNotSwitched}`,
  `Vextal refused this credit-funded call for this sign-in or session.${creditNotSent}${creditNotSwitched}`,
  `Vextal credit funding is not available for this account.${creditNotSent}${creditNotSwitched}`,
  `Vextal already sent this model call once. ${creditRetry}${creditNotSwitched}`,
  `Vextal already holds a different request under this call’s identifier, so this one was refused.${creditNotSent} Start a new task.${creditNotSwitched}`,
  `This model is not available for credit-funded calls.${creditNotSent} Choose another model in Models.${creditNotSwitched}`,
  `Vextal refused this credit-funded call because the task’s session or project context changed.${creditNotSent} Start a new task.${creditNotSwitched}`,
  `This request is too large for a credit-funded call.${creditNotSent} Start a smaller task, or use a model connection with your own key.${creditNotSwitched}`,
  `Vextal did not accept this request for a credit-funded call. It may contain something credit funding does not cover, such as an image.${creditNotSent}${creditNotSwitched}`,
  `This credit-funded model call was not sent, and nothing was charged for it.${creditNotSwitched}`,
  `The reply to this credit-funded call stopped before it finished. Vextal may still charge for it. ${creditRetry}`,
  creditRetry,
];

/**
 * The status has to be a number from 100 to 599: HTTP 529 matches, HTTP 629 does not.
 */
const providerFailed = /^The model provider did not complete this credit-funded call \(HTTP [1-5]\d\d\)\.$/;

/**
 * The space at the end belongs to the prefix, so what is left after it starts with the outcome's
 * first letter.
 */
const interrupted = 'This task was interrupted during a credit-funded model call. ';
const chargeOutcomes = [
  'It was not sent, and nothing was charged for it.',
  'Vextal did not charge for it.',
  'Vextal has not confirmed its charge, and the credit set aside for it stays unavailable until Vextal confirms or releases it.',
];
/**
 * Asks for exactly four decimals: $0.0123 matches, $0.012 does not.
 */
const charged = /^Vextal charged \$\d{1,7}\.\d{4} for it\.$/;

/**
 * One call is written as a word, more calls in digits without a leading zero, up to 999999. So "12
 * model calls" fits, while "1 model calls" and "02 model calls" do not. The backslashes are
 * doubled because these strings become a RegExp only further down.
 */
const count = '(?:one model call|(?:[2-9]|[1-9]\\d{1,5}) model calls)';
/**
 * The form that ends in "for it" takes one call only, so "12 model calls" has to go with "for
 * them".
 */
const lostReply = [
  'The reply to one model call this task sent was lost before the task received it\\. Vextal still charged for it\\.',
  `The reply to ${count} this task sent was lost before the task received it\\. Vextal still charged for them\\.`,
].join('|');
const unconfirmedCharge = [
  'Vextal has not confirmed the charge for one model call this task sent\\. The credit set aside for it stays unavailable until Vextal confirms or releases it\\.',
  `Vextal has not confirmed the charge for ${count} this task sent\\. The credit set aside for them stays unavailable until Vextal confirms or releases it\\.`,
].join('|');
/**
 * Lost replies may be followed by unconfirmed charges, but not the other way round. The outer
 * group makes ^ and $ hold for both alternatives.
 */
const uncertainCalls = new RegExp(`^(?:(?:${lostReply})(?: (?:${unconfirmedCharge}))?|${unconfirmedCharge})$`);

/** Whether the text is, whole, one of the app's sentences about a credit-funded call. Only numbers vary in them. */
export function isCreditMessage(text: string): boolean {
  if (creditMessages.includes(text)) return true;
  const ending = ` ${creditRetry}`;
  if (!text.endsWith(ending)) return false;
  // The space goes with the ending, so the lead stops at its own full stop, as the patterns
  // require. "Visit my site." is left over as a lead that matches none of them.
  const lead = text.slice(0, -ending.length);
  return providerFailed.test(lead) || isInterruption(lead) || uncertainCalls.test(lead);
}

function isInterruption(lead: string): boolean {
  // Cuts by length alone, whatever the text starts with, so the outcome means something only
  // together with the startsWith check below.
  const outcome = lead.slice(interrupted.length);
  return lead.startsWith(interrupted) && (chargeOutcomes.includes(outcome) || charged.test(outcome));
}

/** What the last check of a connection found out about one of its models. */
import type { EndpointModel } from '@tarrowind/shared/agent/views/models.ts';

/**
 * Added only when tools are known to be unsupported; an unknown answer does not rule the model
 * out.
 */
const NEEDS_TOOLS = 'Vextal Agent tasks need tool calls, so tasks cannot start with this model. Choose another model.';

/**
 * A length counts only if its source is known and it is a positive whole number. Undefined makes
 * the form leave its field empty, and zero is never returned, so callers may test for truth.
 */
export function reportedLength(model: EndpointModel | undefined): number | undefined {
  const length = model?.contextWindow ?? 0;
  return model?.contextWindowSource && Number.isInteger(length) && length > 0 ? length : undefined;
}

/** @param typed the text of the "Context window" field */
export function modelFacts(model: EndpointModel | undefined, typed: string): string {
  return `${toolsSentence(model)} ${lengthSentence(model, typed)}`;
}

function toolsSentence(model: EndpointModel | undefined): string {
  // No record means the model was not looked up, which a check can mend; the last sentence is for
  // a listed model whose server said nothing.
  if (!model) return 'Tools: unknown. Use Check connection to look this model up.';
  const probed = model.toolsSource === 'probe';
  if (model.tools === 'supported') {
    return `Tools: supported (${probed ? 'confirmed by a test call at the last check' : 'reported by the server'}).`;
  }
  if (model.tools === 'unsupported') {
    const source = probed ? 'the server refused a test tool call at the last check' : 'reported by the server';
    return `Tools: not supported (${source}). ${NEEDS_TOOLS}`;
  }
  return 'Tools: unknown. This server did not report tool support for this model.';
}

function lengthSentence(model: EndpointModel | undefined, typed: string): string {
  const reported = reportedLength(model);
  if (!reported) return 'Context window: not reported by this server. Enter it under usage limits if you know it.';

  const active = model?.contextWindowSource === 'active';
  const kind = active
    ? 'the length in use on the server'
    : 'this model’s maximum; the length loaded in the server may be smaller';
  // An empty field stands for the reported length, so it never reads as a disagreement.
  const entered = typed ? Number(typed) : reported;
  const tokens = `${reported.toLocaleString()} tokens`;
  if (entered === reported) return `Context window: ${tokens}, reported by the server (${kind}).`;

  // Text that is no number becomes NaN: it differs from the reported length, is written as "a
  // value", and triggers no warning because NaN is not greater than anything.
  const value = Number.isFinite(entered) ? entered.toLocaleString() : 'a value';
  // With 16384 in use, 20000 brings the warning; against a mere maximum it does not.
  const warning = active && entered > reported ? ' Requests longer than the server’s length will be rejected.' : '';
  return `Context window: you entered ${value}; the server reports ${tokens} (${kind}).${warning}`;
}

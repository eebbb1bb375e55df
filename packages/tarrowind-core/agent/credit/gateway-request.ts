/** The gateway takes only the part of the Anthropic request that it can price: text, tools and thinking. */
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';

/**
 * Builds a new request field by field, so whatever is not named here is dropped rather than passed
 * on. Streaming is always on, whatever the body says. GatewayCall runs this before it records or
 * sends anything, so an error thrown here leaves the call unsent and without a record.
 */
export function creditModelRequest(body: string): Record<string, unknown> {
  const { model, max_tokens, system, messages, tools } = recordOf(parseJson(body));
  if (!Array.isArray(messages)) throw new Error('unsupported request');
  return {
    model,
    max_tokens,
    stream: true,
    ...(typeof system === 'string' && system !== '' && { system }),
    messages: messages.map(recordOf).map(({ role, content }) => ({
      role,
      content: typeof content === 'string' ? content : (Array.isArray(content) ? content : []).map(creditContentBlock),
    })),
    ...(Array.isArray(tools) && tools.length > 0 && { tools: tools.map(recordOf).map(toolOf) }),
  };
}

function toolOf({ name, description, input_schema }: Record<string, unknown>) {
  return { name, ...(typeof description === 'string' && { description }), input_schema };
}

/**
 * Content other than text is copied block by block under the same rule: named fields only. An
 * unknown type stops the call, because dropping the block silently would change what the model is
 * asked.
 */
function creditContentBlock(value: unknown): Record<string, unknown> {
  const block = fieldsOf(value);
  const { type } = block;
  switch (type) {
    case 'text':
      return { type, text: typeof block.text === 'string' ? block.text : '' };
    case 'tool_use':
      return { type, id: block.id, name: block.name, input: fieldsOf(block.input) };
    case 'tool_result':
      return {
        type,
        tool_use_id: block.tool_use_id,
        content: block.content,
        ...(block.is_error === true && { is_error: true }),
      };
    // The signature has to travel with its thinking text, since the Anthropic API uses it to
    // verify the block.
    case 'thinking':
      return { type, thinking: block.thinking, signature: block.signature };
    case 'redacted_thinking':
      return { type, data: block.data };
    default:
      throw new Error('unsupported content');
  }
}

function recordOf(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('unsupported request');
  return value;
}

/** A custom action that a team gives its agents: what it takes, and how it is carried out. */
import { z } from 'zod';
import { AnyMap, int, open, text, Uuid } from '../../contracts/fields.ts';

/**
 * The first character must be a letter or digit, so .hidden is refused although dots are allowed
 * later on. Capitals are refused, not lowered.
 */
export const ActionName = text(1, 64).regex(
  /^[a-z0-9][a-z0-9._-]*$/,
  'action name must be lowercase alphanumeric + dot/underscore/hyphen, 1-64 chars',
);

/** The environment variable that holds a credential, which itself is never part of a definition. */
const TokenVariable = text(1, 128).regex(/^[A-Z_][A-Z0-9_]*$/, 'token_env must be a SCREAMING_SNAKE_CASE env-var name');

/**
 * The value of type picks the one variant that is checked: api_key needs both header_name and
 * token_env, bearer only token_env. Changing type alone can therefore make a good value
 * incomplete.
 */
export const ActionAuth = z.discriminatedUnion('type', [
  open({ type: z.literal('none') }),
  open({ type: z.literal('bearer'), token_env: TokenVariable }),
  open({ type: z.literal('api_key'), header_name: text(1, 128), token_env: TokenVariable }),
]);
export type ActionAuth = z.output<typeof ActionAuth>;

/**
 * As with the auth, type selects the variant, and a fault is reported against that variant's
 * fields. Limits and the HTTP method are optional without a default, so whoever carries out the
 * action must decide what their absence means. The URL gets two checks because a valid URL may
 * have another scheme, such as ftp. In connector_id each dot must be followed by a letter:
 * github.search_issues passes and github. does not.
 */
export const ActionImplementation = z.discriminatedUnion('type', [
  open({
    type: z.literal('provider_call'),
    provider: z.enum(['anthropic', 'google', 'xai']),
    model: text(1, 128),
    prompt_template: text(1, 8000),
    max_output_tokens: int(1, 8000).optional(),
  }),
  open({
    type: z.literal('http'),
    method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).optional(),
    url: z.url().regex(/^https?:\/\//i, 'url must start with https:// or http://'),
    headers: z.record(z.string(), z.string()).optional(),
    body_template: text(0, 64_000).optional(),
    auth: ActionAuth.optional(),
    max_response_bytes: int(256, 1_048_576).optional(),
  }),
  open({
    type: z.literal('connector'),
    connector_id: text(1, 64).regex(
      /^[a-z][a-z0-9_]*(?:\.[a-z][a-z0-9_]*)*$/,
      'connector_id must be lowercase dot.snake_case (e.g. "github.search_issues")',
    ),
    config: AnyMap.optional(),
    operation: text(1, 128)
      .regex(/^[a-z][a-z0-9._:-]*$/, 'operation must be a lowercase namespaced identifier')
      .optional(),
    credential_binding_id: Uuid.optional(),
  }),
]);
export type ActionImplementation = z.output<typeof ActionImplementation>;

/**
 * input_schema may be empty but not left out, so an action without inputs has to say so with an
 * empty object.
 */
export const ActionDefinition = open({
  name: ActionName,
  description: text(1, 280),
  input_schema: AnyMap,
  implementation: ActionImplementation,
});
export type ActionDefinition = z.output<typeof ActionDefinition>;

/*
 * Holds action definitions, and the HTTP and connector forms of their implementation, to good
 * values and to changes of them. The good values sit at the edge of what the patterns allow, and
 * the changes step just over it. The expected messages that recur are named once at the top, each
 * with the path of its field in front.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ActionDefinition, ActionImplementation } from './action-definitions.ts';

const BAD_NAME = 'name: action name must be lowercase alphanumeric + dot/underscore/hyphen, 1-64 chars';
const BAD_VARIABLE = 'auth.token_env: token_env must be a SCREAMING_SNAKE_CASE env-var name';
const BAD_CONNECTOR = 'connector_id: connector_id must be lowercase dot.snake_case (e.g. "github.search_issues")';

const implementation = { type: 'provider_call', provider: 'xai', model: 'm', prompt_template: 'Sum up {{text}}' };

// The good name starts with a digit and uses all three separators. The name of 65 letters fits the
// pattern and fails on length alone. The last row shows that unknown keys do not refuse a
// definition, at the top or inside the implementation.
describeRecord(
  'ActionDefinition',
  ActionDefinition,
  { name: '1.sum_up-now', description: 'Sums up', input_schema: {}, implementation },
  [
    [{ name: '.hidden' }, BAD_NAME],
    [{ name: 'sumUp' }, BAD_NAME],
    [{ name: 'a'.repeat(65) }, 'name: *'],
    [{ input_schema: undefined }, 'input_schema: *'],
    [{ 'implementation.max_output_tokens': 8001 }, 'implementation.max_output_tokens: *'],
    [{ more: 1, 'implementation.more': 1 }],
  ],
);

describeRecord(
  'an HTTP action',
  ActionImplementation,
  { type: 'http', url: 'HTTPS://a.example', auth: { type: 'bearer', token_env: '_TOKEN_1' } },
  [
    [{ url: 'ftp://a.example' }, 'url: url must start with https:// or http://'],
    [{ url: 'https://' }, 'url: *'],
    [{ 'auth.token_env': '1TOKEN' }, BAD_VARIABLE],
    [{ 'auth.token_env': 'Token' }, BAD_VARIABLE],
    [{ 'auth.type': 'api_key' }, 'auth.header_name: *'],
    [{ 'auth.type': 'none' }],
    [{ max_response_bytes: 255 }, 'max_response_bytes: *'],
  ],
);

// A connector_id may be a single segment, but takes no hyphen and no dot at its end; an operation
// may also hold a colon.
describeRecord(
  'a connector action',
  ActionImplementation,
  { type: 'connector', connector_id: 'github.search_issues' },
  [
    [{ connector_id: 'github', operation: 'issues:search' }],
    [{ connector_id: 'GitHub.search' }, BAD_CONNECTOR],
    [{ connector_id: 'github.search-issues' }, BAD_CONNECTOR],
    [{ connector_id: 'github.' }, BAD_CONNECTOR],
    [{ operation: 'Search' }, 'operation: operation must be a lowercase namespaced identifier'],
  ],
);

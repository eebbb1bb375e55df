/*
 * Checks the records behind the working view of a map: the editing session, the view, the
 * conversation, its sources and the feedback. Each describeRecord call gives a valid sample, often
 * with its lists filled to the limit, and cases that go one step past it or break a single rule.
 * The largest sample is the shared map snapshot, so a change to that one shows up here too.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { id, snapshot, time, times } from './testing/examples.ts';
import {
  AssistFeedback,
  AssistFeedbackReceipt,
  BodyEditSession,
  CitationDetail,
  ConversationHistory,
  ResourceExcerpts,
  WorkspaceView,
} from './workspace-views.ts';

const session = {
  version: 1,
  session_id: id,
  root_thought_id: id,
  thought_id: id,
  canonical_revision: 0,
  event_cursor: 0,
  document_revision: 0,
  document_epoch: id,
  update: '',
  state_vector: '',
  body: '',
  dirty: false,
  channel: 'c',
  expires_at: time,
  capabilities: { read: true, edit: false },
};
// `edit` may be false, but a session without the right to read is not a valid record.
describeRecord('BodyEditSession', BodyEditSession, session, [[{ 'capabilities.read': false }, 'capabilities.read: *']]);

const context = { root_thought_id: id, title: '' };
const view = { workspace: snapshot, focus_thought_id: id, contexts: times(101, context), more_contexts: true };
describeRecord('WorkspaceView', WorkspaceView, view, [[{ 'contexts.101': context }, 'contexts: *']]);

/**
 * The sample leaves out `coverage`. The value 'pending' is valid for a resource but not for a
 * message, which has its own shorter set.
 */
const message = { id, role: 'user', body: 'Why?', citations: ['c'] };
const history = { version: 2, history_enabled: true, conversation_id: null, context_revision_token: 't' };
describeRecord('ConversationHistory', ConversationHistory, { ...history, messages: times(12, message) }, [
  [{ 'messages.12': message }, 'messages: *'],
  [{ 'messages.0.coverage': 'pending' }, 'messages.0.coverage: *'],
]);

/**
 * Spread into both the citation and the excerpt samples. A citation must name a version of its
 * resource, while the list of excerpts below accepts null for it.
 */
const excerpt = { locator: '', excerpt: '', truncated: false };
const resource = { version: 2, resource_id: id, resource_version_id: id, title: 'Paper' };
describeRecord('CitationDetail', CitationDetail, { ...resource, ...excerpt, assist_run_id: id, citation: 'c' }, [
  [{ resource_version_id: null }, 'resource_version_id: *'],
]);

const chunk = { ...excerpt, chunk_id: id };
const excerpts = { ...resource, root_thought_id: id, kind: 'pdf', coverage: 'partial', more_available: true };
describeRecord('ResourceExcerpts', ResourceExcerpts, { ...excerpts, excerpts: times(3, chunk) }, [
  [{ resource_version_id: null }],
  [{ 'excerpts.3': chunk }, 'excerpts: *'],
]);

// The sample's only signal is `helpful: false`, which shows that a "no" counts. A flag set to
// false does not, so the second case fails. The blank note fails by its own rule although
// `helpful` is still there.
describeRecord('AssistFeedback', AssistFeedback, { run_id: id, helpful: false }, [
  [{ helpful: undefined }, 'Feedback needs at least one signal'],
  [{ helpful: null, note: null, too_long: false }, 'Feedback needs at least one signal'],
  [{ helpful: null, missing_context: true }],
  [{ helpful: null, note: 'Off topic' }],
  [{ note: '  ' }, 'note: *'],
  [{ too_simple: true, too_complex: true }, 'Feedback cannot be both too simple and too complex'],
]);

/**
 * `created_at` is 'today' to show that any text is accepted for it.
 */
const receipt = { status: 'recorded', feedback_id: id, run_id: id, created_at: 'today', replayed: false };
describeRecord('AssistFeedbackReceipt', AssistFeedbackReceipt, receipt);

/*
 * Sets the shape and size limits of a recorded work page, its text and its controls, and
 * separately tests whether an address is the work page of one project. The schema does not compare
 * `page.url` with its own `accountId` and `projectId`, so code that needs them to agree must call
 * the test as well.
 */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { closed, int, list, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';

const PageSide = int(1, 10_000);

const PageControl = closed({
  role: z.enum(['button', 'link', 'heading', 'textbox', 'combobox', 'checkbox', 'radio', 'status']),
  label: text(0, 160),
  disabled: z.boolean(),
  x: z.number(),
  y: z.number(),
  width: z.number().min(0),
  height: z.number().min(0),
});

/** What the workflow tools saw of the service's work page. */
export const WorkflowPageSnapshot = closed({
  kind: z.literal('native_workflow_page'),
  version: z.literal(1),
  accountId: Uuid,
  projectId: Uuid,
  runId: Uuid,
  handoffId: Uuid,
  stepId: text(1, 100),
  observedAt: int(1),
  page: closed({
    url: text(0, 2000, z.url()),
    title: text(0, 240),
    width: PageSide,
    height: PageSide,
    text: text(0, 12_000),
    truncated: z.boolean().default(false),
    controls: list(PageControl, 0, 80),
  }),
});
export type WorkflowPageSnapshot = z.output<typeof WorkflowPageSnapshot>;

/** Whether an address is the work page of exactly this project in the service's web app. */
export function isWorkflowPageUrl(address: string, accountId: string, projectId: string): boolean {
  const url = URL.parse(address);
  // An address that does not parse is null and fails the first comparison. `origin` leaves out a
  // user name and password, so they are checked apart.
  return (
    url?.protocol === 'https:' &&
    url.origin === buildSettings.webAppUrl &&
    !url.username &&
    !url.password &&
    url.pathname === `/app/${accountId}/projects/${projectId}/work`
  );
}

import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { z } from 'zod';

export const Provider = z.enum(codingCliIds);
export type Provider = z.output<typeof Provider>;

/** What the service asks of this computer. The lease is checked apart, since the journal keeps commands without it. */
export const RemoteCommand = z.object({
  id: Uuid,
  session_id: Uuid,
  kind: z.enum(['start', 'send', 'interrupt', 'approve']),
  workspace_id: z.string().regex(/^[\w-]{1,128}$/),
  lease_token: z.string(),
  expires_at: z.string().refine((time) => !Number.isNaN(Date.parse(time))),
  text: z
    .string()
    .refine((text) => text.length <= 10_000)
    .nullish(),
  expected_turn_id: z.string().nullish(),
  existing_task_ref: z
    .string()
    .regex(/^[\w-]{16,128}$/)
    .nullish(),
  provider: Provider.nullish(),
  approval_id: Uuid.nullish(),
  decision: z.enum(['allow', 'deny']).nullish(),
});
export type RemoteCommand = z.output<typeof RemoteCommand>;

/** One element of a poll's reply, if it is a command in every respect. */
export function validCommand(offered: unknown): RemoteCommand | undefined {
  const command = RemoteCommand.safeParse(offered).data;
  if (!command || command.lease_token.length < 16) return undefined;
  const { kind, text, existing_task_ref, approval_id, decision } = command;
  const fitsItsKind =
    kind === 'approve' ? approval_id && decision && typeof text !== 'string' : !approval_id && !decision;
  return fitsItsKind && (kind === 'start' || !existing_task_ref) ? command : undefined;
}

export function hasExpired({ expires_at }: RemoteCommand, now = serviceNow()): boolean {
  return Date.parse(expires_at) <= now;
}

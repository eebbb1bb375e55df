import { z } from 'zod';

/** What a resolve asks for. */
export const questionSchema = z.object({
  task: z.string().min(1),
  max_tokens: z.int().positive().default(4000),
  kinds: z.array(z.string()).optional(),
});
export type Question = z.output<typeof questionSchema>;

/** A context: the bundle's lanes by name, and whatever else is said about it. */
export interface Payload {
  bundle: Record<string, unknown>;
  audit_id: string;
  [member: string]: unknown;
}

export const EMPTY_BUNDLE = { primary_skill: null, supporting_skills: [], memory: [], goals: [], schemas: [] };

const HOT_LANES = ['primary_skill', 'required_core', 'required_core_status', 'pinned'];

/** The fast phase of a context: what always applies, and the best skill. */
export function hotPart(payload: Payload): Payload {
  const lanes = Object.entries(payload.bundle).filter(([lane]) => HOT_LANES.includes(lane));
  return { ...payload, bundle: { ...EMPTY_BUNDLE, ...Object.fromEntries(lanes) } };
}

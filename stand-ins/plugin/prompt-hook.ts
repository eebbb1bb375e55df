/**
 * The hook of the user's prompt. An agent reads its output as one JSON value once it has ended, so the phases of the
 * context come together. It always ends well, since a hook that fails would hold up the prompt.
 */
import { deliverForHookInput, promptHookOutput } from '../agents/hook-input.ts';
import { reportPresence } from './presence.ts';
import { release } from './release.ts';

const phases: string[] = [];
const [problem] = await Promise.all([
  deliverForHookInput(release.host, (phase) => phases.push(phase)),
  reportPresence('hook'),
]);
if (phases.length > 0) console.log(promptHookOutput(phases.join('\n\n')));
if (problem) console.error(problem);

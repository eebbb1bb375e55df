/** The hook of every event but the prompt: it only shows that the plugin is at work. */
import { reportPresence } from './presence.ts';

await reportPresence('hook');

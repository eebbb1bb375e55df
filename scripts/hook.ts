/** `npm run hook -- "a prompt"`: what a coding agent would read in this folder, asked of the app that `npm start` runs. */
import { readFile } from 'node:fs/promises';
import { SOCKET_NOTE } from './trial/trial-folder.ts';

process.env.VEXTAL_TARROWIND_SOCKET ||= await readFile(SOCKET_NOTE, 'utf8').catch(() => '');
await import('@tarrowind/stand-ins/agents/markdown-hook.ts');

/*
 * Starts the app; if `runApp` rejects, loading this module fails too.
 */
import { runApp } from './shell/life/run.ts';

await runApp();

/**
 * Turns on Node's compile cache, so that what is imported afterwards is stripped of its types and compiled once, not at
 * every start. This file is JavaScript because the type stripper, once loaded, stays in memory for good: with
 * `node --import` of it, even `main.ts` comes from the cache.
 */
import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isMainThread } from 'node:worker_threads';

// The cache holds code that the app will run, so its folders are made for this user alone. A thread, which
// loads this file too, finds them made and may not touch the mask.
const umask = isMainThread ? process.umask(0o077) : undefined;
enableCompileCache(join(homedir(), '.config', 'vextal', 'compile-cache'));
if (umask !== undefined) process.umask(umask);

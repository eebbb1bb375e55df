import { flushCompileCache } from 'node:module';
import './compile-cache.js';

// A static import would be compiled before the cache is on.
const { runApp } = await import('./shell/life/run.ts');
await runApp();
// Node would write the cache only at exit, which an app that ends with the session may never reach.
flushCompileCache();

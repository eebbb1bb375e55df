/** Gives every test, and each Node that it starts, the rules of `no-desktop.ts`. */
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

const NO_DESKTOP = import.meta.resolve('./no-desktop.ts');
// By Node itself, which does so once for all files of this process.
createRequire(import.meta.url)(fileURLToPath(NO_DESKTOP));
// On Linux a program that a test starts knows of no desktop (`isolate-each-test.ts`). Elsewhere each Node needs this.
if (process.platform !== 'linux' && !process.env.NODE_OPTIONS?.includes(NO_DESKTOP)) {
  process.env.NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} --import=${NO_DESKTOP}`;
}

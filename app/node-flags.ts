/**
 * What Node is given before the app's main file. The launcher `bin/tarrowind`, a shell script, says the same.
 *
 * V8 keeps its defaults: without its optimising compilers the app is 10 MB smaller, but those are shared pages of Node's
 * own file, and the control socket answers up to three times slower. Smaller heaps save nothing at rest.
 */
export const NODE_FLAGS = ['--import', new URL('./compile-cache.js', import.meta.url).href];

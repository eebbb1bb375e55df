/**
 * What Node is given before the app's main file. The launcher `bin/tarrowind`, a shell script, says the same.
 *
 * A burst of work lets V8 grow its nursery to 48 MB, which it then keeps for good. In one of this size a turn costs no
 * more. The optimising compilers stay: a long memory pass takes up to twice as long without them.
 */
export const NODE_FLAGS = ['--max-semi-space-size=2'];

/**
 * What else it is started with. Each thread would have a heap of its own for what lies outside V8, and keep what it once
 * needed: with one for all the app is some 2 MB smaller.
 */
export const NODE_VARIABLES = { MALLOC_ARENA_MAX: '1' };

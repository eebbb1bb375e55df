/**
 * What Node is given before the app's main file. The launchers in `bin`, which cannot import it, say the same.
 *
 * A burst of work lets V8 grow its nursery to 48 MB, which it then keeps for good. In one of this size neither a turn
 * nor a memory pass takes longer. The optimising compilers stay: a long memory pass takes up to twice as long without them.
 */
export const NODE_FLAGS = ['--max-semi-space-size=1'];

/** Runs the model stand-in by itself until it is stopped, and prints its address when it is ready. */
import { serveModels } from './server.ts';

console.log((await serveModels()).url);
process.on('disconnect', () => process.exit(0));

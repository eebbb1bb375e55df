/** The engine with all its modules and no shell, as a program: `node engine-program.ts [version]`. */
import { enableCompileCache } from 'node:module';

enableCompileCache();
const [{ Engine }, { modules }] = await Promise.all([
  import('../control-room/engine.ts'),
  import('../control-room/modules.ts'),
]);

const [version] = process.argv.slice(2);
const started = await Engine.start(
  {
    ...(version && { version }),
    requestIncumbentOpen: true,
    notifySink: () => {},
    onOpenRequest: () => console.log('open'),
  },
  modules,
);
console.log(started.kind);

if (started.kind === 'running') {
  const end = () => started.engine.stop().finally(() => process.exit(0));
  process.on('SIGTERM', end);
  // Whoever started it holds the other end, so it never outlives them.
  process.stdin.on('end', end).resume();
}

/** Loaded before a program (`node --import`), which then really dies where a `MortalProcess` only pretends to. */
import { watchEffects } from '../files/disk.ts';

let effects = 0;
watchEffects(({ kind }) => {
  if (kind !== 'flush' && effects++ === Number(process.env.KILL_AT_EFFECT)) process.kill(process.pid, 'SIGKILL');
});

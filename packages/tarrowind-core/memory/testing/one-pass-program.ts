/**
 * One manual pass as a program that kills itself before a given effect on the disk, counted from 0:
 * `node one-pass-program.ts <home> <root> <access token> [effect]`. If it lives, it prints how many there were.
 */
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { runMemorySync } from '../sync/run.ts';
import { patientClient } from './patient-client.ts';

const [home = '', ferylRoot = '', accessToken = '', diesAt] = process.argv.slice(2);

let effects = 0;
watchEffects(() => {
  if (effects++ === Number(diesAt)) process.kill(process.pid, 'SIGKILL');
});
const api = patientClient(accessToken);
const log = recordingLogger();
const projectId = demo.projects[0].id;
await runMemorySync({ log, api, home, ferylRoot, projectId, trigger: 'manual', clientVersion: '0.0.0' });
process.stdout.write(String(effects), () => process.exit(0));

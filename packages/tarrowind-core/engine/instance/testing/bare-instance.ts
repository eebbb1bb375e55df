/** The least that is an instance of the app, as a program. Prints how its start went. */
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { ControlSocketServer } from '../../control-socket/server.ts';
import { acquireInstanceOwnership } from '../ownership.ts';
import { writePidFile } from '../pid-file.ts';

const version = '1.0.0';
const log = recordingLogger();
const ownership = await acquireInstanceOwnership({ version, log });
if (ownership.kind === 'proceed') {
  const handlers = { 'status.get': () => ({ daemon_version: version, pid: process.pid }) };
  await ControlSocketServer.open({ log, handlers });
  await writePidFile();
}
console.log(ownership.kind);

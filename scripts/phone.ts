/** `npm run phone`: the demo user's phone, in a second terminal beside `npm start`. */
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { PhoneAccessClient } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { PhoneTerminal } from '@tarrowind/stand-ins/phone/terminal/terminal.ts';
import { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { runningStandIn, STAND_IN_FILE } from './trial/local-service.ts';

/** The computer looks for requests every ten seconds, and for none while nothing is allowed. */
const SOON_MS = 2000;

const running = await runningStandIn();
if (!running) {
  console.error('The phone needs the trial’s service. Run "npm start" in another terminal first.');
  process.exit(1);
}
process.env.VEXTAL_STAND_IN = STAND_IN_FILE;
/** Read each time: once "npm start" was started anew, its service has other ports. */
const address = {
  ...running,
  get control(): string {
    return JSON.parse(readFileSync(STAND_IN_FILE, 'utf8')).control;
  },
};
const standIn = new StandInControl(address, STAND_IN_FILE);
const phone = await startPhone(standIn, 'Phone');

const lines = createInterface({
  input: process.stdin,
  output: process.stdout,
  prompt: process.stdin.isTTY ? 'phone> ' : '',
});
const terminal = new PhoneTerminal(phone, new PhoneAccessClient(standIn), print);
let isPrompting = false;
lines.on('SIGINT', quit).on('close', () => process.stdin.isTTY && quit());
process.on('SIGINT', quit).on('SIGTERM', quit);
// Piped input may end while a command still waits, and the phone's own timers hold no process.
setInterval(() => {}, 60_000);

print(`This phone is paired with the demo account until you quit. Its fingerprint:

  ${phone.fingerprint}

Pair the computer in its window and enter that fingerprint there. Then type "trust" and the computer's own.

${terminal.help()}`);
prompt();
for await (const line of lines) {
  isPrompting = false;
  if (line.trim() === 'quit') break;
  const waiting = setTimeout(() => process.stdin.isTTY && print('Waiting for the computer…'), SOON_MS);
  await terminal.type(line);
  clearTimeout(waiting);
  prompt();
}
await quit();

function prompt(): void {
  isPrompting = process.stdin.isTTY;
  if (isPrompting) lines.prompt(true);
}

/** Above the line that the person is typing. */
function print(text: string): void {
  console.log(isPrompting ? `\r\x1b[K${text}` : text);
  if (isPrompting) prompt();
}

/** Its keys end with this process, so the computer should not go on offering it. */
async function quit(): Promise<never> {
  await standIn.update('devices', phone.identity.deviceId, { revoked_at: new Date().toISOString() }).catch(() => {});
  process.exit();
}

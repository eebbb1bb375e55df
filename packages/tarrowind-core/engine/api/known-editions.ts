/** What the service last said of the accounts on the memory-sync edition. It holds while there is no answer. */
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';

export interface Edition {
  enrolled: boolean;
  active: boolean;
  project_id: string | null;
}

/** Where the memory of an account is synced. */
export function enrolledProject(edition: Edition | null | undefined): string | null {
  return edition?.enrolled ? edition.project_id : null;
}

const editionsPath = () => userConfigPath('known-editions.json');

/** Replies arrive side by side, and each reads, changes and rewrites the whole file. */
const changes = new SerialQueue();

/** Never fails. An account that has left the edition, or was never heard to be on it, has none. */
export async function knownEdition(accountId: string): Promise<Edition | undefined> {
  return (await readEditions())[accountId];
}

/** Writes only what is news, and so nothing for an account that was never on the edition. */
export function noteEdition(accountId: string, status: Edition | null): Promise<void> {
  return changes.run(async () => {
    const editions = await readEditions();
    // Not its usage, which changes with every write.
    const { enrolled, active, project_id } = status ?? {};
    const edition = enrolled || active ? { enrolled, active, project_id } : undefined;
    if (JSON.stringify(edition) === JSON.stringify(editions[accountId])) return;
    await replaceFile(editionsPath(), JSON.stringify({ ...editions, [accountId]: edition }));
  });
}

async function readEditions(): Promise<Record<string, Edition | undefined>> {
  return fieldsOf(await readJsonFile(editionsPath())) as Record<string, Edition | undefined>;
}

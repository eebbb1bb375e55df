import { EventEmitter } from 'node:events';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import type { Change } from '@tarrowind/platform/realtime/protocol.ts';
import { type NewRow, type Row, type TableName, tables } from './tables.ts';

export interface RowChange {
  event: Change['type'];
  table: TableName;
  row: { id: string } & Record<string, unknown>;
}

const TABLE_NAMES = Object.keys(tables) as TableName[];

/** The service's rows in one SQLite file, each as JSON under its id, checked against its table's shape when written. */
export class Store extends EventEmitter<{ change: [RowChange] }> {
  readonly #database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(file: string) {
    super();
    this.#database = new DatabaseSync(file);
    // Safe against the process dying, which is all that a stand-in needs, and no write waits for the disk.
    this.#database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA synchronous = OFF; PRAGMA journal_mode = WAL');
    this.transaction(() => {
      for (const table of TABLE_NAMES) {
        this.#database.exec(`CREATE TABLE IF NOT EXISTS ${table} (id TEXT PRIMARY KEY, data TEXT NOT NULL)`);
      }
      // An inventory looks up the version of every document.
      this.#database.exec("CREATE INDEX IF NOT EXISTS versions_by_document ON versions (data ->> 'document_id')");
    });
  }

  get<Name extends TableName>(table: Name, id: string): Row<Name> | undefined {
    const found = this.#prepare(`SELECT data FROM ${table} WHERE id = ?`).get(id);
    return found && JSON.parse(String(found.data));
  }

  /** The rows whose text, number or null fields equal the given ones, oldest first. */
  list<Name extends TableName>(table: Name, where: Partial<Row<Name>> = {}): Row<Name>[] {
    const fields = Object.entries(where) as [string, string | number | null][];
    // An index serves only a field that the statement names itself.
    const conditions = fields.map(([field]) => ` AND data ->> ${quoted(field)} IS ?`).join('');
    return this.#prepare(`SELECT data FROM ${table} WHERE true${conditions} ORDER BY rowid`)
      .all(...fields.map(([, value]) => value))
      .map((found) => JSON.parse(String(found.data)));
  }

  /** Adds the row, or replaces the one with its id. */
  put<Name extends TableName>(table: Name, fields: NewRow<Name>): Row<Name> {
    const row = tables[table].parse(fields);
    const data = JSON.stringify(row);
    const { changes } = this.#prepare(`UPDATE ${table} SET data = ? WHERE id = ?`).run(data, row.id);
    if (!changes) this.#prepare(`INSERT INTO ${table} VALUES (?, ?)`).run(row.id, data);
    this.emit('change', { event: changes ? 'UPDATE' : 'INSERT', table, row });
    return row as Row<Name>;
  }

  /** Answers the row that was there. */
  remove<Name extends TableName>(table: Name, id: string): Row<Name> | undefined {
    const row = this.get(table, id);
    if (!row) return undefined;
    this.#prepare(`DELETE FROM ${table} WHERE id = ?`).run(id);
    this.emit('change', { event: 'DELETE', table, row });
    return row;
  }

  clear(): void {
    for (const table of TABLE_NAMES) this.#database.exec(`DELETE FROM ${table}`);
  }

  /** All of the work's writes or none. May be nested. */
  transaction<T>(work: () => T): T {
    this.#database.exec('SAVEPOINT work');
    try {
      return work();
    } catch (error) {
      this.#database.exec('ROLLBACK TO work');
      throw error;
    } finally {
      this.#database.exec('RELEASE work');
    }
  }

  close(): void {
    this.#database.close();
  }

  /** SQLite takes longer to read a statement than to carry it out. */
  #prepare(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    if (known) return known;
    const statement = this.#database.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}

function quoted(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

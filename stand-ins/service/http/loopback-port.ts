import { once } from 'node:events';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';

/** A port of 127.0.0.1 that can be closed, with all its connections, and opened again under the same number. */
export class LoopbackPort {
  readonly #server: Server;
  readonly #sockets = new Set<Socket>();
  #number: number;

  /** Port 0 takes a free one. */
  constructor(number: number, onConnection: (socket: Socket) => void) {
    this.#number = number;
    this.#server = createServer({ noDelay: true }, (socket) => {
      this.#sockets.add(socket);
      socket.on('close', () => this.#sockets.delete(socket));
      socket.on('error', () => socket.destroy());
      onConnection(socket);
    });
  }

  get number(): number {
    return this.#number;
  }

  async open(): Promise<void> {
    if (this.#server.listening) return;
    try {
      await once(this.#server.listen(this.#number, '127.0.0.1'), 'listening');
    } catch (cause) {
      const problem = errorCode(cause) === 'EADDRINUSE' ? 'is taken' : `cannot be opened (${errorMessage(cause)})`;
      throw new Error(`Port ${this.#number} ${problem}: choose another with --port.`, { cause });
    }
    this.#number = (this.#server.address() as AddressInfo).port;
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    for (const socket of this.#sockets) socket.destroy();
    await closed;
  }
}

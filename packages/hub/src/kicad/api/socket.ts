// The request side of an NNG connection to one running KiCad: a greeting each way, then one framed request at a time,
// whose reply is known by its request id. It runs over a Unix-domain socket, on Windows over a named pipe.

import { createConnection, type Socket } from "node:net";

export const REQ0 = 48;
export const REP0 = 49;

/** The largest frame that KiCad may send: a whole board's text fits. */
export const MAX_MESSAGE = 536_870_912;

const GREETING_BYTES = 8;
/** A frame's type and length, then the id that belongs to its length. */
const HEAD_BYTES = 9;
const ID_BYTES = 4;
const REPLY_ID = 0x80000000;

export class SocketError extends Error {
  override name = "SocketError";
}

/** No reply in time. The request was sent, so KiCad may still carry it out. */
export class TimeoutError extends SocketError {
  override name = "TimeoutError";
}

interface Request {
  body: Uint8Array;
  timeoutMs: number;
  resolve: (reply: Uint8Array) => void;
  reject: (error: Error) => void;
}

interface Pending extends Request {
  id: number;
  timer: NodeJS.Timeout;
}

export class ReqSocket {
  readonly #stream: Socket;
  readonly #received = new Received();
  /** The length of the frame whose head was read. */
  #frame: number | null = null;
  #pending: Pending | null = null;
  readonly #queue: Request[] = [];
  #counter = Math.floor(Math.random() * 0x7fffffff);
  #closed: Error | null = null;

  /** Over a stream whose greeting is done; `connect` makes one. */
  private constructor(stream: Socket) {
    this.#stream = stream;
  }

  /** A system error, such as ENOENT or ECONNREFUSED, comes as it is. */
  static connect(path: string, timeoutMs = 5000): Promise<ReqSocket> {
    return new Promise((resolve, reject) => {
      const stream = createConnection(path);
      const received = new Received();
      const fail = (error: Error) => {
        clearTimeout(timer);
        reject(error);
        stream.destroy();
      };
      const noAnswer = () => fail(new SocketError(`No answer from ${path}`));
      const timer = setTimeout(noAnswer, timeoutMs);
      const greeted = (chunk: Buffer) => {
        received.add(chunk);
        if (received.size < GREETING_BYTES) return;
        if (!isReplySocket(received.take(GREETING_BYTES))) {
          fail(new SocketError(`${path} is not a KiCad API socket`));
          return;
        }
        clearTimeout(timer);
        stream.off("data", greeted).off("error", fail).off("close", noAnswer);
        const socket = new ReqSocket(stream);
        stream.on("data", (more: Buffer) => socket.receive(more));
        stream.on("error", (error) => socket.shut(error));
        const ended = () => socket.shut(new SocketError("KiCad closed the connection"));
        stream.on("end", ended).on("close", ended);
        if (received.size > 0) socket.receive(received.take(received.size));
        resolve(socket);
      };
      stream.on("data", greeted).on("error", fail).on("close", noAnswer);
      stream.once("connect", () => stream.write(greeting()));
    });
  }

  get open(): boolean {
    return this.#closed === null;
  }

  /** Sends one request and answers its reply. Requests made meanwhile wait their turn. */
  request(body: Uint8Array, timeoutMs = 5000): Promise<Uint8Array> {
    return new Promise((resolve, reject) => {
      this.#queue.push({ body, timeoutMs, resolve, reject });
      this.#sendNext();
    });
  }

  close(): void {
    this.shut(new SocketError("Connection closed"));
  }

  #sendNext(): void {
    while (!this.#pending) {
      const request = this.#queue.shift();
      if (!request) return;
      if (this.#closed) request.reject(this.#closed);
      else this.#send(request);
    }
  }

  #send(request: Request): void {
    this.#counter = (this.#counter + 1) & 0x7fffffff;
    const id = this.#counter + REPLY_ID;
    const head = Buffer.alloc(HEAD_BYTES + ID_BYTES);
    head.writeUInt8(1);
    head.writeBigUInt64BE(BigInt(ID_BYTES + request.body.length), 1);
    head.writeUInt32BE(id, HEAD_BYTES);
    const timer = setTimeout(() => {
      this.#pending = null;
      request.reject(new TimeoutError("KiCad did not answer in time"));
      this.#sendNext();
    }, request.timeoutMs);
    this.#pending = { ...request, id, timer };
    this.#stream.write(Buffer.concat([head, request.body]));
  }

  /** Takes what the stream brought, and answers the pending request once its reply is whole. */
  receive(chunk: Uint8Array): void {
    this.#received.add(chunk);
    while (this.open) {
      if (this.#frame === null) {
        if (this.#received.size < HEAD_BYTES) return;
        const head = this.#received.take(HEAD_BYTES);
        const length = head.readBigUInt64BE(1);
        if (head[0] !== 1 || length > MAX_MESSAGE) {
          this.shut(new SocketError("Malformed message from KiCad"));
          return;
        }
        this.#frame = Number(length);
      }
      if (this.#received.size < this.#frame) return;
      const frame = this.#received.take(this.#frame);
      this.#frame = null;
      const pending = this.#pending;
      // Anything else is the late reply to a request that timed out.
      if (frame.length < ID_BYTES || !pending || frame.readUInt32BE() !== pending.id) continue;
      clearTimeout(pending.timer);
      this.#pending = null;
      pending.resolve(frame.subarray(ID_BYTES));
      this.#sendNext();
    }
  }

  /** Closes for good: whoever waits fails with the error. */
  shut(error: Error): void {
    if (this.#closed) return;
    this.#closed = error;
    this.#stream.destroy();
    this.#received.clear();
    const pending = this.#pending;
    this.#pending = null;
    if (pending) {
      clearTimeout(pending.timer);
      pending.reject(error);
    }
    this.#sendNext();
  }
}

function greeting(): Buffer {
  const bytes = Buffer.from("\0SP\0\0\0\0\0", "latin1");
  bytes.writeUInt16BE(REQ0, 4);
  return bytes;
}

const isReplySocket = (bytes: Buffer) => bytes.toString("latin1", 0, 4) === "\0SP\0" && bytes.readUInt16BE(4) === REP0;

/** Bytes read and not yet used. They are joined only when taken: a board comes in thousands of chunks. */
class Received {
  #chunks: Uint8Array[] = [];
  size = 0;

  add(chunk: Uint8Array): void {
    this.#chunks.push(chunk);
    this.size += chunk.length;
  }

  /** The next bytes, as a copy; there must be as many. */
  take(length: number): Buffer {
    const taken = Buffer.allocUnsafeSlow(length);
    let filled = 0;
    let used = 0;
    while (filled < length) {
      const chunk = this.#chunks[used]!;
      const part = chunk.subarray(0, length - filled);
      taken.set(part, filled);
      filled += part.length;
      if (part.length < chunk.length) this.#chunks[used] = chunk.subarray(part.length);
      else used++;
    }
    this.#chunks.splice(0, used);
    this.size -= length;
    return taken;
  }

  clear(): void {
    this.#chunks = [];
    this.size = 0;
  }
}

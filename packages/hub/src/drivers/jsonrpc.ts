// JSON-RPC 2.0 between the hub and one program. Messages are handled strictly in their order: what an answer brings is
// taken in (`use`) before the next message is looked at, which a promise alone would not ensure.

import { filled, isRecord, type Json, recordOf } from "@gavrovesk/protocol/json";

interface Waiting {
  answered(result: unknown): void;
  failed(error: Error): void;
}

export interface RpcHandlers {
  /** Undefined for a method that isn't offered. */
  request(method: string, params: Json): Promise<object> | undefined;
  notification(method: string, params: Json): void;
}

/** The program's answer was an error. */
export class RpcError extends Error {
  readonly code: number;

  constructor({ code, message, data }: Json) {
    // The protocol's libraries answer an exception with "Internal error", and its words as details.
    super([message ?? "unknown error", filled(recordOf(data).details)].filter(Boolean).join(": "));
    this.code = Number(code);
  }
}

export class JsonRpc {
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;
  private closed: Error | undefined;

  constructor(
    private readonly write: (message: Json) => void,
    private readonly handlers: RpcHandlers,
  ) {}

  request<T>(method: string, params: object, use: (result: Json) => T): Promise<T> {
    if (this.closed) return Promise.reject(this.closed);
    return new Promise((resolve, reject) => {
      this.lastId += 1;
      this.waiting.set(this.lastId, {
        answered: (result) => {
          try {
            resolve(use(recordOf(result)));
          } catch (error) {
            reject(error);
          }
        },
        failed: reject,
      });
      this.write({ jsonrpc: "2.0", id: this.lastId, method, params });
    });
  }

  notify(method: string, params: object): void {
    if (!this.closed) this.write({ jsonrpc: "2.0", method, params });
  }

  receive(message: Json): void {
    const { id, method, params, result, error } = message;
    if (typeof method === "string") {
      if (id === undefined) this.handlers.notification(method, recordOf(params));
      else void this.answer(id, method, recordOf(params));
      return;
    }
    const waiting = this.waiting.get(id as number);
    if (!waiting) return;
    this.waiting.delete(id as number);
    if (isRecord(error)) waiting.failed(new RpcError(error));
    else waiting.answered(result);
  }

  /** Nothing more is sent; every request that waits fails, and so does every later one. */
  close(reason: Error): void {
    this.closed ??= reason;
    for (const waiting of this.waiting.values()) waiting.failed(this.closed);
    this.waiting.clear();
  }

  private async answer(id: unknown, method: string, params: Json): Promise<void> {
    let answer: object;
    try {
      const result = this.handlers.request(method, params);
      answer = result
        ? { result: await result }
        : { error: { code: -32601, message: `${method} is not offered here` } };
    } catch (error) {
      answer = { error: { code: -32603, message: (error as Error).message } };
    }
    if (!this.closed) this.write({ jsonrpc: "2.0", id, ...answer });
  }
}

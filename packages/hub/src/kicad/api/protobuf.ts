// Writes and reads protobuf messages by field number, without message classes. KiCad's API needs a dozen small commands,
// and whoever uses these two classes names the fields from KiCad's published message definitions.

const VARINT = 0;
const FIXED64 = 1;
const LENGTH = 2;
const FIXED32 = 5;

/** Builds one message; its fields go out in the order in which they were written. */
export class PbWriter {
  readonly #pieces: Uint8Array[] = [];

  push(bytes: Uint8Array | readonly number[]): this {
    this.#pieces.push(bytes instanceof Uint8Array ? bytes : Uint8Array.from(bytes));
    return this;
  }

  tag(field: number, wire: number): this {
    return this.push(varintBytes(BigInt(field * 8 + wire)));
  }

  /** A whole number, a boolean or an enum; nothing when it is 0 or false. */
  varint(field: number, value: number | bigint | boolean): this {
    const whole = wholeNumber(value);
    return whole === 0n ? this : this.tag(field, VARINT).push(varintBytes(whole));
  }

  double(field: number, value: number): this {
    if (value === 0) return this;
    const bytes = Buffer.alloc(8);
    bytes.writeDoubleLE(value);
    return this.tag(field, FIXED64).push(bytes);
  }

  /** Written even when empty. */
  bytes(field: number, value: Uint8Array): this {
    return this.tag(field, LENGTH)
      .push(varintBytes(BigInt(value.length)))
      .push(value);
  }

  string(field: number, value: string): this {
    return value === "" ? this : this.bytes(field, Buffer.from(value, "utf8"));
  }

  /** Written even when empty: that a message is there can mean something by itself. */
  message(field: number, value: PbWriter | Uint8Array): this {
    return this.bytes(field, value instanceof PbWriter ? value.finish() : value);
  }

  /** A repeated field of whole numbers or enums. */
  packed(field: number, values: readonly (number | bigint | boolean)[]): this {
    if (values.length === 0) return this;
    return this.bytes(field, Buffer.concat(values.map((value) => varintBytes(wholeNumber(value)))));
  }

  finish(): Uint8Array {
    return Buffer.concat(this.#pieces);
  }
}

function wholeNumber(value: number | bigint | boolean): bigint {
  return typeof value === "number" ? BigInt(Math.trunc(value)) : BigInt(value);
}

/** Seven bits a byte, the lowest first; a negative number as its 64-bit two's complement. */
function varintBytes(value: bigint): Uint8Array {
  const bytes: number[] = [];
  let rest = BigInt.asUintN(64, value);
  for (; rest > 0x7fn; rest >>= 7n) bytes.push(Number(rest & 0x7fn) | 0x80);
  bytes.push(Number(rest));
  return Uint8Array.from(bytes);
}

/** One field as it came: a whole number for wire type 0, else a view of its bytes. */
export type PbField = { wire: 0; value: bigint } | { wire: 1 | 2 | 5; value: Uint8Array };

/** The fields of one message. Single reads answer the last value given, as protobuf has it; repeated ones answer all. */
export class PbReader {
  readonly #fields = new Map<number, PbField[]>();

  constructor(bytes: Uint8Array) {
    const input = new Input(bytes);
    while (!input.done) {
      const key = input.varint();
      const number = Number(key >> 3n);
      const field = readField(input, Number(key & 7n));
      const known = this.#fields.get(number);
      if (known) known.push(field);
      else this.#fields.set(number, [field]);
    }
  }

  has(field: number): boolean {
    return this.#fields.has(field);
  }

  last(field: number): PbField | undefined {
    return this.#fields.get(field)?.at(-1);
  }

  /** Exact below 2^53. */
  uint(field: number): number {
    const last = this.last(field);
    return last?.wire === VARINT ? Number(last.value) : 0;
  }

  int(field: number): number {
    const last = this.last(field);
    return last?.wire === VARINT ? Number(BigInt.asIntN(64, last.value)) : 0;
  }

  bool(field: number): boolean {
    return this.uint(field) !== 0;
  }

  double(field: number): number {
    const last = this.last(field);
    return last?.wire === FIXED64 ? view(last.value).readDoubleLE() : 0;
  }

  bytes(field: number): Uint8Array {
    const last = this.last(field);
    return last?.wire === LENGTH ? last.value : new Uint8Array();
  }

  string(field: number): string {
    return view(this.bytes(field)).toString("utf8");
  }

  message(field: number): PbReader | undefined {
    const last = this.last(field);
    return last?.wire === LENGTH ? new PbReader(last.value) : undefined;
  }

  bytesAll(field: number): Uint8Array[] {
    return (this.#fields.get(field) ?? []).flatMap((each) => (each.wire === LENGTH ? [each.value] : []));
  }

  messages(field: number): PbReader[] {
    return this.bytesAll(field).map((bytes) => new PbReader(bytes));
  }

  strings(field: number): string[] {
    return this.bytesAll(field).map((bytes) => view(bytes).toString("utf8"));
  }

  /** Every value of a repeated field, whether it was sent packed or not. */
  uints(field: number): number[] {
    const values: number[] = [];
    for (const each of this.#fields.get(field) ?? []) {
      if (each.wire === VARINT) values.push(Number(each.value));
      if (each.wire !== LENGTH) continue;
      const input = new Input(each.value);
      while (!input.done) values.push(Number(input.varint()));
    }
    return values;
  }
}

function readField(input: Input, wire: number): PbField {
  switch (wire) {
    case VARINT:
      return { wire, value: input.varint() };
    case FIXED64:
      return { wire, value: input.take(8n) };
    case FIXED32:
      return { wire, value: input.take(4n) };
    case LENGTH:
      return { wire, value: input.take(input.varint()) };
    default:
      throw new Error(`Unsupported protobuf wire type ${wire}`);
  }
}

class Input {
  #at = 0;

  constructor(readonly bytes: Uint8Array) {}

  get done(): boolean {
    return this.#at >= this.bytes.length;
  }

  varint(): bigint {
    const first = this.bytes[this.#at];
    if (first !== undefined && first < 0x80) {
      this.#at++;
      return BigInt(first);
    }
    let value = 0n;
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = this.bytes[this.#at++];
      if (byte === undefined) break;
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return BigInt.asUintN(64, value);
    }
    throw new Error("Malformed protobuf varint");
  }

  take(length: bigint): Uint8Array {
    if (length > BigInt(this.bytes.length - this.#at)) throw new Error("Truncated protobuf message");
    const start = this.#at;
    this.#at += Number(length);
    return this.bytes.subarray(start, this.#at);
  }
}

const view = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);

// Writes and reads protobuf messages by field number, without message classes. KiCad's API needs a dozen small
// commands, and whoever uses these two classes names the fields from KiCad's published message definitions.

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

/** Where one field lies in its message: the number, or the payload without its length. */
interface Place {
  field: number;
  wire: number;
  start: number;
  end: number;
}

/**
 * The fields of one message. Single reads answer the last value given, as protobuf has it; repeated ones answer all.
 * A large board's footprints are a hundred thousand messages, so only the places of the fields are noted at first.
 */
export class PbReader {
  readonly #bytes: Uint8Array;
  readonly #places: Place[] = [];

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    for (let at = 0; at < bytes.length; ) {
      let start = varintEnd(bytes, at);
      const key = numberAt(bytes, at, start);
      const wire = key % 8;
      let end: number;
      if (wire === VARINT) end = varintEnd(bytes, start);
      else if (wire === FIXED64) end = start + 8;
      else if (wire === FIXED32) end = start + 4;
      else if (wire === LENGTH) {
        const payload = varintEnd(bytes, start);
        end = payload + numberAt(bytes, start, payload);
        start = payload;
      } else throw new Error(`Unsupported protobuf wire type ${wire}`);
      if (end > bytes.length) throw new Error("Truncated protobuf message");
      this.#places.push({ field: Math.floor(key / 8), wire, start, end });
      at = end;
    }
  }

  #last(field: number, wire: number): Place | undefined {
    const last = this.#places.findLast((place) => place.field === field);
    return last?.wire === wire ? last : undefined;
  }

  #view({ start, end }: Place): Buffer {
    return Buffer.from(this.#bytes.buffer, this.#bytes.byteOffset + start, end - start);
  }

  has(field: number): boolean {
    return this.#places.some((place) => place.field === field);
  }

  last(field: number): PbField | undefined {
    const last = this.#places.findLast((place) => place.field === field);
    if (last?.wire === VARINT) return { wire: VARINT, value: wholeAt(this.#bytes, last.start, last.end) };
    return last && { wire: last.wire as 1 | 2 | 5, value: this.#view(last) };
  }

  /** Exact below 2^53. */
  uint(field: number): number {
    const last = this.#last(field, VARINT);
    return last ? numberAt(this.#bytes, last.start, last.end) : 0;
  }

  int(field: number): number {
    const last = this.#last(field, VARINT);
    return last ? Number(BigInt.asIntN(64, wholeAt(this.#bytes, last.start, last.end))) : 0;
  }

  bool(field: number): boolean {
    return this.uint(field) !== 0;
  }

  double(field: number): number {
    const last = this.#last(field, FIXED64);
    return last ? this.#view(last).readDoubleLE() : 0;
  }

  bytes(field: number): Uint8Array {
    const last = this.#last(field, LENGTH);
    return last ? this.#view(last) : new Uint8Array();
  }

  string(field: number): string {
    const last = this.#last(field, LENGTH);
    return last ? this.#view(last).toString("utf8") : "";
  }

  message(field: number): PbReader | undefined {
    const last = this.#last(field, LENGTH);
    return last && new PbReader(this.#view(last));
  }

  #all(field: number): Buffer[] {
    return this.#places
      .filter((place) => place.field === field && place.wire === LENGTH)
      .map((place) => this.#view(place));
  }

  bytesAll(field: number): Uint8Array[] {
    return this.#all(field);
  }

  messages(field: number): PbReader[] {
    return this.#all(field).map((bytes) => new PbReader(bytes));
  }

  strings(field: number): string[] {
    return this.#all(field).map((bytes) => bytes.toString("utf8"));
  }

  /** Every value of a repeated field, whether it was sent packed or not. */
  uints(field: number): number[] {
    const values: number[] = [];
    for (const { field: number, wire, start, end } of this.#places) {
      if (number !== field || (wire !== VARINT && wire !== LENGTH)) continue;
      const bytes = this.#bytes.subarray(start, end);
      for (let at = 0; at < bytes.length; ) {
        const next = varintEnd(bytes, at);
        values.push(numberAt(bytes, at, next));
        at = next;
      }
    }
    return values;
  }
}

/** Where the varint ends that begins here. */
function varintEnd(bytes: Uint8Array, start: number): number {
  for (let at = start; at < start + 10 && at < bytes.length; at++) if (bytes[at]! < 0x80) return at + 1;
  throw new Error("Malformed protobuf varint");
}

function numberAt(bytes: Uint8Array, start: number, end: number): number {
  if (end - start > 7) return Number(wholeAt(bytes, start, end));
  let value = 0;
  for (let at = end - 1; at >= start; at--) value = value * 128 + (bytes[at]! & 0x7f);
  return value;
}

function wholeAt(bytes: Uint8Array, start: number, end: number): bigint {
  let value = 0n;
  for (let at = end - 1; at >= start; at--) value = (value << 7n) | BigInt(bytes[at]! & 0x7f);
  return BigInt.asUintN(64, value);
}

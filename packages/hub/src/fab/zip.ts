// A plain zip archive, as fabs take their Gerbers: no extra fields, no comments and no ZIP64. Beyond 65,535 entries or
// 4 GiB a number does not fit its field, and the writing fails.

import { promisify } from "node:util";
import { crc32, deflateRaw } from "node:zlib";

export interface ZipEntry {
  name: string;
  data: Uint8Array;
  /** Now, unless given. */
  mtime?: Date;
}

const VERSION = 20;
const UTF8_NAME = 0x0800;
const STORED = 0;
const DEFLATED = 8;

/** The entries are deflated side by side, in Node's own threads. */
export async function zip(entries: readonly ZipEntry[]): Promise<Buffer> {
  const deflated = await Promise.all(entries.map(({ data }) => promisify(deflateRaw)(data, { level: 9 })));
  const files: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const [i, { data, mtime = new Date(), ...entry }] of entries.entries()) {
    const name = Buffer.from(entry.name.replaceAll("\\", "/"));
    const body = deflated[i]!.length < data.length ? deflated[i]! : data;
    const { time, date } = dosTime(mtime);
    const header = Buffer.concat([
      u16(VERSION, UTF8_NAME, body === data ? STORED : DEFLATED, time, date),
      u32(crc32(data), body.length, data.length),
      u16(name.length, 0),
    ]);
    files.push(u32(0x04034b50), header, name, body);
    // After the header: no comment, disk 0, no internal and no external attributes.
    directory.push(u32(0x02014b50), u16(VERSION), header, u16(0, 0, 0), u32(0, offset), name);
    offset += 4 + header.length + name.length + body.length;
  }
  const central = Buffer.concat(directory);
  const end = [u32(0x06054b50), u16(0, 0, entries.length, entries.length), u32(central.length, offset), u16(0)];
  return Buffer.concat([...files, central, ...end]);
}

/** In the machine's own time zone, as the format has it. */
export function dosTime(at: Date): { time: number; date: number } {
  return {
    time: at.getHours() * 2048 + at.getMinutes() * 32 + Math.floor(at.getSeconds() / 2),
    date: Math.max(0, at.getFullYear() - 1980) * 512 + (at.getMonth() + 1) * 32 + at.getDate(),
  };
}

const u16 = (...values: number[]) => littleEndian(2, values);
const u32 = (...values: number[]) => littleEndian(4, values);

function littleEndian(size: number, values: number[]): Buffer {
  const bytes = Buffer.alloc(size * values.length);
  for (const [i, value] of values.entries()) bytes.writeUIntLE(value, i * size, size);
  return bytes;
}

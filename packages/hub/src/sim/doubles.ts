// Files of nothing but 64-bit floats, in the machine's byte order.

import { open } from "node:fs/promises";

const BYTES = Float64Array.BYTES_PER_ELEMENT;

/** So many values from an offset, or the whole file. They are read in place: nothing is copied on this thread. */
export async function readDoubles(path: string, offset = 0, count?: number): Promise<Float64Array> {
  const file = await open(path);
  try {
    const values = new Float64Array(count ?? Math.floor((await file.stat()).size / BYTES));
    const bytes = new Uint8Array(values.buffer);
    for (let at = 0; at < bytes.length; ) {
      const { bytesRead } = await file.read(bytes, at, bytes.length - at, offset * BYTES + at);
      if (bytesRead === 0) throw new Error(`${path} is cut short.`);
      at += bytesRead;
    }
    return values;
  } finally {
    await file.close();
  }
}

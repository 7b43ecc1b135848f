// KiCad writes some files anew though nobody has changed anything in them. That is no change to tell of, or to miss.

import { onlyFilledIn } from "@gavrovesk/kicad/jsontakeback";
import { isOwnName } from "@gavrovesk/protocol/kicad/layers";

/** Whether that alone makes the difference between two states of a file; false also when one of them can't be read. */
export async function isRewritten(
  path: string,
  before: () => Promise<Buffer>,
  after: () => Promise<Buffer>,
): Promise<boolean> {
  const isSame = path.endsWith(".kicad_pcb") ? isReplotted : path.endsWith(".kicad_pro") ? isFilledIn : null;
  if (!isSame) return false;
  const both = await Promise.all([before(), after()]).catch(() => null);
  return both !== null && isSame(...both);
}

const isFilledIn = (was: Buffer, now: Buffer): boolean => onlyFilledIn(String(was), String(now));

/**
 * Its board editor also saves a board that nobody has changed, and each KiCad notes other settings for plots there, and
 * its own names of layers that an older one left out. To undo a change there gives the footprint's fields other ids.
 */
function isReplotted(was: Buffer, now: Buffer): boolean {
  const [older, newer] = [besidePlots(was), besidePlots(now)];
  return older.every((part, i) => isSameButIds(part, newer[i]!));
}

/** An id that stands in a footprint, but not the footprint's own. */
const INNER_ID = /^\t{3,}\(uuid "[\da-f-]{36}"\)$/;
const CHUNK = 1 << 16;

/** Whether only such ids differ, all of which are of one length. */
function isSameButIds(one: Buffer, other: Buffer): boolean {
  if (one.length !== other.length) return false;
  for (let start = 0; start < one.length; start += CHUNK) {
    const end = Math.min(start + CHUNK, one.length);
    if (one.compare(other, start, end, start, end) === 0) continue;
    for (let i = start; i < end; i++) {
      if (one[i] === other[i]) continue;
      const [line, ours, theirs] = [one.lastIndexOf("\n", i) + 1, one.indexOf("\n", i), other.indexOf("\n", i)];
      if (ours < 0 || ours !== theirs) return false;
      if (![one, other].every((text) => INNER_ID.test(text.toString("latin1", line, ours)))) return false;
      i = ours;
    }
  }
  return true;
}

/** The parts of a board around its layer table, that with only the names that somebody gave, and what follows the plots. */
function besidePlots(board: Buffer): Buffer[] {
  const [head, layers, rest] = around(board, "\n\t(layers\n", "\n\t)");
  const [setup, , items] = around(rest, "\n\t\t(pcbplotparams", "\n\t\t)");
  const table = layers.toString().replace(LAYER, (all, entry, layer, shown) => (isOwnName(layer, shown) ? all : entry));
  return [head, Buffer.from(table), setup, items];
}

const LAYER = /(\(\d+ "([^"]+)" \w+) "([^"]+)"(?=\))/g;

/** What lies before a list, the list, and what comes from its end on; all is in the last part where there is none. */
function around(text: Buffer, begins: string, ends: string): [before: Buffer, list: Buffer, after: Buffer] {
  const start = text.indexOf(begins);
  const end = start < 0 ? -1 : text.indexOf(ends, start);
  const [from, to] = end < 0 ? [0, 0] : [start, end];
  return [text.subarray(0, from), text.subarray(from, to), text.subarray(to)];
}

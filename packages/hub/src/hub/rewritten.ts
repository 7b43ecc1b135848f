// KiCad writes some files anew though nobody has changed anything in them. That is no change to tell of, or to miss.

import { onlyFilledIn } from "@gavrovesk/kicad/jsontakeback";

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

/** Its board editor also saves a board that nobody has changed, and each KiCad notes other settings for plots there. */
function isReplotted(was: Buffer, now: Buffer): boolean {
  const [older, newer] = [besidePlots(was), besidePlots(now)];
  return older.every((part, i) => part.equals(newer[i]!));
}

function besidePlots(board: Buffer): [before: Buffer, after: Buffer] {
  const start = board.indexOf("\n\t\t(pcbplotparams");
  const end = start < 0 ? -1 : board.indexOf("\n\t\t)", start);
  return end < 0 ? [board, Buffer.alloc(0)] : [board.subarray(0, start), board.subarray(end)];
}

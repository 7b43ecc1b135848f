// The file view's worker. It holds the items of the file that was opened last.

import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { serve } from "@gavrovesk/viewer/thread";
import { type ChangeRow, FileItems, sheetDiffers, type Versions } from "./items.js";

/** How many rows go to the page in one message, which it takes in without a pause. */
const PORTION = 3000;

let items = new FileItems("sch", "");
let changes: ChangeRow[] = [];

const textOf = async (file: Blob | null) => (file ? file.text() : null);
const textsOf = (versions: Versions<Blob | null>) =>
  Promise.all(versions.map(async ([before, after]) => [await textOf(before), await textOf(after)] as const));

const jobs = {
  async open(kind: TextKind, file: Blob, uuidPath?: string) {
    // Let go of the last board before the next is read.
    items = new FileItems(kind, "");
    items = new FileItems(kind, await file.text(), uuidPath);
  },
  pick: (...args: Parameters<FileItems["pick"]>) => items.pick(...args),
  boxesOf: (...args: Parameters<FileItems["boxesOf"]>) => items.boxesOf(...args),
  linesOf: (...args: Parameters<FileItems["linesOf"]>) => items.linesOf(...args),
  troubleOn: (...args: Parameters<FileItems["troubleOn"]>) => items.troubleOn(...args),
  netBoxes: (...args: Parameters<FileItems["netBoxes"]>) => items.netBoxes(...args),
  topLayer: (...args: Parameters<FileItems["topLayer"]>) => items.topLayer(...args),
  outOfSight: (...args: Parameters<FileItems["outOfSight"]>) => items.outOfSight(...args),
  focusBox: (...args: Parameters<FileItems["focusBox"]>) => items.focusBox(...args),

  /** Answers whether the comparison could be made; `changes` then gives its rows. */
  async compare(base: Blob | null, meanwhile: Versions<Blob | null>, project: Versions<Blob | null>) {
    const found = items.changesSince(await textOf(base), await textsOf(meanwhile), await textsOf(project));
    changes = found ?? [];
    return found !== undefined;
  },
  /** Whether anything differs in a schematic sheet that is not open. */
  async differs(before: Blob | null, after: Blob | null) {
    return sheetDiffers(await textOf(before), await textOf(after));
  },
  changes: (from: number) => changes.slice(from, from + PORTION),
};

export type ItemJobs = typeof jobs;

serve(jobs);

// Tells what the router drew from what somebody drew or changed by hand, which it must not move. Nothing on a KiCad
// board says so, but each item keeps its uuid: the router's are made from the very copper that they name.

import { createHash } from "node:crypto";
import { isLocked as isLockedItem, toIU } from "@gavrovesk/kicad/board";
import { glance } from "@gavrovesk/kicad/cst";
import type { CopperItem } from "@gavrovesk/kicad/route";

type Copper = Pick<CopperItem, "kind" | "points" | "width" | "drill"> & { layer: string };

/** So many tracks may lie on each other: two ways out of a pad begin alike. */
const MOST_ALIKE = 4;

/** What the router's copper may be called: one name for each of those that lie on each other. */
export const routedUuids = (copper: Copper): string[] =>
  Array.from({ length: MOST_ALIKE }, (_, nth) => uuidOf(copper, nth));

function uuidOf({ kind, layer, points, width, drill }: Copper, nth: number): string {
  const place = [kind, kind === "via" ? "" : layer, ...[...points.flat(), width, drill].map(toIU)];
  const what = [...place, ...(nth > 0 ? [nth] : [])].join(" ");
  const hex = createHash("sha256").update(what).digest("hex");
  // Version 8 is for uuids with a meaning of their own.
  return [hex.slice(0, 8), hex.slice(8, 12), `8${hex.slice(13, 16)}`, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join(
    "-",
  );
}

/** Whether somebody has locked it in KiCad. */
export const isLocked = ({ node }: Pick<CopperItem, "node">): boolean => isLockedItem(glance(node));

/** Whether the router drew it, and nobody has changed or locked it since. */
export const isRouted = (item: CopperItem): boolean =>
  routedUuids({ ...item, layer: item.layers[0]! }).includes(item.uuid) && !isLocked(item);

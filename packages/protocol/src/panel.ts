// What the hub and the screens both know of a panel: the bounds of its settings, and the refusals of its save and of
// order files that the person may overrule. The hub words those, and the screens know them again by these words.

import { plural } from "./text.js";

const from = (min: number, max: number) => ({ min, max });
const offsets = { hoffset: from(0, 100), voffset: from(0, 100) };

/** Lengths are mm. */
export const PANEL_BOUNDS = {
  layout: { rows: from(1, 20), cols: from(1, 20), spacing: from(0, 50) },
  cuts: { drill: from(0.1, 3), pitch: from(0.2, 5), offset: from(-2, 2), prolong: from(0, 5), clearance: from(0, 5) },
  tabs: { width: from(0.5, 50), count: from(0, 20), partClearance: from(0, 10) },
  rails: { width: from(0, 50), gap: from(0, 50) },
  tooling: { diameter: from(0.3, 10), ...offsets, maskMargin: from(0, 5) },
  fiducials: { copper: from(0.2, 5), opening: from(0.2, 10), ...offsets },
  millRadius: from(0, 5),
  sourceTolerance: from(0, 50),
};

export const LONGEST_RAIL_TEXT = 200;

const SAVE_ANYWAY = "Save anyway to keep it.";
const NOT_OURS = " holds KiCad files Vesk did not write: ";
const CHANGED = " holds other KiCad files than Vesk saved there: ";
/** Of a project that was removed and opened again, or comes from another computer, Vesk doesn’t know what it wrote. */
const OTHER_ORDER = " holds order files not known to be Vesk’s: ";

export interface Refusal {
  text: string;
  /** A few words for the screen. */
  short?: string;
  /**
   * The parameter that overrules it: of `panel.save`, or "replace" of the order files' request, which takes `folder`.
   */
  overrule?: "force" | "overwrite" | "replace";
  folder?: string;
}

export function buildErrorsRefusal(errors: readonly string[], toPerson: boolean): string {
  const count = errors.length === 1 ? "an error" : `${errors.length} errors`;
  return `The build has ${count}: ${errors.join(" ")} ${toPerson ? SAVE_ANYWAY : "Only the person can save it anyway."}`;
}

/** `changed` are those of `names` that Vesk saved, and somebody changed since. */
export function foreignFilesRefusal(
  folder: string,
  names: readonly string[],
  changed: ReadonlySet<string>,
  toPerson: boolean,
): string {
  const way = toPerson ? "Replace them to save there." : "The person can replace them from the Fab stage.";
  const told = names.map((name) => (changed.has(name) ? `${name} (changed since it was saved)` : name));
  return `${folder}/${changed.size > 0 ? CHANGED : NOT_OURS}${told.join(", ")}. ${way}`;
}

export function otherOrderRefusal(folder: string, names: string, toPerson: boolean): string {
  const way = toPerson
    ? "Replace them (they go into the trash), or choose another folder."
    : "Name another folder; only the person can replace them, in Fab › Order files.";
  return `${folder}/${OTHER_ORDER}${names}. ${way}`;
}

export function readRefusal(text: string): Refusal {
  if (text.endsWith(SAVE_ANYWAY)) {
    const count = Number(/^The build has (\d+)/.exec(text)?.[1] ?? 1);
    return { text, short: plural(count, "build error"), overrule: "force" };
  }
  const [, orders, others] = new RegExp(`^(.+?)/${OTHER_ORDER}(.+)\\. `).exec(text) ?? [];
  if (orders)
    return { text, short: `${orders}/ has other order files: ${others}`, overrule: "replace", folder: orders };
  const [, folder, names] = new RegExp(`^(.+?)(?:${NOT_OURS}|${CHANGED})(.+)\\. `).exec(text) ?? [];
  return folder ? { text, short: `${folder} has other KiCad files: ${names}`, overrule: "overwrite" } : { text };
}

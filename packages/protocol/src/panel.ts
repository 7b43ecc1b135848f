// What the hub and the screens both know of a panel: how many rows and columns it may have, and the two refusals of its save
// that the person may overrule. The hub words those, and the screens know them again by these words.

import { plural } from "./text.js";

export const GRID_BOUNDS = { min: 1, max: 20 };

const SAVE_ANYWAY = "Save anyway to keep it.";
const NOT_OURS = " holds KiCad files Vesk did not write: ";

export interface Refusal {
  text: string;
  /** A few words for the screen. */
  short?: string;
  /** The parameter of `panel.save` that overrules it. */
  overrule?: "force" | "overwrite";
}

export function buildErrorsRefusal(errors: readonly string[], toPerson: boolean): string {
  const count = errors.length === 1 ? "an error" : `${errors.length} errors`;
  return `The build has ${count}: ${errors.join(" ")} ${toPerson ? SAVE_ANYWAY : "Only the person can save it anyway."}`;
}

export function foreignFilesRefusal(folder: string, names: readonly string[], toPerson: boolean): string {
  const way = toPerson ? "Replace them to save there." : "The person can replace them from the Fab stage.";
  return `${folder}/${NOT_OURS}${names.join(", ")}. ${way}`;
}

export function readRefusal(text: string): Refusal {
  if (text.endsWith(SAVE_ANYWAY)) {
    const count = Number(/^The build has (\d+)/.exec(text)?.[1] ?? 1);
    return { text, short: plural(count, "build error"), overrule: "force" };
  }
  const [, folder, names] = new RegExp(`^(.+?)${NOT_OURS}(.+)\\. `).exec(text) ?? [];
  return folder ? { text, short: `${folder} has other KiCad files: ${names}`, overrule: "overwrite" } : { text };
}

// Why order files leave a part off, and where a rotation correction came from: the hub's words beside those of the
// screens. The types hold the hub to them.

const LEFT_OFF_WORDS = {
  "on the leave-off list": "Leave-off",
  DNP: "DNP",
  "DNP by its value": "DNP",
  "DNP by a field": "DNP",
  "excluded from BOM and placement": "Excluded",
  "excluded from the BOM": "No BOM",
  "excluded from placement files": "No placement",
  "board only": "Board only",
  "no solder paste on its pads": "No paste",
  "a mounting hole": "Hole",
  "a via": "Via",
  "a fiducial": "Fiducial",
  "on no board copy": "Not on copy",
  "a reference unlike a part’s": "Reference",
} as const;

/** "no LCSC number" and "no MPN" are of the other kind. */
export type LeftOffReason = keyof typeof LEFT_OFF_WORDS | `no ${string}`;

export const leaveOffWord = (why: string): string =>
  Object.hasOwn(LEFT_OFF_WORDS, why)
    ? LEFT_OFF_WORDS[why as keyof typeof LEFT_OFF_WORDS]
    : why.replace(/^no (.+?)(?: number)?$/, "No $1");

/** Asked for with the files, the project's settings, the part's own field, or the table of the fab's KiCad plugin. */
export type RotationSource = "asked" | ".gavrovesk/fab.json" | "part field" | `${string} table (KiCad ${string})`;

/** The rule follows the source, as in "asked: /^sot/i". */
export function rotationSourceWord(from: string): string {
  if (from.startsWith(".gavrovesk/fab.json")) return "Project";
  if (from.includes(" table (KiCad ")) return "Plugin";
  return from.startsWith("asked") ? "Asked" : "Part field";
}

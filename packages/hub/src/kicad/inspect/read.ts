// Finds one part in a design's files. Runs in the inspector's thread: a board may have 70 MB.

import { join } from "node:path";
import { isLocked } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf, glance, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { format, toForm } from "@gavrovesk/kicad/format";
import { embeddedName, firstAtom, instanceRefs, properties } from "@gavrovesk/kicad/schematic";
import { num } from "@gavrovesk/protocol/kicad/sexpr";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import type { BoardPlacement, PartInspection } from "@gavrovesk/protocol/wire/library";
import { readFile } from "../../files.js";
import { said } from "../../library/scan.js";
import { anonymous } from "../../library/used.js";
import { sheetFiles } from "../project.js";

/**
 * The inspector spreads `facts` straight into its answer, so a new fact in `PartInspection` has to
 * be filled in here or be left out by name, as the four listed are.
 */
export interface PlacedSymbol {
  facts: Omit<PartInspection, "ref" | "board" | "symbolSvg" | "footprintSvg">;
  /**
   * The inspector draws this unit of `copy`, so the two have to come from the same placed symbol.
   */
  unit: number;
  /** The sheet's copy of the symbol that it draws. */
  copy: string | null;
}

/**
 * `text` is what the inspector hands on to be drawn, while the other members go into its answer as
 * they are.
 */
export interface PlacedFootprint {
  fpid: string;
  value: string;
  board: BoardPlacement;
  text: string;
}

/** KiCad's own, or told elsewhere in an inspection. */
const SKIP_FIELDS = new Set([
  ...["Reference", "Value", "Footprint", "Datasheet", "Description"],
  ...["ki_keywords", "ki_fp_filters", "ki_description"],
]);

/**
 * Goes through the sheets in order and stops at the first that has the reference; null when none
 * has. A file that several sheets share is read once, as the Set drops repeats.
 */
export async function findSymbol(root: string, sch: string, ref: string): Promise<PlacedSymbol | null> {
  for (const sheet of new Set((await sheetFiles(root, sch)).values())) {
    // A sheet that can't be read gives null here and is passed over, so one bad file does not end
    // the search.
    const file = await readHolding(join(root, sheet), ref);
    const placed = file && childrenOf(file.root, "symbol").find((symbol) => referencesOf(glance(symbol)).includes(ref));
    if (!file || !placed) continue;
    const library = child(file.root, "lib_symbols");
    // The placed symbol names its copy in `lib_symbols`; without a match `copy` stays null, and
    // the facts are still returned.
    const copy = library && childrenOf(library, "symbol").find((each) => atomsOf(each)[0] === embeddedName(placed));
    // The unit recorded with this very reference goes first, then the symbol's own `unit`, then 1.
    const use = instanceRefs(placed).find(({ reference }) => reference === ref);
    return {
      facts: { ...factsOf(placed), sheet },
      unit: use?.unit ?? num(firstAtom(placed, "unit") || undefined, 1),
      copy: copy ? textOf(file.text, copy) : null,
    };
  }
  return null;
}

/**
 * A sheet used more than once gives one symbol several references, so those of its instances count
 * beside the one in its property.
 */
const referencesOf = (placed: CstList): (string | undefined)[] => [
  properties(placed).get("Reference"),
  ...instanceRefs(placed).map(({ reference }) => reference),
];

/**
 * Empty texts become null for `libId`, `datasheet` and `description`, but stay "" for `value` and
 * `footprint`, which the inspector then fills from the board.
 */
function factsOf(placed: CstList): Omit<PlacedSymbol["facts"], "sheet"> {
  const fields = properties(placed);
  const value = fields.get("Value") ?? "";
  return {
    value,
    footprint: fields.get("Footprint") ?? "",
    libId: firstAtom(placed, "lib_id") || null,
    datasheet: said(fields.get("Datasheet")) || null,
    description: said(fields.get("Description")) || null,
    fields: [...fields].flatMap(([name, value]) =>
      name && !SKIP_FIELDS.has(name) && said(value) ? { name, value } : [],
    ),
    dnp: unfittedBy(firstAtom(placed, "dnp") === "yes", value, fields).dnp === true,
    inBom: firstAtom(placed, "in_bom") !== "no",
  };
}

export async function findFootprint(pcb: string, ref: string): Promise<PlacedFootprint | null> {
  const file = await readHolding(pcb, ref);
  const placed =
    file && childrenOf(file.root, "footprint").find((each) => properties(glance(each)).get("Reference") === ref);
  if (!file || !placed) return null;
  // Missing numbers count as 0: `(at 100 50)` gives x 100, y 50 and rotation 0.
  const [x = 0, y = 0, rotation = 0] = atomsOf(child(placed, "at")).map((atom) => num(atom));
  // KiCad 9 writes a net's code and name, KiCad 10 its name alone.
  const pads = childrenOf(placed, "pad").map((pad) => ({
    pad: atomsOf(pad)[0] ?? "",
    net: atomsOf(child(pad, "net")).at(-1) || null,
  }));
  return {
    fpid: atomsOf(placed)[0] ?? "",
    value: properties(placed).get("Value") ?? "",
    board: {
      ...{ layer: firstAtom(placed, "layer"), x, y, rotation, locked: isLocked(placed) },
      pads: pads.filter(({ pad }) => pad !== ""),
    },
    text: format(anonymous(toForm(file.text, placed))),
  };
}

/** Null for a file that can't be read or parsed, and for one in which the reference does not occur. */
async function readHolding(file: string, ref: string): Promise<{ text: string; root: CstList } | null> {
  try {
    const text = await readFile(file, "utf8");
    // This spares parsing a file that can't match. It is only a first sieve: "R1" also occurs in
    // "R10", so callers compare whole references afterwards. Every text includes "", hence the
    // check for an empty reference.
    return ref !== "" && text.includes(ref) ? { text, root: parseCst(text) } : null;
  } catch {
    return null;
  }
}

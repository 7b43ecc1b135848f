// What a schematic excludes from simulation. KiCad's netlist of the board does not tell, and its SPICE netlist also
// lacks parts whose model says nothing.

import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { offThread } from "../threads.js";
import { sheetFiles } from "./project.js";

/** The uuids of the symbols and of the sheets that are excluded. */
export const excludedFromSim = async (root: string, sch: string): Promise<Set<string>> =>
  new Set(await offThread(import.meta.url, readExcluded, [root, sch]));

/** Threads call it. */
export async function readExcluded(root: string, sch: string): Promise<string[]> {
  const excluded: string[] = [];
  await sheetFiles(root, sch, (_, data) => {
    const form = parseSexpr(data.toString("utf8"));
    const items = form ? [...children(form, "symbol"), ...children(form, "sheet")] : [];
    excluded.push(...items.filter(isExcluded).flatMap((item) => atoms(child(item, "uuid"))));
  });
  return excluded;
}

/** KiCad 7 and KiCad 6 had fields for it, which later ones still heed. */
const isExcluded = (item: SexprList): boolean =>
  atoms(child(item, "exclude_from_sim"))[0] === "yes" ||
  children(item, "property")
    .map(atoms)
    .some(
      ([name, text]) => (name === "Sim.Enable" && text === "0") || (name === "Spice_Netlist_Enabled" && text === "N"),
    );

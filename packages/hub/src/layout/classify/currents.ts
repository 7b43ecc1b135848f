// The currents that the Brief gives for rails: on the edges of its power tree, and as the outputs of its functions.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { fnMatches, ownName, railKey } from "./names.js";

export interface RailCurrent {
  amps: number;
  /** Where the Brief says so. */
  from: string;
}

/** The label of a Mermaid edge, such as |"5V · 1.2 A"|. */
const EDGE_LABEL = /\|\s*"?([^"|·]*?)\s*·\s*([\d.]+)\s*(mA|A)\b[^|]*\|/g;
const OUTPUT_PIN = /^(?:V?OUT\d*|VO)$/i;

/** The largest current of each rail, by `railKey`. */
export function briefCurrents(
  brief: Pick<Brief, "diagrams" | "functions"> | null,
  netlist: Netlist,
): Map<string, RailCurrent> {
  const currents = new Map<string, RailCurrent>();
  const keep = (rail: string, value: number, unit: string, from: string) => {
    const amps = unit === "mA" ? value / 1000 : value;
    if (amps > (currents.get(railKey(rail))?.amps ?? 0)) currents.set(railKey(rail), { amps, from });
  };

  for (const { id, mermaid } of brief?.diagrams ?? []) {
    for (const [, rail = "", value = "", unit = ""] of mermaid.matchAll(EDGE_LABEL))
      keep(rail, Number(value), unit, `Brief ${id}: ${rail.trim()} · ${value} ${unit}`);
  }
  for (const { id, needs, refs } of brief?.functions ?? []) {
    const need = needs.find(({ param, unit }) => /^I_?out$/i.test(param) && (unit === "A" || unit === "mA"));
    const value = need?.max ?? need?.min;
    if (!need?.unit || typeof value !== "number") continue;
    for (const { name, nodes } of netlist.nets) {
      if (nodes.some((node) => refs.includes(node.ref) && (node.type === "power_out" || fnMatches(node, OUTPUT_PIN))))
        keep(ownName(name), value, need.unit, `Brief ${id}: Iout ${value} ${need.unit}`);
    }
  }
  return currents;
}

// What a project's schematics say about buying parts: the fields of each symbol, and the parts that are placed.

import { distributorOf, MPN_FIELDS } from "@gavrovesk/protocol/fabs";
import { atoms, child, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import type { SourcingFieldNames } from "@gavrovesk/protocol/wire/em";
import type { Fab } from "../../fab/registry.js";
import { scanSchematicUse } from "../../library/scan.js";
import type { KnownPart } from "./parts.js";

export type Fields = ReadonlyMap<string, string>;

/** It parses every sheet: for a thread. */
export const readSchematics = (texts: readonly string[]): { fields: Map<string, Fields>; parts: KnownPart[] } => ({
  fields: symbolFields(texts),
  parts: texts.flatMap((text) => scanSchematicUse(text).parts),
});

/** By reference. */
export function symbolFields(texts: readonly string[]): Map<string, Fields> {
  const symbols = new Map<string, Fields>();
  for (const sheet of texts.map(parseSexpr)) {
    for (const symbol of sheet ? children(sheet, "symbol") : []) {
      const fields = new Map(children(symbol, "property").map(atoms).map(([name = "", value = ""]) => [name, value]));
      const ref = fields.get("Reference");
      if (ref !== undefined && child(symbol, "lib_id")) symbols.set(ref, fields);
    }
  }
  return symbols;
}

export function sourcingFields(symbols: Iterable<Fields>, sourcing: Fab["sourcing"]): SourcingFieldNames {
  const uses = new Map<string, number>();
  for (const fields of symbols) for (const name of fields.keys()) uses.set(name, (uses.get(name) ?? 0) + 1);
  const byUse = [...uses].sort((a, b) => b[1] - a[1]).map(([name]) => name);
  const mpn = byUse.find((name) => MPN_FIELDS.test(name)) ?? "MPN";
  if (sourcing.by !== "distributor") return { mpn, distributor: null };
  const id = sourcing.distributor;
  return { mpn, distributor: { id, field: byUse.find((name) => distributorOf(name)?.id === id) ?? id } };
}

// What a project's schematics say about buying parts: the fields of each symbol, and the parts that are placed.

import { distributorOf, LCSC_FIELDS, MPN_FIELDS, makerOf, usedDistributor } from "@gavrovesk/protocol/fabs";
import { atoms, child, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import type { SourcingFieldNames } from "@gavrovesk/protocol/wire/em";
import type { Fab } from "../../fab/registry.js";
import { offThread } from "../../threads.js";
import type { KnownPart } from "./parts.js";

export type Fields = ReadonlyMap<string, string>;

/** The library symbol and the value of each part, by reference. */
export type DrawnAs = ReadonlyMap<string, Pick<KnownPart, "libId" | "value">>;

export interface SchematicParts {
  /** By reference. */
  fields: Map<string, Fields>;
  drawnAs: DrawnAs;
  parts: KnownPart[];
}

/** It parses every sheet: for a thread. */
export function readSchematics(texts: readonly string[]): SchematicParts {
  const symbols = texts.flatMap((text) => symbolsOf(text));
  const first = (fields: Fields, names: RegExp) =>
    [...fields].find(([name, value]) => names.test(name) && value)?.[1] ?? null;
  return {
    fields: new Map(symbols.map(({ fields }) => [fields.get("Reference")!, fields])),
    drawnAs: new Map(
      symbols.map(({ libId, fields }) => [fields.get("Reference")!, { libId, value: fields.get("Value") ?? "" }]),
    ),
    parts: symbols.map(({ libId, fields }) => ({
      libId,
      value: fields.get("Value") ?? "",
      footprint: fields.get("Footprint") ?? null,
      lcsc: first(fields, LCSC_FIELDS),
      mpn: first(fields, MPN_FIELDS),
      maker: makerOf(fields) || null,
    })),
  };
}

export const symbolsIn = (texts: readonly string[]): Promise<DrawnAs> =>
  offThread(import.meta.url, readSymbols, [texts]);

export const readSymbols = (texts: readonly string[]): DrawnAs => readSchematics(texts).drawnAs;

/** A fab that buys by MPN, or none yet, leaves it to the parts which distributor's numbers they carry. */
export function sourcingFields(symbols: readonly Fields[], sourcing?: Fab["sourcing"]): SourcingFieldNames {
  const uses = new Map<string, number>();
  for (const fields of symbols) for (const name of fields.keys()) uses.set(name, (uses.get(name) ?? 0) + 1);
  const byUse = [...uses].sort((a, b) => b[1] - a[1]).map(([name]) => name);
  const mpn = byUse.find((name) => MPN_FIELDS.test(name)) ?? "MPN";
  const id = sourcing?.by === "distributor" ? sourcing.distributor : usedDistributor(symbols);
  if (id === null) return { mpn, distributor: null };
  return { mpn, distributor: { id, field: byUse.find((name) => distributorOf(name)?.id === id) ?? id } };
}

function symbolsOf(text: string): { libId: string; fields: Fields }[] {
  const sheet = parseSexpr(text);
  return (sheet ? children(sheet, "symbol") : []).flatMap((symbol) => {
    const [libId] = atoms(child(symbol, "lib_id"));
    const fields = new Map(
      children(symbol, "property")
        .map(atoms)
        .map(([name = "", value = ""]) => [name, value]),
    );
    return libId !== undefined && fields.has("Reference") ? { libId, fields } : [];
  });
}

// What each part of a design has and lacks. Its libraries are asked as KiCad would ask them now, so no index is needed.

import { distributorPart, mpnOf } from "@gavrovesk/protocol/fabs";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { PartHealth } from "@gavrovesk/protocol/wire/library";
import { giveWay } from "../giveway.js";
import type { IsSourced } from "../hub/services.js";
import { modelState } from "./models.js";
import { said, scanFootprint } from "./scan.js";
import type { DesignLibraries } from "./tables.js";

type FootprintHealth = Pick<PartHealth, "footprint" | "model">;

/** Parts whose fields are searched before the hub goes on with its other work. */
const AT_ONCE = 100;

/** An address or a file, and no word for none, such as "N.A." or the "Undefined" of boards that came from elsewhere. */
const PLACE = /:\/\/|\.[a-z]\w|\$\{/i;

export async function partsHealth(
  { parts }: Netlist,
  libraries: DesignLibraries,
  variables: ReadonlyMap<string, string>,
  isSourced: IsSourced,
): Promise<PartHealth[]> {
  // One after the other, and each name once: a large board has a thousand parts of a hundred kinds.
  const symbols = new Map<string, PartHealth["symbol"]>();
  const footprints = new Map<string, FootprintHealth>();
  const health: PartHealth[] = [];
  for (const { ref, lib = "", footprint, fields } of parts) {
    if (!symbols.has(lib)) symbols.set(lib, await symbolHealth(lib, libraries));
    if (!footprints.has(footprint)) footprints.set(footprint, await footprintHealth(footprint, libraries, variables));
    health.push({
      ref,
      symbol: symbols.get(lib)!,
      ...footprints.get(footprint)!,
      datasheet: Object.entries(fields).some(
        ([name, value]) => name.toLowerCase() === "datasheet" && PLACE.test(value),
      ),
      sourced: isSourced(
        ref,
        (number) => said(number === "MPN" ? mpnOf(fields) : distributorPart(fields, number)) !== "",
      ),
    });
    if (health.length % AT_ONCE === 0) await giveWay();
  }
  return health;
}

async function symbolHealth(id: string, libraries: DesignLibraries): Promise<PartHealth["symbol"]> {
  if (libraries.entry("symbol", id)?.status === "unsupported") return "unread";
  return (await libraries.hasSymbol(id)) ? "library" : "embedded";
}

async function footprintHealth(
  id: string,
  libraries: DesignLibraries,
  variables: ReadonlyMap<string, string>,
): Promise<FootprintHealth> {
  if (id === "") return { footprint: "none", model: "none" };
  const status = libraries.entry("footprint", id)?.status ?? "missing";
  if (status === "missing" || status === "unresolved") return { footprint: "missing-lib", model: "unknown" };
  if (status === "unsupported") return { footprint: "unread", model: "unknown" };
  const scan = scanFootprint((await libraries.footprint(id)) ?? "", id);
  if (!scan) return { footprint: "not-found", model: "unknown" };
  return { footprint: "ok", model: await modelState(scan.models, variables) };
}

// Which parts a thermal case heats, and with how much: what is typed goes before what its bench says.

import { notInBench, offBoard } from "@gavrovesk/protocol/thermal";
import type { ThermalPart, ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import type { ThermalCase, ThermalServiceHost } from "./host.js";
import type { HeatedPart } from "./model.js";

/**
 * Without a bench, `benchRev` and `schematicSha` are null and the other source fields are not set.
 */
export interface CasePower
  extends Pick<ThermalResult, "left" | "benchRev" | "benchSha" | "schematicSha" | "reads" | "models"> {
  /**
   * Typed parts come first, then the bench's. resultOf matches this list with the solve's parts by
   * index, so the order must last until then.
   */
  parts: (HeatedPart & Pick<ThermalPart, "from">)[];
}

/** `onBoard` holds the references of the board's footprints. Fails when no part is heated. */
export async function casePower(
  host: Pick<ThermalServiceHost, "benchPower">,
  projectId: string,
  { power, bench }: ThermalCase,
  onBoard: ReadonlySet<string>,
  signal: AbortSignal,
): Promise<CasePower> {
  // The typed `thetaJB` also holds for a part whose watts come from the bench.
  const heated = ({ ref, watts }: HeatedPart | ThermalCase["power"][number], from: ThermalPart["from"]) => {
    const thetaJB = power.find((entry) => entry.ref === ref)?.thetaJB ?? null;
    return { ref, watts, ...(thetaJB !== null && { thetaJB }), from };
  };
  const typed = power.filter(({ watts }) => watts > 0).map((entry) => heated(entry, "case"));
  if (bench === null) {
    // Typed references are not checked against the board here; one without a footprint fails
    // later, in the model's sourceOf.
    if (typed.length === 0) throw new Error("No power: give a part its watts.");
    return { parts: typed, left: [], benchRev: null, schematicSha: null };
  }
  if (!host.benchPower) throw new Error(`Power from ${bench} is not available: type each part’s power.`);

  // The rest, `sources`, holds the revision and hashes by which thermalStale later judges the
  // result.
  const { parts, left, absent = [], ...sources } = await host.benchPower(projectId, bench, { signal });
  // 0 W may be typed, too.
  const unknown = absent.filter((ref) => onBoard.has(ref) && !power.some((entry) => entry.ref === ref));
  // A part that is typed with watts is dropped from the bench's list, or it would be heated twice.
  const others = parts.filter(({ ref }) => !typed.some((part) => part.ref === ref));
  const missing = others.map(({ ref }) => ref).filter((ref) => !onBoard.has(ref));
  // Also true when the bench heats nothing, as 0 equals 0; `why` then takes its second form.
  if (typed.length === 0 && missing.length === others.length) {
    const why =
      missing.length > 0
        ? `nothing on the board (only ${missing.join(", ")}). Bring its parts onto the board`
        : "no part at its sources’ DC values. Check those";
    throw new Error(`No power: ${bench} heats ${why}, or give a part its watts.`);
  }
  // Bench parts that are off the board are left out and named in `left`, so the rest can still be
  // solved.
  return {
    parts: [...typed, ...others.filter(({ ref }) => onBoard.has(ref)).map((part) => heated(part, "bench"))],
    left: [
      ...left,
      ...(unknown.length > 0 ? [notInBench(bench, unknown)] : []),
      ...(missing.length > 0 ? [offBoard(missing)] : []),
    ],
    ...sources,
  };
}

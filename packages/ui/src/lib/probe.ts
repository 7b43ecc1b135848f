import { inBenchScope } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { type DesignIndex, netByAlias } from "./design-index.js";

export type ProbedBench = Pick<Bench, "id" | "at" | "probes" | "scope" | "exclude" | "elements">;

/**
 * The edits that put a probe on the picked bench, else on the newest, else on a first one; and that bench's id, which a new
 * one does not have yet. A bench that has the probe already comes before them, and one without its net or part is none for it.
 */
export function probeBenchOps(
  benches: readonly ProbedBench[],
  next: number,
  probe: string,
  { picked, ground, index }: { picked: string | null; ground: string | null; index: DesignIndex | null },
) {
  const newest = benches.filter((bench) => !index || reaches(bench, probe, index)).toSorted((a, b) => b.at - a.at);
  const inOrder = [...newest.filter(({ id }) => id === picked), ...newest];
  const bench = inOrder.find(({ probes }) => probes.includes(probe)) ?? inOrder[0];
  if (bench) {
    const set = { op: "set" as const, id: bench.id, patch: { probes: [...bench.probes, probe] } };
    return { ops: bench.probes.includes(probe) ? [] : [set], id: bench.id };
  }
  const analysis = { kind: "tran", step: "1u", stop: "1m" } as const;
  const first = { name: `Bench ${next}`, analysis, probes: [probe], ...(ground && ground !== "GND" && { ground }) };
  return { ops: [{ op: "add" as const, bench: first }], id: null };
}

/** Whether the bench has a part or an element on the probe's net, or the probe's part. */
function reaches(bench: ProbedBench, probe: string, index: DesignIndex): boolean {
  const [, letter, name = ""] = /^([VI])\((.+)\)$/.exec(probe) ?? [];
  const refs = letter === "I" ? [name] : (index.nets.get(name)?.nodes.map(({ ref }) => ref) ?? []);
  return (
    refs.some(
      (ref) => !bench.exclude.includes(ref) && inBenchScope(bench, ref, index.parts.get(ref)?.sheet ?? undefined),
    ) ||
    bench.elements.some(({ pos, neg }) => [pos, neg].some((net) => letter === "V" && netByAlias(index, net) === name))
  );
}

/** What a probe or a measure is of: a name alone is a net's. */
export const probeOf = (name: string): string =>
  name === "" || /^[VI]\s*\(|^[IO]NOISE$/i.test(name) ? name : `V(${name})`;

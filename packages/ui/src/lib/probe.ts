export interface ProbedBench {
  id: string;
  probes: readonly string[];
  at: number;
}

/**
 * The edits that put a probe on the picked bench, else on the newest, else on a first one; and that bench's id, which
 * a new one does not have yet.
 */
export function probeBenchOps(
  benches: readonly ProbedBench[],
  next: number,
  probe: string,
  { picked, ground }: { picked: string | null; ground: string | null },
) {
  const bench = benches.find(({ id }) => id === picked) ?? benches.toSorted((a, b) => b.at - a.at)[0];
  if (bench) {
    const set = { op: "set" as const, id: bench.id, patch: { probes: [...bench.probes, probe] } };
    return { ops: bench.probes.includes(probe) ? [] : [set], id: bench.id };
  }
  const analysis = { kind: "tran", step: "1u", stop: "1m" } as const;
  const first = { name: `Bench ${next}`, analysis, probes: [probe], ...(ground && ground !== "GND" && { ground }) };
  return { ops: [{ op: "add" as const, bench: first }], id: null };
}

/** What a probe or a measure is of: a name alone is a net's. */
export const probeOf = (name: string): string =>
  name === "" || /^[VI]\s*\(|^[IO]NOISE$/i.test(name) ? name : `V(${name})`;

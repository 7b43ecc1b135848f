// In which bench the person's "Plot" of a net or a part is to be seen, and what that bench lacks for it.

import { benchCanRun, inBenchScope } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { ModelHealth } from "@gavrovesk/protocol/wire/sim";
import { type DesignIndex, netByAlias } from "./design-index.js";

export type ProbedBench = Pick<Bench, "id" | "at" | "probes" | "scope" | "exclude" | "elements" | "analysis">;

interface ProbeFacts {
  picked: string | null;
  ground: string | null;
  index: DesignIndex | null;
  health: ModelHealth | null;
}

/**
 * The edits that put a probe on the picked bench, else on the newest, else on a first one; and that bench's id, which a
 * new one does not have yet. A bench that has the probe already comes before them, and one without its net or part is
 * none for it, nor is one that nothing drives while there is another. A divider or a filter on a bench's net is taken
 * into that bench: `taken` are its parts.
 */
export function probeBenchOps(
  benches: readonly ProbedBench[],
  next: number,
  probe: string,
  { picked, ground, index, health }: ProbeFacts,
) {
  const newest = benches.toSorted((a, b) => b.at - a.at);
  const inOrder = [...newest.filter(({ id }) => id === picked), ...newest.filter(({ id }) => id !== picked)];
  const driven = inOrder.filter((bench) => benchCanRun(bench, health));
  const showing = (some: readonly ProbedBench[]) => {
    const reaching = some.filter((bench) => !index || reaches(bench, probe, index));
    const bench = reaching.find(({ probes }) => probes.includes(probe)) ?? reaching[0];
    return bench && { bench, taken: [] };
  };
  const widened = () => {
    const all = driven.map((bench) => ({ bench, taken: index ? hangingParts(bench, probe, index, ground) : [] }));
    return all.find(({ taken }) => taken.length > 0);
  };
  const found = showing(driven) ?? widened() ?? showing(inOrder);
  if (found) {
    const { bench, taken } = found;
    const { id, probes, scope } = bench;
    const isThere = probes.includes(probe);
    const patch = {
      ...(!isThere && { probes: [...probes, probe] }),
      ...(taken.length > 0 && { scope: { ...scope, parts: [...scope.parts, ...taken] } }),
    };
    return { ops: isThere && taken.length === 0 ? [] : [{ op: "set" as const, id, patch }], id, taken };
  }
  const analysis = { kind: "tran", step: "1u", stop: "1m" } as const;
  const first = { name: `Bench ${next}`, analysis, probes: [probe], ...(ground && ground !== "GND" && { ground }) };
  return { ops: [{ op: "add" as const, bench: first }], id: null, taken: [] };
}

const read = (probe: string) => /^([VI])\((.+)\)$/.exec(probe)?.slice(1) ?? [];

const has = (bench: ProbedBench, ref: string, { parts }: DesignIndex): boolean =>
  !bench.exclude.includes(ref) && inBenchScope(bench, ref, parts.get(ref)?.sheet ?? undefined);

/** Whether the bench has a part or an element on the probe's net, or the probe's part. */
function reaches(bench: ProbedBench, probe: string, index: DesignIndex): boolean {
  const [letter, name = ""] = read(probe);
  const refs = letter === "I" ? [name] : (index.nets.get(name)?.nodes.map(({ ref }) => ref) ?? []);
  return (
    refs.some((ref) => has(bench, ref, index)) ||
    bench.elements.some(({ pos, neg }) => [pos, neg].some((net) => letter === "V" && netByAlias(index, net) === name))
  );
}

/**
 * The resistors, capacitors and coils by which a net hangs from one that the bench has. None where another part may
 * drive it on the way, nor for a single one, behind which there is nothing to see.
 */
function hangingParts(bench: ProbedBench, probe: string, index: DesignIndex, ground: string | null): string[] {
  const [letter, name = ""] = read(probe);
  const isIn = (net: string) => net === ground || reaches(bench, `V(${net})`, index);
  const isPassive = (ref: string) => /^(?:R|C|L|FB)\d/.test(ref) && index.pinsOf.get(ref)?.length === 2;
  const start = letter === "V" ? name : index.pinsOf.get(name)?.find(({ net }) => !isIn(net))?.net;
  const [nets, parts] = [new Set(start === undefined ? [] : [start]), new Set<string>()];
  let isFed = false;
  for (const net of nets) {
    const nodes = index.nets.get(net)?.nodes ?? [];
    if (nodes.some(({ type }) => /^(?:output|power_out)/.test(type ?? ""))) return [];
    for (const { ref } of nodes.filter(({ ref }) => isPassive(ref) && !index.parts.get(ref)?.dnp)) {
      const other = index.pinsOf.get(ref)!.find((pin) => pin.net !== net)?.net;
      if (other === undefined || bench.exclude.includes(ref)) continue;
      if (isIn(other)) isFed ||= other !== ground && !ref.startsWith("C");
      else if (index.nets.get(other)!.nodes.every((node) => isPassive(node.ref))) nets.add(other);
      else continue;
      parts.add(ref);
    }
  }
  return isFed && parts.size > 1 && (letter === "V" || parts.has(name)) ? [...parts] : [];
}

/**
 * What a probe or a measure is of: a name alone is a net's. A net gets its full name, or its chip's "V(SOIL)", typed
 * again, would be another signal than the V(/SOIL) that is there.
 */
export function probeOf(text: string, index: DesignIndex | null = null): string {
  const [, typed = ""] = /^V\s*\((.+)\)$/i.exec(text) ?? [];
  const [net, ...others] = index?.aliases.get(typed.trim()) ?? [];
  if (net !== undefined && others.length === 0) return `V(${net})`;
  return text === "" || /^[VI]\s*\(|^[IO]NOISE$/i.test(text) ? text : `V(${text})`;
}

// How a current divides between ways that lie beside one another: what flows in a network of resistors.

/** Joins two nodes, which are numbered from 0. */
export interface Resistor {
  ends: [number, number];
  /** Its conductance, in any unit. */
  conductance: number;
}

/**
 * Takes the nodes out one by one, those with the fewest neighbours first, and joins each one's neighbours as it had
 * joined them. Answers the nodes' voltages for what comes in at each; what comes in at joined nodes must add up to 0.
 */
export function network(count: number, resistors: readonly Resistor[]): (amps: readonly number[]) => number[] {
  const joined = Array.from({ length: count }, () => new Map<number, number>());
  const join = (a: number, b: number, conductance: number) => {
    joined[a]!.set(b, (joined[a]!.get(b) ?? 0) + conductance);
    joined[b]!.set(a, (joined[b]!.get(a) ?? 0) + conductance);
  };
  for (const { ends, conductance } of resistors) if (ends[0] !== ends[1]) join(...ends, conductance);
  const left = new Set(joined.keys());
  const taken = joined.map(() => {
    let node = -1;
    for (const each of left) if (node < 0 || joined[each]!.size < joined[node]!.size) node = each;
    left.delete(node);
    const ways = [...joined[node]!];
    const all = ways.reduce((sum, [, conductance]) => sum + conductance, 0);
    for (const [i, [a, toA]] of ways.entries()) {
      joined[a]!.delete(node);
      for (const [b, toB] of ways.slice(i + 1)) join(a, b, (toA * toB) / all);
    }
    return { node, ways, all };
  });
  return (amps) => {
    const [rest, volts] = [[...amps], amps.map(() => 0)];
    for (const { node, ways, all } of taken) for (const [to, part] of ways) rest[to]! += (rest[node]! * part) / all;
    for (const { node, ways, all } of taken.toReversed())
      if (all > 0) volts[node] = ways.reduce((sum, [to, part]) => sum + part * volts[to]!, rest[node]!) / all;
    return volts;
  };
}

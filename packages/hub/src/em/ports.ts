// Takes off a solve's S-parameters what its ports add to them.

import type { ComplexPair } from "@gavrovesk/protocol/wire/em";
import { complex, div, mul, sub } from "@gavrovesk/tline/matching";
import type { SMatrix, SweepResult } from "./job.js";

/**
 * What a port's way to the ground adds is no part of the board, and is taken off the S-parameters. In H, for each port.
 */
export function withoutPorts(result: SweepResult, henries: readonly number[]): SweepResult {
  const taken = (f: readonly number[], S: SMatrix) =>
    henries.reduce((S, henries, port) => withoutSeries(f, S, port, henries / result.ohms[port]!), S);
  const { freq, S, dense } = result;
  return { ...result, S: taken(freq, S), dense: dense && { f: dense.f, S: taken(dense.f, dense.S) } };
}

/** `seconds` is the inductance before a port, over the port's impedance. */
function withoutSeries(f: readonly number[], S: SMatrix, port: number, seconds: number): SMatrix {
  const at = (i: number, j: number, k: number) => complex(...S[i]![j]![k]!);
  const rest = (i: number, j: number, k: number) => sub(complex(i === j ? 1 : 0), at(i, j, k));
  return S.map((row, i) =>
    row.map((entries, j) =>
      entries.map((_, k): ComplexPair => {
        const x = complex(0, 2 * Math.PI * f[k]! * seconds);
        const share = div(x, sub(complex(2), mul(x, rest(port, port, k))));
        const { re, im } = sub(at(i, j, k), mul(share, mul(rest(i, port, k), rest(port, j, k))));
        return [re, im];
      }),
    ),
  );
}

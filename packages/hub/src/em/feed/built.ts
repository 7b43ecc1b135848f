// What a feed reflects as it will be made. The 3D model's line has thin copper and no solder mask, so its impedance is
// off the board's: what that makes between the two ends is reckoned by the cross-sections, and added to the solve.

import type { ComplexPair, FeedBandResult, FeedResponse, FeedSection, SectionLines } from "@gavrovesk/protocol/wire/em";
import { add, type Complex, complex, div, mul, zToGamma } from "@gavrovesk/tline/matching";

type Section = Pick<FeedSection & SectionLines, "from" | "to" | "z2d" | "z2dModel" | "eeff2dModel">;

/** In ohms: a line that is nearer counts as the board's. */
const SAME_LINE = 2;
const C0 = 299_792_458_000;

/** Null where the model's lines are the board's, or one of them is not known. */
export function builtResponse(response: FeedResponse, sections: readonly Section[], ohms: number): FeedResponse | null {
  const known = sections.flatMap(({ from, to, z2d, z2dModel, eeff2dModel: eeff }) =>
    z2d !== null && z2dModel !== null && eeff !== null ? { length: to - from, z2d, z2dModel, eeff } : [],
  );
  const isOff = known.some(({ z2d, z2dModel }) => Math.abs(z2d - z2dModel) > SAME_LINE);
  if (!isOff || known.length < sections.length) return null;
  const moved = (which: "s11" | "s22", chain: typeof known) =>
    response[which].map(([re, im], i): ComplexPair => {
      const reflected = (of: "z2d" | "z2dModel") => reflectedBy(chain.map((line) => ({ ...line, z: line[of] })));
      const [built, modelled] = [reflected("z2d")(response.f[i]!, ohms), reflected("z2dModel")(response.f[i]!, ohms)];
      return [re + built.re - modelled.re, im + built.im - modelled.im];
    });
  return { ...response, s11: moved("s11", known), s22: moved("s22", known.toReversed()) };
}

/** A chain of lines that ends in the ports' own impedance. Lengths are mm. */
const reflectedBy =
  (lines: readonly { length: number; z: number; eeff: number }[]) =>
  (f: number, ohms: number): Complex => {
    const seen = lines.reduceRight((load, { length, z, eeff }) => {
      const [own, turn] = [complex(z), complex(0, Math.tan((2 * Math.PI * f * Math.sqrt(eeff) * length) / C0))];
      return mul(own, div(add(load, mul(own, turn)), add(own, mul(load, turn))));
    }, complex(ohms));
    return zToGamma(seen, ohms);
  };

/** A band's worst S11 as the feed will be made. */
export const builtS11 = ({ s11, built = s11 }: Pick<FeedBandResult, "s11" | "built">): number => built;

// Which narrow pads only hang on a line with an impedance: those of parts to ground, and of what feeds a supply into
// it. The line runs on past them, as wide as ever; it ends on its chips, sockets and the parts in series with it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { CopperSettings } from "../design/copper/types.js";
import { padName, padsByNet } from "./checks/survey.js";

/** What may hang on a line. A socket's other pads are ground, too. */
const isSmall = ({ reference }: FootprintInfo): boolean => /^(?:C|L|R|D|FB|TVS)\d/.test(reference);

/** Those of some nets that are no pair's. */
export function hangingPads(
  board: BoardFile,
  nets: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
): Map<string, string[]> {
  const lines = nets.filter((net) => geometry(net).controlled && geometry(net).kind !== "diff");
  return new Map(
    lines.flatMap((net) => {
      const pads = padsByNet(board).get(net) ?? [];
      const othersOf = ({ pads }: FootprintInfo) => pads.flatMap((pad) => (pad.net && pad.net !== net ? pad.net : []));
      const isEnd = (part: FootprintInfo) =>
        !isSmall(part) || othersOf(part).some((other) => geometry(other).controlled);
      const others = pads.filter(({ part }) => !isEnd(part));
      // Behind a part to another net the line may go on though the plan doesn't say so.
      const hanging =
        pads.length - others.length > 1 ? others : others.filter(({ part }) => othersOf(part).every(isGround));
      const narrow = hanging.filter(({ size }) => Math.min(...size) < geometry(net).width);
      const isLine = pads.length - hanging.length > 1 && narrow.length > 0;
      return isLine ? [[net, narrow.map(padName)]] : [];
    }),
  );
}

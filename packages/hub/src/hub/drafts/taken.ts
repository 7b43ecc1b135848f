// What a staged board edit does, made again, to parts that it left alone where it was staged: an update from the schematic
// takes in all that has come there since, which nobody has reviewed.

import { boardPads, compareTexts, EDITED, type ItemChange } from "@gavrovesk/protocol/kicad/compare";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { withoutRedrawn } from "@gavrovesk/protocol/kicad/redrawn";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { firstFew, joined } from "@gavrovesk/protocol/text";
import type { Hub } from "../../hub.js";
import { readAlike } from "../restore/format.js";
import { inThread } from "../thread.js";

/** A line for the parts that the change from `now` to `made` takes in, and that from `base` to `head` did not. */
export async function takenIn(
  hub: Hub,
  projectId: string,
  pcb: string,
  versions: readonly [base: string | null, head: string, now: string, made: string],
): Promise<string[]> {
  const texts = await readAlike(hub, projectId, versions, pcb);
  if (!texts.every((text) => text !== null)) return [];
  const parts = await inThread(import.meta.url, partsBeyond, texts as [string, string, string, string]);
  return parts.length > 0 ? [`also on the board: ${firstFew(parts, 4, ", ")}`] : [];
}

/** The parts that only the second of two changes is about, and what it does to them. Threads call it. */
export function partsBeyond(base: string, head: string, now: string, made: string): string[] {
  const known = new Set(partChanges(base, head).flatMap(refsOf));
  const beyond = partChanges(now, made).filter((change) => !refsOf(change).some((ref) => known.has(ref)));
  if (beyond.length === 0) return [];
  const pads = padChanges(now, made);
  return beyond.flatMap((change) => {
    if (change.type !== "changed")
      return `${(change.type === "added" ? change.after : change.before).label} ${change.type}`;
    const { before, detail } = change;
    const rest = detail.split(", ").filter((one) => one !== EDITED && !one.startsWith("pad "));
    const what = joined([...(pads.get(before.ref ?? "") ?? []), ...rest], ", ");
    return what ? `${before.label} ${what}` : [];
  });
}

const partChanges = (from: string, to: string): ItemChange[] =>
  withoutRedrawn(compareTexts("pcb", from, to) ?? []).filter(
    (change) => (change.type === "removed" ? change.before : change.after).kind === "footprint",
  );

const refsOf = (change: ItemChange): string[] =>
  [change.type === "added" ? [] : change.before, change.type === "removed" ? [] : change.after]
    .flat()
    .flatMap(({ ref }) => ref ?? []);

/** By part, its pads that came onto another net. One that only got another name, as KiCad gives after a new part's, is none. */
function padChanges(from: string, to: string): Map<string, string[]> {
  const [was, is] = [from, to].map(netsOfPads);
  const moves = unique([...was!.keys(), ...is!.keys()]).map((pad) => ({
    pad,
    old: was!.get(pad) ?? NO_NET,
    now: is!.get(pad) ?? NO_NET,
  }));
  const ends = (side: "old" | "now", other: "old" | "now") =>
    new Map(
      [...groupBy(moves, (move) => move[side])].map(([net, all]) => [net, new Set(all.map((one) => one[other]))]),
    );
  const [became, came] = [ends("old", "now"), ends("now", "old")];
  const isRenamed = ({ old, now }: (typeof moves)[number]) => {
    const sources = came.get(now)!;
    return (
      old !== NO_NET &&
      now !== NO_NET &&
      became.get(old)!.size === 1 &&
      sources.size === 1 + Number(sources.has(NO_NET))
    );
  };
  const moved = moves.filter((move) => move.old !== move.now && !isRenamed(move));
  const byPart = groupBy(moved, ({ pad }) => pad.split("\n")[0]!);
  return new Map(
    [...byPart].map(([ref, all]) => [ref, all.map(({ pad, old, now }) => `pad ${pad.split("\n")[1]} ${old} → ${now}`)]),
  );
}

const NO_NET = "—";

/** By reference and number. */
const netsOfPads = (board: string): Map<string, string> =>
  new Map(
    boardPads(board).flatMap(({ ref, pad, net }) =>
      net.startsWith("unconnected-") ? [] : [[`${ref}\n${pad}`, unescapeNet(net)]],
    ),
  );

// The length of a net's path against the track lengths that KiCad sums.
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet } from "@gavrovesk/kicad/connectivity";
import { netRoute, trackWays } from "@gavrovesk/kicad/netpath";
import { copperItems } from "@gavrovesk/kicad/route";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { expect, test } from "vitest";
import { demoBoards, pcbnew } from "../../../testing/kicad.js";

test("unbranched nets are as long as KiCad says", () => {
  const files = demoBoards();
  const said = pcbnew(
    `
def lengths(file):
    total = {}
    board = pcbnew.LoadBoard(file)
    tracks = board.Tracks()
    for track in (tracks[i] for i in range(len(tracks))):
        if track.GetClass() != 'PCB_VIA':
            total[str(track.GetNetname())] = total.get(str(track.GetNetname()), 0) + track.GetLength() / 1e6
    return total
print(json.dumps([lengths(file) for file in sys.argv[1:]]))
`,
    ...files,
  );
  const lengths: Record<string, number>[] = JSON.parse(said.trim().split("\n").at(-1)!);
  let compared = 0;
  for (const [i, file] of files.entries()) {
    const board = new BoardFile(file, readFileSync(file, "utf8"));
    for (const [net, length] of Object.entries(lengths[i]!)) {
      if (copperItems(board).some((item) => item.net === net && item.kind === "arc")) continue;
      const { path, pieces, pads } = netRoute(board, net);
      // Every piece on the path: nothing branches off, not even inside a pad.
      if (pads.length !== 2 || path.length !== pieces.length) continue;
      compared++;
      const ours = path.reduce((sum, piece) => sum + piece.length, 0);
      expect(Math.abs(ours - length), `${net} of ${basename(file)}`).toBeLessThan(0.001);
    }
  }
  expect(compared).toBeGreaterThan(200);
});

test("tracks lead to every pad that their copper joins, also over corners, rims and crossings", () => {
  let asked = 0;
  const missed = demoBoards().flatMap((file) => {
    const board = new BoardFile(file, readFileSync(file, "utf8"));
    const copper = groupBy(copperItems(board), ({ net }) => net);
    return [...copper].flatMap(([net, own]) => {
      const islands = net === null || own.length > MOST ? [] : (islandsByNet(board, [net]).get(net) ?? []);
      // In a pour, tracks don't tell how it flows.
      if (islands.flat().some(({ kind }) => kind === "fill" || kind === "shape")) return [];
      const wayOf = trackWays(board, net!, own);
      return islands.flatMap((items) => {
        const [first, ...pads] = unique(items.flatMap(({ kind, id }) => (kind === "pad" ? id : [])));
        if (items.every(({ kind }) => kind === "pad")) return [];
        asked += pads.length;
        return pads.flatMap((pad) => (wayOf(first!, pad) === null ? `${basename(file)} ${net} ${first} ${pad}` : []));
      });
    });
  });
  expect(missed).toEqual([]);
  expect(asked).toBeGreaterThan(2000);
});

/** Of a larger net, that takes long. */
const MOST = 500;

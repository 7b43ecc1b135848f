// What agents read of a board against what KiCad reads of it, and a board changed through the tools.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { expect, it } from "vitest";
import { DEMOS, pcbnew } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { type Chat, chat, chatOf } from "./chat.js";

/**
 * Reads the cells of a Markdown table. The first two lines are its header and its rule; "| 1 | GND
 * |" loses two characters at each end and gives ["1", "GND"]. An answer must hold a single table,
 * or the header of a second one would count as a row.
 */
const rowsOf = (answer: string) =>
  answer
    .split("\n")
    .filter((line) => line.startsWith("| "))
    .slice(2)
    .map((line) => line.slice(2, -2).split(" | "));

/**
 * The shape of the JSON that the script below prints. Lengths are in millimetres and areas in
 * square millimetres.
 */
interface Truth {
  parts: {
    ref: string;
    back: boolean;
    /**
     * `size` is measured along the board's axes, so a pad turned by 90° has its sides swapped.
     * `ends` counts track ends and vias of the pad's own net that touch it on a shared copper
     * layer, with 1 µm of slack. A track with both ends in the pad counts twice, and a pad without
     * a net has 0.
     */
    pads: { number: string; net: string; at: [number, number]; size: [number, number]; ends: number }[];
  }[];
  /**
   * Total track length for each layer; vias are left out and counted by themselves.
   */
  tracks: Record<string, number>;
  vias: number;
  /**
   * Filled area for each layer. KiCad counts in nanometres, so square units are divided by 1e12.
   * Rule areas have no copper and are skipped.
   */
  fills: Record<string, number>;
}

/** What KiCad's own Python reads of a board. */
const TRUTH = `
board = pcbnew.LoadBoard(sys.argv[1])
mm = pcbnew.ToMM
# KiCad 10's lists can't be iterated in every Python.
all = lambda items: [items[i] for i in range(len(items))]
ends = []
tracks = {}
for t in all(board.Tracks()):
    via = t.GetClass() == "PCB_VIA"
    points = [t.GetPosition()] if via else [t.GetStart(), t.GetEnd()]
    width = t.Cast().GetWidth(pcbnew.F_Cu) if via else t.GetWidth()
    ends += [(t, point, width) for point in points]
    if not via:
        name = str(pcbnew.LayerName(t.GetLayer()))
        tracks[name] = tracks.get(name, 0) + mm(t.GetLength())
def copper_ends(pad):
    found = 0
    for t, point, width in ends:
        if t.GetNetCode() != pad.GetNetCode() or pad.GetNetCode() == 0: continue
        layers = [l for l in t.GetLayerSet().Seq() if pcbnew.IsCopperLayer(l) and pad.IsOnLayer(l)]
        if layers and pad.GetEffectiveShape(layers[0]).Collide(point, width // 2 + 1000): found += 1
    return found
def as_it_lies(pad):
    # What is drawn beside a custom pad's anchor is its copper, too.
    if pad.GetShape() == pcbnew.PAD_SHAPE_CUSTOM:
        box = pad.GetBoundingBox()
        return [mm(box.GetWidth()), mm(box.GetHeight())]
    size = [mm(pad.GetSize().x), mm(pad.GetSize().y)]
    return size[::-1] if round(pad.GetOrientationDegrees()) % 180 == 90 else size
fills = {}
for z in all(board.Zones()):
    if z.GetIsRuleArea(): continue
    for l in z.GetLayerSet().Seq():
        name = str(pcbnew.LayerName(l))
        fills[name] = fills.get(name, 0) + z.GetFilledPolysList(l).Area() / 1e12
print(json.dumps({
  "parts": [{"ref": str(f.GetReference()), "back": f.IsFlipped(), "pads": [{
    "number": str(p.GetNumber()), "net": str(p.GetNetname()), "at": [mm(p.GetPosition().x), mm(p.GetPosition().y)],
    "size": as_it_lies(p), "ends": copper_ends(p)} for p in all(f.Pads())]}
    for f in all(board.Footprints())],
  "tracks": tracks, "vias": sum(1 for t in all(board.Tracks()) if t.GetClass() == "PCB_VIA"), "fills": fills}))
`;

it("tells every part, pad, track and pour of a board as KiCad has them", async () => {
  const design = join(DEMOS, "stickhub");
  const { call } = await chat({ design, kicads: KICADS });
  const ask = (what: string, more: object = {}) => call("board_get", { what, ...more });
  const truth = JSON.parse(pcbnew(TRUTH, join(design, "StickHub.kicad_pcb"))) as Truth;

  const summary = await ask("summary");
  const back = truth.parts.filter((part) => part.back).length;
  expect(summary).toContain(`Footprints: ${truth.parts.length}, `);
  expect(summary).toContain(`; ${back} on the back;`);
  for (const [layer, length] of Object.entries(truth.tracks))
    expect(Math.abs(Number(new RegExp(`${layer} (\\d+) mm`).exec(summary)![1]) - length)).toBeLessThan(1);
  // The summary lists vias in groups, each as a count before "×", so groups of 12 and 3 add up to
  // 15.
  const vias = [...summary.split(" Vias: ")[1]!.matchAll(/(\d+) × /g)].reduce(
    (sum, [, count]) => sum + Number(count),
    0,
  );
  expect(vias).toBe(truth.vias);
  // One layer can be filled by several zones, so the figures in the sixth column that start with
  // the layer's name are added up before the comparison.
  for (const [layer, area] of Object.entries(truth.fills)) {
    const told = rowsOf(await ask("zones")).flatMap((row) =>
      row[5]!.split(", ").filter((fill) => fill.startsWith(layer)),
    );
    const sum = told.reduce((sum, fill) => sum + Number(fill.split(" ")[1]), 0);
    // Allows 1% and another 1 mm² for each figure added, since each may be rounded: three figures
    // for 500 mm² may be off by less than 8.
    expect(Math.abs(sum - area), layer).toBeLessThan(0.01 * area + told.length);
  }

  const edges = await ask("edges");
  expect(edges).toContain(" mm, no rectangle: the outline runs arc to 152.25, 80; 157, 80; ");
  expect(edges).toContain(" of an edge of the box round the outline, and how far inside it");
  const [width, height] = /^Board (\S+) × (\S+) mm/.exec(edges)!.slice(1).map(Number);
  // Counted from the middle, no part would reach beyond half a side.
  const ends = rowsOf(edges).map(([edge, , along]) => {
    // Places along the top and bottom run across the width, those on the other edges along the
    // height. Dividing by that side makes them comparable: "10 to 20" on a side of 100 mm becomes
    // 0.1 and 0.2.
    const side = /top|bottom/.test(edge!) ? width! : height!;
    return along!.split(" to ").map((at) => Number(at) / side);
  });
  // Counted from a corner, places run from about 0 to 1; the slack below 0 is for parts that
  // overhang the edge.
  expect(Math.min(...ends.flat())).toBeGreaterThan(-0.1);
  expect(Math.max(...ends.flat())).toBeGreaterThan(0.9);

  // A part is asked for by its reference, so one that several footprints share could not be
  // matched to its pads.
  const known = truth.parts.filter(({ ref }) => truth.parts.filter((part) => part.ref === ref).length === 1);
  expect(known.length).toBeGreaterThan(20);
  // Adds up the connections seen, so that the check at the end can tell that the copper column was
  // not compared on empty pads alone.
  let attached = 0;
  for (const { ref, pads } of known) {
    const rows = rowsOf(await ask("part", { ref }));
    expect(rows, ref).toHaveLength(pads.length);
    // Rows and pads are paired by position, so the tool has to list pads in KiCad's order.
    for (const [i, { number, net, at, size, ends }] of pads.entries()) {
      const [told, , toldNet, place, extent, , copper] = rows[i]! as string[];
      // KiCad hands out net names in escaped form, while the tool shows them readable. An empty
      // number or net, or no copper, is shown as a dash.
      expect([told, toldNet, copper!.split(" ")[0]], `${ref} pad ${number}`).toEqual([
        number || "—",
        unescapeNet(net) || "—",
        ends === 0 ? "—" : String(ends),
      ]);
      // Place and extent become four numbers in the order x, y, width, height, to line up with
      // `at` and `size`. `parseFloat` ignores a unit behind the number, and also the index that
      // `map` passes along.
      const numbers = [...place!.split(", "), ...extent!.split(" × ")].map(Number.parseFloat);
      // Rounding to two decimals shifts a value by up to 0.005; the limit lies just above that, to
      // leave room for floating-point error.
      for (const [j, value] of [...at, ...size].entries()) expect(Math.abs(numbers[j]! - value)).toBeLessThan(0.0051);
      attached += ends;
    }
  }
  expect(attached).toBeGreaterThan(100);
});

/** A chat whose turn runs, so that it may take its own steps back. */
async function running(demo: string): Promise<Chat> {
  // The script's only step hangs, so the turn stays open while the test calls tools.
  const made = await chat({ design: join(DEMOS, demo), kicads: KICADS, script: { turns: [[{ hang: "polite" }]] } });
  const { stage, threadId } = made;
  await stage.hub.send(threadId, "Go on");
  // The recorded base is what "start" and `since` refer to later, so no edit may come before it.
  await eventually(() => expect(stage.events("TurnBaseRecorded")).toHaveLength(1));
  return made;
}

it("changes a board, finds where its parts fit and what can be routed, and takes all back", async () => {
  const made = await running("interf_u");
  const { call, stage } = made;
  const { hub, projectId } = stage;
  const ask = (what: string, more: object = {}) => call("board_get", { what, ...more });
  // Operations given in one call go to the tool as one list and are saved as one version.
  const edit = (...ops: object[]) => call("pcb_edit", { ops });
  const file = join(stage.root, "interf_u.kicad_pcb");
  // Kept as raw bytes, because the restore at the end has to give back the same file byte for
  // byte.
  const start = readFileSync(file);

  expect(await ask("routable")).toBe("Nothing to route: every connection is made.");
  // The board starts fully routed, so a net is ripped up to have something to route. The version
  // is kept to return to after the whole turn has been undone.
  const [, ripped] = /^Saved (v[0-9a-f]{7})\. /.exec((await edit({ op: "rip_up", net: "/PC-A8" }))!)!;
  const open = /missing connections? on \/PC-A8/;
  expect(await ask("unrouted", { net: "PC-A8" })).toMatch(open);
  // Two questions asked at once about the same board must get the same answer.
  const [first, second] = await Promise.all([ask("routable"), ask("routable")]);
  expect(first).toMatch(/^Vesk's router, nothing written, on F\.Cu and B\.Cu: it can draw [1-9]/);
  expect(second).toBe(first);
  // The entry is compared by identity: asking again about an unchanged board must leave this very
  // object in place, and the edit further down must replace it.
  const run = hub.routableChecks.get(projectId)!;
  await ask("routable");
  expect(hub.routableChecks.get(projectId)).toBe(run);

  // KiCad has nothing against a place that is offered, nor against where the part's reference goes.
  const fits = await ask("fits", { ref: "C2", near: "U2.20" });
  // Takes the first place offered. The full match turns into NaN under `Number` and is skipped by
  // the leading comma.
  const [, x, y, rotation] = /^1\. at (\S+), (\S+), turned (\d+):/m.exec(fits)!.map(Number);
  const placed = await edit({ op: "place", ref: "C2", at: [x, y], rotation, tracks: "remove" });
  expect(placed).toMatch(/^Saved v/);
  expect(placed).toMatch(/^DRC errors /m);
  expect(placed).not.toMatch(/^\+/m);
  // With a radius of 0.1 mm, C2 is found only if it went where the offer said.
  expect(await ask("near", { at: [x, y], r: 0.1 })).toContain("| part | C2 |");
  // Compared with the start of the turn, both edits show: C2 from the placing and the via from the
  // earlier rip-up.
  expect(await ask("changes", { since: stage.events("TurnBaseRecorded")[0]!.commit })).toMatch(
    /^Since v\w{7}:\n## interf_u\.kicad_pcb\n[\s\S]*\n\| changed \| C2 \(47pF\) \|[\s\S]*\n\| removed \| Via \| \/PC-A8 \|/,
  );
  expect(await ask("routable")).toMatch(/it can draw/);
  expect(hub.routableChecks.get(projectId)).not.toBe(run);

  const [, latest] = /^Saved (v\w{7})/.exec(placed)!;
  // This is already the current version, so nothing is saved, yet the answer still reports the DRC
  // counts.
  expect(await call("design_restore", { to: latest })).toMatch(/^Already at that version\.\nDRC errors \d+, opens/);
  // A well-formed version that doesn't exist is refused, and the restore after it still finds the
  // board as it was.
  expect(await call("design_restore", { to: "v0000000" })).toMatch(/^✗ Not done: v0000000 is not a version/);
  // Both edits are undone in one step, which itself is saved as a new version; with the net's
  // tracks back, no connection is open.
  expect(await call("design_restore", { to: "start" })).toMatch(
    /^Restored\. Saved v[0-9a-f]{7}\.\nBack at the start of this turn\.\nDRC errors \d+, opens 0$/,
  );
  expect(readFileSync(file).equals(start)).toBe(true);
  // Its own step had said what it changed then.
  expect(await call("design_restore", { to: ripped })).toMatch(
    /^Restored\. Saved v\w{7}\.\nDRC errors \d+, opens [1-9]\d*$/,
  );
  // The first count is 0, as the board had no open connections before this restore. The second may
  // be any number here, because the reply above already had to show at least one.
  expect(stage.events("BoardChecked").at(-1)!.counts!.open).toEqual([0, expect.any(Number)]);
});

it("refuses calls that ask for nothing it can answer, and writes only what the chat's mode allows", async () => {
  const direct = await chat({ design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { stage, call } = direct;
  const { hub, projectId, root } = stage;
  const pcb = (await hub.design(projectId)).design.pcb!;
  // Some neighbours differ on purpose. Pads without `refs` or `net` is a refused call, while an
  // empty `refs` is a valid question that finds nothing. 61 operations are one more than the limit
  // of 60 that the answer names.
  const cases: [tool: string, input: object, answer: RegExp][] = [
    ["board_get", { what: "summary", net: "nowhere" }, /^✗ No net named “nowhere”\. Try nets_find\.$/],
    ["board_get", { what: "part", ref: "X9" }, /^✗ No footprint X9 on the board\.$/],
    ["board_get", { what: "pads" }, /^✗ pads needs refs or net\.$/],
    ["board_get", { what: "pads", refs: [] }, /^No such pads\.$/],
    ["board_get", { what: "near", at: [-500, -500] }, /^Nothing within 2 mm of \(-500, -500\)\.$/],
    ["board_get", { what: "fits", ref: "X9" }, /^✗ Not done: No footprint X9 on the board\.$/],
    ["board_get", { what: "colours" }, /^✗ .*what/],
    ["pcb_edit", { ops: Array(61).fill({ op: "sync" }) }, /^✗ .*60/],
    ["pcb_edit", { ops: [{ op: "sync" }], apply: true }, /^✗ .*apply/],
    ["pcb_edit", { ops: [{ op: "flip", ref: "C1", far: 1 }] }, /^✗ Not done: op 1 \(flip\): unknown field far\./],
  ];
  // The input serves as the message, so a failing case can be told from the others.
  for (const [tool, input, answer] of cases) expect(await call(tool, input), JSON.stringify(input)).toMatch(answer);

  const before = readFileSync(join(root, pcb), "utf8");
  // The same edit goes to both chats, so only the mode can explain the different answers.
  const lock = { ops: [{ op: "lock", refs: ["C1"] }] };
  const plan = await chatOf(stage, hub.createThread(projectId, { mode: "plan" }));
  expect(await plan.call("pcb_edit", lock)).toMatch(/^✗ Plan chat: the board is read-only/);
  // In review mode the edit is kept as a draft. This chat then sees C1 locked, the first chat
  // still sees it unlocked, and the file on disk keeps its text.
  const staged = await chatOf(stage, hub.createThread(projectId, { mode: "review" }));
  expect(await staged.call("pcb_edit", lock)).toMatch(/^Drafted .*\(waiting for the person to approve\)\. ./);
  expect(await staged.call("board_get", { what: "part", ref: "C1" })).toContain(", locked");
  expect(await call("board_get", { what: "part", ref: "C1" })).not.toContain(", locked");
  // The same question gets two answers: the first chat is offered places for C1, while the drafted
  // lock holds it where it is in the other.
  expect(await call("board_get", { what: "fits", ref: "C1" })).toMatch(/\nTo put it there: pcb_edit place/);
  expect(await staged.call("board_get", { what: "fits", ref: "C1" })).toMatch(/\nC1 is locked, so it stays/);
  expect(readFileSync(join(root, pcb), "utf8")).toBe(before);

  // The list is never closed, so the board can't be parsed. This comes last because it spoils the
  // file for any later question; the tool has to answer with the file's name and a reason.
  writeFileSync(join(root, pcb), "(kicad_pcb");
  expect(await call("board_get", { what: "rules" })).toMatch(new RegExp(`^✗ ${pcb} could not be read: .`));
});

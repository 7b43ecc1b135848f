// Copper that we find, add and tidy, judged by KiCad's own checks on its demo boards.
import { readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { BoardFile, mmText, toIU } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { child, childrenOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { kw, L, str } from "@gavrovesk/kicad/format";
import {
  type BuiltTrack,
  buildTrack,
  type ClearanceRules,
  type CopperItem,
  cleanupSet,
  connectPath,
  copperGraph,
  copperItems,
  obstacles,
  reach,
} from "@gavrovesk/kicad/route";
import { type RouteStepSpec, routeStep } from "@gavrovesk/kicad/steproute";
import { expect, test } from "vitest";
import { copyOf, filesBelow, kicadCli, pcbnew, random, rounds } from "../../../testing/kicad.js";

/**
 * What the rules ask of one net, in millimetres. The script in `demo` prints objects of this
 * shape, dividing KiCad's internal nanometres by 1e6, so the field names there and here must stay
 * the same.
 */
interface Asked {
  /**
   * The larger of the net class's clearance and the board's minimum, as worked out in `demo`.
   */
  clearance: number;
  width: number;
  via: { size: number; drill: number };
}

/** The boards of a test: a small one, or the demos that GAVROVESK_DEMOS names, joined by commas. */
const demos = (usual: string) => (process.env.GAVROVESK_DEMOS ?? usual).split(",");

/** A copy of a demo board, what its project asks of each net as KiCad reads it, and what KiCad's checks find on it. */
const demo = cached((name: string) => {
  const file = filesBelow(copyOf(name), ".kicad_pcb")[0]!;
  const said = pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
settings = board.GetDesignSettings()
def asked(net):
    kind = net.GetNetClassSlow()
    via = { 'size': kind.GetViaDiameter() / 1e6, 'drill': kind.GetViaDrill() / 1e6 }
    clearance = max(kind.GetClearance(), settings.m_MinClearance)
    return { 'clearance': clearance / 1e6, 'width': kind.GetTrackWidth() / 1e6, 'via': via }
nets = [[str(name), asked(net)] for name, net in board.GetNetsByName().items()]
print(json.dumps([settings.m_CopperEdgeClearance / 1e6, settings.m_HoleToHoleMin / 1e6, nets]))
`,
    file,
  );
  // pcbnew may print messages of its own before the result, so only the last line is parsed. The
  // script must therefore print its JSON last and on one line.
  const [edge, holeToHole, nets] = JSON.parse(said.trim().split("\n").at(-1)!) as [number, number, [string, Asked][]];
  const asked = new Map(nets);
  // Copper without a net, or on a net that KiCad didn't list, gets a clearance of 0.2 mm.
  const rules: ClearanceRules = { clearance: (net) => asked.get(net ?? "")?.clearance ?? 0.2, edge, holeToHole };
  // The text is read before `judged` lets KiCad save its refilled version over the same file, so
  // the tests work on the demo's own text and not on what KiCad wrote.
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  return { board, asked, rules, before: judged(board) };
});

/**
 * Keeps one result for each name, so that tests on the same demo share the slow KiCad runs. The
 * result is shared as well, so tests must not change it; the helpers below make new boards
 * instead. As a function declaration it can be used above, before it is defined.
 */
function cached<T>(make: (name: string) => T): (name: string) => T {
  const made = new Map<string, T>();
  return (name) => {
    const one = made.get(name) ?? make(name);
    made.set(name, one);
    return one;
  };
}

/** How many of each violation a board has once KiCad has filled its zones. */
function judged({ file, text }: BoardFile): Map<string, number> {
  // Edited boards keep the file name of the board they came from, so each call overwrites what the
  // last one left on disk. Only the returned counts last.
  writeFileSync(file, text);
  // The checks look at the fills stored in the file, and these are out of date once tracks have
  // changed. The zones are therefore filled and saved before kicad-cli reads the board.
  pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board, True)
`,
    file,
  );
  const report = join(dirname(file), "drc.json");
  kicadCli("pcb", "drc", "--format", "json", "--severity-all", "-o", report, file);
  const found = JSON.parse(readFileSync(report, "utf8")) as { violations: { type: string }[] };
  const counts = new Map<string, number>();
  for (const { type } of found.violations) counts.set(type, (counts.get(type) ?? 0) + 1);
  return counts;
}

/** How many connections each board lacks once KiCad has filled its zones. */
function missing(...boards: BoardFile[]): number[] {
  // Each board gets a copy with its own number, as several versions share one file name. One start
  // of pcbnew can then measure them all, and the answers come back in the order of the arguments.
  const files = boards.map(({ file, text }, i) => {
    const copy = `${file}.${i}.kicad_pcb`;
    writeFileSync(copy, text);
    return copy;
  });
  const said = pcbnew(
    `
def missing(file):
    board = pcbnew.LoadBoard(file)
    pcbnew.ZONE_FILLER(board).Fill(board.Zones())
    board.BuildConnectivity()
    return board.GetConnectivity().GetUnconnectedCount(False)
print(json.dumps([missing(file) for file in sys.argv[1:]]))
`,
    ...files,
  );
  return JSON.parse(said.trim().split("\n").at(-1)!);
}

/**
 * Demo boards may have violations of their own, so the counts are compared with those from before
 * instead of with zero. Only these four types matter here; a type that KiCad didn't report counts
 * as 0.
 */
function expectNoWorse(after: Map<string, number>, before: Map<string, number>): void {
  for (const type of ["clearance", "shorting_items", "tracks_crossing", "copper_edge_clearance"])
    expect(after.get(type) ?? 0, type).toBeLessThanOrEqual(before.get(type) ?? 0);
}

/**
 * Changes are gathered in a TextEdit and applied to the text in one go. The board passed in stays
 * as it was, but nodes taken from it don't belong to the new board, which has to be asked for its
 * items again.
 */
const edited = (board: BoardFile, change: (edit: TextEdit) => void): BoardFile => {
  const edit = new TextEdit(board.text);
  change(edit);
  return new BoardFile(board.file, edit.apply());
};

const without = (board: BoardFile, isGone: (item: CopperItem) => boolean) =>
  edited(board, (edit) => {
    for (const item of copperItems(board)) if (isGone(item)) edit.remove(item.node);
  });

/**
 * Each length goes through KiCad's internal units and back to text, so that computed coordinates
 * are written in steps the board can hold.
 */
const lengths = (name: string, ...mm: number[]) => L(name, ...mm.map((v) => kw(mmText(toIU(v)))));

/**
 * Refers to a net by its code where the board's list of nets gives one, and by its name otherwise.
 */
const netRef = (board: BoardFile, net: string) =>
  L("net", board.nets().find(({ name }) => name === net)?.code ?? str(net));

const segmentForm = (board: BoardFile, net: string, { layer, from, to, width }: BuiltTrack["segments"][number]) => {
  const ends = [lengths("start", ...from), lengths("end", ...to), lengths("width", width)];
  return L("segment", ...ends, L("layer", str(layer)), netRef(board, net));
};

const withTrack = (board: BoardFile, net: string, { segments, vias }: BuiltTrack) =>
  edited(board, (edit) => {
    const ref = netRef(board, net);
    for (const segment of segments) edit.appendChild(board.root, segmentForm(board, net, segment));
    for (const { at, size, drill } of vias) {
      const sizes = [lengths("at", ...at), lengths("size", size), lengths("drill", drill)];
      edit.appendChild(board.root, L("via", ...sizes, L("layers", str("F.Cu"), str("B.Cu")), ref));
    }
  });

interface Link {
  net: string;
  from: string;
  to: string;
  items: CopperItem[];
}

/** The links that run from one pad to another on one layer, each with its tracks. */
function links(board: BoardFile): Link[] {
  const found: Link[] = [];
  for (const net of board.netNames()) {
    // The graph holds one net at a time, so a pair of pads found in it always belongs to the same
    // net.
    const graph = copperGraph(board, new Set([net]));
    // Every pair of pads is compared with all the copper of the board below, which would take too
    // long on large nets such as planes.
    if (graph.nodes.length > 200) continue;
    const pads = graph.nodes.filter((node) => node.kind === "pad" && node.id === node.pin).map(({ id }) => id);
    const reached = new Map(pads.map((pad) => [pad, reach(graph, pad)]));
    // Starting at i + 1 takes each pair once and never a pad with itself.
    for (const [i, from] of pads.entries()) {
      for (const to of pads.slice(i + 1)) {
        // A piece belongs to the link if it can be reached from both pads. What hangs on one of
        // them alone is left out.
        const isBetween = (id: string) => reached.get(from)!.has(id) && reached.get(to)!.has(id);
        const items = copperItems(board).filter(({ uuid }) => isBetween(uuid));
        const [first] = items;
        // `every` is true for an empty list, so `first` must be there too; pads with no track
        // between them would otherwise count as a link. One via or one track on another layer
        // rules the link out.
        if (first && items.every(({ kind, layers }) => kind === "segment" && layers[0] === first.layers[0]))
          found.push({ net, from, to, items });
      }
    }
  }
  return found;
}

test.each(demos("stickhub"))("tracks of %s that are drawn again pass KiCad's checks", (name) => {
  const { board, rules, before } = demo(name);
  const all = links(board);
  const next = random(6);
  const gone = new Set<string>();
  const count = { drawn: 0, failed: 0 };
  let now = board;
  for (let i = 0; i < rounds(8) && all.length > 0; i++) {
    // The splice takes the link out of `all`, so it can't be picked again.
    const [{ net, from, to, items }] = all.splice(Math.floor(next() * all.length), 1) as [Link];
    // Links of a net with several pads can share tracks. Once one link has been handled, others
    // that used its tracks no longer describe what is on the board.
    if (items.some(({ uuid }) => gone.has(uuid))) continue;
    for (const { uuid } of items) gone.add(uuid);
    const { width, layers } = items[0]!;
    const layer = layers[0]!;
    // Compared by uuid, not by object: `now` is a new board after each drawn link, and its items
    // are not those that `links` returned.
    const bare = without(now, ({ uuid }) => items.some((item) => item.uuid === uuid));
    const spec = { net, from, to, layer, width, corridor: 6 };
    const found = connectPath(bare, obstacles(bare), spec, rules);
    count[found.ok ? "drawn" : "failed"]++;
    // `now` is still the board with the old tracks, so a failed link stays connected and the next
    // one is tried against complete copper.
    if (!found.ok) continue;
    const path = [{ layer, points: found.points }];
    now = withTrack(bare, net, buildTrack(bare, { ...spec, path, via: { size: 0.6, drill: 0.3 } }));
  }
  // Also fails when nothing was drawn at all, since 0 isn't greater than 0.
  expect(count.drawn).toBeGreaterThan(5 * count.failed);
  expectNoWorse(judged(now), before);
});

test.each(demos("interf_u"))(
  "a routing step draws signal nets of %s as KiCad takes them, the same every time",
  (name) => {
    const { board, asked, rules, before } = demo(name);
    const counts = new Map<string, number>();
    for (const { net } of copperItems(board)) if (net !== null) counts.set(net, (counts.get(net) ?? 0) + 1);
    // Leaves out nets with 40 or more pieces of copper and those named like a supply or ground,
    // which planes or wide tracks usually serve.
    const signals = [...counts].filter(([net, count]) => count < 40 && !/GND|VCC|VDD|\+/.test(net)).map(([net]) => net);
    const next = random(4);
    // Taking names out of `signals` keeps a net from being chosen twice. The board needs at least
    // as many signal nets as there are rounds, or undefined would end up among them.
    const nets = Array.from({ length: rounds(5) }, () => signals.splice(Math.floor(next() * signals.length), 1)[0]!);
    const stripped = without(board, ({ net }) => nets.includes(net ?? ""));
    const spec: RouteStepSpec = {
      nets,
      layers: ["F.Cu", "B.Cu"],
      viaBudget: 2,
      refs: [],
      geometry: asked,
      direction: new Map([["F.Cu", "h"]]),
      cost: { bend: 0.2, via: 2, against: 1.5 },
    };
    const result = routeStep(stripped, spec, rules);
    expect(result.routed.length).toBeGreaterThan(result.failed.length);
    // Nothing is written to the board by the step itself, so a second run on the same input must
    // give the same paths.
    expect(routeStep(stripped, spec, rules)).toEqual(result);

    let now = stripped;
    // The paths come from one step and are added one after another; each is built on a board that
    // already holds those before it.
    for (const { net, from, to, path } of result.routed) {
      const { width, via } = asked.get(net)!;
      now = withTrack(now, net, buildTrack(now, { net, path, from, to, width, via }));
    }
    const [open, left] = missing(stripped, now) as [number, number];
    // Each path reported as routed must close exactly one missing connection. A path that stops
    // short of its pad, or joins what was already joined, makes the difference smaller than the
    // count.
    expect(open - left).toBe(result.routed.length);
    expectNoWorse(judged(now), before);
  },
);

/** A board after cleaning up every net. */
const cleaned = (board: BoardFile) =>
  edited(board, (edit) => {
    const { remove, extend } = cleanupSet(board, board.netNames());
    // Without anything to remove, the tests that use this would pass without testing the cleanup.
    expect(remove).not.toEqual([]);
    for (const { node } of remove) edit.remove(node);
    for (const { item, start, end, rest } of extend) {
      edit.replaceList(child(item.node, "start")!, lengths("start", ...start));
      edit.replaceList(child(item.node, "end")!, lengths("end", ...end));
      const { net, layers, width } = item;
      for (const [i, to] of (rest ?? []).entries()) {
        // Further pieces run on from the track's new end: with rest [p, q] they go from `end` to p
        // and from p to q. For the first, rest[-1] is undefined and `end` is used. They take net,
        // layer and width from the track they continue.
        const from = rest![i - 1] ?? end;
        edit.insertAfter(item.node, segmentForm(board, net!, { layer: layers[0]!, from, to, width }));
      }
    }
  });

test.each(demos("stickhub"))("cleaning up %s opens no net, whether its planes are filled or not", (name) => {
  const { board } = demo(name);
  const unfilled = edited(board, (edit) => {
    for (const zone of childrenOf(board.root, "zone"))
      for (const fill of childrenOf(zone, "filled_polygon")) edit.remove(fill);
  });
  // KiCad fills the zones of all three copies before counting, so the numbers can be compared.
  // What differs is what the cleanup saw: in the last board it had no plane copper to tell it that
  // a track is connected.
  const [before, ...after] = missing(board, cleaned(board), cleaned(unfilled)) as [number, number, number];
  expect(Math.max(...after)).toBeLessThanOrEqual(before);
});

test("KiCad and we call the same track ends dangling, and cleaning up leaves none", () => {
  const file = join(copyOf("interf_u"), "tracks.kicad_pcb");
  // For each net, what follows a track from a pad: from x to x, or at x down to another pad.
  const rows = ["0>0.7 -0.05>0.75", "0.7>0 -0.05>0.75", "0>0.7 0.3", "0>0.7 0.4", "0>2 0.2", "0>3 0>2"];
  // Row i lies at y = 50 + 10i on net i + 1. It starts with a pad at x = 45 and a track to x = 50,
  // and the row's own tracks follow, measured from x = 50. The net's text is left open so that
  // pads can add the name and tracks just close it.
  const copper = rows.flatMap((row, i) => {
    const [y, net] = [50 + 10 * i, `(net ${i + 1}`];
    const pad = (x: number, y: number) => `(footprint "L:P" (layer "F.Cu") (at ${50 + x} ${y})
      (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") ${net} "N${i}")))`;
    const tracks = ["-5>0", ...row.split(" ")].flatMap((each, j) => {
      // “0.3” has no “>”, so `to` is undefined: in the third row this gives a track at x = 50.3
      // from y = 70 down to 73, with a pad at its end.
      const [from, to] = each.split(">").map(Number) as [number, number?];
      const ends = `(start ${50 + from} ${y}) (end ${50 + (to ?? from)} ${to === undefined ? y + 3 : y})`;
      // Row and track number make the last two digits, which stays unique while both are below 10.
      // The joining tracks further down begin theirs with 9, which no row reaches.
      const uuid = `00000000-0000-4000-8000-0000000000${i}${j}`;
      const segment = `(segment ${ends} (width 0.5) (layer "F.Cu") ${net}) (uuid "${uuid}"))`;
      return to === undefined ? [segment, pad(from, y + 3)] : segment;
    });
    return [pad(-5, y), ...tracks];
  });
  // Ways that join a track's middle by so short a piece that both its ends touch that.
  const ends = ["80 50>80 58", "88 53>80.4 53", "80.4 53>80 53.4", "88 56>80.4 56", "80.4 56>80 55.6"];
  // Ends whose edge just touches another track's: of such a short piece, and past where that track leaves.
  ends.push("88 54.5>80.5 54.5", "80.5 54.5>80 54.9", "80 62>81 61", "80.5 61.5>88 61.5");
  const joining = ends.map((each, i) => {
    const [from, to] = each.split(">");
    const uuid = `00000000-0000-4000-8000-00000000009${i}`;
    return `(segment (start ${from}) (end ${to}) (width 0.5) (layer "F.Cu") (net 7) (uuid "${uuid}"))`;
  });
  const joined = ["80 50", "80 58", "88 53", "88 56", "88 54.5", "80 62", "88 61.5"].map(
    (at, i) => `(footprint "L:P" (layer "F.Cu") (at ${at}) (property "Reference" "R${i + 1}")
      (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (net 7 "N6")))`,
  );
  copper.push(...joining, ...joined);
  // The position in this list is the net's code: 0 is the empty net, N0 to N5 get 1 to 6, and N6
  // gets the 7 used by the joining tracks.
  const nets = ["", ...rows.map((_, i) => `N${i}`), "N6"].map((name, i) => `(net ${i} "${name}")`);
  const layers = '(layers (0 "F.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user))';
  const text = [`(kicad_pcb (version 20241229) (generator "pcbnew") ${layers}`, ...nets, ...copper, ")"].join("\n");
  const board = new BoardFile(file, text);
  const said = ({ text }: BoardFile) => {
    writeFileSync(file, text);
    kicadCli("pcb", "drc", "--format", "json", "--severity-all", "-o", `${file}.json`, file);
    const { violations } = JSON.parse(readFileSync(`${file}.json`, "utf8")) as {
      violations: { type: string; items: { uuid: string }[] }[];
    };
    return violations.flatMap(({ type, items }) => (type === "track_dangling" ? items[0]!.uuid : [])).sort();
  };
  const items = copperItems(board);
  // Our names count from 1, so “segment3” is items[2]. This works as a plain index because the
  // copper here, apart from pads, is all segments.
  const ours = connectivity(board).dangling.map(({ item }) => items[Number(item.slice("segment".length)) - 1]!.uuid);
  expect(said(board)).toEqual(ours.sort());
  // Keeps the comparison above from passing because both sides found nothing.
  expect(ours).toHaveLength(8);
  const tidy = cleaned(board);
  expect(said(tidy)).toEqual([]);
  // The cleanup must get rid of the dangling ends without opening a connection, so KiCad has to
  // count as many missing ones as before.
  expect(missing(tidy)).toEqual(missing(board));
});

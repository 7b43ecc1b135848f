/*
 * Checks what FileItems tells about the text of a KiCad board or sheet: which item a click picks,
 * what box frames a part or net, which lines mark a finding, which layer goes on top, and what
 * changed since an older text. The first two tests read KiCad's demo projects and take its netlist
 * as the expected answer. The others build tiny boards and sheets from strings, so that each
 * expected number can be worked out by hand from the fixtures. No state passes from one test to
 * another, as each makes its own FileItems.
 */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DesignPlots } from "@gavrovesk/hub/design/plot";
import { parseNetlist } from "@gavrovesk/hub/kicad/netlist";
import { children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { pathOf, pointOf } from "@gavrovesk/viewer/forms";
import { distanceToPath } from "@gavrovesk/viewer/geometry";
import { readScene } from "@gavrovesk/viewer/scene";
import { expect, test } from "vitest";
import { DEMOS, filesBelow, netlistText, rounds, scratch } from "../../../../testing/kicad.js";
import { schematicPins } from "../../src/lib/kicad-text.js";
import { FileItems } from "../../src/stages/design/items.js";

/**
 * With more than one round, each demo project counts whose folder or subfolders hold a schematic
 * of the project's own name: x.kicad_pro becomes x.kicad_sch, and is dropped where no such file is
 * found. Otherwise two fixed demos stand for them.
 */
const roots =
  rounds(1) > 1
    ? filesBelow(DEMOS, ".kicad_pro")
        .map((file) => file.replace(/pro$/, "sch"))
        .filter((file) => filesBelow(dirname(file), ".kicad_sch").includes(file))
    : ["pic_programmer/pic_programmer.kicad_sch", "complex_hierarchy/complex_hierarchy.kicad_sch"].map((file) =>
        join(DEMOS, file),
      );

// Coordinates are compared within one file at a time, but attached gathers over all sheets below
// the root's folder, because the netlist covers the whole design.
test.each(roots)("each pin that the netlist of %s connects lies on a wire, a label or another pin", (root) => {
  const attached = new Set<string>();
  for (const file of filesBelow(dirname(root), ".kicad_sch")) {
    const text = readFileSync(file, "utf8");
    const sheet = parseSexpr(text)!;
    const pins = schematicPins(text);
    const labels = ["label", "global_label", "hierarchical_label"].flatMap((name) => children(sheet, name));
    // A label is a point, so its position is put in twice. That makes it a path of length zero,
    // which distanceToPath can measure like a wire.
    const paths = [
      ...children(sheet, "wire").map(pathOf),
      ...labels.map((label) => [...pointOf(label, "at"), ...pointOf(label, "at")]),
    ];
    for (const { ref, pin, x, y } of pins) {
      // The pin itself is at distance 0 and must not count, so the other one has to differ in its
      // reference or its number. Two pins that touch end to end are connected without a wire.
      const meets = pins.some(
        (other) => (other.ref !== ref || other.pin !== pin) && Math.hypot(other.x - x, other.y - y) < 0.001,
      );
      if (meets || paths.some((path) => distanceToPath(path, x, y) < 0.001)) attached.add(`${ref}.${pin}`);
    }
  }
  // A hidden power pin is connected by its name.
  const nodes = parseNetlist(netlistText(root))
    .nets.filter((net) => net.nodes.length > 1)
    .flatMap((net) => net.nodes);
  // Nets of a single node were dropped above, since they connect nothing. Comparing the list
  // itself with an empty one, not its length, makes a failure name the loose pins.
  const loose = nodes.filter((node) => !attached.has(`${node.ref}.${node.pin}`) && !node.type?.startsWith("power_in"));
  expect(loose).toEqual([]);
});

test("a sheet that is drawn twice shows and finds in each use the parts that KiCad has there", async () => {
  const root = join(DEMOS, "complex_hierarchy");
  const sch = "complex_hierarchy.kicad_sch";
  const { parts } = parseNetlist(netlistText(join(root, sch)));
  const pages = await new DesignPlots(scratch()).sheetPages(root, { pro: "", pcb: null, sch });
  const uses = pages.filter(({ file }) => file === "ampli_ht.kicad_sch");
  expect(uses).toHaveLength(2);
  // Both uses read the same file text. What differs is place, whose uuidPath tells FileItems which
  // use it stands for and whose path is compared with the netlist's sheet names.
  for (const { file, ...place } of uses) {
    const text = readFileSync(join(root, file), "utf8");
    const items = new FileItems("sch", text, place.uuidPath);
    const { layers } = readScene("sch", file, text, { ...place, count: pages.length });
    // A symbol of several units is drawn with a letter behind its number, so U1A is cut to U1 to
    // match the netlist's reference.
    const drawn = new Set(
      layers.flatMap((layer) => layer.texts.map((drawn) => drawn.text.replace(/(\d)[A-Z]$/, "$1"))),
    );
    const own = parts.filter(({ sheetName }) => sheetName === place.path).map(({ ref }) => ref);
    // Without this, an empty list of own parts would let the comparisons below pass with nothing
    // found.
    expect(own.length).toBeGreaterThan(20);
    // Both sides are filtered from parts in the same order, so they can be compared without
    // sorting. A reference of the other use that was drawn here would make the left side longer.
    expect(parts.map(({ ref }) => ref).filter((ref) => drawn.has(ref))).toEqual(own);
    expect(parts.map(({ ref }) => ref).filter((ref) => items.focusBox([ref]))).toEqual(own);
    // The last step of a part's path is the uuid of its symbol in the file. Both uses share that
    // uuid, so pick has to find the reference through the use that it was made for.
    const uuids = parts.flatMap(({ ref, path }) => (ref === own[0] ? path!.split("/").at(-1)! : []));
    expect(uuids.map((uuid) => items.pick(uuid, null)?.ref)).toEqual([own[0]]);
  }
});

/**
 * The pad's centre is at 10 + 1 = 11, 10 and its size is 4 by 4, so it covers x 9 to 13 and y 8 to
 * 12. The boxes and views below are worked out from this.
 */
const PART =
  '(footprint "a" (at 10 10) (uuid "part") (property "Reference" "R1") (pad "1" smd rect (at 1 0) (size 4 4) (net 1 "A")))';
/**
 * With a width of 0.4 the copper reaches 0.2 to either side of y = 10. The track names its net by
 * number, and board() declares that number as A.
 */
const TRACK = '(segment (start 0 10) (end 9 10) (width 0.4) (layer "F.Cu") (net 1) (uuid "track"))';
const board = (...items: string[]) => `(kicad_pcb (net 1 "A") ${items.join(" ")})`;

test("a part is framed with all of the circles that it is drawn by", () => {
  // The circle's centre lands on 12, 10 and its radius is 8, so it covers x 4 to 20 and y 2 to 18.
  // The expected box lies 0.25 outside that on each side. The regular expression swaps the
  // footprint's last bracket for the circle and a new bracket.
  const round = PART.replace(/\)$/, "(fp_circle (center 2 0) (end 2 8)))");
  const box = { x1: 3.75, y1: 1.75, x2: 20.25, y2: 18.25 };
  expect(new FileItems("pcb", board(round)).focusBox(["R1"])).toEqual(box);
});

test("a track near a click wins over a footprint and over nothing, but not over a via", () => {
  const items = new FileItems("pcb", board(PART, TRACK, '(via (at 9 10) (uuid "via"))'));
  // The id is what was hit already, or null for nothing, and the point may overrule it. Half the
  // width plus the tolerance is 0.2 + 0.1 = 0.3, so a click 0.29 off the centre line takes the
  // track and one 0.31 off leaves the id as it was.
  const picked = (id: string | null, y: number) => items.pick(id, { x: 8.5, y, tol: 0.1 })?.key;
  expect([
    picked("part", 10.29),
    picked(null, 10.29),
    picked("part", 10.31),
    picked(null, 10.31),
    picked("via", 10),
  ]).toEqual(["track", "track", "part", undefined, "via"]);
  // Without a point there is nothing to overrule the id, and the item is described from it alone.
  expect(items.pick("track", null)).toEqual({ key: "track", label: "Track on F.Cu of A", net: "A", layer: "F.Cu" });
});

test("a net is framed by its pads, else by its parts", () => {
  const items = new FileItems("pcb", board(PART));
  // The node list is empty, so the box can come just from the pad that carries net A.
  expect(items.focusBox({ name: "A", nodes: [] })).toEqual({ x1: 9, y1: 8, x2: 13, y2: 12 });
  // No pad on the board has net B, so the parts of its nodes are framed instead. R2 is not on the
  // board and adds nothing, while alone it gives no box at all.
  expect(items.focusBox({ name: "B", nodes: [{ ref: "R1", pin: "2" }] })).toEqual(items.focusBox(["R1", "R2"]));
  expect(items.focusBox(["R2"])).toBeUndefined();
});

test("a lit net and a picked part are out of sight where the view has no pad, via or track of them", () => {
  const items = new FileItems("pcb", board(PART, TRACK, '(via (at 30 10) (size 1) (net 1) (uuid "via"))'));
  // Each view is 2 wide and 2 high around y = 10. A net goes in without nodes, so that it has to
  // be found by the copper that carries its name.
  const seek = (pick: { name: string } | { ref: string }, x: number) => {
    const [nets, picked] = "ref" in pick ? [[], [pick]] : [[{ ...pick, nodes: [] }], []];
    return items.outOfSight(nets, picked, { x1: x, y1: 9, x2: x + 2, y2: 11 });
  };
  const [pads, part] = [items.focusBox({ name: "A", nodes: [] }), items.focusBox(["R1"])];
  // The view from 20 to 22 has nothing of net A and gets the box to go to. Those from 12, 2 and 29
  // meet the pad, the track and the via, which is enough to stay.
  expect([20, 12, 2, 29].map((x) => seek({ name: "A" }, x))).toEqual([pads, undefined, undefined, undefined]);
  // The view from 2 to 4 shows the track, but that is no part of R1, so the part's box is
  // returned.
  expect([2, 10].map((x) => seek({ ref: "R1" }, x))).toEqual([part, undefined]);
  // Undefined also comes back for a net that has nothing on the board, since there is no place to
  // go to.
  expect(seek({ name: "B" }, 2)).toBeUndefined();
});

test("a finding's tracks and wires are marked from end to end", () => {
  const sheet = '(kicad_sch (wire (pts (xy 1 2) (xy 3 4)) (uuid "wire")) (label "A" (at 1 2 0) (uuid "label")))';
  // In this form start is the centre and end is where the arc begins. Half a turn of radius 5
  // about 5, 5 therefore runs from 5, 0 through 10, 5 to 5, 10, the three points expected below.
  const edge = '(gr_arc (start 5 5) (end 5 0) (angle 180) (layer Edge.Cuts) (uuid "edge"))'; // KiCad 5's
  // Both files are asked for the same five ids. Ids that a file does not have, and items that are
  // no line, such as the part and the label, are left out of the answer.
  const lines = [new FileItems("pcb", board(PART, TRACK, edge)), new FileItems("sch", sheet)].map((items) =>
    items.linesOf(["part", "track", "wire", "label", "edge"]).join(" "),
  );
  expect(lines).toEqual(["0,10,9,10 5,0,10,5,5,10", "1,2,3,4"]);
});

test("a finding about a track is marked where the track comes too close, and not at all where it is about its whole length", () => {
  // It comes down at x = 5 and ends at y = 10.3, just above the track along y = 10, so the closest
  // point on that track is 5, 10.
  const near = '(segment (start 5 20) (end 5 10.3) (width 0.2) (layer "F.Cu") (net 1) (uuid "near"))';
  const items = new FileItems("pcb", board(TRACK, near));
  // The positions given with the items, 0, 0 and 1, 0, are far from that point, so an answer of 5,
  // 10 must have been worked out from the tracks. One track alone has nothing to be close to and
  // gives undefined.
  const at = (...uuids: string[]) =>
    items.troubleOn({
      type: "clearance",
      items: uuids.map((uuid, x) => ({ description: `Track [${uuid}] on F.Cu, length 9 mm`, uuid, x, y: 0 })),
    });
  expect([at("track", "near"), at("track")]).toEqual([[5, 10], undefined]);
});

test("what is marked under the front tells the copper layer that shows it on top", () => {
  // The reference also serves as the uuid. R1 and R2 share one place on opposite sides, and R3
  // stands apart on the back.
  const part = (ref: string, x: number, side: string) =>
    PART.replace("R1", ref).replace('"part"', ref).replace("(at 10 10)", `(layer "${side}.Cu") (at ${x} 10)`);
  const track = (id: string, layer: string) => TRACK.replaceAll("10", "30").replace("F.Cu", layer).replace("track", id);
  const pour = '(zone (layers "F.Cu" "B.Cu") (uuid "pour") (polygon (pts (xy 0 0) (xy 99 0) (xy 99 99))))';
  const via = '(via (at 4 30) (size 1) (layers "F.Cu" "B.Cu") (uuid "via"))';
  const parts = [part("R1", 10, "F"), part("R2", 10, "B"), part("R3", 40, "B")];
  const items = new FileItems("pcb", board(...parts, track("back", "B.Cu"), track("inner", "In1.Cu"), pour, via));
  const picked = (...picks: string[]) =>
    items.topLayer(
      null,
      picks.map((pick) => (pick.startsWith("R") ? { ref: pick } : { uuid: pick })),
    );
  // Undefined means that no layer has to be raised. One part on the front is enough for that, so
  // R1 beside R2 gives undefined, while R2 and R3 together give the back.
  expect([picked("R1"), picked("R2"), picked("R2", "R3"), picked("R1", "R2")]).toEqual([
    ...[undefined, "B.Cu", "B.Cu", undefined],
  ]);
  // A via and a pour that are on both outer layers do not decide: beside a back track the track's
  // layer wins, and a via alone raises nothing.
  expect([picked("inner"), picked("back", "via"), picked("back", "pour"), picked("via")]).toEqual([
    ...["In1.Cu", "B.Cu", "B.Cu", undefined],
  ]);
  // A place is given by its coordinates. At 11, 10 the pads of R1 and R2 both lie, and the one on
  // the front settles it unless ref names the part that is meant.
  const at = (x: number, y: number, ref?: string) => items.topLayer({ kind: "place", file: "", at: [[x, y]], ref }, []);
  // Two parts stand there, back to back.
  expect([at(11, 10), at(11, 10, "R2"), at(11, 10, "R1"), at(41, 10), at(70, 70)]).toEqual([
    ...[undefined, "B.Cu", undefined, "B.Cu", undefined],
  ]);
  // Each description doubles as the uuid, so "back" and "inner" name real tracks, while the pad
  // sentences match no uuid and can be understood just by their words.
  const found = (...descriptions: string[]) => {
    const about = descriptions.map((description) => ({ description, uuid: description, x: 0, y: 0 }));
    return items.topLayer({ kind: "place", file: "", at: [], finding: { type: "clearance", items: about } }, []);
  };
  // The through-hole pad of R1 does not hold the front, so the inner track decides. Named by its
  // uuid, R1 is a part on the front and leaves nothing to raise.
  expect([
    found("Pad 1 [A] of R2 on B.Cu", "back"),
    found("PTH pad 1 [A] of R1", "inner"),
    found("back", "R1"),
  ]).toEqual([...["B.Cu", "In1.Cu", undefined]]);
});

test("what somebody set in the project file is a change, too, beside what others set meanwhile", () => {
  const project = (gap: number, rev: string) =>
    JSON.stringify({ board: { design_settings: { rules: { min_clearance: gap } } }, text_variables: { REV: rev } });
  // The gap goes from 0.1 to 0.2 between base and mine, and the revision from A to B between mine
  // and now. The pair from base tells all that changed, and the pair from mine tells which of it
  // others did.
  const [base, mine, now] = [project(0.1, "A"), project(0.2, "A"), project(0.2, "B")];
  const rows = new FileItems("pcb", board(PART)).changesSince(
    board(PART),
    [],
    [
      [base, now],
      [mine, now],
    ],
  );
  expect(rows?.map(({ label, detail, theirs }) => [label, detail, theirs])).toEqual([
    ["Board setup", "min clearance 0.1 → 0.2 mm", undefined],
    ["Text variables", "REV A → B", true],
  ]);
});

test("what others did while a chat worked is told apart, also of an item that both changed", () => {
  const at = (x: number, ref = "R1") => PART.replace("10 10", `${x} 10`).replace('"part"', ref).replace("R1", ref);
  const [base, now] = [board(at(1), at(1, "R2"), at(1, "R3")), board(at(2), at(2, "R2"), at(3, "R3"), TRACK)];
  // The chat moves R1, others move R2 and draw a track, and both of them move R3.
  const mine = board(at(2), at(1, "R2"), at(2, "R3"));
  // Each pair is a span in which others worked, as the text before and after it. What changed
  // since the base outside these spans counts as the chat's own.
  const told = (...meanwhile: [string | null, string | null][]) =>
    new FileItems("pcb", now)
      .changesSince(base, meanwhile)
      ?.map(({ label, detail, theirs }) => `${theirs ? "others: " : ""}${label} ${detail}`);
  // R3 went from 1 to 2 by the chat and from 2 to 3 by others, so it has a row on each side. The
  // chat's rows stand first.
  expect(told([mine, now])).toEqual([
    "R1 moved",
    "R3 moved",
    "others: R2 moved",
    "others: R3 moved",
    "others: Track on F.Cu of A added",
  ]);
  // The same work of others, cut into two spans: R2 moves in the first, R3 and the track follow in
  // the second. The rows must not depend on where the cut is.
  const half = board(at(2), at(2, "R2"), at(2, "R3"));
  expect(told([mine, half], [half, now])).toEqual(told([mine, now]));
  expect(told()).toEqual(["R1 moved", "R2 moved", "R3 moved", "Track on F.Cu of A added"]);
});

test("a part that stands as it stood tells which of its texts were changed", () => {
  // The value text is hidden and equal in both boards, so just the reference text can make a row.
  const part = (at: string, more = "") =>
    board(PART.replace('"R1")', `"R1" (at ${at}) ${more}) (property "Value" "1k" (at 0 1 0) (effects (hide yes)))`));
  const told = (now: string) => new FileItems("pcb", now).changesSince(part("0 -1 0"))?.map(({ detail }) => detail);
  expect(told(part("2 0 90"))).toEqual(["Reference text moved"]);
  // This text was moved as well, but of a text that is now hidden only the hiding is told.
  expect(told(part("2 0 90", "(hide yes)"))).toEqual(["Reference text hidden"]);
  // When the part itself moves, its row says just that, and the text that moved too is left out.
  expect(told(part("2 0 90").replace("10 10", "12 10"))).toEqual(["moved"]);
});

test("teardrops have one row", () => {
  // A zone is a teardrop by its attr. The base has d3 and the board has d1 and d2, so no uuid
  // matches and the one row has to sum up 2 added and 1 removed.
  const drop = (x: number) => `(zone (net 1) (uuid d${x}) (attr (teardrop (type padvia))) (polygon (pts (xy ${x} 0))))`;
  const rows = new FileItems("pcb", board(drop(1), drop(2), TRACK)).changesSince(board(drop(3), PART));
  expect(rows?.map(({ label, detail }) => `${label}: ${detail}`)).toEqual([
    "R1: removed",
    "Track on F.Cu of A: added",
    "Teardrops: 2 added, 1 removed",
  ]);
});

test("a zone that was only filled anew stands behind what it was filled round", () => {
  // Outline, net and uuid are the same in both boards. Just the filled polygon differs, by an x of
  // 1 against 2.
  const pour = (x: number) =>
    `(zone (net 1) (uuid z) (polygon (pts (xy 0 0) (xy 9 0) (xy 9 9))) (filled_polygon (pts (xy ${x} 0))))`;
  const follows = (...items: string[]) =>
    new FileItems("pcb", board(pour(1), ...items)).changesSince(board(pour(2)))?.map((row) => row.follows);
  // Alone, the refilled zone is a change of its own and follows nothing. With an added track there
  // is something that explains the new fill, and one row is marked as following.
  expect([follows(), follows(TRACK)]).toEqual([[undefined], [true, undefined]]);
});

test("another use of a sheet is one row, beside what was changed on it", () => {
  // Every reference stands for one use of the sheet: the first goes under /use0 and the second
  // under /use1. The Reference property repeats the first.
  const symbol = (id: string, value: string, ...refs: string[]) => {
    const paths = refs.map((ref, i) => `(path "/use${i}" (reference "${ref}") (unit 1))`).join(" ");
    return `(symbol (uuid ${id}) (property "Reference" "${refs[0]}") (property "Value" "${value}") (instances (project "p" ${paths})))`;
  };
  const sheet = (...symbols: string[]) => `(kicad_sch ${symbols.join(" ")})`;
  const old = [
    symbol("a", "1k", "R1"),
    symbol("b", "1k", "R2"),
    symbol("c", "1k", "R3", "R13"),
    symbol("d", "1k", "R4"),
  ];
  // replace() changes the first match alone, so the variant is added to the first use, R4, and not
  // to the new R14.
  const fitted = symbol("d", "1k", "R4", "R14").replace("(unit 1)", '(unit 1) (variant (name "Lite") (dnp yes))');
  const made = [symbol("a", "1k", "R1", "R11"), symbol("b", "2k", "R2", "R12"), symbol("c", "1k", "R3", "R14"), fitted];
  const [before, after] = [sheet(...old), sheet(...made)];
  const rows = (from: string, to: string) =>
    new FileItems("sch", to).changesSince(from)?.map(({ label, detail }) => `${label}: ${detail}`);
  // Symbols a, b and d gain a second use. As b and d were changed otherwise and have their own
  // rows, the last row counts just R11 of a. Symbol c has two uses before and after, so R13
  // becoming R14 is an edit and no new use.
  expect(rows(before, after)).toEqual([
    "R2, R12 (2k): value 1k → 2k",
    "R3, R14 (1k): edited",
    "R4, R14 (1k): edited",
    "Uses of the sheet: 1 reference added",
  ]);
  expect(rows(after, before)?.at(-1)).toBe("Uses of the sheet: 1 reference removed");
});

test("only a base that lacks the file makes everything new; one that is broken makes no comparison", () => {
  const items = new FileItems("pcb", board(PART, TRACK));
  const rows = (base: string | null) => items.changesSince(base)?.map(({ label, detail }) => `${label}: ${detail}`);
  // A base of null stands for a file that did not exist, so every item counts as added. The
  // unclosed text below gives undefined instead, or a broken base would look like a board made
  // from nothing.
  expect(rows(null)).toEqual(["R1: added", "Track on F.Cu of A: added"]);
  expect(rows(board(PART.replace("10 10", "9 9"), TRACK, "(via (uuid v))"))).toEqual(["R1: moved", "Via: removed"]);
  expect(rows("(kicad_pcb")).toBeUndefined();
  const parts = ["R10", "R9"].map((ref) => PART.replace(/R1/g, ref).replace(/\(uuid [^)]+\)/, `(uuid ${ref})`));
  const several = new FileItems("pcb", board(TRACK, ...parts)).changesSince(null);
  // The board lists the track first, then R10, then R9. The rows put parts before tracks and sort
  // references by number, where plain text order would put R10 before R9.
  expect(several?.map(({ label }) => label)).toEqual(["R9", "R10", "Track on F.Cu of A"]);
});

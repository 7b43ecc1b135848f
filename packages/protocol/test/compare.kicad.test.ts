import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  boardPads,
  type CompareItem,
  compareTexts,
  drawnFrom,
  fullLabel,
  hashText,
  type ItemChange,
  itemsOf,
  libSymbols,
  pinEnds,
  placement,
  symbolUnit,
  unitDrawings,
} from "@gavrovesk/protocol/kicad/compare";
import { withoutRedrawn } from "@gavrovesk/protocol/kicad/redrawn";
import { atoms, child, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { expect, test } from "vitest";
import { DEMOS, filesBelow, kicadMajor, pcbnew, scratch } from "../../../testing/kicad.js";

const read = (path: string) => readFileSync(join(DEMOS, path), "utf8");

const words = (change: ItemChange) => {
  const item = change.type === "removed" ? change.before : change.after;
  return `${change.type} ${item.label}${change.type === "changed" ? `: ${change.detail}` : ""}`;
};

test("the hash is the published one", () => {
  expect([hashText("abc"), hashText("")]).toEqual(["11f9f91ac18c8d", "bdcb81aee8d83"]);
});

test("what pcbnew changed on a board is told item by item", () => {
  const dir = scratch("compare");
  const [before, after] = [join(dir, "before.kicad_pcb"), join(dir, "after.kicad_pcb")];
  const expected = JSON.parse(
    pcbnew(
      `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.SaveBoard(sys.argv[2], board)
part = board.FindFootprintByReference("R1")
part.Move(pcbnew.VECTOR2I(1000000, 0))
part.SetValue("4k7")
tracks = [board.Tracks()[i] for i in range(9)]
tracks = [t for t in tracks if t.GetClass() == "PCB_TRACK"]
own = [board.GetLayerName(t.GetLayer()) for t in tracks[:3]]
standard = [pcbnew.BOARD.GetStandardLayerName(t.GetLayer()) for t in tracks[:3]]
layers = [a if a == b else f"{a} ({b})" for a, b in zip(own, standard)]
tracks[0].SetWidth(1234000)
tracks[1].SetStart(tracks[1].GetStart() + pcbnew.VECTOR2I(100000, 0))
board.Delete(tracks[2])
via = pcbnew.PCB_VIA(board)
via.SetNet(part.Pads()[0].GetNet())
board.Add(via)
pcbnew.SaveBoard(sys.argv[3], board)
print(json.dumps({"net": via.GetNetname(), "layers": layers}))
`,
      join(DEMOS, "pic_programmer/pic_programmer.kicad_pcb"),
      before,
      after,
    )
      .trim()
      .split("\n")
      .at(-1)!,
  );
  const [older, newer] = [readFileSync(before, "utf8"), readFileSync(after, "utf8")];
  expect(compareTexts("pcb", older, older)).toEqual([]);
  const changes = compareTexts("pcb", older, newer)!;
  const [wide, shifted, gone] = expected.layers;
  expect(changes.map(words).sort()).toEqual([
    "added Via",
    expect.stringMatching(/^changed R1 \(4k7\): moved, value \S+ → 4k7$/),
    `changed Track on ${shifted}: moved`,
    expect.stringMatching(new RegExp(`^changed Track on ${wide.replace(/[()]/g, "\\$&")}: width [0-9.]+ → 1.234 mm$`)),
    `removed Track on ${gone}`,
  ]);
  expect(changes.at(-1)!.type).toBe("removed");
  const via = changes.find((change) => change.type === "added")!.after;
  expect(via.net).toBe(expected.net);
});

test.runIf(kicadMajor() >= 10)(
  "nothing is told of a board that KiCad only wrote in its own format, but a via that was opened is",
  () => {
    for (const demo of ["cm5_minima/CM5_MINIMA_3", "stickhub/StickHub", "openair-max/One-Air-Max"]) {
      const dir = scratch("format");
      const [board, saved, opened] = [`${demo}.kicad_pcb`, join(dir, "saved.kicad_pcb"), join(dir, "opened.kicad_pcb")];
      pcbnew(
        `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.SaveBoard(sys.argv[2], board)
via = next(track for track in board.GetTracks() if track.GetClass() == "PCB_VIA")
via.SetFrontTentingMode(pcbnew.TENTING_MODE_NOT_TENTED)
via.SetBackTentingMode(pcbnew.TENTING_MODE_NOT_TENTED)
pcbnew.SaveBoard(sys.argv[3], board)
`,
        join(DEMOS, board),
        saved,
        opened,
      );
      const told = (file: string) =>
        withoutRedrawn(compareTexts("pcb", read(board), readFileSync(file, "utf8"))!).map(words);
      expect([told(saved), told(opened)], demo).toEqual([[], ["changed Via: edited"]]);
    }
  },
);

test("nothing is told of a board of KiCad 5 or earlier that a newer one has saved, but what was changed is", () => {
  const board = `(kicad_pcb (version 20171130) (host pcbnew 5.1.9)
  (general (thickness 1.6) (drawings 3))
  (page A4)
  (layers (0 Top signal) (1 GND power hide) (2 In2.Cu signal) (31 Bottom signal) (37 F.SilkS user) (44 Edge.Cuts user))
  (setup (last_trace_width 0.25) (trace_min 0.2) (via_size 0.8) (pad_to_mask_clearance 0.1) (aux_axis_origin 0 0))
  (net 0 "")
  (net 1 VCC)
  (net 2 "Net-(R1-Pad2)")
  (net_class Default "" (clearance 0.2) (trace_width 0.25) (via_dia 0.8) (via_drill 0.4) (add_net VCC))
  (module Old:R (layer Top) (tedit 59C3116D) (tstamp 5836B143) (at 10 10 90)
    (path /52787A27/5836B149)
    (fp_text reference R1 (at 0 -2 90) (layer F.SilkS) (effects (font (size 1 1) (thickness 0.15))))
    (fp_text value 10k (at 0 2 90) (layer F.SilkS) hide (effects (font (size 1 1) (thickness 0.15))))
    (fp_line (start 0.5 0.85) (end -0.5 0.85) (layer F.SilkS) (width 0.15))
    (fp_poly (pts (xy 0 0) (xy 1 0) (xy 1 1)) (layer F.SilkS) (width 0.1))
    (fp_circle (center 0 0) (end 1 0) (layer F.SilkS) (width 0.1))
    (fp_arc (start 0 0) (end 1 0) (angle 90) (layer F.SilkS) (width 0.1))
    (pad 1 thru_hole circle (at -1 0 90) (size 1.3 1.3) (drill 0.8) (layers *.Cu *.Mask) (net 1 VCC))
    (pad 2 smd rect (at 1 0 90) (size 1 1.3) (layers Top F.Paste F.Mask) (net 2 "Net-(R1-Pad2)"))
    (model Old/R.wrl (at (xyz 0.1 0 0)) (scale (xyz 1 1 1)) (rotate (xyz 0 0 0)))
  )
  (gr_line (start 0 0) (end 50 0) (angle 90) (layer Edge.Cuts) (width 0.1))
  (gr_arc (start 30 30) (end 40 30) (angle 90) (layer Edge.Cuts) (width 0.1) (tstamp 5A))
  (gr_text "V 1" (at 5 5) (layer F.SilkS) (effects (font (size 1 1) (thickness 0.15))))
  (segment (start 10 11) (end 20 11) (width 0.25) (layer Top) (net 1) (status 30))
  (segment (start 20 11) (end 30 11) (width 0.25) (layer GND) (net 1) (tstamp 5836B1AA) (status C00000))
  (via (at 20 11) (size 0.8) (drill 0.4) (layers Top Bottom) (net 1) (tstamp 5836B1AB))
  (zone (net 1) (net_name VCC) (layer GND) (tstamp 5836B1AC) (hatch edge 0.508)
    (connect_pads (clearance 0.5)) (min_thickness 0.25)
    (fill (arc_segments 16) (thermal_gap 0.5) (thermal_bridge_width 0.5))
    (polygon (pts (xy 1 1) (xy 40 1) (xy 40 20))))
)`;
  const dir = scratch("old");
  const [old, saved] = [join(dir, "old.kicad_pcb"), join(dir, "saved.kicad_pcb")];
  const told = (text: string) => {
    writeFileSync(old, text);
    pcbnew("pcbnew.SaveBoard(sys.argv[2], pcbnew.LoadBoard(sys.argv[1]))", old, saved);
    return withoutRedrawn(compareTexts("pcb", board, readFileSync(saved, "utf8"))!).map(words);
  };
  expect(told(board)).toEqual([]);
  const changed = board
    .replace("(at 10 10 90)", "(at 60 10 90)")
    .replace("(via (at 20 11) (size 0.8)", "(via (at 20 11) (size 0.9)");
  expect(told(changed)).toEqual(["changed R1 (10k): moved", "changed Via: size 0.8 → 0.9 mm"]);
});

test("another symbol is named, with what came along", () => {
  const sheet = (lib: string, more = "") =>
    `(kicad_sch (symbol (lib_id "${lib}") (at 1 1 0) (uuid "u") (property "Reference" "U1") (property "Value" "7805")${more}))`;
  const changes = compareTexts(
    "sch",
    sheet("Old:7805"),
    sheet("Regulator_Linear:L78L05", ' (property "MPN" "L78L05ACZ")'),
  );
  expect(changes!.map(words)).toEqual([
    "changed U1 (7805): symbol Old:7805 → Regulator_Linear:L78L05, MPN — → L78L05ACZ",
  ]);
});

test("what an item connects to is told first", () => {
  const changed = (kind: "pcb" | "sch", before: string, after: string) =>
    compareTexts(kind, `(kicad_${kind} ${before})`, `(kicad_${kind} ${after})`)!.map(words);
  const part = (value: string, ...nets: string[]) =>
    `(footprint "SOT-23" (uuid 1) (property "Reference" "Q1") (property "Value" "${value}")
      ${nets.map((net, i) => `(pad "${i + 1}" smd rect (at 0 0) (size 1 1) ${net && `(net ${net})`})`).join(" ")})`;
  // KiCad 9 numbers the nets, KiCad 10 does not.
  expect(
    changed(
      "pcb",
      part("BC847", '1 "B"', '2 "/a{slash}b"', '3 "C"', '4 "unconnected-(Q1-Pad4)"'),
      part("BC848", '"/a{slash}b"', '"B"', '"C"', ""),
    ),
  ).toEqual(["changed Q1 (BC848): pad 1 B → /a/b, pad 2 /a/b → B, value BC847 → BC848"]);
  const track = (net: string) => `(segment (start 0 0) (end 1 0) (layer "F.Cu") (net "${net}") (uuid 2))`;
  expect(changed("pcb", track("A"), track("B"))).toEqual(["changed Track on F.Cu: net A → B"]);
  const text = (says: string, x: number) => `(gr_text "${says}" (at ${x} 0) (layer "F.Cu") (uuid 2))`;
  expect(changed("pcb", text("V03", 0), text("V04", 1))).toEqual(["changed text on F.Cu: V03 → V04, moved"]);

  const pin = (number: number, y: number) => `(pin passive line (at 0 ${y} 0) (length 1) (number "${number}"))`;
  const sheet = (lib: string, ys: number[], at = "5 5 0") =>
    `(lib_symbols (symbol "${lib}" (symbol "${lib}_1_1" ${ys.map((y, i) => pin(i + 1, y)).join(" ")})))
     (symbol (lib_id "${lib}") (at ${at}) (uuid 3) (property "Reference" "Q1"))`;
  const swapped = "pin 1 where pin 2 was, pin 2 where pin 1 was";
  const from = sheet("NPN", [2, -2, 0]);
  expect(changed("sch", from, sheet("BC847", [-2, 2, 0]))).toEqual([`changed Q1: ${swapped}, symbol NPN → BC847`]);
  expect(changed("sch", from, sheet("NPN", [2, -2, 0], "5 5 180"))).toEqual([`changed Q1: ${swapped}, moved`]);
  expect(changed("sch", from, sheet("NPN", [2, -2, 0], "5 9 0"))).toEqual(["changed Q1: moved"]);
  // Only the sheet's own copy of the library symbol differs.
  expect(changed("sch", from, sheet("NPN", [-2, 2, 0]))).toEqual([`changed Q1: ${swapped}`]);
  const withPin = (sheet: string, id: string) => sheet.replace("(uuid 3)", `(uuid 3) (pin "1" (uuid "${id}"))`);
  expect(changed("sch", withPin(from, "a"), withPin(from, "b"))).toEqual([]);
  expect(changed("sch", withPin(from, "a"), withPin(sheet("NPN", [-2, 2, 0]), "b"))).toEqual([
    `changed Q1: ${swapped}`,
  ]);
  expect(changed("sch", from, from.replace('"3"', '"4"'))).toEqual(["changed Q1: pin 4 where pin 3 was"]);
  expect(changed("sch", from, sheet("NPN", [2, -2, 1]))).toEqual(["changed Q1: edited"]);
  expect(changed("sch", from, from.replace("passive", "input"))).toEqual([]);
});

test("pads lie where pcbnew has them", () => {
  const board = join(DEMOS, "kit-dev-coldfire-xilinx_5213/kit-dev-coldfire-xilinx_5213.kicad_pcb");
  const printed = pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
print(json.dumps([[f.GetReference(), p.GetNumber(), p.GetNetname(), p.GetPosition().x / 1e6, p.GetPosition().y / 1e6]
  for f in board.GetFootprints() for p in f.Pads() if p.GetNetname()]))
`,
    board,
  );
  type Pad = [ref: string, number: string, net: string, x: number, y: number];
  const theirs = JSON.parse(printed.trim().split("\n").at(-1)!) as Pad[];
  const ours = boardPads(readFileSync(board, "utf8"));
  const lost = ours.filter(({ ref, pad, net, box }) => {
    const [x, y] = [(box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2];
    return !theirs.some(
      (their) =>
        [ref, pad, net].every((text, i) => text === their[i]) && Math.hypot(x - their[3], y - their[4]) < 0.001,
    );
  });
  expect(lost).toEqual([]);
  expect(ours).toHaveLength(theirs.length);
});

test("drawn symbols have their pins where the sheets mark pins as unconnected", () => {
  const place = (x: number, y: number) => `${x.toFixed(2)} ${y.toFixed(2)}`;
  const off: string[] = [];
  let marks = 0;
  for (const file of filesBelow(DEMOS, ".kicad_sch")) {
    const text = readFileSync(file, "utf8");
    const items = itemsOf("sch", text)!;
    const symbols = libSymbols(parseSexpr(text)!);
    const pins = new Set<string>();
    for (const { form, box } of items.filter((item) => item.kind === "symbol")) {
      const style = Number(atoms(child(form, "convert") ?? child(form, "body_style"))[0] ?? 1);
      const drawings = unitDrawings(symbols.get(drawnFrom(form))!, symbolUnit(form), style);
      for (const pin of drawings.filter((drawing) => drawing.name === "pin")) {
        const [x, y] = placement(form)(...pinEnds(pin)[0]);
        pins.add(place(x, y));
        expect(x > box!.x1 && x < box!.x2 && y > box!.y1 && y < box!.y2).toBe(true);
      }
    }
    // A mark may also stand on a sheet's pin or on a wire.
    for (const { form } of items.filter((item) => item.kind === "sheet"))
      for (const pin of children(form, "pin"))
        pins.add(place(...(atoms(child(pin, "at")).map(Number) as [number, number])));
    const wires = items.filter((item) => item.kind === "wire").map((item) => item.box!);
    for (const { box } of items.filter((item) => item.kind === "no_connect")) {
      const [x, y] = [(box!.x1 + box!.x2) / 2, (box!.y1 + box!.y2) / 2];
      const onWire = wires.some((w) => x > w.x1 + 1.26 && x < w.x2 - 1.26 && y > w.y1 + 1.26 && y < w.y2 - 1.26);
      if (!onWire && !pins.has(place(x, y))) off.push(`${file} ${place(x, y)}`);
      marks++;
    }
  }
  // One mark in KiCad 10's demos stands beside its pin.
  expect(off.filter((mark) => !mark.endsWith("usb.kicad_sch 288.29 137.16"))).toEqual([]);
  expect(marks).toBeGreaterThan(500);
});

test("a sheet's changes are told in the newer text's order, removals last", () => {
  const older = read("pic_programmer/pic_programmer.kicad_sch");
  const items = itemsOf("sch", older)!;
  const cut = (item: CompareItem) => older.slice(item.form.start, item.form.end);
  const first = (kind: string) => items.find((item) => item.kind === kind)!;
  const symbol = items.find((item) => item.ref?.startsWith("R"))!;
  const [wire, label] = [first("wire"), first("label")];
  const value = /"Value" "[^"]*"/;
  const newer = older
    .replace(cut(wire), "")
    .replace(cut(symbol), cut(symbol).replace(value, '"Value" "1 MΩ"'))
    .replace(cut(label), `${cut(label)}\n\n\t${cut(label).replace(label.key, "new")}`)
    .replace("\t(lib_symbols", "\n\t(lib_symbols");
  const changes = compareTexts("sch", older, newer)!.map(words);
  expect(changes).toHaveLength(3);
  expect(changes).toContainEqual(expect.stringMatching(/^changed R\d+ \(1 MΩ\): value .+ → 1 MΩ$/));
  expect(changes).toContain(`added ${label.label}`);
  expect(changes.at(-1)).toBe("removed wire");
});

test("items without a uuid, or with one uuid twice, are matched all the same", () => {
  const board = (...items: string[]) => `(kicad_pcb (net 3 "A") ${items.join(" ")})`;
  const track = (x: number, more = "") => `(segment (start 0 0) (end ${x} 0) (layer "F.Cu") (net 3)${more})`;
  const changes = (before: string[], after: string[]) =>
    compareTexts("pcb", board(...before), board(...after))!.map(words);
  expect(itemsOf("pcb", board(track(1), track(2)))!.map((item) => [item.key, item.net])).toEqual([
    ["segment#0", "A"],
    ["segment#1", "A"],
  ]);
  expect(changes([track(1), track(2)], [track(1), track(3, " ")])).toEqual(["changed Track on F.Cu: moved"]);
  const twin = (x: number) => track(x, " (uuid 7)");
  expect(changes([twin(1), twin(2)], [twin(1), twin(2)])).toEqual([]);
  expect(changes([twin(1), twin(2)], [twin(1), twin(2), twin(2)])).toEqual(["added Track on F.Cu"]);
  expect(changes([twin(1)], [twin(1).replace("uuid 7)", "uuid  7)")])).toEqual(["changed Track on F.Cu: edited"]);
  const part = (more: string) => `(footprint "R" (layer "F.Cu") (uuid 8) (property "Reference" "R1")${more})`;
  expect(changes([part("(locked yes)")], [part("")])).toEqual(["changed R1: unlocked"]);
  expect(changes([part("(attr smd)")], [part('(attr smd dnp) (property "MPN" "X")')])).toEqual([
    "changed R1: attr smd → smd dnp, MPN — → X",
  ]);
  const valued = (value: string, more = "") => part(`(property "Value" "${value}")${more}`);
  expect(changes([valued("1k")], [valued("2k", '(property "MPN" "X")')])).toEqual([
    "changed R1 (2k): value 1k → 2k, MPN — → X",
  ]);
  // KiCad makes them anew as it fills the zones.
  const drop = (id: number, x: number, net = 3) =>
    `(zone (net ${net}) (net_name "A") (uuid ${id}) (priority 300${id}) (attr (teardrop (type padvia))) (polygon (pts (xy 0 ${x}))) (filled_polygon (pts (xy ${id} 0))))`;
  expect(changes([drop(1, 1), drop(2, 2)], [drop(3, 2), drop(4, 1, 5), drop(5, 3)])).toEqual(["added Teardrop A"]);
  const older = drop(1, 1).replace(" (polygon", ' (name "$teardrop") (fill yes (thermal_gap 0.5)) (polygon');
  expect(changes([older], [drop(3, 1)])).toEqual([]);
  // KiCad 9 numbers all nets anew when one goes.
  const on = (net: number) => `(net ${net} "B") ${track(1, " (uuid 9)").replace("(net 3)", `(net ${net})`)}`;
  expect(compareTexts("pcb", `(kicad_pcb (net 1 "A") ${on(2)})`, `(kicad_pcb ${on(1)})`)).toEqual([]);
  expect(compareTexts("pcb", board(), "(kicad_pcb")).toBeUndefined();
});

test("a person is told no other ids, net numbers and places in the file, but a pour's new fill", () => {
  const board = (nets: string[], ...items: string[]) =>
    `(kicad_pcb ${nets.map((net, i) => `(net ${i} "${net}")`).join(" ")} ${items.join(" ")})`;
  const track = (id: string, net: number, x = 1) => `(segment (start 0 0) (end ${x} 0) (net ${net}) (uuid "${id}"))`;
  const pour = (id: string, net: number, x?: number) =>
    `(zone (net ${net}) (net_name "B") (uuid "${id}") (fill${x ? " yes" : ""} (thermal_gap 1))${x ? ` (filled_polygon (pts (xy ${x} 0)))` : ""})`;
  const part = (id: string, net: number) =>
    `(footprint "R" (uuid "r") (pad "1" smd rect (net ${net} "B") (uuid ${id})))`;
  const older = board(["", "A", "B"], track("a", 2), track("b", 2, 5), pour("z", 2, 1), part("p", 2));
  const told = (...items: string[]) =>
    withoutRedrawn(compareTexts("pcb", older, board(["", "B"], ...items))!).map(words);
  const rest = [track("b", 1, 5), part("q", 1)];
  expect(told(track("a", 1), pour("z", 1, 2), ...rest)).toEqual(["changed Zone B: filled anew"]);
  expect(told(track("c", 1), pour("y", 1), ...rest)).toEqual(["changed Zone B: fill removed"]);
  // KiCad 10 names the nets, and writes what is off.
  const renamed = [track("a", 1), track("b", 1, 5), pour("z", 1, 1), part("p", 1)].map((item) =>
    item
      .replace(/\(net 1(?: "B")?\)(?: \(net_name "B"\))?/, '(net "B") (capping no) (covering (front no) (back no))')
      .replace("(thermal_gap 1)", "(island_removal_mode 0) (thermal_gap 1)"),
  );
  expect(told(...renamed)).toEqual([]);
  // Each KiCad writes a footprint's texts in an order of its own.
  const diode = (...texts: string[]) =>
    `(kicad_pcb\n\t(footprint "D"\n\t\t(uuid "d")\n\t\t${texts.join("\n\t\t")}\n\t)\n)`;
  const [cathode, anode] = ['(fp_text user "K" (at 0 0))', '(fp_text user "A" (at 1 0))'];
  const toldOfDiode = (...texts: string[]) =>
    withoutRedrawn(compareTexts("pcb", diode(cathode, anode), diode(...texts))!).map(words);
  expect(toldOfDiode(anode, cathode)).toEqual([]);
  expect(toldOfDiode(anode, cathode, '(fp_text user "D1" (at 2 0) (hide yes))')).toEqual([]);
  const outlined = cathode.replace(/\)$/, ' (render_cache "K" 0 (polygon (pts (xy 1 0)))))');
  expect(toldOfDiode(anode, outlined)).toEqual([]);
  expect(toldOfDiode(anode.replace("A", "K"), cathode.replace("K", "A"))).toEqual(["changed ?: edited"]);
  // A footprint of KiCad 6, and as KiCad 9 saves it.
  const old = `(property "Sheetfile" "a.kicad_sch") (property "MPN" "X") (fp_text reference "D1" (at 1 0) (layer "F.SilkS"))
    (fp_text value "LED" (at 0 0 unlocked) (layer "F.Fab") hide) (fp_line (start 0 0) (end 1 1) (layer "F.Fab") (width 0.1))
    (pad "1" smd rect locked (at 0 0) (size 1 1) (layers "F.Cu" "F.Paste" "F.Mask"))`;
  const saved = `(property "Reference" "D1" (at 1 0 0) (layer "F.SilkS")) (property "Value" "LED" (at 0 0 0) (layer "F.Fab") (hide yes))
    (property "MPN" "X" (at 5 5 0) (layer "F.Fab") (hide yes)) (sheetfile "a.kicad_sch")
    (fp_line (start 0 0) (end 1 1) (stroke (width 0.1) (type solid)) (layer "F.Fab"))
    (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu" "F.Mask" "F.Paste"))`;
  const toldOfOld = (now: string) => withoutRedrawn(compareTexts("pcb", diode(old), diode(now))!).map(words);
  expect(toldOfOld(saved)).toEqual([]);
  expect(toldOfOld(saved.replace('"D1"', '"D2"'))).toEqual(["changed D2 (LED): Reference D1 → D2"]);
  const symbolOf6 = `(kicad_sch (global_label "A" (at 0 0 0) (uuid "l") (property "Intersheet References" "x" (id 0) (at 0 0 0)))
    (symbol (lib_id "R") (at 1 1 0) (in_bom yes) (on_board yes) (uuid "u") (property "Reference" "R1" (id 0) (at 2 2 0))))`;
  const symbolOf9 = `(kicad_sch (global_label "A" (at 0 0 0) (uuid "l") (property "Intersheetrefs" "x" (at 0 0 0)))
    (symbol (lib_id "R") (at 1 1 0) (exclude_from_sim no) (in_bom yes) (on_board yes) (dnp no) (uuid "u")
    (property "Reference" "R1" (at 2 2 0) (effects (font (size 1.27 1.27))))
    (instances (project "" (path "/a" (reference "R1") (unit 1))))))`;
  const toldOfSheet = (now: string) => withoutRedrawn(compareTexts("sch", symbolOf6, now)!).map(words);
  expect(toldOfSheet(symbolOf9)).toEqual([]);
  expect(toldOfSheet(symbolOf9.replace("(dnp no)", "(dnp yes)"))).toEqual(["changed R1: dnp no → yes"]);
  const named = (y: number) =>
    `(kicad_sch (sheet (at 0 0) (size 9 9) (uuid "s") (property "Sheetname" "Power" (at 0 ${y} 0))))`;
  expect(withoutRedrawn(compareTexts("sch", named(0), named(5))!).map(words)).toEqual(["changed Sheet Power: edited"]);
  // KiCad 9 writes a way of the via's own, KiCad 10 also that it has none.
  const via = (tenting: string) => `(kicad_pcb (via (at 0 0) ${tenting} (uuid "v")))`;
  const toldOfVia = (from: string, to: string) =>
    withoutRedrawn(compareTexts("pcb", via(from), via(to))!).map(words).length;
  expect(toldOfVia("(tenting front back)", "(tenting (front yes) (back yes))")).toBe(0);
  expect(toldOfVia("(tenting none)", "(tenting (front no) (back no))")).toBe(0);
  expect(toldOfVia("(tenting none)", "(tenting (front none) (back none))")).toBe(1);
  // What has kept its id is no other's twin.
  expect(told(track("a", 1, 9), track("c", 1), pour("z", 1, 1), ...rest)).toEqual([
    "changed Track on ?: moved",
    "added Track on ?",
  ]);
  expect(compareTexts("pcb", board([], track("a", 1)), board([], track("c", 1)))).toHaveLength(2);
  const sheet = (id: string) => `(kicad_sch (symbol (lib_id "R") (uuid "${id}")))`;
  expect(withoutRedrawn(compareTexts("sch", sheet("a"), sheet("b"))!)).toHaveLength(2);
  const ofProject = (name: string, ref: string) =>
    `(kicad_sch (symbol (lib_id "R") (uuid "a") (instances (project "${name}" (path "/1" (reference "${ref}"))))))`;
  const toldOfCopy = (ref: string) =>
    withoutRedrawn(compareTexts("sch", ofProject("amp", "R1"), ofProject("copy", ref))!).length;
  expect([toldOfCopy("R1"), toldOfCopy("R2")]).toEqual([0, 1]);
  const field = (symbol: string, own: string, effects: string) =>
    `(kicad_sch (symbol (lib_id "R") ${symbol} (uuid "a") (property "X" "1" (at 0 0 0) ${own} (effects (font (size 1 1) ) ${effects} ) ) ) )`;
  const hidden = field("", "", "(hide yes)");
  const toldOf = (after: string) => withoutRedrawn(compareTexts("sch", hidden, after)!).map(words);
  expect(toldOf(field("(body_style 1) (in_pos_files yes)", "(hide yes) (show_name no)", ""))).toEqual([]);
  expect(toldOf(field("", "", ""))).toEqual(["changed ?: edited"]);
  // KiCad 7 wrote "~" for nothing, words for what is on, and no description.
  const drawnBefore =
    '(symbol (lib_id "R") (uuid a) (property "Datasheet" "~" (at 0 0.50 0) (effects (font (size 1 1)) hide)))';
  const savedSince = `(symbol (lib_id "R") (uuid "a") (property "Datasheet" "" (at 0 0.5 0) (hide yes) (effects (font (size 1 1))))
    (property "Description" "" (at 0 0 0)))`;
  const toldOfSaved = (after: string) =>
    withoutRedrawn(compareTexts("sch", `(kicad_sch ${drawnBefore})`, `(kicad_sch ${after})`)!).map(words);
  expect([savedSince, savedSince.replace('"Datasheet" ""', '"Datasheet" "a.pdf"')].map(toldOfSaved)).toEqual([
    [],
    ["changed ?: Datasheet — → a.pdf"],
  ]);
});

test("a file's own settings are told by their headings, but not what KiCad numbers or adds itself", () => {
  const board = (paper: string, title: string, thickness: number, copper: number, layers: string, setup: string) =>
    `(kicad_pcb (general (thickness ${thickness})) (paper ${paper}) (title_block (title "Amp") ${title}) (layers ${layers})
      (setup (stackup (layer "F.Cu" (type "copper") (thickness ${copper}))) ${setup}) (via (at 0 0) (uuid 1)))`;
  const older = board(
    '"A4"',
    '(rev "1")',
    1.6,
    0.035,
    '(0 "F.Cu" signal) (31 "B.Cu" signal) (9 "F.Adhes" user) (49 F.Fab user hide)',
    "(tenting front back)",
  );
  const newer = board(
    '"A3" portrait',
    '(rev "2") (comment 1 "New")',
    1,
    0.07,
    '(0 "F.Cu" signal "VCC") (4 "In1.Cu" power) (2 "B.Cu" signal) (9 "F.Adhes" user "F.Adhesive") (35 "F.Fab" user)',
    "(tenting (front yes) (back yes)) (capping no) (pad_to_mask_clearance 0.05) (aux_axis_origin 10 -20) (pcbplotparams (mode 2))",
  );
  const changes = compareTexts("pcb", older, newer)!;
  expect(changes.map(words)).toEqual([
    "changed Page: A4 → A3 portrait",
    "changed Title block: rev 1 → 2, comment 1 — → New",
    "changed Stackup: thickness 1.6 → 1 mm, F.Cu thickness 0.035 → 0.07 mm",
    "changed Layers: F.Cu signal → signal VCC, In1.Cu — → power",
    "changed Board setup: pad to mask clearance — → 0.05 mm, aux axis origin — → 10 -20 mm",
  ]);
  expect(withoutRedrawn(changes)).toEqual(changes);
  expect(compareTexts("pcb", "(kicad_pcb)", newer)!.map(words)).toEqual(["added Via"]);
});

test("a footprint whose filters alone KiCad noted down is unchanged", () => {
  const board = (more: string, value = "1k") =>
    `(kicad_pcb (footprint "L:R" (uuid "a") (at 0 0) (property "Reference" "R1") (property "Value" "${value}")${more}))`;
  const filters = '\n\t\t(property ki_fp_filters "R_*")';
  expect(compareTexts("pcb", board(""), board(filters))).toEqual([]);
  expect(compareTexts("pcb", board(""), board(filters, "2k"))!.map(words)).toEqual(["changed R1 (2k): value 1k → 2k"]);
});

test("a text is named by what it says", () => {
  const board = `(kicad_pcb (gr_text "REV {slash}\nB" (layer "F.Cu")) (gr_text_box "${"x".repeat(50)}" (layer "B.Cu")))`;
  expect(itemsOf("pcb", board)!.map(fullLabel)).toEqual([
    "text “REV {slash} B” on F.Cu",
    `text box “${"x".repeat(39)}…” on B.Cu`,
  ]);
  const sheet = '(kicad_sch (text "See page 2") (label "SDA"))';
  expect(itemsOf("sch", sheet)!.map(fullLabel)).toEqual(["text “See page 2”", "label SDA"]);
});

test("a track is named by its net, also where that is a letter of its layer", () => {
  const board = (net: string) =>
    `(kicad_pcb (segment (start 0 0) (end 1 0) (layer "B.Cu") (net "${net}") (uuid "t")) (zone (net "${net}") (layer "B.Cu") (uuid "z")))`;
  expect(itemsOf("pcb", board("B"))!.map(fullLabel)).toEqual(["Track on B.Cu of B", "Zone B"]);
});

import { childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { EditError } from "@gavrovesk/kicad/errors";
import { format, toForm } from "@gavrovesk/kicad/format";
import { annotate, editSheet, embeddable, renameSymbol, type SheetOp } from "@gavrovesk/kicad/ops";
import { nextRef, refLike } from "@gavrovesk/kicad/ops/numbering";
import { fieldName, ownRefs, properties, SchematicProject, SheetFile } from "@gavrovesk/kicad/schematic";
import { labelBox, shownFields } from "@gavrovesk/kicad/sheettexts";
import { joinedWith } from "@gavrovesk/kicad/swap/connections";
import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { describe, expect, test } from "vitest";

const font = "(effects (font (size 1.27 1.27)))";
const pin = (number: number, y: number, angle: number) =>
  `(pin passive line (at 0 ${y} ${angle}) (length 1.27) (name "~" ${font}) (number "${number}" ${font}))`;
const symbol = (name: string, units: string) =>
  `(symbol "${name}" (in_bom yes) (on_board yes) (property "Reference" "R" (at 2.032 0 90) ${font}) ` +
  `(property "Value" "R" (at 0 0 90) ${font}) ${units})`;
const R = symbol("R", `(symbol "R_1_1" ${pin(1, 3.81, 270)} ${pin(2, -3.81, 90)})`);
const BODY = "(rectangle (start -1 2.54) (end 1 -2.54))";
const BOX = symbol("BOX", `(symbol "BOX_1_1" ${BODY} ${pin(1, 3.81, 270)} ${pin(2, -3.81, 90)})`);
/** A connector with its pins to the left, on neighbouring lines of the grid. */
const rowPin = (number: number) =>
  `(pin passive line (at -5.08 ${5.08 - number * 2.54} 0) (length 4.08) (name "~" ${font}) (number "${number}" ${font}))`;
const ROW = symbol("ROW", `(symbol "ROW_1_1" ${BODY} ${[1, 2, 3].map(rowPin).join(" ")})`);
const DUAL = symbol("DUAL", `(symbol "DUAL_1_1" ${pin(1, 3.81, 270)}) (symbol "DUAL_2_1" ${pin(2, 3.81, 270)})`);
/** Both units draw the supply pin 4. */
const AMP = symbol(
  "AMP",
  `(symbol "AMP_0_1" ${pin(4, -3.81, 90)}) (symbol "AMP_1_1" ${pin(1, 3.81, 270)}) (symbol "AMP_2_1" ${pin(2, 3.81, 270)})`,
);
/** Two supply pins on one point, the second hidden. */
const supply = (number: number, hide = "") =>
  `(pin power_in line (at 0 3.81 270) (length 1.27) ${hide} (name "IOVDD" ${font}) (number "${number}" ${font}))`;
const IC = symbol("IC", `(symbol "IC_1_1" ${supply(1)} ${supply(2, "(hide yes)")})`);
/** Old ground symbols hang down from a pin that points up. */
const GROUND = `(polyline (pts (xy 0 0) (xy 0 -1.27))) (pin power_in line (at 0 0 90) (length 0) (name "GND" ${font}) (number "1" ${font}))`;
const GND = symbol("GND", `(symbol "GND_1_1" ${GROUND})`)
  .replace('"GND"', '"GND" (power)')
  .replace('"Reference" "R"', '"Reference" "#PWR"')
  .replace('"Value" "R"', '"Value" "GND"');
/** In old designs no power symbols, but parts with a hidden supply pin. */
const VPP = GND.replace(" (power)", "").replaceAll("GND", "VPP").replace("(length 0)", "(length 0) hide");
const FLAG = GND.replaceAll("GND", "FLAG").replace("power_in", "power_out").replace("#PWR", "#FLG");
const J1 = R.replace('"Reference" "R"', '"Reference" "J1"').replace('"R"', '"J"').replace("R_1_1", "J_1_1");
const library = new Map(
  Object.entries({
    "T:J1": J1,
    "T:FLAG": FLAG,
    "T:R": R,
    "T:BOX": BOX,
    "T:ROW": ROW,
    "T:DUAL": DUAL,
    "T:AMP": AMP,
    "T:IC": IC,
    "T:GND": GND,
    "T:VPP": VPP,
  }).map(([libId, text]) => [libId, { libId, text }]),
);

const sheetSymbol = (uuid: string, file: string) =>
  `(sheet (at 0 0) (size 10 10) (uuid "${uuid}") (property "Sheetname" "${uuid}") (property "Sheetfile" "${file}"))`;
const text = (uuid: string, body = "") =>
  `(kicad_sch\n\t(version 20250114)\n\t(generator "eeschema")\n\t(uuid "${uuid}")\n\t(paper "A4")\n\t(lib_symbols)\n\t${body}\n)\n`;

/** A root sheet that uses child.kicad_sch twice, and what else is drawn on it. */
function project(drawn = ""): SchematicProject {
  const root = text("root", `${drawn}${sheetSymbol("a", "child.kicad_sch")}\n\t${sheetSymbol("b", "child.kicad_sch")}`);
  return new SchematicProject(
    "p",
    "root.kicad_sch",
    new Map([
      ["root.kicad_sch", root],
      ["child.kicad_sch", text("c")],
    ]),
  );
}

/** Uuids in a row, so that the order in which an edit draws them shows. */
const counter = () => {
  let n = 0;
  return () => `u${String(++n).padStart(3, "0")}`;
};

/** Runs the lists of operations one after the other on a sheet, each a call of its own. */
function run(file: string, calls: SheetOp[][], pinNets?: Record<string, string>, drawn?: string) {
  const uuid = counter();
  let sheets = project(drawn);
  let result: ReturnType<typeof editSheet> | undefined;
  for (const ops of calls) {
    result = editSheet(sheets, file, ops, { library, uuid, pinNets: new Map(Object.entries(pinNets ?? {})) });
    const texts = [...sheets.sheets].map(([name, sheet]) => [name, result!.files.get(name) ?? sheet.text] as const);
    sheets = new SchematicProject("p", "root.kicad_sch", new Map(texts));
  }
  return { ...result!, sheet: sheets.sheet(file) };
}

const place = (more: Partial<SheetOp> = {}): SheetOp =>
  ({ op: "place", lib: "T:R", at: [100, 50], ...more }) as SheetOp;

test.each([
  { name: "as those of most parts", there: ["R201 R301", "J1 J2", "C204 C304"], got: "C305" },
  { name: "on, where the design is numbered throughout", there: ["R1 R12", "R2 R13", "C1 C10"], got: "C1" },
])("numbers a part's other copy $name", ({ there, got }) => {
  const paths = ["/a", "/b"];
  const symbols = there.map((refs) => {
    const uses = refs.split(" ").map((ref, i) => `(path "${paths[i]}" (reference "${ref}") (unit 1))`);
    return `(symbol (lib_id "T:R") (instances (project "amp" ${uses.join(" ")})))`;
  });
  const sheet = new SheetFile("child.kicad_sch", `(kicad_sch (version 20250114) ${symbols.join(" ")})`);
  expect(refLike(sheet, "C205", "/a", "/b", new Set(["C205"]))).toBe(got);
});

test("a part whose symbol the sheet lacks keeps no other from being changed", () => {
  const old = `(symbol (lib_id "Old:ROM") (at 20 20 0) (unit 1) (uuid "rom") (property "Reference" "U6" (at 20 20 0)))`;
  const { sheet } = run(
    "root.kicad_sch",
    [[place({ ref: "R5" })], [{ op: "move", target: "R5", at: [80, 50] }]],
    {},
    old,
  );
  expect(sheet.undrawn().map((each) => properties(each).get("Reference"))).toEqual(["U6"]);
  const connect: SheetOp = { op: "connect", net: "A", pins: ["U6.1"] };
  expect(() => run("root.kicad_sch", [[connect]], {}, old)).toThrow("U6’s pins aren’t known: the schematic lacks its");
  // Nor does one unit without its drawing keep the others from it.
  const unit = old.replace('"Old:ROM") (at 20 20 0) (unit 1)', '"T:AMP") (lib_name "AMP_1") (at 20 20 0) (unit 2)');
  const amp = place({ lib: "T:AMP", ref: "U6", unit: 1 });
  expect(() => run("root.kicad_sch", [[amp], [connect]], {}, unit)).not.toThrow();
});

describe("place", () => {
  test("gives one reference per use of the sheet", () => {
    const { summary, placed, expect: promises } = run("child.kicad_sch", [[place({ ref: "R5" })]]);
    expect(summary).toEqual(["placed T:R as R5 / R1 at (100, 50)"]);
    expect(placed).toEqual([{ refs: ["R5", "R1"], uuid: "u001" }]);
    expect(promises).toEqual([
      { kind: "part", ref: "R5" },
      { kind: "part", ref: "R1" },
    ]);
    expect(() => run("child.kicad_sch", [[place({ ref: "R5 / R1" })]])).toThrow("“R5 / R1” can’t be a reference");
  });

  test("numbers a part as those of its sheet are", () => {
    const hundreds = ["R201", "R202", "R203"].map((ref, i) => place({ ref, at: [50, 10 * i] }));
    const more = [place({ ref: "R209" }), place({ at: [150, 50] }), place({ at: [200, 50], ref: "C?" })];
    const { placed } = run("child.kicad_sch", [hundreds, more]);
    expect(placed.map(({ refs }) => refs)).toEqual([
      ["R209", "R9"],
      ["R204", "R4"],
      ["C201", "C1"],
    ]);
    // some libraries' symbols have a number already
    expect(run("root.kicad_sch", [[place({ lib: "T:J1" })]]).placed[0]!.refs).toEqual(["J1"]);
  });

  test("turns the fields' places with the body, and leaves their angles as KiCad does", () => {
    const { sheet } = run("root.kicad_sch", [[place({ rotation: 90 })]]);
    expect(sheet.text).toMatch(/"Reference" "R1"\s+\(at 100 47.968 90\)/);
  });

  test("sets large texts of a part so far apart that they don't touch", () => {
    const large = R.replaceAll("1.27 1.27", "2.5 2.5").replaceAll('"R"', '"BIG"').replace("R_1", "BIG_1");
    const body = '(symbol "BIG_0_1" (rectangle (start -5 5) (end 5 -5) (stroke (width 0)) (fill (type none))))';
    const text = large.replace('(symbol "BIG_1_1"', `${body} (symbol "BIG_1_1"`);
    const context = { library: new Map([["T:BIG", { libId: "T:BIG", text }]]), uuid: counter() };
    const { files } = editSheet(project(), "root.kicad_sch", [place({ lib: "T:BIG", rotation: 90 })], context);
    const [part] = new SheetFile("root.kicad_sch", files.get("root.kicad_sch")!).symbols();
    const [one, other] = shownFields(part!).map(({ box }) => box);
    expect(Math.max(one!.y1, other!.y1)).toBeGreaterThan(Math.min(one!.y2, other!.y2) + 0.5);
  });

  test("lets a further unit join its part, with the part's references and fields", () => {
    const first = place({ lib: "T:DUAL", ref: "U7", value: "X1", fields: { MPN: "M" } });
    const second = place({ lib: "T:DUAL", ref: "U7", unit: 2, fields: { MPN: "N" } });
    const { placed, sheet } = run("child.kicad_sch", [[first], [second]]);
    expect(placed[0]!.refs).toEqual(["U7", "U1"]);
    expect(sheet.text.match(/"(X1|M|N)"/g)).toEqual(['"X1"', '"M"', '"X1"', '"N"']);
    expect(() => run("child.kicad_sch", [[first], [second], [second]])).toThrow("U7 is already used in this project.");
  });
});

test("what changes a part names it in every use of its sheet, and only what changed", () => {
  const changes: SheetOp[] = [
    { op: "set_fields", target: "R5", fields: { MPN: "M" } },
    { op: "set_flags", target: "R1", dnp: true },
    { op: "set_fields", target: "R5", fields: { mpn: "N", LCSC: "C1" } },
    { op: "set_fields", target: "R5", fields: { MPN: "N", LCSC: "C2" } },
    { op: "set_fields", target: "R5", fields: { Value: null, MPN: null } },
    { op: "set_fields", target: "R5", fields: { MPN: null } },
    { op: "set_flags", target: "R1", dnp: true, in_bom: false },
    { op: "delete", target: "R5" },
  ];
  expect(run("child.kicad_sch", [[place({ ref: "R5" })], changes]).summary).toEqual([
    "set MPN on R5 / R1",
    "set dnp yes on R5 / R1",
    "set MPN, LCSC on R5 / R1",
    "set LCSC on R5 / R1",
    "MPN was so already on R5 / R1",
    "removed MPN on R5 / R1",
    'left Value as before on R5 / R1, which no part is without: "" empties a field',
    "no MPN to remove on R5 / R1",
    "set in_bom no on R5 / R1",
    "already dnp yes on R5 / R1",
    "deleted R5 / R1",
  ]);
});

test("what repeats a part's value on the sheet follows it", () => {
  const fields = { Val: "10k", Comment: "10k", Pins: "2", Note: "10k NTC", "Part Number": "RES_10K_1%" };
  const set = (value: Record<string, string>) => {
    const parts = run("root.kicad_sch", [[place({ ref: "R5", value: "RES_10K_1%", fields })]]);
    const [sheet] = [parts.sheet.text.replace(/("(?:Val|Note)" [\s\S]*?)\(hide yes\)/g, "$1")];
    const sheets = new SchematicProject("p", "root.kicad_sch", new Map([["root.kicad_sch", sheet!]]));
    const op = { op: "set_fields", target: "R5", fields: value } as const;
    const { files, summary } = editSheet(sheets, "root.kicad_sch", [op], { library });
    const [part] = new SheetFile("root.kicad_sch", files.get("root.kicad_sch")!).symbols();
    const now = properties(part!);
    return { now: ["Val", "Comment", "Pins", "Part Number"].map((name) => now.get(name)), summary: summary.slice(1) };
  };
  const note = "the sheet still shows 10k NTC (Note) beside R5: set that field, too";
  const follows = (name: string) => `${name} of R5 repeated the value, and follows it: 10k → 22k`;
  expect(set({ Value: "22k" })).toEqual({
    now: ["22k", "22k", "2", "RES_10K_1%"],
    summary: [follows("Val"), follows("Comment"), note],
  });
  expect(set({ Value: "22k", Val: "22 k", Note: "" })).toEqual({
    now: ["22 k", "22k", "2", "RES_10K_1%"],
    summary: [follows("Comment")],
  });
});

test("a part shows its footprint as the others of its symbol and sheet do, those in tiny letters not", () => {
  const field = (size: number) => `(property "Footprint" "" (at 0 9 0) (effects (font (size ${size} ${size}))))`;
  const text = R.replace(`(symbol "R_1_1"`, `${field(0.762)} (symbol "R_1_1"`);
  const own = new Map(["T:P", "T:Q"].map((libId) => [libId, { libId, text: text.replaceAll('"R', `"${libId[2]}`) }]));
  const footprint = { footprint: "Lib:Name" };
  const shown = (lib: string, now: (sheet: string) => string) => {
    const context = { library: own, uuid: counter() };
    const first = editSheet(project(), "root.kicad_sch", [place({ lib: "T:P", ...footprint })], context);
    const there = new Map([["root.kicad_sch", now(first.files.get("root.kicad_sch")!)]]);
    const sheets = new SchematicProject("p", "root.kicad_sch", there);
    const { files } = editSheet(sheets, "root.kicad_sch", [place({ lib, ...footprint, at: [200, 50] })], context);
    const part = new SheetFile("root.kicad_sch", files.get("root.kicad_sch")!).symbols().at(-1)!;
    return shownFields(part).some((each) => fieldName(each.field) === "Footprint");
  };
  const show = (sheet: string) => sheet.replace(/("Lib:Name"[\s\S]*?)\(hide yes\)/, "$1");
  const shrink = (sheet: string) => show(sheet).replace(/("Lib:Name"[\s\S]*?)0\.762 0\.762/, "$10.2 0.2");
  expect([shown("T:P", (sheet) => sheet), shown("T:P", show), shown("T:Q", show), shown("T:P", shrink)]).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test("of a part with several units on the sheet the one that is named moves", () => {
  const units = [1, 2].map((unit) => place({ lib: "T:DUAL", ref: "U7", unit, at: [unit * 50, 50] }));
  const moved = (unit?: number) =>
    run("root.kicad_sch", [units, [{ op: "move", target: "U7", at: [100, 80], ...(unit && { unit }) }]]);
  const told = "U7 has units 1 at (50, 50), 2 at (100, 50) on root.kicad_sch: say which one moves (unit).";
  expect(() => moved()).toThrow(told);
  expect(() => moved(3)).toThrow(told);
  const { summary, sheet } = moved(2);
  expect(summary.at(-1)).toBe("moved unit 2 of U7 to (100, 80)");
  expect(sheet.text).toMatch(/\(at 50 50 0\)[\s\S]*\(at 100 80 0\)/);
});

describe("delete", () => {
  const unit = (n: number): SheetOp => place({ lib: "T:DUAL", ref: "U7", unit: n, at: [n * 50, 50] });

  test("frees the part's reference for another one, and leaves the other units of a part", () => {
    const again = [{ op: "delete", target: "R1" } as const, place({ ref: "R1", at: [50, 50] })];
    expect(run("root.kicad_sch", [[place({ ref: "R1" })], again]).expect).toEqual([{ kind: "part", ref: "R1" }]);
    const twice = () => run("root.kicad_sch", [[place({ ref: "R1" })], [...again, place({ ref: "R1", at: [70, 50] })]]);
    expect(twice).toThrow("R1 is already used in this project.");
    const { expect: promises, sheet } = run("root.kicad_sch", [[unit(1), unit(2)], [{ op: "delete", target: "u003" }]]);
    expect([promises, sheet.symbols().length]).toEqual([[], 1]);
  });

  test("takes along what hung on the part alone, and leaves the others their names", () => {
    const ops: SheetOp[] = [
      place({ ref: "R1" }),
      place({ ref: "R2", at: [120, 50] }),
      { op: "connect", net: "SDA", pins: ["R1.1", "R2.1"] },
      {
        op: "wire",
        points: [
          [100, 53.81],
          [120, 53.81],
        ],
      },
      { op: "label", name: "SCL", at: [110, 53.81] },
    ];
    const { summary, sheet } = run("root.kicad_sch", [ops, [{ op: "delete", target: "R1" }]]);
    expect(summary).toEqual(["deleted R1, and what hung on it alone: 2 wires, 1 label"]);
    expect([...sheet.connectionPoints()].flatMap(([at, what]) => (what.length > 1 ? [[at, what]] : []))).toEqual([
      ["120.0000,46.1900", ["wire", "pin R2.1"]],
      ["120.0000,43.6500", ["wire", "label SDA"]],
      ["120.0000,53.8100", ["wire", "pin R2.2"]],
      ["110.0000,53.8100", ["wire", "label SCL"]],
    ]);
  });

  test("takes along wires that led to several deleted parts alone, with labels that repeat a name", () => {
    const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
    const label = (x: number, y: number): SheetOp => ({ op: "label", name: "SIG", at: [x, y] });
    const ops: SheetOp[] = [
      place({ ref: "R1" }),
      place({ ref: "R2", at: [150, 50] }),
      place({ ref: "R3", at: [100, 90] }),
      wire([150, 53.81], [150, 60], [120, 60], [120, 70], [120, 86.19], [100, 86.19]),
      wire([100, 53.81], [100, 70], [120, 70]),
      { op: "junction", at: [120, 70] },
      ...[label(140, 60), label(110, 70), label(110, 86.19)],
    ];
    const cut = ["R1", "R3"].map((target): SheetOp => ({ op: "delete", target }));
    const { sheet } = run("root.kicad_sch", [ops, cut]);
    expect([...sheet.connectionPoints()]).toEqual([
      ["150.0000,53.8100", ["wire", "pin R2.2"]],
      ["150.0000,60.0000", ["wire", "wire"]],
      ["140.0000,60.0000", ["wire", "label SIG"]],
      ["150.0000,46.1900", ["pin R2.1"]],
    ]);
  });

  test("takes along the wires between the part's own pins with their supply, unless another part is on them", () => {
    const left = (...others: SheetOp[]) => {
      const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
      const ops: SheetOp[] = [
        place({ ref: "R1" }),
        ...others,
        wire([100, 46.19], [110, 46.19], [110, 50], [110, 53.81], [100, 53.81]),
        wire([110, 50], [120, 50]),
        { op: "junction", at: [110, 50] },
        { op: "place", lib: "T:GND", at: [120, 50] },
      ];
      const { sheet } = run("root.kicad_sch", [ops, [{ op: "delete", target: "R1" }]]);
      return [sheet.segments().length > 0, sheet.symbols().length];
    };
    expect([left(), left(place({ ref: "R2", at: [110, 53.81] }))]).toEqual([
      [false, 0],
      [true, 2],
    ]);
  });

  test("takes along what hung on a power flag, which names nothing, but not on a power symbol", () => {
    const left = (lib: string) => {
      const ops: SheetOp[] = [
        { op: "place", lib, at: [100, 50], as: "it" },
        {
          op: "wire",
          points: [
            [100, 50],
            [100, 40],
          ],
        },
        { op: "label", name: "SDA", at: [100, 40] },
        { op: "delete", target: "it" },
      ];
      return run("root.kicad_sch", [ops]).sheet.segments().length;
    };
    expect([left("T:FLAG"), left("T:GND")]).toEqual([0, 1]);
  });

  test("takes a wire where it is seen, but one that ends there first", () => {
    const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
    const drawn = [wire([10, 10], [30, 10]), wire([20, 10], [20, 30])];
    const left = (...calls: SheetOp[][]) => run("root.kicad_sch", [drawn, ...calls]).sheet.segments().length;
    const cut: SheetOp[] = [{ op: "delete", at: [20, 10] }];
    expect([left(cut), left(cut, cut)]).toEqual([1, 0]);
    // both pieces end at the first point
    const row = run("root.kicad_sch", [[wire([10, 10], [20, 10], [30, 10])], [...cut, { op: "delete", at: [30, 10] }]]);
    expect(row.sheet.segments()).toEqual([]);
  });
});

describe("disconnect", () => {
  const two = [place({ ref: "R1" }), place({ ref: "R2", at: [100, 70] })];
  const joined: SheetOp[] = [
    {
      op: "wire",
      points: [
        [100, 53.81],
        [100, 66.19],
      ],
    },
    { op: "label", name: "SDA", at: [100, 60] },
  ];

  test("keeps the other pin of the wire on its net", () => {
    const {
      summary,
      expect: promises,
      sheet,
    } = run("root.kicad_sch", [[...two, ...joined], [{ op: "disconnect", pin: "R1.2" }]]);
    expect(summary).toEqual(["took R1.2 off its net: 1 wire, 0 labels, 0 no-connect flags"]);
    expect(promises).toEqual([{ kind: "pin-unconnected", ref: "R1", pin: "2" }]);
    expect(sheet.connectionPoints().get("100.0000,66.1900")).toEqual(["wire", "pin R2.1"]);
    expect(sheet.connectionPoints().get("100.0000,60.0000")).toEqual(["wire", "label SDA"]);
  });

  test("says of a pin without any connection that it had none", () => {
    const { summary } = run("root.kicad_sch", [two, [{ op: "disconnect", pin: "R1.2" }]]);
    expect(summary).toEqual(["nothing was connected to R1.2"]);
  });

  test.each([
    [57, 57],
    [60, 57.46],
  ])("leaves a bus entry its label at y = %d on a short wire to y = %d", (at, end) => {
    const entry = `(bus_entry (at 97.46 62.54) (size 2.54 -2.54) (uuid "entry"))`;
    const wired = `(wire (pts (xy 100 53.81) (xy 100 60)) (uuid "w")) (label "D1" (at 100 ${at} 0) (uuid "l"))`;
    const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
    const { sheet } = run("root.kicad_sch", [ops], {}, `${entry} ${wired}`);
    expect(sheet.connectionPoints().get(`100.0000,${end.toFixed(4)}`)).toEqual(["wire", "label D1"]);
    expect(sheet.connectionPoints().get("100.0000,60.0000")).toEqual(["wire"]);
    expect(sheet.connectionPoints().get("100.0000,53.8100")).toEqual(["pin R1.2"]);
  });

  test("frees stacked supply pins, unless the name of a hidden one joins something else", () => {
    const [one, other] = [place({ lib: "T:IC", ref: "U1" }), place({ lib: "T:IC", ref: "U2", at: [50, 50] })];
    const freed: SheetOp[] = [
      { op: "connect", net: "+3V3", pins: ["U1.1"] },
      { op: "disconnect", pin: "U1.1" },
    ];
    const { expect: promises } = run("root.kicad_sch", [[one], freed]);
    expect(promises).toMatchObject(
      [1, 2].map((pin) => ({ kind: "pin-unconnected", pin: `${pin}`, stack: ["1", "2"] })),
    );
    expect(() => run("root.kicad_sch", [[one, other], freed])).toThrow("its name IOVDD holds it on that net");
  });

  test("takes a label at a dead end along, and refuses a wire that passes another pin", () => {
    const stub: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "SDA", pins: ["R1.2"] }];
    const { sheet } = run("root.kicad_sch", [stub, [{ op: "disconnect", pin: "R1.2" }]]);
    expect(sheet.text).not.toMatch(/SDA|\(wire/);
    const passing: SheetOp[] = [
      ...two,
      {
        op: "wire",
        points: [
          [100, 53.81],
          [100, 80],
        ],
      },
    ];
    expect(() => run("root.kicad_sch", [passing, [{ op: "disconnect", pin: "R1.2" }]])).toThrow(
      "R1.2's wire runs through pin R2.1; split it there first.",
    );
  });

  test.each([
    ["the no-connect flag", `(no_connect (at 100 60) (uuid "n"))`],
    [
      "a junction that has lost its other wires, and its label,",
      `(junction (at 100 60) (uuid "j")) (label "A" (at 100 60 0) (uuid "l"))`,
    ],
  ])("takes %s at the wire's end along", (_, end) => {
    const drawn = `(wire (pts (xy 100 53.81) (xy 100 60)) (uuid "w")) ${end}`;
    const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
    expect([...run("root.kicad_sch", [ops], {}, drawn).sheet.connectionPoints().values()].flat()).toEqual([
      "pin R1.1",
      "pin R1.2",
    ]);
  });

  test("leads the wires around a pin that lies on them, with what joins them there", () => {
    const rail = (from: number, to: number) => `(wire (pts (xy ${from} 53.81) (xy ${to} 53.81)) (uuid "w${from}"))`;
    const drawn = `${rail(80, 100)} ${rail(100, 120)} (junction (at 100 53.81) (uuid "j")) (label "OUT" (at 100 53.81 0) (uuid "l"))`;
    const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
    const { sheet, summary } = run("root.kicad_sch", [ops], {}, drawn);
    expect(summary).toContain("led the wires at (100, 53.81) around R1.2");
    expect(sheet.connectionPoints().get("100.0000,53.8100")).toEqual(["pin R1.2"]);
    expect(joinedWith(sheet, [{ x: 80, y: 53.81 }])).toContain("120.0000,53.8100");
    expect(sheet.connectionPoints().get("100.0000,56.3500")).toEqual(["wire", "wire", "label OUT"]);
    for (const only of ["wire", "junction", "label"] as const)
      expect(() => run("root.kicad_sch", [[...ops, { op: "delete", at: [100, 53.81], only }]], {}, drawn)).toThrow(
        "What was drawn at (100, 53.81) is at (100, 56.35) since an earlier operation",
      );
  });

  test("keeps the sheet's port, where it is or beside the pin", () => {
    const port = (y: number) => `(hierarchical_label "OUT" (shape output) (at 100 ${y} 270) (uuid "port"))`;
    const wired = `(wire (pts (xy 100 53.81) (xy 100 60)) (uuid "w"))`;
    for (const [drawn, there] of [
      [`${port(60)} ${wired}`, "100.0000,60.0000"],
      [port(53.81), "100.0000,56.3500"],
    ] as const) {
      const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
      const points = run("root.kicad_sch", [ops], {}, drawn).sheet.connectionPoints();
      expect(points.get(there)).toEqual(["hierarchical_label OUT"]);
      expect(points.get("100.0000,53.8100")).toEqual(["pin R1.2"]);
    }
  });

  test("keeps the global label by which the local ones of its name reach the other sheets", () => {
    const drawn =
      `(global_label "OUT" (shape output) (at 100 60 270) (uuid "port")) (label "OUT" (at 20 20 0) (uuid "twin")) ` +
      `(wire (pts (xy 100 53.81) (xy 100 60)) (uuid "w"))`;
    const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
    const points = run("root.kicad_sch", [ops], {}, drawn).sheet.connectionPoints();
    expect(points.get("100.0000,60.0000")).toEqual(["global_label OUT"]);
  });

  test.each([80, 100])("refuses a wire on whose middle a label names another one, from x = %d", (from) => {
    const drawn =
      `(label "A" (at 100 60 0) (uuid "l")) (wire (pts (xy 100 53.81) (xy 100 70)) (uuid "w")) ` +
      `(wire (pts (xy ${from} 60) (xy 120 60)) (uuid "v"))`;
    const ops: SheetOp[] = [place({ ref: "R1" }), { op: "disconnect", pin: "R1.2" }];
    expect(() => run("root.kicad_sch", [ops], {}, drawn)).toThrow("split it there first");
  });

  test("takes back the port that connect repeated, so as not to rename the net", () => {
    const wire = `(wire (pts (xy 20 20) (xy 30 20)) (uuid "w"))`;
    const drawn = `(hierarchical_label "OUT" (shape output) (at 20 20 0) (uuid "port")) ${wire}`;
    const joined: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "OUT", pins: ["R1.2"] }];
    const labels = (...calls: SheetOp[][]) =>
      run("root.kicad_sch", calls, {}, drawn).sheet.text.match(/\w*label "OUT"\s+\(\w+ \w+/g);
    const port = expect.stringMatching(/^hierarchical_label .*shape output$/s);
    expect(labels(joined)).toEqual([port, port]);
    expect(labels(joined, [{ op: "disconnect", pin: "R1.2" }])).toEqual([port]);
  });

  test("gives a port that lost its pin back to it", () => {
    const drawn = `(hierarchical_label "OUT" (shape output) (at 100 53.81 270) (uuid "port"))`;
    const back: SheetOp[] = [
      { op: "disconnect", pin: "R1.2" },
      { op: "connect", net: "OUT", pins: ["R1.2"] },
    ];
    const { sheet } = run("root.kicad_sch", [[place({ ref: "R1" })], back], {}, drawn);
    expect([...sheet.connectionPoints().values()]).toEqual([["hierarchical_label OUT", "pin R1.2"], ["pin R1.1"]]);
  });

  test("frees a pin for another net in the same call", () => {
    const ops: SheetOp[] = [
      { op: "disconnect", pin: "R1.2" },
      { op: "connect", net: "SCL", pins: ["R1.2"] },
    ];
    const { expect: promises } = run("root.kicad_sch", [[...two, ...joined], ops], { "R1.2": "/SDA", "R2.1": "/SDA" });
    expect(promises).toEqual([{ kind: "pin-on-net", ref: "R1", pin: "2", net: "SCL" }]);
  });
});

test("what meets the middle of a wire is told not to be joined there, until a junction joins it", () => {
  const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
  const parts = [place({ ref: "R1" }), place({ ref: "R2", at: [120, 50] })];
  const rail = wire([90, 53.81], [130, 53.81]);
  const told = (...ops: SheetOp[]) =>
    run("root.kicad_sch", [parts, ops]).summary.filter((line) => /^not joined/.test(line));
  expect(told(rail)).toEqual([expect.stringContaining("not joined at (100, 53.81), (120, 53.81): ")]);
  const joined = [100, 120].map((x): SheetOp => ({ op: "junction", at: [x, 53.81] }));
  expect(told(rail, ...joined, wire([110, 70], [110, 53.81]))).toEqual([expect.stringContaining(" at (110, 53.81): ")]);
  expect(told(wire([100, 53.81], [120, 53.81]))).toEqual([]);
});

test("a wire that misses a pin is told to end at nothing", () => {
  const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
  const drawn = [wire([100, 53.81], [100, 60], [110, 60]), wire([100, 46.19], [90, 46.19])];
  const { summary } = run("root.kicad_sch", [[place({}), ...drawn, { op: "label", name: "SDA", at: [90, 46.19] }]]);
  expect(summary.at(-1)).toBe("nothing is at (110, 60), where a wire ends");
});

test("a label that misses its wire is told to stand at nothing", () => {
  const label = (name: string, ...at: [number, number]): SheetOp => ({ op: "label", name, at });
  const wire: SheetOp = {
    op: "wire",
    points: [
      [100, 53.81],
      [100, 60],
    ],
  };
  const drawn = [wire, label("A", 100, 55.08), label("B", 101.27, 55.08), label("C", 100, 46.19)];
  const { summary } = run("root.kicad_sch", [[place({}), ...drawn]]);
  expect(summary.filter((line) => line.includes("the label"))).toEqual([
    "nothing is at (101.27, 55.08), where the label B stands",
  ]);
});

test("a pin's name stands right at the pin where a text leaves it no more room", () => {
  const rows = [97.46, 100, 102.54].map((x, i) => place({ lib: "T:BOX", ref: `R${i + 1}`, at: [x, 50] }));
  const named = ["R2", "R1", "R3"].map((ref): SheetOp => ({ op: "connect", net: `N_${ref}`, pins: [`${ref}.1`] }));
  const note = `(text "A NOTE" (exclude_from_sim no) (at 100 39 0) ${font} (uuid "note"))`;
  const middle = (drawn: string) =>
    /"N_R2"\s*\(at (.*?)\)/.exec(run("root.kicad_sch", [[...rows, ...named]], {}, drawn).sheet.text)?.[1];
  expect([middle(""), middle(note)]).toEqual(["100 43.65 90", "100 46.19 90"]);
});

test("the names of a connector's pins lie on no other's where a part leaves them little room", () => {
  const names = ["VBAT", "BAT_NTC", "EN"];
  const named = names.map((net, i): SheetOp => ({ op: "connect", net, pins: [`R1.${i + 1}`] }));
  const parts = [place({ lib: "T:ROW", at: [100, 50] }), place({ lib: "T:BOX", at: [87.3, 50] })];
  const isOver = (order: SheetOp[]) => {
    const { root } = run("root.kicad_sch", [[...parts, ...order]]).sheet;
    const boxes = childrenOf(root, "label").map((label) => grow(labelBox(label), -0.1));
    expect(boxes).toHaveLength(3);
    return boxes.some((box, i) => boxes.slice(i + 1).some((other) => boxesMeet(box, other)));
  };
  expect([isOver(named), isOver(named.toReversed())]).toEqual([false, false]);
});

test("a net between parts that face each other is named beside them, within the sheet's frame", () => {
  const parts = [15.24, 27.94].map((y, i) => place({ lib: "T:BOX", ref: `R${i + 1}`, at: [100, y + 3.81] }));
  const { sheet } = run("root.kicad_sch", [
    [
      ...parts,
      { op: "connect", net: "MIDDLE", pins: ["R1.2", "R2.1"] },
      { op: "connect", net: "A_RAIL", pins: ["R1.1"] },
    ],
  ]);
  const named = (name: string) => [...sheet.text.matchAll(new RegExp(`"${name}"\\s*\\(at \\S+ \\S+ (\\d+)\\)`, "g"))];
  expect(named("MIDDLE").map(([, angle]) => Number(angle) % 180)).toEqual([0, 0]);
  expect(named("A_RAIL").map(([, angle]) => Number(angle) % 180)).toEqual([0]);
});

test("a part whose pins are put off the connection grid is told with the nearest place on it", () => {
  const told = (...calls: SheetOp[][]) => run("root.kicad_sch", calls).warnings;
  const nearest = "pins off the usual 1.27 mm grid: R5 at (100, 50), nearest on it";
  const [warning, ...others] = told([place({ ref: "R5", at: [100, 50] })]);
  expect([warning, others]).toEqual([expect.stringContaining(nearest), []]);
  const at = /nearest on it \((\S+), (\S+)\)/.exec(warning!)!.slice(1).map(Number) as [number, number];
  expect(told([place({ ref: "R5", at })])).toEqual([]);
  expect(told([place({ ref: "R5", at: [100, 50] })], [place({ ref: "R6", at })])).toEqual([]);
});

test("a part or label that is put outside the sheet's frame is told, and only by the call that puts it there", () => {
  const label = (name: string, x: number): SheetOp => ({ op: "label", name, at: [x, 46.19] });
  const wire: SheetOp = {
    op: "wire",
    points: [
      [100, 46.19],
      [284, 46.19],
    ],
  };
  const calls = [[place(), wire, label("SDA", 260), label("AN_SDA_THAT_IS_LONG", 276), place({ at: [295, 80] })]];
  const told = (...more: SheetOp[][]) =>
    run("root.kicad_sch", [...calls, ...more]).summary.filter((line) => line.startsWith("outside"));
  expect(told()).toEqual(["outside the sheet’s frame: R2 at (295, 80), the label AN_SDA_THAT_IS_LONG at (276, 46.19)"]);
  expect(told([place({ at: [60, 50] })])).toEqual([]);
  const low = run("root.kicad_sch", [[place({ at: [170, 180] }), place({ at: [200, 180] })]]).summary;
  expect(low.filter((line) => line.startsWith("on "))).toEqual(["on the sheet’s title block: R2 at (200, 180)"]);
});

test("a part that is put on another one is told, and only by the call that puts it there", () => {
  const box = (...at: [number, number]) => place({ lib: "T:BOX", at });
  const told = (...calls: SheetOp[][]) =>
    run("root.kicad_sch", calls).summary.filter((line) => line.startsWith("drawn over"));
  expect(told([box(60, 50), box(61.27, 51.27)])).toEqual(["drawn over each other: R1 and R2 at (60, 50)"]);
  expect(told([box(60, 50)], [box(61.27, 51.27)])).toEqual(["drawn over each other: R2 and R1 at (61.27, 51.27)"]);
  expect(told([box(60, 50), box(61.27, 51.27)], [box(80, 50)])).toEqual([]);
  expect(told([box(60, 50), box(62.54, 50)])).toEqual([]);
});

test("labels that a call puts over each other or a part are told, but not those on neighbouring lines", () => {
  const label = (name: string, x: number, y: number): SheetOp => ({ op: "label", name, at: [x, y] });
  const told = (...calls: SheetOp[][]) =>
    run("root.kicad_sch", calls).summary.filter((line) => line.startsWith("drawn over"));
  const over = [label("VBAT", 60, 50), label("BAT_NTC", 62.54, 50)];
  expect(told(over)).toEqual(["drawn over each other: the label VBAT and the label BAT_NTC at (60, 50)"]);
  expect(told([...over, label("BAT_NTC", 62.54, 50.2)])).toEqual(told(over));
  expect(told(over, [label("EN", 60, 52.54)])).toEqual([]);
  const supply: SheetOp = { op: "label", name: "+3V0", at: [60, 47.46], kind: "global" };
  expect(told([label("SWCLK", 60, 50), supply])).toHaveLength(1);
  const box = place({ lib: "T:BOX", at: [62, 50] });
  const onPart = [
    [[label("VBAT", 60, 50)], [box]],
    [[box], [label("VBAT", 60, 50)]],
  ].flatMap((calls) => told(...calls));
  expect(onPart).toEqual([
    "drawn over each other: R1 and the label VBAT at (62, 50)",
    "drawn over each other: the label VBAT and R1 at (60, 50)",
  ]);
});

test("a wire along another one is refused, unless they are joined at an end", () => {
  const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
  const after = (...ops: SheetOp[]) => run("root.kicad_sch", [[wire([20, 20], [40, 20])], ops]).sheet.segments().length;
  expect(after(wire([20, 20], [60, 20]))).toBe(2);
  expect(() => after(wire([30, 20], [60, 20]))).toThrow("would run along another one");
  expect(after(wire([40, 20], [60, 20]), wire([30, 20], [30, 60]))).toBe(3);
  const drawn = [20, 30].map((x) => `(wire (pts (xy ${x} 20) (xy ${x + 20} 20)) (uuid "w${x}"))`).join(" ");
  const split = run("root.kicad_sch", [[{ op: "junction", at: [25, 20] }]], {}, drawn);
  expect(split.sheet.segments().length).toBe(3);
});

test("new parts are placed and put on a net together, unless another sheet has one of that name", () => {
  const nets = { "U1.1": "/sub/CLK", "U2.1": "VCC" };
  const part = (as: string, x: number, net: string): SheetOp[] => [
    place({ as, at: [x, 50] }),
    { op: "connect", net, pins: [`${as}.1`] },
  ];
  const parts = (net: string) => [[...part("a", 20, net), ...part("b", 40, net)]];
  expect(run("root.kicad_sch", parts("VCC"), nets).summary.slice(2)).toEqual([
    "connected a.1, b.1 to VCC (global label)",
  ]);
  expect(() => run("root.kicad_sch", parts("CLK"), nets)).toThrow("does not reach root.kicad_sch");
});

test("no global label is advised for a net of one use of a sheet: it would join that of the others", () => {
  const { sheet } = run("child.kicad_sch", [[place()]]);
  const texts = [...project().sheets].map(
    ([name, { text }]) => [name, name === sheet.file ? sheet.text : text] as const,
  );
  const sheets = new SchematicProject("p", "root.kicad_sch", new Map(texts));
  const pinNets = new Map(Object.entries({ "R1.1": "/a/CLK", "R2.1": "/b/CLK", "R1.2": "Net-(R1-Pad2)" }));
  for (const net of ["CLK", "/b/CLK", "Net-(R1-Pad2)"]) {
    const ops: SheetOp[] = [place({ as: "new" }), { op: "connect", net, pins: ["new.1"] }];
    expect(() => editSheet(sheets, "root.kicad_sch", ops, { library, uuid: counter(), pinNets }), net).toThrow(
      "child.kicad_sch stands several times in the design, and a global label there would join all its uses",
    );
  }
});

test("a label over another one is refused in the middle of a wire, where KiCad 9 reads neither", () => {
  const label = (name: string, x: number): SheetOp => ({ op: "label", name, at: [x, 20] });
  const drawn: SheetOp[] = [
    {
      op: "wire",
      points: [
        [20, 20],
        [40, 20],
      ],
    },
    label("CLK", 30),
    label("CLK", 40),
  ];
  expect(() => run("root.kicad_sch", [drawn, [label("SDA", 30)]])).toThrow("would lie on the label CLK");
  expect(run("root.kicad_sch", [drawn, [label("SDA", 35), label("SCL", 40)]]).summary).toHaveLength(3);
});

test("a handle that is given again means the part before it until then", () => {
  const part = (x: number): SheetOp[] => [
    place({ as: "c", at: [x, 50] }),
    { op: "connect", net: "VCC", pins: ["c.1"] },
    { op: "connect", net: "GND", pins: ["c.2"] },
  ];
  const { expect: promises } = run("root.kicad_sch", [[...part(20), ...part(40)]]);
  const connected = promises.flatMap((one) => (one.kind === "pin-on-net" ? `${one.ref}.${one.pin} ${one.net}` : []));
  expect(connected).toEqual(["R1.1 VCC", "R1.2 GND", "R2.1 VCC", "R2.2 GND"]);
});

test("to delete a label parts the nets that it held, those of a bus too, and no others", () => {
  const label = (name: string, x: number) => `(label "${name}" (at ${x} 20 0) (uuid "${name}"))`;
  const drawn = ["D[0..3]", "LOOSE"].map((name, i) => label(name, 20 + 10 * i)).join(" ");
  const nets = { "U1.1": "/a/D1", "U1.2": "/a/D7", "U1.3": "VCC" };
  const parted = (target: string) => {
    const { nets: now } = run("root.kicad_sch", [[{ op: "delete", target }]], nets, drawn);
    return Object.values(nets).filter((net) => now.isCut(net));
  };
  expect([parted("D[0..3]"), parted("LOOSE")]).toEqual([["/a/D1"], []]);
});

test("a bus's short name is known from the project file, too", () => {
  const texts = [...project('(label "{A}" (at 20 20 0) (uuid "A"))').sheets].map(
    ([name, { text }]) => [name, text] as const,
  );
  const isCut = (aliases: [string, string[]][]) => {
    const sheets = new SchematicProject("p", "root.kicad_sch", new Map(texts), undefined, new Map(aliases));
    const pinNets = new Map([["U1.1", "/a/P"]]);
    const { nets } = editSheet(sheets, "root.kicad_sch", [{ op: "delete", target: "A" }], { library, pinNets });
    return nets.isCut("/a/P");
  };
  expect([isCut([["A", ["P", "N"]]]), isCut([])]).toEqual([true, false]);
});

test("a pin that is connected to a known member of a bus leads nowhere else", () => {
  const drawn = ["D[0..3]", "D1"]
    .map((name, i) => `(label "${name}" (at ${20 + 10 * i} 20 0) (uuid "${name}"))`)
    .join(" ");
  const connect: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "/D1", pins: ["R1.1"] }];
  const links = run("root.kicad_sch", [connect], { "U1.1": "/D1" }, drawn).links();
  expect(links.map((link) => [link.has("/D1"), link.has(null)])).toEqual([[true, false]]);

  const label: SheetOp = { op: "label", name: "D1", at: [60, 60] };
  const isOpen = (calls: SheetOp[][]) =>
    run("root.kicad_sch", calls, { "R1.1": "/D1" }, drawn)
      .links()
      .some((link) => link.has(null));
  expect([isOpen([[label]]), isOpen([[place({ ref: "R1", at: [30, 23.81] })], [label]])]).toEqual([true, false]);
});

test("a junction or a no-connect flag is drawn once", () => {
  const ops: SheetOp[] = [
    { op: "junction", at: [20, 20] },
    { op: "no_connect", pin: "R1.1" },
  ];
  const { sheet, summary } = run("root.kicad_sch", [[place()], ops, ops]);
  expect(sheet.text.match(/\((junction|no_connect)\b/g)).toEqual(["(junction", "(no_connect"]);
  expect(summary).toEqual(["junction at (20, 20)", "already marked R1.1 not connected"]);
});

test("connect draws its label where it touches nothing else", () => {
  const wire = (...points: [number, number][]) =>
    `(wire (pts ${points.map(([x, y]) => `(xy ${x} ${y})`).join(" ")}) (uuid "${points}"))`;
  const connect: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "SDA", pins: ["R1.2"] }];
  const labelled = (drawn: string) => {
    const points = run("root.kicad_sch", [connect], {}, drawn).sheet.connectionPoints();
    return [...points].find(([, what]) => what.includes("label SDA"))?.[0];
  };
  expect(labelled("")).toBe("100.0000,56.3500");
  // The first end lies on a wire or bus that only passes.
  expect(labelled(wire([90, 56.35], [110, 56.35]))).toBe("100.0000,58.8900");
  expect(labelled(wire([90, 56.35], [110, 56.35]).replace("wire", "bus"))).toBe("100.0000,58.8900");
  // A label off the grid would be joined by the wire out of the pin.
  const offGrid = `(label "A" (at 100 54.5 0) (uuid "off"))`;
  expect(labelled(offGrid)).toBe("100.0000,53.8100");
  // And one on the pin would join a wire that passes over it.
  const passing = wire([90, 53.81], [110, 53.81]);
  expect(() => labelled(offGrid + passing)).toThrow("No free spot to label R1.2");
  // A slanting wire is named where it meets the grid again.
  expect(labelled(wire([100, 53.81], [130.48, 84.29]) + passing)).toBe("100.0000,56.3500");
});

test.each([
  [0, 12.54],
  [180, -2.54],
])("connect names a net of the sheet below off that sheet, at its pin of %d°", (angle, x) => {
  const out = `(hierarchical_label "OUT" (shape output) (at 100 46.19 0) (uuid "port"))`;
  const port = `(pin "OUT" output (at ${angle ? 0 : 10} 5 ${angle}) (uuid "pin"))`;
  const below = new SchematicProject("p", "c", new Map([["c", text("c", out)]]));
  const part = editSheet(below, "c", [place({ ref: "R9" })], { library, uuid: counter() }).files.get("c")!;
  const root = text("root", sheetSymbol("a", "c").replace(/\)$/, `${port})`));
  const sheets = new SchematicProject(
    "p",
    "root",
    new Map([
      ["root", root],
      ["c", part.replace('"/c"', '"/root/a"')],
    ]),
  );
  const ops: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "/a/OUT", pins: ["R1.1"] }];
  const { files } = editSheet(sheets, "root", ops, { library, pinNets: new Map([["R9.1", "/a/OUT"]]) });
  const points = new SheetFile("root", files.get("root")!).connectionPoints();
  expect(points.get(`${x.toFixed(4)},5.0000`)).toEqual(["wire", "label OUT"]);
});

test.each(["GND", "VPP"])("connect names a supply as the sheet does, by its power symbol: %s", (net) => {
  const ground: SheetOp[] = [
    place({ lib: `T:${net}`, at: [20, 20] }),
    place({ ref: "R1" }),
    place({ ref: "R2", at: [50, 50] }),
  ];
  const join: SheetOp[] = [{ op: "connect", net, pins: ["R1.1", "R2.2"] }];
  const { sheet, summary } = run("root.kicad_sch", [ground, join], { "U1.1": net });
  expect(summary).toEqual([`connected R1.1, R2.2 to ${net} (power symbol)`]);
  expect(sheet.text).not.toContain("global_label");
  expect(sheet.connectionPoints().get("100.0000,43.6500")).toEqual(["wire", "pin #PWR2.1"]);
  expect(sheet.connectionPoints().get("50.0000,56.3500")).toEqual(["wire", "pin #PWR3.1"]);
  expect(sheet.text).toMatch(/\(at 100 43.65 180\).*\(at 50 56.35 0\)/s);
  // Also where the same call places the symbol, and KiCad's netlist doesn't have the net yet.
  expect(run("root.kicad_sch", [[...ground, ...join]]).summary).toContain(summary[0]);
  const apart = run("root.kicad_sch", [ground, join, [{ op: "disconnect", pin: "R1.1" }]], { "U1.1": net });
  expect(apart.summary).toContain("deleted the power symbol #PWR2 that stood on it");
  expect(apart.sheet.text).not.toContain('"#PWR2"');
});

test("connect draws nothing at a pin that has got the net's name, be it in the same call", () => {
  const end: [number, number] = [100, 46.19];
  const parts = [place({ ref: "R1" }), place({ ref: "R2", at: [50, 50] })];
  const power = (at: [number, number]) => place({ lib: "T:GND", at });
  const signs: [string, SheetOp[]][] = [
    ["GND", [power(end)]],
    ["GND", [power([120, 46.19]), { op: "wire", points: [end, [120, 46.19]] }]],
    ["SDA", [{ op: "label", name: "SDA", at: end }]],
  ];
  for (const [net, sign] of signs) {
    const join: SheetOp[] = [...sign, { op: "connect", net, pins: ["R1.1", "R2.1"] }];
    const known = run("root.kicad_sch", [parts, join], { "R1.1": "unconnected-(R1-Pad1)" });
    for (const { sheet, summary } of [known, run("root.kicad_sch", [[...parts, ...join]])]) {
      expect(summary).toContain(`R1.1 was already on ${net}`);
      expect(summary.at(-1)).toMatch(/^connected R2\.1 to /);
      expect(sheet.connectionPoints().get("100.0000,46.1900")).toHaveLength(2);
    }
  }
});

test("a new power symbol hides what its drawing hides, in whichever way that is written", () => {
  const hides = ["(hide yes) (effects (font (size 1 1)))", "(effects (font (size 1 1)) (hide yes))"];
  for (const hidden of hides) {
    const ground = GND.replace(/("#PWR" \(at [^)]*\)) \(effects \(font \([^)]*\)\)\)/, `$1 ${hidden}`);
    const own = new Map([["T:GND", { libId: "T:GND", text: ground }]]);
    const { files } = editSheet(project(), "root.kicad_sch", [place({ lib: "T:GND" })], { library: own });
    const [sym] = new SheetFile("root.kicad_sch", files.get("root.kicad_sch")!).symbols();
    expect(shownFields(sym!).map(({ field }) => fieldName(field))).toEqual(["Value"]);
  }
});

test("connect leads nothing off a point where three things meet, where KiCad would warn of a fourth", () => {
  const ends = ["100 53.81", "90 56.35", "110 56.35"];
  const wires = ends.map((end) => `(wire (pts (xy ${end}) (xy 100 56.35)) (uuid "${end}"))`).join(" ");
  const parts = [place({ lib: "T:GND", at: [20, 20] }), place({ ref: "R1" })];
  const ops: SheetOp[] = [{ op: "connect", net: "GND", pins: ["R1.2"] }];
  const drawn = `${wires} (junction (at 100 56.35) (uuid "j"))`;
  const points = run("root.kicad_sch", [parts, ops], { "U1.1": "GND" }, drawn).sheet.connectionPoints();
  const meeting = [...points.values()].map((all) => all.filter((what) => /^(?:wire|pin)/.test(what)).length);
  expect(Math.max(...meeting)).toBe(3);
});

test("a power symbol gets no number that KiCad has written with a 0 in front", () => {
  expect(nextRef("#PWR", new Set(["#PWR01", "#PWR2"]))).toBe("#PWR3");
});

test("connect puts a power symbol that was placed for it on a pin, unless it gets a wire of its own", () => {
  const ground = place({ lib: "T:GND", at: [20, 20], as: "gnd" });
  const parts = [ground, place({ ref: "R1" }), place({ ref: "R2", at: [50, 50] })];
  const nets = { "U1.1": "GND" };
  const connect = (...pins: string[]): SheetOp => ({ op: "connect", net: "GND", pins });
  const { sheet, summary } = run("root.kicad_sch", [parts, [connect("R1.1", "#PWR1.1", "R2.1")]], nets);
  expect(summary).toEqual([
    "connected R1.1, R2.1 to GND (power symbol)",
    "connected #PWR1.1 to GND, moved to (50, 43.65)",
  ]);
  expect(sheet.connectionPoints().get("50.0000,43.6500")).toEqual(["wire", "pin #PWR1.1"]);
  expect(sheet.connectionPoints().has("20.0000,20.0000")).toBe(false);

  const wire: SheetOp = { op: "wire", points: [[20, 20], [30, 20]] }; // biome-ignore format: a line's ends
  const wired = run("root.kicad_sch", [[...parts, connect("R1.1", "gnd.1"), wire]], nets);
  expect(wired.sheet.connectionPoints().get("20.0000,20.0000")).toEqual(["wire", "pin #PWR1.1"]);
  expect(run("root.kicad_sch", [parts, [connect("#PWR1.1")]], nets).summary).toEqual([
    "#PWR1.1 is on nothing: a power symbol names GND only for what is at its pin",
  ]);
});

test("connect finds the member of a bus that is called otherwise above, also when all have lost their pins", () => {
  const label = (name: string, x: number) => `(label "${name}" (at ${x} 20 0) (uuid "${name}"))`;
  const drawn = ["CAM{DP DM}", "CAM.DP", "CAM.DM"].map((name, i) => label(name, 20 + 10 * i)).join(" ");
  const connect: SheetOp[] = [place({ ref: "R1" }), { op: "connect", net: "/a/HOST.DM", pins: ["R1.2"] }];
  const { summary, expect: promises } = run("root.kicad_sch", [connect], { "U1.1": "/a/HOST.DM" }, drawn);
  expect(summary).toContain("connected R1.2 to CAM.DM");
  expect(promises).toContainEqual(expect.objectContaining({ pin: "2", beside: "U1.1" }));
});

test("connect names an unnamed net, once, by a text that no other net has", () => {
  const connect = (pin: string): SheetOp => ({ op: "connect", net: "Net-(R1-Pad2)", pins: [pin] });
  const parts = [place({ ref: "R1" }), place({ ref: "R2", at: [150, 50] })];
  const nets = { "R1.2": "Net-(R1-Pad2)", "R9.1": "/R1_2" };
  const { summary } = run("root.kicad_sch", [parts, [connect("R2.1"), connect("R2.2")]], nets);
  expect(summary).toEqual([
    "named the unnamed net Net-(R1-Pad2) “R1_2_2” so new pins can join it",
    "connected R1.2, R2.1 to R1_2_2",
    "connected R2.2 to R1_2_2",
  ]);
});

test("a handle that is called like another part's reference stands for its own part alone", () => {
  const connect = (net: string, pin: string): SheetOp => ({ op: "connect", net, pins: [pin] });
  const pinsOn = (...[calls, nets]: [SheetOp[][], Record<string, string>?]) => {
    const { sheet, expect: promises, summary } = run("root.kicad_sch", calls, nets);
    const promised = promises.flatMap((one) => (one.kind === "pin-on-net" ? `${one.ref}.${one.pin}` : []));
    return [promised, sheet.text.match(/\(label /g)?.length, summary.at(-1)];
  };
  const both = [place({ as: "R2" }), place({ as: "x", at: [150, 50] })];
  expect(pinsOn([[...both, connect("N", "x.1")]])).toEqual([["R2.1"], 1, "connected x.1 to N"]);
  const net = "Net-(R1-Pad2)";
  const more = [place({ as: "R1", at: [150, 50] }), connect(net, "R1.1")];
  expect(pinsOn([[place()], more], { "R1.2": net })).toEqual([["R1.2", "R2.1"], 2, "connected R1.2, R2.1 to R1_2"]);
});

test("a net's new name stands where the old one was deleted", () => {
  const name = (net: string): SheetOp => ({ op: "connect", net, pins: ["R1.1"] });
  const named = [place({ ref: "R1" }), name("OLD")];
  const { sheet } = run("root.kicad_sch", [named, [{ op: "delete", target: "OLD" }, name("NEW")]]);
  expect(sheet.text.replace("NEW", "OLD").match(/\(label "OLD"\s+\(at [^)]*\)|\(xy [^)]*\)/g)).toEqual(
    run("root.kicad_sch", [named]).sheet.text.match(/\(label "OLD"\s+\(at [^)]*\)|\(xy [^)]*\)/g),
  );
});

test("connect reaches a pin in every unit that draws it", () => {
  const units = [1, 2].map((unit) => place({ lib: "T:AMP", ref: "U1", unit, at: [unit * 50, 50] }));
  const { sheet, summary } = run("root.kicad_sch", [[...units, { op: "connect", net: "VEE", pins: ["U1.4"] }]]);
  expect(summary.at(-1)).toBe("connected U1.4 to VEE (global label)");
  expect(sheet.text.match(/\(global_label "VEE"/g)).toHaveLength(2);
});

test("a global label joins the nets of a sheet's uses only for pins that are all named", () => {
  const connect = (pins: string[], net = "IN"): SheetOp => ({ op: "connect", net, pins, global: true });
  const nets = { "R5.1": "Net-(J1-T)", "J1.T": "Net-(J1-T)", "R1.1": "Net-(J2-T)", "J2.T": "Net-(J2-T)" };
  const edit = (op: SheetOp) => run("child.kicad_sch", [[place({ ref: "R5" })], [op]], nets).summary;
  expect(() => edit(connect(["R5.1"]))).toThrow("R5.1 is drawn as one with R1.1, and a global label would join");
  expect(edit(connect(["R5.1", "R1.1"]))).toEqual(["connected R5.1, R1.1 to IN (global label)"]);
  expect(edit(connect(["R5.1"], "+5V"))).toEqual(["connected R5.1 to +5V (global label)"]);
});

describe("connect by a name that others share", () => {
  const parts = [1, 2, 3].map((n) => place({ ref: `R${n}`, at: [n * 50, 50] }));
  const connect = (net: string, ...pins: string[]): SheetOp => ({ op: "connect", net, pins });
  const nets = { "R1.1": "/SDA", "R9.1": "/SDA", "R9.2": "/VPP{slash}MCLR" };

  test.each([
    // the net reaches this sheet without a label here: it gets one
    [connect("SDA", "R2.1"), "connected R1.1, R2.1 to SDA", "R1.1"],
    [connect("SDA", "R2.1", "R1.1"), "connected R2.1, R1.1 to SDA", "R1.1"],
    [connect("VPP/MCLR", "R1.2", "R2.1"), "connected R9.2, R1.2, R2.1 to VPP{slash}MCLR", "R9.2"],
  ])("%j", (op, line, beside) => {
    const there = [...parts, place({ ref: "R9", at: [250, 50] })];
    const { summary, expect: promises } = run("root.kicad_sch", [there, [op]], nets);
    expect(summary).toEqual([line]);
    expect(promises.find(({ ref }) => ref === "R2")).toMatchObject({ kind: "pin-on-net", beside });
  });

  test("promises one net to all pins, and takes no slash for a way between sheets", () => {
    const { expect: promises } = run("root.kicad_sch", [parts, [connect("NEW", "R1.1", "R2.1", "R3.1")]]);
    expect(promises.map((each) => each.kind === "pin-on-net" && each.beside)).toEqual([undefined, "R1.1", "R1.1"]);
    expect(() => run("root.kicad_sch", [parts, [connect("CLK/RESET", "R1.1")]])).toThrow(
      "There is no net CLK/RESET. A slash in a net’s own name is written as “slash” in braces.",
    );
    // a sheet of this name is there
    expect(run("root.kicad_sch", [parts, [connect("/a/NEW", "R1.1")]]).summary).toEqual(["connected R1.1 to NEW"]);
  });
});

test("deletes a power symbol by its place, as it does a label", () => {
  const ground: SheetOp[] = [{ op: "place", lib: "T:GND", at: [20, 10] }];
  const { sheet, summary } = run("root.kicad_sch", [ground, [{ op: "delete", at: [20, 10] }]]);
  expect([sheet.symbols(), summary]).toEqual([[], [expect.stringMatching(/^deleted #PWR/)]]);
});

test.each<[string, SheetOp[], string]>([
  ["an unknown symbol", [place({ lib: "T:X" })], "The symbol T:X was not found in the installed libraries."],
  ["a unit that the symbol lacks", [place({ unit: 2 })], "T:R has no unit 2."],
  [
    "a reference as a field",
    [place({ fields: { Reference: "R9" } })],
    "Change references by annotating, not as a field.",
  ],
  ["no such part", [{ op: "move", target: "R9", at: [0, 0] }], "No part R9 on root.kicad_sch."],
  ["no pin", [{ op: "no_connect", pin: "R9" }], "“R9” is not a pin; write it as REF.PIN, e.g. U9.3 or U9.VDD."],
  ["no such pin", [place({ as: "r" }), { op: "no_connect", pin: "r.3" }], "r has no pin “3”. It has 1, 2."],
  [
    "a pin of a unit that isn't there",
    [place({ lib: "T:DUAL", ref: "U7", as: "u" }), { op: "no_connect", pin: "u.2" }],
    "u’s pin “2” is in its unit 2, which isn’t placed yet: place it with ref U7 and unit 2.",
  ],
  ["no flag", [place({ as: "r" }), { op: "set_flags", target: "r" }], "set_flags needs dnp, in_bom or on_board."],
  ["nothing to delete", [{ op: "delete", at: [1, 2.5] }], "Nothing drawn at (1, 2.5) on root.kicad_sch."],
  [
    "a part by its place",
    [place({ ref: "R1" }), { op: "delete", at: [100, 50] }],
    "R1 stands at (100, 50): delete a part by its reference, as target.",
  ],
  [
    "an ambiguous label",
    [1, 2].map((x) => ({ op: "label", name: "A", at: [x, 0] }) as SheetOp).concat({ op: "delete", target: "A" }),
    "2 labels A on root.kicad_sch, at (1, 0), (2, 0). Give at.",
  ],
  [
    "a name that no label can have",
    [place({ as: "r" }), { op: "connect", net: "my net", pins: ["r.1"] }],
    "“my net” can’t be a net label. Give the net a plain name, e.g. my_net.",
  ],
  [
    "an unknown unnamed net",
    [{ op: "connect", net: "Net-(U9-VDD)", pins: ["R1.1"] }],
    "There is no net Net-(U9-VDD). Connect its pins by a new name.",
  ],
])("refuses %s", (_, ops, message) => {
  expect(() => run("root.kicad_sch", [ops])).toThrow(new EditError(message));
});

test("says on which sheet a part is that this one lacks", () => {
  const { files } = run("child.kicad_sch", [[place({ ref: "R5" })]]);
  const root = project().sheet("root.kicad_sch").text;
  const sheets = new SchematicProject("p", "root.kicad_sch", new Map([["root.kicad_sch", root], ...files]));
  const refused = "No part R5 on root.kicad_sch. It is on child.kicad_sch: name that sheet.";
  for (const op of [{ op: "move", target: "R5", at: [0, 0] } as const, { op: "no_connect", pin: "R5.1" } as const])
    expect(() => editSheet(sheets, "root.kicad_sch", [op], { library })).toThrow(refused);
});

test("a derived symbol is written out, and a renamed copy's units follow its name", () => {
  const middle = `(symbol "B" (extends "R") (property "Value" "B") (property "Footprint" "F") (property "MPN" "1") (property "Note" "N"))`;
  // KiCad 9 takes what a field of its own leaves empty from the base, and an own field as it stands
  const leaf = `(symbol "C" (extends "B") (property "Value" "C") (property "Footprint" "") (property "Note" ""))`;
  const flat = format(embeddable({ libId: "T:C", text: leaf, ancestors: [middle, R] }));
  expect(flat).toMatch(/^\(symbol "T:C"/);
  expect(flat.match(/"(Value|Footprint|MPN|Note|extends|C_1_1)"( "\w*")?/g)).toEqual([
    '"Value" "C"',
    '"Footprint" "F"',
    '"MPN" "1"',
    '"Note" ""',
    '"C_1_1"',
  ]);
  const copy = `(symbol "R_1" (symbol "R_1_0_1") (symbol "R_1_1_1"))`;
  expect(format(renameSymbol(toForm(copy, parseCst(copy)), "Device:R")).match(/"[^"]+"/g)).toEqual([
    '"Device:R"',
    '"R_0_1"',
    '"R_1_1"',
  ]);
});

test.each([
  [
    [1, 2],
    ["U1", "U1"],
  ],
  [
    [1, 1, 1],
    ["U1", "U3", "U4"],
  ],
  [
    [1, 2, 1],
    ["U?", "U?", "U?"],
  ],
])("units %j without a number make up a part only where no other can be meant", (numbers, expected) => {
  const units = numbers.map((unit, i) => place({ lib: "T:DUAL", ref: `U${10 + i}`, unit, at: [50 * i, 50] }));
  const { sheet } = run("root.kicad_sch", [units]);
  const unnumbered = new SheetFile(sheet.file, sheet.text.replace(/"U1\d"/g, '"U?"'));
  expect([...annotate(unnumbered, ["/root"], new Set(["U2"])).refs.values()].flat().sort()).toEqual(expected);
});

test("instance paths follow sheet files as KiCad does, and a sheet draws nothing within itself", () => {
  const sheets = (root: string, sub = "") =>
    new SchematicProject(
      "p",
      "s/root.kicad_sch",
      new Map([
        ["s/root.kicad_sch", text("r", root)],
        ["sub.kicad_sch", text("s", sub)],
      ]),
    );
  expect(sheets(sheetSymbol("a", "./../sub.kicad_sch")).instancePaths("sub.kicad_sch")).toEqual(["/r/a"]);
  const itself = sheetSymbol("x", "sub.kicad_sch");
  expect(sheets(sheetSymbol("a", "../sub.kicad_sch"), itself).instancePaths("sub.kicad_sch")).toEqual(["/r/a"]);
  // They come by their page numbers, and a part's references with them.
  const page = (id: string, number: number) =>
    sheetSymbol(id, "../sub.kicad_sch").replace(/\)\s*$/, `(instances (project "p" (path "/r" (page "${number}")))))`);
  const paths = sheets(["a", "b", "c"].map((id, i) => page(id, [10, 2, 3][i]!)).join("\n")).instancePaths(
    "sub.kicad_sch",
  );
  expect(paths).toEqual(["/r/b", "/r/c", "/r/a"]);
  const uses = ["a", "b", "c"].map((id) => `(path "/r/${id}" (reference "R?") (unit 1))`).join(" ");
  const part = `(symbol (lib_id "T:R") (uuid "u") (property "Reference" "R?") (instances (project "p" ${uses})))`;
  const numbered = new SheetFile("sub", annotate(new SheetFile("sub", text("s", part)), paths, new Set()).text);
  expect(ownRefs(numbered.symbols()[0]!, paths)).toEqual(["R1", "R2", "R3"]);
});

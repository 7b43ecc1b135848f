// KiCad's own libraries and boards. Some of the libraries are indexed; all of them with GAVROVESK_ROUNDS=200.

import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { LibraryIndex } from "@gavrovesk/hub/library/index";
import { readLibTables } from "@gavrovesk/hub/library/tables";
import { normalizeFootprint } from "@gavrovesk/hub/library/used";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, it, onTestFinished } from "vitest";
import { DEMOS, filesBelow, pcbnew, random, rounds, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

it("indexes as many symbols and footprints as the files hold, and finds them by name", async () => {
  // One number does two jobs: it sets how many names are drawn from each kind, and from 200 on it
  // also lets every library in, not just the few named in the pattern.
  const samples = rounds(30);
  const libraries = (await readLibTables(KICAD)).filter(
    ({ nickname }) =>
      samples >= 200 || /^(?:Device|power|74xx|Regulator_Linear|Package_SO|Connector_USB)$/.test(nickname),
  );
  const index = new LibraryIndex(join(scratch("index"), "library.sqlite"));
  onTestFinished(() => index.close());
  await index.refresh(libraries);

  const of = (kind: string) => libraries.filter((library) => library.kind === kind && library.status === "ok");
  // Only symbols indented by one tab or two spaces are counted. Those are the library's own
  // entries; the units nested inside a symbol are indented deeper and would inflate the count.
  const symbols = of("symbol").flatMap(({ nickname, path }) =>
    [...readFileSync(path!, "utf8").matchAll(/^(?:\t| {2})\(symbol "([^"]+)"/gm)].map(
      ([, name]) => [nickname, name!] as const,
    ),
  );
  // `slice(0, -10)` cuts off the ten characters of ".kicad_mod". The folder's path travels along
  // because the Python below loads each footprint by path and name.
  const footprints = of("footprint").flatMap(({ nickname, path }) =>
    readdirSync(path!).flatMap((file) =>
      file.endsWith(".kicad_mod") ? [[nickname, path!, file.slice(0, -10)] as const] : [],
    ),
  );
  expect(index.progress).toMatchObject({ symbols: symbols.length, footprints: footprints.length, error: null });

  const next = random(21);
  // Draws with replacement, so a name may come up twice. The list must not be empty, or the index
  // would yield undefined.
  const some = <T>(all: T[]) => Array.from({ length: samples }, () => all[Math.floor(next() * all.length)]!);
  // Three well-known symbols are added to the random ones, so they are checked whatever the draw
  // brings.
  for (const [lib, name] of [...some(symbols), ["Device", "LED"], ["power", "GND"], ["Device", "R"]] as const) {
    // The best hit is compared without regard to case, and names with a space are left out of the
    // search. The exact lookup on the next line covers them too.
    if (!name.includes(" ")) expect(index.searchSymbols(name, 1)[0]?.name.toLowerCase()).toBe(name.toLowerCase());
    expect((await index.symbol(lib, name))?.text.startsWith(`(symbol "${name}"`)).toBe(true);
  }
  const chosen = some(footprints);
  // Counts distinct pad numbers, not pads: pads "1", "1", "2" and one without a number make 2. The
  // index has to count the same way.
  const script = `
loaded = [pcbnew.FootprintLoad(path, name) for _, path, name in json.loads(sys.argv[1])]
print(json.dumps([len({pad.GetNumber() for pad in each.Pads()} - {""}) for each in loaded]))`;
  expect(chosen.map(([lib, , name]) => index.footprint(lib, name)?.pads)).toEqual(
    JSON.parse(pcbnew(script, JSON.stringify(chosen))),
  );
});

it.each(["stickhub", "video"])("turns every footprint of %s back as KiCad does", (demo) => {
  const [file] = filesBelow(join(DEMOS, demo), ".kicad_pcb");
  const board = new BoardFile(file!, readFileSync(file!, "utf8"));
  const library = join(scratch("shapes"), "shapes.pretty");
  mkdirSync(library);
  const names = board.footprints().map((footprint) => {
    // A string pattern replaces only the first line break, so the version lands right after the
    // footprint's opening line. It tells KiCad which file format the text follows, and must be the
    // board's own.
    const text = normalizeFootprint(board, footprint).replace("\n", `\n(version ${board.version})`);
    // Files are named by uuid, as parts that share a footprint name would overwrite one another,
    // and the script finds each file by the same uuid.
    writeFileSync(join(library, `${footprint.uuid}.kicad_mod`), text);
    return footprint.uuid;
  });
  // KiCad's copy of each part is flipped to the front, turned to 0 and moved to the origin, the
  // pose a library footprint has. Pads match when their centres lie less than 5 nm apart on each
  // axis and the rest is equal. Angles are rounded before the modulo, so 359.9999 becomes 360 and
  // then 0.
  const script = `
def pads(footprint):
    return sorted((pad.GetNumber(), pad.GetX(), pad.GetY(), round(pad.GetOrientationDegrees(), 3) % 360,
                   pad.GetSizeX(), pad.GetSizeY(), pad.IsOnLayer(pcbnew.F_Cu)) for pad in footprint.Pads())
def near(a, b):
    return a[0] == b[0] and abs(a[1] - b[1]) < 5 and abs(a[2] - b[2]) < 5 and a[3:] == b[3:]
board, plugin, same = pcbnew.LoadBoard(sys.argv[1]), pcbnew.PCB_IO_KICAD_SEXPR(), []
for theirs in board.GetFootprints():
    if theirs.IsFlipped(): theirs.Flip(theirs.GetPosition(), pcbnew.FLIP_DIRECTION_TOP_BOTTOM)
    theirs.SetOrientationDegrees(0)
    theirs.SetPosition(pcbnew.VECTOR2I(0, 0))
    name = theirs.m_Uuid.AsString()
    ours = pads(plugin.FootprintLoad(sys.argv[2], name))
    if len(ours) == len(pads(theirs)) and all(any(near(a, b) for b in ours) for a in pads(theirs)): same.append(name)
print(json.dumps(same))`;
  // Both lists are sorted because only membership counts; a uuid absent from KiCad's list names a
  // footprint that came back different.
  expect(JSON.parse(pcbnew(script, file!, library)).sort()).toEqual(names.sort());
});

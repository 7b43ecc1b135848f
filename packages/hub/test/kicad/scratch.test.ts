/*
 * Checks how working copies of a design are made, named to the person and removed, and how
 * leftovers of earlier runs are cleared away. The tests work on real files under one temporary
 * folder, apart from the one on Windows paths, which compares strings alone. Each removal is
 * checked from both sides: what must go is gone, and what belongs to the person is still there,
 * also behind links.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { removeHalfMade } from "@gavrovesk/hub/kicad/keep";
import { scratchFor } from "@gavrovesk/hub/kicad/register/around";
import { onCopy, removeCopy, removeLeftScratch, type ScratchCopy, saidAs } from "@gavrovesk/hub/kicad/scratch";
import { afterAll, expect, it, vi } from "vitest";

/**
 * Resolved first, because the system's temporary folder can itself be a link, and the paths below
 * are compared as text.
 */
const top = realpathSync(mkdtempSync(join(tmpdir(), "vesk-scratch-test-")));
afterAll(() => rmSync(top, { recursive: true, force: true }));

it("gives a program a copy of the design's folder that it can write to, and removes only that", async () => {
  const folder = join(top, "home/jobs/board");
  mkdirSync(join(folder, "lib.pretty"), { recursive: true });
  // The last two are a lock and a half-finished save, which must not reach the copy. Each file
  // holds its own name as text, so a later read shows both which file it is and that it is
  // unchanged.
  const own = ["b.kicad_pcb", "b.kicad_pro", "b.kicad_sch", "~b.kicad_pcb.lck", "b.kicad_pcb.kicad-save-12-3"];
  for (const file of [...own, "../shared.kicad_sym", "../../notes"]) writeFileSync(join(folder, file), file);
  symlinkSync(join(top, "home/notes"), join(folder, "linked"));

  // Kept outside the callback so that the folder can be looked for after the work has ended.
  let copy: ScratchCopy | undefined;
  const working = onCopy({ id: "", scratch: join(top, "scratch") }, join(folder, "b.kicad_pcb"), async (given) => {
    copy = given;
    const { dir, file, said } = copy;
    expect(file).toBe(join(dir, "b.kicad_pcb"));
    expect(readdirSync(dir).sort()).toEqual(["b.kicad_pcb", "b.kicad_pro", "b.kicad_sch", "lib.pretty", "linked"]);
    const links = readdirSync(dir).filter((name) => lstatSync(join(dir, name)).isSymbolicLink());
    // The board and its project are real copies, as a program may write to them. The rest are
    // links to the originals, which saves copying but means that a write through them would reach
    // the person's files.
    expect(links.sort()).toEqual(["b.kicad_sch", "lib.pretty", "linked"]);
    expect(readlinkSync(join(dir, "b.kicad_sch"))).toBe(join(folder, "b.kicad_sch"));
    // Relative paths out of the design's folder must still work, so the copy also stands in for
    // the two folders above it.
    expect(readFileSync(join(dir, "../shared.kicad_sym"), "utf8")).toBe("../shared.kicad_sym");
    expect(readFileSync(join(dir, "../../notes"), "utf8")).toBe("../../notes");
    expect(said(`can't read ${file}`)).toBe(`can't read ${join(folder, "b.kicad_pcb")}`);
    // Changes the board and then fails, so that one run shows two things: the original keeps its
    // text, and the copy is removed although the work threw.
    writeFileSync(file, "changed");
    throw new Error("the program failed");
  });
  await expect(working).rejects.toThrow("the program failed");
  expect(existsSync(dirname(dirname(copy!.dir)))).toBe(false);
  for (const file of own) expect(readFileSync(join(folder, file), "utf8")).toBe(file);
  // Given the person's own folder, the removal must refuse instead of deleting it.
  await expect(removeCopy(folder)).rejects.toThrow(`not a scratch copy: ${folder}`);
});

it("reads a copy's path as the person's however a Windows program spells it", () => {
  const base = "C:\\Users\\Ann Lee\\Temp\\gvz-ab12cd";
  const copy = `${base}\\jobs\\my board`;
  const paths = { base, below: ["jobs", "my board"], dir: copy, resolved: copy, folder: "D:\\b" };
  const said = saidAs(paths, "win32");
  // The same folder with forward slashes, in capitals, and with short names such as MYBOAR~1 for
  // "my board". Each becomes D:\b, while the rest of the message, with /x.kicad_pcb and the
  // unrelated C:\other, stays as written.
  for (const path of [
    copy,
    copy.replaceAll("\\", "/"),
    copy.toUpperCase(),
    "c:/Users/ANNLEE~1/Temp/gvz-ab12cd/jobs/MYBOAR~1",
  ])
    expect(said(`Error: '${path}/x.kicad_pcb' C:\\other`)).toBe("Error: 'D:\\b/x.kicad_pcb' C:\\other");
});

it("empties the Flatpak's folder of what was left there long ago, and of nothing that links lead to", async () => {
  const home = join(top, "person");
  // Neither scratchFor nor removeLeftScratch is given a home, so the variable has to be set before
  // the first and kept until the second is done; otherwise the real home would be cleaned.
  vi.stubEnv("HOME", home);
  const folder = scratchFor(true);
  for (const path of [join(home, "board"), join(folder, "gvz-old"), join(folder, "gvz-new")])
    mkdirSync(path, { recursive: true });
  writeFileSync(join(home, "board/a.kicad_sch"), "");
  symlinkSync(join(home, "board"), join(folder, "gvz-old/board"));
  // Has to come after the link is made, because adding an entry to a folder renews its time.
  // gvz-new keeps the present time and so survives.
  utimesSync(join(folder, "gvz-old"), 0, 0);
  await removeLeftScratch();
  vi.unstubAllEnvs();
  expect(readdirSync(folder)).toEqual(["gvz-new"]);
  expect(readdirSync(join(home, "board"))).toEqual(["a.kicad_sch"]);
});

it("empties a hub's home of what one that was killed left half made there, and not of the person's files", async () => {
  const home = join(top, "hub");
  // Listed in sorted order, also across the push below, because the result is sorted and compared
  // with it directly. Some names merely look half made, such as drafts/t1/b.12.tmp and the .tmp
  // file inside venv.
  const whole = [
    "amp/work-amp-2/amp.kicad_pcb",
    "cache/fab/amp/board.json",
    "cache/glb/a-full.glb",
    "cache/plots/b.pdf",
    "drafts/t1/b.12.tmp",
  ];
  whole.push("em/emerge-2/installed.json", "em/emerge-2/venv/a.12.tmp", "sessions.json", "uv/0.9/uv");
  const half = [
    "cache/fab-run-x1/board/a",
    "cache/fab/amp/board.json.a1b2c3d4.tmp",
    "cache/glb/a-full.glb.12.tmp/a.glb",
  ];
  half.push(
    "cache/plots/b.pdf.tmp.a1b2c3d4.pdf",
    "em/emerge-2/v12/a",
    "em/emerge-2/venv.partial-12/a",
    "em/prepare-12/a",
  );
  // Place counts as well as name: uv/work-em-12 goes, while amp/work-amp-2 above stays.
  half.push("sessions.json.a1b2c3d4.tmp", "uv/0.9.partial-12/uv", "uv/work-em-12/a");
  for (const file of [...whole, ...half]) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), "");
  }
  await removeHalfMade(home);
  // Compares files alone, so folders left empty make no difference here.
  const left = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(left.map(({ parentPath, name }) => relative(home, join(parentPath, name))).sort()).toEqual(whole);
});

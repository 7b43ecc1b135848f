/*
 * Captures ten demo designs in a history, lets KiCad save over them, restores them and compares
 * the files byte for byte. The projects are set up and captured first, then a single pcbnew run
 * changes a board in each, and bringBack does the rest project by project. The first capture must
 * come before KiCad's save, or there would be no state to go back to. Where a design lies in a git
 * repository, that must look the same before and after.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { planRestore } from "@gavrovesk/hub/design/restore";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { DesignHistory, projectChain } from "@gavrovesk/hub/history";
import { expect, it } from "vitest";
import { DEMOS, filesBelow, pcbnew, scratch, tool } from "../../../../testing/kicad.js";

/**
 * Brackets, ? and * are wildcards in git's path patterns, and doubled or trailing blanks and
 * accented letters are easily mangled on the way. Each project's folder gets one of these names.
 */
const NAMES = ["Board [rev B]", "two  words ", "Éclairage für 50 Ω", "what? *"];

const smallBoards = (folder: string) => filesBelow(folder, ".kicad_pcb").filter((file) => statSync(file).size < 5e6);

/** Every file of the demo as it was, by path. */
const contents = (root: string, paths: string[]) =>
  Object.fromEntries(paths.map((p) => [p, readFileSync(join(root, p))]));

// Every other design lies in a repository of the person's; with GAVROVESK_ROUNDS set, each is tried both ways.
it("brings ten designs back byte for byte after KiCad saved over them", async () => {
  // Takes the first ten demos that have a board under 5 MB; the line below stops the test if there
  // are fewer.
  const demos = readdirSync(DEMOS)
    .filter((demo) => smallBoards(join(DEMOS, demo)).length > 0)
    .slice(0, 10);
  expect(demos).toHaveLength(10);
  // Name and mail go with each call, so commits work without any git configuration.
  const git = (top: string, ...args: string[]) =>
    tool("git", ["-c", "user.name=P", "-c", "user.email=p@example.com", ...args], { cwd: top });

  const projects = demos.flatMap((demo, i) =>
    (process.env.GAVROVESK_ROUNDS ? [true, false] : [i % 2 === 0]).map((own) => {
      const top = scratch("restore");
      const root = join(top, "hard [ware]", NAMES[i % NAMES.length]!);
      mkdirSync(root, { recursive: true });
      cpSync(join(DEMOS, demo), root, { recursive: true });
      // Working tree, commit and index as git reports them. Without a repository the list is
      // empty, and the later comparison has nothing to say.
      const state = () =>
        own
          ? [
              ["status", "--porcelain", "-uall"],
              ["rev-parse", "HEAD"],
              ["ls-files", "-s"],
            ].map((a) => git(top, ...a))
          : [];
      if (own) {
        git(top, "init", "-q");
        writeFileSync(join(top, ".gitignore"), "*.kicad_prl\n");
        git(top, "add", ".");
        git(top, "commit", "-qm", "first");
      }
      // KiCad keeps local view settings in .kicad_prl files, so these are not compared. The slice
      // cuts off the root and the slash after it.
      const paths = readdirSync(root, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !entry.name.endsWith(".kicad_prl"))
        .map((entry) => join(entry.parentPath, entry.name).slice(root.length + 1));
      const history = new DesignHistory(root);
      return { root, history, state, before: state(), files: contents(root, paths), board: smallBoards(root)[0]! };
    }),
  );
  const chain = projectChain("p1");
  const first = await Promise.all(projects.map(({ history }) => history.capture(chain, null)));

  const boards = projects.map(({ board }) => board);
  // Moves the first footprint of each board by 1000000 nm, which is 1 mm, and saves the board.
  pcbnew(
    `
for path in sys.argv[1:]:
    board = pcbnew.LoadBoard(path)
    for footprint in board.GetFootprints():
        footprint.Move(pcbnew.VECTOR2I(1000000, 0))
        break
    pcbnew.SaveBoard(path, board)
`,
    ...boards,
  );

  const bringBack = async ({ root, history, state, before, files, board }: (typeof projects)[number], i: number) => {
    // Had KiCad's save changed nothing, the restore below would prove nothing.
    expect(readFileSync(board).equals(files[board.slice(root.length + 1)]!)).toBe(false);
    const saved = await history.capture(chain, null);
    expect(saved!.parent).toBe(first[i]!.commit);
    const plan = await planRestore(history, root, saved!.commit, first[i]!.commit, { chain });
    // The plan must name the same files, in the same order, as the capture made after KiCad's
    // save.
    expect(plan.files.map((file) => file.path)).toEqual(saved!.files.map((file) => file.path));
    await writeFiles(root, plan.writes);
    for (const [path, data] of Object.entries(files))
      expect([path, readFileSync(join(root, path)).equals(data)]).toEqual([path, true]);
    expect(state()).toEqual(before);
    // A fresh capture must give the first tree again, so the history agrees with what lies on the
    // disk.
    expect((await history.capture(chain, null))!.tree).toBe(first[i]!.tree);
  };
  await Promise.all(projects.map(bringBack));
  // Prints True for a board that KiCad can load and that has footprints, so the count of such
  // lines must equal that of the boards.
  const loads = "for path in sys.argv[1:]: print(len(pcbnew.LoadBoard(path).GetFootprints()) > 0)";
  expect(pcbnew(loads, ...boards).match(/^True$/gm)).toHaveLength(boards.length);
});

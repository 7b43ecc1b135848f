import { chmodSync, lstatSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { planRestore, type RestoreOptions } from "@gavrovesk/hub/design/restore";
import { ConflictError, writeFiles } from "@gavrovesk/hub/design/write";
import { sha256 } from "@gavrovesk/hub/files";
import { DesignHistory, projectChain } from "@gavrovesk/hub/history";
import { expect, it } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";

const chain = projectChain("p1");

const put = (root: string, files: Record<string, string>) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
};

/** A project with two recorded versions, the second on disk. */
async function project(first: Record<string, string>, change: (root: string) => void, settings: string[] = []) {
  const root = scratch("restore");
  if (settings.length > 0) tool("git", ["init", "-q"], { cwd: root });
  for (const setting of settings) tool("git", ["config", ...setting.split("=")], { cwd: root });
  put(root, first);
  const history = new DesignHistory(root);
  const old = (await history.capture(chain, null))!;
  change(root);
  const now = (await history.capture(chain, null))!;
  const plan = (options: RestoreOptions = { chain }) => planRestore(history, root, now.commit, old.commit, options);
  return { root, history, old, now, plan };
}

it("plans what differs and leaves alone what the history does not hold", async () => {
  const { root, history, old, plan } = await project(
    {
      "changed.kicad_sch": "1",
      "gone.kicad_sch": "g",
      "run.kicad_sch": "r",
      "same.kicad_sch": "s",
      "panel.kicad_pcb": "p",
    },
    (root) => {
      put(root, { "changed.kicad_sch": "2", "new.kicad_sch": "n", ".gavrovesk/history-exclude": "panel*" });
      rmSync(join(root, "gone.kicad_sch"));
      symlinkSync("same.kicad_sch", join(root, "link.kicad_sch"));
    },
  );
  const { writes, files, renames } = await plan();
  expect(files).toEqual([
    { status: "M", path: "changed.kicad_sch" },
    { status: "A", path: "gone.kicad_sch" },
    { status: "D", path: "link.kicad_sch" },
    { status: "D", path: "new.kicad_sch" },
  ]);
  expect(renames).toEqual([]);
  expect((await plan({ chain, only: new Set(["new.kicad_sch"]) })).files).toEqual(files.slice(3));
  await writeFiles(root, writes);
  expect(readFileSync(join(root, "panel.kicad_pcb"), "utf8")).toBe("p");
  rmSync(join(root, ".gavrovesk/history-exclude"));
  expect((await history.capture(chain, null))!.tree).toBe(old.tree);
});

it("removes nothing that the person kept out of the version", async () => {
  const excludes = ".gavrovesk/history-exclude";
  const { plan } = await project({ "a.kicad_sch": "a", "panel/b.kicad_pcb": "b", [excludes]: "panel/**" }, (root) => {
    put(root, { "new.kicad_sch": "n" });
    rmSync(join(root, excludes));
  });
  expect((await plan()).files).toEqual([{ status: "D", path: "new.kicad_sch" }]);
});

it("refuses when a file was saved after the base was recorded", async () => {
  const { root, plan } = await project({ "a.kicad_pcb": "1", "b.kicad_sch": "1" }, (root) =>
    put(root, { "a.kicad_pcb": "2", "b.kicad_sch": "2" }),
  );
  put(root, { "a.kicad_pcb": "3" });
  const message = "Changed on disk during restore (nothing was restored; try again): a.kicad_pcb";
  await expect(plan()).rejects.toThrow(new ConflictError(["a.kicad_pcb"], message.split(":")[0]));
  await expect(plan({ approval: true })).rejects.toThrow(
    "Changed on disk during approval (nothing was written; try again): a.kicad_pcb",
  );
  // KiCad holds the recorded version in its memory; the file on disk is known to the caller
  const held = { path: "a.kicad_pcb", expect: sha256("3") };
  expect((await plan({ chain, held })).writes[0]).toMatchObject({ path: "a.kicad_pcb", expect: sha256("3") });
  rmSync(join(root, "a.kicad_pcb"));
  expect((await plan()).files[0]).toEqual({ status: "A", path: "a.kicad_pcb" });
  mkdirSync(join(root, "a.kicad_pcb"));
  await expect(plan()).rejects.toThrow(ConflictError);
});

it("goes by git's staging where line ends are converted", async () => {
  const { root, plan } = await project(
    { "a.kicad_sch": "1\r\n" },
    (root) => put(root, { "a.kicad_sch": "2\r\n", ".gitattributes": "* text=auto\n" }),
    ["core.autocrlf=true"],
  );
  const { writes } = await plan();
  expect(writes.map(({ data }) => String(data))).toEqual(["1\r\n"]);
  put(root, { "a.kicad_sch": "3\r\n" });
  await expect(plan()).rejects.toThrow(ConflictError);
});

it("renames a file whose name changed in letter case only, on a disk that ignores it", async () => {
  const { root, plan } = await project(
    { "board.kicad_pcb": "1" },
    (root) => renameSync(join(root, "board.kicad_pcb"), join(root, "Board.kicad_pcb")),
    ["core.ignorecase=true"],
  );
  const { writes, files, renames } = await plan();
  expect(writes).toMatchObject([{ path: "Board.kicad_pcb", expect: sha256("1") }]);
  expect(files).toEqual([{ status: "M", path: "board.kicad_pcb" }]);
  expect(renames).toEqual([{ from: "Board.kicad_pcb", to: "board.kicad_pcb" }]);
  await writeFiles(root, writes);
});

it("restores links and executable files as such", async () => {
  const root = scratch("restore");
  const history = new DesignHistory(root);
  put(root, { "a.kicad_sch": "a", "x.kicad_sch": "x" });
  chmodSync(join(root, "x.kicad_sch"), 0o755);
  symlinkSync("a.kicad_sch", join(root, "l.kicad_sch"));
  const old = (await history.capture(chain, null))!.commit;
  for (const name of ["x.kicad_sch", "l.kicad_sch"]) rmSync(join(root, name));
  const now = (await history.capture(chain, null))!.commit;
  await writeFiles(root, (await planRestore(history, root, now, old, { chain })).writes);
  expect(lstatSync(join(root, "x.kicad_sch")).mode & 0o777).toBe(0o755);
  expect(lstatSync(join(root, "l.kicad_sch")).isSymbolicLink()).toBe(true);
});

it("does not write a Git LFS pointer over a file", async () => {
  const pointer = "version https://git-lfs.github.com/spec/v1\noid sha256:0\nsize 1\n";
  const { plan } = await project({ "a.step": pointer }, (root) => put(root, { "a.step": "real" }));
  await expect(plan()).rejects.toThrow(
    "a.step is stored in Git LFS, and git could not provide its contents. Nothing was restored. Check that git-lfs is installed.",
  );
  const other = await project({ "a.step": pointer }, (root) => put(root, { "a.step": `${pointer}\n` }));
  expect((await other.plan()).writes).toHaveLength(1);
});

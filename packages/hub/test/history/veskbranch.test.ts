/*
 * Checks how a project's design gets onto the `vesk` branch of the repository around it, and when
 * that is refused. The first two tests work on real git repositories: a folder's state is captured
 * as a tree, which `mirror` puts on the branch, and git itself is then asked what changed. The
 * other two need no git. One turns hub events into commit subjects, the other drives `VeskBranch`
 * with stubs for the hub's state, its histories and its clock of busy and quiet, so that it can
 * tell exactly what is written and in which order.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { branchMessage, branchNote, DesignHistory, projectChain, VeskBranch } from "@gavrovesk/hub/history";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { emptyState, type HubState, type ThreadState } from "@gavrovesk/protocol/state";
import { expect, it } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";

/**
 * Folders are made as needed, and a file that is there already is overwritten, which is how the
 * tests change a design.
 */
const put = (root: string, files: Record<string, string>) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
};
/**
 * The identity goes along with each call, so that commits work on a machine where git has none
 * set. Output is trimmed, since a commit's id would otherwise end in a newline and fit neither a
 * comparison nor the next command.
 */
const gitIn =
  (top: string) =>
  (...args: string[]) =>
    tool("git", ["-c", "user.name=P", "-c", "user.email=p@example.com", ...args], { cwd: top }).trim();

/**
 * Two projects, `a` and `b`, share one repository whose first commit also has a note that is no
 * design file and an ignore rule for `*.step`. Both matter later, as things that must not reach
 * the branch.
 */
function repository() {
  const top = scratch("branch");
  const git = gitIn(top);
  git("init", "-q", "-b", "main");
  put(top, { "a/a.kicad_sch": "1", "b/b.kicad_sch": "1", "a/notes.md": "n", ".gitignore": "*.step\n" });
  git("add", ".");
  git("commit", "-qm", "first");
  // Each project has a history of its own inside the shared repository. `capture` passes on just
  // the tree, which is what `mirror` takes, and counts on there being something to capture.
  const project = (folder: string) => {
    const history = new DesignHistory(join(top, folder));
    const capture = async () => (await history.capture(projectChain(folder), null))!.tree;
    return { history, capture };
  };
  return { top, git, project };
}

it("follows a project's folder to its new name, and leaves another that has the old one by now", async () => {
  const { top, git } = repository();
  const moved = async (folder: string, formerly: string[]) => {
    const history = new DesignHistory(join(top, folder), formerly);
    const { tree } = await history.mark(projectChain("p"), folder);
    await history.mirror(tree, folder);
    return git("ls-tree", "-r", "--name-only", "vesk", "a/", "c/", "d/").split("\n");
  };
  // Adds a file to the branch as another project would: the index is loaded from `vesk`, gets the
  // one file, and is written out as a tree that the caller then commits on top.
  const withOther = () => {
    git("read-tree", "vesk");
    git("add", "-f", "c/other.kicad_sch");
    return git("write-tree");
  };
  // The note stays under `a/`, because only the design moves with its folder.
  renameSync(join(top, "a"), join(top, "c"));
  expect(await moved("c", ["a/"])).toEqual(["a/notes.md", "c/a.kicad_sch"]);
  renameSync(join(top, "c"), join(top, "d"));
  put(top, { "c/other.kicad_sch": "1" });
  // By now `c/` is a former name of this project and also the present folder of another. Only
  // `a.kicad_sch` may go from it to `d/`; clearing all of `c/` would lose `other.kicad_sch`.
  git("update-ref", "refs/heads/vesk", git("commit-tree", "-p", "vesk", "-m", "other", withOther()));
  expect(await moved("d", ["c/", "a/"])).toEqual(["a/notes.md", "c/other.kicad_sch", "d/a.kicad_sch"]);
});

it("puts the design on a branch of its own and leaves the rest of the repository alone", async () => {
  const { top, git, project } = repository();
  const { history, capture } = project("a");
  // Nothing has changed since the commit on main, so there is nothing to put on a branch and none
  // is made.
  const first = await capture();
  expect(await history.mirror(first, "x")).toBe("same");
  expect(git("branch", "--list", "vesk")).toBe("");

  // Four changes, of which two may arrive: the ignored `big.step` and the staged note must be
  // missing from the difference below.
  put(top, { "a/a.kicad_sch": "2", "a/new.kicad_sch": "n", "a/big.step": "s", "a/notes.md": "changed" });
  git("add", "a/notes.md");
  // What the person sees of their repository: status, the commits of HEAD and main, and what is
  // staged. It has to be the same before and after.
  const state = () => [git("status", "--porcelain"), git("rev-parse", "HEAD", "main"), git("diff", "--cached")];
  const before = state();
  expect(await history.mirror(await capture(), "Second\n\nmore")).toBe("moved");
  expect(git("diff", "--name-status", "main", "vesk")).toBe("M\ta/a.kicad_sch\nA\ta/new.kicad_sch");
  expect(git("log", "-1", "--format=%an %s", "vesk")).toBe("Gavro Vesk Second");
  expect(git("rev-parse", "vesk^")).toBe(git("rev-parse", "main"));
  expect(state()).toEqual(before);
  expect(existsSync(join(top, ".git/gavrovesk-vesk.index"))).toBe(false);

  // two projects of one repository at once
  put(top, { "a/a.kicad_sch": "3", "b/b.kicad_sch": "3" });
  // Both trees are captured first, then both mirrors start without waiting for each other. If each
  // built on the same tip and simply set the branch, the later one would take back the other's
  // "3".
  const other = project("b");
  const trees = [await capture(), await other.capture()] as const;
  const both = [history.mirror(trees[0], "a"), other.history.mirror(trees[1], "b")];
  expect(await Promise.all(both)).toEqual(["moved", "moved"]);
  expect([git("show", "vesk:a/a.kicad_sch"), git("show", "vesk:b/b.kicad_sch")]).toEqual(["3", "3"]);

  // the person's own commits on top stay
  const mine = git("commit-tree", "-p", "vesk", "-m", "mine", "vesk^{tree}");
  // A commit with the same files as the branch, put on its tip by hand. The next mirror has to
  // take it as parent instead of replacing it.
  git("update-ref", "refs/heads/vesk", mine);
  put(top, { "a/a.kicad_sch": "4" });
  expect(await history.mirror(await capture(), "four")).toBe("moved");
  expect(git("rev-parse", "vesk^")).toBe(mine);

  // A branch that is checked out somewhere can't move without that working tree seeming changed,
  // so the mirror declines, although `first` differs from what the branch holds.
  git("worktree", "add", "-q", join(scratch("tree"), "w"), "vesk");
  expect(await history.mirror(first, "x")).toBe("checked-out");
  git(
    "worktree",
    "remove",
    "--force",
    git("worktree", "list", "--porcelain").split("worktree ").at(-1)!.split("\n")[0]!,
  );
  // Now the tip is the person's own first commit. The design in `first` is the same as there, so
  // the answer also shows that ownership counts before contents.
  git("update-ref", "refs/heads/vesk", "main");
  expect(await history.mirror(first, "x")).toBe("not-ours");
  git("branch", "-qD", "vesk");
  // With the branch gone it is begun anew. The latest captured state is used, since `first` equals
  // main and would give "same" again.
  expect(await history.mirror((await history.treeOf(await history.head(projectChain("a")))) as string, "x")).toBe(
    "moved",
  );

  const alone = scratch("private");
  put(alone, { "a.kicad_sch": "1" });
  const own = new DesignHistory(alone);
  expect(await own.mirror((await own.capture("c1", null))!.tree, "x")).toBe("no-repo");
});

const chat = (fields: Partial<ThreadState>) =>
  ({
    id: "c1",
    projectId: "p1",
    title: "Power supply",
    runningTurn: null,
    items: [],
    turns: {},
    ...fields,
  }) as ThreadState;
/**
 * The chat is filed under `c1` whatever it holds, so events must name that id to find it.
 */
const stateWith = (thread: ThreadState): HubState => ({ ...emptyState(), threads: { c1: thread } });
const event = (body: object) => ({ seq: 1, at: 1, ...body }) as HubEvent;

it("names the changes by what the person asked for or did", () => {
  // The turn `t1` has a step and `t2` has none, which is what decides whether its end is worth a
  // commit.
  const said = (text: string, label?: string) =>
    chat({
      turns: { t1: { base: null, steps: ["s"] }, t2: { base: null, steps: [] } },
      items: [{ kind: "message", id: "m", role: "user", text, at: 1, ...(label !== undefined && { label }) }],
    });
  const ended = { type: "TurnEnded", threadId: "c1", turnId: "t1", status: "completed" };
  const edited = { type: "DesignEdited", projectId: "p1", threadId: "c1", files: [], summary: ["Moved R1"] };
  const closed = { type: "DraftClosed", threadId: "c1", outcome: "approved", files: [], before: "b", step: "s" };
  // Each case is a chat, an event and the subject expected. In the first, white space is collapsed
  // and the text cut to 72 characters: 15 for "add a regulator", 56 exclamation marks and the
  // ellipsis. The id `constructor` names no chat, though a plain object answers to it. `null`
  // means no note at all, `undefined` a note without a change.
  const cases: [ThreadState, object, string | null | undefined][] = [
    [said(`add  a\nregulator${"!".repeat(100)}`), ended, `add a regulator${"!".repeat(56)}…`],
    [said("long text", "Start"), ended, "Start"],
    [said(""), ended, "Reply: Power supply"],
    [said("x"), { ...ended, turnId: "t2" }, null],
    [said("x"), { ...ended, threadId: "constructor" }, null],
    [chat({}), edited, "Moved R1"],
    [chat({ runningTurn: "t1" }), edited, null],
    [chat({}), { ...edited, threadId: null, summary: [] }, "Edit"],
    [chat({}), closed, "Approved: Power supply"],
    [chat({}), { ...closed, held: true }, "Applied: Power supply"],
    [chat({}), { ...closed, step: null }, null],
    [chat({}), { type: "DesignRestored", projectId: "p1", threadId: null, undo: true, before: "b" }, "Undo"],
    [chat({}), { type: "DesignRestored", projectId: "p1", threadId: "c1", undo: false }, "Restore: Power supply"],
    [chat({}), { type: "DesignApplied", projectId: "p1", label: "matching", before: "b" }, "Apply matching"],
    [chat({}), { type: "PartSaved", projectId: "p1", threadId: "c1", symbol: "L:X", inDraft: false }, "Save part L:X"],
    [chat({}), { type: "PartSaved", projectId: "p1", threadId: "c1", symbol: "L:X", inDraft: true }, null],
    [chat({}), { type: "TurnBaseRecorded", threadId: "c1", turnId: "t1", commit: "b", tree: "t" }, undefined],
  ];
  // The event is compared along with its subject, so that a failure shows which case it was.
  for (const [thread, body, subject] of cases) {
    const note = branchNote(stateWith(thread), event(body));
    expect([body, note === null ? null : note.change?.subject]).toEqual([body, subject]);
  }
  // A subject that comes twice is named once, where it came first.
  expect(branchMessage([{ subject: "a" }, { subject: "b" }, { subject: "a" }])).toBe("a\n\nb");
});

it("waits until the project is quiet and tells outside changes apart", async () => {
  const written: string[] = [];
  const failures: unknown[] = [];
  let busy = false;
  // `busy`, `current` and `projects` are read through closures, so each stage below can change
  // them for the same `VeskBranch`.
  let current = async () => "now";
  const there = { p1: { root: "/p1" } } as unknown as HubState["projects"];
  let projects = there;
  const branch = new VeskBranch(
    {
      state: () => ({ ...stateWith(chat({})), projects }),
      history: () => ({
        mirror: async (tree, message) => {
          if (tree === "broken") throw new Error("git refused");
          written.push(`${tree}: ${message}`);
          return "moved";
        },
      }),
      current: () => current(),
      busy: () => busy,
      failed: (_, error) => failures.push(error),
    },
    1e6,
  );
  const edit = (summary: string) =>
    branch.note(event({ type: "DesignEdited", projectId: "p1", threadId: null, summary: [summary] }));
  const base = (commit: string) =>
    branch.note(event({ type: "TurnBaseRecorded", threadId: "c1", turnId: "t", commit }));

  // The second base comes before any edit and doesn't replace the first. Whatever differs at
  // `base1` was not done through the hub, hence its message; the two edits after it share one
  // commit of the current state.
  base("base1");
  base("ignored");
  edit("one");
  edit("two");
  busy = true;
  await branch.settle("p1");
  expect(written).toEqual([]);
  busy = false;
  await branch.settle("p1");
  expect(written.splice(0)).toEqual(["base1: Changes made outside Vesk", "now: one\n\ntwo"]);

  // the next turn begins before the last one's changes have settled
  base("base2");
  // `base3` already contains the edit, so it is written with that edit's message at once, before
  // anything is awaited. The settling afterwards finds nothing left.
  edit("three");
  base("base3");
  expect(written.splice(0)).toEqual(["base2: Changes made outside Vesk", "base3: three"]);
  await branch.settle("p1");
  expect(written).toEqual([]);

  edit("four");
  base("broken");
  // The refusal arrives as a rejected promise, which needs a round of the event loop to be
  // reported.
  await new Promise(setImmediate);
  expect(failures).toHaveLength(1);

  // What was under way as its project or the hub went has not failed.
  edit("five");
  // The project vanishes while its state is being read. The error that follows is a consequence of
  // that and must not be counted with the one above.
  current = async () => {
    projects = {};
    throw new Error("Project not found.");
  };
  await branch.settle("p1");
  // The project is back, so that the next case differs only in the hub closing.
  projects = there;
  edit("six");
  current = async () => {
    branch.close();
    throw new Error("the hub has closed");
  };
  await branch.settle("p1");
  edit("seven");
  await branch.settle("p1");
  expect([written, failures.length]).toEqual([[], 1]);
});

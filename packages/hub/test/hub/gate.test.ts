/*
 * Checks who may write what in a project, on a staged folder with real files, links, scripts and
 * Git repositories. An agent's call is judged before it runs, by hub.preToolHook or, for a program
 * that asks permission, by gateAcp; null lets it go on, and a refusal is a sentence the agent can
 * act on. The chat's mode decides about design files, while the history and Vesk's documents are
 * kept from an agent's own edits in every mode. Vesk's own tools are checked when they write,
 * through hub.asChat and mayWrite, and hub.toolHook looks at the files once an edit is done.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { writeFiles } from "@gavrovesk/hub/design/write";
import type { GateCall } from "@gavrovesk/hub/drivers/types";
import { gateAcp, mayWrite } from "@gavrovesk/hub/hub/gate";
import { snapshot } from "@gavrovesk/hub/hub/steps";
import type { ThreadMode } from "@gavrovesk/protocol/events";
import { expect, it, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { type Stage, stage } from "./stage.js";

type Mode = ThreadMode;

/** One chat in each mode. */
async function chats(scene: Stage) {
  const chat = (mode: Mode) => scene.hub.createThread(scene.projectId, { mode });
  return { direct: chat("direct"), review: chat("review"), plan: chat("plan") };
}

/**
 * Takes the reason out of the hook's answer. An answer of null, which lets the call go on, stays
 * null, so the tables below can use null for "allowed".
 */
const sentence = (answer: unknown): string | null =>
  (answer as { hookSpecificOutput: { permissionDecisionReason: string } } | null)?.hookSpecificOutput
    .permissionDecisionReason ?? null;

it("refuses an agent's own edits by its chat's mode, whatever names the file", async () => {
  const scene = await stage({ watch: false });
  const { hub, root } = scene;
  const threads = await chats(scene);
  writeFileSync(join(root, "amp.kicad_pcb"), "(kicad_pcb)");
  // The links lie outside the project and point into it. A path must be judged by where it leads:
  // one goes through a linked folder, the other is a linked board whose name has no KiCad ending.
  const elsewhere = scratch("links");
  symlinkSync(root, join(elsewhere, "folder"));
  symlinkSync(join(root, "amp.kicad_pcb"), join(elsewhere, "board"));
  // The gate has to read the script to know what "sh make.sh" does; the command itself names no
  // design file.
  writeFileSync(join(root, "make.sh"), "cp /tmp/new amp.kicad_sch\n");

  const documents = "is kept by Vesk and changes only through its tools";
  const layout = "is the layout record; it changes only through layout_edit";
  const folder = ".gavrovesk holds Vesk’s documents, which change only through its tools";
  const history = ".gavrovesk/history.git holds every earlier version";
  const script = join(elsewhere, "look.py");
  writeFileSync(script, "print(1)");
  // A Plan chat may run a script that can be read and only prints. When the same command also
  // writes that script, what was read isn't what will run, so it is refused.
  const rewritten = "a script that the same command writes";
  // The three answers are for direct, review and plan; a string is a part of the expected reason.
  // Reading the history is fine, while changing it is refused in each mode, also through a
  // wildcard, braces, cd or GIT_DIR. For tools of other servers the input counts as well as the
  // name: mcp__files__list with a path alone reads, but with a text beside it is taken for a
  // write. Vesk's own pcb_edit and TaskCreate pass with the same input.
  const cases: [tool: string, input: object, direct: string | null, review: string | null, plan: string | null][] = [
    ["Write", { file_path: ".gavrovesk/brief.json" }, documents, documents, documents],
    ["Edit", { file_path: join(root, ".gavrovesk/layout.md") }, layout, layout, layout],
    ["Bash", { command: "rm -rf .gavrovesk" }, folder, folder, folder],
    ["Write", { file_path: ".gavrovesk/history.git/HEAD" }, history, history, history],
    ...[
      "rm -rf .gavrovesk/history.git",
      `mv ${root}/.gavrovesk/history.git/ /tmp/x`,
      "cd .gavrovesk && rm -r hist*",
      "rm -r .gavrovesk/{trash,history.git}/objects",
      "find .gavrovesk/history.git -type f -delete",
      "tar xf a.tar -C .gavrovesk/history.git",
      "git --git-dir=.gavrovesk/history.git gc --prune=now",
      "git -C .gavrovesk/history.git update-ref -d refs/x",
      "GIT_DIR=.gavrovesk/history.git git prune",
    ].map((command): (typeof cases)[0] => ["Bash", { command }, history, history, history]),
    ["Bash", { command: "du -s .gavrovesk/history.git; git --git-dir=.gavrovesk/history.git log" }, null, null, null],
    ["Bash", { command: `python3 ${script} > ${elsewhere}/out.txt` }, null, null, null],
    ...[
      `echo 'open("x","w")' > ${script}; python3 ${script}`,
      `for i in 1 2; do python3 ${script}; cp /tmp/other.py $TMPDIR/look.py; done`,
      `tar xf /tmp/a.tar -C ${elsewhere} && sh -c 'python3 ${script}'`,
    ].map((command): (typeof cases)[0] => ["Bash", { command }, null, null, rewritten]),
    ["Bash", { command: "echo >> make.sh; sh make.sh" }, null, "Use sch_edit", "writing make.sh"],
    ["Write", { file_path: "amp.kicad_pcb" }, null, "Use pcb_edit instead of writing amp.kicad_pcb", "writing amp"],
    ["Write", { file_path: join(elsewhere, "folder/amp.kicad_sch") }, null, "Use sch_edit", "writing amp.kicad_sch"],
    ["Write", { file_path: join(elsewhere, "board") }, null, "Use pcb_edit", "writing amp.kicad_pcb was refused"],
    ["Write", { file_path: join(elsewhere, "notes.md") }, null, null, null],
    ["Write", { file_path: "notes.md" }, null, null, "writing notes.md was refused"],
    ["Bash", { command: "sh make.sh" }, null, "Use sch_edit", "writing amp.kicad_sch with cp"],
    ["Bash", { command: "cat amp.kicad_pcb" }, null, null, null],
    ["PowerShell", { command: "Set-Content amp.kicad_sch x" }, null, "Use sch_edit", "writing amp.kicad_sch"],
    ["mcp__vesk__pcb_edit", { path: "amp.kicad_pcb", text: "x" }, null, null, null],
    ["TaskCreate", { path: "amp.kicad_pcb", text: "x" }, null, null, null],
    ["mcp__files__update_file", { path: "fp-lib-table" }, null, "Use part_make and part_save", "writing fp-lib-table"],
    ["mcp__files__list", { path: "amp.kicad_pcb" }, null, null, null],
    ["mcp__files__list", { path: "amp.kicad_pcb", text: "x" }, null, "Use pcb_edit", "writing amp.kicad_pcb"],
  ];
  for (const [tool_name, tool_input, ...answers] of cases)
    for (const [i, mode] of (["direct", "review", "plan"] as const).entries()) {
      const answer = sentence(hub.preToolHook(threads[mode], { tool_name, tool_input }));
      // Names the row and the mode in a failure, which would otherwise point only at this shared
      // line.
      const about = `${tool_name} ${JSON.stringify(tool_input)} in ${mode}`;
      if (answers[i] === null) expect(answer, about).toBeNull();
      else expect(answer, about).toContain(answers[i]);
    }
  // Input it can't make sense of and a chat it doesn't know are let through, not refused.
  expect(hub.preToolHook(threads.plan, "nonsense")).toBeNull();
  expect(hub.preToolHook("nobody", { tool_name: "Write", tool_input: { file_path: "amp.kicad_pcb" } })).toBeNull();
  // Refusals through the hook go to the agent only. The notice to the person belongs to gateAcp,
  // tested further down.
  expect(scene.events("GateNotice")).toEqual([]);
});

it("keeps the history of a project in the project's folder, and a repository around it, from the same", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, projectId } = scene;
  const inner = join(root, "boards/inner");
  // A second project inside the first, with a history of its own. A command that runs over the
  // outer folder reaches it too.
  mkdirSync(join(inner, ".gavrovesk/history.git"), { recursive: true });
  await hub.addProject(inner);
  // The repository is made around the project, so its .git lies one level up, where "../.git"
  // finds it.
  tool("git", ["init", "-q"], { cwd: dirname(root) });
  // The hook answers at once and can't wait for Git, so the place of the history is looked up
  // beforehand.
  await hub.history(projectId).locate();
  const { direct } = await chats(scene);
  const ask = (command: string) => sentence(hub.preToolHook(direct, { tool_name: "Bash", tool_input: { command } }));
  // The command names no history at all. It is refused because grep goes down from the current
  // folder and sed would rewrite whatever it lists.
  expect(ask("grep -rl R1 . | xargs sed -i 's/R1/R7/g'")).toContain("boards/inner/.gavrovesk/history.git");
  expect(ask("rm -r boards/inner/.gavrovesk/history.git")).toContain("holds every earlier version");
  expect(ask("rm -rf ../.git")).toContain("holds every earlier version");
  // of a project that is not open
  mkdirSync(join(root, "closed/.gavrovesk/history.git"), { recursive: true });
  // This folder was never added to the hub, so its history has to be found on the disk.
  expect(ask("grep -rl R1 closed | xargs sed -i 's/R1/R7/g'")).toContain("closed/.gavrovesk/history.git");
  // Whatever the program that deletes is called, the folder with the documents is what counts,
  // named outright or inside the folder given.
  for (const command of ["trash .gavrovesk", "npx -y rimraf ."])
    expect(ask(command), command).toContain(".gavrovesk holds Vesk’s documents");
});

it("keeps a history in the person's own repository from commands that change whatever they find", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, projectId } = scene;
  // Now the project folder is itself the repository, so earlier versions lie in its own .git.
  tool("git", ["init", "-q"], { cwd: root });
  await hub.history(projectId).locate();
  const { direct } = await chats(scene);
  const ask = (command: string) => sentence(hub.preToolHook(direct, { tool_name: "Bash", tool_input: { command } }));
  // The refusal also shows a way to do it: the same search limited to schematic files, which can't
  // match anything in .git.
  expect(ask("grep -rl R1 . | xargs sed -i 's/R1/R7/g'")).toMatch(
    /^xargs sed changes whatever is found, and that may be in \.git, .*grep --include='\*\.kicad_sch'/,
  );
  // Each of these feeds found files, hidden ones included, to a program that may change them.
  // gone.py doesn't exist, so what it does can't be read and it is treated as one that writes.
  for (const command of [
    "grep -rl R1 . | xargs sd R1 R7",
    "grep -rl R1 . | xargs python3 gone.py",
    "grep -rl R1 . | parallel sed -i s/R1/R7/",
    "parallel 'mv {} old' ::: .*",
    "fd -H -x sed -i s/R1/R7/",
    "find . -type f -exec sd R1 R7 {} +",
  ])
    expect(ask(command), command).toMatch(/ changes whatever is found, and that may be in \.git, /);
  expect(ask("rm -rf .git && git init")).toMatch(/^\.git holds every earlier version of the design/);
  // What lets these pass is either the list or the program: an include, an exclude or git ls-files
  // keeps .git out, and grep -l or a one-line print changes nothing. The last row does touch .git,
  // but only a lock and the exclude list, which hold no versions.
  for (const command of [
    "grep -rl --include='*.kicad_sch' R1 . | xargs sed -i 's/R1/R7/g'",
    "git ls-files | xargs sed -i 's/R1/R7/g'",
    "grep -rl R1 . | xargs python3 -c 'print(1)'",
    "fd -H -x grep -l R1",
    "ls *.kicad_sch | parallel kicad-cli sch erc -o /tmp/{.}.rpt",
    "grep -rl --exclude-dir=.git R1 . | xargs sed -i 's/R1/R7/g'",
    "find . -type f -not -path './.git/*' -delete",
    "rm -f .git/index.lock; echo '*.bak' >> .git/info/exclude; git commit -am 'Rename R1'",
  ])
    expect(ask(command), command).toBeNull();
});

it("answers a program that asks permission, and tells the person what it refused", async () => {
  const scene = await stage({ watch: false });
  const threads = await chats(scene);
  // Starts from a call that says almost nothing, so each row shows just the fields that decide.
  const ask = (call: Partial<GateCall>) =>
    gateAcp(scene.hub, threads.review, { tool: "Edit board", kind: null, input: null, paths: [], ...call });
  const board = ["amp.kicad_pcb"];
  // A call declared as a read passes even with content in its input. With the kind "other", the
  // content is what turns the same path into a write.
  expect(ask({ kind: "read", paths: board, input: { content: "x" } })).toBeNull();
  expect(ask({ kind: "other", paths: board })).toBeNull();
  expect(scene.events("GateNotice")).toEqual([]);
  // A command can come as the tool's title, as a string or as a list of arguments, and has to be
  // understood in each form. The last row has no kind at all.
  const refused: Partial<GateCall>[] = [
    { kind: "edit", paths: board },
    { kind: "other", paths: board, input: { content: "x" } },
    { kind: "execute", tool: "cp /tmp/x amp.kicad_pcb" },
    { kind: "execute", input: { command: "cp /tmp/x amp.kicad_pcb" } },
    { input: { command: ["bash", "-lc", "echo 'it''s' > amp.kicad_pcb"] } },
  ];
  for (const call of refused) expect(ask(call), JSON.stringify(call)).toContain("Use pcb_edit instead of");
  // One notice for each refusal and none for the two calls that were let through above.
  expect(scene.events("GateNotice")).toHaveLength(refused.length);
  expect(scene.events("GateNotice")[0]).toMatchObject({
    kind: "refused",
    text: "Blocked Edit board. In Staged mode, design files can only be changed with Vesk tools.",
    files: [],
  });
});

it("refuses another server's tool in a Plan chat also when the program asks, and never a design tool", async () => {
  const scene = await stage({ watch: false });
  const { plan } = await chats(scene);
  const ask = (tool: string, input = {}) => gateAcp(scene.hub, plan, { tool, kind: "other", input, paths: [] });
  // "kicad: save_board" is server and tool in one title. With no path in the input, the name alone
  // has to show that it may write, and the refusal gives it in the mcp form.
  expect(ask("kicad: save_board")).toContain(
    "mcp__kicad__save_board, which may write in the project folder, was refused",
  );
  // Moving a file changes the place it is taken from, so the source counts as written.
  expect(ask("files: move_file", { source: "a.txt" })).toContain("writing a.txt was refused");
  // Vesk's own tool passes in both spellings, and so does a tool that only gets something.
  // "save_memory" and "Save it" name no server, so the word save isn't enough to refuse them.
  expect(
    ["vesk: brief_edit", "vesk_brief_edit", "kicad: get_board", "save_memory", "Save it"].map((t) => ask(t)),
  ).toEqual(Array(5).fill(null));
});

it("records an agent's own edit, and has it repair what KiCad can't read", async () => {
  // The outer bracket is never closed, so the file can't be read as a schematic.
  const broken = "(kicad_sch (version 20250114)";
  // The agent's turn changes one file and deletes another through the shell, past Vesk's tools, so
  // the hub has to find both changes itself.
  const scene = await stage({
    watch: false,
    script: { turns: [[{ run: "printf '%s' '(kicad_sch' > amp.kicad_sch; rm -f gone.kicad_pcb" }]] },
  });
  const { hub, root, projectId } = scene;
  writeFileSync(join(root, "gone.kicad_pcb"), "(kicad_pcb");
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  await scene.turns(threadId, 1);
  // The first step is the state before the turn and may hold further files. The second must name
  // exactly the two that changed, the deleted one among them.
  expect(scene.events("StepRecorded").map(({ step }) => step.files.map(({ path }) => path))).toEqual([
    expect.arrayContaining(["amp.kicad_sch", "gone.kicad_pcb"]),
    ["amp.kicad_sch", "gone.kicad_pcb"],
  ]);
  writeFileSync(join(root, "amp.kicad_sch"), broken);
  // A second broken file shows that the answer lists each of them, and not just the first it
  // meets.
  writeFileSync(join(root, "b.kicad_sch"), "(kicad_sch");
  const answer = await hub.toolHook(threadId, { tool_use_id: "t1" });
  expect(answer).toEqual({
    decision: "block",
    reason: expect.stringMatching(
      /^This edit left KiCad files unreadable: amp\.kicad_sch: .+; b\.kicad_sch: .+\. KiCad will refuse to open them\. Fix them now \(or restore them\), and make such changes with sch_edit\.$/,
    ),
  });
  // Both files are still broken, yet this call, which has no tool_use_id, isn't blocked.
  expect(await hub.toolHook(threadId, {})).toBeNull();
});

it("lets a Plan chat's tools write its documents only, also through services made during the call", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, home } = scene;
  const threads = await chats(scene);
  mkdirSync(join(root, ".gavrovesk"), { recursive: true });
  const write = (mode: Mode, to: string, ...paths: string[]) =>
    hub.asChat(threads[mode], async () => {
      // Gives up control once before writing. The chat's limits have to last across the await, and
      // not just while the callback is first called.
      await null;
      return writeFiles(
        to,
        paths.map((path) => ({ path, data: "x" })),
      );
    });
  await write("plan", root, ".gavrovesk/parts.json");
  // The same kind of document, with .gavrovesk itself as the target folder: the full path decides,
  // not the path relative to the target.
  await write("plan", join(root, ".gavrovesk"), "sim.json");
  // Home isn't the project folder, so even a name like amp.kicad_sch may be written there.
  await write("plan", home, "amp.kicad_sch");
  // The allowed document isn't named in the error, only the two that aren't allowed.
  await expect(write("plan", root, ".gavrovesk/brief.json", "amp.kicad_sch", "a.txt")).rejects.toThrow(
    "Plan chat: the project folder is read-only, so amp.kicad_sch, a.txt were not written. The person switches this chat to Agent to change it.",
  );
  // The schematic still has its own text and not the "x" that was to be written.
  expect(readFileSync(join(root, "amp.kicad_sch"), "utf8")).toContain("kicad_sch");

  // hub.outside steps out of the chat's limits, so the same Plan chat can start work that isn't
  // the chat's own and may write a.txt.
  const later = hub.asChat(threads.plan, () => hub.outside(() => writeFiles(root, [{ path: "a.txt", data: "x" }])));
  await expect(later).resolves.toBeDefined();
  await write("direct", root, "amp.kicad_sch");
});

it("lets no design tool write while Undo is not recording or once the run was stopped", async () => {
  const scene = await stage({ watch: false, script: { turns: [[{ hang: "polite" }]] } });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  // Records one version while that still works, so the change below is something new that would
  // have to be captured.
  await snapshot(hub, threadId, null);
  writeFileSync(join(root, "amp.kicad_sch"), "saved since the chat's last version");
  const capture = vi.spyOn(hub.history(projectId), "capture").mockRejectedValue(new Error("disk full"));
  vi.spyOn(console, "error").mockImplementation(() => {});
  await hub.send(threadId, "Go.");
  const turn = scene.thread(threadId).runningTurn!;
  // The turn starts all the same but has no version to go back to. That is why writing is held
  // back next.
  expect(scene.thread(threadId).turns[turn]).toMatchObject({ base: null });
  const may = () => mayWrite(hub, threadId, turn);
  expect(await may()).toBe("Not done: Undo is not recording (disk full). Nothing was written.");
  // Recording failed at the send and again when asked, but the person is told once.
  expect(scene.events("HistoryFailed")).toHaveLength(1);

  capture.mockRestore();
  // Once recording works, asking is enough to catch up: the missing version is made and writing is
  // allowed, with no new turn needed.
  expect(await may()).toBeNull();
  const { base, steps } = scene.thread(threadId).turns[turn]!;
  // The second recorded step is the person's save. It becomes the turn's base, and steps stays
  // empty because the agent hasn't changed anything.
  expect([base, steps]).toEqual([scene.events("StepRecorded")[1]!.step.commit, []]);
  // A turn other than the running one counts as stopped, so a tool that outlives its turn can't
  // write into the next.
  expect(await mayWrite(hub, threadId, "another turn")).toBe("Not done: the run was stopped.");
  // With neither chat nor turn it is the person who writes, and no run has to be going on.
  expect(await mayWrite(hub, null, null)).toBeNull();

  hub.commit({ type: "TurnEnded", threadId, turnId: turn, status: "failed" });
  // The chat is known but has no running turn any more, so even a call that names no turn is
  // refused.
  expect(await mayWrite(hub, threadId, null)).toBe("Not done: the run has ended.");
});

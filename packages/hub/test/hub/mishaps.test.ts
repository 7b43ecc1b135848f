// Bad luck: a hub killed at the worst moment, a full disk, a project that goes away under a running hub.

import {
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { projectChain } from "@gavrovesk/hub/history";
import { Hub } from "@gavrovesk/hub/hub";
import { changeThroughKicad } from "@gavrovesk/hub/hub/steps";
import { EventStore } from "@gavrovesk/hub/store";
import { messageOf } from "@gavrovesk/protocol/text";
import { expect, it, vi } from "vitest";
import { canMount, onSmallDisk } from "../../../../testing/disks.js";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { READY, start } from "../server/program.js";
import { stage } from "./stage.js";

/** A git that kills the hub as it is asked to add files, and then goes on with only the start of its input. */
function killingGit(input: string): { PATH: string; done: string } {
  const bin = scratch("bin");
  const done = join(bin, "done");
  // Looked up before the new PATH applies; otherwise the script would find and call itself.
  const real = tool("sh", ["-c", "command -v git"]).trim();
  // The spaces around $* let “add” match only as a whole word. $PPID is the process that started
  // git, here the hub. The real git then reads the cut input from the pipe instead of the hub's,
  // and its exit status goes to the done file, which therefore appears only after git has
  // finished. Other git commands run unchanged through exec.
  const script = `#!/bin/sh
case " $* " in *" add "*) kill -9 $PPID; printf '${input}' | ${real} "$@" >/dev/null 2>&1; echo $? >${done}; exit;; esac
exec ${real} "$@"`;
  writeFileSync(join(bin, "git"), script, { mode: 0o755 });
  return { PATH: `${bin}:/usr/bin:/bin`, done };
}

// “fw” is what is left of a path cut at its slash, and it is also the name of a folder. Git can
// take it for all that is in there, main.c included, so the restore has to leave such files alone.
it.each([
  ["a private history", ""],
  ["a private history", "fw"],
  ["the person's repository", ""],
  ["the person's repository", "fw"],
])("restores just the design in %s after a kill that cut git's input to “%s”", async (where, input) => {
  const scene = await stage({ watch: false });
  const { root, projectId } = scene;
  if (where === "the person's repository") tool("git", ["init", "-q"], { cwd: root });
  mkdirSync(join(root, "fw"));
  // Files beside the design that must come through unchanged: a secret that is ignored, the ignore
  // file itself and source code.
  const others = { ".env": "KEY=1", ".gitignore": ".env\n", "fw/main.c": "int main;" };
  for (const [path, text] of Object.entries({ ...others, "fw/case.step": "solid" }))
    writeFileSync(join(root, path), text);
  const sheet = join(root, "amp.kicad_sch");
  const first = readFileSync(sheet);
  // This version holds the sheet as it was at first, and its commit is what the restore below goes
  // back to.
  const version = await scene.hub.history(projectId).capture(projectChain(projectId), null);
  // Closed first, because the program started next uses the same home.
  await scene.hub.close();

  const { PATH, done } = killingGit(input);
  const program = start(["--home", scene.home, "--port", "0"], { PATH });
  await program.line(READY);
  // Saved again until the hub's watch has begun; it records what has been left alone for a while.
  let saves = 0;
  // Reading the done file throws until the script has written it, which makes this try again. “0”
  // tells that git's add succeeded even though the hub was dead by then.
  await eventually(() => {
    // Each save has another number, so there is a change to record. The saves stop once the hub is
    // killed, and the sheet then differs from the first version.
    if (program.child.signalCode === null) writeFileSync(sheet, `(kicad_sch ${++saves})`);
    expect(readFileSync(done, "utf8")).toBe("0\n");
  }, 3000);

  scene.open();
  const restored = await scene.hub.restore(projectId, version!.commit);
  // The list must match in length too, so a second restored file would fail here.
  expect(restored).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
  expect(readFileSync(sheet)).toEqual(first);
  for (const [path, text] of Object.entries(others)) expect(readFileSync(join(root, path), "utf8")).toBe(text);
  // Null means that the folder holds nothing new to record: the restore left it in a state that
  // the history already has.
  const now = await scene.hub.history(projectId).capture(projectChain(projectId), null);
  expect(now).toBeNull();
});

it.runIf(canMount).each([
  ["acp", "Stop"],
  ["stream-json", "message"],
  ["acp", "end of the hub"],
] as const)(
  "a full disk: the %s agent stops, and its reply and the turn's end are stored at the next %s",
  async (driver, next) => {
    // The second word never comes.
    const script = { pace: 3_600_000, turns: [[{ say: "Half a reply." }], [{ usage: { input: 9, output: 4 } }]] };
    const scene = await stage({ driver, watch: false, script });
    const disk = scratch("disk");
    const logged = vi.spyOn(console, "error").mockImplementation(() => {});
    await onSmallDisk(disk, async (fill) => {
      await scene.hub.close();
      // The same options with another store: only the events are on the small disk, so filling it
      // stops the storing and not the agent.
      const hub = (scene.hub = new Hub({ ...scene.hub.opts, store: new EventStore(join(disk, "events.sqlite")) }));
      const threadId = hub.createThread(await hub.addProject(scene.root));
      const streamed: string[] = [];
      hub.subscribe((message) => message.kind === "delta" && streamed.push(message.text));
      await hub.send(threadId, "One.");
      // One delta shows that the turn is under way with part of its reply out, which is the state
      // to interrupt.
      await eventually(() => expect(streamed).toHaveLength(1));
      await hub.send(threadId, "Queued.");
      // Changed during the turn, so that the end of the turn has a step with a file to record.
      writeFileSync(join(scene.root, "amp.kicad_pro"), '{"changed":1}');
      const ballast = fill();
      expect(() => hub.interrupt(threadId)).toThrow("disk is full");
      // The three that wait are the partial reply, the step and the turn's end. They are found
      // below with consecutive numbers, end.seq - 2, end.seq - 1 and end.seq, so none is lost and
      // their order holds.
      await eventually(() => expect(hub.unstored.get(threadId)).toHaveLength(3));
      // A further Stop on the full disk fails in the same way and must not add to or drop what
      // waits.
      expect(() => hub.interrupt(threadId)).toThrow("disk is full");

      rmSync(ballast);
      if (next === "Stop") hub.interrupt(threadId);
      else if (next === "message") expect(await hub.send(threadId, "Two.")).toHaveProperty("turnId");
      else {
        await hub.close();
        scene.hub = new Hub(hub.opts);
      }
      // A new message also runs a turn of its own, so there are two to wait for in that case.
      await scene.turns(threadId, next === "message" ? 2 : 1);
      const [end] = scene.events("TurnEnded");
      expect(end).toMatchObject({ status: "interrupted" });
      // This is the last step also where a second turn ran, since the file changed only during the
      // first.
      expect(scene.events("StepRecorded").at(-1)).toMatchObject({
        seq: end!.seq - 1,
        step: { files: [{ path: "amp.kicad_pro" }] },
      });
      // Index 0 is “One.”; the queued text is not added before the reply.
      expect(scene.events("MessageAdded")[1]).toMatchObject({
        seq: end!.seq - 2,
        role: "assistant",
        text: expect.stringMatching(/^Half/),
      });
    });
    logged.mockRestore();
  },
);

it.runIf(canMount).each(["new", "used"])(
  "says one sentence when it starts on a full disk with a %s home",
  async (kind) => {
    const disk = scratch("disk");
    const home = join(disk, "home");
    const args = ["--home", home, "--port", "0"];
    await onSmallDisk(disk, async (fill) => {
      // A used home already has its files when the disk fills up, while a new one has yet to be
      // made there. The first program must have ended before that, so that it no longer writes.
      if (kind === "used") {
        const before = start(args);
        await before.line(READY);
        before.child.kill("SIGTERM");
        await before.ended;
      }
      fill();
      const err = `The disk that holds ${home} is full. Make room on it and start Vesk again.\n`;
      // Compared whole: one sentence on the error output, no stack trace, and nothing on the
      // standard output, so the ready line was never printed.
      expect(await start(args).ended).toEqual({ code: 1, out: "", err });
    });
  },
);

it.runIf(canMount)("writes no change that the full disk of its own home can't record", async () => {
  const scene = await stage({ watch: false });
  const disk = scratch("disk");
  await onSmallDisk(disk, async (fill) => {
    await scene.hub.close();
    const hub = (scene.hub = new Hub({ ...scene.hub.opts, store: new EventStore(join(disk, "events.sqlite")) }));
    const projectId = await hub.addProject(scene.root);
    const threadId = hub.createThread(projectId);
    const run = vi.fn(async (_beyond, heldNow) => heldNow([]));
    // A change is made either for a chat or, with null, for none; both have to be refused while
    // the disk is full, and both go through once there is room.
    const change = (by: string | null) => changeThroughKicad(hub, projectId, by, [], run, () => []);
    const ballast = fill();
    for (const by of [threadId, null])
      await expect(change(by)).rejects.toThrow(/The disk is full.*Nothing was written/);
    rmSync(ballast);
    for (const by of [threadId, null]) await change(by);
  });
});

it.runIf(canMount)("says in a sentence that a project's disk is full, however git puts it", async () => {
  const { hub } = await stage({ watch: false });
  const disk = scratch("disk");
  await onSmallDisk(disk, async (fill) => {
    writeFileSync(join(disk, "amp.kicad_pro"), "{}");
    // Here the project itself is on the small disk, unlike in the tests above, so it is git that
    // runs out of room.
    const projectId = await hub.addProject(disk);
    // Works while there is room, so the later failures come from the full disk alone.
    await hub.createCheckpoint(projectId, "Room");
    const ballast = fill();
    const { size } = statSync(ballast);
    // The ballast shrinks by 0 and then by 4096 bytes, counted from its full size. With a little
    // room git gets further before it fails, and the sentence must still be the same.
    for (const left of [0, 4096]) {
      truncateSync(ballast, size - left);
      writeFileSync(join(disk, "amp.kicad_pro"), `{"left":${left}}`);
      // The catch turns a rejection into its text; a checkpoint that succeeded would give another
      // value and fail the comparison.
      expect(await hub.createCheckpoint(projectId, "None").catch(messageOf)).toBe("The disk is full");
    }
  });
});

it.each(["deleted", "moved away"])("watches a project's folder that was %s and made anew", async (how) => {
  const { hub, projectId, root, messages } = await stage();
  // A deleted file is told with an empty version, which doesn't count here.
  const told = (path: string) => messages.some((each) => each.kind === "file" && each.path === path && each.version);
  // The watch may not have begun at the first save, so the file is written again with other
  // contents until it is told.
  await eventually(() => {
    if (!told("a.kicad_sym")) writeFileSync(join(root, "a.kicad_sym"), `(a ${Math.random()})`);
    expect(told("a.kicad_sym")).toBe(true);
  }, 300);

  // The folder's first version is being written into it until then.
  await hub.createCheckpoint(projectId, "");
  // Retries help when something still writes into the folder while it is being emptied.
  if (how === "deleted") rmSync(root, { recursive: true, maxRetries: 5 });
  else renameSync(root, `${root}.old`);
  mkdirSync(join(root, "lib"), { recursive: true });
  writeFileSync(join(root, "lib/b.kicad_sym"), "(b)");
  await eventually(() => expect(told("lib/b.kicad_sym")).toBe(true));
  // Written once, and only after the file in lib was told, so it tests that the watch of the new
  // folder goes on.
  writeFileSync(join(root, "c.kicad_sym"), "(c)");
  await eventually(() => expect(told("c.kicad_sym")).toBe(true));
  expect(messages).toContainEqual(expect.objectContaining({ path: "a.kicad_sym", version: "" }));
});

it.runIf(process.platform === "linux")(
  "ends the agent programs of a project that is removed, and keeps its chats",
  async () => {
    const scene = await stage({ watch: false });
    const { hub, projectId } = scene;
    const { root } = hub.requireProject(projectId);
    // Finds processes by their working folder, whichever chat they belong to.
    const programs = () =>
      readdirSync("/proc").filter((pid) => {
        try {
          return readlinkSync(`/proc/${pid}/cwd`) === root;
        } catch {
          return false; // no process, or one that has ended
        }
      });
    const [idle, running] = [hub.createThread(projectId), hub.createThread(projectId)];
    await hub.send(idle, "Go.");
    // This turn is over, but its program stays running, so the removal has to end an idle program
    // as well as a busy one.
    await scene.turns(idle, 1);
    scene.play({ turns: [[{ hang: "polite" }]] });
    await hub.send(running, "Go.");
    // Waits behind the turn that hangs. After the removal it must still be in the chat, held and
    // not sent.
    await hub.send(running, "Then this.");
    await eventually(() => expect(scene.events("SessionBound")).toHaveLength(2));
    expect(programs().length).toBeGreaterThanOrEqual(2);

    hub.removeProject(projectId);
    await scene.turns(running, 1);
    await eventually(() => expect(programs()).toEqual([]));
    expect(scene.events("TurnEnded").map(({ status }) => status)).toEqual(["completed", "interrupted"]);
    expect(scene.thread(running).queued).toMatchObject([{ held: true }]);
  },
);

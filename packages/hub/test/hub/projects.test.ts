/*
 * Drives a hub against scratch folders and checks that a project stays the same one, with its
 * versions and its list of outside changes, whatever happens to its folder on disk. The tests act
 * as a person would: they rename, copy, delete or save files, then open the folder again or
 * restart the hub, and compare the project's ID and state. tellFound and observe look at the disk
 * and record what they find. The hub's exclusive queues jobs per project, so an empty job waits
 * for those before it. Where watching is off, a test calls these itself, in the order it needs.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import { dirname, join, relative } from "node:path";
import { writeCheck, writeFiles } from "@gavrovesk/hub/design/write";
import { givenNumbers, noteNumbers } from "@gavrovesk/hub/fab/numbers";
import { requireFolder } from "@gavrovesk/hub/files";
import * as follow from "@gavrovesk/hub/hub/edits/follow";
import { renamedBetween } from "@gavrovesk/hub/hub/namethen";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { beforeFirstSave, observe, retryFailed, watch } from "@gavrovesk/hub/hub/projects";
import { snapshot } from "@gavrovesk/hub/hub/steps";
import { keepFirst } from "@gavrovesk/hub/kicad/designs";
import type { ProjectOutside } from "@gavrovesk/protocol/state";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { append, stage } from "./stage.js";

afterEach(() => vi.restoreAllMocks());

/**
 * The staged amp.kicad_sch has this text, so a restore can be compared with it. Tests change it by
 * slice(0, -2), which cuts the closing parenthesis and the newline, and then append something like
 * (paper "A4")) with a newline, so that the result is still balanced.
 */
const SHEET = "(kicad_sch (version 20250114))\n";

describe("a project", () => {
  it("is one, however its folder is named", async () => {
    const { hub, root, projectId } = await stage();
    expect(hub.state.projects[projectId]).toMatchObject({ name: "amp", root: realpathSync(root) });
    const link = join(scratch("links"), "link");
    symlinkSync(root, link);
    // A trailing slash and a link both lead to the same real folder, so they must give the known
    // ID. The two run at once to show that neither depends on the other having finished.
    expect(await Promise.all([hub.addProject(`${root}/`), hub.addProject(link)])).toEqual([projectId, projectId]);

    const empty = scratch("empty");
    // Neither call can find the project of the other when it starts. Without some order between
    // them, one folder would end up as two projects.
    const [one, two] = await Promise.all([hub.addProject(empty), hub.addProject(empty)]);
    expect(one).toBe(two);
    expect(hub.state.projects[one]!.name).toBe(empty.split("/").at(-1));
    await expect(hub.addProject(join(root, "amp.kicad_sch"))).rejects.toThrow("Not a folder: ");
    await expect(hub.addProject("~/no such folder")).rejects.toThrow(
      `Not a folder: ${join(homedir(), "no such folder")}`,
    );

    // The link makes the folder's .gavrovesk the hub's own data directory. Adding it as a project
    // would mix the project's hidden files with the hub's, so it is refused.
    const person = scratch("person");
    symlinkSync(hub.opts.dataDir!, join(person, ".gavrovesk"));
    await expect(hub.addProject(person)).rejects.toThrow("Vesk keeps its own files there");
  });

  it("is the one of several in a folder whose project file was opened, until another one has that folder", async () => {
    const { hub, root, projectId } = await stage();
    expect(await hub.addProject(join(root, "amp.kicad_pro"))).toBe(projectId);
    const folder = scratch("two");
    for (const name of ["a", "b"]) writeFileSync(join(folder, `${name}.kicad_pro`), "{}");
    // The folder has two project files, and the one that was opened decides both the name and the
    // design. After that a.kicad_pro is refused, because the folder's one history belongs to b,
    // while opening the folder itself leads back to b.
    const second = await hub.addProject(join(folder, "b.kicad_pro"));
    expect(hub.state.projects[second]).toMatchObject({ name: "b", root: realpathSync(folder) });
    expect((await hub.design(second)).design.pro).toBe("b.kicad_pro");
    await expect(hub.addProject(join(folder, "a.kicad_pro"))).rejects.toThrow("history belong to b.kicad_pro");
    expect(await hub.addProject(folder)).toBe(second);

    const looked = scratch("looked at");
    for (const name of ["a", "b"]) writeFileSync(join(looked, `${name}.kicad_pro`), "{}");
    const third = await hub.addProject(looked);
    // A recorded tree shows that the first look is over. Removing the project before that would
    // test something else, namely a removal during recording, which the next test covers.
    await eventually(() => expect(hub.state.projects[third]!.tree).not.toBeNull());
    hub.removeProject(third);
    // Opened as a folder, the design was picked by the hub, and a .gitignore hides that pick from
    // the person's git. Once b.kicad_pro is opened by name the pick is the person's own, so the
    // .gitignore has to go.
    const hidden = join(looked, ".gavrovesk/.gitignore");
    expect(existsSync(hidden)).toBe(true);
    const fourth = await hub.addProject(join(looked, "b.kicad_pro"));
    expect((await hub.design(fourth)).design.pro).toBe("b.kicad_pro");
    expect(existsSync(hidden), "the person's own choice is kept from their git").toBe(false);
  });

  it("can be removed while its design is being recorded, and nothing is said to have failed", async () => {
    const { hub } = await stage();
    const folder = scratch("short look");
    writeFileSync(join(folder, "a.kicad_pro"), "{}");
    const logged = vi.spyOn(console, "error");
    // Empty until addProject has returned, so the subscriber matches no event before that. The
    // removal then happens inside the DesignObserved event, while the job that recorded the design
    // is still at work.
    let added = "";
    hub.subscribe((message) => {
      if (message.kind === "event" && message.event.type === "DesignObserved" && message.event.projectId === added)
        hub.removeProject(added);
    });
    added = await hub.addProject(folder);
    await eventually(() => expect(hub.state.projects).not.toHaveProperty(added));
    // An empty job for the removed ID waits until the interrupted one has ended. Without it the
    // check for logged errors could pass before anything had the time to fail.
    await hub.exclusive(added, async () => {});
    expect(logged).not.toHaveBeenCalled();
  });

  it("stays the design that was opened, whatever copy is saved beside it", async () => {
    const { hub, root, projectId } = await stage();
    const first = async () => (await hub.design(projectId)).design.pro;
    const choice = join(root, ".gavrovesk/project.json");
    // The choice has to be on disk before the copy appears. Without it amp-old.kicad_pro would be
    // taken as the design, which the read after the choice is overwritten shows.
    await eventually(() => expect(existsSync(choice)).toBe(true));
    writeFileSync(join(root, "amp-old.kicad_pro"), "{}");
    expect(await first()).toBe("amp.kicad_pro");
    // as on a branch without it
    renameSync(join(root, "amp.kicad_pro"), join(root, "away"));
    // With amp.kicad_pro away, amp-old.kicad_pro is the one project file left. keepFirst must not
    // write that down as the choice, or the project would stay with the copy after its own file is
    // back.
    await keepFirst(root, "amp", async (pro) => pro);
    renameSync(join(root, "away"), join(root, "amp.kicad_pro"));
    expect(await first()).toBe("amp.kicad_pro");
    // as a project has it that was copied with another one's choice
    writeFileSync(choice, '{ "project": "gone.kicad_pro" }');
    // The choice names a file that does not exist, so the read falls back to the first project
    // file found. The next observe puts the choice right, since the hub still knows the project as
    // amp.
    expect(await first()).toBe("amp-old.kicad_pro");
    observe(hub, projectId, 0);
    await eventually(async () => expect(await first()).toBe("amp.kicad_pro"));

    const repository = scratch("repository");
    const git = (...args: string[]) => tool("git", args, { cwd: repository });
    git("init", "-q");
    writeFileSync(join(repository, "b.kicad_pro"), "{}");
    git("add", "b.kicad_pro");
    await hub.addProject(repository);
    await eventually(() => expect(existsSync(join(repository, ".gavrovesk/project.json"))).toBe(true));
    // The hidden folder must not show up as untracked in the person's repository, so the staged
    // b.kicad_pro is the whole status.
    expect(git("status", "--short").trim()).toBe("A  b.kicad_pro");
    // What is committed with documents must open beside them again.
    writeFileSync(join(repository, ".gavrovesk/brief.json"), "{}");
    await eventually(() => expect(git("status", "--short", "-uall")).toContain(".gavrovesk/project.json"));
  });

  it("stays that design under another name", async () => {
    const { hub, root, projectId } = await stage();
    await eventually(() => expect(hub.state.projects[projectId]!.tree).not.toBeNull());
    writeFileSync(join(root, "amp.kicad_sch"), '(kicad_sch (uuid "11111111-0000-4000-8000-000000000000"))');
    await eventually(() => expect(hub.state.projects[projectId]!.outside).toHaveLength(1));
    // The project file and the sheet change their names together, after the sheet with the uuid
    // was recorded, so there is a version to compare the new names with. The stored choice has to
    // follow to radio, or the radio-old.kicad_pro added next could be taken for the design.
    for (const kind of ["pro", "sch"]) renameSync(join(root, `amp.kicad_${kind}`), join(root, `radio.kicad_${kind}`));
    await eventually(() => expect(readFileSync(join(root, ".gavrovesk/project.json"), "utf8")).toContain("radio"));
    writeFileSync(join(root, "radio-old.kicad_pro"), "{}");
    expect((await hub.design(projectId)).design.pro).toBe("radio.kicad_pro");
  });

  it("is kept as it was opened, so that its first change can be undone", async () => {
    const { hub, root, projectId } = await stage();
    const project = () => hub.state.projects[projectId]!;
    await eventually(() => expect(project().tree).not.toBeNull());
    writeFileSync(join(root, "amp.kicad_sch"), `${SHEET.slice(0, -2)} (paper "A4"))\n`);
    await eventually(() => expect(project().outside).toMatchObject([{ files: ["amp.kicad_sch"] }]));
    const [{ before, after }] = project().outside as readonly [ProjectOutside];
    // Passing after along with undo says which change is to be taken back, not just which version
    // to go to. The result is the sheet as it was when the project was opened, before any save.
    expect(await hub.restore(projectId, before, { after, undo: true })).toMatchObject({ ok: true });
    expect(readFileSync(join(root, "amp.kicad_sch"), "utf8")).toBe(SHEET);

    // A folder without a design gets no history at all: once the queue is through, existing()
    // still gives null.
    const empty = await hub.addProject(scratch("empty"));
    await hub.exclusive(empty, async () => {});
    expect(await hub.history(empty).existing()).toBeNull();
  });

  it("is found again after its folder became a link", async () => {
    const scene = await stage();
    const moved = join(dirname(scene.root), "moved");
    renameSync(scene.root, moved);
    symlinkSync(moved, scene.root);
    // The hub looks at the link when it starts. It follows it to the real folder and records the
    // move as a single ProjectMoved event.
    await scene.restart();
    expect(scene.hub.state.projects[scene.projectId]!.root).toBe(realpathSync(moved));
    expect(scene.events("ProjectMoved")).toHaveLength(1);
  });

  it("has its versions after its folder in the person's repository became a link", async () => {
    const scene = await stage({ watch: false });
    const top = scratch("repository");
    tool("git", ["init", "-q"], { cwd: top });
    const [place, moved] = [join(top, "amp"), join(top, "moved")];
    cpSync(scene.root, place, { recursive: true });
    const projectId = await scene.hub.addProject(place);
    // This version is made while the folder is still called amp. After the restart the root
    // resolves to moved, and the sheet must be found in the older version by its name inside the
    // project, whatever the folder was called then.
    const { commit } = await scene.hub.createCheckpoint(projectId, "");
    renameSync(place, moved);
    symlinkSync(moved, place);
    await scene.restart();
    expect(String(await scene.hub.history(projectId).read(commit, "amp.kicad_sch"))).toBe(SHEET);
  });

  it.each(["its own history", "the person's repository"])("goes on in its renamed folder with %s", async (kept) => {
    const scene = await stage({ watch: false });
    const { hub, root, projectId } = scene;
    // Both cases run the same steps. The difference is where the versions are kept: a git
    // repository in the folder makes it the person's, otherwise the project has a history of its
    // own.
    if (kept !== "its own history") tool("git", ["init", "-q"], { cwd: root });
    const { commit } = await hub.createCheckpoint(projectId, "First");
    const renamed = `${root} 2`;
    cpSync(root, `${root} copy`, { recursive: true });
    // The copy has the same hidden files as the original, so those alone can't decide. While the
    // original still lies in its place, the copy has to become a project of its own.
    expect(await hub.addProject(`${root} copy`), "a copy is another project").not.toBe(projectId);
    renameSync(root, renamed);
    writeFileSync(join(renamed, "amp.kicad_sch"), `${SHEET.slice(0, -2)} (paper "A4"))\n`);
    const other = scratch("other");
    writeFileSync(join(other, "amp.kicad_pro"), "{}");
    // By now the project's recorded root is gone, yet an unrelated design that is opened must not
    // be taken for it. The renamed folder is, even though its sheet was changed after the move.
    expect(await hub.addProject(other)).not.toBe(projectId);
    expect(await Promise.all([hub.addProject(renamed), hub.addProject(renamed)])).toEqual([projectId, projectId]);
    expect(hub.state.projects[projectId]).toMatchObject({
      root: realpathSync(renamed),
      checkpoints: [{ name: "First" }],
    });
    expect(await hub.restore(projectId, commit)).toMatchObject({ ok: true });
    expect(readFileSync(join(renamed, "amp.kicad_sch"), "utf8")).toBe(SHEET);
  });

  it("goes on where it was moved out of a folder that is left empty", async () => {
    const { hub, root, projectId } = await stage({ watch: false });
    await hub.createCheckpoint(projectId, "");
    const moved = join(scratch("moved"), "amp");
    renameSync(root, moved);
    expect(await hub.addProject(moved)).toBe(projectId);
  });

  it("goes on in a renamed folder of the person's repository, there and back", async () => {
    const scene = await stage({ watch: false });
    const { hub } = scene;
    const top = scratch("repository");
    tool("git", ["init", "-q"], { cwd: top });
    // The brackets in "amp [2]" are pattern characters to git, so a path handed to it unescaped
    // would miss the folder. The third place is the first one again, which makes the last round a
    // move back to a path that has a past.
    const places = ["boards/amp", "boards/amp [2]", "boards/amp"].map((way) => join(top, way));
    cpSync(scene.root, places[0]!, { recursive: true });
    const sheet = (at: number, text?: string) => {
      const file = join(places[at]!, "amp.kicad_sch");
      if (text) writeFileSync(file, text);
      return readFileSync(file, "utf8");
    };
    const projectId = await hub.addProject(places[0]!);
    const versions = [(await hub.createCheckpoint(projectId, "0")).commit];
    for (const at of [1, 2]) {
      renameSync(places[at - 1]!, places[at]!);
      // The folder has moved but the project has not been opened at its new place yet. Recording
      // now would store a version in which all files are missing, so capture has to reject.
      const gone = hub.history(projectId).capture({ kind: "projects", id: projectId }, null);
      await expect(gone, "no version without any files").rejects.toThrow("is gone");
      expect(await hub.addProject(places[at]!)).toBe(projectId);
      await hub.exclusive(projectId, () => tellFound(hub, projectId));
      // The move itself must add nothing to the list. In round 1 it is empty, at - 1 = 0. In round
      // 2 it has the one entry from the "A1" sheet that round 1 wrote after its own check.
      expect(hub.state.projects[projectId]!.outside ?? [], "nothing was changed").toHaveLength(at - 1);
      sheet(at, `${SHEET.slice(0, -2)} (paper "A${at}"))\n`);
      versions.push((await hub.createCheckpoint(projectId, `${at}`)).commit);
    }
    for (const [version, text] of [
      [versions[1]!, 'paper "A1"'],
      [versions[0]!, SHEET],
      [versions[2]!, 'paper "A2"'],
    ] as const) {
      // The three versions were recorded at two different paths, yet the file is named the same in
      // each answer, relative to the project. The order goes back and forth, so that each restore
      // has something to change.
      expect(await hub.restore(projectId, version)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
      expect(sheet(2)).toContain(text);
    }
    // The loop ended on versions[2], so that is the state now. Undoing the change from versions[1]
    // to versions[2] takes the sheet from "A2" to "A1", across a rename of the folder.
    const undo = { after: versions[2]!, undo: true };
    expect(await hub.restore(projectId, versions[1]!, undo)).toMatchObject({ ok: true });
    expect(sheet(2)).toContain('paper "A1"');
  });

  it("goes on where the folder above its own was renamed", async () => {
    const { hub } = await stage({ watch: false });
    const top = scratch("top");
    const [boards, renamed] = [join(top, "boards"), join(top, "old boards")];
    mkdirSync(join(boards, "amp"), { recursive: true });
    writeFileSync(join(boards, "amp/amp.kicad_pro"), "{}");
    const projectId = await hub.addProject(join(boards, "amp"));
    await hub.createCheckpoint(projectId, "");
    renameSync(boards, renamed);
    expect(await hub.addProject(join(renamed, "amp"))).toBe(projectId);
  });

  it("leaves its path to another design that is put there, and goes on where its folder was moved to", async () => {
    const scene = await stage();
    const { root, projectId } = scene;
    const place = realpathSync(root);
    const recorded = (id: string) => eventually(() => expect(scene.hub.state.projects[id]!.tree).not.toBeNull());
    // Puts an unrelated design at the project's old path. mkdirSync without options throws if the
    // folder exists, so the old one has to be moved or deleted first.
    const put = () => {
      mkdirSync(root);
      writeFileSync(join(root, "other.kicad_pro"), "{}");
    };
    await recorded(projectId);
    const copy = `${root} copy`;
    cpSync(root, copy, { recursive: true });
    const copied = await scene.hub.addProject(copy);
    await recorded(copied);

    const moved = `${root} 2`;
    renameSync(root, moved);
    put();
    // The watching hub notices that the folder at this path is another one. It marks the root as
    // former instead of recording the new design into the old project, and requireFolder turns
    // such a root into a message that names the place.
    await eventually(() => expect(scene.hub.state.projects[projectId]!.root).toBe(`${place} (former)`));
    expect(existsSync(join(root, ".gavrovesk/history.git")), "nothing of it is recorded there").toBe(false);
    await expect(requireFolder(`${place} (former)`)).rejects.toThrow(
      `Another folder lies at ${place} now, and this project’s`,
    );
    const next = await scene.hub.addProject(root);
    await recorded(next);
    expect(await scene.hub.addProject(moved)).toBe(projectId);

    await scene.hub.close();
    // Waits until jobs that the closed hub had begun are through, so that none of them writes into
    // the folders while they are moved about.
    for (const id of [projectId, copied, next]) await scene.hub.exclusive(id, async () => {});
    rmSync(copy, { recursive: true });
    // The project now lies at the path where the deleted copy was, which the hub knows under
    // another ID. What is in the folder must decide, not the path, so opening it gives projectId
    // and not copied.
    renameSync(moved, copy);
    const kept = scratch("backup");
    cpSync(root, kept, { recursive: true });
    rmSync(root, { recursive: true });
    // As after a restore from a backup: the folder is a new one on disk, but its content and
    // hidden files are those of next.
    cpSync(kept, root, { recursive: true });
    await scene.restart();
    expect(await scene.hub.addProject(copy), "where a deleted one lay").toBe(projectId);
    expect(await scene.hub.addProject(root), "back from a backup").toBe(next);

    rmSync(root, { recursive: true });
    // The same design file without the hidden folder: nothing in it says which project it was. As
    // it lies at the path of next and has the same project file, it is taken for that one.
    put();
    expect(await scene.hub.addProject(root), "without its hidden files").toBe(next);
  });

  it("leaves its path to another design in the person's repository, too, and not to a clone made anew", async () => {
    const { hub, root: design } = await stage();
    const top = scratch("repository");
    const init = () => tool("git", ["init", "-q"], { cwd: top });
    const [place, moved] = [join(top, "amp"), join(top, "old amp")];
    init();
    cpSync(design, place, { recursive: true });
    const projectId = await hub.addProject(place);
    await eventually(() => expect(hub.state.projects[projectId]!.tree).not.toBeNull());
    renameSync(place, moved);
    mkdirSync(place);
    writeFileSync(join(place, "other.kicad_pro"), "{}");
    expect(await hub.addProject(place)).not.toBe(projectId);
    expect(await hub.addProject(moved)).toBe(projectId);
    // The project's path was given to another design, and its own folder has another name since.
    // Its recorded version must still be readable under the plain file name.
    const { version } = hub.state.projects[projectId]!;
    expect(String(await hub.history(projectId).read(version!, "amp.kicad_sch"))).toBe(SHEET);

    // What the hub still records there may go on elsewhere.
    renameSync(top, join(scratch("away"), "repository"));
    mkdirSync(top);
    // The whole repository has moved away, and a new one with the same design is made at the old
    // path. The project stays with the path here and takes this as its folder, rather than giving
    // the clone a new ID.
    init();
    cpSync(design, moved, { recursive: true });
    expect(await hub.addProject(moved)).toBe(projectId);
  });

  it("stays where its disk is not connected, though a copy is opened", async () => {
    const { hub, root, projectId } = await stage({ watch: false });
    await hub.createCheckpoint(projectId, "");
    const copy = join(scratch("copy"), "amp");
    cpSync(root, copy, { recursive: true });
    // The folder is gone without a trace, which looks the same as a disk that is not connected. A
    // copy opened meanwhile is therefore no proof of a move: it gets its own ID, and the first
    // project keeps its root.
    rmSync(root, { recursive: true });
    const added = await hub.addProject(copy);
    expect(added).not.toBe(projectId);
    expect(hub.state.projects[projectId]!.root).toBe(root);
  });

  it("knows in a copy, and once it is opened again, for which values its part numbers were", async () => {
    const { hub, root, projectId } = await stage({ watch: false });
    const { dataDir } = hub.opts;
    await hub.createCheckpoint(projectId, "");
    const resistor = (value: string) => [{ ref: "R1", value, fields: new Map([["MPN", "RC0402-10K"]]) }];
    // The same part number is noted for 10k and then for 11k. What is kept is the value it was
    // first given for, so the result below says 10k and shows that the number no longer fits the
    // resistor's value.
    for (const value of ["10k", "11k"]) noteNumbers(dataDir!, projectId, "schematic", resistor(value));
    cpSync(root, `${root} copy`, { recursive: true });
    const copy = await hub.addProject(`${root} copy`);
    hub.removeProject(projectId);
    // Both IDs are new: the copy's because it is another folder, the root's because the project
    // was removed before it was opened again. The notes must reach both through what lies in the
    // folder.
    for (const id of [copy, await hub.addProject(root)]) {
      expect(id).not.toBe(projectId);
      expect([...givenNumbers(dataDir!, id, "schematic")]).toEqual([["R1 MPN", ["RC0402-10K", "10k"]]]);
    }
  });

  it("takes no sheet for another that was copied from the same", async () => {
    const { hub, root, projectId } = await stage({ watch: false });
    // Both sheets have the same uuid, as copies of one sheet do, and differ by the wire alone: 4
    // for "left" and 5 for "right", the lengths of their names.
    const sheet = (width: number) => `(kicad_sch (uuid "11111111-0000-4000-8000-000000000000") (wire ${width}))`;
    const record = async () =>
      (await hub.history(projectId).capture({ kind: "projects", id: projectId }, null))!.commit;
    for (const name of ["left", "right"]) writeFileSync(join(root, `${name}.kicad_sch`), sheet(name.length));
    const versions = [await record()];
    for (const name of ["left", "right"]) {
      renameSync(join(root, `${name}.kicad_sch`), join(root, `${name} amp.kicad_sch`));
      versions.push(await record());
    }
    const [start, one, both] = versions as [string, string, string];
    // With one sheet renamed, one old name is missing and one new name has appeared, so the pair
    // is clear. From start to both, two are missing and two have appeared with the same uuid.
    // Either pairing would be a guess, so none is given.
    expect(await renamedBetween(hub, projectId, start, one)).toEqual([["left.kicad_sch", "left amp.kicad_sch"]]);
    expect(await renamedBetween(hub, projectId, start, both)).toEqual([]);
  });

  it("tells what changed on disk, and keeps it as a version", async () => {
    const scene = await stage();
    const { hub, root, projectId, messages } = scene;
    const sheet = `${SHEET.slice(0, -2)} (paper "A4"))\n`;
    // The sheet is written again on each try, because a save made before the watcher is listening
    // would never be told.
    await eventually(() => {
      writeFileSync(join(root, "amp.kicad_sch"), sheet);
      expect(messages).toContainEqual({
        kind: "file",
        projectId,
        path: "amp.kicad_sch",
        version: expect.stringMatching(/^[0-9a-f]{16}$/),
      });
    }, 500);
    await eventually(() => expect(scene.events("DesignObserved")).not.toHaveLength(0));
    // The head is the version with the A4 sheet. The file is then set back on disk, so that a read
    // without a version and one with it must give different texts.
    const commit = await hub.history(projectId).head({ kind: "projects", id: projectId });
    writeFileSync(join(root, "amp.kicad_sch"), SHEET);
    expect(String(await hub.readFile(projectId, "amp.kicad_sch"))).toBe(SHEET);
    expect(String(await hub.readFile(projectId, "amp.kicad_sch", commit))).toBe(sheet);
    await expect(hub.readFile(projectId, "../x")).rejects.toThrow("Not a file in the project: ../x");
    await expect(hub.readFile(projectId, "amp.kicad_sch", "abc")).rejects.toThrow("Invalid version ID.");
  });

  it("finds its files in a version from before they were renamed", async () => {
    const { hub, root, projectId } = await stage();
    const put = (path: string, text: string) => writeFileSync(join(root, path), text);
    // The digit fills the first group of the uuid: sheet(2) begins with 22222222. Sheets with
    // different numbers can't be taken for each other, and two with the same number can.
    const sheet = (id: number) => `(kicad_sch (uuid "${`${id}`.repeat(8)}-0000-4000-8000-000000000000"))`;
    const was = { "amp.kicad_sch": sheet(1), "in.kicad_sch": sheet(2), "amp.kicad_pcb": "(kicad_pcb)" };
    for (const [path, text] of Object.entries(was)) put(path, text);
    const { commit } = (await hub.history(projectId).capture({ kind: "projects", id: projectId }, null))!;
    for (const kind of ["pro", "sch", "pcb"])
      renameSync(join(root, `amp.kicad_${kind}`), join(root, `radio.kicad_${kind}`));
    // This one has the uuid of in.kicad_sch, but that sheet is still in its place, so the copy was
    // not renamed from it. new.kicad_sch has a uuid that the version does not know. Neither may be
    // answered with another sheet's text.
    put("copy.kicad_sch", sheet(2));
    put("new.kicad_sch", sheet(3));
    // Turns a rejection into its message, so that texts and errors can be compared in the same
    // way.
    const then = (path: string) => hub.readFile(projectId, path, commit).then(String, (error) => error.message);
    expect(await Promise.all(["radio.kicad_sch", "radio.kicad_pcb", "radio.kicad_pro"].map(then))).toEqual([
      sheet(1),
      "(kicad_pcb)",
      "{}",
    ]);
    for (const path of ["copy.kicad_sch", "new.kicad_sch"])
      expect(await then(path)).toBe(`${path} is not in that version.`);

    const alone = scratch("board alone");
    const boardAt = (name: string) => join(alone, `${name}.kicad_pcb`);
    writeFileSync(join(alone, "a.kicad_pro"), "{}");
    writeFileSync(boardAt("a"), "(kicad_pcb)");
    const second = await hub.addProject(alone);
    const first = (await hub.history(second).capture({ kind: "projects", id: second }, null))!;
    // Here the board alone is renamed, while the project file keeps its name, so the new name
    // can't be worked out from the project's. It is found as the board that took the place of the
    // missing one.
    renameSync(boardAt("a"), boardAt("b"));
    expect(String(await hub.readFile(second, "b.kicad_pcb", first.commit))).toBe("(kicad_pcb)");
  });

  it("tells what Vesk changed there through the project of a folder around it", async () => {
    const { hub, root, projectId } = await stage();
    const around = await hub.addProject(dirname(root));
    const { root: outer } = hub.state.projects[around]!;
    const changes = (id: string) => hub.state.projects[id]!.outside?.map(({ files }) => files.join()) ?? [];
    // Both projects need a recorded first state. Without it there would be nothing for the edit to
    // differ from.
    for (const id of [projectId, around]) await eventually(() => expect(hub.state.projects[id]!.tree).not.toBeNull());
    const path = relative(outer, join(root, "amp.kicad_sch"));
    const data = `${SHEET.slice(0, -2)} (paper "A4"))\n`;
    // The write is noted for the outer project, which therefore doesn't list it as found outside.
    // The inner project made no such note and has to tell it, under the path relative to its own
    // root.
    await hub.exclusive(around, () => hub.writers.noting(null, outer, () => writeFiles(outer, [{ path, data }])));
    await eventually(() => expect(changes(projectId)).toEqual(["amp.kicad_sch"]));
    await hub.exclusive(around, () => tellFound(hub, around));
    expect(changes(around)).toEqual([]);
  });

  it("tells what was saved outside as a change, also while no hub ran, but not what Vesk or KiCad wrote by itself", async () => {
    const scene = await stage();
    const { root, projectId } = scene;
    const put = (path: string, text: string) => writeFileSync(join(root, path), text);
    const look = () => scene.hub.exclusive(projectId, () => tellFound(scene.hub, projectId));
    const outside = () => scene.hub.state.projects[projectId]!.outside ?? [];
    const files = () => outside().map(({ files }) => files.join());
    const board = (plots: string, shown = "") =>
      `(kicad_pcb\n\t(layers\n\t\t(9 "F.Adhes" user${shown})\n\t)\n\t(setup\n\t\t(pcbplotparams${plots}\n\t\t)\n\t)\n)\n`;
    put("amp.kicad_pcb", board("\n\t\t\t(plotinvisibletext no)"));
    beforeFirstSave(scene.hub, projectId);
    await eventually(() => expect(scene.hub.state.projects[projectId]!.tree).not.toBeNull());
    // KiCad saves a board without a change, and completes the settings of a project that it opens.
    put("amp.kicad_pcb", board("", ' "F.Adhesive"'));
    // The added sections are empty, so they count as completed settings and not as a change of the
    // person's. A later step fills in REV, and that one is told.
    put("amp.kicad_pro", '{ "board": {}, "text_variables": {} }');
    await look();
    await scene.hub.exclusive(projectId, () =>
      scene.hub.writers.noting(null, root, () => append(root, "amp.kicad_sch")),
    );
    await look();
    expect(files()).toEqual([]);

    // To undo a change in its board editor gives the footprint's fields other ids.
    const hole = (x: number, id: string) =>
      `(kicad_pcb\n\t(footprint "H"\n\t\t(at ${x} 0)\n\t\t(property "Reference" "H3"\n\t\t\t(uuid "${id.repeat(36)}")\n\t\t)\n\t)\n)\n`;
    await scene.hub.exclusive(projectId, () =>
      scene.hub.writers.noting(null, root, () => writeFiles(root, [{ path: "amp.kicad_pcb", data: hole(1, "a") }])),
    );
    await look();
    // With x = 2 the hole has moved, so the board is told. Back at x = 1 the field's id is still
    // made of "b" where Vesk wrote "a", but an id alone is no change, and the entry goes away.
    for (const [x, told] of [
      [2, ["amp.kicad_pcb"]],
      [1, []],
    ] as const) {
      put("amp.kicad_pcb", hole(x, "b"));
      await look();
      expect(files()).toEqual(told);
    }

    const before = readFileSync(join(root, "amp.kicad_sch"), "utf8");
    put("amp.kicad_sch", SHEET);
    await eventually(() => expect(files()).toEqual(["amp.kicad_sch"]));
    put("amp.kicad_pro", '{ "board": {}, "text_variables": { "REV": "B" } }');
    await look();
    // The project file joins the entry that already has the sheet, since nothing used the design
    // between the two saves. One undo therefore takes back both.
    expect(files()).toEqual(["amp.kicad_pro,amp.kicad_sch"]);
    const [saved] = outside();
    const undone = await scene.hub.restore(projectId, saved!.before, { after: saved!.after, undo: true });
    expect(undone).toMatchObject({ ok: true, files: { length: 2 } });
    expect(readFileSync(join(root, "amp.kicad_sch"), "utf8")).toBe(before);
    await look();

    // Its agent may have written by hand just before the hub was killed.
    const turn = { threadId: scene.hub.createThread(projectId), turnId: "cut off" };
    scene.hub.commit({ type: "TurnStarted", ...turn });
    scene.hub.commit({
      type: "ToolStarted",
      threadId: turn.threadId,
      toolId: "write",
      name: "Write",
      input: {},
      doing: null,
    });
    // The hub closes with the tool started and never ended, so the log looks as it does after a
    // kill in the middle of a turn.
    await scene.hub.close();
    put("amp.kicad_sch", SHEET);
    put("amp.kicad_pro", '{ "board": {}, "libraries": {}, "text_variables": {} }');
    // The second restart finds nothing new on disk. It must leave the list as it was instead of
    // telling the same change twice.
    for (const _ of ["first", "second"]) {
      await scene.restart();
      await eventually(() => expect(scene.hub.observing.has(projectId)).toBe(true));
      await eventually(() => expect(scene.hub.observing.has(projectId)).toBe(false));
      await look();
      expect(files()).toEqual(["amp.kicad_pro,amp.kicad_sch", "amp.kicad_sch"]);
    }
    const [first, later] = outside();
    // The later entry names the chat whose tool was cut off, as it may have made the change. The
    // first was saved before that turn began, so it has no such mark.
    expect([first!.maybe, later!.maybe]).toEqual([undefined, [turn.threadId]]);
    const again = await scene.hub.restore(projectId, later!.before, { after: later!.after, undo: true });
    expect(again).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
    expect(again).not.toHaveProperty("left");

    // A hub's start parts what was saved before and after, each at its own time.
    put("amp.kicad_sch", SHEET);
    await look();
    await scene.hub.close();
    put("amp.kicad_sch", before);
    // Taken after the save and before the restart. The entry's time must not be later, which shows
    // that it is when the file was saved and not when the new hub came to look.
    const savedAt = Date.now();
    await scene.restart();
    await look();
    const [live, left] = outside().slice(-2);
    expect([left!.before, left!.at <= savedAt]).toEqual([live!.after, true]);

    // So do a request, order files and a name: whoever has used a state finds it in the list.
    const uses: (() => unknown)[] = [
      () => {
        scene.hub.commit({ type: "TurnStarted", ...turn, turnId: "idle" });
        scene.hub.commit({ type: "TurnEnded", ...turn, turnId: "idle", status: "completed" });
      },
      // Without KiCad it ends once it has read the board: what is saved while the files are made is another change.
      async () =>
        expect((await scene.hub.fab()).write(projectId, { target: "board" }, { kind: "person" })).rejects.toThrow(
          "No KiCad",
        ),
      () => scene.hub.createCheckpoint(projectId, "Sent"),
    ];
    // In each round the sheet is saved, the state is used, and then the sheet is saved back.
    // Without the use, the second save would cancel the first within one entry. With it, the first
    // entry stays and the next one begins where it ended.
    for (const [i, use] of uses.entries()) {
      put("amp.kicad_sch", `${SHEET.slice(0, -2)} (paper "A${i}"))\n`);
      await look();
      const used = outside().at(-1)!;
      await use();
      put("amp.kicad_sch", before);
      await look();
      expect(outside().slice(-2)).toEqual([used, expect.objectContaining({ before: used.after })]);
    }
    // One that is named as soon as it is saved was not looked at until then.
    put("amp.kicad_sch", `${SHEET.slice(0, -2)} (paper "A5"))\n`);
    // An entry in observing means that the save was noticed and a look is due, but has not been
    // made. The checkpoint has to record the save itself, so its commit ends one entry and begins
    // the next.
    await eventually(() => expect(scene.hub.observing.has(projectId)).toBe(true));
    const { commit } = await scene.hub.createCheckpoint(projectId, "At once");
    put("amp.kicad_sch", before);
    await look();
    expect(outside().slice(-2)).toMatchObject([{ after: commit }, { before: commit }]);
  });

  it("gets back a file that a killed hub had set aside, and tells the pages, which may have asked by then", async () => {
    const scene = await stage({ watch: false });
    const { hub, root, projectId } = scene;
    // The state of a write that was cut short: the old file is set aside, the new one is half
    // written, and nothing has the real name. Watching is off at first, so that this is in place
    // before the hub looks. The old text has to come back, not the "half".
    renameSync(join(root, "amp.kicad_sch"), join(root, ".amp.kicad_sch.vesk-old-0123abcd"));
    writeFileSync(join(root, ".amp.kicad_sch.vesk-tmp-0123abcd"), "half");
    watch(hub, projectId);
    await eventually(() => expect(readFileSync(join(root, "amp.kicad_sch"), "utf8")).toBe(SHEET));
    const told = { kind: "file", projectId, path: "amp.kicad_sch", version: expect.stringMatching(/./) };
    await eventually(() => expect(scene.messages).toContainEqual(told));
  });
});

describe("the project's section", () => {
  it("runs one job after the other, also after a failure, and projects side by side", async () => {
    const { hub, projectId } = await stage({ watch: false });
    const log: string[] = [];
    const job =
      (name: string, fail = false) =>
      async () => {
        log.push(`${name} begins`);
        await new Promise(setImmediate);
        log.push(`${name} ends`);
        if (fail) throw new Error(name);
        return name;
      };
    const results = Promise.allSettled([
      hub.exclusive(projectId, job("a", true)),
      hub.exclusive(projectId, job("b")),
      hub.exclusive("other", job("c")),
    ]);
    // Jobs do not start within the call that queues them, so nothing is logged yet.
    expect(log).toEqual([]);
    expect(await results).toMatchObject([{ reason: new Error("a") }, { value: "b" }, { value: "c" }]);
    // Job b waits for a, whose failure doesn't hold up the queue. Job c belongs to another project
    // and runs in between, as the pause in each job lets it.
    expect(log).toEqual(["a begins", "c begins", "a ends", "b begins", "c ends", "b ends"]);
  });

  it("refuses whoever comes from inside, naming who is in, and nobody else", async () => {
    const { hub, projectId } = await stage({ watch: false });
    const enter = (id = projectId) => hub.exclusive(id, async () => "done", "an edit");
    let later: Promise<string> | undefined;
    const outer = async () => {
      // Called through hub.outside, enter counts as coming from outside and waits in the queue. It
      // must not be awaited in here: it can't begin until this job ends, and this job would wait
      // for it without end. A plain enter would wait for itself in the same way, so it is refused
      // at once.
      const fromOutside = hub.outside(() => enter());
      await new Promise(setImmediate);
      await expect(enter()).rejects.toThrow("an edit can't begin inside an approval");
      expect(await enter("other")).toBe("done");
      // This call is made from a continuation that was set up inside the section but runs after it
      // has ended. Having come from there must not count any more, so it is let in.
      later = fromOutside.then(() => enter());
    };
    await hub.exclusive(projectId, outer, "an approval");
    expect(await later).toBe("done");
  });
});

it("starts timers outside the tool call that asked for them", async () => {
  const { hub, projectId } = await stage({ watch: false, heldPollMs: 1 });
  const rights: unknown[] = [];
  vi.spyOn(follow, "followBoard").mockImplementation(async () => {
    rights.push(writeCheck.getStore());
    return [];
  });
  // The mark makes the next look call followBoard, where the spy notes which write check is in
  // force.
  hub.boardTouched.add(projectId);
  // In Node a timer inherits the async context in which it was started. Unless observe leaves that
  // context, the later look would run under the check of the plan chat and be refused its writes.
  // The spy must therefore see undefined.
  writeCheck.run(
    () => {
      throw new Error("Plan chat");
    },
    () => observe(hub, projectId, 0),
  );
  await eventually(() => expect(rights).toEqual([undefined]));
});

it("finds a symbol that was just saved in KiCad into the project's own library", async () => {
  const { hub, root, projectId } = await stage({ libraryScope: "projects" });
  const put = (file: string, text: string) => writeFileSync(join(root, file), text);
  put("sym-lib-table", `(sym_lib_table (lib (name "Own")(type "KiCad")(uri "${join(root, "own.kicad_sym")}")))`);
  put("own.kicad_sym", "(kicad_symbol_lib)");
  // Takes in the library while it is still empty. The symbol is added afterwards with no further
  // refresh, so it can be found only if the hub notices the saved file by itself.
  const library = await hub.library();
  await library.refresh();
  put("own.kicad_sym", '(kicad_symbol_lib (symbol "TS100"))');
  const found = async () => (await library.search("TS100", null, 12, hub.state.projects[projectId]!.root)).symbols;
  await eventually(async () => expect(await found()).toMatchObject([{ lib: "Own", name: "TS100" }]));
});

it("records the design as found after a run of edits, not between them", async () => {
  const { hub, projectId } = await stage({ watch: false });
  const order: string[] = [];
  vi.spyOn(follow, "followBoard").mockImplementation(async () => {
    order.push("as found");
    return [];
  });
  hub.boardTouched.add(projectId);
  await hub.exclusive(projectId, async () => {
    observe(hub, projectId, 0);
    const timer = hub.observing.get(projectId);
    // The look falls due while this edit holds the section. Another timer in its place shows that
    // it was put off rather than queued, and so the second edit can get in before it.
    await eventually(() => expect(hub.observing.get(projectId)).not.toBe(timer));
  });
  await hub.exclusive(projectId, async () => order.push("second edit"));
  await eventually(() => expect(order).toEqual(["second edit", "as found"]));
});

it("takes back that no version could be recorded once one can be, though nothing changes", async () => {
  const { hub, projectId } = await stage({ watch: false });
  const threadId = hub.createThread(projectId);
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(hub.history(projectId), "capture").mockRejectedValueOnce(new Error("read-only"));
  // Does not reject although the capture fails: the error goes into historyError, where the person
  // sees it. Just the first capture is made to fail, so the retry succeeds with the design
  // unchanged.
  await snapshot(hub, threadId, null);
  expect(hub.state.projects[projectId]!.historyError).toMatchObject({ error: "read-only" });
  retryFailed(hub, projectId, 0);
  await eventually(() => expect(hub.state.projects[projectId]!.historyError).toBeNull());
});

it("changes nothing and tells nobody when an event can not be kept", async () => {
  const { hub, projectId, messages } = await stage({ watch: false });
  const { state } = hub;
  vi.spyOn(hub.opts.store, "append").mockImplementationOnce(() => {
    throw new Error("disk full");
  });
  messages.length = 0;
  expect(() => hub.removeProject(projectId)).toThrow("disk full");
  // Compared by identity, not by content: the event has to be stored before the state is replaced
  // and the messages go out. In any other order the pages would show a removal that is undone by
  // the next start.
  expect(hub.state).toBe(state);
  expect(messages).toEqual([]);
});

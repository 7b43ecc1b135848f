// While an agent works, what it runs finds no file of the project's private history, and git goes on with them all.
import { chmodSync, lstatSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { projectChain } from "@gavrovesk/hub/history";
import { expect, it } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { stage } from "../hub/stage.js";

/**
 * The gate does not look into it. Modes don't stop root, so its commands run as somebody else, who owns the project.
 */
const AS_USER =
  process.getuid?.() === 0
    ? "chown -R 4321 . && setpriv --reuid=4321 --regid=4321 --clear-groups"
    : "setpriv --no-new-privs";

it.skipIf(process.platform === "win32")(
  "keeps every version while a chat renames and removes what it finds",
  async () => {
    const rename = "grep -rl R1 . | xargs sed -i s/R1/R7/g; rm -r .g*; find . -name HEAD -delete";
    const run = `${AS_USER} sh -c '${rename}'`;
    const scene = await stage({ watch: false, script: { turns: [[{ run }, { hang: "polite" }]] } });
    const { hub, root, projectId } = scene;
    chmodSync(dirname(root), 0o755);
    const history = hub.history(projectId);
    const sheet = join(root, "amp.kicad_sch");
    const versions = new Map<string, string>();
    for (let i = 0; i < 30; i++) {
      const text = `(kicad_sch (version 20250114) (property "Reference" "R1") (uuid "${i}"))\n`;
      writeFileSync(sheet, text);
      versions.set((await history.capture(projectChain(projectId), null))!.commit, text);
    }
    // Compressed, no text shows the word; this file stands for those that hold it by chance.
    const folder = join(root, ".gavrovesk/history.git");
    writeFileSync(join(folder, "description"), "R1");
    const mode = () => lstatSync(folder).mode & 0o777;
    const usual = mode();

    const other = scratch("other");
    const otherId = await hub.addProject(other);
    const otherMode = () => lstatSync(join(other, ".gavrovesk/history.git")).mode & 0o444;

    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "Rename R1 to R7.");
    await eventually(() => expect(scene.events("ToolEnded")).toHaveLength(1), 20);
    expect(mode()).toBe(usual & 0o333);
    // also one that is made meanwhile
    await hub.history(otherId).locate();
    expect(otherMode()).toBe(0);
    hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    expect(mode()).toBe(usual);
    expect(otherMode()).not.toBe(0);
    // as a killed hub leaves it
    chmodSync(folder, usual & 0o333);
    await scene.restart();
    expect(mode()).toBe(usual);

    expect(readFileSync(sheet, "utf8")).toContain('"R7"');
    expect(readFileSync(join(folder, "description"), "utf8")).toBe("R1");
    tool("git", ["--git-dir", folder, "fsck", "--strict"]);
    for (const [commit, text] of versions) expect(String(await history.read(commit, "amp.kicad_sch"))).toBe(text);
  },
);

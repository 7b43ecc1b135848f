// A hub that is killed while it approves staged changes: whatever it had written, the changes are in the design once in
// the end, or not at all while the draft waits.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SchEditDone } from "@gavrovesk/hub/design/types";
import { Hub, type HubOptions } from "@gavrovesk/hub/hub";
import { draftFolder } from "@gavrovesk/hub/hub/drafts/folder";
import { draftEdited } from "@gavrovesk/hub/hub/drafts/record";
import { EventStore } from "@gavrovesk/hub/store";
import { expect, it } from "vitest";
import { rounds, scratch } from "../../../../testing/kicad.js";
import { stage } from "./stage.js";

const MODEL = { path: "models/new.lib", data: ".model new D" };

/** Approves, and kills itself before the n-th time that it moves, links or removes a file of the project. */
const APPROVAL = `
  import fsp from "node:fs/promises";
  import { syncBuiltinESMExports } from "node:module";
  const [home, root, threadId, killAt] = process.argv.slice(1);
  let calls = 0;
  for (const name of ["rename", "link", "rm"]) {
    const plain = fsp[name];
    fsp[name] = (...args) => {
      const ours = String(args[0]).startsWith(root) && !String(args[0]).includes(".git");
      if (ours && ++calls === Number(killAt)) process.kill(process.pid, "SIGKILL");
      return plain(...args);
    };
  }
  syncBuiltinESMExports();
  const { Hub } = await import("@gavrovesk/hub/hub");
  const { EventStore } = await import("@gavrovesk/hub/store");
  const store = new EventStore(home + "/events.sqlite");
  const hub = new Hub({ store, harnesses: [], dataDir: home, watch: false, library: false, heldPollMs: 0 });
  const { ok } = await hub.approveDraft(threadId);
  process.exitCode = ok ? calls : 255;
  await hub.close();`;

it("finishes the approval or takes it back, and never makes a change twice", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "gone.kicad_sch"), "old");
  const threadId = hub.createThread(projectId, { mode: "review" });
  const draft = (await draftFolder(hub, threadId, true))!;
  writeFileSync(join(draft.root, "amp.kicad_sch"), "staged");
  writeFileSync(join(draft.root, "amp.kicad_pro"), "staged");
  writeFileSync(join(draft.root, "new.kicad_sch"), "staged");
  const done: SchEditDone = { ok: true, files: [], summary: ["Staged"], placed: [], changes: [] };
  await draftEdited(hub, threadId, draft, { ops: [], files: [MODEL] }, done);
  await hub.close();

  const design = (root: string) =>
    Object.fromEntries(
      readdirSync(root, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !entry.parentPath.includes(".gavrovesk"))
        .map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), "utf8")]),
    );
  const before = design(scene.root);
  const after = {
    ...before,
    "amp.kicad_sch": "staged",
    "amp.kicad_pro": "staged",
    "new.kicad_sch": "staged",
    "new.lib": MODEL.data,
  };

  /** Answers the exit status, and whether the draft was open after the next start. */
  const killedAt = async (step: number): Promise<{ code: number | null; open: boolean }> => {
    const home = join(scratch("home"), "home");
    cpSync(scene.home, home, { recursive: true });
    const root = join(scratch("project"), "amp");
    cpSync(scene.root, root, { recursive: true });
    const options: HubOptions = {
      store: new EventStore(join(home, "events.sqlite")),
      harnesses: [],
      dataDir: home,
      library: false,
      prebuild3d: false,
      heldPollMs: 0,
    };
    options.store.append({ type: "ProjectMoved", projectId, root });
    const args = ["--input-type=module", "-e", APPROVAL, home, root, threadId, String(step)];
    const child = spawn(process.execPath, args, { cwd: import.meta.dirname, stdio: ["ignore", "ignore", "inherit"] });
    const [code] = await once(child, "close");

    const next = new Hub(options);
    await next.exclusive(projectId, async () => {});
    const open = next.state.threads[threadId]!.draft !== null;
    expect(design(root)).toEqual(open ? before : after);
    if (open) expect(await next.approveDraft(threadId)).toMatchObject({ ok: true });
    expect(design(root)).toEqual(after);
    const closed = next.events().filter(({ type }) => type === "DraftClosed");
    expect(closed).toMatchObject([{ outcome: "approved", files: { length: 3 } }]);
    await next.close();
    return { code, open };
  };
  const { code: calls, open } = await killedAt(0);
  expect([calls! > 5 && calls! < 255, open]).toEqual([true, false]);
  const kills = Math.min(rounds(4), calls!);
  const steps = Array.from({ length: kills }, (_, i) => 1 + Math.round((i * (calls! - 1)) / (kills - 1)));
  const runs = await Promise.all(steps.map(killedAt));
  expect(runs.map(({ code }) => code)).toEqual(steps.map(() => null));
  expect(new Set(runs.map(({ open }) => open))).toEqual(new Set([true, false]));
});

// The hub where KiCad is only a Flatpak: its sandbox has a temporary folder of its own, its libraries lie elsewhere,
// and the system's Python knows nothing of it.

import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { DEMOS, scratch } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { client } from "../server/clients.js";
import { start } from "../server/program.js";

/**
 * Resolved from this module, so it does not matter in which folder the tests are started.
 */
const fileOf = (name: string) => fileURLToPath(new URL(`../../../../testing/${name}`, import.meta.url));

it("finds parts, fills zones and reads every sheet of a version", async () => {
  const folder = scratch("flatpak");
  const hub = start(["--port", "0"], { GAVROVESK_KICAD_CLI: "" }, "spawn", [fileOf("flatpak-system"), folder]);
  // The hub prints the address to open, with the token behind the hash. The test reads both from
  // there, as the port is chosen at start.
  const { origin, hash } = new URL(await hub.line(/^open: (.*)\n/m));
  const kicad = await hub.line(/^KiCad (.*)\n/m);
  expect(kicad).toMatch(/^\d.* \(flatpak:user\)$/);
  const person = await client(origin, hash.replace("#token=", ""));
  // biome-ignore lint/suspicious/noExplicitAny: whatever the method answers
  const ask = (method: string, params: object): Promise<any> => person.ask(method, params);

  const root = join(folder, "home/board");
  // The board has to lie in the home folder of this make-believe system, where the hub and KiCad's
  // sandbox can both reach it.
  cpSync(join(DEMOS, "complex_hierarchy"), root, { recursive: true });
  const script = join(folder, "script.json");
  // One turn of two tool calls: a resistor is placed in the schematic, then a capacitor is moved
  // by 0.1 mm with its tracks left where they are.
  const place = { op: "place", lib: "Device:R", at: [50.8, 50.8] };
  const steps = [
    { tool: "sch_edit", input: { ops: [place] } },
    { tool: "pcb_edit", input: { ops: [{ op: "move", ref: "C104", by: [0.1, 0], tracks: "leave" }] } },
  ];
  writeFileSync(script, JSON.stringify({ turns: [steps] }));
  // The agent is a script run by this same Node, so its turn does the same thing each time.
  const custom = { label: "Stand-in", command: process.execPath, args: [fileOf("agents/acp.mjs"), "--script", script] };
  const { agents } = await ask("agents.add", { custom });
  const { projectId } = await ask("project.add", { root });
  // Taken before the agent edits anything, to be compared at the end with the version from before
  // its turn.
  const { rows } = await ask("review.bom", { projectId });
  expect(rows).toHaveLength(68);

  const { threadId } = await ask("thread.create", { projectId, harness: agents[0].id, mode: "direct" });
  const { turnId } = await ask("turn.send", { threadId, text: "Go on" });
  const chat = await eventually(() => {
    const found = person.state.threads[threadId]!;
    // Throwing makes `eventually` ask again, until the turn has ended.
    if (!found.items.some(({ kind }) => kind === "turn-end")) throw new Error("The agent is still at work.");
    return found;
  }, 100);
  expect(chat.items.flatMap((item) => (item.kind === "tool" ? item.state : []))).toEqual(["ok", "ok"]);
  const told = person.pushes.flatMap((push) => (push.kind === "event" ? push.event : []));
  // `parseInt` stops at the first dot, so "9.0.4 (flatpak:user)" gives 9. The two edits are told
  // in separate summaries joined by line breaks, which `.*` crosses only with the `s` flag.
  expect(told.flatMap((event) => (event.type === "DesignEdited" ? event.summary : [])).join("\n")).toMatch(
    new RegExp(`placed Device:R as R101 .*Zones refilled by KiCad ${Number.parseInt(kicad, 10)}: \\d+ zones?\\.`, "s"),
  );
  const { base } = chat.turns[turnId]!;
  expect(base).not.toBeNull();
  // The base is the state before the turn. Its bill must equal the first one, without the R101
  // placed since, which takes reading the sheets of a commit and not those in the folder.
  expect((await ask("review.bom", { projectId, commit: base })).rows).toEqual(rows);
});

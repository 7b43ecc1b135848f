// Reading a Brief whose candidates are all checked against KiCad's libraries, and changing one that is full.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore";
import { Hub } from "@gavrovesk/hub/hub";
import { EventStore } from "@gavrovesk/hub/store";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { KICADS, type Row, watchingLoop, withLongestHold } from "./bench.js";
import { beside, GIT } from "./programs.js";

const SYMBOLS = "/usr/share/kicad/symbols";

const times = (count: number, op: (i: number) => BriefOp) => Array.from({ length: count }, (_, i) => op(i));

/** Symbols from all over KiCad's libraries, each with the footprint that it names. */
function candidates(count: number): BriefOp[] {
  // Reads every library once, before anything is timed.
  const all = readdirSync(SYMBOLS)
    .filter((file) => file.endsWith(".kicad_sym"))
    .flatMap((file) => {
      const text = readFileSync(join(SYMBOLS, file), "utf8");
      // One tab before the symbol means the top level, so the units nested in a symbol don't
      // match. The lines between must begin with two tabs, which keeps a match from running on
      // into the next symbol. A symbol whose footprint is empty or has no library before a colon
      // is left out.
      const named = text.matchAll(
        /^\t\(symbol "([^"]{2,80})"(?:\n\t\t.*)*?\n\t\t\(property "Footprint" "([^":]+:[^"]+)"/gm,
      );
      // Copied, since a match keeps its whole text in memory, and the hub in this process would pay for all libraries.
      return structuredClone(
        [...named].map(([, mpn, footprint]) => ({ mpn, symbol: `${file.slice(0, -10)}:${mpn}`, footprint })),
      );
    });
  // The picks are spread evenly: with 6,000 symbols and a count of 600, every tenth is taken. The
  // functions repeat after 150, so 600 candidates give each function four.
  return times(count, (i) => ({
    op: "candidate",
    function: `f${i % 150}`,
    found: { via: "library" },
    ...all[Math.floor((i * all.length) / count)],
  }));
}

export async function rows(): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({ store, harnesses: [], kicads: KICADS, dataDir: home, watch: false, prebuild3d: false });
  try {
    mkdirSync(join(home, "project"));
    const projectId = await hub.addProject(join(home, "project"));
    const service = await hub.brief();
    // The index must be complete before the first edit, since the candidates are checked against
    // it.
    await (await hub.library()).refresh();
    // Sends the operations in order, at most 100 in one edit, and throws when one is refused, so
    // no figure is taken from a Brief that is only partly filled.
    const edit = async (ops: BriefOp[]) => {
      for (let at = 0; at < ops.length; at += 100) {
        const outcome = await service.edit(projectId, ops.slice(at, at + 100), PERSON_CONTEXT);
        if (!outcome.ok) throw new Error(outcome.errors.join("\n"));
      }
    };
    const rows: Row[] = [];
    // Adds two rows for each job: its time, and the longest hold of the event loop.
    const measure = async (...job: Parameters<typeof withLongestHold>) => rows.push(...(await withLongestHold(...job)));
    const read = () => service.read(projectId);

    const parts = candidates(600);
    // The functions come before the candidates that name them. Every sixth of the 600 parts makes
    // 100 candidates, and these 260 operations go out as three edits.
    await edit([
      ...times(150, (i) => ({ op: "function", id: `f${i}`, name: "Function" })),
      ...times(10, (i) => ({
        op: "diagram",
        id: `d${i}`,
        title: "Blocks",
        kind: "block",
        mermaid: `flowchart LR\n f${i} --> out`,
      })),
      ...parts.filter((_, i) => i % 6 === 0),
    ]);
    // The first read has no limit and only explains the second.
    await measure("brief.read, first", "100 candidates", read);
    await measure("brief.read, again", "100 candidates", read, 1000);
    // Adds the other 500, so that the Brief now holds all 600. Both reads that follow have a
    // limit.
    await edit(parts.filter((_, i) => i % 6 !== 0));
    for (const what of ["brief.read, first", "brief.read, again"]) await measure(what, "600 candidates", read, 5000);

    const text = "Keeps working from 9 to 36 V at the input, also while the motor starts";
    // 800 more operations, in eight edits, fill the Brief before the last measurement.
    await edit([
      ...times(300, () => ({ op: "requirement", text })),
      ...times(200, () => ({ op: "question", text })),
      ...times(200, () => ({ op: "decision", title: "Input", decision: text })),
      ...times(100, (i) => ({ op: "note", id: `n${i}`, title: "Input", text })),
    ]);
    const on = "a full Brief";
    // Ten operations fit into one slice, so each call of `edit` here is a single edit. The
    // requirements it changes must exist already.
    const ten = times(10, (i) => ({ op: "requirement", id: `REQ-${i + 1}`, note: "Seen" }));
    // `beside` splits the time into git's and the rest, while the loop is watched over the whole
    // of it.
    const [{ ours, theirs, runs }, hold] = await watchingLoop(on, () => beside(GIT, () => edit(ten)));
    return [
      ...rows,
      { what: "an edit of ten operations, beyond git's time", on, ours, under: 200 },
      { what: `  git's time, ${runs} runs`, on, ours: theirs },
      hold,
    ];
  } finally {
    // The hub is closed before its folder goes, since its event log lies in there.
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}

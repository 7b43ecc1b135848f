// The hub reads and folds its whole log at every start, and sends it to every client that connects. Most of a long log
// are tool calls, many of them in one chat.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { EventStore } from "@gavrovesk/hub/store";
import type { EventBody } from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import { type Row, time } from "./bench.js";

const TURNS = 2000;
const CALLS = 15;

/** 2,000 turns of one chat with 15 tool calls of two events each, and 20 events more for each turn: 100,000 in all. */
export function* longChat(): Generator<EventBody> {
  const threadId = "chat";
  // The project comes before the thread that names it. These two events are on top of the 100,000,
  // so the log holds 100,002.
  yield { type: "ProjectAdded", projectId: "project", name: "amplifier", root: "/home/ada/amplifier" };
  yield { type: "ThreadCreated", threadId, projectId: "project", title: "Layout", harness: "agent", mode: "direct" };
  for (let turn = 0; turn < TURNS; turn++) {
    const turnId = `turn-${turn}`;
    yield {
      type: "MessageAdded",
      threadId,
      messageId: `ask-${turn}`,
      role: "user",
      mode: "direct",
      text: "Route the next group.",
    };
    yield { type: "TurnStarted", threadId, turnId };
    // The tree is the one with which the turn before ended: turn 0 ends with tree-1, and turn 1
    // starts from it.
    yield { type: "TurnBaseRecorded", threadId, turnId, commit: `base-${turn}`, tree: `tree-${turn}` };
    for (let call = 0; call < CALLS; call++) {
      // Turn and call together keep the id unique in the whole log, and the end of a call finds
      // its start by it.
      const toolId = `call-${turn}-${call}`;
      const input = {
        ops: [
          {
            op: "track",
            net: "/power/VBUS",
            points: [
              [101.6, 50.8],
              [104.14, 50.8],
            ],
            layer: "F.Cu",
          },
        ],
      };
      yield { type: "ToolStarted", threadId, toolId, name: "mcp__vesk__pcb_edit", input, doing: "Routing VBUS" };
      yield { type: "ToolEnded", threadId, toolId, ok: true };
    }
    // With 13 of these, the three events before the calls and the four after them, a turn has its
    // 20 besides the 30 of its tools.
    for (let message = 0; message < 13; message++)
      yield {
        type: "MessageAdded",
        threadId,
        messageId: `say-${turn}-${message}`,
        role: "assistant",
        text: "VBUS is routed on the top layer; the return path is unbroken.",
      };
    const files = ["amplifier.kicad_pcb"];
    yield { type: "DesignEdited", projectId: "project", threadId, files, summary: ["Routed VBUS"], checked: true };
    // The step leads from the turn's base commit to its end, and its tree is the one that the next
    // turn starts from.
    const step = {
      commit: `end-${turn}`,
      parent: `base-${turn}`,
      toolId: null,
      files: [{ path: files[0]!, status: "M" as const }],
      tree: `tree-${turn + 1}`,
    };
    yield { type: "StepRecorded", threadId, step, counts: { drc: [1, 0], open: [9, 8] } };
    yield { type: "DesignObserved", projectId: "project", tree: `tree-${turn + 1}` };
    yield { type: "TurnEnded", threadId, turnId, status: "completed" };
  }
}

export function rows(): Row[] {
  const dir = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  try {
    const store = new EventStore(join(dir, "events.sqlite"));
    // Runs once, not three times, since every run adds the whole chat to the same store: three
    // would leave 300,006 events for the rows below. The time includes making the events.
    const appending = time(() => {
      for (const body of longChat()) store.append(body);
    }, 1);
    // Read only after the appending, so that the label tells the real length of the log.
    const on = `a log of ${store.lastSeq.toLocaleString("en")} events`;
    // Read once beforehand, so that the folding is timed without the reading.
    const events = store.all();
    const table = [
      { what: "append one by one", on, ours: appending },
      { what: "read the log", on, ours: time(() => store.all()) },
      { what: "fold the log", on, ours: time(() => foldAll(events)), under: 5000 },
    ];
    // Closed before the folder with the database is removed.
    store.close();
    return table;
  } finally {
    rmSync(dir, { recursive: true });
  }
}

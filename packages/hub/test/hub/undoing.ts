// What the tests of Undo share: one of KiCad's demos, and chats and a person at work on it.

import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { expect, vi } from "vitest";
import type { Step } from "../../../../testing/agents/script.mjs";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { type Stage, stage } from "./stage.js";

export const [ROOT, AMP, BOARD] = ["complex_hierarchy.kicad_sch", "ampli_ht.kicad_sch", "complex_hierarchy.kicad_pcb"];

export const TABLE = "sym-lib-table";

export const PRO = "complex_hierarchy.kicad_pro";

/** A step that changes settings. */
export const SET = { run: `sed -i 's/"track_width": 0.6,/"track_width": 0.8,/' ${PRO}` };

/** An edit that the board need not follow. */
export const wire = (y: number): SheetOp[] => [
  {
    op: "wire",
    points: [
      [12.7, y],
      [25.4, y],
    ],
  },
];

export const give = (target: string, Value = "1"): SheetOp => ({ op: "set_fields", target, fields: { Value } });

/** A part that is not in KiCad's demo. */
export const R9 = {
  op: "place",
  lib: "Device:R",
  at: [50.8, 50.8],
  ref: "R9",
  value: "1K",
  footprint: "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal",
} satisfies SheetOp;

export const text = ({ root }: Stage, file: string) => readFileSync(join(root, file), "utf8");

/** What the person does in KiCad or an editor. */
export const save = (scene: Stage, file: string) => writeFileSync(join(scene.root, file), `${text(scene, file)}\n`);

/** A change by hand that can't be told apart from others in its file. */
export const draw = (scene: Stage, file: string) =>
  writeFileSync(join(scene.root, file), text(scene, file).replace(/\)\s*$/, '\t(text "Here")\n)\n'));

/** Saves after the next change by a tool has begun, and before it reads the design. */
export const saveMeanwhile = (scene: Stage, file: string) =>
  vi.spyOn(scene.hub, "openInKicad").mockImplementationOnce(async () => {
    draw(scene, file);
    return [];
  });

/** Saves a part's value and the root sheet once the next change has written the file, and before that is recorded. */
export function saveAtOnce(scene: Stage, file: string, ref: string, value: string) {
  const start = text(scene, file);
  const history = scene.hub.history(scene.projectId);
  const capture = history.capture.bind(history);
  const recording = vi.spyOn(history, "capture").mockImplementation(async (...args) => {
    if (text(scene, file) !== start) {
      recording.mockRestore();
      writeFileSync(join(scene.root, file), withValue(text(scene, file), ref, value));
      draw(scene, ROOT);
    }
    return capture(...args);
  });
}

export const withValue = (sheet: string, ref: string, value: string) =>
  sheet.replace(new RegExp(`("Reference" "${ref}".*?"Value" )"[^"]*"`, "s"), `$1"${value}"`);

export const files = ({ root }: Stage) =>
  Object.fromEntries(
    readdirSync(root, { withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.name.endsWith(".kicad_prl"))
      .map(({ name }) => [name, readFileSync(join(root, name), "utf8")]),
  );

/** A chat whose agent does these steps of its own, and then waits. */
export async function working(scene: Stage, title: string, ...steps: Step[]) {
  scene.play({ turns: [[...steps, { hang: "polite" }]] });
  const threadId = scene.hub.createThread(scene.projectId, { title });
  await scene.hub.send(threadId, "Go.");
  // The next chat's agent gets another script.
  await eventually(() => expect(scene.thread(threadId).sessionId).not.toBeNull(), 20);
  const calls = () => scene.thread(threadId).items.filter((item) => item.kind === "tool" && item.state !== "running");
  await eventually(() => expect(calls()).toHaveLength(steps.length), 20);
  const stop = async () => {
    scene.hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    const { turns } = scene.thread(threadId);
    const [[turnId, { base, steps }]] = Object.entries(turns) as [[string, (typeof turns)[string]]];
    return { threadId, turnId, to: base!, after: steps.at(-1)! };
  };
  // With the tools that its agent has for sheets and the board.
  const edit = async (sheet: string | null, ...ops: SheetOp[]) =>
    expect(await scene.hub.editSchematic(scene.projectId, { threadId, sheet, ops })).toMatchObject({ ok: true });
  const draw = async (...ops: object[]) =>
    expect(await scene.hub.editPcb(scene.projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  return { threadId, edit, draw, stop };
}

export const demo = async (name = "complex_hierarchy") =>
  stage({ watch: false, design: join(DEMOS, name), kicads: KICADS });

/** The copper that KiCad fills in, which it makes anew. */
export const FILLS = /\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g;

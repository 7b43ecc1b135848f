/*
 * Cuts a window out of a board and runs KiCad's own DRC on the piece, to prove that a custom rule
 * naming a group still applies there. The excerpt is written with a project and a rule file of the
 * same base name before the check runs.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { runDrcCheck } from "@gavrovesk/hub/kicad/checks";
import { BoardFile } from "@gavrovesk/kicad/board";
import { excerptOf } from "@gavrovesk/kicad/excerpt";
import { expect, it } from "vitest";
import { emptyBoard, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

it("an excerpt of a board keeps the groups by which custom rules go", async () => {
  const root = scratch("excerpt");
  const id = (n: number) => `00000000-0000-4000-8000-00000000000${n}`;
  const track = (n: number, x: number) =>
    `(segment (start ${x} 5) (end ${x + 5} 5) (width 0.2) (layer "F.Cu") (uuid "${id(n)}"))`;
  const group = (name: string, own: number, ...members: number[]) =>
    `(group "${name}" (uuid "${id(own)}") (members ${members.map((n) => `"${id(n)}"`).join(" ")}))`;
  // Track 1 lies inside the window of 0 to 20 and track 2, at 80, outside it. "power" holds both
  // and has to survive, while "far" holds only track 2 and has to go.
  const items = [track(1, 5), track(2, 80), group("outer", 3, 4), group("power", 4, 1, 2), group("far", 5, 2)];
  const whole = emptyBoard(2, []).replace(/\)\s*$/, `${items.join("\n")}\n)\n`);
  const part = excerptOf(new BoardFile("a.kicad_pcb", whole), [{ x1: 0, y1: 0, x2: 20, y2: 20 }]);
  expect(part).not.toContain('"far"');
  const rule = `(rule wide (condition "A.memberOfGroup('power')") (constraint track_width (min 1mm)))`;
  for (const [end, text] of Object.entries({ pcb: part, pro: "{}", dru: `(version 1)\n${rule}\n` }))
    writeFileSync(join(root, `a.kicad_${end}`), text);
  const { findings, problems } = await runDrcCheck(root, { pro: "a.kicad_pro", sch: null, pcb: "a.kicad_pcb" }, KICAD);
  expect(problems).toEqual([]);
  // The track is 0.2 mm wide and the rule asks for 1 mm, so the one finding shows that it is still
  // a member of "power".
  expect(findings.filter(({ type }) => type === "track_width")).toHaveLength(1);
});

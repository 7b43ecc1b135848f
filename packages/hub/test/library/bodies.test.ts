import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { boardBodies } from "@gavrovesk/hub/library/bodies";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

test("a part has a body on the board if one of the models that its footprint names is there", async () => {
  const root = scratch("bodies");
  mkdirSync(join(root, "3d"));
  writeFileSync(join(root, "3d/own.step"), "");
  const own = (name: string) => `\${KIPRJMOD}/3d/${name}.step`;
  const kicads = `\${KICAD9_3DMODEL_DIR}/a.step`;
  const part = (path: string, ...models: string[]) =>
    `(footprint "L:R" (layer "F.Cu") (at 0 0) ${path && `(path "/${path}")`} ${models.map((file) => `(model "${file}")`).join(" ")})`;
  const parts = [
    part("a", kicads, own("own")),
    part("b", "kicad-embed://b.step"),
    part("c", kicads),
    part("d", own("none")),
    part("e"),
    part("f"),
    part("", own("none")),
  ];
  writeFileSync(
    join(root, "a.kicad_pcb"),
    `(kicad_pcb (version 20241229) (layers (0 "F.Cu" signal)) ${parts.join(" ")})`,
  );
  const variables = new Map([
    ["KIPRJMOD", root],
    ["KICAD9_3DMODEL_DIR", join(root, "not-installed")],
  ]);
  expect(await boardBodies({ root, file: "a.kicad_pcb" }, variables)).toEqual({ missing: 1, unknown: 1, none: 2 });
});

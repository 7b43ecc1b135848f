// The compiler judges these: a line that is marked as an error and is none fails the build.

import type { ProjectMethods } from "@gavrovesk/protocol/wire/projects";
import { expectTypeOf, test } from "vitest";
import type { HandlersOf } from "../src/handlers/params.js";

type Add = HandlersOf<ProjectMethods>["project.add"];

test("a handler must answer what the wire declares, and can't rely on what was sent", () => {
  const handler = (add: Add) => add;
  handler(async () => ({ projectId: "p", designs: 1 }));
  // @ts-expect-error: a field of another name
  handler(async () => ({ id: "p", designs: 1 }));
  // @ts-expect-error: a field of another type
  handler(() => ({ projectId: "p", designs: "1" }));
  expectTypeOf<Parameters<Add>[0]>().toEqualTypeOf<{ readonly root?: unknown }>();
});

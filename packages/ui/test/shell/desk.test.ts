import { expect, test } from "vitest";
import { Desk } from "../../src/desk/desk.js";

test("a text that isn't saved holds back the action that uses it, and no other, whether or not its field shows", async () => {
  const desk = new Desk();
  const queue = desk.queue("fab");
  const run = (label: string) => queue.run(label, () => {});
  const field = { view: "panel", work: "fab", action: "Building", reason: "Rows: “x” is not a number" };
  const before = run("Building");
  desk.keep("rows", "x", true, field);
  expect([await before, await run("Writing"), await run("Building")]).toEqual([true, true, false]);
  expect(queue.state.error).toBe(field.reason);

  // Its tab is closed, and is there again with the field or without it.
  const closes = [desk.show("panel", null), desk.show("rows", null)];
  desk.dropMissing("panel");
  for (const close of closes) close();
  desk.dropMissing("panel");
  expect(await run("Building")).toBe(false);
  desk.show("panel", null);
  desk.dropMissing("panel");
  expect([queue.state.error, desk.hasUnsent(), await run("Building")]).toEqual([null, false, true]);
});

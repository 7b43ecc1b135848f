/*
 * Checks the lists that decide which methods a paired device may call and which names the usage
 * counter takes.
 */
import { deviceAllowed, hostAction, METHOD_ACCESS } from "@gavrovesk/protocol/access";
import { usageCounter } from "@gavrovesk/protocol/usage";
import { expect, test } from "vitest";

test("paired devices may call what their access allows", () => {
  const methods = [
    "turn.send",
    "em.install",
    "system.act",
    "kikit.install",
    "project.pick",
    "devices.pair",
    "constructor",
  ];
  expect(methods.filter((method) => deviceAllowed(method))).toEqual(["turn.send", "em.install"]);
  // Wider access adds system.act and kikit.install, the third and fourth names; the rest, among
  // them the inherited name "constructor", stay refused.
  expect(methods.filter((method) => deviceAllowed(method, "everything"))).toEqual(methods.slice(0, 4));
  for (const action of ["sign-in", ["sign-in"]]) expect(hostAction("system.act", { action })).toBe(true);
  expect([hostAction("system.act", null), hostAction("system.act", { action: "install" })]).toEqual([false, false]);
});

test("only known names are counted", () => {
  // The 40-character tool is in the known set and is still refused below, so being known is not
  // enough. Real method names make "failed.turn.send" count and "failed.turn" not.
  const known = {
    tools: new Set(["part_get", "x".repeat(40)]),
    methods: new Set(Object.keys(METHOD_ACCESS)),
    agents: new Set(["coder"]),
  };
  const counted = ["turns", "rf.feed", "stage.fab", "tool.part_get", "failed.turn.send", "agent.coder", "agent.custom"];
  const others = [
    "Turns",
    "stage.Fab",
    "failed.turn",
    "agent.mine",
    "net.GND",
    "constructor",
    `tool.${"x".repeat(40)}`,
  ];
  expect([...counted, ...others].filter((name) => usageCounter(name, known))).toEqual(counted);
});

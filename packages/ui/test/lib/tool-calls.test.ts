/*
 * Checks the one-line summary of an agent's tool calls. A call may be known by its tool name, its
 * title or its input, such as a command or a path, and the eight calls make counts that add up to
 * eight.
 */
import { expect, test } from "vitest";
import { toolSummary } from "../../src/lib/tool-calls.js";

test("calls are counted by what they do, however their program titles them", () => {
  const calls = [
    { name: "Bash", input: { command: "ls" } },
    { name: "cat edits.txt", input: { command: "cat edits.txt" } },
    { name: "Creating /home/agents/a.md", input: { path: "/home/agents/a.md" } },
    { name: "Writing to a.md", input: null },
    { name: "vesk_sch_edit", input: null },
    { name: "vesk_sim_model_add", input: null },
    { name: "vesk_pcb_edit", input: null, idle: true as const },
    { name: "vesk_zap", input: null },
  ];
  expect(toolSummary(calls)).toBe("Ran 2 commands, Edited 2 files, 2 design changes, 1 Gavro Vesk query, 1 other tool");
});

/*
 * Drives the progress reports of tool calls with fake timers, so that each falls at a known time.
 * Both tests collect what is sent in a list and compare the whole of it at the end, which also
 * catches a report too many.
 */
import { progressLine, tellAgent, withPulse } from "@gavrovesk/hub/mcp/progress";
import type { ToolContext } from "@gavrovesk/hub/mcp/registry";
import type { ServerContext } from "@modelcontextprotocol/server";
import { expect, onTestFinished, test, vi } from "vitest";

test("a long call shows that it runs, with figures that only grow, until it has answered", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const told: number[] = [];
  const notify = async ({ params }: { params: { progress: number } }) => void told.push(params.progress);
  const request = { mcpReq: { _meta: { progressToken: 1 }, notify } } as unknown as ServerContext;
  await withPulse(request, async () => {
    await vi.advanceTimersByTimeAsync(30_000);
    tellAgent(request, { progress: 50, total: 100 });
    await vi.advanceTimersByTimeAsync(30_000);
  });
  await vi.advanceTimersByTimeAsync(60_000);
  // The pulse after the agent's own 50 adds 0.001, so the figure still grows. The last 60 s add
  // nothing.
  expect(told).toEqual([0, 50, 50.001]);
});

test("a line that changes often is told once a second, with the latest, and is not brought back after the call", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const told: (string | null)[] = [];
  const hub = { toolProgress: (_thread: string, _tool: string, text: string | null) => told.push(text) };
  const chat = { hub, threadId: "t" } as unknown as ToolContext;
  const { tell, end } = progressLine("pcb_edit", "Routing A", chat, { mcpReq: {} } as ServerContext, 1000);
  // The calls come at 0, 100, … 2400 ms. “0” goes out at once, “9” is the latest at 1000 ms and
  // “19” at 2000; “DRC” comes at 2500 and waits until 3000.
  for (let made = 0; made < 25; made++) {
    tell(`${made}`);
    await vi.advanceTimersByTimeAsync(100);
  }
  tell("DRC");
  await vi.advanceTimersByTimeAsync(1000);
  tell("late");
  end();
  await vi.advanceTimersByTimeAsync(5000);
  expect(told).toEqual(["Routing A: 0", "Routing A: 9", "Routing A: 19", "Routing A: DRC", null]);
});

import { tellAgent, withPulse } from "@gavrovesk/hub/mcp/progress";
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
  expect(told).toEqual([0, 50, 50.001]);
});

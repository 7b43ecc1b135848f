// A solve takes minutes, and an agent gives up on a call after one. So a tool waits a while, then lets the work go on
// in the hub; the same call again joins it, or finds its result kept.

import type { DesignTool } from "@gavrovesk/protocol/progress";
import { lowerFirst } from "@gavrovesk/protocol/text";
import type { OfBoard } from "@gavrovesk/protocol/wire/runs";
import type { CallToolResult, ServerContext } from "@modelcontextprotocol/server";
import { patienceMs } from "../../em/check.js";
import type { EmService } from "../../em/service.js";
import { EmMissing } from "../../em/solver.js";
import { RunInTheWay } from "../../sim/runs.js";
import { within } from "../../within.js";
import { fail, inTheWay, text } from "../answers.js";
import { projectOf } from "../design.js";
import { progressLine } from "../progress.js";
import type { ToolContext } from "../registry.js";

export interface LongTool {
  name: DesignTool;
  /** What its progress line begins with. */
  title: string;
  /** What is said to be running, and how that sentence goes on. */
  what: string;
  more?: string;
}

export interface LongCall {
  em: EmService;
  projectId: string;
  tell(stage: string): void;
  /** Tells the stages of the project's check from now on. */
  follow(): void;
  /** The job's result in words, or that it goes on. `stale`: it is of the board as it was before a change. */
  answer<Result extends OfBoard>(
    job: Promise<Result>,
    describe: (result: Result, stale: boolean) => string | Promise<string>,
  ): Promise<CallToolResult>;
}

/** A call that was told to come again gets what it waits for. */
export const CLAIMS = { claims: true } as const;

const INSTALL_HINT = "Ask the person to install EMerge from Simulate (Install EMerge); then call again.";

export async function longCall(
  tool: LongTool,
  chat: ToolContext,
  request: ServerContext,
  run: (call: LongCall) => Promise<CallToolResult>,
): Promise<CallToolResult> {
  const { projectId } = projectOf(chat);
  const em = await chat.hub.em();
  const stages = progressLine(tool.name, tool.title, chat, request);
  let unfollow = () => {};
  const call: LongCall = {
    em,
    projectId,
    tell: stages.tell,
    follow() {
      unfollow = em.follow(projectId, (stage) => stages.tell(stage));
    },
    async answer(job, describe) {
      const done = await within(job, patienceMs());
      if (done) return text(await describe(done, !(await em.current(projectId, done))));
      em.leave(projectId);
      return text(goesOn(tool, em, projectId));
    },
  };
  try {
    return await run(call);
  } catch (error) {
    if (error instanceof EmMissing && error.status.state === "missing") return fail(`${error.message} ${INSTALL_HINT}`);
    if (error instanceof RunInTheWay) return inTheWay(error, "in Simulate › RF");
    throw error;
  } finally {
    unfollow();
    stages.end();
  }
}

const goesOn = ({ name, what, more = "" }: LongTool, em: EmService, projectId: string): string =>
  `${what} ${stateOf(em, projectId)}${more}. Call ${name} again with the same arguments to wait for it.`;

/** Of a result that is asked for while a check goes on that will bring it. */
export const stillSolved = (em: EmService, projectId: string): string =>
  `a check of it ${stateOf(em, projectId)}. Make the call that began it again, with the same arguments, to wait for it.`;

/** How far the project's check is: "is running (90 s so far) and goes on in Vesk". */
export function stateOf(em: EmService, projectId: string): string {
  const [since, waiting, run] = [
    em.running(projectId)?.since ?? null,
    em.waiting(projectId),
    em.progress(projectId)[0],
  ];
  const step = waiting === null ? run?.steps.find(({ state }) => state === "active") : undefined;
  const words = [
    since !== null && `${Math.round((Date.now() - since) / 1000)} s so far`,
    step && `${step.label.toLowerCase()}${step.detail ? `: ${step.detail}` : ""}`,
    run?.eta !== undefined && `about ${Math.max(1, Math.round(run.eta / 60))} min left`,
  ].filter((each) => each);
  const soFar = words.length > 0 ? ` (${words.join("; ")})` : "";
  return `is ${waiting === null ? "running" : lowerFirst(waiting)}${soFar} and goes on in Vesk`;
}

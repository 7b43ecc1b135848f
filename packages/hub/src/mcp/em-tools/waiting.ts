// A solve takes minutes, and an agent gives up on a call after one. So a tool waits a while, then lets the work go on in
// the hub; the same call again joins it, or finds its result kept.

import type { CallToolResult, ServerContext } from "@modelcontextprotocol/server";
import type { EmService } from "../../em/service.js";
import { EmMissing } from "../../em/solver.js";
import { fail, text } from "../answers.js";
import { projectOf } from "../design.js";
import type { ToolContext } from "../registry.js";

export interface LongTool {
  name: string;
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
  /** The job's result in words, or that it goes on. */
  answer<Result>(job: Promise<Result>, describe: (result: Result) => string | Promise<string>): Promise<CallToolResult>;
}

const INSTALL_HINT = "Ask the person to install EMerge from Simulate (Install EMerge); then call again.";
const WAIT_MS = 50_000;

export async function longCall(
  tool: LongTool,
  chat: ToolContext,
  request: ServerContext,
  run: (call: LongCall) => Promise<CallToolResult>,
): Promise<CallToolResult> {
  const { projectId } = projectOf(chat);
  const em = await chat.hub.em();
  const stages = teller(tool, chat, request);
  let unfollow = () => {};
  const call: LongCall = {
    em,
    projectId,
    tell: stages.tell,
    follow() {
      unfollow = em.follow(projectId, stages.tell);
    },
    async answer(job, describe) {
      const done = await within(job, Number(process.env.GAVROVESK_EM_WAIT_MS) || WAIT_MS);
      return text(done ? await describe(done.result) : goesOn(tool, em.runningSince(projectId)));
    },
  };
  try {
    return await run(call);
  } catch (error) {
    if (error instanceof EmMissing) return fail(`${error.message} ${INSTALL_HINT}`);
    throw error;
  } finally {
    unfollow();
    stages.end();
  }
}

/** Tells stages to the chat, and to the agent if it asked for progress. */
function teller({ name, title }: LongTool, { hub, threadId }: ToolContext, { mcpReq }: ServerContext) {
  const progressToken = mcpReq._meta?.progressToken;
  let told = 0;
  let ended = false;
  return {
    tell(message: string): void {
      // A job that goes on after the call must not bring the chat's line back.
      if (ended) return;
      hub.toolProgress(threadId, name, `${title}: ${message}`);
      if (progressToken === undefined) return;
      const params = { progressToken, progress: told++, message };
      // The agent may have hung up.
      mcpReq.notify({ method: "notifications/progress", params }).catch(() => {});
    },
    end(): void {
      ended = true;
      hub.toolProgress(threadId, name, null);
    },
  };
}

/** Null when the time has passed first; a later failure of the job then goes to nobody. */
function within<Result>(job: Promise<Result>, ms: number): Promise<{ result: Result } | null> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(null), ms).unref();
    job.then((result) => resolve({ result }), reject).finally(() => clearTimeout(timer));
  });
}

function goesOn({ name, what, more = "" }: LongTool, since: number | null): string {
  const soFar = since === null ? "" : ` (${Math.round((Date.now() - since) / 1000)} s so far)`;
  return `${what} is running${soFar} and goes on in Vesk${more}. Call ${name} again with the same arguments to wait for it.`;
}

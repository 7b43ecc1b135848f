// How every design tool is registered: each call runs as its chat, whose mode decides what it may write, and is
// counted.

import { toAgent } from "@gavrovesk/protocol/advice";
import { type FailureCode, failureCode } from "@gavrovesk/protocol/failure";
import { lookalikeNets, withPlainNets } from "@gavrovesk/protocol/kicad/nets";
import type { DesignTool } from "@gavrovesk/protocol/progress";
import type { CallToolResult, McpServer, ServerContext } from "@modelcontextprotocol/server";
import type { z } from "zod";
import { refusalOf } from "../hub/core.js";
import { draftReads, savedSince } from "../hub/drafts/folder.js";
import type { Hub } from "../hub.js";
import { fail } from "./answers.js";
import { netlistOrNone } from "./design.js";
import { asListed, strangeText } from "./listed.js";
import { ON_DEMAND, TOOL_NAMES } from "./names.js";
import { withPulse } from "./progress.js";

/** Whose tools these are. What may change (project, mode, draft) is looked up at each call, never at registration. */
export interface ToolContext {
  hub: Hub;
  threadId: string;
}

/** The hints of a tool that only reads, of one that writes, and of one whose writes may lose something. */
export const READS = { readOnlyHint: true, openWorldHint: false } as const;
export const WRITES = { readOnlyHint: false, destructiveHint: false, openWorldHint: false } as const;
export const DESTROYS = { readOnlyHint: false, destructiveHint: true, openWorldHint: false } as const;

export interface ToolConfig<Input extends z.ZodObject> {
  title: string;
  description: string;
  inputSchema: Input;
  annotations: { readOnlyHint: boolean; destructiveHint?: boolean; openWorldHint: boolean };
}

/** Registers one tool on a chat's server. */
export type Registration = (server: McpServer, chat: ToolContext) => void;

/** A tool, defined once for all chats. */
export const tool =
  <Input extends z.ZodObject>(
    name: DesignTool,
    config: ToolConfig<Input>,
    run: (
      chat: ToolContext,
      input: z.output<Input>,
      request: ServerContext,
    ) => CallToolResult | Promise<CallToolResult>,
  ): Registration =>
  (server, chat) => {
    server.registerTool<z.ZodObject, z.ZodObject>(name, config, (input, request) =>
      run(chat, input as z.output<Input>, request),
    );
  };

type Register<Schema> = (
  name: string,
  config: { inputSchema: Schema; _meta?: Record<string, unknown> },
  run: (input: unknown, request: ServerContext) => unknown,
) => unknown;

/** What an agent does about a failure, by its code. */
const CALLS: Partial<Record<FailureCode, string>> = {
  "no-stackup": "pcb_edit stackup {count}",
  unrouted: "pcb_edit route_step",
};

/** The server itself, but for its `registerTool`. */
export function asChat(server: McpServer, { hub, threadId }: ToolContext): McpServer {
  const register = server.registerTool.bind(server) as Register<object>;
  const registerTool: Register<z.ZodType> = (name, config, run) => {
    TOOL_NAMES.add(name);
    const meta = ON_DEMAND.has(name) ? hub.onDemand(threadId) : null;
    const listed = { ...config, inputSchema: asListed(config.inputSchema), ...(meta && { _meta: meta }) };
    const answered = async (input: unknown, request: ServerContext): Promise<CallToolResult> => {
      try {
        return (await withPulse(request, () => hub.asChat(threadId, () => run(input, request)))) as CallToolResult;
      } catch (error) {
        const code = failureCode(error);
        return fail(toAgent({ text: refusalOf(name, error), call: code && CALLS[code] }));
      }
    };
    return register(name, listed, async (input, request) => {
      hub.usage().count(`tool.${name}`);
      const reads = { draft: false };
      const answer = await draftReads.run(reads, () => answered(input, request));
      const strange = strangeText(input);
      if (strange) answer.content.push({ type: "text", text: strange });
      const unseen = reads.draft ? await unseenText(hub, threadId) : "";
      if (unseen) answer.content.push({ type: "text", text: unseen });
      const kept = answer.content.some((part) => part.type === "text" && part.text.includes("{slash}"))
        ? // A design that can't be read names no other net.
          lookalikeNets((await netlistOrNone({ hub, threadId }).catch(() => null))?.nets ?? [])
        : [];
      const content = answer.content.map((part) =>
        part.type === "text" ? { ...part, text: withPlainNets(part.text, kept) } : part,
      );
      return { ...answer, content };
    });
  };
  return Object.create(server, { registerTool: { value: registerTool } });
}

/** What an answer from the chat's pending changes leaves out: nobody would look for it in "DRC: 0 errors". */
async function unseenText(hub: Hub, threadId: string): Promise<string> {
  const saved = await savedSince(hub, threadId).catch(() => []); // the change may just have gone in
  if (saved.length === 0) return "";
  const files = saved.map(({ file, at }) => `${file} (${at ? clockTime(at) : "deleted"})`).join(", ");
  return `This answer includes your pending changes, but not what was saved in the design since they began: ${files}. What depends on that has to wait until they are in.`;
}

const clockTime = (at: Date): string => at.toTimeString().slice(0, 5);

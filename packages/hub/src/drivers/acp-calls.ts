// The tool calls of an Agent Client Protocol program. A call is told in pieces: its updates and its request for
// permission need only say what is new. The protocol has no field for a tool's name, so each program marks the calls of
// our design tools in its own way (seen in codex-acp 2.13, Gemini CLI 0.72, Copilot 1.0 and OpenCode 1.19).

import { filled, isText, type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import { unique } from "@gavrovesk/protocol/lists";
import { notDoneReason } from "./reason.js";
import type { DriverEvent, GateCall } from "./types.js";

interface OpenCall {
  /** All that was said of it so far. */
  fields: Json;
  /** The design tool that it calls. */
  own: string | undefined;
  started: boolean;
}

export class AcpCalls {
  /** The program announces a call while the model still writes its input: it starts when it is no longer pending. */
  announcesEarly = false;
  private readonly open = new Map<string, OpenCall>();

  begin(update: Json): DriverEvent[] {
    const { toolCallId } = update;
    if (isText(toolCallId) && !this.open.has(toolCallId))
      this.open.set(toolCallId, { fields: {}, own: designToolOf(update), started: false });
    return this.update(update);
  }

  update(update: Json): DriverEvent[] {
    const { toolCallId: toolId, status } = update;
    const call = isText(toolId) && this.open.get(toolId);
    if (!call) return [];
    call.fields = merged(call.fields, update);
    const events: DriverEvent[] = [];
    if (!call.started && !(this.announcesEarly && call.fields.status === "pending")) {
      call.started = true;
      const { own } = call;
      const told = described(call.fields);
      const { tool: name, input } = told;
      events.push({
        type: "tool.start",
        toolId,
        ...(own ? { name: `vesk_${own}`, input } : { name, input, call: told }),
      });
    }
    if (status !== "completed" && status !== "failed") return events;
    this.open.delete(toolId);
    const reason = status === "failed" ? failureOf(update) : null;
    return [...events, { type: "tool.end", toolId, ok: status === "completed", ...(reason !== null && { reason }) }];
  }

  /**
   * What the gate is to judge of a request for permission. A design tool is judged like any other server's, and passes
   * by its input: its name here can be the model's own words.
   */
  toJudge(request: Json): GateCall {
    return described(merged(this.open.get(String(request.toolCallId))?.fields ?? {}, request));
  }

  clear(): void {
    this.open.clear();
  }
}

const merged = (known: Json, news: Json): Json => ({
  ...known,
  ...Object.fromEntries(Object.entries(news).filter(([, value]) => value !== null)),
});

/** Codex gives the call of any MCP server's tool the kind of a shell command, and wraps its input. */
const wrappedCall = ({ _meta, rawInput }: Json): Json | undefined =>
  recordOf(_meta).is_mcp_tool_call === true ? recordOf(rawInput) : undefined;

function described(fields: Json): GateCall {
  const { title, kind, rawInput, locations, content } = fields;
  const wrapped = wrappedCall(fields);
  // Where a patch moves a file to, Codex says only in the diff.
  const places = [...listOf(locations), ...listOf(content)].map(recordOf);
  const callId = filled(fields.toolCallId);
  return {
    ...(callId !== undefined && { callId }),
    tool: filled(title) ?? filled(kind) ?? "tool",
    kind: wrapped ? "other" : (filled(kind) ?? null),
    input: (wrapped ? wrapped.arguments : rawInput) ?? null,
    paths: unique(places.map(({ path }) => path).filter(isText)),
  };
}

function designToolOf(fields: Json): string | undefined {
  const wrapped = wrappedCall(fields);
  if (wrapped) return wrapped.server === "vesk" ? filled(wrapped.tool) : undefined;
  if (fields.kind === "execute") return undefined;
  // Gemini CLI has the name in the call's id, Copilot and OpenCode as its title.
  return (/^mcp_vesk_([a-z_]+?)__/.exec(String(fields.toolCallId)) ??
    /^vesk[-_]([a-z_]+)$/.exec(String(fields.title)))?.[1];
}

function failureOf({ content, rawOutput }: Json): string | null {
  const { result, error, message } = recordOf(rawOutput);
  return notDoneReason([content, result, recordOf(error).message, message]);
}

// Why a tool call failed, in one line for the chat, from whatever content the agent program gave with the failure.

import { isRecord } from "@gavrovesk/protocol/json";

const MAX_REASON = 140;

export function notDoneReason(content: unknown): string | null {
  const line = unwrapped(textOf(content))
    .split(/[\r\n]+/)
    .find((text) => text.trim() !== "");
  if (line === undefined) return null;
  const reason = line
    .trim()
    .replace(/^(?:PreToolUse:\w+ hook error|MCP server 'vesk'):\s*/, "")
    .replace(/^Not done:\s*/, "");
  if (reason.length <= MAX_REASON) return reason || null;
  return `${reason.slice(0, MAX_REASON - 1).trimEnd()}…`;
}

/** Gemini CLI quotes the whole call, and the tool's answer as JSON. */
function unwrapped(text: string): string {
  const answer = /^MCP tool '.* with response: .*?"text":("(?:[^"\\]|\\.)*")/.exec(text)?.[1];
  try {
    return answer === undefined ? text : JSON.parse(answer);
  } catch {
    return text; // not JSON after all
  }
}

function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (Array.isArray(content)) return content.map(textOf).find((text) => text.trim() !== "") ?? "";
  if (!isRecord(content)) return "";
  return typeof content.text === "string" ? content.text : textOf(content.content);
}

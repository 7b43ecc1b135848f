// What a design tool answers its agent: plain text, a failure that says what was not done and why, or a picture.

import type { CallToolResult } from "@modelcontextprotocol/server";
import type { RunInTheWay } from "../sim/runs.js";

export const text = (words: string): CallToolResult => ({ content: [{ type: "text", text: words }] });

/** The lines that say something, each on its own. */
export const lines = (all: readonly string[]): string => all.filter((line) => line !== "").join("\n");

export const bullets = (texts: readonly string[]): string[] => texts.map((text) => `- ${text}`);

export const warningLines = (warnings: readonly string[]): string[] => warnings.map((text) => `Warning: ${text}`);

export const fail = (reason: string): CallToolResult => ({ ...text(reason), isError: true });

/** `where` the person finds the Stop button. */
export const inTheWay = ({ running }: RunInTheWay, where: string): CallToolResult =>
  fail(
    `${running}. No tool stops it: wait for it with the call that started it, or ask the person to press Stop (${where}).`,
  );

export const picture = (caption: string, png: Uint8Array): CallToolResult => ({
  content: [
    { type: "text", text: caption },
    { type: "image", data: Buffer.from(png).toString("base64"), mimeType: "image/png" },
  ],
});

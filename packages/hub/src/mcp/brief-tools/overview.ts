// What other tools say of the Brief.

import { normMpn } from "@gavrovesk/protocol/brief";
import { projectOf } from "../design.js";
import type { ToolContext } from "../registry.js";

/** For the design's overview. */
export async function briefLine(chat: ToolContext): Promise<string> {
  const service = await chat.hub.brief();
  return `${await service.line(projectOf(chat).projectId)} Read it with brief_get.`;
}

/**
 * Names the candidates that a datasheet, asked for by this part number or link, belongs to; empty when there are none.
 */
export async function briefMatches(chat: ToolContext, mpn = "", source = ""): Promise<string> {
  const { brief } = await (await chat.hub.brief()).peek(projectOf(chat).projectId);
  const matches = brief.candidates
    .filter((part) => normMpn(part.mpn) === normMpn(mpn) || part.datasheet === source.trim())
    .map((part) => `${part.id} (${part.mpn})`);
  return matches.length > 0 ? `Matches ${matches.join(", ")}.` : "";
}

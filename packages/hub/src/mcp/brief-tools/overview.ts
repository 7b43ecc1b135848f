// What the design's overview says of the Brief.

import type { ToolContext } from "../registry.js";

/** Its last line; empty while there is no Brief service. */
export async function briefLine(_chat: ToolContext): Promise<string> {
  return "";
}

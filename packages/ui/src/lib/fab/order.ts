// What the screens say of order files.

import type { OrderFilesResult } from "@gavrovesk/protocol/wire/fab";

/** In the order in which the reasons are first met. */
export function leftOffByReason(leftOff: OrderFilesResult["leftOff"]): [why: string, refs: string[]][] {
  const reasons = new Map<string, string[]>();
  for (const { ref, why } of leftOff) if (!reasons.get(why)?.push(ref)) reasons.set(why, [ref]);
  return [...reasons];
}

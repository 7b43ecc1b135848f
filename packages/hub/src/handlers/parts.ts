// Parts made for a project, and parts replaced by others.

import { isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import type { PartMethods, PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import type { Hub } from "../hub.js";
import { asSent, type HandlersOf, maybeText, text } from "./params.js";

export function partHandlers(hub: Hub): HandlersOf<PartMethods> {
  return {
    "part.preview": ({ partId }) => hub.partPreview(text(partId)),
    "part.save": ({ threadId, partId, overwrite }) =>
      hub.savePart(text(threadId), text(partId), { overwrite: overwrite === true }),
    "part.swap": ({ projectId, threadId, request, apply }) =>
      hub.swapPart(text(projectId), maybeText(threadId) ?? null, swapRequest(request), Boolean(apply)),
  };
}

function swapRequest(value: unknown): PartSwapRequest {
  // `value` is renamed to `label` because the parameter already has that name.
  const { ref, symbol, footprint, value: label, pins, fields, alike, was } = recordOf(value);
  // Null and missing entries become empty text, so what is optional passes the check below. `ref`
  // isn't in this list and therefore has to be there.
  const given = [symbol, footprint, label, ...Object.values(recordOf(fields))].map((name) => name ?? "");
  // A pin's target may be one name or a list of them: `{ 1: "A", 2: ["B", "C"], 3: null }` gives
  // A, B and C. Null adds nothing.
  const targets = Object.values(recordOf(pins)).flatMap((target) => target ?? []);
  const others = Array.isArray(alike) ? alike : [];
  if (![ref, ...given, ...targets, ...others].every(isText))
    throw new Error("A replacement names its part, and its symbol, footprint, value, pins and fields are text.");
  // The overrides come after the spread, so they win over what was sent: a `pins`, `fields` or
  // `was` that is no record, and an `alike` that is empty or no list, become undefined.
  return asSent({
    ...recordOf(value),
    pins: isRecord(pins) ? pins : undefined,
    fields: isRecord(fields) ? fields : undefined,
    alike: others.length > 0 ? others : undefined,
    was: isRecord(was) ? was : undefined,
  });
}

// Parts made for a project, and parts replaced by others.

import type { PartMethods } from "@gavrovesk/protocol/wire/parts";
import type { Hub } from "../hub.js";
import { asSent, type HandlersOf, maybeText, text } from "./params.js";

export function partHandlers(hub: Hub): HandlersOf<PartMethods> {
  return {
    "part.preview": ({ partId }) => hub.partPreview(text(partId)),
    "part.save": ({ threadId, partId, overwrite }) =>
      hub.savePart(text(threadId), text(partId), { overwrite: overwrite === true }),
    "part.swap": ({ projectId, threadId, request, apply }) =>
      hub.swapPart(text(projectId), maybeText(threadId) ?? null, asSent(request), Boolean(apply)),
  };
}

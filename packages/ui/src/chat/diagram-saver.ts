import type { DiagramKind } from "@gavrovesk/protocol/brief";
import { createContext } from "react";

export type DiagramSaver = (diagram: {
  id: string;
  title: string;
  kind: DiagramKind;
  mermaid: string;
}) => Promise<{ ok: true } | { ok: false; error: string }>;

/** How a diagram in a text is saved into the Brief; null where it cannot be. */
export const DiagramContext = createContext<DiagramSaver | null>(null);

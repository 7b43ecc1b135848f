// The Brief, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { BriefIndexEntry, BriefReading } from "@gavrovesk/protocol/wire/brief";
import type { TurnAccepted } from "@gavrovesk/protocol/wire/documents";
import type { DocumentService } from "../docstore/service.js";

export interface BriefService extends DocumentService<Brief> {
  read(projectId: string): Promise<BriefReading>;
  peek(projectId: string): Promise<{ brief: Brief; source: string; missing: boolean; invalid: unknown }>;
  accept(threadId: string, turnId: string): Promise<TurnAccepted>;
  markdown(projectId: string): Promise<string>;
  index(projectId: string): Promise<BriefIndexEntry[]>;
  importEdited(projectId: string): Promise<{ rev: number }>;
  /** Reads the Brief once when nothing is known of it; never fails. */
  probe(projectId: string): Promise<void>;
  /** What others than this chat changed since then, at most six labels and a count. */
  news(projectId: string, threadId: string, since: number): string[];
  /** What the Brief leaves open before work starts. */
  blockersOf(brief: Brief, status: object): string[];
  /** The text of brief.md. */
  render(brief: Brief): string;
}

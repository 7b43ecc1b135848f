// The Brief, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { DocumentService } from "../docstore/service.js";

export interface Brief {
  rev: number;
  summary: { title: string };
}

export interface BriefService extends DocumentService<Brief> {
  read(
    projectId: string,
  ): Promise<{ brief: Brief; source: string; missing: boolean; invalid: unknown; status: object }>;
  peek(projectId: string): Promise<{ brief: Brief; source: string; missing: boolean; invalid: unknown }>;
  accept(threadId: string, turnId: string): Promise<unknown>;
  markdown(projectId: string): Promise<string>;
  index(projectId: string): Promise<{ id: string; kind: string; label: string; status: string }[]>;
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

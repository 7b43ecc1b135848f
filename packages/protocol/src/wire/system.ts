// This computer's setup, and what it keeps of a project.

import type { Empty } from "./empty.js";

export interface SystemMethods {
  "system.status": { params: { refresh?: boolean }; result: SystemState };
  "system.act": { params: { item: string; action: string; value?: string }; result: SystemState };
  "system.installs": { params: Empty; result: unknown };
  "project.info": { params: { projectId: string }; result: ProjectInfo };
}

export interface SystemState {
  rows: SetupRow[];
  /** The id of the row whose install runs. */
  busy: string | null;
}

export interface SetupRow {
  id: string;
  group: "required" | "agents" | "optional";
  name: string;
  dot: "ready" | "missing" | "running" | "absent";
  /** A few words, shown after the detail. */
  state: string;
  detail?: string;
  title?: string;
  button?: {
    label: string;
    act?: string;
    url?: string;
    copy?: string;
    /** Asked first; `blocked` is why it cannot be done now. */
    confirm?: { question: string; blocked: string | null };
    primary?: boolean;
    title?: string;
  };
  menu: (
    | { kind: "copy"; label: string; text: string }
    | { kind: "path"; label: string; act: string; value?: string }
    | { kind: "act"; label: string; act: string; danger?: boolean }
  )[];
  choose?: { label: string; value: string; options: { value: string; label: string }[] };
}

export interface ProjectInfo {
  /** `kicad` is the release whose file version the file carries, such as "KiCad 9". */
  files: { path: string; kind: "project" | "schematic" | "board"; modified: number | null; kicad: string | null }[];
  /** The folders of panels and order files, with how many files each holds. */
  outputs: { path: string; files: number }[];
}

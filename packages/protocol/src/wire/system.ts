// This computer's setup, and what it keeps of a project.

import type { Empty } from "./empty.js";

export interface SystemMethods {
  "system.status": { params: { refresh?: boolean }; result: SetupState };
  "system.act": { params: { item: string; action: string; value?: string }; result: SetupState };
  "system.installs": { params: Empty; result: { installs: InstallEntry[] } };
  "project.info": { params: { projectId: string }; result: ProjectInfo };
}

export interface SetupState {
  rows: SetupRow[];
  /** The product's version. */
  vesk: string;
  build?: string;
  /** The version of the runtime that the hub runs on. */
  node: string;
  /** When the machine was last looked at in full, in ms since the epoch. */
  checkedAt: number;
  /** The id of the row whose install runs. */
  busy: string | null;
}

/** One thing that the workbench works with. The hub decides every text and action; screens only draw them. */
export interface SetupRow {
  id: string;
  group: "required" | "agents" | "optional";
  name: string;
  /** "missing" is a warning; "absent" is not there, and nothing is wrong. */
  dot: "ready" | "missing" | "running" | "absent";
  /** A few words, shown after the detail. */
  state: string;
  /** An agent's sign-in is awaited, and the state says where to finish it. */
  signingIn?: boolean;
  detail?: string;
  /** The tooltip, of several lines. */
  title?: string;
  /** It doesn't work, or the last attempt failed; the tooltip says why. */
  failed?: boolean;
  button?: SetupButton;
  menu: SetupMenuItem[];
  choose?: SetupChoice;
}

/** It has exactly one of `act` (an action to request), `url` (a page to open) and `copy` (a command to copy). */
export interface SetupButton {
  label: string;
  act?: string;
  url?: string;
  copy?: string;
  /** Asked first; `blocked` is why it cannot be done now. */
  confirm?: { question: string; blocked: string | null };
  primary?: boolean;
  title?: string;
}

export type SetupMenuItem =
  | { kind: "copy"; label: string; text: string }
  | { kind: "path"; label: string; act: string; value?: string }
  | { kind: "act"; label: string; act: string; danger?: boolean };

/** Picking an option requests the action "choose" with its value. */
export interface SetupChoice {
  label: string;
  value: string;
  options: { value: string; label: string }[];
}

/** Something that the workbench installed on this computer. */
export interface InstallEntry {
  id: string;
  name: string;
  version: string | null;
  /** How it came, such as "winget KiCad.KiCad". */
  source: string;
  /** An SPDX expression. */
  licence: string;
  host: string;
  /** ISO 8601; empty for what is older than the record. */
  date: string;
}

/** Paths inside the project are relative to `root`; times are in ms since the epoch. */
export interface ProjectInfo {
  root: string;
  /** `kicad` is the release whose file version the file carries, such as "KiCad 9". */
  files: { path: string; kind: "project" | "schematic" | "board"; modified: number | null; kicad: string | null }[];
  cli: { path: string; version: string | null } | null;
  /** What lies in `.gavrovesk`. */
  vesk: { path: string; dir: boolean; modified: number }[];
  /** `own`: the versions are kept in the person's own repository. Null before the first. */
  history: { repo: string; own: boolean; latest: number | null } | null;
  /** Where the hub keeps things of this project. */
  home: { drafts: string; parts: string; panels: string };
  /** The folders of panels and order files, with how many files each holds. */
  outputs: { path: string; files: number; modified: number }[];
}

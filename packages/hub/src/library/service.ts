// The parts library, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { CheckIndex, CheckSheets } from "../brief/checks/env.js";
import type { InstalledLibraries } from "./tables.js";

/** The full-text index of symbols, footprints and parts used before. */
export interface LibraryIndex extends InstalledLibraries, CheckIndex {
  readonly progress: import("@gavrovesk/protocol/wire/library").IndexProgress;
  /** The copy of a symbol ("Lib:Name") in the schematic of the newest earlier board that has one. */
  usedSymbolFor(libId: string): { libId: string; text: string; folder: string | null } | null;
}

export interface LibraryService {
  readonly index: LibraryIndex;
  refresh(): Promise<void>;
  search(query: string, netlist: Netlist | null, limit: number): Promise<never>;
  problems(root: string | null, netlist: Netlist | null): Promise<never>;
  health(netlist: Netlist, root: string, distributor?: string | null): Promise<never>;
  preview(kind: string, lib: string, name: string): Promise<string | null>;
  usedPreview(symbolHash: string, footprint: string, libId: string | null): Promise<never>;
  close(): void;
}

export interface PartInspector {
  inspect(root: string, design: Design, ref: string): Promise<never>;
}

export interface Datasheet {
  /** 16 hexadecimal digits. */
  id: string;
  file: string;
  pages: number;
  title: string | null;
}

export interface DatasheetStore extends CheckSheets {
  /** Keeps the PDF of a link or a file, each PDF once. */
  add(source: string): Promise<Datasheet>;
  get(id: string): Promise<Datasheet | null>;
  pageImage(id: string, page: number): Promise<string | null>;
}

// KiCad and the file manager on the hub's computer.

import type { Empty } from "./empty.js";

export interface KicadMethods {
  /** `live`: the KiCad that answers on its API, and the board that it holds. */
  "kicad.openFiles": {
    params: { projectId: string };
    result: { files: string[]; live: { version: string; board: string | null } | null };
  };
  "kicad.show": {
    params: { projectId: string; refs?: readonly string[]; net?: string };
    result: { shown: number; selection: KicadSelection };
  };
  "kicad.selection": { params: { projectId: string }; result: KicadSelection | null };
  "kicad.plugin": { params: Empty; result: { installed: boolean; dir: string } };
  "kicad.installPlugin": { params: Empty; result: { dir: string } };
  "kicad.launch": { params: { projectId: string; file: string }; result: null };
  "os.reveal": { params: { projectId: string; file?: string }; result: null };
}

export interface KicadSelection {
  parts: readonly string[];
  nets: readonly string[];
  /** Something is selected that belongs to no part and no net, such as a text of the board's own. */
  other?: true;
}

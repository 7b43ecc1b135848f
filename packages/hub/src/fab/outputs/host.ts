// What the order files need of the hub.

import type { EventBody } from "@gavrovesk/protocol/events";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { DesignFindings } from "../../hub/findings.js";
import type { Register } from "../../kicad/register.js";
import type { PanelService } from "../../panel/service.js";
import type { ControlledClass } from "../notes/form.js";
import type { SettingsHost } from "../settings.js";

export interface FabOutputsOptions extends SettingsHost {
  /** The hub's home. */
  dataDir: string;
  design(projectId: string): Promise<{ root: string; design: Design }>;
  commit(event: EventBody<"FabOutputsWritten">): unknown;
  netlist(root: string, sch: string): Promise<Netlist>;
  findings(projectId: string): Promise<DesignFindings>;
  /** The classes of the layout plan; null when that can't be read. */
  classes(projectId: string): Promise<readonly ControlledClass[] | null>;
  kicads: Pick<Register, "all" | "current" | "forBoard">;
  panels: Pick<PanelService, "board" | "fab" | "status" | "file" | "builds">;
  /** Has History show the design as it is now by itself; asked inside the project's section. Never fails. */
  tellOrdered(projectId: string): Promise<void>;
  /** Whether KiCad's editor holds unsaved work on the board; asked inside the project's section. */
  unsavedInKicad(projectId: string): Promise<boolean | null>;
  /** Those of the paths that a KiCad editor holds. */
  openInKicad(root: string, paths: string[]): Promise<string[]>;
}

/** Who asks. `review` is an agent whose chat may not write into the project. */
export type Actor = { kind: "person" } | { kind: "agent"; threadId: string; review: boolean };

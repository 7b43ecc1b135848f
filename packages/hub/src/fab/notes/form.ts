// The order form while it is filled in, and what it is filled in from.

import type { ClassRow } from "@gavrovesk/protocol/layout/document";
import { round2 } from "@gavrovesk/protocol/rounding";
import type {
  FabFinding,
  NoteAction,
  NoteLine,
  OrderFilesResult,
  OrderTarget,
  ProfileStatus,
} from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings, PanelStatus, PanelSummary } from "@gavrovesk/protocol/wire/panel";
import type { CopperAntenna } from "../../em/printed.js";
import type { DesignFindings } from "../../hub/findings.js";
import type { PlannedLine } from "../../layout/checks/layers.js";
import type { OrderField } from "../entry.js";
import type { Fab } from "../registry.js";

/** The panel that is ordered, which the notes describe. */
export interface MeasuredPanel {
  buildId: string;
  /** The hash of the board's files that it was made from. */
  sourceSha: string;
  summary: PanelSummary;
  /** Null where they say little of it: somebody has edited it, or an older version saved it. */
  settings: PanelSettings | null;
  saved: boolean;
  /** Since it was saved. */
  edited: boolean;
  /** The board has other design rules than those that it was checked by. */
  otherRules: boolean;
  /** The Vesk that built it may have filled its zones in another way than this one does. */
  otherVesk: boolean;
}

export interface ControlledClass
  extends Pick<ClassRow, "id" | "kicad" | "target" | "width" | "pair" | "pairs" | "layers">,
    Partial<PlannedLine> {}

export interface NotesInput {
  target: OrderTarget;
  /** Agents are told of their tools, too. */
  toAgent?: boolean | undefined;
  profile: Pick<ProfileStatus, "profile" | "board" | "findings" | "sources">;
  board: { name: string; width: number; height: number } | null;
  /** The layout plan's classes, whose lines may have an impedance to hold; null when they can't be read. */
  controlled: readonly ControlledClass[] | null;
  /** KiCad's net classes that are called for an impedance, which are there before their lines have been measured. */
  namedForOhms: readonly string[];
  /** The fabs' markers that the board's text holds. */
  markers: readonly string[];
  /** Those in its copper. */
  antennas: readonly CopperAntenna[];
  /** For the panel target. */
  panel: Pick<PanelStatus, "settings" | "plan" | "lastBuild" | "buildCurrent" | "boardSha"> | null;
  build: MeasuredPanel | null;
  /** What was found of that panel, or of its settings. */
  panelFindings: readonly FabFinding[];
  /** The order files that are there, and why they are not the ones to order with. */
  files: readonly string[];
  filesFault: string | null;
  /** Those of them that are not known to be as Vesk wrote them. */
  filesChanged: readonly string[];
  /** Archives of the board as it was earlier, in other folders than the last ones. */
  filesElsewhere: readonly string[];
  /** Those that were written with them and are gone. */
  filesMissing: readonly string[];
  /** Where there are none: the plots that somebody else left in their folder. */
  otherPlots: readonly string[];
  /** What their making answered, where that is known; but for `compared`. */
  written: OrderFilesResult | null;
  /** What is wrong with the order by the schematic. */
  compared: readonly FabFinding[];
  /** Null when it can't be read. */
  design: DesignFindings | null;
  /** Order files just written into the cache instead of the project. */
  preview: { folder: string; files: readonly string[] } | null;
}

export interface Form {
  fab: Fab;
  lines: NoteLine[];
  missing: NoteAction[];
}

/** Answers one of the form's questions, unless this fab does not ask it. */
export function answer({ fab, lines }: Form, field: OrderField, value: string, source: string, short?: string): void {
  const label = fab.order.fields[field];
  if (label) lines.push({ label, value, source, ...(short && { short }) });
}

/** `isError`: of what the stage that finds it counts as an error. */
export function todo({ missing }: Form, text: string, short: string, isError = false): void {
  missing.push({ text, short, ...(isError && { severity: "error" }) });
}

/** Where something is done, "Fab › Panel", and for an agent by which tool. */
export const place = ({ toAgent }: NotesInput, where: string, tool: string): string =>
  toAgent ? `${where}, or ${tool}` : where;

/** `what` says what was measured. */
export function answerSize(
  form: Form,
  { width, height }: { width: number; height: number },
  what: string,
  source: string,
) {
  const size = `${round2(width)} × ${round2(height)} mm`;
  answer(form, "dimensions", `${size} (${what})`, source, size);
}

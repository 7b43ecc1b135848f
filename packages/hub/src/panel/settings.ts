// The project's .gavrovesk/panel.json: how the board is laid out on a panel, and which build was last saved. Reading
// never fails and always gives settings that can be used. Lengths are mm.

import { basename } from "node:path";
import { isRecord, listOf } from "@gavrovesk/protocol/json";
import { LONGEST_RAIL_TEXT, PANEL_BOUNDS } from "@gavrovesk/protocol/panel";
import type { AssemblyType, FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings, PanelSummary, SavedPanel } from "@gavrovesk/protocol/wire/panel";
import { z } from "zod";
import { checked } from "../fab/entry.js";
import { assemblyType, over } from "../fab/profile/patch.js";
import type { Fab } from "../fab/registry.js";
import { rulesOf } from "../fab/rules.js";
import { readSettingsFile, writeSettingsFile } from "../fab/settings.js";
import type { PanelFacts } from "./facts.js";

export const PANEL_PATH = ".gavrovesk/panel.json";

/**
 * The settings, the other cut's fit and the saved build are judged apart in `readPanelFile`, so
 * one that is unusable does not take the others with it.
 */
export interface PanelFile {
  settings: PanelSettings;
  /** What was last set for the other kind of cut. */
  otherCut?: CutFit | undefined;
  /**
   * Null when nothing was saved, and also when the stored entry does not pass `savedSchema`.
   */
  saved: SavedPanel | null;
  /** None were stored, or none that can be used. */
  defaults: boolean;
  /** As older versions stored it here; by now it is the profile's. */
  assembly: AssemblyType | null;
}

/**
 * What a change of settings works on. The saved build stays out of it, so a caller that writes the
 * file must pass that along itself.
 */
type SetPanel = Pick<PanelFile, "settings" | "otherCut">;
type BoardSize = Pick<PanelFacts, "width" | "height">;

const { layout, cuts, tabs, rails, tooling, fiducials, millRadius, sourceTolerance } = PANEL_BOUNDS;
/**
 * Both ends belong to the range, and null is refused unless the field adds `nullable()`.
 */
const mm = ({ min, max }: { min: number; max: number }) => z.number().min(min).max(max);
const count = ({ min, max }: { min: number; max: number }) => z.int().min(min).max(max);
/**
 * The one, two or any other number of marks is refused: only 0, 3 and 4 pass.
 */
const corners = z.literal([0, 3, 4]);

/**
 * Nothing here has a default, so a single missing section or field fails the whole object. Fields
 * that may be null must still be present.
 */
export const settingsSchema = z.object({
  version: z.literal(1),
  assembly: assemblyType,
  layout: z.object({
    rows: count(layout.rows),
    cols: count(layout.cols),
    spacing: mm(layout.spacing),
    rotation: z.literal([0, 90, 180, 270]),
    alternate: z.enum(["none", "rows", "cols", "both"]),
  }),
  cuts: z.object({
    type: z.enum(["mousebites", "vcut"]),
    drill: mm(cuts.drill),
    pitch: mm(cuts.pitch),
    offset: mm(cuts.offset),
    prolong: mm(cuts.prolong),
    clearance: mm(cuts.clearance),
  }),
  tabs: z.object({
    type: z.enum(["clear-edge", "fixed", "full"]),
    width: mm(tabs.width),
    count: count(tabs.count),
    partClearance: mm(tabs.partClearance),
  }),
  rails: z.object({
    type: z.enum(["top-bottom", "left-right", "frame", "none"]),
    width: mm(rails.width),
    gap: mm(rails.gap).nullable(),
  }),
  tooling: z.object({
    count: corners,
    diameter: mm(tooling.diameter),
    hoffset: mm(tooling.hoffset),
    voffset: mm(tooling.voffset),
    maskMargin: mm(tooling.maskMargin),
  }),
  fiducials: z.object({
    count: corners,
    copper: mm(fiducials.copper),
    opening: mm(fiducials.opening),
    hoffset: mm(fiducials.hoffset),
    voffset: mm(fiducials.voffset),
  }),
  text: z.string().max(LONGEST_RAIL_TEXT),
  millRadius: mm(millRadius),
  sourceTolerance: mm(sourceTolerance).nullable(),
  name: z
    .string()
    .regex(/^[\w.+-]+$/, "letters, digits and _ . + - only")
    .max(120)
    .nullable(),
}) satisfies z.ZodType<PanelSettings>;

/**
 * The patch and the cut fit are built from these same sections, so a bound changed above holds for
 * them too.
 */
const { shape } = settingsSchema;

/**
 * Each section may be left out, and so may each field in it, but a value that is given must keep
 * its bounds. `version` is dropped rather than refused, which lets stored settings that carry one
 * pass as a patch.
 */
export const patchSchema = settingsSchema
  .omit({ version: true })
  .extend({
    layout: shape.layout.partial(),
    cuts: shape.cuts.partial(),
    tabs: shape.tabs.partial(),
    rails: shape.rails.partial(),
    tooling: shape.tooling.partial(),
    fiducials: shape.fiducials.partial(),
  })
  .partial();

/** What each kind of cut has for itself. */
const cutFitSchema = z.object({
  cuts: shape.cuts.pick({ type: true }),
  layout: shape.layout.pick({ spacing: true }),
  tabs: shape.tabs.pick({ type: true }),
  rails: shape.rails.pick({ gap: true }),
});

/**
 * It carries the cut's type along, by which `changePanel` tells whether a stored fit belongs to
 * the kind being switched to.
 */
type CutFit = z.output<typeof cutFitSchema>;

/** V-cut boards touch. */
const USUAL: Record<CutFit["cuts"]["type"], Omit<CutFit, "cuts">> = {
  mousebites: { layout: { spacing: 2 }, tabs: { type: "clear-edge" }, rails: { gap: null } },
  vcut: { layout: { spacing: 0 }, tabs: { type: "full" }, rails: { gap: null } },
};

const findingSchema = z.object({
  severity: z.enum(["error", "warning", "info"]),
  stage: z.enum(["settings", "plan", "built", "drc", "outputs"]),
  text: z.string(),
  short: z.string().optional(),
  rule: z.string().nullable(),
}) satisfies z.ZodType<FabFinding>;

const summarySchema = z.object({
  boards: z.number(),
  width: z.number(),
  height: z.number(),
  rails: z.string(),
  tabs: z.number(),
  mouseBites: z.number(),
  biteDrill: z.number().optional(),
  vcuts: z.number(),
  fiducials: z.number(),
  toolingHoles: z.number(),
  toolingDrill: z.number().nullable(),
  fiducialCopper: z.number().nullable(),
  fiducialOpening: z.number().nullable(),
  footprints: z.number(),
}) satisfies z.ZodType<PanelSummary>;

/**
 * Loose, so that keys not listed here, such as the build's id, survive reading and are written
 * back. An unusable `written` or `made` is only dropped, while wrong `files`, `hashes` or `errors`
 * fail the whole entry, which then reads as nothing saved.
 */
const savedSchema = z.looseObject({
  files: z.array(z.string()),
  hashes: z.record(z.string(), z.string()).optional(),
  errors: z.array(findingSchema).optional(),
  written: z.object({ exact: z.string(), sha: z.string() }).optional().catch(undefined),
  // What can't be used is measured again.
  made: z
    .object({
      settings: settingsSchema,
      summary: summarySchema.nullable(),
      rules: z.record(z.string(), z.string()).optional(),
      scripts: z.string().optional(),
    })
    .optional()
    .catch(undefined),
});

export async function readPanelFile(root: string, board: BoardSize | null, fab: Fab): Promise<PanelFile> {
  const { json } = await readSettingsFile(root, PANEL_PATH);
  // The cast is needed because the schema does not check every field of the type.
  const saved = (savedSchema.safeParse(json.saved).data ?? null) as SavedPanel | null;
  const otherCut = cutFitSchema.safeParse(json.otherCut).data;
  const whole = settingsSchema.safeParse(json.settings);
  // Complete settings are taken as they stand; the board's size and the fab matter only for the
  // fallback below.
  if (whole.success) {
    const { assembly } = whole.data;
    return { settings: whole.data, otherCut, saved, defaults: false, assembly };
  }
  // Older or partial settings keep every field that they give.
  const usable = isRecord(json.settings) && patchSchema.safeParse(json.settings).success;
  const settings = defaultSettings(board, fab);
  // An empty object is a valid patch, so it counts as stored settings and gives `defaults: false`,
  // though every value then comes from the defaults.
  if (!usable) return { settings, otherCut, saved, defaults: true, assembly: null };
  // Taken from the stored fields and not from the merged settings, where the default "standard"
  // would pass for a stored choice.
  const assembly = patchSchema.parse(json.settings).assembly ?? null;
  // The patch runs over mouse-bite defaults, so a stored V-cut without a spacing gets 0 and not 2.
  return { settings: applyPatch(settings, json.settings), otherCut, saved, defaults: false, assembly };
}

/**
 * `assembly` overrides the one inside `settings`. Null or left out, it becomes undefined so that
 * no type is stored, and the next read takes the partial path, which reports null.
 */
export const writePanelFile = (
  root: string,
  { settings, assembly, otherCut, saved }: Omit<PanelFile, "defaults" | "assembly"> & Partial<PanelFile>,
) =>
  writeSettingsFile(root, PANEL_PATH, { settings: { ...settings, assembly: assembly ?? undefined }, otherCut, saved });

export function defaultSettings(board: BoardSize | null, fab: Fab): PanelSettings {
  // The 2 must match the spacing set below, since the grid is worked out with it. Without a board
  // there is no size to go by, and the grid is 2 by 2.
  const grid = board ? suggestGrid(board.width, board.height, 2, 14, smallestPanel(fab)) : { rows: 2, cols: 2 };
  const { tooling, fiducials } = fab.panel;
  return {
    version: 1,
    assembly: "standard",
    layout: { ...grid, spacing: 2, rotation: 0, alternate: "none" },
    cuts: { type: "mousebites", drill: 0.5, pitch: 0.8, offset: 0.2, prolong: 0.5, clearance: 0.4 },
    tabs: { type: "clear-edge", width: 5, count: 0, partClearance: 1.5 },
    rails: { type: "top-bottom", width: 5, gap: null },
    tooling: { count: 3, diameter: tooling.diameter, hoffset: 3, voffset: 2.5, maskMargin: tooling.maskMargin },
    fiducials: {
      count: 3,
      copper: fiducials.copper,
      opening: fiducials.opening,
      hoffset: 8,
      voffset: fiducials.voffset,
    },
    text: "",
    millRadius: 0,
    sourceTolerance: null,
    name: null,
  };
}

/**
 * The other cut's fit is dropped here, so a caller that has one must keep it.
 */
export const applyPatch = (settings: PanelSettings, raw: unknown): PanelSettings =>
  changePanel({ settings }, raw).settings;

/**
 * Another kind of cut comes with its own spacing, tabs and rail gap, as they were last set,
 * unless the patch gives them.
 */
export function changePanel({ settings, otherCut }: SetPanel, raw: unknown): SetPanel {
  const patch = checked(patchSchema, raw);
  const { type } = over(settings.cuts, patch.cuts);
  // With the same kind of cut, the fit kept for the other kind stays untouched.
  if (type === settings.cuts.type) return { settings: patched(settings, patch), otherCut };
  const own = otherCut?.cuts.type === type ? otherCut : USUAL[type];
  // The patch goes on last, so it wins over the fit. Mouse bites with spacing 3, patched to V-cut
  // alone, get spacing 0 and full tabs, and the 3 goes into `otherCut`; switching back restores
  // it. Drill, pitch and the other cut fields carry over.
  return { settings: patched(patched(settings, own), patch), otherCut: cutFitSchema.parse(settings) };
}

function patched(before: PanelSettings, patch: z.output<typeof patchSchema>): PanelSettings {
  // Only a change to or from "left-right" turns the marks; "top-bottom" to "frame" does not.
  const isTurned = isUpright(patch.rails?.type ?? before.rails.type) !== isUpright(before.rails.type);
  // Turned before the patch is laid over, so offsets that the patch gives are used as given and
  // not swapped. Default tooling at 3 and 2.5 becomes 2.5 and 3.
  const settings = isTurned ? withTurnedMarks(before) : before;
  const sections = (["layout", "cuts", "tabs", "rails", "tooling", "fiducials"] as const).map((name) => [
    name,
    over<object>(settings[name], patch[name]),
  ]);
  // The merged sections must come last: the first spread alone would put a partial section in
  // place of a whole one. The result is checked again as complete settings, swapped offsets
  // included.
  return checked(settingsSchema, { ...over(settings, patch), ...Object.fromEntries(sections) });
}

const isUpright = (type: PanelSettings["rails"]["type"]) => type === "left-right";

/** As far from the panel's edge, and as far along it, on rails that run the other way. */
function withTurnedMarks(settings: PanelSettings): PanelSettings {
  const turned = <T extends { hoffset: number; voffset: number }>(marks: T): T => ({
    ...marks,
    hoffset: marks.voffset,
    voffset: marks.hoffset,
  });
  return { ...settings, tooling: turned(settings.tooling), fiducials: turned(settings.fiducials) };
}

/**
 * The smallest grid of two boards or more whose panel reaches `least` both ways; `rails` is what they add in height.
 */
export function suggestGrid(width: number, height: number, spacing = 2, rails = 14, least = 70) {
  // From n × size + (n − 1) × spacing + extra ≥ least. A board 20 wide and 30 high gets 4 columns
  // (72 / 22, rounded up), 86 mm across, and 2 rows (58 / 32), 76 mm high. The cap of 10 can leave
  // a tiny board's panel below `least`.
  const count = (size: number, extra: number) =>
    Math.min(10, Math.max(1, Math.ceil((least - extra + spacing) / (size + spacing))));
  const grid = { rows: count(height, rails), cols: count(width, 0) };
  if (grid.rows * grid.cols > 1) return grid;
  // One board is already large enough, or `least` is 0. The second goes along the shorter side:
  // 100 wide and 80 high gives two rows.
  return width <= height ? { rows: 1, cols: 2 } : { rows: 2, cols: 1 };
}

/** The least side of a panel that the fab assembles; 0 where it states none. */
export const smallestPanel = (fab: Fab): number => Number(listOf(rulesOf(fab).get("P-40")?.standard)[0] ?? 0);

/** The stem of the panel's files. */
export const panelName = ({ name }: PanelSettings, board: string): string =>
  name ?? `${basename(board, ".kicad_pcb")}-panel`;

// The preset from which KiKit builds a panel. KiKit passes over keys that it does not know without a word, and reads a
// bare number in a unit of its own, so a preset is checked for both before it is used.

import { capitalize } from "@gavrovesk/protocol/text";
import type { PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { railGap } from "./edges.js";
import { figure } from "./findings.js";
import { fixedCount } from "./fixed.js";
import { VCUT_WIDTH } from "./vcuts.js";

type Section = Record<string, string | number | boolean>;
export type Preset = Record<string, Section>;

export interface PresetOptions {
  sourceTolerance: number;
  /** The script's path with its class, and the path of the tabs file. */
  tabsPlugin: { code: string; arg: string } | null;
  refillZones: boolean;
}

/** The keys of KiKit 1.8 that we set. */
export const KIKIT_KEYS: Readonly<Record<string, readonly string[]>> = {
  layout: ["type", "rows", "cols", "hspace", "vspace", "rotation", "alternation", "renamenet", "renameref", "baketext"],
  source: ["type", "tolerance"],
  tabs: ["type", "width", "hwidth", "vwidth", "hcount", "vcount", "code", "arg"],
  cuts: [
    "type",
    "drill",
    "spacing",
    "offset",
    "prolong",
    "clearance",
    "layer",
    "linewidth",
    "endprolongation",
    "textprolongation",
  ],
  framing: ["type", "width", "hspace", "vspace", "cuts"],
  tooling: ["type", "hoffset", "voffset", "size", "paste", "soldermaskmargin"],
  fiducials: ["type", "hoffset", "voffset", "coppersize", "opening", "paste"],
  text: [
    "type",
    "text",
    "anchor",
    "hoffset",
    "voffset",
    "orientation",
    "hjustify",
    "vjustify",
    "width",
    "height",
    "thickness",
    "layer",
  ],
  post: ["millradius", "origin", "refillzones"],
  debug: ["deterministic"],
};

const COUNTS = ["rows", "cols", "hcount", "vcount"];
const FRAMING = { "top-bottom": "railstb", "left-right": "railslr", frame: "frame" };
const NONE = { type: "none" };

const mm = (length: number) => `${figure(length, 6)}mm`;
const offsets = ({ hoffset, voffset }: { hoffset: number; voffset: number }) => ({
  hoffset: mm(hoffset),
  voffset: mm(voffset),
});

export function kikitPreset(settings: PanelSettings, options: PresetOptions): Preset {
  const { layout, cuts, tooling, fiducials } = settings;
  return {
    layout: {
      type: "grid",
      rows: layout.rows,
      cols: layout.cols,
      hspace: mm(layout.spacing),
      vspace: mm(layout.spacing),
      rotation: `${layout.rotation}deg`,
      alternation: layout.alternate === "both" ? "rowsCols" : layout.alternate,
      renamenet: "Board_{n}-{orig}",
      renameref: "{orig}",
      baketext: true,
    },
    source: { type: "auto", tolerance: mm(options.sourceTolerance) },
    tabs: tabsSection(settings, options),
    cuts:
      cuts.type === "vcut"
        ? {
            type: "vcuts",
            layer: "Edge.Cuts",
            linewidth: mm(VCUT_WIDTH),
            // KiKit halves it on either side of the cut.
            clearance: mm(2 * cuts.clearance),
            endprolongation: "0mm",
            textprolongation: "0mm",
          }
        : {
            type: "mousebites",
            drill: mm(cuts.drill),
            spacing: mm(cuts.pitch),
            offset: mm(cuts.offset),
            prolong: mm(cuts.prolong),
          },
    framing: framingSection(settings),
    tooling:
      tooling.count === 0
        ? NONE
        : {
            type: `${tooling.count}hole`,
            ...offsets(tooling),
            size: mm(tooling.diameter),
            paste: false,
            soldermaskmargin: mm(tooling.maskMargin),
          },
    fiducials:
      fiducials.count === 0
        ? NONE
        : {
            type: `${fiducials.count}fid`,
            ...offsets(fiducials),
            coppersize: mm(fiducials.copper),
            opening: mm(fiducials.opening),
            paste: false,
          },
    text: textSection(settings),
    post: { millradius: mm(settings.millRadius), origin: "tl", refillzones: options.refillZones },
    debug: { deterministic: true },
  };
}

export const unknownKeys = (preset: Preset, schema = KIKIT_KEYS): string[] =>
  Object.entries(preset).flatMap(([name, section]) => {
    const known = schema[name] ?? schema[capitalize(name)];
    return known ? Object.keys(section).flatMap((key) => (known.includes(key) ? [] : [`${name}.${key}`])) : [name];
  });

export const bareLengths = (preset: Preset): string[] =>
  Object.entries(preset).flatMap(([name, section]) =>
    Object.keys(section).flatMap((key) =>
      typeof section[key] === "number" && !COUNTS.includes(key) ? [`${name}.${key}`] : [],
    ),
  );

export const hasFullTabs = ({ tabs, cuts }: PanelSettings): boolean => tabs.type === "full" || cuts.type === "vcut";

function tabsSection(settings: PanelSettings, { tabsPlugin }: PresetOptions): Section {
  const { tabs } = settings;
  const full = hasFullTabs(settings);
  if ((full || tabs.type === "clear-edge") && tabsPlugin) return { type: "plugin", ...tabsPlugin };
  if (full) return { type: "full" };
  const count = tabs.type === "fixed" ? fixedCount(settings) : 2;
  return { type: "fixed", width: mm(tabs.width), hcount: count, vcount: count };
}

function framingSection(settings: PanelSettings): Section {
  const { type, width } = settings.rails;
  if (type === "none") return NONE;
  const gap = mm(railGap(settings));
  const cuts = settings.cuts.type === "vcut" ? "both" : "none";
  return { type: FRAMING[type], width: mm(width), hspace: gap, vspace: gap, ...(type === "frame" && { cuts }) };
}

/** What KiKit fills in, in braces. It takes any other brace for a mistake, unless it is doubled. */
const FILLED_IN =
  /\{(?:date|time24|year|month|day|hour|minute|second|board(?:Title|Date|Revision|Company|Comment(?:[1-9]|10))|user-[^{}]+)\}|[{}]/g;

function textSection({ text, rails }: PanelSettings): Section {
  if (text.trim() === "") return NONE;
  const middle = mm(rails.width / 2);
  return {
    type: "simple",
    text: text.trim().replace(FILLED_IN, (found) => (found.length > 1 ? found : found + found)),
    // Unturned, it would lie across a side rail and be printed on a board.
    ...(rails.type === "left-right"
      ? { anchor: "ml", hoffset: middle, orientation: "90deg" }
      : { anchor: "mt", voffset: middle }),
    hjustify: "center",
    vjustify: "center",
    width: "1mm",
    height: "1mm",
    thickness: "0.16mm",
    layer: "F.SilkS",
  };
}

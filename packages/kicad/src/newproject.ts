// The files of a new, empty KiCad project. KiCad adds every setting that is missing with its default.

import { WRITTEN_OUT } from "@gavrovesk/protocol/kicad/layers";
import { format, type KicadExpr, L, num, str } from "./format.js";
import { formatJson } from "./jsonsplice.js";
import { FORMATS, type Syntax } from "./versions.js";

export interface NewProjectOptions {
  /** The KiCad whose format is written. */
  format: Syntax;
  /** For the title block. */
  title: string;
  /** For the title block: year-month-day. */
  date?: string | undefined;
  /** How many copper layers the board has. */
  layers: number;
  /** The root sheet's, which the project file names too. */
  uuid: string;
}

/** In the order KiCad lists them, which is not that of the numbers. */
const USER_LAYERS: readonly [number: number, name: string][] = [
  [9, "F.Adhes"],
  [11, "B.Adhes"],
  [13, "F.Paste"],
  [15, "B.Paste"],
  [5, "F.SilkS"],
  [7, "B.SilkS"],
  [1, "F.Mask"],
  [3, "B.Mask"],
  [17, "Dwgs.User"],
  [19, "Cmts.User"],
  [21, "Eco1.User"],
  [23, "Eco2.User"],
  [25, "Edge.Cuts"],
  [27, "Margin"],
  [31, "F.CrtYd"],
  [29, "B.CrtYd"],
  [35, "F.Fab"],
  [33, "B.Fab"],
];

/** Front, inner layers, back. */
export function newCopperLayers(count: number): { number: number; name: string }[] {
  const inner = Array.from({ length: Math.max(0, count - 2) }, (_, i) => ({
    number: 2 * i + 4,
    name: `In${i + 1}.Cu`,
  }));
  return [{ number: 0, name: "F.Cu" }, ...inner, { number: 2, name: "B.Cu" }];
}

function header(version: number, generator: string, kicad: number): KicadExpr[] {
  return [L("version", num(version)), L("generator", str(generator)), L("generator_version", str(`${kicad}.0`))];
}

const titleBlock = ({ title, date }: Pick<NewProjectOptions, "title" | "date">) =>
  L("title_block", L("title", str(title)), date ? L("date", str(date)) : undefined);

const fileText = (form: KicadExpr) => `${format(form)}\n`;

/** As KiCad 9 and 10 make it. */
const DEFAULT_CLASS = {
  bus_width: 12,
  clearance: 0.2,
  diff_pair_gap: 0.25,
  diff_pair_via_gap: 0.25,
  diff_pair_width: 0.2,
  line_style: 0,
  microvia_diameter: 0.3,
  microvia_drill: 0.1,
  name: "Default",
  pcb_color: "rgba(0, 0, 0, 0.000)",
  priority: 2147483647,
  schematic_color: "rgba(0, 0, 0, 0.000)",
  track_width: 0.2,
  via_diameter: 0.6,
  via_drill: 0.3,
  wire_width: 6,
};

/** KiCad 9's board minimums, in mm, but for the hole: its own modules have thermal vias of 0.2 mm. */
const RULES = {
  min_clearance: 0,
  min_copper_edge_clearance: 0.5,
  min_hole_clearance: 0.25,
  min_hole_to_hole: 0.25,
  min_through_hole_diameter: 0.2,
  min_track_width: 0,
  min_via_annular_width: 0.1,
  min_via_diameter: 0.5,
};

/**
 * The `.kicad_pro` file. It spells out the rules and the default class, since a board may be laid out here before KiCad
 * has ever saved the project: copper is drawn by those rules, and new classes join that one.
 */
export function newProject(name: string, { uuid }: Pick<NewProjectOptions, "uuid">): string {
  const project = {
    board: { design_settings: { meta: { version: 2 }, rules: RULES } },
    meta: { filename: `${name}.kicad_pro`, version: 1 },
    net_settings: { classes: [DEFAULT_CLASS], meta: { version: 4 }, netclass_assignments: null, netclass_patterns: [] },
    sheets: [[uuid, "Root"]],
    text_variables: {},
  };
  return `${formatJson(project)}\n`;
}

/** The root sheet. */
export function newSchematic(options: Omit<NewProjectOptions, "layers">): string {
  return fileText(
    L(
      "kicad_sch",
      ...header(FORMATS.schematic[options.format], "eeschema", options.format),
      L("uuid", str(options.uuid)),
      L("paper", str("A4")),
      titleBlock(options),
      L("lib_symbols"),
      L("sheet_instances", L("path", str("/"), L("page", str("1")))),
      L("embedded_fonts", "no"),
    ),
  );
}

const sides = (name: string, covered: string) => L(name, L("front", covered), L("back", covered));

/**
 * How a board's vias are covered where nobody says. Each KiCad writes it into the setup of a board that has none of it.
 */
export const VIA_COVERS: Readonly<Record<Syntax, readonly KicadExpr[]>> = {
  9: [L("tenting", "front", "back")],
  10: [
    sides("tenting", "yes"),
    sides("covering", "no"),
    sides("plugging", "no"),
    L("capping", "no"),
    L("filling", "no"),
  ],
};

/** A board without an outline or any item. */
export function newBoard(options: Omit<NewProjectOptions, "uuid">): string {
  return fileText(
    L(
      "kicad_pcb",
      ...header(FORMATS.board[options.format], "pcbnew", options.format),
      L("general", L("thickness", 1.6), L("legacy_teardrops", "no")),
      L("paper", str("A4")),
      titleBlock(options),
      L(
        "layers",
        ...newCopperLayers(options.layers).map(({ number, name }) => L(String(number), str(name), "signal")),
        ...USER_LAYERS.map(([number, name]) => {
          const shown = WRITTEN_OUT.get(name);
          return L(String(number), str(name), "user", shown ? str(shown) : undefined);
        }),
      ),
      L(
        "setup",
        L("pad_to_mask_clearance", 0),
        L("allow_soldermask_bridges_in_footprints", "no"),
        ...VIA_COVERS[options.format],
      ),
      // The unnamed net.
      options.format === 9 && L("net", 0, str("")),
      L("embedded_fonts", "no"),
    ),
  );
}

// The change keys with which the screens read the open project: each changes with every file of which its screen shows
// something. A key that changes without need costs a question to the hub; one that does not
// change leaves the screen behind.

import { SPICE_FILE } from "@gavrovesk/protocol/sim";
import type { ProjectState } from "@gavrovesk/protocol/state";
import { type ClientSnapshot, fileKey } from "../client/snapshot.js";
import type { DesignInfo } from "../stages/inputs.js";

type Files = Pick<ClientSnapshot, "files" | "hellos">;

const KICAD_FILE = /\.kicad_(?:pro|sch|pcb)$/;
const LIBRARY = /\.kicad_(?:sym|mod)$|(?:^|\/)(?:sym|fp)-lib-table$/;

/** For the list of designs: changes with every KiCad file, also with one that no known design names yet. */
export const designsVersion = (files: Files, project: ProjectState | null): string =>
  key(project?.tree, matching(files, project, KICAD_FILE));

export function designVersions(files: Files, project: ProjectState | null, info: DesignInfo | null) {
  const of = (...paths: (string | null | undefined)[]) => fileKey(files, project?.id ?? "", paths);
  const design = info?.designs[0];
  const board = of(design?.pcb);
  /** The count is in it because a new sheet has no version until it changes. */
  const sheets = key(info?.schematics.length, of(...(info?.schematics ?? [])));
  const settings = of(design?.pro, design?.pro?.replace(/\.kicad_pro$/, ".kicad_dru"));
  const libraries = matching(files, project, LIBRARY);
  const briefData = key(project?.brief?.rev ?? 0, of(".gavrovesk/brief.json"));
  const panel = of(".gavrovesk/panel.json");
  const fab = of(".gavrovesk/fab.json");
  return {
    sheets,
    /** The project file has the nets' classes. */
    netlist: key(sheets, of(design?.pro)),
    /** Of which parts something is bought, and by which number, the fab's profile says. */
    parts: key(sheets, libraries, fab),
    part: key(sheets, board),
    /** All that ERC and DRC read. */
    design: key(sheets, board, settings, libraries),
    nets: key(sheets, of(".gavrovesk/plan.json")),
    board: key(project?.tree, board),
    briefData,
    /** The Brief's checks also follow the datasheets that are kept, and what is placed. */
    brief: key(briefData, of(".gavrovesk/brief.md", ".gavrovesk/parts.json"), sheets),
    /** The tree has the schematics, the board and the settings. A bench's checks are for needs of the Brief. */
    sim: key(
      project?.tree,
      project?.sim?.rev ?? 0,
      of(".gavrovesk/sim.json"),
      matching(files, project, SPICE_FILE),
      briefData,
    ),
    /** A panel is judged by the chosen fab's rules. */
    fab: key(board, settings, panel, fab, project?.panel?.saved, project?.panel?.build),
    layout: key(
      project?.layout?.rev,
      project?.layout?.head,
      of(".gavrovesk/layout.json"),
      board,
      settings,
      fab,
      sheets,
    ),
  };
}

const key = (...parts: (string | number | null | undefined)[]): string => parts.join("|");

function matching({ files }: Files, project: ProjectState | null, names: RegExp): string {
  const own = `${project?.id}:`;
  return Object.entries(files)
    .filter(([name]) => name.startsWith(own) && names.test(name.slice(own.length)))
    .join();
}

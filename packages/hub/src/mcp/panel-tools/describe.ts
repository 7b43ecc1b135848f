// A panel's status and a build as an agent reads them.

import { unique } from "@gavrovesk/protocol/lists";
import { joined, labelled, plural } from "@gavrovesk/protocol/text";
import type {
  KikitStatus,
  PanelBuild,
  PanelPlan,
  PanelSettings,
  PanelStatus,
  TabPlan,
} from "@gavrovesk/protocol/wire/panel";
import { countFindings } from "../../fab/rules.js";
import { railGap } from "../../panel/edges.js";
import { EDGES } from "../../panel/facts.js";
import { figure } from "../../panel/findings.js";
import { table } from "../design.js";
import { findingsTable, paragraphs } from "../fab-tools/describe.js";

/**
 * Turns a panel's status and a finished build into the Markdown that agents read. `describeStatus`
 * puts a few head lines before the settings, overhangs, antennas, tabs and findings;
 * `describeBuild` reports one build with its measurements, log and picture. The smaller helpers
 * each give one line or table, or null when there is nothing to tell, and those gaps are left out
 * when the paragraphs are put together. Figures go through one formatter, which shows null as a
 * dash.
 */
const n = (value: number | null) => (value === null ? "—" : figure(value));
const size = ({ width, height }: { width: number; height: number }) => `${n(width)} × ${n(height)} mm`;

/**
 * Keyed by where KiKit was found; `kikitWords` falls back to the `kicad` entry when no place is
 * given.
 */
const WHERE = { vesk: "Vesk’s install", env: "GAVROVESK_KIKIT_PATH", kicad: "in the Python that KiCad uses" };

export function describeStatus(status: PanelStatus): string {
  const { settings, plan, kikit, saved, lastBuild } = status;
  // Only the board files are named, though a saved panel may list others.
  const savedBoards = saved?.files.filter((file) => file.endsWith(".kicad_pcb")).join(", ");
  // These reasons are told only when the panel is not stale: a changed board already calls for a
  // rebuild, whatever else differs.
  const otherwise = [
    status.otherSettings && "with other settings or design rules than these",
    status.otherVesk && "by another version of Vesk, which may fill zones differently",
  ];
  const age = status.stale
    ? "OUT OF DATE: the board changed since; rebuild and save"
    : `up to date with the board${labelled(", but built ", joined(otherwise, " and "))}`;
  const match = status.buildCurrent
    ? "matches the board and settings"
    : "older than the board, its design rules or the settings, or of another version of Vesk";
  // Without a plan its error takes the plan's line. A final full stop is cut from that error
  // because the sentence adds its own.
  const head = [
    `# Panel${status.defaults ? " (Vesk’s defaults)" : ""}`,
    plan ? planLine(plan) : `No plan: ${(status.planError ?? "no board").replace(/\.$/, "")}.`,
    `KiKit: ${kikitWords(kikit)}${labelled(". ", kikit.note)}`,
    saved
      ? `Saved: ${savedBoards} (build ${saved.buildId}), ${age}${status.edited ? "; somebody changed it since it was saved" : ""}.`
      : "Saved: no panel in panel/ yet.",
    lastBuild && `Last build ${lastBuild.id}: ${lastBuild.ok ? "built" : "failed"}, ${match}.`,
    status.building && "A build is running.",
  ];
  // The settings table is shown even without a plan; what depends on the plan is then skipped, and
  // the findings are an empty list.
  return paragraphs(
    joined(head, "\n"),
    settingsTable(settings, plan?.board.name),
    plan && overhangLine(plan),
    plan && antennaLine(plan),
    plan?.tabs ? tabsTable(plan.tabs) : null,
    findingsTable(plan?.findings ?? []),
  );
}

const planLine = ({ board, panel }: PanelPlan) =>
  `Board ${board.name}: ${size(board)}, ${board.copperLayers} layers, ${board.format} format. Panel ${size(panel)}, ${plural(panel.boards, "board")}.`;

/**
 * Ready and missing have sentences of their own. Any other state gives its error, or the bare
 * state name when there is none. The missing case spells out the call that installs KiKit, with
 * version, size and target, so that the agent can put these to the person.
 */
function kikitWords({ state, version, kicad, where, install, error }: KikitStatus): string {
  if (state === "ready") return `${version} for KiCad ${kicad?.version} (${WHERE[where ?? "kicad"]})`;
  if (state !== "missing") return error ?? state;
  return `not installed for KiCad ${kicad?.version}; panel_build {install_kikit: true} installs KiKit ${install.version} (${install.size}) into ${install.target}, once the person agrees`;
}

/**
 * `board` serves only the file name, and only when the settings give no name: a board called
 * “demo” yields “demo-panel.kicad_pcb”. Without a plan the name is unknown, so the placeholder
 * “<board>” stands there.
 */
function settingsTable(settings: PanelSettings, board = "<board>"): string {
  const { assembly, layout, cuts, rails, tooling, fiducials, sourceTolerance } = settings;
  const at = ({ hoffset, voffset }: typeof tooling | typeof fiducials) =>
    `${n(hoffset)} mm across, ${n(voffset)} mm in`;
  // Rotation and alternation are mentioned only when they differ from 0 and “none”, which keeps a
  // plain grid to its rows, columns and spacing.
  const grid = [
    `${plural(layout.rows, "row")} × ${plural(layout.cols, "column")}, ${n(layout.spacing)} mm apart`,
    layout.rotation !== 0 && `turned ${layout.rotation}°`,
    layout.alternate !== "none" &&
      `alternate ${layout.alternate === "both" ? "rows and columns" : layout.alternate} turned 180°`,
  ];
  // This text and the next two are built in any case, but used only for mouse-bite cuts and for
  // counts above zero.
  const bites = `mouse bites: ${n(cuts.drill)} mm holes at ${n(cuts.pitch)} mm, ${n(cuts.offset)} mm into the board, ${n(cuts.prolong)} mm past the tab`;
  const holes = `${tooling.count} × ${n(tooling.diameter)} mm ${at(tooling)}, mask margin ${n(tooling.maskMargin)} mm`;
  const marks = `${fiducials.count} × ${n(fiducials.copper)} mm copper, ${n(fiducials.opening)} mm opening, ${at(fiducials)}`;
  return table(
    ["Setting", "Value"],
    [
      ["Assembly", `${assembly === "none" ? "bare boards" : `${assembly} PCBA`} (the manufacturing profile’s)`],
      ["Grid", joined(grid, ", ")],
      ["Cuts", cuts.type === "vcut" ? `V-cut, copper kept ${n(cuts.clearance)} mm back` : bites],
      ["Tabs", tabsWords(settings)],
      [
        "Rails",
        rails.type === "none"
          ? "none"
          : `${rails.type}, ${n(rails.width)} mm, ${n(railGap(settings))} mm from the boards`,
      ],
      ["Tooling holes", tooling.count > 0 ? holes : "none"],
      ["Fiducials", fiducials.count > 0 ? marks : "none"],
      ["Rail text", settings.text || "none"],
      ["Mill radius", `${n(settings.millRadius)} mm`],
      ["Source tolerance", sourceTolerance === null ? "from the board" : `${n(sourceTolerance)} mm`],
      ["File name", `${settings.name ?? `${board}-panel`}.kicad_pcb`],
    ],
  );
}

/**
 * A count of 0 means different things by type: fixed tabs then read as 2 per edge, while
 * clear-edge tabs read as having no upper limit. Full tabs have neither count nor width to tell.
 */
function tabsWords({ tabs: { type, width, count, partClearance } }: PanelSettings): string {
  if (type === "full") return "full edges";
  if (type === "fixed") return `${count || 2} per edge, ${n(width)} mm`;
  return `where the edge is clear, ${n(width)} mm, ${n(partClearance)} mm from fitted parts${count ? `, at most ${count} per edge` : ""}`;
}

/**
 * Lists the edges where something reaches past the board by more than 0 mm. Each edge has one
 * figure for all its parts, so with several parts it reads “up to”.
 */
function overhangLine({ overhang, sourceTolerance }: PanelPlan): string | null {
  const past = EDGES.filter((edge) => overhang[edge].mm > 0).map(
    (edge) =>
      `${overhang[edge].refs.join(", ")} ${overhang[edge].refs.length > 1 ? "up to " : ""}${n(overhang[edge].mm)} mm past the ${edge} edge`,
  );
  return past.length > 0
    ? `Past the board’s extent, with courtyards: ${past.join("; ")}. Source tolerance ${n(sourceTolerance)} mm.`
    : null;
}

function antennaLine({ antennas }: PanelPlan): string | null {
  const spaces = antennas.map(
    ({ edge, mm, refs, overBoard }) =>
      `${refs.join(", ")} ${n(mm)} mm past the ${edge} edge${overBoard ? ", over the next board" : ""}`,
  );
  return spaces.length > 0 ? `Free space for antennas: ${spaces.join("; ")}.` : null;
}

/** A large board can have dozens of parts at an edge. */
const MOST_REASONS = 8;

/**
 * In the grid, a board's top edge lies against the bottom edge of the copy above it, and likewise
 * for the other sides.
 */
const FACING = { top: "bottom", bottom: "top", left: "right", right: "left" } as const;

/**
 * Makes one row for each edge with the tab positions and what kept tabs away. An edge that faces
 * another board may have no obstacle of its own and still get no tab, because the neighbour's
 * facing edge is blocked; `whyNone` tells that case from an edge without a straight stretch.
 */
function tabsTable({ placed, boards, blocked, edges }: TabPlan): string {
  // A tab between two boards needs room at both.
  const whyNone = (edge: (typeof EDGES)[number]) =>
    edges[edge] === "board" && blocked.some((block) => block.edge === FACING[edge])
      ? `what the ${FACING[edge]} edge of the next board has`
      : "no stretch that is straight enough";
  const rows = EDGES.map((edge) => {
    const places = placed.filter((tab) => tab.edge === edge).map(({ at }) => n(at));
    // Several blocked stretches can share one reason, so the set keeps each text once, before the
    // list is cut.
    const reasons = [...new Set(blocked.filter((block) => block.edge === edge).map(({ why }) => why))];
    // `splice` shortens the list to the first eight and returns the rest: of 11 different reasons,
    // 8 stay and “3 more” is added.
    const more = reasons.splice(MOST_REASONS).length;
    if (more > 0) reasons.push(`${more} more`);
    // The last cell is blank for an open edge. Otherwise it gives the reasons, or “nothing” if the
    // edge has tabs, or else why it has none.
    return [
      edge,
      edges[edge],
      places.join(", ") || "—",
      edges[edge] === "open" ? "" : reasons.join("; ") || (places.length > 0 ? "nothing" : whyNone(edge)),
    ];
  });
  // Boards in one panel can have different numbers of tabs, so each distinct number is given once:
  // 4, 4 and 3 read “4 or 3”.
  return `Tabs that hold each board: ${unique(boards).join(" or ")}. Their places (mm from the board's center along each edge; a copy has none towards the panel's open side):\n${table(["Edge", "Faces", "Tabs at", "Kept off by"], rows)}`;
}

/**
 * A reused build says so instead of giving its seconds, since no time was spent on it now. The
 * error count comes from the findings and not from `ok`, so a build can read “built” and still
 * list errors.
 */
export function describeBuild(build: PanelBuild, picture: string | null): string {
  const { id, ok, seconds, reused, kikit, kicad, findings } = build;
  const { errors } = countFindings(findings);
  return paragraphs(
    `# Panel build ${id}: ${reused ? "built before, and as it would be now" : `${ok ? "built" : "failed"} in ${n(seconds)} s`} (KiKit ${kikit}, KiCad ${kicad})${errors > 0 ? `, ${plural(errors, "error")}` : ""}`,
    measuredTable(build),
    labelled("KiKit said:\n", build.log),
    findingsTable(findings),
    labelled("Picture of the top: ", picture),
  );
}

/**
 * A build without a summary has no measurements, and the empty value passes through in place of a
 * table. The cuts are read from the build's own settings, which may differ from the current ones,
 * to choose between V-cut lines and tabs with mouse bites.
 */
const measuredTable = ({ summary, drc, settings }: PanelBuild) =>
  summary &&
  table(
    ["", "Measured on the panel"],
    [
      ["Boards", `${summary.boards}`],
      ["Size", size(summary)],
      ["Rails", summary.rails],
      [
        "Tabs",
        settings.cuts.type === "vcut"
          ? `V-cut lines: ${summary.vcuts}`
          : `${summary.tabs} (${summary.mouseBites} mouse-bite holes)`,
      ],
      [
        "Fiducials",
        `${summary.fiducials} (top and bottom), ${n(summary.fiducialCopper)} mm copper, ${n(summary.fiducialOpening)} mm opening`,
      ],
      ["Tooling holes", `${summary.toolingHoles} × ${n(summary.toolingDrill)} mm`],
      [
        "DRC",
        drc
          ? `KiCad lists ${plural(drc.errors, "error")} and ${plural(drc.warnings, "warning")}, ${drc.expected} of them from the panel's own features; the findings say what they come to`
          : "not run",
      ],
    ],
  );

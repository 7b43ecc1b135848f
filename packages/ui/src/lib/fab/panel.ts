// Building a panel, with the question whether to install KiKit, and the words for its plan and its builds.

import { unique } from "@gavrovesk/protocol/lists";
import { rounded } from "@gavrovesk/protocol/rounding";
import { bracketed, joined, plural } from "@gavrovesk/protocol/text";
import type { ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import type {
  BlockedBuild,
  KikitStatus,
  PanelBuild,
  PanelDrc,
  PanelPlan,
  PanelStatus,
} from "@gavrovesk/protocol/wire/panel";
import { installLabel } from "../text.js";

/**
 * The two calls that the functions below need, passed in so that they hold the order of steps and
 * the caller the transport.
 */
export interface BuildOperations {
  build(): Promise<PanelBuild | BlockedBuild>;
  install(): Promise<KikitStatus>;
}

/**
 * `ask` means that nothing was built and the person has to decide on an install first.
 */
export type BuildOutcome = { ask: KikitStatus } | { built: PanelBuild };

/**
 * Tests for the key before reading it, as a finished build need not have one. The guard also
 * narrows the other way: where it is false, `runPanelBuild` may return the answer as a
 * `PanelBuild`.
 */
export const KIKIT_MISSING = (answer: PanelBuild | BlockedBuild): answer is BlockedBuild =>
  "blocked" in answer && answer.blocked === "kikit-missing";

/**
 * A missing KiKit is an outcome here and no error. A rejected `build` passes through to the
 * caller.
 */
export async function runPanelBuild({ build }: BuildOperations): Promise<BuildOutcome> {
  const answer = await build();
  return KIKIT_MISSING(answer) ? { ask: answer.kikit } : { built: answer };
}

/**
 * Installs, then builds through `runPanelBuild`, so the outcome can again be `ask` if the build
 * still finds no KiKit.
 */
export async function installKikitAndBuild(operations: BuildOperations, installed?: () => void): Promise<BuildOutcome> {
  const { state, error } = await operations.install();
  // An install that ends in another state than "ready" has to stop here, else the build would be
  // tried without KiKit.
  if (state !== "ready") throw new Error(error ?? "KiKit was not installed.");
  // Called before the build starts, so that the caller learns of the install even where the build
  // then fails.
  installed?.();
  return runPanelBuild(operations);
}

export const kikitInstallLabel = ({ install }: KikitStatus): string => installLabel("KiKit", install.size);

/**
 * The key has KiCad's major version in it, so major 9 gives "kikit:9" and another major gives
 * another row. Without a KiCad there is no row.
 */
export const kikitSetupRow = ({ kicad }: KikitStatus): string | null => kicad && `kikit:${kicad.major}`;

/** Why no panel can be built; null where one can, if need be after an install. */
export function kikitTrouble({ state, version, needs }: KikitStatus): string | null {
  // "missing" is no trouble, since `installKikitAndBuild` can mend it.
  if (state === "ready" || state === "missing") return null;
  // Needs the required version for its text. Without `needs`, "no-kicad" goes on to the last line
  // and reads "KiKit can’t run".
  if (state === "no-kicad" && needs) return `No KiCad (${needs}+)`;
  return version && needs ? `KiKit ${version} too old (${needs}+)` : "KiKit can’t run";
}

export type Freshness = "current" | "board-changed" | "fab-changed" | "settings-changed";

/** `fab` is the profile's. */
export function panelFreshness(
  build: PanelBuild,
  { lastBuild, buildCurrent, boardSha }: PanelStatus,
  fab: string | undefined,
): Freshness {
  // Compared by id, as `buildCurrent` speaks of the last build and says nothing of an older one.
  const newest = build.id === lastBuild?.id;
  if (newest && buildCurrent) return "current";
  // An older build counts as "board-changed" without a look at its hash. A null `boardSha` can't
  // be compared, so for the newest build it leads on to the fab and the settings.
  if (!newest || (boardSha !== null && boardSha !== build.sourceSha)) return "board-changed";
  // The fab is blamed only where both names are known and differ; what remains is put down to the
  // settings.
  return build.fab && fab && build.fab !== fab ? "fab-changed" : "settings-changed";
}

/** Why the saved panel is not to be ordered as it is. */
export function savedTrouble(status: PanelStatus, fab: string | undefined): string | null {
  // The order of the tests decides which text is shown when several hold. `stale` silences the
  // first two, because setting things back would not help a panel whose board has moved on.
  const { saved, stale, edited, otherSettings, otherVesk, standing, lastBuild } = status;
  if (edited && !stale) return "Saved panel changed since Vesk built it";
  // A difference that comes from the fab is passed over here, and may be told by the last test.
  if (standing && !standing.byFab && !stale)
    return "Other settings than the saved panel’s: set them back, or rebuild and save";
  if (stale || otherSettings) return "Saved panel out of date: rebuild and save";
  if (otherVesk)
    return "Another version of Vesk built the saved panel, and may fill zones differently: rebuild and save";
  // `panelFreshness` can tell of the saved panel only where the last build is the one that was
  // saved.
  const isLast = lastBuild && lastBuild.id === saved?.buildId;
  return isLast && panelFreshness(lastBuild, status, fab) === "fab-changed"
    ? "Saved panel checked for another fab: rebuild and save"
    : null;
}

/**
 * `URLSearchParams` escapes the values, so a project id with "&" or a space stays one parameter.
 */
export const panelFileUrl = (project: string, build: string, role: "pcb" | "preview"): string =>
  `/api/panel-file?${new URLSearchParams({ project, build, role })}`;

/**
 * Null is an unknown length and gives a dash; zero is still shown as a length.
 */
export const mmLabel = (length: number | null, digits = 2): string =>
  length === null ? "—" : `${rounded(length, digits)} mm`;

const sizeText = ({ width, height }: { width: number; height: number }) => `${mmLabel(width)} × ${mmLabel(height)}`;

const dotted = (...pieces: string[]) => pieces.join(" · ");

/** Terms and what they say, in order. A term that says nothing is not shown. */
export type Terms = Record<string, string | null | undefined>;

/**
 * Until the profile's status is there, the setting's bare id stands in for its label. The same
 * happens where the options don't list that id.
 */
export function assemblyText({ settings: { assembly } }: PanelStatus, status: ProfileStatus | null): string {
  if (assembly === "none") return "Bare boards";
  if (!status) return assembly;
  const { sides } = status.profile.assembly;
  const label = status.options.assembly.find(({ id }) => id === assembly)?.label ?? assembly;
  return dotted(label, sides === "both" ? "both sides" : `${sides} side`, status.fab.name);
}

/**
 * Sets the order of the edges in both texts of `planTerms`.
 */
const EDGES = ["top", "bottom", "left", "right"] as const;

export function planTerms({ board, panel, tabs, overhang, antennas }: PanelPlan, saved: PanelStatus["saved"]): Terms {
  // Counts the placed tabs of one edge, unless that edge is marked open. Used only where `tabs` is
  // there; otherwise the count would read "undefined".
  const tabsOn = (edge: (typeof EDGES)[number]) =>
    `${edge} ${tabs?.edges[edge] === "open" ? "open" : tabs?.placed.filter((tab) => tab.edge === edge).length}`;
  // An edge with nothing past it gives false. Several parts share the one length, hence "up to":
  // J1 and J2 with 3 mm at the left give "J1, J2 up to 3 mm (left)".
  const past = EDGES.map((edge) => {
    const { mm, refs } = overhang[edge];
    return mm > 0 && `${refs.join(", ")} ${refs.length > 1 ? "up to " : ""}${mmLabel(mm)} (${edge})`;
  });
  // Equal tab counts are merged: boards with 4, 4 and 3 tabs give "4 or 3". A null or undefined
  // value hides its term.
  return {
    Board: dotted(board.name, sizeText(board), plural(board.copperLayers, "layer"), `${board.format} format`),
    Panel: dotted(sizeText(panel), plural(panel.boards, "board")),
    "Tabs per board": tabs && unique(tabs.boards).join(" or "),
    "Tab places": tabs && dotted(...EDGES.map(tabsOn)),
    "Past the board’s extent, with courtyards": joined(past, " · ") || "—",
    "Free space for antennas": joined(
      antennas.map(
        ({ edge, mm, refs, overBoard }) =>
          `${refs.join(", ")} ${mmLabel(mm)} (${edge}${overBoard ? ", over the next board" : ""})`,
      ),
      " · ",
    ),
    Saved: saved?.files.find((file) => file.endsWith(".kicad_pcb")),
  };
}

/** Some that the panel's own features cause are to be seen to as well, such as mouse bites too small for the fab. */
function drcText({ errors, warnings, expected }: PanelDrc): string {
  // The expected findings are counted among the errors and warnings, so they are taken off: 2
  // errors and 3 warnings with 4 expected leave 1 to see to.
  const others = errors + warnings - expected;
  return joined(
    [
      others > 0 ? `${plural(others, "finding")} to see to` : "Nothing to see to",
      expected > 0 && `${expected} expected in any panel`,
    ],
    " · ",
  );
}

export function buildTerms({ summary, settings, drc }: PanelBuild): Terms {
  // Without a summary there is nothing to list, not even the DRC.
  if (!summary) return {};
  // The type of cut picks one row, tabs or V-cuts, never both. A null `drc` reads "not run", which
  // differs from a run that found nothing.
  const { fiducials, fiducialCopper, fiducialOpening, toolingHoles, toolingDrill } = summary;
  return {
    Boards: dotted(`${summary.boards}`, sizeText(summary)),
    Rails: summary.rails,
    ...(settings.cuts.type === "mousebites"
      ? { Tabs: dotted(plural(summary.tabs, "tab"), plural(summary.mouseBites, "mouse-bite hole")) }
      : { "V-cuts": plural(summary.vcuts, "line") }),
    Fiducials: dotted(
      `${fiducials}${bracketed(fiducials > 0 && "top and bottom")}`,
      `${mmLabel(fiducialCopper)} copper`,
      `${mmLabel(fiducialOpening)} opening`,
    ),
    "Tooling holes": `${toolingHoles} × ${mmLabel(toolingDrill, 3)}`,
    DRC: drc ? drcText(drc) : "not run",
  };
}

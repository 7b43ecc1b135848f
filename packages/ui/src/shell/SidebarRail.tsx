// The left column: the project, its stages with their badges, and the settings.

import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { ProjectState } from "@gavrovesk/protocol/state";
import { gavroveskDesktop, useCan, useClient, useSnapshot } from "../client.js";
import { classes, Icon, IconButton, Select, Spinner, useAppIcon } from "../kit.js";
import { homeRelative } from "../lib/os.js";
import { STAGE_LIST, type StageId } from "../stages/list.js";
import { isOutdated, isUnchecked, lacksRun, problemCounts } from "../stages/review/groups.js";
import { type Badge, type BadgeFacts, stageBadges } from "./badges.js";
import type { Shell } from "./state.js";

/**
 * Draws the left column and sends its clicks to the shell: to another project, a stage, a dialog
 * or KiCad. Buttons that need a right show only where `can` grants it. Projects with the same name
 * are told apart by their folders, and the stages' badges are worked out from the design, the gaps
 * and the review. The sign-out is offered only outside the desktop app.
 */
export function SidebarRail({ shell }: { shell: Shell }) {
  const { place, folders, openDialog } = shell;
  const { project } = place;
  const { design } = shell.design;
  const client = useClient();
  const can = useCan();
  // The hub's name shows only to somebody with access to everything; for others it is null and the
  // line is left out.
  const hub = useSnapshot((snapshot) => (snapshot.access === "everything" ? snapshot.hub : null));
  const projects = Object.values(place.state.projects);

  return (
    <aside className="rail" aria-label="Project and stages">
      <header>
        <div className="wordmark">
          <img src={useAppIcon()} alt="" />
          <span className="cut">
            Gavro Vesk
            {hub && (
              <small className="cut" title={`Gavro Vesk on ${hub}`}>
                On {hub}
              </small>
            )}
          </span>
        </div>
        {folders.offered && (
          <IconButton c="openFolder" label="Open folder…" disabled={folders.picking} onClick={folders.openFolder}>
            {folders.picking && <Spinner />}
          </IconButton>
        )}
        {design && can("kicad.launch") && (
          <IconButton c="kicad" onClick={() => shell.kicad.openFile(kicadButtonFile(design, place.stage))} />
        )}
      </header>
      {project && (
        <div className="project" title={project.root}>
          {projects.length > 1 ? (
            <Select
              quiet
              label="Project"
              title={project.root}
              value={project.id}
              options={projectOptions(projects)}
              onChange={(project) => place.navigate({ project })}
            />
          ) : (
            <span className="cut">{project.name}</span>
          )}
          <IconButton c="info" label="Project info" onClick={() => openDialog({ kind: "project" })} />
        </div>
      )}
      {project && <StageRows shell={shell} project={project} />}
      <footer>
        {can("settings.write") && (
          <button
            type="button"
            className="item"
            title="Models and agents"
            onClick={() => openDialog({ kind: "settings", pane: null })}
          >
            <Icon c="settings" size={15} />
            Settings
          </button>
        )}
        {!gavroveskDesktop && <IconButton c="signOut" onClick={() => client.signOut()} />}
      </footer>
    </aside>
  );
}

type Named = Pick<ProjectState, "id" | "name" | "root">;

/** In a narrow rail the field shows no more letters. */
const SURELY_SHOWN = 12;
/**
 * How many of the shared letters stay in front of the first difference. It is less than
 * SURELY_SHOWN, so the cut never starts before the text does.
 */
const BEFORE_DIFFERENCE = 8;

/**
 * Copies of a design have its name, so their folders tell them apart: by as much of the end as differs, and in front of
 * the name, since the field shows little more than its first half. Of long names that begin alike, as a new revision's
 * does, the beginning is left out.
 */
export function projectOptions(projects: readonly Named[]) {
  // Two projects "amp" in ~/work/amp-rev1/board and ~/work/amp-rev2/board become "…/amp-rev1/board
  // · amp" and "…/amp-rev2/board · amp". They share nine letters, which is under twelve, so
  // nothing is cut.
  return projects.map((project) => {
    const { id, name } = project;
    const alike = projects.filter((other) => other.name === name);
    // The project is in its own list, so one match means that the name is unique. Past this line
    // there is at least one other, and Math.max below gets a number.
    if (alike.length === 1) return { value: id, label: name };
    const place = placeAmong(project, alike);
    const others = alike.filter((other) => other !== project).map((other) => placeAmong(other, alike));
    // Measured against the one most like it, so the difference from every other begins no later
    // than there.
    const same = Math.max(...others.map((other) => sameStart(place, other)));
    // "…/preamplifier-a/board" and "…/preamplifier-b/board" share 15 letters, so the cut is at 7
    // and leaves "…plifier-a/board".
    const shown = same < SURELY_SHOWN ? place : `…${place.slice(same - BEFORE_DIFFERENCE)}`;
    return { value: id, label: `${shown} · ${name}` };
  });
}

/**
 * The shortest end of the project's path that no other of the same name has, with a mark in front
 * if two or more folders are left out.
 */
function placeAmong(project: Named, alike: readonly Named[]): string {
  const foldersOf = ({ root }: Named) => homeRelative(root).split("/");
  const lastOf = (folders: readonly string[], count: number) => folders.slice(-count).join("/");
  const own = foldersOf(project);
  // Compares whole folders, not letters. A path with fewer folders than `count` is compared in
  // full.
  const isShared = (count: number) =>
    alike.some((other) => other !== project && lastOf(foldersOf(other), count) === lastOf(own, count));
  // Starts at the last folder and goes up: "board" is shared, "amp-rev1/board" is not, so two are
  // enough. The length stops the loop even if two roots read the same.
  let count = 1;
  while (count < own.length && isShared(count)) count++;
  // One folder more is no longer than the mark for it.
  return own.length - count > 1 ? `…/${lastOf(own, count)}` : own.join("/");
}

function sameStart(a: string, b: string): number {
  let length = 0;
  // Past the end of `b` the letter is undefined and differs, so only `a` needs the check of its
  // length.
  while (length < a.length && a[length] === b[length]) length++;
  return length;
}

function StageRows({ shell, project }: { shell: Shell; project: ProjectState }) {
  const { stage } = shell.place;
  const badges = badgesOf(shell, project);
  return (
    <nav className="list" aria-label="Stages">
      {STAGE_LIST.map(({ id, label, hint, ready }) => {
        // A stage that isn't ready shows "planned" whatever the badges say. The tone "progress"
        // adds no class of its own, so such a note keeps the plain look.
        const note: Badge | undefined = ready ? badges[id] : { text: "planned", tone: "progress" };
        return (
          <button
            key={id}
            ref={id === stage ? keepInSight : undefined}
            type="button"
            className="item"
            title={hint}
            aria-current={id === stage ? "page" : undefined}
            onClick={() => shell.selection.openStage(id)}
          >
            <Icon c={id} size={15} />
            {label}
            {note && (
              <span className={classes("note", note.tone !== "progress" && note.tone)} title={note.title}>
                {note.text}
              </span>
            )}
          </button>
        );
      })}
    </nav>
  );
}

/**
 * Gathers the facts and leaves the choice of badges to stageBadges. A folder that was read and
 * holds no design is passed as "none", to tell it from one that isn't read yet.
 */
function badgesOf({ design: known, gaps, review }: Shell, project: ProjectState) {
  const { info, design, index, panelStale, ordersStale } = known;
  // Relies on the review to have a group "sim", even an empty one; without it the next lines would
  // throw.
  const simulated = review.groups.find(({ id }) => id === "sim")!;
  // The benches' runs are known before the other analyses.
  const rows = simulated.loading && !review.analyses ? [] : simulated.rows;
  // Errors that the person has excluded don't count. With none left, `every` below gives true, so
  // `stale` means something only beside a count above zero.
  const failed = rows.filter(({ severity, excluded }) => severity === "error" && !excluded);
  return stageBadges({
    design: info && (design ? { sheets: info.sheets } : "none"),
    openQuestions: project.brief?.counts.questions ?? 0,
    gaps,
    nets: index?.nets ?? null,
    failing: { count: failed.length, stale: failed.every(({ stale }) => stale) },
    simulatedBefore: rows.some(({ stale }) => stale),
    review: reviewFacts(review),
    panelStale,
    ordersStale,
  });
}

function reviewFacts({ groups, settled, asking }: Shell["review"]): BadgeFacts["review"] {
  // One unchecked group is enough to withhold the counts, since a low number would look like a
  // good result.
  if (groups.some(isUnchecked)) return asking ? "loading" : null;
  // The counts come from the settled groups, so they need these to be there; until then it is
  // loading, not zero problems.
  if (!settled) return "loading";
  // Either the settled result as a whole is old, or a group in it is outdated.
  const changed = settled.isOld || isOutdated(settled.groups);
  return { ...problemCounts(settled.groups), checked: !groups.some(lacksRun), changed };
}

/**
 * On Fab the project: what it asks for is a board updated from the schematic, which an editor opened by itself refuses.
 */
function kicadButtonFile({ pro, sch, pcb }: Design, stage: StageId): string {
  // The board's own file, or the project where there is no board yet.
  if (stage === "layout") return pcb ?? pro;
  // On these four stages the schematic, elsewhere the project, which also stands in for a missing
  // schematic.
  return (["schematic", "parts", "nets", "simulate"].includes(stage) ? sch : null) ?? pro;
}

/** In a narrow window the stages are one row that scrolls. */
function keepInSight(row: HTMLElement | null): void {
  // React calls this as a ref: with the row when it becomes the current one, and with null when it
  // no longer is. As the function stays the same between renders, a later scroll by hand isn't
  // undone.
  const list = row?.parentElement;
  // Puts the row in the middle: at offset 300 and 100 wide in a list of 240, the list scrolls to
  // 230 and leaves 70 on either side. The browser limits values beyond the ends.
  if (row && list) list.scrollLeft = row.offsetLeft - (list.clientWidth - row.offsetWidth) / 2;
}

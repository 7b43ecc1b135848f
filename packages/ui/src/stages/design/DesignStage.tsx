// The Schematic and the Layout stage: the design as it is or was, what changed in it, and the drawer beside it.

import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { joined, plural } from "@gavrovesk/protocol/text";
import type { SheetPage } from "@gavrovesk/protocol/wire/projects";
import type { SheetPlace } from "@gavrovesk/viewer/page";
import { type ReactNode, useMemo, useRef } from "react";
import { useAsk, useFileKey } from "../../client.js";
import { useKept, useRequester, useWaiting } from "../../desk.js";
import { type DesignVersion, historyVersions } from "../../history/entries.js";
import {
  CanvasCorner,
  NetChip,
  Segmented,
  Select,
  ToolButton,
  useDesign,
  useKeyedState,
  useOnChange,
} from "../../kit.js";
import type { DesignIndex } from "../../lib/design-index.js";
import { changedView, type DesignViewState, type DrawerTab } from "../../lib/view-state.js";
import { Board3DLazy, CameraChoices, type LayerRow, type SceneControls, ZoomButtons3D } from "../../viewer.js";
import type { DesignInfo, DesignStageProps } from "../inputs.js";
import { useAnalyses } from "./analyses.js";
import type { Place } from "./camera.js";
import { DesignBar } from "./DesignBar.js";
import { useDrawer } from "./drawer.js";
import { FileView } from "./FileView.js";
import { useSavedSince } from "./file-items.js";
import { LayersPanel } from "./LayersPanel.js";
import { PlanPanel, usePlan } from "./plan.js";
import { baseInEffect, compareBases, compareVersions, previousStep, rowView, sheetOfRow } from "./versions.js";
import "./design.css";

/**
 * One shared array, because FileView's memo for the highlighted nets compares by identity; a new
 * empty array at each render would highlight anew each time.
 */
const NO_NETS: readonly string[] = [];

/** Until it is known how staged changes go into the design as it is now, they show on the one that they were made on. */
const LACKS_SAVED = "Without what was saved since";

const MODES = [
  { value: "2d", label: "2D" },
  { value: "3d", label: "3D" },
] as const;

/**
 * Picks the file: the board, or the chosen sheet with the design's main schematic as fallback.
 * Without one, nothing is drawn. The key makes React build a new Stage when the kind changes, so
 * refs and local state of one stage don't leak into the other.
 */
export function DesignStage(props: DesignStageProps) {
  const { kind, info, view } = props;
  const design = info.designs[0];
  const file = kind === "pcb" ? design?.pcb : (view.sheet ?? design?.sch);
  return file && <Stage key={kind} {...props} file={file} />;
}

function Stage(props: DesignStageProps & { file: string }) {
  const { kind, file, project, thread, threads, view, setView, aside } = props;
  // The patch goes onto the view that `setView` hands in, not onto the one of this render.
  // `turnToTarget` relies on this when it changes the mode and then the page in one go.
  const change = (patch: Partial<DesignViewState>) => setView((view) => changedView(view, patch));
  const fileVersion = useFileKey(project.id, file);
  const controls = useRef<SceneControls>(null);
  const board = kind === "pcb";
  const otherSheets = board ? [] : props.info.schematics.filter((sheet) => sheet !== file);
  // One key for the other sheets together. FileView makes it part of its question which of them
  // changed, so a new key asks again.
  const othersVersion = useFileKey(project.id, ...otherSheets);
  const { pro } = props.info.designs[0]!;
  const proVersion = useFileKey(project.id, pro);
  const solid = board && view.mode === "3d";
  const ownPages = props.info.pages.filter((page) => page.file === file);
  // A kept page may belong to another sheet; then the first use of this one shows.
  const page = ownPages.find(({ path }) => path === view.page) ?? ownPages[0];
  const apart = [...props.info.unused, ...props.info.unread].includes(file);
  const place = useSheetPlace(page, props.info);

  const staged = useStagedNow(props);
  const versions = useMemo(() => compareVersions(project, thread, staged.preview), [project, thread, staged.preview]);
  // The base `before:abc` yields `abc`; any other form yields undefined, and so no `made` below.
  const begun = /^before:(.+)/.exec(view.base)?.[1];
  // `version` is what shows, undefined for the files on disk; `made` is the one whose state before
  // it serves as base. An id is sought among the versions to compare first, then in the whole
  // history.
  const [version, made] = useMemo(() => {
    const find = (wanted: string | null | undefined) => {
      const isIt = ({ id }: { id: string }) => id === wanted;
      return wanted ? (versions.find(isIt) ?? historyVersions(project, threads).find(isIt)) : undefined;
    };
    return [find(view.checkpoint), find(begun)];
  }, [view.checkpoint, begun, versions, project, threads]);
  const commit = version?.commit ?? null;

  const previous = useMemo(() => previousStep(project, threads, kind, version), [project, threads, kind, version]);
  const bases = compareBases(versions, thread, previous, made);
  // May differ from `view.base`, so what follows goes by `base`.
  const base = baseInEffect(view.base, bases, versions);
  // 3D has no comparison, but `view.comparing` is left as it is, so the comparison returns with
  // 2D.
  const comparable = bases.length > 0 && !solid;
  const comparing = view.comparing && comparable;
  const isMade = version ? version.id === made?.id : project.tree === made?.meanwhile?.tree;
  // For the version `draft-7` the base has to be `cp:draftbase-7`: targets are named when staged
  // changes are compared with what they were made on.
  const targets = base?.value === version?.id.replace("draft-", "cp:draftbase-") ? version?.targets : undefined;
  // The preview's base wins, as it is newer than the draft's own; null for anything but staged
  // changes.
  const stagedOn = (version?.id.startsWith("draft-") && (staged.preview ?? thread?.draft)?.base) || null;
  const isBehind = useSavedSince(project.id, file, stagedOn, fileVersion);
  const lacks = isBehind
    ? joined([LACKS_SAVED, staged.error ?? "applying keeps what these changes leave alone"], staged.error ? ". " : "; ")
    : null;
  // `meanwhile` is passed on if what shows is `made` itself, or files on disk with the same tree,
  // and the base is the state before it. Against another base the split into own and others'
  // changes would not fit.
  const compare = comparing && {
    commit: base && base.commit !== commit ? base.commit : null,
    meanwhile: isMade && base?.value === `before:${made?.id}` ? made?.meanwhile : undefined,
    head: (
      <>
        <Select
          quiet
          label="Compare with"
          value={base?.value ?? "start"}
          options={bases}
          onChange={(base) => change({ base, linked: false })}
        />
        {targets && <span className="small">{`Impedance targets: ${targets.join(", ")}`}</span>}
        {lacks && <span className="small muted">{lacks}</span>}
      </>
    ),
    others: { files: otherSheets, version: othersVersion, onOpen: (sheet: string) => change({ sheet }) },
    project: { file: pro, version: proVersion },
  };
  // Switching off closes the tool if it is the comparison; another open tool stays.
  const toggleCompare = () =>
    change(
      comparing
        ? { comparing: false, tool: view.tool === "compare" ? null : view.tool }
        : { ...rowView(view, version ?? null), comparing: true, tool: "compare" },
    );

  const { index } = useDesign();
  const request = useRequester();
  const target = useWaiting("camera");
  // What was wrong there may be mended as the file changes, and is not so in another use of the sheet.
  const [located, setLocated] = useKeyedState<Place | null>(`${fileVersion} ${page?.path}`, null);
  // Does nothing until the index has come, which is why `turnToTarget` runs again once `index ===
  // null` changes.
  const turnToPage = (refs: readonly string[], nets: readonly string[]) => {
    const most = !board && index ? pageOf(refs, nets, index, page?.path, props.info.schematics) : undefined;
    if (most) change(most);
  };
  // A box or a request for what is marked names no part or net to find a page by, so it leaves the
  // view alone. Other requests need the 2D picture and leave 3D first.
  const turnToTarget = () => {
    if (!target || target.kind === "box" || target.kind === "marked") return;
    if (solid) change({ mode: "2d" });
    turnToPage(target.kind === "parts" ? target.refs : [], target.kind === "net" ? [target.name] : []);
  };
  useOnChange(target, turnToTarget);
  useOnChange(index === null, turnToTarget);
  // A request is carried out on one stage. What was picked there is to be found on the other one, too.
  const refs = props.picked.flatMap(({ ref }) => ref ?? []);
  // As text, picks compare by content. With nothing picked this is `[[],[]]`, the same as the
  // default below, so an empty pick moves no camera.
  const picks = JSON.stringify([refs, props.nets]);
  const [shownPicks, setShownPicks] = useKept(`${kind} picks`, "[[],[]]");
  // The key is constant, so picks made later on this stage don't start it. A waiting request goes
  // first, and a comparison keeps its own view.
  useOnChange(null, () => {
    if (target || comparing || picks === shownPicks) return;
    turnToPage(refs, props.nets);
    request("camera", { kind: "marked" });
  });
  // What is picked here counts as shown, so coming back with the same picks leaves the camera
  // where it was.
  useOnChange(picks, () => setShownPicks(picks));

  // A tab without content in the present state is false and filtered out below; the history is
  // offered in every state.
  const offered: (DrawerTab | false)[] = [
    Boolean(aside) && "inspector",
    board && !solid && "layers",
    board && !solid && "rf",
    board && "impedance",
    Boolean(props.stackup) && "stackup",
    board && !solid && Boolean(project.layout?.head) && "plan",
    comparing && "compare",
    "history",
  ];
  const drawer = useDrawer(
    props,
    offered.filter((tab) => tab !== false),
  );
  // Needs the active tab, so it has to follow `useDrawer`.
  const analyses = useAnalyses(props, file, fileVersion, drawer.active);
  const plan = usePlan(project, drawer.active === "plan");
  // Keeps its identity while neither source changes, as FileView's own memo depends on it.
  const marks = useMemo(() => [...analyses.marks, ...plan.marks], [analyses.marks, plan.marks]);
  const onShow = (row: DesignVersion | null) => {
    const sheet = sheetOfRow(row, file, otherSheets);
    change({ ...rowView(view, row), ...(sheet && { sheet }) });
  };
  // A function, because the list of changes and the layers are known inside FileView. The 3D
  // branch passes null and no layers, as neither tab is offered there.
  const renderDrawer = (changes: ReactNode, layers: readonly LayerRow[]) =>
    drawer.render({
      inspector: () => aside,
      layers: () => (
        <LayersPanel
          layers={layers}
          view={view.layers}
          heat={analyses.heat}
          onChange={(layers) => change({ layers })}
        />
      ),
      rf: analyses.rfTool,
      impedance: analyses.impedanceTool,
      stackup: props.stackup,
      plan: () => <PlanPanel asked={plan.asked} />,
      compare: () => changes,
      history: () => props.historyPanel({ shown: version?.id, onShow }),
    });

  // The last picked item with a `uuid` decides, even if it has no net and an earlier one has.
  // Parts are picked by `ref` in FileView and so don't count.
  const pickedNet = props.picked.findLast(({ uuid }) => uuid)?.net;
  const corners = board && (
    <CanvasCorner at="tl">
      <Segmented label="Picture" options={MODES} value={view.mode} onChange={(mode) => change({ mode })} />
      {!solid && pickedNet && <NetChip name={pickedNet} />}
      {solid && <CameraChoices controls={controls} ortho={view.ortho} onOrtho={(ortho) => change({ ortho })} />}
    </CanvasCorner>
  );

  return (
    <>
      <DesignBar stage={props} file={file} page={page} version={version} lacks={lacks} change={change}>
        {drawer.button("layers")}
        {drawer.button("rf")}
        {drawer.button("impedance")}
        {drawer.button("stackup")}
        {comparable && <ToolButton c="compare" on={comparing} onClick={toggleCompare} />}
        {drawer.button("history")}
      </DesignBar>
      {solid ? (
        <div className="stage-body">
          <div className="stage-main">
            <Board3DLazy
              projectId={project.id}
              commit={commit}
              version={fileVersion}
              controls={controls}
              ortho={view.ortho}
            >
              {corners}
              <ZoomButtons3D controls={controls} />
              {commit === null && <Bodiless projectId={project.id} version={fileVersion} />}
            </Board3DLazy>
          </div>
          {renderDrawer(null, [])}
        </div>
      ) : (
        <FileView
          kind={kind}
          projectId={project.id}
          file={file}
          commit={commit}
          version={fileVersion}
          place={place}
          compare={compare || null}
          located={located?.file === file ? located : null}
          onLocated={setLocated}
          shows={comparing ? `${version?.id} ${base?.value}` : analyses.line}
          layers={board ? view.layers : null}
          apart={apart}
          picked={props.picked.filter((pick) => (pick.ref && !apart) || pick.file === file)}
          onPick={analyses.onPick}
          nets={apart ? NO_NETS : analyses.nets}
          marks={marks}
          corners={
            <>
              {corners}
              {!comparing && analyses.legend}
            </>
          }
          drawer={renderDrawer}
        />
      )}
    </>
  );
}

/** How the chat's staged changes go into the design as it is now, while they are shown or compared with. */
function useStagedNow({ project, thread, info, view }: DesignStageProps) {
  const { pro, pcb } = info.designs[0]!;
  // Spans the project file, the board and every schematic, so saving any of them asks for a new
  // preview.
  const files = useFileKey(project.id, pro, pcb, ...info.schematics);
  const { id, draft } = thread ?? {};
  const isShown = view.checkpoint === `draft-${id}`;
  // Asked while the staged changes show, or while they are the base of a comparison; otherwise the
  // question is null.
  const isAsked = draft && id && (isShown || (view.comparing && view.base === `cp:draft-${id}`));
  const { answer, error } = useAsk("draft.preview", isAsked ? { threadId: id } : null, {
    version: `${draft?.head} ${files}`,
    delayMs: SAVING_MS,
  });
  const preview = useMemo(() => {
    // An answer for an earlier head is dropped, so new staged changes never show with an old
    // preview.
    if (!draft || answer?.staged !== draft.head) return null;
    // Beside the files themselves, what the changes were made on is another version.
    return isShown ? answer : { ...answer, base: draft.base };
  }, [draft, answer, isShown]);
  return { preview, error };
}

/** KiCad saves a design's files one after the other. */
const SAVING_MS = 500;

/** A board has no page. */
function useSheetPlace(page: SheetPage | undefined, { sheets, variables }: DesignInfo): SheetPlace | undefined {
  // The text serves as key: a new `info` with equal content gives the same place object, and
  // FileView sees no new source.
  const place = page && JSON.stringify({ ...page, count: sheets, variables });
  return useMemo(() => (place ? JSON.parse(place) : undefined), [place]);
}

/** Says why parts show as bare pads: KiCad's own 3D models are a package of their own. */
function Bodiless({ projectId, version }: { projectId: string; version: string }) {
  // The zeros hold until an answer comes, so nothing shows before.
  const {
    missing = 0,
    unknown = 0,
    none = 0,
  } = useAsk("board.bodies", { projectId }, { version }).answer?.bodies ?? {};
  // Parts that have no model at all don't raise the note by themselves; they are added to it. With
  // 2 missing, 1 unknown and 3 without, it tells of 3 not found and 3 more.
  if (missing + unknown === 0) return null;
  return (
    <CanvasCorner at="bl">
      <span className="status">
        3D model not found: {plural(missing + unknown, "part")}
        {unknown > 0 && " · KiCad’s own are not installed"}
        {none > 0 && ` · ${plural(none, "more has none", "more have none")}`}
      </span>
    </CanvasCorner>
  );
}

/**
 * The page that has most of the parts and of the nets' pins. None when the shown one has any, and for what is drawn
 * outside the project's folder alone.
 */
function pageOf(
  refs: readonly string[],
  nets: readonly string[],
  index: DesignIndex,
  shown: string | undefined,
  sheets: readonly string[],
): Pick<DesignViewState, "sheet" | "page"> | undefined {
  const pins = nets.flatMap((name) => index.nets.get(name)?.nodes ?? []);
  // A part counts once for each of its pins on the nets, so one with four pins there weighs four
  // times.
  const parts = [...refs, ...pins.map(({ ref }) => ref)]
    .flatMap((ref) => index.parts.get(ref) ?? [])
    .filter(({ sheet }) => sheet && sheets.includes(sheet));
  const pages = groupBy(parts, ({ sheetName }) => sheetName);
  // With two parts on `/a/` and one on `/b/`, `/a/` wins while `/c/` shows, but nothing changes
  // while `/b/` shows. Without any part there is no group, and the result is undefined.
  const [most] = (!pages.has(shown) && greatest(pages.values(), ({ length }) => length)) || [];
  return most && { sheet: most.sheet, page: most.sheetName ?? null };
}

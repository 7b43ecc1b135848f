// The 2D picture of one version of a sheet or the board, with what is picked, lit, located or changed marked on it.

import type { Box } from "@gavrovesk/protocol/box";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import type { SheetPlace } from "@gavrovesk/viewer/page";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { useKept } from "../../desk.js";
import type { Meanwhile } from "../../history/entries.js";
import { useDesign, useKeyedState, useStable, ZoomButtons } from "../../kit.js";
import { netIn, netOnBoard } from "../../lib/design-index.js";
import { fileUrl } from "../../lib/files.js";
import { changeBox, changeMarks, lineMark, type Mark, PICK_COLOR, pinMarks, regionMarks } from "../../lib/marks.js";
import type { LayerView } from "../../lib/view-state.js";
import {
  type CameraPlace,
  type LayerRow,
  type PickPoint,
  useShownFile,
  ViewerCanvas,
  type ViewerHost,
} from "../../viewer.js";
import type { PickedItem } from "../inputs.js";
import { CompareDrawer } from "./CompareDrawer.js";
import { type Place, useCamera } from "./camera.js";
import { changedSheets, compareWith, useAnswer, useOpenFile } from "./file-items.js";
import type { ChangeRow } from "./items.js";
import { changesTo } from "./versions.js";

/** The design's sheets beside the shown one. */
export interface OtherSheets {
  files: readonly string[];
  version: string;
  onOpen(file: string): void;
}

export interface FileViewProps {
  kind: TextKind;
  projectId: string;
  file: string;
  /** Null for the file on disk. */
  commit: string | null;
  version: string;
  place: SheetPlace | undefined;
  /**
   * `commit` is null when the base is the shown version; `head` stands on top of the compare drawer. `meanwhile` is
   * what others did to the files while the chat worked whose changes are shown. `project` is KiCad's project file.
   */
  compare: {
    commit: string | null;
    head: ReactNode;
    meanwhile: Meanwhile | undefined;
    others: OtherSheets;
    project: { file: string; version: string };
  } | null;
  /** The place that was last asked for. It stays marked until the file changes. */
  located: Place | null;
  onLocated(place: Place): void;
  /** What the picture shows beside what is picked: whenever this changes, what stands out is brought in sight. */
  shows: string | null;
  /** Of a board. */
  layers: LayerView | null;
  /** The netlist lacks what is on this sheet. A part or net that has the same name there is another one. */
  apart: boolean;
  picked: readonly PickedItem[];
  onPick(pick: PickedItem, shift: boolean): void;
  /** To highlight; not while comparing. */
  nets: readonly string[];
  /** Of the analyses; not shown while comparing. */
  marks?: readonly Mark[];
  /** Over the picture, beside its own zoom buttons. */
  corners: ReactNode;
  drawer(compare: ReactNode, layers: readonly LayerRow[]): ReactNode;
}

const PICKED_COLOR = "#e08a4c";
const NO_NETS: readonly string[] = [];
const NO_CHANGES: readonly ChangeRow[] = [];

export function FileView(props: FileViewProps) {
  const { kind, projectId, file, commit, version, compare, layers, picked, nets } = props;
  const [host, setHost] = useState<ViewerHost | null>(null);
  const [left, setLeft] = useKept<{ file: string; place: CameraPlace | null } | null>(`${kind} camera`, null);
  const onHost = (made: ViewerHost | null) => {
    if (host && !made) setLeft({ file, place: host.place() });
    if (left?.place && left.file === file) made?.goTo(left.place);
    setHost(made);
  };
  const source = { url: fileUrl(projectId, file, commit), path: file, version: commit ?? version, place: props.place };
  const { shown, status } = useShownFile(host, { ...source, missing: commit ? "No file" : "Can’t read" });
  // While another sheet loads, the last one's picture stays, but nothing is to be found on it.
  const open = useOpenFile(kind, shown?.path === file ? shown : null);
  const { index } = useDesign();

  const select = useStable(async (id: string | null, shift: boolean, point: PickPoint | null) => {
    const item = await open?.thread.ask("pick", id, point);
    if (!item) return;
    const { key: uuid, layer, ...named } = item;
    const drawn = named.net && netOnBoard(index, named.net);
    const { ref, net } = props.apart ? {} : { ref: named.ref, net: drawn };
    const label = drawn ? named.label.replace(unescapeNet(named.net!), () => unescapeNet(drawn)) : named.label;
    const place = layer && point && { track: uuid, layer, ...point };
    props.onPick(ref ? { ref, label } : { uuid, label, file, ...(net && { net }), ...(place && { place }) }, shift);
  });
  useEffect(() => host?.onSelect(select), [host, select]);
  useEffect(() => {
    host?.setLayers((name) => !layers?.hidden.has(name));
    host?.setZones(layers?.zones ?? true);
  }, [host, layers]);

  const baseUrl = compare?.commit ? fileUrl(projectId, file, compare.commit) : null;
  const meanwhileTo = (file: string) =>
    changesTo(file, compare?.meanwhile, compare?.others.files).map(
      ({ from, to }) => [from && fileUrl(projectId, file, from), fileUrl(projectId, file, to)] as const,
    );
  const meanwhile = meanwhileTo(file);
  const { file: pro = "", version: proVersion } = compare?.project ?? {};
  const sinceBase = [fileUrl(projectId, pro, compare?.commit), fileUrl(projectId, pro, commit)] as const;
  const project = [sinceBase, ...meanwhileTo(pro)];
  const [comparison, isCompared] = useAnswer(
    open,
    compare && [baseUrl, ...meanwhile, ...project, proVersion].join(),
    (thread, signal) => compareWith(baseUrl, meanwhile, project, thread, signal),
  );
  const changes = comparison && "rows" in comparison ? comparison.rows : null;
  const others = compare?.commit && compare.others.files.length > 0 ? compare.others : null;
  const [changedToo] = useAnswer(open, others && [compare?.commit, commit, others.version].join(), (thread, signal) =>
    changedSheets(
      others!.files,
      (sheet) => [fileUrl(projectId, sheet, compare!.commit), fileUrl(projectId, sheet, commit)],
      thread,
      signal,
    ),
  );
  // While comparing, only what changed stands out.
  const highlighted = useMemo(
    () => (changes ? NO_NETS : nets.map((net) => netIn(kind, index, net).name)),
    [changes, nets, kind, index],
  );
  useEffect(() => host?.highlightNets(highlighted), [host, highlighted]);
  const [focused, setFocused] = useKeyedState<number | null>(comparison, null);
  const focusChange = (row: number) => {
    setFocused(row);
    const box = changes?.[row] && changeBox(changes[row]);
    if (box) host?.zoomTo(box);
  };

  const lit = nets.map((net) => netIn(kind, index, net));
  const [netBoxes] = useAnswer(open, lit.length > 0 ? JSON.stringify(lit) : null, (thread) =>
    thread.ask("netBoxes", lit),
  );
  const [pickedBoxes] = useAnswer(open, picked.length > 0 ? JSON.stringify(picked) : null, (thread) =>
    thread.ask("boxesOf", picked),
  );
  const located = open && props.located;
  // What is marked is to be seen, until the person chooses layers. While comparing, none of it is marked.
  const marked = !changes && (located || picked.length > 0) ? JSON.stringify([located, picked]) : null;
  const [top, isTopKnown] = useAnswer(open, marked, (thread) => thread.ask("topLayer", located, picked));
  const [chosen] = useKeyedState(marked, layers);
  useEffect(() => {
    if (isTopKnown) host?.setTop((chosen === layers && top) || undefined);
  }, [host, isTopKnown, top, chosen, layers]);
  const marks = useMemo(() => {
    if (changes) return changeMarks(changes, focused);
    const strong = (boxes: Box[] | null, color: string) =>
      (boxes ?? []).map((box): Mark => ({ kind: "box", box, color, strong: true }));
    return [
      ...(located ? placeMarks(located) : []),
      ...strong(netBoxes, PICK_COLOR),
      ...strong(pickedBoxes, PICKED_COLOR),
      ...(props.marks ?? []),
    ];
  }, [changes, focused, located, netBoxes, pickedBoxes, props.marks]);
  const dim = changes ? marks.length > 0 : kind === "sch" && Boolean(netBoxes?.length);

  const isNew = open?.url === source.url && open.version === source.version && isCompared;
  const onHand = useCamera(host, open, {
    changes: compare && (isNew ? (changes ?? NO_CHANGES) : "awaited"),
    nets: lit,
    picked,
    shows: props.shows,
    onLocated: props.onLocated,
  });

  const missing = status && !status.busy ? { failure: status.text } : null;
  const drawer = compare && (
    <CompareDrawer
      title={
        <>
          {compare.head}
          {others && <ChangedToo sheets={changedToo} onOpen={others.onOpen} />}
        </>
      }
      comparison={missing ?? comparison}
      theirs={compare.meanwhile?.title}
      focus={focused}
      onFocus={focusChange}
    />
  );
  return (
    <div className="stage-body">
      <div className="stage-main" onWheelCapture={onHand} onPointerDownCapture={onHand}>
        <ViewerCanvas kind={kind} onHost={onHost} status={status} marks={marks} dim={dim}>
          {props.corners}
          <ZoomButtons onZoom={(factor) => host?.zoomBy(factor)} onFit={() => host?.fit()} />
        </ViewerCanvas>
      </div>
      {props.drawer(drawer, shown?.layers ?? [])}
    </div>
  );
}

/** `sheets` is null while that is not known. */
function ChangedToo({ sheets, onOpen }: { sheets: readonly string[] | null } & Pick<OtherSheets, "onOpen">) {
  if (!sheets) return <span className="small muted">This sheet only</span>;
  if (sheets.length === 0) return <span className="small muted">No other sheet changed</span>;
  const labels = sheetLabels(sheets);
  return (
    <span className="row wrap small muted">
      Also changed:
      {sheets.map((sheet, i) => (
        <button key={sheet} type="button" className="link" onClick={() => onOpen(sheet)}>
          {labels[i]}
        </button>
      ))}
    </span>
  );
}

function placeMarks(place: Place): Mark[] {
  if (place.kind === "regions") return place.regions.flatMap(regionMarks);
  const onBoard = place.file.endsWith(".kicad_pcb");
  return [...(place.lines ?? []).map((points) => lineMark(points, onBoard)), ...pinMarks(place.at)];
}

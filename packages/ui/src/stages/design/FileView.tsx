// The 2D picture of one version of a sheet or the board, with what is picked, lit, located or changed marked on it.

import type { Box } from "@gavrovesk/protocol/box";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { useDesign, useKeyedState, useOnChange, useStable, ZoomButtons } from "../../kit.js";
import { fileUrl } from "../../lib/files.js";
import { changeMarks, type Mark, PICK_COLOR, pinMark } from "../../lib/marks.js";
import type { LayerView } from "../../lib/view-state.js";
import { type LayerRow, type PickPoint, useShownFile, ViewerCanvas, type ViewerHost } from "../../viewer.js";
import type { FocusRequest, ItemFocus, PickedItem, Pin } from "../inputs.js";
import { CompareDrawer } from "./CompareDrawer.js";
import { compareWith, type OpenFile, useAnswer, useOpenFile } from "./file-items.js";
import type { NetPins } from "./items.js";

export interface FileViewProps {
  kind: TextKind;
  projectId: string;
  file: string;
  /** Null for the file on disk. */
  commit: string | null;
  version: string;
  /** `commit` is null when the base is the shown version; `head` stands on top of the compare drawer. */
  compare: { commit: string | null; head: ReactNode } | null;
  pin: Pin | null;
  /** Of a board. */
  layers: LayerView | null;
  picked: readonly PickedItem[];
  onPick(pick: PickedItem, shift: boolean): void;
  focus: ItemFocus | null;
  frame?: FocusRequest<{ box: Box }> | null;
  /** To highlight. */
  nets: readonly string[];
  /** Of the analyses; not shown while comparing. */
  marks?: readonly Mark[];
  /** Over the picture, beside its own zoom buttons. */
  corners: ReactNode;
  drawer(compare: ReactNode, layers: readonly LayerRow[]): ReactNode;
}

const PICKED_COLOR = "#e08a4c";
/** How much shows round a located point, in mm. */
const PIN_SURROUND = 4;

export function FileView(props: FileViewProps) {
  const { kind, projectId, file, commit, version, compare, pin, layers, picked, nets, frame } = props;
  const [host, setHost] = useState<ViewerHost | null>(null);
  const { shown, status } = useShownFile(host, {
    url: fileUrl(projectId, file, commit),
    path: file,
    version: commit ?? version,
    missing: commit ? "No file" : "Can’t read",
  });
  // While another sheet loads, the last one's picture stays, but nothing is to be found on it.
  const open = useOpenFile(kind, shown?.path === file ? shown : null);
  const { index } = useDesign();
  const netPins = (name: string): NetPins => ({ name, nodes: index?.nets.get(name)?.nodes ?? [] });

  const select = useStable(async (id: string | null, shift: boolean, point: PickPoint | null) => {
    const item = await open?.thread.ask("pick", id, point);
    if (!item) return;
    const { key: uuid, label, ref, net } = item;
    props.onPick(ref ? { ref, label } : { uuid, label, file, ...(net && { net }) }, shift);
  });
  useEffect(() => host?.onSelect(select), [host, select]);
  useEffect(() => {
    host?.setLayers((name) => !layers?.hidden.has(name));
    host?.setZones(layers?.zones ?? true);
  }, [host, layers]);
  useEffect(() => host?.highlightNets(nets), [host, nets]);

  // Each request moves the camera once: a new version of the file leaves it where the person has put it since.
  useOnChange(`${pin?.n} ${open?.path}`, () => {
    if (!pin || open?.path !== pin.file) return;
    host?.zoomTo({
      x1: pin.x - PIN_SURROUND,
      y1: pin.y - PIN_SURROUND,
      x2: pin.x + PIN_SURROUND,
      y2: pin.y + PIN_SURROUND,
    });
  });
  useOnChange(`${frame?.n} ${host === null}`, () => {
    const box = frame?.box;
    if (box) host?.zoomTo(box, Math.max(1.5, 0.25 * Math.max(box.x2 - box.x1, box.y2 - box.y1)));
  });
  const { focus } = props;
  useFocus(host, open, focus?.n, focus?.ref ?? (focus?.net && index ? netPins(focus.net) : undefined));

  const baseUrl = compare?.commit ? fileUrl(projectId, file, compare.commit) : null;
  const comparison = useAnswer(open, compare && (baseUrl ?? ""), (thread, signal) =>
    compareWith(baseUrl, thread, signal),
  );
  const changes = comparison && "rows" in comparison ? comparison.rows : null;
  const [focused, setFocused] = useKeyedState<number | null>(comparison, null);
  const focusChange = (row: number) => {
    setFocused(row);
    const box = changes?.[row]?.after.box;
    if (box) host?.zoomTo(box);
  };

  const lit = nets.map(netPins);
  const netBoxes = useAnswer(open, lit.length > 0 ? JSON.stringify(lit) : null, (thread) =>
    thread.ask("netBoxes", lit),
  );
  const pickedBoxes = useAnswer(open, picked.length > 0 ? JSON.stringify(picked) : null, (thread) =>
    thread.ask("boxesOf", picked),
  );
  const located = open && pin;
  const marks = useMemo(() => {
    if (changes) return changeMarks(changes, focused);
    const strong = (boxes: Box[] | null, color: string) =>
      (boxes ?? []).map((box): Mark => ({ kind: "box", box, color, strong: true }));
    return [
      ...(located ? [pinMark(located)] : []),
      ...strong(netBoxes, PICK_COLOR),
      ...strong(pickedBoxes, PICKED_COLOR),
      ...(props.marks ?? []),
    ];
  }, [changes, focused, located, netBoxes, pickedBoxes, props.marks]);
  const dim = changes !== null || (kind === "sch" && Boolean(netBoxes?.length));

  const missing = status && !status.busy ? { failure: status.text } : null;
  const drawer = compare && (
    <CompareDrawer title={compare.head} comparison={missing ?? comparison} focus={focused} onFocus={focusChange} />
  );
  return (
    <div className="stage-body">
      <div className="stage-main">
        <ViewerCanvas kind={kind} onHost={setHost} status={status} marks={marks} dim={dim}>
          {props.corners}
          <ZoomButtons onZoom={(factor) => host?.zoomBy(factor)} onFit={() => host?.fit()} />
        </ViewerCanvas>
      </div>
      {props.drawer(drawer, shown?.layers ?? [])}
    </div>
  );
}

/** Frames a part or a net once for each request and file. A request that finds nothing waits for a later load. */
function useFocus(
  host: ViewerHost | null,
  open: OpenFile | null,
  n: number | undefined,
  target: string | NetPins | undefined,
) {
  const done = useRef("");
  const request = `${n} ${open?.path}`;
  const key = target === undefined ? null : `${n} ${JSON.stringify(target)}`;
  useAnswer(open, key, async (thread, signal) => {
    const box = target !== undefined && done.current !== request && (await thread.ask("focusBox", target));
    if (!box || signal.aborted) return;
    done.current = request;
    host?.zoomTo(box);
  });
}

// Where the camera of a file's view goes: to what is asked for, and to what stands out in a picture that is shown anew.

import { type Box, boxesMeet, boxOf, grow } from "@gavrovesk/protocol/box";
import { useMemo, useRef } from "react";
import { type CameraTarget, useRequest, useRequester, useWaiting } from "../../desk.js";
import { useDesign, useOnChange } from "../../kit.js";
import { netIn } from "../../lib/design-index.js";
import { type PlacedChange, unionBox } from "../../lib/marks.js";
import type { ViewerHost } from "../../viewer.js";
import type { PickedItem } from "../inputs.js";
import { type OpenFile, unlessFailed } from "./file-items.js";
import type { NetPins } from "./items.js";

export type Place = Extract<CameraTarget, { file: string }>;

export interface Standing {
  /** Null while nothing is compared. */
  changes: readonly PlacedChange[] | "awaited" | null;
  /** The lit ones. */
  nets: readonly NetPins[];
  picked: readonly PickedItem[];
  /** As of `FileViewProps`. */
  shows: string | null;
  onLocated(place: Place): void;
}

/** How much shows round a located point, in mm. */
const PIN_SURROUND = 4;
const SOUGHT_MS = 10_000;

/** Answers what to call when the person's hand is on the picture. */
export function useCamera(host: ViewerHost | null, open: OpenFile | null, standing: Standing): () => void {
  const { changes, nets, picked, shows, onLocated } = standing;
  const { index } = useDesign();
  const request = useRequester();
  const waiting = useWaiting("camera");
  const [asked, moved] = [useRef(0), useRef(0)];
  const missing = useRef<CameraTarget>(null);
  // Dimmed, with all that stands out elsewhere, a picture reads as if there were none. What was asked for goes
  // first, unless this file lacks it.
  const seekMarked = () => {
    if (!waiting || waiting.kind === "marked" || waiting === missing.current) request("camera", { kind: "marked" });
  };
  useOnChange(shows, () => (changes || nets.length > 0) && seekMarked());
  useOnChange(waiting, () => {
    asked.current = performance.now();
  });

  /** Null for what is not in this file, and for marks of which some are in sight. */
  const boxFor = async (target: CameraTarget): Promise<Box | null> => {
    if (!host || !open) return null;
    const { thread, path } = open;
    if (target.kind === "box") return target.box;
    if (target.kind === "marked") {
      if (!changes)
        return (await thread.ask("outOfSight", nets, picked, host.view()).catch(unlessFailed(thread))) ?? null;
      const boxes = changes === "awaited" ? [] : changedBoxes(changes);
      return boxes.some((box) => boxesMeet(box, host.view())) ? null : (unionBox(boxes) ?? null);
    }
    if ("file" in target && target.file !== path) return null;
    if (target.kind === "place") return grow(boxOf([...target.at, ...(target.lines?.flat() ?? [])]), PIN_SURROUND);
    if (target.kind === "net" && !index) return null;
    const items =
      target.kind === "net" ? netIn(path.endsWith(".kicad_pcb") ? "pcb" : "sch", index, target.name) : target.refs;
    const box = await thread.ask("focusBox", items).catch(unlessFailed(thread));
    const regions = target.kind === "regions" ? target.regions.map((region) => region.box) : [];
    return unionBox([...regions, ...(box ? [box] : [])]) ?? null;
  };
  const withLines = async (target: CameraTarget): Promise<CameraTarget> => {
    if (target.kind !== "place" || target.file !== open?.path) return target;
    // The ends of a missing connection are two places.
    const isOne = target.lineIds !== undefined || target.at.length === 1;
    const at =
      isOne && target.finding && (await open.thread.ask("troubleOn", target.finding).catch(unlessFailed(open.thread)));
    if (at) return { ...target, at: [at], lines: [] };
    if (!target.lineIds) return target;
    const lines = await open.thread.ask("linesOf", target.lineIds).catch(unlessFailed(open.thread));
    return lines?.length ? { ...target, at: [], lines } : target;
  };
  // A target that is not found waits for the next versions of the file. One that comes much later would surprise.
  const ready = useMemo(() => open && { open, index, changes }, [open, index, changes]);
  const sought = useRef<{ target: CameraTarget; since: number }>(null);
  const isKnown = changes !== "awaited" && (index !== null || nets.length === 0);
  useRequest("camera", ready, async (target, signal) => {
    if (target.kind === "marked" && !isKnown) return false;
    if (sought.current?.target !== target) sought.current = { target, since: Date.now() };
    if (Date.now() - sought.current.since > SOUGHT_MS) return;
    const shown = await withLines(target);
    const box = await boxFor(shown);
    // Somebody who has turned to another place meanwhile is left there.
    if (moved.current > asked.current) return;
    if (signal.aborted) return false;
    if (!box) {
      missing.current = target;
      return target.kind === "marked";
    }
    const margin = Math.max(1.5, 0.25 * Math.max(box.x2 - box.x1, box.y2 - box.y1));
    if (!changes && "file" in shown) {
      // Before the picture moves there, or it would be drawn with the front on top first.
      const top = await open?.thread.ask("topLayer", shown, picked).catch(unlessFailed(open.thread));
      host?.setTop(top || undefined);
    }
    host?.zoomTo(box, target.kind === "box" ? margin : undefined);
    if ("file" in shown) onLocated(shown);
  });
  return () => {
    moved.current = performance.now();
  };
}

/** Where they are now; those of others only when there are none besides. */
function changedBoxes(changes: readonly PlacedChange[]): Box[] {
  const placed = changes.flatMap(({ before, after, theirs, follows }) => {
    const box = (after ?? before)?.box;
    return box && !follows ? { box, theirs } : [];
  });
  const own = placed.filter(({ theirs }) => !theirs);
  return (own.length > 0 ? own : placed).map(({ box }) => box);
}

// The layout plan beside the board: what goes where, and how far the routing has come. Its
// regions lie on the board meanwhile.

import { type LayoutKind, type LayoutRecord, regionName } from "@gavrovesk/protocol/layout/document";
import type { ProjectState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { useMemo } from "react";
import { type Asked, useAsk } from "../../client.js";
import { useRequester } from "../../desk.js";
import { ErrorNotice, Loading, useLayerLabel } from "../../kit.js";
import { regionMarks } from "../../lib/marks.js";
import { capitalize, linesOf } from "../../lib/text.js";

/**
 * What each builder in `GROUPS` returns and `Row` draws, so every kind of plan item goes through
 * this one shape.
 */
interface PlanRow {
  /** Where its name may be another's, too. */
  id?: string;
  /**
   * Also the React key where `id` is absent, so such names must differ within their group.
   */
  name: string;
  detail: string;
  /**
   * Seen only in the row's tooltip, so it may run over several lines.
   */
  why: string;
  /**
   * Corners in the order x1, y1, x2, y2. A row that has them becomes a button; of the groups, only
   * the regions set it.
   */
  box?: LayoutRecord["regions"][number]["box"];
}

/**
 * Asks for the plan only while `open` and once the layout has a head; otherwise null stands in for
 * the question. The commit is part of the question, so a new head asks anew.
 */
export function usePlan({ id: projectId, layout }: ProjectState, open: boolean) {
  const commit = layout?.head;
  const asked = useAsk("layout.at", open && commit ? { projectId, commit } : null);
  const plan = asked.answer;
  // Memoized on the answer, so the marks keep their identity between renders until another plan
  // arrives; without an answer they are an empty list.
  return { asked, marks: useMemo(() => plan?.regions.flatMap(marksOf) ?? [], [plan]) };
}

export function PlanPanel({ asked: { answer, error, loading } }: { asked: Asked<LayoutRecord | null> }) {
  const layerLabel = useLayerLabel();
  // An answer already at hand stays on show while another loads, so the list doesn't give way to
  // the spinner.
  if (loading && !answer) return <Loading />;
  // The sections follow the order in which `GROUPS` is written, routing steps first.
  const all = answer
    ? Object.values(GROUPS).map(([heading, rowsOf]) => [heading, rowsOf(answer, layerLabel)] as const)
    : [];
  // A kind without items gets no heading. When this leaves nothing, the panel says so, unless an
  // error already explains the gap.
  const groups = all.filter(([, rows]) => rows.length > 0);
  return (
    <div className="plan scroll on-picture">
      <ErrorNotice error={error} />
      {groups.length === 0 && !error && <p className="group faint">Nothing planned</p>}
      {groups.map(([heading, rows]) => (
        <section key={heading} className="group">
          <h3>{heading}</h3>
          <div className="list">
            {rows.map((row) => (
              <Row key={row.id ?? row.name} {...row} />
            ))}
          </div>
        </section>
      ))}
    </div>
  );
}

function Row({ name, detail, why, box }: PlanRow) {
  const request = useRequester();
  // An empty detail takes its separator with it: "U1" with no detail gives "U1" on the first line,
  // not "U1 · ". The reason starts on the next line.
  const title = [[name, detail].filter(Boolean).join(" · "), why].join("\n");
  const words = (
    <>
      <span className="cut">{name}</span>
      <span className="cut small">{detail}</span>
    </>
  );
  // Without a box there is nothing for the camera to frame, so the row is no button.
  if (!box) {
    return (
      <div className="item" title={title}>
        {words}
      </div>
    );
  }
  const [x1, y1, x2, y2] = box;
  const show = () => request("camera", { kind: "box", box: { x1, y1, x2, y2 } });
  return (
    <button type="button" className="item" title={title} onClick={show}>
      {words}
    </button>
  );
}

/**
 * The builders stand outside any component and can't call hooks, so `PlanPanel` hands them the
 * layer labels.
 */
type RowsOf = (plan: LayoutRecord, layerLabel: (layer: string) => string) => PlanRow[];

/** By the kind of item, so that a plan holds none that is not shown. */
const GROUPS: { [Kind in LayoutKind]: [heading: string, rows: RowsOf] } = {
  step: [
    "Routing steps",
    ({ steps }) =>
      steps
        .toSorted((a, b) => a.order - b.order)
        .map(({ id, title, state, nets, reason }) => ({
          name: `${id} ${title}`,
          detail: capitalize(state),
          why: [nets.join(", "), reason].join("\n"),
        })),
  ],
  decision: [
    "Decisions",
    ({ decisions }) =>
      decisions.map(({ id, title, kind, status, text, reason }) => ({
        name: `${id} ${title}`,
        detail: capitalize(status === "superseded" || kind === "decision" ? status : kind),
        why: linesOf(text, reason),
      })),
  ],
  region: [
    "Regions",
    ({ regions, anchors }) =>
      regions.map((region) => {
        const { id, box, reason } = region;
        const name = regionName(region);
        const anchored = anchors.filter((anchor) => anchor.region === id).map(({ ref }) => ref);
        // The parts anchored here come first. Without them the id shows, unless it would repeat
        // the name: "Power" with the id "power" gets no detail, with "psu" it gets "psu".
        return { name, detail: anchored.join(", ") || (name.toLowerCase() === id ? "" : id), why: reason, box };
      }),
  ],
  anchor: [
    "Anchors",
    ({ anchors, regions }) =>
      anchors.map(({ ref, region: id, position, reason }) => {
        // Undefined for an anchor without a region, and for one whose region the plan doesn't
        // hold.
        const region = regions.find((each) => each.id === id);
        const place = position ? `${position.join(", ")} mm` : "";
        // The region's name wins, then its bare id; a position such as "10, 20 mm" shows only
        // where the anchor names no region.
        return { name: ref, detail: region ? regionName(region) : id || place, why: reason };
      }),
  ],
  edge: [
    "At the edge",
    ({ edges }) => edges.map(({ id, kind, edge, reason }) => ({ name: id, detail: edge ?? kind, why: reason })),
  ],
  outline: [
    "Outline",
    ({ outline }) =>
      outline ? [{ name: capitalize(outline.shape), detail: sizeText(outline.size), why: outline.reason }] : [],
  ],
  layers: [
    "Layers",
    ({ layers }, layerLabel) =>
      (layers?.roles ?? []).map(({ layer, role, net }) => ({
        name: layerLabel(layer),
        detail: [role, net].filter(Boolean).join(" "),
        why: layers!.reason,
      })),
  ],
  class: [
    "Net classes",
    ({ classes }) =>
      classes.map(({ id, kind, kicad, width, nets, reason }) => ({
        id,
        name: classes.some((other) => other.id !== id && other.kicad === kicad) ? `${kicad} · ${kind}` : kicad,
        detail: [width !== null && `${width} mm`, plural(nets.length, "net")].filter(Boolean).join(", "),
        why: [nets.join(", "), reason].join("\n"),
      })),
  ],
  group: [
    "Groups",
    ({ groups }) =>
      groups.map(({ id, name, kind, nets, refs, reason }) => ({
        id,
        name: name || id,
        detail: kind,
        why: linesOf(nets.join(", "), refs.join(", "), reason),
      })),
  ],
  passive: [
    "Passives",
    ({ passives }) =>
      passives.map(({ ref, role, anchor, reason }) => ({
        name: ref,
        detail: [role, anchor].filter(Boolean).join(" · "),
        why: reason,
      })),
  ],
};

/**
 * A size of 50 and 30 reads "50 × 30 mm"; null gives an empty text, which `Row` leaves out.
 */
const sizeText = (size: readonly number[] | null): string => (size ? `${size.join(" × ")} mm` : "");

/**
 * Names the corners as `Row` does for the camera, so a region's mark and the view that its row
 * asks for have the same box.
 */
function marksOf(region: LayoutRecord["regions"][number]) {
  const [x1, y1, x2, y2] = region.box;
  return regionMarks({ name: regionName(region), box: { x1, y1, x2, y2 } });
}

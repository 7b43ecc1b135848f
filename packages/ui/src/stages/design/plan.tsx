// The layout plan beside the board: what goes where, and how far the routing has come. Its regions lie on the board meanwhile.

import type { LayoutRecord } from "@gavrovesk/protocol/layout/document";
import type { ProjectState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { useMemo } from "react";
import { type Asked, useAsk } from "../../client.js";
import { useRequester } from "../../desk.js";
import { ErrorNotice, Loading } from "../../kit.js";
import { MARK_COLORS, type Mark } from "../../lib/marks.js";
import { capitalize } from "../../lib/text.js";

interface PlanRow {
  /** Where its name may be another's, too. */
  id?: string;
  name: string;
  detail: string;
  why: string;
  box?: LayoutRecord["regions"][number]["box"];
}

export function usePlan({ id: projectId, layout }: ProjectState, open: boolean) {
  const commit = layout?.head;
  const asked = useAsk("layout.at", open && commit ? { projectId, commit } : null);
  const plan = asked.answer;
  return { asked, marks: useMemo(() => (plan ? regionMarks(plan) : []), [plan]) };
}

export function PlanPanel({ asked: { answer, error, loading } }: { asked: Asked<LayoutRecord | null> }) {
  if (loading && !answer) return <Loading />;
  const groups = answer ? planGroups(answer).filter(([, rows]) => rows.length > 0) : [];
  return (
    <div className="plan scroll">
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
  const title = [[name, detail].filter(Boolean).join(" · "), why].join("\n");
  const words = (
    <>
      <span className="cut">{name}</span>
      <span className="cut small">{detail}</span>
    </>
  );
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

function planGroups({ steps, regions, anchors, edges, layers, classes }: LayoutRecord): [string, PlanRow[]][] {
  const anchored = (region: string) => anchors.filter((anchor) => anchor.region === region).map(({ ref }) => ref);
  return [
    [
      "Routing steps",
      steps
        .toSorted((a, b) => a.order - b.order)
        .map(({ id, title, state, nets, reason }) => ({
          name: `${id} ${title}`,
          detail: capitalize(state),
          why: [nets.join(", "), reason].join("\n"),
        })),
    ],
    [
      "Regions",
      regions.map(({ id, name, box, reason }) => ({
        name: name || id,
        detail: anchored(id).join(", ") || (name === id ? "" : id),
        why: reason,
        box,
      })),
    ],
    ["At the edge", edges.map(({ id, kind, edge, reason }) => ({ name: id, detail: edge ?? kind, why: reason }))],
    [
      "Layers",
      (layers?.roles ?? []).map(({ layer, role, net }) => ({
        name: layer,
        detail: [role, net].filter(Boolean).join(" "),
        why: layers!.reason,
      })),
    ],
    [
      "Net classes",
      classes.map(({ id, kind, kicad, width, nets, reason }) => ({
        id,
        name: classes.some((other) => other.id !== id && other.kicad === kicad) ? `${kicad} · ${kind}` : kicad,
        detail: [width !== null && `${width} mm`, plural(nets.length, "net")].filter(Boolean).join(", "),
        why: [nets.join(", "), reason].join("\n"),
      })),
    ],
  ];
}

const regionMarks = ({ regions }: LayoutRecord): Mark[] =>
  regions.flatMap(({ id, name, box: [x1, y1, x2, y2] }): Mark[] => [
    { kind: "box", box: { x1, y1, x2, y2 }, color: MARK_COLORS.info, dashed: true },
    { kind: "label", at: [x1, y1], text: name || id, color: MARK_COLORS.info },
  ]);

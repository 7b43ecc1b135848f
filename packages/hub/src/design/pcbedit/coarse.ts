// Tells of signals that shut each other in at a chip with fine pins, though their class is coarser than it needs to be.
// No other way of drawing them gains as much as finer tracks do.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { isRecord } from "@gavrovesk/protocol/json";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { copperByNet, padsByNet } from "../../layout/checks/survey.js";
import { isCrystal } from "../../layout/classify/names.js";
import { proposeClasses } from "../../layout/classify.js";
import { fabOfFacts } from "../../layout/context.js";
import { fineLines, finerThan, isCoarser, type Lines, linesText, USUAL, unsureVia } from "../../layout/finepitch.js";
import { finePitched } from "../../layout/stack.js";
import { boardRules } from "../../layout/walk/project.js";
import { isRouted } from "../copper/routed.js";
import { mayBeNarrow } from "../copper/width.js";
import type { EditJob } from "./job.js";
import { closedIn, MOST_NAMED, partsOf, type Settings } from "./others.js";
import { readProject } from "./settings.js";
import type { WholeStep } from "./whole.js";

/** Null where no such chip is in it, or its signals are as fine as can be; and where somebody wants them wider. */
export function coarseNote(
  { board, failed }: Pick<WholeStep, "board" | "failed">,
  { layers }: Pick<RouteStepSpec, "layers">,
  { geometry }: Settings,
  { fab, layout, netlist, kicadClasses = null }: Pick<EditJob, "fab" | "kicadClasses" | "layout" | "netlist">,
  project: string | null,
): string | null {
  const closed = closedIn({ failed });
  const ends = closed.flatMap(partsOf);
  const chip = finePitched(board).find(({ ref }) => isIc(ref) && ends.includes(ref));
  if (!chip) return null;
  const maker = fabOfFacts({ fab });
  const fine = fineLines({ board, boardRules: boardRules(readProject(project)) }, maker);
  const signals = signalsAt(board, chip.ref).filter((net) => mayBeNarrow(board, net, geometry(net)));
  const coarse = signals.filter((net) => isCoarser(geometry(net), fine) && !isCoarser(geometry(net), USUAL));
  if (coarse.length < signals.length / 2) return null;
  const rowOf = (net: string) => geometry(net).row;
  const isOurs = (net: string) => coarse.includes(net) && copperByNet(board).get(net)?.every(isRouted);
  // Somebody who draws by hand has chosen the width.
  const drawn = coarse.filter((net) => copperByNet(board).has(net));
  if (drawn.filter(isOurs).length < drawn.length / 2) return null;
  const row = greatest(unique(coarse.flatMap((net) => rowOf(net) ?? [])), ({ nets }) => nets.length);
  if (!row && layout.classes.length > 0) return null;

  const reason = `${chip.ref} has a pin every ${chip.pitch} mm`;
  const own = geometry(coarse.find((net) => rowOf(net) === (row ?? null))!);
  const finer = finerThan(own, fine);
  const keys = Object.keys(finer) as (keyof Lines)[];
  // KiCad has one value for all rows that write the same class. They may have it already, and not be written yet.
  const rows = layout.classes.filter(({ id, kicad, ...each }) =>
    keys.some((key) => {
      const isOther = JSON.stringify(each[key]) !== JSON.stringify(finer[key]);
      return isOther && (id === row?.id || (kicad === row?.kicad && each[key] !== null));
    }),
  );
  // A KiCad class of that name has the row's usual id.
  const proposed = () =>
    (netlist ? proposeClasses({ netlist, kicadClasses }).classes : []).find(
      ({ kind, kicad }) => kind === "signal" && kicad === "Default",
    );
  const ids = row ? rows.map(({ id }) => ({ id })) : [{ id: proposed()?.id ?? "signal", adopt: true }];
  const edits = ids.map((each) => `layout_edit class ${callText({ ...each, ...finer, reason })}`);
  const how =
    edits.length > 0
      ? `make them finer: ${edits.join(", ")}${finer.via ? unsureVia(maker, finer.via) : ""}. Then, in one call`
      : "write the class table into the project, which has finer ones, and draw them again, in one call";
  const open = unique(closed.map(({ net }) => net));
  const closing = closed.flatMap(({ closedBy = [] }) => closedBy);
  const nets = unique([...open, ...[...closing, ...signals].filter(isOurs)]).slice(0, MOST_NAMED);
  const removals = nets.filter(isOurs).map((net) => `remove_copper ${callText({ net })}, `);
  return `${reason}, where ${linesText(own)} shut signals in. Before anything else, ${how}: netclasses, ${removals.join("")}route_step ${callText({ nets, layers })}.`;
}

/** The nets at a chip, but its crystal's, whose short lines are drawn first. */
function signalsAt(board: BoardFile, ref: string): string[] {
  const nets = unique((board.footprint(ref)?.pads ?? []).flatMap(({ net }) => net ?? []));
  return nets.filter((net) => !(padsByNet(board).get(net) ?? []).some(({ part }) => isCrystal(part.reference)));
}

/** As an agent writes it: {id: "signal", width: 0.15}. */
const callText = (fields: object): string =>
  `{${Object.entries(fields)
    .map(([key, value]) => `${key}: ${isRecord(value) ? callText(value) : JSON.stringify(value)}`)
    .join(", ")}}`;

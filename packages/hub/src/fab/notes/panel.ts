// The order form's answers that describe a panel made by the customer.

import { round2 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import type { PanelBuild, PanelSettings, PanelSummary } from "@gavrovesk/protocol/wire/panel";
import { VESK } from "../../shipped/version.js";
import { allOf } from "../rules.js";
import { answer, answerSize, type Form, type NotesInput, place, todo } from "./form.js";

/** The build that the notes describe. */
export type MeasuredBuild = PanelBuild & { summary: PanelSummary };

type Panel = NonNullable<NotesInput["panel"]>;

const RAIL: Record<Exclude<PanelSettings["rails"]["type"], "none">, string> = {
  "top-bottom": "top and bottom",
  "left-right": "left and right",
  frame: "all four edges",
};

export function measuredBuild(panel: Panel | null): MeasuredBuild | null {
  const build = panel?.lastBuild;
  return build?.ok && build.summary ? { ...build, summary: build.summary } : null;
}

export function checkBuild(form: Form, input: NotesInput, build: MeasuredBuild | null): void {
  const { panel, savedBuild } = input;
  if (!panel || !build) {
    const where = place(input, "Fab › Panel", "panel_build");
    todo(form, `No panel build: build the panel (${where}).`, "No panel build");
    return;
  }
  if (!panel.buildCurrent) {
    const changed =
      panel.boardSha !== build.sourceSha
        ? "Out of date: the board changed"
        : build.vesk === VESK
          ? "The panel settings changed"
          : "Vesk was updated";
    todo(form, `${changed} since panel build ${build.id}. Rebuild the panel.`, "Panel out of date");
  }
  if (savedBuild !== null && savedBuild !== build.id) {
    const plotted = `Order files: from the saved panel (build ${savedBuild})`;
    todo(
      form,
      `${plotted}, while these notes describe build ${build.id}. Save that build first.`,
      "Last build not saved",
    );
  }
}

export function panelDelivery(form: Form, panel: Panel, build: MeasuredBuild | null, quantity: number | null): void {
  const { rows, cols, alternate } = (build ?? panel).settings.layout;
  const source = build ? sourceOf(build) : "panel settings";
  const boards = build?.summary.boards ?? rows * cols;
  const turned =
    alternate === "none" ? "" : `, alternate ${alternate === "both" ? "rows and columns" : alternate} turned 180°`;
  answer(
    form,
    "delivery",
    `${form.fab.order.values.panel} · ${plural(boards, "board")} (${rows} × ${cols}${turned})`,
    source,
  );
  if (build) answerSize(form, build.summary, "the panel, measured", source);
  else if (panel.plan) answerSize(form, panel.plan.panel, "the panel, planned", "panel plan");
  if (quantity !== null && boards > 0) {
    const count = Math.ceil(quantity / boards);
    const panels = plural(count, "panel");
    const rounded = count * boards === quantity ? "" : ", rounded up to whole panels";
    answer(
      form,
      "quantity",
      `${panels} (${count * boards} boards; profile: ${quantity} boards${rounded})`,
      "profile",
      panels,
    );
  }
  answer(form, "designs", "1 (copies of one board)", source, "1");
}

export function panelTooling(form: Form, build: MeasuredBuild): void {
  const { toolingHoles, toolingDrill } = build.summary;
  const by = toolingHoles > 0 ? "customer" : form.fab.call;
  const where = toolingHoles > 0 ? `In the file (${toolingHoles} × ${toolingDrill ?? "—"} mm NPTH)` : "Not in the file";
  answer(form, "tooling", `${where}: added by ${by}`, sourceOf(build), `Added by ${by}`);
}

export function panelContents(form: Form, build: MeasuredBuild): void {
  const { rails, cuts } = build.settings;
  const { fiducials, fiducialCopper, fiducialOpening, toolingHoles, toolingDrill, vcuts, tabs, mouseBites } =
    build.summary;
  const features: { name?: string; long: string; short: string }[] = [
    rails.type === "none"
      ? { long: "no rails", short: "No rails" }
      : { name: "rails", long: `rails ${RAIL[rails.type]}, ${round2(rails.width)} mm`, short: "Rails" },
  ];
  if (fiducials > 0) {
    const sizes = `${fiducialCopper ?? "—"} mm copper, ${fiducialOpening ?? "—"} mm opening`;
    features.push({ name: "fiducials", long: `${fiducials} fiducials (${sizes})`, short: `${fiducials} fiducials` });
  }
  if (toolingHoles > 0) {
    const long = `${toolingHoles} tooling holes ${toolingDrill ?? "—"} mm`;
    features.push({ name: "tooling holes", long, short: `${toolingHoles} holes` });
  }
  features.push(
    cuts.type === "vcut"
      ? { name: "V-cuts", long: `${plural(vcuts, "V-cut line")} on Edge.Cuts`, short: plural(vcuts, "V-cut") }
      : {
          name: "mouse bites",
          long: `${plural(tabs, "tab")} with ${mouseBites} mouse-bite holes`,
          short: plural(tabs, "tab"),
        },
  );
  const source = sourceOf(build);
  answer(
    form,
    "contents",
    features.map(({ long }) => long).join("; "),
    source,
    features.map(({ short }) => short).join(" · "),
  );
  const names = features.flatMap(({ name }) => name ?? []);
  answer(form, "remark", `Panel by customer: ${allOf(names)} are in the Gerbers; do not add.`, source);
}

const sourceOf = ({ id }: PanelBuild) => `panel build ${id}`;

// The tools for the parts' models: how each will be simulated, and giving some their maker's model.

import { posix } from "node:path";
import { unique } from "@gavrovesk/protocol/lists";
import { joined, listed, plural } from "@gavrovesk/protocol/text";
import { MODEL_KINDS, type ModelHealthRow, type ModelKind } from "@gavrovesk/protocol/wire/sim";
import { z } from "zod";
import type { PinPlan } from "../../sim/vendor/pins.js";
import type { ModelAdded } from "../../sim/vendor.js";
import { fail, lines, text } from "../answers.js";
import { editHead, projectOf, table, unchanged } from "../design.js";
import { READS, tool, WRITES } from "../registry.js";

/**
 * Tells how the parts of a design are simulated and gives parts a model, by calling the hub's
 * simulation service and turning its results into text. Both tools take the project from the chat,
 * and both word a row through KIND_WORDS and warningOf, so the listing and the answer after an
 * addition read alike. The listing only reads. The addition hands the whole request to addModel
 * and picks its answer from the result's ok, applied and files; describePlan's text goes into each
 * of those answers.
 */
const KIND_WORDS: Readonly<Record<ModelKind, string>> = {
  vendor: "model file",
  typed: "typed",
  value: "from value",
  source: "source",
  generic: "generic default",
  excluded: "excluded",
  missing: "no model",
};
/**
 * Cuts the table only. The line below it gives the rest: 180 chosen parts show 150 rows and “…and
 * 30 more.”
 */
const ROWS = 150;
const KICAD_LINES = 8;

/**
 * Looked up by the input's `show`, so a new choice needs an entry here as well as in the enum.
 * “problems” also takes parts without a model or on a generic one, even when their row names no
 * problem.
 */
const SHOWN = {
  problems: ({ problem, kind }: ModelHealthRow) => problem || kind === "missing" || kind === "generic",
  missing: ({ kind }: ModelHealthRow) => kind === "missing",
  all: () => true,
};

export const models = tool(
  "sim_models",
  {
    title: "Simulation models",
    description: [
      "How each part will be simulated, from KiCad's SPICE netlist of the design: model file (a model out of a library file, the maker's or another); typed (a built-in model with Sim fields); from value (R, C, L); source; generic default (the simulator's default diode or transistor, not the part); excluded; no model (left out of every run).",
      "Problems are what likely makes a result wrong: a value read as another than was meant, a ferrite bead simulated as a large inductor, a missing library. sim_model_add adds a model.",
      "Also shows the schematic's own simulation directives, which benches replace.",
    ].join(" "),
    inputSchema: z.object({
      show: z
        .enum(["problems", "all", "missing"])
        .default("problems")
        .describe("problems (default): parts with a problem, without a model, or on a generic one"),
      sheet: z.string().optional().describe("Only parts whose sheet file’s path holds this"),
    }),
    annotations: READS,
  },
  async (chat, { show, sheet }) => {
    const { projectId } = projectOf(chat);
    const root = await chat.hub.workingRoot(chat.threadId);
    const { rows, counts, directives, errors } = await (await chat.hub.sim()).health(projectId, root);
    // Without a sheet to look for, each row passes. With one, a row that has no sheet drops out,
    // as its test gives undefined.
    const isOn = (row: ModelHealthRow) => !sheet || row.sheet?.includes(sheet);
    // Tested before the `show` filter: a sheet whose parts are all fine ends in “Nothing to
    // show.”, while a path that matches no part fails and lists the sheets there are. A design
    // without parts skips this, as no sheet could match.
    if (!rows.some(isOn) && rows.length > 0) {
      const files = unique(rows.flatMap((row) => row.sheet ?? []));
      return fail(`No part is drawn in a sheet file “${sheet}”. Sheets: ${files.join(", ")}`);
    }
    // Both filters narrow this list alone; the heading still counts the parts of the whole design.
    const chosen = rows.filter(SHOWN[show]).filter(isOn);
    // Goes by the order of MODEL_KINDS, not by that of the rows, and leaves out kinds that no part
    // has. A count of 3 for vendor reads “3 model file”.
    const kinds = MODEL_KINDS.filter((kind) => counts[kind] > 0).map((kind) => `${counts[kind]} ${KIND_WORDS[kind]}`);
    // One cell for each column head of the table below, in the same order. Only the sheet's file
    // name is shown, though the filter searches its whole path.
    const cells = (row: ModelHealthRow) => [
      row.ref,
      row.value,
      KIND_WORDS[row.kind] + warningOf(row),
      row.note,
      posix.basename(row.sheet ?? ""),
    ];
    return text(
      lines([
        `# Simulation models: ${plural(rows.length, "part")} (${kinds.join(", ")})`,
        chosen.length > 0
          ? table(["Part", "Value", "How", "Detail", "Sheet"], chosen.slice(0, ROWS).map(cells))
          : "Nothing to show.",
        chosen.length > ROWS ? `…and ${chosen.length - ROWS} more.` : "",
        listed("The schematic’s own directives (benches replace them): ", directives, " · "),
        ...errors.slice(0, KICAD_LINES).map((error) => `KiCad: ${error}`),
      ]),
    );
  },
);

export const modelAdd = tool(
  "sim_model_add",
  {
    title: "Add a vendor model",
    description: [
      "Gives parts their maker's SPICE model. Fetch it yourself first (from the part's datasheet or the vendor's page), save it to a file and pass its absolute path. The file is read as text: encrypted models and ngspice .control sections are refused.",
      "The parts' symbol pins are mapped onto the subcircuit's nodes, or onto a .model's terminals (D: A K; NPN and PNP: C B E; NMOS and PMOS: D G S), by name, alias and number, and the model is run alone in ngspice. Check a match by number against the model's own list of pins: its nodes need not be the package's.",
      "apply false (the default) checks and shows the pin map. apply true copies the file into the project's spice/ folder and sets Sim.Library, Sim.Name and Sim.Pins on the parts, as one checked step per sheet; KiCad's simulator uses them too. In a Staged chat the change goes into the draft; in a Plan chat it is refused.",
    ].join(" "),
    inputSchema: z.object({
      refs: z.array(z.string()).min(1).max(50).describe("Parts that share one symbol"),
      file: z.string().optional().describe("The model file’s absolute path"),
      text: z.string().max(2_000_000).optional().describe("The model itself, instead of a file"),
      name: z.string().optional().describe("The .subckt or .model, when the file has several"),
      pins: z
        .record(z.string(), z.string().nullable())
        .optional()
        .describe("Symbol pin number to model node, for pins that can’t be matched; null: unconnected on purpose"),
      apply: z.boolean().default(false),
    }),
    annotations: WRITES,
  },
  async (chat, request) => {
    const { hub, threadId } = chat;
    const { projectId, plan: isPlan } = projectOf(chat);
    // The root is passed as a function, so it is worked out when addModel asks for it and not
    // before the call.
    const added = await (await hub.sim()).addModel(projectId, threadId, request, () => hub.workingRoot(threadId));
    // Made before the outcome is looked at, since a refusal shows the pin map too, as far as a
    // model was found.
    const plan = describePlan(added);
    if (!added.ok) {
      // A failure can come after some sheets were written. Those files are named, so that the
      // agent does not take the error for an untouched design.
      const written = listed("Written before that: ", added.files) || "Nothing was written.";
      return fail(lines([added.error || "Not added.", written, plan]));
    }
    // ok without applied is the dry run. A Plan chat is not told to call again with apply, as it
    // would be refused there.
    if (!added.applied)
      return text(
        unchanged(chat, `${plan}\nNothing written yet${isPlan ? "" : ": call again with apply: true to add it"}.`),
      );
    // Reached only when applied. With no files written it is answered as unchanged, so that no
    // edit is reported that did not happen; the health rows then tell how the parts are simulated
    // now.
    return text(
      lines([
        added.files.length > 0
          ? await editHead(chat, added.files, undefined, added.saved)
          : unchanged(chat, "Nothing changed."),
        ...added.summary.map((line) => `- ${line}`),
        plan,
        ...added.health.map((row) => `Now: ${row.ref} ${KIND_WORDS[row.kind]}: ${row.note}${warningOf(row)}`),
      ]),
    );
  },
);

/**
 * Brings its own leading space, so it can be put straight after a kind or a note.
 */
const warningOf = ({ problem }: ModelHealthRow) => (problem ? " ⚠" : "");

/**
 * Empty without a model. Otherwise it gives the model, then each part's pin table with its
 * warnings, the result of the trial in ngspice, and the fields. Parts that do not apply come as
 * false or undefined and are left to `joined`.
 */
function describePlan({ model, plans, smoke, fields, file }: ModelAdded): string {
  if (!model) return "";
  // A match by number is the doubtful one, as a subcircuit's nodes need not follow the package's
  // numbers. One such pin on any part brings in the comments from the model's file, to check it
  // against.
  const byNumber = [...plans.values()].some(({ rows }) => rows.some(({ by }) => by === "number"));
  // An error beside ok is a remark that replaces the default words. Without ok it follows
  // “failed”, or “not run” stands in when there is none.
  const alone = smoke.ok ? (smoke.error ?? "reads and solves it") : `failed: ${smoke.error ?? "not run"}`;
  // A null value means that the field is removed: Sim.Pins with null reads “Sim.Pins cleared”.
  const set = Object.entries(fields ?? {}).map(([name, value]) =>
    value === null ? `${name} cleared` : `${name} = ${value}`,
  );
  return joined(
    [
      model.kind === "subckt"
        ? `Model: subcircuit ${model.written} (${model.nodes.join(" ")}).`
        : `Model: ${model.type} model ${model.written}.`,
      byNumber && model.comments.length > 0 && `Above it in the file:\n${model.comments.join("\n")}`,
      ...[...plans].flatMap(([ref, plan]) => [`${ref}:`, pinTable(plan), ...plan.warnings.map((w) => `Warning: ${w}`)]),
      `ngspice alone: ${alone}.`,
      fields && `Fields: ${set.join(" · ")}; file ${file}.`,
    ],
    "\n",
  );
}

/**
 * A pin without a match is called unmatched only if it is on a net; one without a net gets a dash.
 * An empty name or net becomes a dash, too.
 */
const pinTable = ({ rows }: PinPlan) =>
  table(
    ["Pin", "Name", "Net", "Model", "Matched by"],
    rows.map(({ pin, name, net, to, by }) => [
      pin,
      name || "—",
      net || "—",
      to ?? "—",
      by ?? (net ? "unmatched" : "—"),
    ]),
  );

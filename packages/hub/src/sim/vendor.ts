// Gives parts their maker's SPICE model: it is checked, mapped onto their pins and tried alone in ngspice, then copied
// into the project and named in the parts' fields, so that KiCad's own simulator uses it too.

import { basename, dirname, extname, join, posix } from "node:path";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { bracketed, messageOf } from "@gavrovesk/protocol/text";
import type { ModelHealthRow } from "@gavrovesk/protocol/wire/sim";
import type { NewFile, SheetOp } from "../design/types.js";
import { readOrNull, sha256 } from "../files.js";
import type { SchOutcome } from "../hub/types.js";
import { offThread } from "../threads.js";
import { behavior, type SimDesign } from "./design.js";
import type { NgspiceInstall } from "./engine/find.js";
import { runEngine } from "./engine/run.js";
import type { SimServiceHost } from "./host.js";
import { drafted, fatalText, inlineIncludes, LARGE_TEXT } from "./spice/includes.js";
import { type ChosenModel, chooseModel, readModel, smokeDeck } from "./vendor/model.js";
import { type GivenPins, type PinPlan, planModelPins, withBulk } from "./vendor/pins.js";

export interface ModelRequest {
  /** Parts of one symbol. */
  refs: readonly string[];
  /** An absolute path; it goes before `text`. */
  file?: string | undefined;
  text?: string | undefined;
  /** Which of several models in it. */
  name?: string | undefined;
  pins?: GivenPins | undefined;
  /** Without it nothing is written. */
  apply?: boolean | undefined;
}

/** Whatever was worked out before a refusal is filled in. */
export interface ModelAdded {
  ok: boolean;
  error: string | null;
  model: ChosenModel | null;
  /** Where the model goes, in the project. */
  file: string | null;
  plans: Map<string, PinPlan>;
  /** When it is ok, `error` is a note. */
  smoke: { ok: boolean; error: string | null };
  /** Null removes the field. */
  fields: Record<string, string | null> | null;
  applied: boolean;
  files: string[];
  /** The version of the last sheet's edit. */
  saved?: string;
  summary: string[];
  health: ModelHealthRow[];
}

/** The project and the chat for which a model is added. */
export interface ModelSite {
  design(): Promise<SimDesign>;
  netlist: SimServiceHost["netlist"];
  /** The model that a path was given to before, though its file may have gone since. */
  kept(path: string): Promise<Buffer | null>;
  /** Fails without a simulator. */
  install(): Promise<NgspiceInstall>;
  edit(sheet: string, ops: readonly SheetOp[], files: readonly NewFile[]): Promise<SchOutcome>;
  health(): Promise<ModelHealthRow[]>;
}

const READER = new URL("./vendor/model.js", import.meta.url).href;
const SMOKE_MS = 30_000;

/** Never fails: a refusal is an answer. */
export async function addModel(site: ModelSite, request: ModelRequest): Promise<ModelAdded> {
  const added: ModelAdded = {
    ok: false,
    error: null,
    model: null,
    file: null,
    plans: new Map(),
    smoke: { ok: false, error: null },
    fields: null,
    applied: false,
    files: [],
    summary: [],
    health: [],
  };
  try {
    await fillIn(added, site, request);
    return { ...added, ok: true };
  } catch (refusal) {
    return { ...added, error: messageOf(refusal) };
  }
}

async function fillIn(added: ModelAdded, site: ModelSite, request: ModelRequest): Promise<void> {
  const refs = [...new Set(request.refs)];
  if (refs.length === 0) throw new Error("Name the parts (refs).");
  const { text, source } = await readModel(request);
  const model =
    text.length > LARGE_TEXT
      ? await offThread(READER, chooseModel, [text, source, request.name])
      : chooseModel(text, source, request.name);
  added.model = model;

  const where = await site.design();
  if (where.design.sch === null) throw new Error("This design has no schematic.");
  const netlist = await site.netlist(where.root, where.design.sch);
  const sheets = bySheet(netlist, refs);
  const field = (ref: string, name: string) => netlist.parts.find((part) => part.ref === ref)?.fields[name];
  for (const ref of refs)
    added.plans.set(ref, planModelPins(pinsOf(netlist, ref), model.nodes, request.pins, field(ref, "Sim.Pins")));
  const maps = [...new Set([...added.plans.values()].map(({ simPins }) => simPins))];
  if (maps.length > 1)
    throw new Error(
      `The parts map their pins differently (${maps.join(" | ")}): add the model to each part separately.`,
    );

  added.smoke = await smokeTest(await site.install(), where, text, model, request.file);
  const errors = [...added.plans].flatMap(([ref, plan]) => plan.errors.map((error) => `${ref}: ${error}`));
  if (errors.length > 0) {
    const single = [...added.plans].find(([, { isOfOne }]) => isOfOne)?.[0];
    const way = single
      ? `${model.written} is the model of one unit, and ${single} has several: give a text with this model and a .subckt over it that has a node for each of ${single}’s pins and calls it once for each unit.`
      : 'Map them with pins: {"<symbol pin>": "<model node>"} (null: no connection).';
    throw new Error(`${errors.join("; ")}. ${way}`);
  }
  if (!added.smoke.ok) throw new Error(`ngspice could not run the model on its own: ${added.smoke.error}`);

  const library = await placeFor(site, where, request.file ? basename(request.file) : `${model.name}.lib`, model, text);
  const path = posix.join(posix.dirname(where.design.pro), library);
  // The parameters of another model, but not of one that is added again.
  const isAgain = refs.every((ref) => field(ref, "Sim.Name")?.toLowerCase() === model.name.toLowerCase());
  const fields = {
    "Sim.Library": `\${KIPRJMOD}/${library}`,
    "Sim.Name": model.name,
    "Sim.Pins": withBulk(maps[0]!, model.type),
    "Sim.Device": null,
    "Sim.Type": null,
    ...(!isAgain && { "Sim.Params": null }),
  };
  const changing = Object.entries(fields).filter(
    ([name, value]) => value !== null || refs.some((ref) => field(ref, name) !== undefined),
  );
  Object.assign(added, { file: path, fields: Object.fromEntries(changing) });
  if (!request.apply) return;

  for (const [sheet, targets] of sheets) {
    const ops = targets.map((target) => ({ op: "set_fields" as const, target, fields }));
    const edit = await site.edit(sheet, ops, [{ path, data: text }]);
    if (!edit.ok) throw new Error(edit.error + bracketed(edit.failed?.join("; ")));
    added.files = unique([...added.files, ...edit.files]);
    added.summary.push(...edit.summary);
    if (edit.saved !== undefined) added.saved = edit.saved;
    added.applied = added.files.length > 0;
  }
  added.applied = true;
  // The model is in: a reading that fails must not make it look refused.
  added.health = (await site.health().catch(() => [])).filter(({ ref }) => refs.includes(ref));
}

function bySheet({ parts }: Netlist, refs: readonly string[]): Map<string, string[]> {
  const sheets = new Map<string, string[]>();
  for (const ref of refs) {
    const part = parts.find((one) => one.ref === ref);
    if (!part) throw new Error(`No part ${ref}.`);
    if (!part.sheet) throw new Error(`${ref}: its sheet is not known.`);
    sheets.set(part.sheet, [...(sheets.get(part.sheet) ?? []), ref]);
  }
  return sheets;
}

const pinsOf = ({ nets }: Netlist, ref: string) =>
  nets
    .flatMap(({ name: net, nodes }) =>
      nodes
        .filter((node) => node.ref === ref)
        .map(({ pin, fn }) => ({ pin, name: fn ?? "", net, connected: nodes.some((node) => node.ref !== ref) })),
    )
    .sort((a, b) => naturalOrder(a.pin, b.pin));

/** A model that ngspice reads passes, even when it finds no operating point with its pins open. */
async function smokeTest(install: NgspiceInstall, where: SimDesign, text: string, model: ChosenModel, file?: string) {
  const base = file ? dirname(file) : where.places.base;
  const places = { ...where.places, base, allowed: [base, ...where.places.allowed] };
  const { text: deck, issues } = await inlineIncludes(smokeDeck(text, model), places);
  if (fatalText(issues)) return { ok: false, error: fatalText(issues) };
  const job = { ...install, behavior: await behavior(where), deck, vectors: [], all: false, noise: false };
  const { error, stopped } = await runEngine(job, { timeoutMs: SMOKE_MS });
  if (stopped === undefined) return { ok: error === null, error };
  return { ok: true, error: `reads it; with its pins open it does not settle (${stopped.slice(0, 160)})` };
}

/** Relative to the folder of the design's project file. A name that another text has or had is never given again. */
async function placeFor(
  site: ModelSite,
  { places, design }: SimDesign,
  name: string,
  model: ChosenModel,
  text: string,
): Promise<string> {
  const plain = (word: string) => word.replace(/[^A-Za-z0-9._-]+/g, "_");
  const extension = extname(plain(name)) || ".lib";
  const stem = basename(plain(name), extname(plain(name))) || plain(model.name);
  const first = `spice/${stem}${extension}`;
  const there = await readOrNull(await drafted(join(places.base, first), places));
  const kept = await site.kept(posix.join(posix.dirname(design.pro), first));
  const isTaken = [there, kept].some((other) => other && !other.equals(Buffer.from(text)));
  return isTaken ? `spice/${stem}-${sha256(text).slice(0, 8)}${extension}` : first;
}

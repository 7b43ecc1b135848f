// A design as the simulator sees it, in the project's folder or in a chat's draft of it: its circuit, read once for
// each state of its files, and where its models are.

import { createHash } from "node:crypto";
import { dirname, join, resolve } from "node:path";
import { recordOf } from "@gavrovesk/protocol/json";
import { type Design, type Netlist, pathsOf } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { addFile, readOrNull, sha256, statOrNull } from "../files.js";
import { allSchematics } from "../kicad/designs.js";
import { partsBeside } from "../kicad/offboard.js";
import { type ProjectFile, projectVars, readProject } from "../kicad/project.js";
import { type Kicad, keyOf, noKicad } from "../kicad/register.js";
import { excludedFromSim } from "../kicad/unsimulated.js";
import { remember } from "../remember.js";
import { exportSpice } from "./export.js";
import type { SimServiceHost } from "./host.js";
import { libraryPath } from "./models.js";
import { type KicadCircuit, readCircuit, unwrittenParts } from "./spice/circuit.js";
import { allowedFolders, drafted, includedBy, type ModelPlaces } from "./spice/includes.js";

export interface SimDesign {
  design: Design;
  /** Where its KiCad files are read. */
  root: string;
  places: ModelPlaces;
}

export interface CircuitEntry {
  circuit: KicadCircuit;
  netlist: Netlist;
  /** What KiCad said while it exported. */
  errors: string[];
  schematicSha: string;
}

const CIRCUITS_KEPT = 8;
const DEFAULT_BEHAVIOR = "ltpsa";
/** ngspice's compatibility modes, by the number of KiCad's setting. */
const BEHAVIOR = [null, null, "psa", "lta", "ltpsa", "hsa"];

/** `root` is the project's folder, or a draft's. */
export async function simDesign(host: SimServiceHost, projectId: string, root?: string): Promise<SimDesign> {
  const { root: project, design } = await host.design(projectId);
  const places: ModelPlaces = { allowed: allowedFolders(project, host.home), base: dirname(join(project, design.pro)) };
  if (root === undefined || root === project) return { design, root: project, places };
  return { design, root, places: { ...places, draft: { root, of: project } } };
}

export class Circuits {
  readonly #host: Pick<SimServiceHost, "kicad" | "netlist">;
  /** By folder. */
  readonly #kept = new Map<string, { key: string; models: string; entry: CircuitEntry }>();
  /** Exports under way, which all share who ask for the same. */
  readonly #underWay = new Map<string, Promise<CircuitEntry>>();

  constructor(host: Pick<SimServiceHost, "kicad" | "netlist">) {
    this.#host = host;
  }

  async of(where: SimDesign): Promise<CircuitEntry> {
    const { root, design, places } = where;
    const { sch, pro } = design;
    const kicad = await this.#host.kicad();
    if (sch === null) throw new Error("This design has no schematic to simulate.");
    if (kicad === null) throw noKicad("kicad-cli not found. Install KiCad 9 or later.");
    const sha = (await schematicSha(root, design))!;
    const settings = await readOrNull(join(root, pro)).catch(() => null);
    const key = sha256([keyOf(kicad), pro, sha256(settings ?? ""), sha].join("\0"));
    const kept = this.#kept.get(root);
    if (kept?.key === key && kept.models === (await modelStamps(kept.entry, places))) return kept.entry;

    const same = `${root}\n${key}`;
    const underWay = this.#underWay.get(same) ?? this.#export(kicad, where, sch, { key, sha });
    this.#underWay.set(same, underWay);
    return underWay.finally(() => this.#underWay.delete(same));
  }

  async #export(
    kicad: Kicad,
    where: SimDesign,
    sch: string,
    { key, sha }: { key: string; sha: string },
  ): Promise<CircuitEntry> {
    const { root, design, places } = where;
    const [spice, netlist] = await Promise.all([
      exportSpice(kicad, root, sch, places.draft?.of),
      this.#host.netlist(root, sch),
    ]);
    // it was saved meanwhile: what KiCad read may be either state
    if ((await schematicSha(root, design)) !== sha) return this.of(where);
    const whole = await readWhole(spice.text, netlist, root, sch);
    const circuit = await withUnwritten(whole, root, sch);
    const entry = { ...whole, circuit, errors: spice.said, schematicSha: sha };
    remember(this.#kept, root, { key, models: await modelStamps(entry, places), entry }, CIRCUITS_KEPT);
    return entry;
  }
}

/**
 * KiCad simulates parts that are not on the board, too, which its netlist of the board lacks. Their sheets tell whether
 * a bench takes them in.
 */
async function readWhole(
  spice: string,
  netlist: Netlist,
  root: string,
  sch: string,
): Promise<Pick<CircuitEntry, "circuit" | "netlist">> {
  const known = new Set(netlist.parts.map(({ ref }) => ref));
  const circuit = readCircuit(spice, netlist);
  const isWhole = circuit.loose.every(({ ref }) => ref !== undefined) && circuit.missing.every((ref) => known.has(ref));
  if (isWhole) return { circuit, netlist };
  const beside = await partsBeside(root, sch, known);
  const whole = readCircuit(spice, { ...netlist, parts: [...netlist.parts, ...beside] });
  const written = new Set([...whole.missing, ...[...whole.parts, ...whole.loose].map(({ ref }) => ref)]);
  const parts = [...netlist.parts, ...beside.filter(({ ref }) => written.has(ref))];
  return { circuit: whole, netlist: { ...netlist, parts } };
}

/** KiCad leaves out what the schematic excludes, and without a word also a part whose model says nothing. */
async function withUnwritten(
  { circuit, netlist }: Pick<CircuitEntry, "circuit" | "netlist">,
  root: string,
  sch: string,
): Promise<KicadCircuit> {
  const unwritten = unwrittenParts(circuit, netlist);
  if (unwritten.length === 0) return circuit;
  const excluded = await excludedFromSim(root, sch);
  const lacking = unwritten.filter(
    (part) => !pathsOf(part).some((path) => path.split("/").some((id) => excluded.has(id))),
  );
  return { ...circuit, missing: [...circuit.missing, ...lacking.map(({ ref }) => ref)].sort(naturalOrder) };
}

/**
 * Over the design's schematic files, and behind a dot over what its project file adds to them; null when it has no
 * schematic.
 */
export async function schematicSha(root: string, design: Design): Promise<string | null> {
  if (design.sch === null) return null;
  const hash = createHash("sha256");
  for (const file of await allSchematics(root, design))
    await addFile(hash.update(file), join(root, file)).catch(() => {}); // one that can't be read counts as empty
  const project = await readProject(root, design.pro);
  const settings = JSON.stringify([[...projectVars(project, design.pro)].sort(), modeIn(project)]);
  return `${hash.digest("hex")}.${sha256(settings)}`;
}

/** The compatibility mode that KiCad's own simulator would use. */
export const behavior = async ({ root, design }: SimDesign): Promise<string | null> =>
  modeIn(await readProject(root, design.pro));

function modeIn(project: ProjectFile): string | null {
  const { schematic } = recordOf(project);
  const mode = recordOf(recordOf(schematic).ngspice).model_mode;
  const known = typeof mode === "number" ? BEHAVIOR[mode] : undefined;
  return known === undefined ? DEFAULT_BEHAVIOR : known;
}

/** KiCad takes the order of a part's nodes from its model's file, so a circuit holds only while those files stay. */
async function modelStamps({ circuit, netlist }: CircuitEntry, places: ModelPlaces): Promise<string> {
  const names = [
    ...circuit.includes.map(({ text }) => includedBy(text)?.name),
    ...netlist.parts.map(({ fields }) => fields["Sim.Library"] && libraryPath(fields["Sim.Library"])),
  ];
  const stamp = async (name: string) => {
    const file = await statOrNull(await drafted(resolve(places.base, name), places)).catch(() => null);
    return `${file?.mtimeMs}:${file?.size}`;
  };
  return (await Promise.all([...new Set(names)].filter((name) => name !== undefined).map(stamp))).join();
}

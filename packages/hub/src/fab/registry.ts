// The fabs that the hub knows, from data/fabs.json. A fault in the data fails the loading of this module; after that no
// lookup fails, and an unknown fab is the generic one. Records are shared: never change one.

import { DISTRIBUTORS, distributorPart, mpnOf, type PartFields } from "@gavrovesk/protocol/fabs";
import type { ImpedanceFab } from "@gavrovesk/protocol/impedance";
import { joined, plural } from "@gavrovesk/protocol/text";
import type { BoardFab, FabSummary } from "@gavrovesk/protocol/wire/fab";
import { readFileSync } from "../files.js";
import { dataPath } from "../shipped/data.js";
import { checked, entrySchema, type FabEntry, type PanelRules, rulesSchema } from "./entry.js";
import { writtenAs } from "./matching.js";
import {
  fallbackTemplate,
  heldTemplates,
  type SolderMask,
  type StackupValues,
  stackupData,
  stackupTemplate,
} from "./stackups.js";

/** An entry with what it takes from its stackup data and its rules file filled in. */
export interface Fab extends Omit<FabEntry, "capabilities" | "solderMask" | "panel"> {
  capabilities: Omit<FabEntry["capabilities"], "trace" | "thickness" | "impedance"> &
    Pick<StackupValues, "trace" | "thickness"> & { impedance: StackupValues["impedance"] | null };
  solderMask?: SolderMask;
  panel: Omit<FabEntry["panel"], "rules"> & { rules: PanelRules | null };
}

export const GENERIC = "generic";

export const RULE_FILES: readonly string[] = ["jlc-panel-rules.json"];

/** For a fab that states no mask. */
export const TYPICAL_MASK: SolderMask = {
  onCopper: 0.015,
  onLaminate: 0.025,
  er: 3.5,
  typical: true,
  source:
    "Typical liquid photoimageable mask (IPC-SM-840 material class): εr about 3.5, about 0.025 mm over laminate and 0.015 mm over copper; not one fab’s figures",
};

const readData = (name: string) => JSON.parse(readFileSync(dataPath(name), "utf8"));

const data: { legacy: string; fabs: unknown[] } = readData("fabs.json");
const registry = new Map(data.fabs.map(fabFromEntry).map((fab) => [fab.id, fab]));
if (!registry.has(GENERIC)) throw new Error("The fab registry has no generic fab.");

/** The fab of a stored record that names none. */
export const LEGACY_FAB = data.legacy;

/** The generic one first. */
export const fabs = (): Fab[] => [...registry.values()];

export const fabOf = (id?: string | null): Fab => registry.get(id ?? GENERIC) ?? registry.get(GENERIC)!;

export const knownFab = (id: string): boolean => registry.has(id);

export const fabSummary = ({ id, name, country }: Fab): FabSummary => ({ id, name, country });

export const tierLabel = (fab: Fab, tier: string): string =>
  tier === "none" ? "Bare boards" : (fab.services.assembly.find(({ id }) => id === tier)?.label ?? tier);

/** The number by which it buys parts. */
export const sourcingLabel = ({ sourcing }: Fab): string =>
  sourcing.by === "distributor" ? sourcing.distributor : "MPN";

/** The same in a sentence: "LCSC number". */
export const sourcingNumber = (fab: Fab): string =>
  fab.sourcing.by === "distributor" ? `${sourcingLabel(fab)} number` : sourcingLabel(fab);

/** The same of one part, or an empty text. */
export const partNumber = (fields: PartFields, { sourcing }: Pick<Fab, "sourcing">): string =>
  sourcing.by === "distributor" ? distributorPart(fields, sourcing.distributor) : mpnOf(fields);

/** What to do about parts that lack it. */
export function numberAdvice(fab: Fab, lacking: readonly PartFields[]): string {
  const label = sourcingLabel(fab);
  const advice = `Add ${articleOf(label)} ${label} field to each, or put them on the leave-off list. A part’s “Replace…” › “Another value or part number” sets the field on the board, too.`;
  return joined([advice, ...(fab.sourcing.by === "mpn" ? byDistributor(lacking) : byMpn(lacking, fab.sourcing))], " ");
}

const articleOf = (label: string) => (/^(?:LCSC$|MPN$|[aeiou])/i.test(label) ? "an" : "a");

const have = (count: number, label: string) => {
  const what = `${articleOf(label)} ${label}`;
  return plural(count, `of them has ${what}`, `of them have ${what}`);
};

/** The ways out for parts that name their maker's number, but not the distributor's. */
function byMpn(lacking: readonly PartFields[], { distributor }: { distributor: string }): string[] {
  const count = lacking.filter(mpnOf).length;
  const others = fabs().flatMap((fab) => (fab.sourcing.by === "mpn" ? fab.name : []));
  const way = `${distributor}’s catalogue finds the number by it, and fabs that buy by MPN (${others.join(", ")} in the profile) need none.`;
  return count > 0 ? [`${have(count, "MPN")}: ${way}`] : [];
}

/** The same for parts with a distributor's number alone, as those of many libraries have it. */
const byDistributor = (lacking: readonly PartFields[]): string[] =>
  fabs().flatMap((other) => {
    const { sourcing } = other;
    if (sourcing.by === "mpn") return [];
    const count = lacking.filter((fields) => distributorPart(fields, sourcing.distributor)).length;
    if (count === 0) return [];
    return `${have(count, sourcingLabel(other))} number, by which ${other.name} buys: choose that as the fab in the profile, if it is to make them.`;
  });

/** None for a template of another fab: the calculation then takes that one's mask and rules. */
export function impedanceFab(fab: Fab, template?: string): ImpedanceFab | undefined {
  if (template !== undefined && !stackupTemplate(fab, template)) return undefined;
  const { onCopper, onLaminate, er, typical } = fab.solderMask ?? TYPICAL_MASK;
  const mask = { onCopper, onLaminate, er, ...(typical && { typical }) };
  return { call: fab.call, mask, rules: structuredClone(fab.capabilities.trace) };
}

/** The fab that a board clearly names by its stackup. A distributor's part numbers say who sells the parts, no more. */
export function inferFab(board: BoardFab | null): { fab: Fab; why: string | null } {
  if (board?.match?.exact && !veskDefault(board)) {
    const { template } = board.match;
    const fab = fabs().find((one) => stackupTemplate(one, template));
    if (fab) return { fab, why: `The board’s dielectrics match ${template}` };
  }
  return { fab: fabOf(GENERIC), why: null };
}

/**
 * Whether the stackup is the one that we write where no fab is chosen: it is a fab's template, but nobody chose that.
 */
export function veskDefault({ match, stackup }: BoardFab): boolean {
  const template = match?.exact ? heldTemplates().find(({ name }) => name === match.template) : undefined;
  const generic = fabOf(GENERIC);
  if (!template || stackupTemplate(generic, template.name)) return false;
  return fallbackTemplate(template.layers, template.thickness) === template && writtenAs(stackup, template);
}

export function fabFromEntry(raw: unknown): Fab {
  const { solderMask, ...entry } = checked(entrySchema, raw);
  const { id, stackups, capabilities, panel, sourcing } = entry;
  const set = stackupData(stackups);
  if (stackups !== null && !set) throw new Error(`${id}: no stackup data "${stackups}".`);
  const filled = <Key extends keyof StackupValues, Own>(key: Key, own: Own | "stackups"): Own | StackupValues[Key] => {
    if (own !== "stackups") return own;
    if (set?.values) return set.values()[key];
    throw new Error(`${id}: takes values from stackup data but ${set ? `"${stackups}" gives none` : "names none"}.`);
  };
  const fab: Fab = {
    ...entry,
    capabilities: {
      ...capabilities,
      trace: filled("trace", capabilities.trace),
      thickness: filled("thickness", capabilities.thickness),
      impedance: filled("impedance", capabilities.impedance),
    },
    ...(solderMask && { solderMask: filled("mask", solderMask) }),
    panel: { ...panel, rules: typeof panel.rules === "string" ? rulesFile(id, panel.rules) : panel.rules },
  };
  if (sourcing.by === "distributor" && !DISTRIBUTORS.some((known) => known.id === sourcing.distributor)) {
    throw new Error(`${id}: no distributor ${sourcing.distributor}.`);
  }
  return fab;
}

function rulesFile(fab: string, name: string): PanelRules {
  if (!RULE_FILES.includes(name)) throw new Error(`${fab}: no rules file ${name}.`);
  return checked(rulesSchema, readData(name));
}

// What somebody gives in a setup is for something: a check's limits are for what a need of the Brief says, a part's
// watts for that very part. So each keeps what it was given for. Once that is another, the page and the agents are
// told, until somebody gives the same anew. Setups from before lack it, and hold for whatever is there.

import { stableJson } from "@gavrovesk/protocol/json";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import type { BenchCheck, PartPower, Setup } from "@gavrovesk/protocol/sim/document";
import type { Outlived } from "@gavrovesk/protocol/wire/sim";

/** As they are now; undefined where nobody can tell. */
export interface Subjects {
  /** What a need says; null for one that the Brief doesn't have, or has dropped. */
  need(id: string): string | null | undefined;
  part(ref: string): { value: string; footprint: string } | undefined;
}

/** Stands for what is there now, until `noteGiven` knows that. */
const NOW = "";
const IN_PACKAGE = " in ";
/** A Brief that was written by hand may hold longer ones. */
const LONGEST = 500;

type Given = { id: string } & ({ field: "need"; row: BenchCheck } | { field: "part"; row: PartPower });

function givenIn(setup: Setup): Given[] {
  if ("checks" in setup) return setup.checks.map((row) => ({ id: row.id, field: "need", row }));
  return "power" in setup ? setup.power.map((row) => ({ id: row.ref, field: "part", row })) : [];
}

const keptBy = ({ field, row }: Given): string | undefined => Reflect.get(row, field);

const contentOf = ({ field, row }: Given): string => stableJson({ ...row, [field]: undefined });

function keep({ field, row }: Given, what: string | undefined): void {
  if (what === undefined) Reflect.deleteProperty(row, field);
  else Reflect.set(row, field, what);
}

/** An edit sends whole lists: only what it adds or changes there is given now, or what says so with an empty text. */
export function markGiven(before: Setup | undefined, after: Setup): void {
  const earlier = new Map((before ? givenIn(before) : []).map((one) => [one.id, one]));
  for (const one of givenIn(after)) {
    const was = earlier.get(one.id);
    if (keptBy(one) === NOW) continue;
    if (was && contentOf(was) === contentOf(one)) keep(one, keptBy(was));
    else if (was || keptBy(one) === undefined) keep(one, NOW);
  }
}

export const isMarked = (setup: Setup): boolean => givenIn(setup).some((one) => keptBy(one) === NOW);

export function noteGiven(setup: Setup, now: Subjects): void {
  for (const one of givenIn(setup)) if (keptBy(one) === NOW) keep(one, subjectOf(one, now) ?? undefined);
}

function subjectOf({ field, row }: Given, { need, part }: Subjects): string | null | undefined {
  if (field === "part") {
    const { value, footprint = "" } = part(row.ref) ?? {};
    // A θJB is its package's, too.
    return value && row.thetaJB && footprint ? value + IN_PACKAGE + itemName(footprint) : value;
  }
  const said = row.requirement ? need(row.requirement) : undefined;
  return said ? said.slice(0, LONGEST) : said;
}

export function outlivedIn(setup: Setup, now: Subjects): Outlived[] {
  return givenIn(setup).flatMap((one) => {
    if (one.field === "part" && !one.row.watts && !one.row.thetaJB) return [];
    const [was, is] = [keptBy(one), subjectOf(one, now)];
    if (!was || is === undefined || is === was) return [];
    // Older versions kept a part's value alone.
    if (one.field === "part" && !was.includes(IN_PACKAGE) && is?.startsWith(was + IN_PACKAGE)) return [];
    return { id: one.id, text: outlivedText(one, was, is) };
  });
}

function outlivedText({ field, id, row }: Given, was: string, is: string | null): string {
  if (field === "part")
    return `${id} was ${was} when its ${row.watts > 0 ? "power" : "θJB"} was typed, and is ${is} now.`;
  const { requirement } = row;
  if (is === null) return `Check ${id} was set for ${requirement}, “${was}”, which the Brief no longer asks for.`;
  return `Check ${id} was set when ${requirement} said “${was}”. It says “${is}” now.`;
}

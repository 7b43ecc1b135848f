// Checks one part candidate. What is not there becomes a state and a note, never a failure.

import type { Candidate, FunctionNeed } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck, CheckNote } from "@gavrovesk/protocol/brief/status";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { modelState } from "../../library/models.js";
import { checkNeeds } from "../units.js";
import { distributorCheck, earlierBoards, lcscCheck, usesOf } from "./boards.js";
import { datasheetCheck } from "./datasheet.js";
import { type CandidateCheckEnv, oncePerRead } from "./env.js";
import { type FoundFootprint, type FoundSymbol, footprintOf, symbolOf } from "./find.js";
import { isVariant } from "./mpn.js";
import { misfitsOf, packageSize } from "./packages.js";
import { suggestions } from "./suggest.js";

/** Its `placed` is left empty. */
export async function checkCandidate(
  candidate: Candidate,
  env: CandidateCheckEnv,
  needs: readonly FunctionNeed[] = [],
): Promise<CandidateCheck> {
  // The checks below append to this one list, so the order of the calls is the order of the notes.
  const notes: CheckNote[] = [];
  const made = candidate.part === null ? null : await env.made(candidate.part);
  const [symbol, footprint] = await Promise.all([
    symbolOf(env, candidate.symbol, made),
    footprintOf(env, candidate.footprint, made),
  ]);
  for (const [what, { state, id }] of Object.entries({ Symbol: symbol, Footprint: footprint }))
    if (state === "missing")
      notes.push({
        level: "warning",
        text: `${what} ${id} is not in the project’s libraries, the installed ones or on earlier boards.`,
      });
  const model = await modelCheck(footprint, env, notes);
  const pinsPads = pinsPadsCheck(symbol, footprint, notes);
  const packageFit = packageCheck(candidate.package, footprint, notes);

  const uses = usesOf(candidate, env);
  // `used` feeds `lcscCheck`, and `evidenceOf` needs the results of that and of the datasheet
  // check, so these steps can't change places.
  const { used, similar } = earlierBoards(candidate, uses);
  const lcsc = lcscCheck(candidate, uses, used, notes);
  const datasheet = await datasheetCheck(candidate, env, notes);
  const distributor = distributorCheck(candidate, uses, notes);
  const suggested = await suggestions(candidate, env, symbol, footprint, uses);
  const evidence = evidenceOf(candidate, symbol, { used, lcsc, datasheet }, notes);
  const results = checkNeeds(needs, candidate.specs);
  // Only a definite false warns; any other outcome just stays in `needs`.
  for (const { ok, text } of results) if (ok === false) notes.push({ level: "warning", text: `Fails ${text}.` });

  const { state, id, pads, pitch, mount } = footprint;
  return {
    evidence,
    symbol: { state: symbol.state, id: symbol.id, pins: symbol.numbers?.length ?? null, suggest: suggested.symbols },
    footprint: { state, id, pads, pitch, mount, model, suggest: suggested.footprints },
    pinsPads,
    suggested: suggested.pair,
    packageFit,
    used,
    similar,
    lcsc,
    datasheet,
    needs: results,
    distributor,
    placed: [],
    notes,
  };
}

async function modelCheck(
  { models }: FoundFootprint,
  env: CandidateCheckEnv,
  notes: CheckNote[],
): Promise<CandidateCheck["footprint"]["model"]> {
  // Null means that the models are not known, which differs from a footprint with an empty list.
  if (models === null) return "unknown";
  // If the variables can't be had, the models are looked up with none instead of failing the whole
  // check.
  const look = async () => modelState(models, await env.vars().catch(() => new Map()));
  // The key is the full list of models, so candidates whose footprints share it cause one lookup
  // per read.
  const state = await oncePerRead(env, `models ${models.join("\0")}`, look);
  if (state === "missing") notes.push({ level: "warning", text: `3D model missing: ${models[0]}.` });
  return state;
}

function pinsPadsCheck(symbol: FoundSymbol, footprint: FoundFootprint, notes: CheckNote[]): CandidateCheck["pinsPads"] {
  // Sets, because several pads may share one number: it then counts once. Unknown numbers give an
  // empty set and so the state "unknown".
  const [pins, pads] = [new Set(symbol.numbers), new Set(footprint.numbers)];
  if (pins.size === 0 || pads.size === 0) return { state: "unknown", text: "" };
  const without = (numbers: Set<string>, others: Set<string>) =>
    firstFew(
      [...numbers].filter((number) => !others.has(number)),
      8,
      ", ",
    );
  const counts = `${plural(pads.size, "pad")}, ${plural(pins.size, "pin")}`;
  const loosePins = without(pins, pads);
  // Pins come first because a pin without a pad is an error, while a spare pad is only worth an
  // info. Pins 1 to 8 on pads 1 to 9 pass this test and end as "extra-pads" with pad 9.
  if (loosePins) {
    notes.push({ level: "error", text: `Pins ${loosePins} of ${symbol.id} have no pad on ${footprint.id}.` });
    return { state: "mismatch", text: `${counts}: pins ${loosePins} have no pad` };
  }
  const loosePads = without(pads, pins);
  if (!loosePads) return { state: "match", text: `${plural(pads.size, "pad")} = ${plural(pins.size, "pin")}` };
  notes.push({ level: "info", text: `Pads ${loosePads} of ${footprint.id} have no pin (an exposed pad or shield?).` });
  return { state: "extra-pads", text: `${counts}: pads ${loosePads} have no pin` };
}

function packageCheck(
  name: string | null,
  footprint: FoundFootprint,
  notes: CheckNote[],
): CandidateCheck["packageFit"] {
  const { pads, pitch } = footprint;
  const size = packageSize(name ?? "");
  // A comparison needs known pads, and either a pin count in the package name or a pitch on both
  // sides.
  if (name === null || pads === null || (size.pins === null && (size.pitch === null || pitch === null)))
    return { state: "unknown", text: "" };
  const misfits = misfitsOf(name, footprint);
  for (const misfit of misfits) notes.push({ level: "warning", text: `${misfit}.` });
  if (misfits.length > 0) return { state: "mismatch", text: misfits.join("; ") };
  // The pitch is added only when the footprint has one.
  return { state: "match", text: `${name} fits ${plural(pads, "pad")}${pitch === null ? "" : `, P${pitch} mm`}` };
}

function evidenceOf(
  { mpn, found }: Candidate,
  { id, datasheet: ofSymbol }: FoundSymbol,
  { used, lcsc, datasheet }: Pick<CandidateCheck, "used" | "lcsc" | "datasheet">,
  notes: CheckNote[],
): CandidateCheck["evidence"] {
  const isUsed = used.length > 0;
  // Two ways to "verified": an earlier board used the part and no board has its LCSC number on a
  // different one, or the kept datasheet names the part on some page.
  if ((isUsed && !lcsc.seen.some(({ same }) => same === false)) || datasheet.mpnPage !== null) return "verified";
  // A datasheet that is merely linked, or kept without naming the part, still counts as a source.
  if (found.url || datasheet.state !== "none") return "linked";
  // The symbol's own datasheet link counts only if the symbol is named like a variant of this
  // part; a generic symbol's link says nothing about it.
  if (id && /^https?:/i.test(ofSymbol ?? "") && isVariant(splitId(id)[1], mpn)) {
    const text = `${id} names its datasheet: ${ofSymbol}. Give it as datasheet to have Vesk keep it.`;
    notes.push({ level: "info", text });
    return "linked";
  }
  // A used part gets this far only if some board has its LCSC number on another part, so the
  // ending can say so.
  const ending = isUsed ? "; earlier boards have its LCSC number on another part" : ", and not on an earlier board";
  const text =
    found.via === "memory" && !isUsed
      ? "From memory only: no source."
      : `No source: no datasheet and no link where it was found${ending}.`;
  notes.push({ level: "warning", text });
  // `blockersOf` turns this into "has no source".
  return "none";
}

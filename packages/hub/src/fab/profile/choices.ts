// What somebody has chosen of a profile. Only that is saved: all else goes on following the board and the fab.

import type { FabProfile, ProfilePatch, ProfileSource } from "@gavrovesk/protocol/wire/fab";
import { checked } from "../entry.js";
import { fabOf } from "../registry.js";
import { applyProfilePatch, followedStackup, offeredAssembly, over, profilePatchSchema } from "./patch.js";
import { type SeedBasis, seedProfile } from "./seed.js";

/** The choices over what the board says. The sources tell the latter, also of what was chosen. */
export function chosenProfile(
  basis: SeedBasis,
  chosen: ProfilePatch,
): { profile: FabProfile; sources: ProfileSource[] } {
  const seed = seedProfile(basis, chosen.fab === undefined ? undefined : fabOf(chosen.fab));
  const profile = { ...over(seed.profile, chosen), assembly: over(seed.profile.assembly, chosen.assembly) };
  const { layers, thickness, finish, assembly } = profile;
  const fab = fabOf(profile.fab);
  const isOther = layers !== seed.profile.layers || thickness !== seed.profile.thickness;
  if (isOther && chosen.stackup === undefined) profile.stackup = followedStackup(fab, basis.board, layers, thickness);
  if (layers <= 2) profile.innerOz = null;
  else if (chosen.innerOz === undefined) profile.innerOz ??= 0.5;
  if (chosen.fab === undefined) {
    // The board may name another fab by now than the one that offered these.
    if (finish !== null && !fab.capabilities.finishes.includes(finish)) profile.finish = null;
    assembly.type = offeredAssembly(fab, assembly.type);
  }
  const fields = [...given(chosen), ...given(chosen.assembly).map((name) => `assembly.${name}`)];
  const sources = seed.sources.map((source) =>
    fields.includes(source.field) ? { ...source, from: "profile" as const } : source,
  );
  return { profile, sources };
}

/** Refuses what the fab in use does not offer. */
export function changeChoices(basis: SeedBasis, chosen: ProfilePatch, raw: unknown): ProfilePatch {
  const patch = checked(profilePatchSchema, raw);
  const next = applyProfilePatch(chosenProfile(basis, chosen).profile, patch, basis.board);
  // A template is one fab's, and for one number of layers.
  const implied = patch.stackup ? ["fab", "layers"] : [];
  const assembly = pick(next.assembly, [...given(chosen.assembly), ...given(patch.assembly)]);
  const choices: ProfilePatch = { ...pick(next, [...given(chosen), ...given(patch), ...implied]), assembly };
  // Another fab or layer count has put its own in place of the one that was chosen.
  if (patch.stackup === undefined && next.stackup !== chosen.stackup) delete choices.stackup;
  if (next.innerOz === null) delete choices.innerOz;
  // No board says how many are ordered: none chosen is no choice.
  if (next.quantity === null) delete choices.quantity;
  if (given(assembly).length === 0) delete choices.assembly;
  return choices;
}

const given = (fields: object = {}): string[] =>
  Object.entries(fields).flatMap(([name, value]) => (value === undefined ? [] : name));

const pick = <Whole extends object>(whole: Whole, names: readonly string[]): Partial<Whole> =>
  Object.fromEntries(Object.entries(whole).filter(([name]) => names.includes(name))) as Partial<Whole>;

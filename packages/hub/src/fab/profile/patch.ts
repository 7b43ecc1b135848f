// What a profile may hold, and how it is changed. What hangs on the fab or the layer count follows them, unless the
// same change says otherwise; what the fab does not offer is refused with what it does.

import { FINISH_LABEL, FINISHES, MOST_BOARDS } from "@gavrovesk/protocol/fabs";
import type { AssemblyType, BoardFab, FabProfile, ProfileOptions } from "@gavrovesk/protocol/wire/fab";
import { z } from "zod";
import { checked, fabId, sides } from "../entry.js";
import { isFor, matchFabTemplate } from "../matching.js";
import { type Fab, fabOf, fabSummary, fabs, knownFab, tierLabel } from "../registry.js";
import { nearest, stackupTemplate, templatesOf } from "../stackups.js";

export const assemblyType = z.enum(["standard", "economic", "none"]);
const assembly = z.object({ type: assemblyType, sides });
/**
 * In ounces, for both outer and inner copper. These are the bounds of any profile, not what one
 * fab offers.
 */
const weight = z.number().min(0.5).max(4);

/**
 * The `satisfies` makes the compiler compare the schema with `FabProfile`, so a field that is
 * added to the type must be added here too.
 */
export const profileSchema = z.object({
  fab: fabId.max(40),
  layers: z.int().min(1).max(32),
  thickness: z.number().min(0.2).max(4),
  stackup: z.string().min(1).max(40).nullable(),
  outerOz: weight,
  innerOz: weight.nullable(),
  finish: z.enum(FINISHES).nullable(),
  impedance: z.boolean(),
  assembly,
  quantity: z.int().min(1).max(MOST_BOARDS).nullable(),
}) satisfies z.ZodType<FabProfile>;

/**
 * `partial` reaches one level deep, so `assembly` is made partial on its own first. That lets `{
 * assembly: { sides: "both" } }` through without a type.
 */
export const profilePatchSchema = profileSchema.extend({ assembly: assembly.partial() }).partial();

/** The most layers that are offered as a choice. */
const MOST_LISTED = 16;

/**
 * Returns a new profile and leaves the given one as it was, also when it throws. The order
 * matters: first what follows a new fab or layer count, then the patch over it, then the checks on
 * the result.
 */
export function applyProfilePatch(profile: FabProfile, raw: unknown, board: BoardFab | null = null): FabProfile {
  const patch = checked(profilePatchSchema, raw);
  // Must come before `fabOf`, which would quietly turn an unknown id into the generic fab.
  if (patch.fab !== undefined && !knownFab(patch.fab)) {
    throw new Error(`No fab ${patch.fab}. Fabs: ${ids(fabs())}.`);
  }
  const { layers = profile.layers, fab: id = profile.fab } = patch;
  const fab = fabOf(id);
  const base = id === profile.fab ? { ...profile } : movedTo(fab, profile);
  if (id !== profile.fab || layers !== profile.layers) {
    // Set before the patch is laid over, so a stackup given in the same change wins. A change of
    // thickness alone keeps the stackup.
    base.stackup = followedStackup(fab, board, layers, patch.thickness ?? base.thickness);
  }
  // `assembly` is merged by itself, since a shallow merge would put the partial record in place of
  // the whole one.
  const next: FabProfile = { ...over(base, patch), assembly: over(base.assembly, patch.assembly) };
  // Keeps the rule that inner copper is null up to two layers and a number above. Going from 2 to
  // 4 layers gives 0.5 oz unless the patch names a weight; going back drops it, even one that the
  // patch gives.
  next.innerOz = layers > 2 ? (next.innerOz ?? 0.5) : null;
  if (next.stackup !== null) next.stackup = offeredStackup(fab, next.stackup, layers);

  const { finishes } = fab.capabilities;
  if (next.finish !== null && !finishes.includes(next.finish)) {
    const labels = finishes.map((finish) => FINISH_LABEL[finish]).join(", ");
    throw new Error(`${FINISH_LABEL[next.finish]} is not a ${fab.name} finish: ${labels}.`);
  }
  const { type } = next.assembly;
  // `offeredAssembly` returns the wanted type itself when the fab has it, so any other answer
  // means that it is refused.
  if (offeredAssembly(fab, type) !== type) {
    throw new Error(`${fab.name} has no ${type} assembly: ${ids([{ id: "none" }, ...fab.services.assembly])}.`);
  }
  // The whole is checked again because it also holds values that the patch didn't bring: those of
  // the old profile and those that followed the fab.
  return checked(profileSchema, next);
}

export function profileOptions(fab: Fab): ProfileOptions {
  const { thickness, finishes, layers, copper, impedance } = fab.capabilities;
  // Counts from 1 up to the fab's most or 16. The filter below keeps 1 and the even ones, so a fab
  // for 1 to 20 layers offers 1, 2, 4 and so on to 16; a patch may still ask for more.
  const counts = Array.from({ length: Math.min(layers.max, MOST_LISTED) }, (_, i) => i + 1);
  const types = [...fab.services.assembly.map(({ id }) => id), "none" as const];
  return {
    thickness,
    stackups: templatesOf(fab).map(({ name, layers, thickness, default: flagged = false }) => {
      return { name, layers, thickness, default: flagged };
    }),
    fabs: fabs().map(fabSummary),
    finishes: finishes.map((id) => ({ id, label: FINISH_LABEL[id] })),
    assembly: types.map((id) => ({ id, label: tierLabel(fab, id) })),
    layers: counts.filter((count) => count >= layers.min && (count === 1 || count % 2 === 0)),
    copper,
    impedance: impedance && { min: impedance.min, max: impedance.max },
  };
}

/** The fab's template for such a board that is nearest to the board's own stackup. */
export function followedStackup(fab: Fab, board: BoardFab | null, layers: number, thickness: number): string | null {
  // Two layers differ by their thickness alone.
  const own = layers > 2 ? board?.stackup : null;
  const match = matchFabTemplate(fab, own ?? null, layers, thickness);
  const template = match && stackupTemplate(fab, match.template);
  // The match may be a template of another thickness than is ordered; then no stackup is better
  // than one that contradicts the profile.
  return template && isFor(template, thickness) ? template.name : null;
}

/**
 * The assertion counts on the fab listing at least one thickness.
 */
export const offeredThickness = (fab: Fab, wanted: number): number =>
  nearest(fab.capabilities.thickness, (thickness) => thickness - wanted)!;

/** That type, or else the fab's first. */
export function offeredAssembly({ services: { assembly } }: Fab, wanted: AssemblyType): AssemblyType {
  // "none" is accepted for every fab, and it is also the answer for a fab without assembly.
  return wanted === "none" || assembly.some(({ id }) => id === wanted) ? wanted : (assembly[0]?.id ?? "none");
}

/** The record with those fields of the patch that are given; null is a value. */
export function over<Whole extends object>(whole: Whole, patch: { [Key in keyof Whole]?: unknown } = {}): Whole {
  // Spreading an undefined field would erase the value beneath it, so those are dropped first. A
  // null stays and clears the field.
  return { ...whole, ...Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined)) };
}

/** The nearest that another fab offers. */
function movedTo(fab: Fab, profile: FabProfile): FabProfile {
  // The result still has the old fab's id, which the caller's merge with the patch replaces.
  // Copper weights, impedance and quantity move along unchanged.
  const { thickness, finish, assembly } = profile;
  return {
    ...profile,
    thickness: offeredThickness(fab, thickness),
    finish: finish && fab.capabilities.finishes.includes(finish) ? finish : null,
    assembly: { ...assembly, type: offeredAssembly(fab, assembly.type) },
  };
}

/** The template's name as the fab writes it. */
function offeredStackup(fab: Fab, name: string, layers: number): string {
  if (fab.stackups === null) throw new Error(`${fab.name} has no stackup templates in Vesk’s data: stackup null.`);
  const template = stackupTemplate(fab, name);
  // An unknown name is refused with the names for the wanted layer count, so the caller can choose
  // again from the message.
  if (!template) {
    const names = templatesOf(fab).flatMap((one) => (one.layers === layers ? [one.name] : []));
    throw new Error(`No ${fab.name} stackup ${name}. For ${layers} layers: ${names.join(", ") || "none"}.`);
  }
  if (template.layers !== layers) {
    throw new Error(`${template.name} is a ${template.layers}-layer stackup; the profile has ${layers} layers.`);
  }
  return template.name;
}

const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(", ");

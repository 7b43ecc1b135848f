// The tools for the fab profile and the order files. An agent sees the first before those for panels and the others
// after them. They act on the project's folder, never on a Staged chat's draft.

import { z } from "zod";
import { profilePatchSchema } from "../fab/profile.js";
import { fabs, sourcingNumber } from "../fab/registry.js";
import type { Actor } from "../fab/service.js";
import { fail, text } from "./answers.js";
import { projectOf } from "./design.js";
import { describeNotes, describeOutputs, describeProfile, paragraphs } from "./fab-tools/describe.js";
import { progressLine } from "./progress.js";
import { READS, type Registration, type ToolContext, tool, WRITES } from "./registry.js";

const target = z.enum(["board", "panel"]);
const fabIds = fabs().map(({ id }) => id);
const boughtBy = fabs().map((fab) => `${fab.name} by ${sourcingNumber(fab)}`);

const profileGet = tool(
  "fab_profile_get",
  {
    title: "Manufacturing profile",
    description: [
      "The manufacturing profile (.gavrovesk/fab.json): fab, copper layers, thickness, stackup template, copper weights, surface finish, impedance control, assembly and quantity.",
      "What nobody has chosen follows the board: the fab the board names, else the generic fab; its layers; its stackup matched to the fab's templates; its finish; the stackup's \"Impedance controlled\" mark; the parts on each side.",
      "Shows where each value comes from and where profile and board disagree, and the order notes for the board or its panel.",
    ].join(" "),
    inputSchema: z.object({
      target: target
        .optional()
        .describe("The order notes’ target (default: the panel once one is built, else the board)"),
    }),
    annotations: READS,
  },
  async (chat, input) => {
    const { projectId } = projectOf(chat);
    const fab = await chat.hub.fab();
    const profile = await fab.profile(projectId);
    const target = input.target ?? ((await hasPanel(chat, projectId)) ? "panel" : "board");
    const notes = await fab.notes(projectId, target, { toAgent: true });
    return text(paragraphs(describeProfile(profile), describeNotes(notes)));
  },
);

const profileSet = tool(
  "fab_profile_set",
  {
    title: "Set the manufacturing profile",
    description: [
      "Changes the given fields of the manufacturing profile; all that was never chosen goes on following the board. The panel rules use the profile's fab and assembly type, the impedance calculator its stackup, the order files and notes all of it.",
      `Fields: fab (${fabIds.join(" | ")}; generic means no fab chosen, and changing the fab drops values it does not offer), layers, thickness (mm), stackup (one of the fab's templates), outerOz, innerOz, finish, impedance, assembly {type, sides}, quantity (boards), and reset.`,
      "Set only what the board, the person or an earlier order states: never guess a fab, a finish or a quantity.",
    ].join(" "),
    inputSchema: profilePatchSchema.extend({
      reset: z
        .boolean()
        .optional()
        .describe("true: forget all earlier choices, so that the whole profile follows the board again"),
    }),
    annotations: WRITES,
  },
  async (chat, { reset, ...patch }) => {
    const { projectId } = projectOf(chat);
    return text(describeProfile(await (await chat.hub.fab()).setProfile(projectId, patch, { reset })));
  },
);

const outputs = tool(
  "fab_outputs",
  {
    title: "Order files",
    description: [
      `Writes the order files for the board or its panel as the profile's fab wants them: Gerbers and Excellon drill files in a zip; the BOM, one line per part as the fab buys it (${boughtBy.join(", ")}: a part without it is left off); and the placement file with the fab's rotation corrections. On a panel every copy of a part is <ref>_<board>, the boards numbered from the top left.`,
      "Checks for assembled parts without a part number, parts on both sides, and schematic parts missing from the board. The answer includes the order notes, which also name each check and analysis of the design that failed, is out of date or never ran.",
      "target: board, or panel (the saved panel, or the latest build that matches the board); needed once there is a panel. panel: which of the two, only where a refusal names it and the person has chosen. folder: relative to the design's folder; default the fab's. leave_off: all references not to assemble, in place of the list kept in .gavrovesk/fab.json (DNP parts and parts excluded from BOM or placement are always left off). rotations: degrees to add, by footprint name or /pattern/, beside those kept there and over the fab's rotation table when one is installed. remember: keep leave_off as that list, and rotations with those that are kept.",
    ].join(" "),
    inputSchema: z.object({
      target: target.optional(),
      panel: z.enum(["saved", "build"]).optional(),
      folder: z.string().optional(),
      leave_off: z.array(z.string()).optional(),
      rotations: z.record(z.string(), z.number()).optional(),
      remember: z.boolean().optional(),
    }),
    annotations: WRITES,
  },
  async (chat, { target: asked, panel, folder, leave_off: leaveOff, rotations, remember }, request) => {
    const { projectId, mode } = projectOf(chat);
    const target = asked ?? (panel ? "panel" : "board");
    if (!asked && !panel && (await hasPanel(chat, projectId)))
      return fail("Name the target: the board alone, or its panel.");
    const by: Actor = { kind: "agent", threadId: chat.threadId, review: mode !== "direct" };
    const fab = await chat.hub.fab();
    const kept = (await fab.settings(projectId)).outputs;
    if (remember)
      await fab.setSettings(projectId, { leaveOff, rotations: rotations && { ...kept.rotations, ...rotations } });
    const { tell, end } = progressLine("fab_outputs", "Writing order files", chat, request);
    const written = await fab.write(projectId, { target, panel, folder, leaveOff, rotations }, by, tell).finally(end);
    // The files are written: notes that fail must not read as if they were not.
    const notes = await fab.notes(projectId, target, { toAgent: true, written, asked: panel }).catch(() => null);
    const back = kept.leaveOff.filter((ref) => leaveOff && !leaveOff.includes(ref));
    const told =
      back.length > 0 && `On the kept leave-off list, but not on this call’s, which holds: ${back.join(", ")}.`;
    return text(paragraphs(describeOutputs(target, written, notes), told, notes && describeNotes(notes)));
  },
);

export const profileTools: readonly Registration[] = [profileGet, profileSet];

export const orderTools: readonly Registration[] = [outputs];

/** A panel whose status can't be had counts as none. */
async function hasPanel({ hub }: ToolContext, projectId: string): Promise<boolean> {
  const status = await (await hub.panels()).status(projectId).catch(() => null);
  return Boolean(status?.lastBuild ?? status?.saved);
}

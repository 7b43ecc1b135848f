// The tools that change the schematic. The hub makes and checks the changes; here they are only asked for and told.

import type { SwapView } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import { z } from "zod";
import { bullets, fail, lines, text } from "../answers.js";
import { designOf, editHead, projectOf, table, unchanged } from "../design.js";
import { DESTROYS, tool, WRITES } from "../registry.js";
import { opSchema } from "../schemas.js";

/**
 * Each of the three tools here follows one path: the handler resolves the project behind the chat,
 * awaits a single hub call and turns what comes back into text. For schematic edits and part swaps
 * the hub's result carries an ok flag, and a refusal becomes an answer that lists the reasons,
 * while project creation has only its success result to print. An empty list of files means that
 * nothing was changed, and the head of the answer is chosen by that. The rendering of a swap is
 * shared by its plan, its refusal and its completed form, so a change there shows in all of them.
 */
export const projectCreate = tool(
  "project_create",
  {
    title: "Create the KiCad project",
    description:
      "Makes the KiCad project in this folder when it has none: <name>.kicad_pro, an empty root schematic titled from the Brief, and an empty board. It is written in the format of the newest installed KiCad (9 for KiCad 9's, which KiCad 10 opens too), and KiCad loads it before anything is saved. Saved at once as a step the person can undo, in Staged chats too; later changes there go to the draft. Refused in Plan chats and when the folder has a project.",
    inputSchema: z.object({
      name: z
        .string()
        .min(1)
        .max(80)
        .optional()
        .describe("The file name, without extension; the project’s name when omitted"),
      layers: z.literal([2, 4, 6]).optional().describe("Copper layers (default 2)"),
      kicad: z
        .literal([9, 10])
        .optional()
        .describe("The KiCad whose file format to write; the newest installed when omitted"),
    }),
    annotations: WRITES,
  },
  async (chat, input) => {
    // Resolved with projectOf and not designOf, because this tool is meant for a folder that has
    // no KiCad project yet. The review flag matters only for the hint that later changes go to the
    // draft.
    const { projectId, review } = projectOf(chat);
    // There is no ok flag to test here: if createProject rejects, the error leaves this handler as
    // it is and no answer is composed.
    const { files, format, layers, title, checkedWith, saved } = await chat.hub.createProject(
      projectId,
      chat.threadId,
      input,
    );
    // Taken by position, so this relies on the hub listing the project file first, then the
    // schematic, then the board. With fewer than three entries the sentence below would print
    // “undefined”.
    const [project, schematic, board] = files.map(({ path }) => path);
    // Versions 9 and 10 become “KiCad 9 and KiCad 10”; a single one stands alone, without “and”.
    const checked = checkedWith.map((version) => `KiCad ${version}`).join(" and ");
    // The saved value doubles as a version number and a flag: 3 gives “Saved as v3, a step the
    // person can undo.”, while a falsy value leaves “A step the person can undo.” Both branches
    // must end in the article for the sentence to read on.
    return text(
      lines([
        `Created ${project}, ${schematic} and ${board}: KiCad ${format} format, ${layers} copper layers, titled “${title}”. ${checked} kicad-cli loaded the schematic and the board. ${saved ? `Saved as v${saved}, a` : "A"} step the person can undo.`,
        review ? "Later changes in this chat go to its draft." : "",
        'Next: sheet_get for free space, then sch_edit place; brief_get {id: "CAND-n"} gives each chosen part’s place operation.',
      ]),
    );
  },
);

/**
 * The schema limits a call to between 1 and 200 operations, and they go to the hub in one request,
 * in the order given. That order counts, since a later operation may use the handle that an
 * earlier place defined. The description is what the calling model reads, so it has to change
 * together with what the operations do.
 */
export const schEdit = tool(
  "sch_edit",
  {
    title: "Change a schematic",
    description: `Changes one schematic sheet with operations that are applied in order as one step. KiCad checks the result before anything is saved: its netlist must show every connection promised, else nothing is written. Points are [x, y] in mm with y growing downward; a pin is written REF.NUMBER or REF.NAME (the first pin of that name), and a handle given by place can stand for the new part. Refused in Plan chats. Parts placed or deleted here reach the board when the person updates it from the schematic in KiCad; pcb_edit sync brings the placed ones too, but removes none.
Operations:
place {lib: "Lib:Name", at, rotation, mirror: "x" or "y", unit, ref, value, footprint, fields, as}: a part from the project's or the installed libraries, or an earlier board's copy (library_search finds them); all but lib and at are optional. It gets the next free reference, and on a sheet that stands several times in the design one for each, numbered as the parts there are (ref gives the first's: C205 makes C205 and C305); "as" is its handle. Draw a capacitor beside the chip that it is for, or beside the transistor or diode of a switched load: the layout goes by that.
connect {net, pins, global}: a short wire and a label on each pin, or a label where it can be read on the wires that the pin has, joining them to the net by name; global labels reach every sheet. The net may be new or an existing one. An unnamed net such as Net-(U9-VDD) is given a name (U9_VDD) so that new pins can join it. Power nets such as GND or +3V3 are joined with the power symbol that the design has for them, else with global labels. A net of another sheet is joined by the name that this sheet has for it; where it does not reach this sheet, put a global label on it first. A no-connect flag on the pin is taken off.
no_connect {pin}: a no-connect flag on the pin.
set_fields {target, fields}: the fields of all the part's units, on every sheet, null to remove one (Value, Datasheet and Description always stay: "" empties them); the board's footprint takes the same values. Footprints change only with part_swap.
set_flags {target, dnp, in_bom, on_board}: do not populate, include in the BOM, include on the board; the board's footprint follows the first two.
move {target, at, rotation, unit}: moves a part, or one of its units where the sheet has several; its wires and labels stay where they are, so its pins leave their nets.
delete {target} or {at, only: "wire", "label", "junction" or "no_connect"}: a part by reference with all its units on every sheet and the wires, labels and power symbols that hung on its pins alone, a label by name or any drawn item by its uuid; or what is drawn at that point, only of that kind when given.
disconnect {pin}: takes the pin off its net, with its wire back to the next pin or branch, the labels on that wire, a power symbol that it alone led to, and its no-connect flag; wires that lead on past the pin are led around it. Pins drawn on top of each other go as one.
wire {points}; label {name, at, rotation, kind: "local" or "global"}; junction {at}: drawn as given. A wire joins pins and the ends of other wires at its own ends; where it meets the middle of a wire, add a junction. library_get tells where a part's pins are from its place, so that one call can place and wire it.
annotate {}: numbers the parts still named like R?; every call does this after its operations. A part that has a number gets another in KiCad (Tools › Annotate Schematic); pcb_edit sync then renames it on the board.`,
    inputSchema: z.object({
      sheet: z.string().optional().describe("Sheet file or name; the root sheet when omitted"),
      ops: z.array(opSchema).min(1).max(200),
    }),
    annotations: DESTROYS,
  },
  async (chat, { sheet, ops }) => {
    // Awaited before the edit is asked for, so if the design can't be resolved, no change is
    // requested at all.
    const { projectId } = await designOf(chat);
    // An omitted sheet and an empty string both become null, which stands for the root sheet. With
    // ?? in place of || an empty string would be sent on as a sheet name.
    const edit = await chat.hub.editSchematic(projectId, { threadId: chat.threadId, sheet: sheet || null, ops });
    // The general error comes first and the single failures follow as bullets. The failed list may
    // be absent, in which case only the error is told. Past this line the result is narrowed to a
    // successful edit.
    if (!edit.ok) return fail([edit.error, ...bullets(edit.failed ?? [])].join("\n"));
    // In placed, one entry can carry several references, as a part on a shared sheet has one for
    // each place where the sheet stands: handle c1 with C205 and C305 reads “c1 = C205 / C305”.
    const { files, summary, placed, changes, saved } = edit;
    // One of several units is placed unit by unit.
    const parts = unique(placed.map(({ handle, refs }) => (handle ? `${handle} = ` : "") + refs.join(" / ")));
    // Zero or negative when everything fits, hence the test for more > 0 below. With 75 changes,
    // 60 are listed and the last line says “…and 15 more”.
    const more = changes.length - MAX_CHANGES;
    // The summary and the netlist changes are added whether or not files were written; only the
    // first line depends on that. Sections without content are passed as empty strings, and
    // headings such as “Netlist changes” are tied to their list having entries.
    return text(
      lines([
        files.length > 0 ? await editHead(chat, files, undefined, saved) : unchanged(chat, "Nothing changed."),
        ...bullets(summary),
        parts.length > 0 ? `New parts: ${parts.join(", ")}` : "",
        changes.length > 0 ? "Netlist changes (from KiCad):" : "",
        ...bullets(changes.slice(0, MAX_CHANGES)),
        more > 0 ? `…and ${more} more` : "",
      ]),
    );
  },
);

/**
 * Caps the netlist lines in one sch_edit answer. It may stand below the tool because the handler
 * reads it only when called; reading it while the module is still loading would throw.
 */
const MAX_CHANGES = 60;

/**
 * Plan and replacement run through the same hub call and differ only in apply. Four outcomes
 * follow: a plan that can't be carried out yet, a refusal, a plan that can, and a finished
 * replacement.
 */
export const partSwap = tool(
  "part_swap",
  {
    title: "Replace a part",
    description:
      "Replaces a part by another symbol and footprint and carries every connection over: each new pin takes the connection of the old pin it replaces, the footprint on the board is swapped in place with its pads on the right nets, and KiCad must show every connection kept before anything is saved. One step the person can undo; in a Staged chat it goes into the draft. Call it first with apply: false, which writes nothing and answers the pin map (which new pin takes which old pin, and by what rule), new pins left unconnected, changes of fields and footprint, and problems, with what KiCad's checks would find new. Check the map against both datasheets, correct it with pins, then call again with apply: true, which is refused in Plan chats. Without symbol the symbol stays and only the footprint or fields change. Fields follow the new symbol where they were the old one's defaults, and so do Value, Datasheet, Description, part numbers and the simulation model where it is one part's own symbol; a warning names what is kept of the old part: set the new one's. A new pin named like an old one joins that pin's net when every old pin of that name is on one net; other new pins stay unconnected: connect them with sch_edit afterwards.",
    inputSchema: z.object({
      ref: z.string(),
      symbol: z.string().optional().describe("The new symbol, Lib:Name"),
      footprint: z
        .string()
        .optional()
        .describe(
          "The new footprint, Lib:Name; the new symbol's own when omitted, unless the part has another that this symbol's filters allow",
        ),
      value: z.string().optional(),
      pins: z
        .record(z.string(), z.union([z.string(), z.array(z.string()), z.null()]))
        .optional()
        .describe(
          "Old pin to new pin, by number or name; a list for several new pins; null drops the old pin's connection on purpose",
        ),
      fields: z.record(z.string(), z.string().nullable()).optional().describe("Field values to set; null removes one"),
      apply: z.boolean().describe("false: plan only, nothing written; true: replace the part"),
    }),
    annotations: WRITES,
  },
  async (chat, { apply, ...request }) => {
    // Here plan says that the chat is in Plan mode, where apply: true is refused. It is not the
    // plan of the swap.
    const { projectId, plan } = await designOf(chat);
    // The apply flag was split off from the input, so request holds just what describes the
    // replacement: ref, symbol, footprint, value, pins and fields.
    const done = await chat.hub.swapPart(projectId, chat.threadId, request, apply);
    // A dry run that finds obstacles is still a useful answer, since the caller needs the pin map
    // to correct pins. It is therefore returned with text and not with fail. Without a swap there
    // is nothing to describe, and the case falls through to the refusal below.
    if (!done.ok && !apply && done.swap) {
      const { error, failed = [], swap } = done;
      return text(
        lines([
          `Plan for replacing ${request.ref} (nothing written). As it stands it can’t be carried out:`,
          // The swap has most reasons among its errors.
          ...(swap.errors.length > 0 ? [] : [error, ...bullets(failed)]),
          describeSwap(swap),
        ]),
      );
    }
    // Reached by a refused apply: true and by a dry run that yielded no swap. The description is
    // added only where the hub could work one out, and the search hint only where the symbol was
    // unknown.
    if (!done.ok) {
      const hint = done.unknownSymbol ? "Find one with library_search." : "";
      return fail(lines([done.error, hint, ...bullets(done.failed ?? []), done.swap ? describeSwap(done.swap) : ""]));
    }
    // The head goes by the hub's applied and not by the apply that was asked for, so the answer
    // tells what was done.
    const { applied, swap, files, saved } = done;
    const { ref } = request;
    // The test for applied has to come first: otherwise a plan with an empty files list would be
    // told as “Nothing changed”. In a Plan chat the advice to call again with apply: true is left
    // out, as that call would be refused.
    const head = !applied
      ? `Plan for replacing ${ref} (nothing written${plan ? "" : "; call again with apply: true"}):`
      : files.length === 0
        ? unchanged(chat, `Nothing changed: in the schematic, ${ref} already has this symbol, footprint and fields.`)
        : await editHead(chat, files, `${ref} replaced`, saved);
    return text(`${head}\n${describeSwap(swap)}`);
  },
);

/** What a replacement does, or would do. */
export function describeSwap(swap: SwapView): string {
  // The board part and erc may both be missing. erc falls back to an empty list here, and the
  // board's lists are read with ?. further down.
  const { ref, refs, from, to, pins, footprint, fields, board, erc = [], warnings } = swap;
  const { errors, impossible, unmapped } = swap;
  // Puts the same label before every finding. The default list lets board?.footprints and its like
  // be passed as undefined, which gives no lines at all.
  const each = (what: string, found: readonly string[] = []) => found.map((line) => `${what}: ${line}`);
  // Where the sheet is used more than once, the other references are named too, as the replacement
  // affects them all: “C205: A → B (shared sheet: C205, C305)”.
  const head = `${ref}: ${from} → ${to}${refs.length > 1 ? ` (shared sheet: ${refs.join(", ")})` : ""}`;
  // For an impossible swap the answer stops at errors and warnings, so no pin table is shown that
  // could be taken for a usable map.
  if (impossible) return lines([head, ...each("Error", errors), ...each("Warning", warnings)]);
  // A new pin without an old one has from null and reads “—”, “unconnected (new)”, “new pin”; an
  // old pin without a new one has an empty to and reads “—” and, with by null, “unmatched”.
  // Footprint is filtered out of the fields because it has its own line. The mapping hint must
  // stay directly after the errors, as “each such pin” refers to them.
  return lines([
    head,
    // A short must not be read after all that went well.
    ...each("Warning", warnings),
    table(
      ["Old pin", "Name", "New pin", "Name", "Net", "Matched by"],
      pins.map((pin) => [
        pin.from ?? "—",
        pin.fromName,
        pin.to.join(", ") || "—",
        pin.toName,
        pin.net ?? (pin.from === null ? "unconnected (new)" : "—"),
        pin.by ?? (pin.from === null ? "new pin" : "unmatched"),
      ]),
    ),
    footprint.from === footprint.to ? "" : `Footprint: ${footprint.from || "—"} → ${footprint.to || "—"}`,
    ...fields
      .filter(({ name }) => name !== "Footprint")
      .map(({ name, from: old, to: now }) => `${name}: ${old ?? "—"} → ${now ?? "removed"}`),
    ...each("Board", board?.footprints),
    ...each("Board", board?.padNets),
    ...each("Board, to route", board?.unconnected),
    ...each("Board, note", board?.notes),
    ...each("DRC", board?.drc),
    ...each("ERC", erc),
    ...each("Error", errors),
    unmapped
      ? 'Map each such pin with pins: {"<old pin>": "<new pin>"}, or drop its connection on purpose with pins: {"<old pin>": null}.'
      : "",
  ]);
}

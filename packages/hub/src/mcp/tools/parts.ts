// Parts and nets, as KiCad's netlist of the design has them.

import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { classWords, isSinglePinNet, lastSegment, netKind, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { isUnsurePair, UNSURE_PAIR } from "@gavrovesk/protocol/kicad/pins";
import type { NetlistNet, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { filesOfNet, sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { partFlags, placeOfPart } from "@gavrovesk/protocol/partvalue";
import { allOf, bracketed, firstFew, joined, plural } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { type PartPlace, placesOn } from "../../kicad/places.js";
import { within } from "../../within.js";
import { fail, lines, text } from "../answers.js";
import {
  designOf,
  findDrawnNet,
  isUnconnected,
  netlist,
  netlistOf,
  netsDrawn,
  netsMeant,
  offBoardParts,
  partLine,
  partsOf,
  sheetName,
  table,
  valueAsFitted,
} from "../design.js";
import { READS, tool } from "../registry.js";

/**
 * Looks up parts and nets in the netlist and says where the board still differs from it. The two
 * single lookups share one comparison of a pin's net with its pad, and treat a board that can't be
 * read as no board, so the schematic's answer still comes through. The two searches share this row
 * limit and one way of listing: filter everything, tell the full count, print the first rows.
 */
const limit = z.int().min(1).max(500).optional().describe("Rows to list (default 80)");
/**
 * Applied as the default in both search handlers, since the schema leaves an omitted limit
 * undefined. The “default 80” in the description above has to change with it.
 */
const ROWS = 80;

/** KiCad needs half a minute for a large board. The next call has what it says then. */
const BOARD_MS = 3000;

/**
 * Takes the part from the netlist, collects its pins from the nets, then adds its place on the
 * board and any differences there.
 */
export const partGet = tool(
  "part_get",
  {
    title: "Part",
    description:
      "One part by reference: its value, footprint, symbol, fields (MPN, manufacturer, distributor numbers), sheet and place on the board, and every pin with its function and net.",
    inputSchema: z.object({ ref: z.string().describe("Reference designator, e.g. U4") }),
    annotations: READS,
  },
  async (chat, { ref }) => {
    const found = await designOf(chat);
    const { parts, nets } = await netlistOf(chat, found);
    // Spaces around the reference are ignored, but case counts: “u4” does not find U4.
    const part = parts.find((each) => each.ref === ref.trim());
    // A part excluded from the board is missing from the list just searched, so it is looked for
    // separately before the call fails. Finding it gives a normal answer that says how to bring it
    // back.
    if (!part) {
      const off = (await offBoardParts(found, parts)).find((each) => each.ref === ref.trim());
      return off ? text(offBoardText([off])) : fail(`No part ${ref} in this schematic. Try parts_find.`);
    }
    const { pcb } = found.design;
    // No board, an unreadable board and a part without a footprint on it all leave place
    // undefined, and then no differences are told.
    const place = pcb === null ? undefined : (await placesOn(found.root, pcb).catch(() => null))?.get(part.ref);
    // Returning a string keeps the field and returning an empty array drops it, so fields with
    // blank values don't appear.
    const fields = Object.entries(part.fields).flatMap(([name, value]) => (value.trim() ? `${name}: ${value}` : []));
    // The netlist stores pins under their nets, so a part's pins are found by going through every
    // net. They arrive grouped by net and need sorting by pin. Each keeps its net object for the
    // table and for the comparison with the board.
    const pins = nets
      .flatMap((net) => net.nodes.filter((node) => node.ref === part.ref).map((node) => ({ net, ...node })))
      .sort((a, b) => naturalOrder(a.pin, b.pin));
    // Where the schematic names no footprint but the board has one, the board's is told as such. A
    // pin on an unconnected net shows “(not connected)” in place of that net's name.
    return text(
      lines([
        `# ${part.ref}: ${part.value}`,
        `Footprint: ${part.footprint || (place ? `none in the schematic, ${place.footprint} on the board` : "—")}${part.lib ? ` · symbol ${part.lib}` : ""}`,
        `Sheet: ${sheetName(part.sheet)} · placed ${placed(place)}${part.dnp ? " · DO NOT POPULATE" : ""}${part.excludeFromBom ? " · not in the BOM" : ""}`,
        place ? behind(part, place, pins) : "",
        fields.length > 0 ? `Fields: ${fields.join(" · ")}` : "",
        table(
          ["Pin", "Function", "Type", "Net"],
          pins.map(({ pin, fn, type, net }) => [
            pin,
            fn ?? "",
            type ?? "",
            isUnconnected(net) ? "(not connected)" : net.name,
          ]),
        ),
        isUnsurePair(pins.map(({ fn }) => fn)) ? UNSURE_PAIR : "",
      ]),
    );
  },
);

/**
 * Serves both a single part and a whole search, so at most 20 parts are named.
 */
function offBoardText(parts: readonly NetlistPart[]): string {
  const named = parts.map(({ ref, value, sheet }) => `${ref}${bracketed(value)} on ${sheetName(sheet)}`);
  return `Excluded from the board, so that KiCad joins nothing to them: ${firstFew(named, 20, ", ")}. sch_edit set_flags {target, on_board: true} has them on it.`;
}

/** What the board has otherwise: it is made, and the order files go by it. */
function behind(part: NetlistPart, board: PartPlace, pins: readonly { pin: string; net: NetlistNet }[]): string {
  // Collects the differences in value, populate flag, pin nets and footprint, then names the calls
  // that settle them.
  const { ref, value, footprint } = part;
  const { dnp } = partFlags(part);
  // KiCad's netlist has no text variables left.
  const others = [board.value !== value && !board.value.includes("${") && (board.value || "no value")];
  // The wording gives the board's state, not the schematic's: a part marked on the board but
  // fitted in the schematic reads “it marked “do not populate””.
  if (board.dnp !== dnp) others.push(board.dnp ? "it marked “do not populate”" : "it populated");
  // Pins whose net agrees, or that have no pad on the board, give null and drop out.
  const moved = pins.flatMap(({ pin, net }) => {
    const other = otherNet(board, pin, net);
    return other === null ? [] : `pin ${pin} on ${other}`;
  });
  others.push(firstFew(moved, 6, ", "));
  // An empty footprint in the schematic is no difference, as there is nothing to swap to.
  // Otherwise the itemName of each is compared, not the whole identifier.
  const isOther = footprint !== "" && itemName(board.footprint) !== itemName(footprint);
  const told = joined([isOther && itemName(board.footprint), ...others], ", ");
  // sync leaves footprints as they are
  const swap = isOther && `part_swap {ref: "${ref}", footprint: "${footprint}", apply: true}`;
  // The list can hold false or empty strings, so it is tested with some(Boolean) and not by
  // length. If footprint and value both differ, the advice is part_swap first, then pcb_edit sync;
  // with only the footprint different, sync is left out.
  const calls = joined([swap, others.some(Boolean) && "pcb_edit sync"], ", then ");
  // Nothing to tell gives an empty string. A value of 10k left on the board gives “The board still
  // has 10k, and order files go by it: pcb_edit sync.”
  return told && `The board still has ${told}, and order files go by it: ${calls}.`;
}

/** The net that a pin has on the board instead; null where that is the same, or the board has no such pad. */
function otherNet(board: PartPlace | undefined, pin: string, { name }: NetlistNet): string | null {
  // Maps every unconnected net to an empty string, so that two such nets with different generated
  // names count as the same.
  const joinedNet = (name: string) => (isUnconnected({ name }) ? "" : name);
  // Undefined means that there is no such pad or no place on the board; an empty string means a
  // pad without a net. Only the first may end the comparison.
  const own = board?.nets.get(pin);
  // The schematic's name is unescaped before comparing, the board's is taken as it is. GND in the
  // schematic and an empty name on the board give “no net”; unconnected on both sides gives null.
  return own === undefined || joinedNet(own) === joinedNet(unescapeNet(name)) ? null : joinedNet(own) || "no net";
}

/**
 * A rotation of 0 is left out: x 12.5, y 3 and 90 degrees end in “at (12.50, 3.00) mm, 90°”.
 */
function placed(place: PartPlace | undefined): string {
  if (!place) return "not on the board";
  const { side, x, y, rotation, outside } = place;
  const off = outside ? ", outside the board’s outline" : "";
  return `${side} at (${x.toFixed(2)}, ${y.toFixed(2)}) mm${rotation === 0 ? "" : `, ${rotation}°`}${off}`;
}

export const netGet = tool(
  "net_get",
  {
    title: "Net",
    description:
      "One net by its full name (“/USB_UART/USB_D+”), its own name (“USB_D+”) or a name like “GND”: every pin on it with the part's value, its kind and net class, and the sheets it reaches.",
    inputSchema: z.object({ name: z.string() }),
    annotations: READS,
  },
  async (chat, { name }) => {
    const found = await designOf(chat);
    const design = await netlistOf(chat, found);
    // Gives either the net or a string that explains why there is none; the string becomes the
    // failure.
    const net = await findDrawnNet(chat, design, name);
    if (typeof net === "string") return fail(net);
    // Deliberately not awaited here, so that the wait can be limited below. When time runs out,
    // told?.onBoard is undefined, which is kept apart from a null answer.
    const asked = chat.hub.walk().classOnBoard(found.root, found.design, net.name);
    // In an object: null is an answer, too.
    const told = await within(
      asked.then((onBoard) => ({ onBoard })),
      BOARD_MS,
    );
    const parts = partsOf(design);
    const { nodes } = net;
    const sheets = sheetLabels(filesOfNet(net, parts));
    const { pcb } = found.design;
    // Without a board, or when it can't be read, places is null; otherNet then gets undefined for
    // each pin and no differences are listed.
    const places = pcb === null ? null : await placesOn(found.root, pcb).catch(() => null);
    // Entries read like “U4.3 (GND)”: the pin, then the net that the board has there instead.
    const moved = nodes.flatMap(({ ref, pin }) => {
      const other = otherNet(places?.get(ref), pin, net);
      return other === null ? [] : `${ref}.${pin} (${other})`;
    });
    // For the net SDA this picks out another net such as /MCU/SDA, which looks the same on a sheet
    // but isn't joined to it. Comparing objects keeps the net itself out.
    const namesakes = design.nets.filter((other) => other !== net && lastSegment(other.name) === net.name);
    // If no net in the netlist is meant by the name asked for, it was found through the sheets,
    // and the answer gives both names so the caller can go on with KiCad's.
    return text(
      lines([
        `# ${net.name}`,
        netsMeant(design.nets, name).length === 0 ? `“${name.trim()}” on the sheets; KiCad calls it ${net.name}.` : "",
        `Kind: ${netKind(net)} · class ${classWords(net.netClass, told?.onBoard)} · ${plural(nodes.length, "pin")} · sheets: ${sheets.join(", ") || "—"}`,
        moved.length > 0 ? `The board still has other nets at ${firstFew(moved, 12, ", ")}: pcb_edit sync.` : "",
        isSinglePinNet(net) ? "Only one pin: nothing else is connected (often a missing wire or label)." : "",
        namesakes.length > 0
          ? `Separate nets of the same name: ${namesakes.map((other) => other.name).join(", ")}.`
          : "",
        table(
          ["Part", "Pin", "Function", "Type", "Value"],
          nodes.map(({ ref, pin, fn, type }) => {
            // A reference may be missing from the parts, so its row stays with an empty value.
            const part = parts.get(ref);
            return [ref, pin, fn ?? "", type ?? "", part ? valueAsFitted(part) : ""];
          }),
        ),
      ]),
    );
  },
);

export const partsFind = tool(
  "parts_find",
  {
    title: "Find parts",
    description:
      "Parts whose reference, value, footprint or any field contains the query, in any case of letters, or that have all its words in several of these (“100nF 0805”); all parts when it is empty.",
    inputSchema: z.object({ query: z.string().optional(), limit }),
    annotations: READS,
  },
  async (chat, { query = "", limit = ROWS }) => {
    // Here design is the resolved project and the netlist is read from it; in nets_find below the
    // same name stands for the netlist itself.
    const design = await designOf(chat);
    const { parts } = await netlistOf(chat, design);
    // The order of this list is part of the ranking: reference, value and footprint come before
    // the other fields, and a result below 0 means no match. Places from 2 upward are treated
    // alike when sorting, so hits at 2 and 5 are ordered by reference alone.
    const place = ({ ref, value, footprint, fields }: NetlistPart) =>
      placeOfPart(query, [ref, value, footprint, ...Object.values(fields)]);
    // What a part is called says more than a link to its datasheet.
    const hits = parts
      .map((part) => ({ part, at: place(part) }))
      .filter(({ at }) => at >= 0)
      .sort((a, b) => Math.min(a.at, 2) - Math.min(b.at, 2) || naturalOrder(a.part.ref, b.part.ref))
      .map(({ part }) => part);
    // Excluded parts pass the same match but stay out of the hits, so neither the count nor the
    // limit covers them.
    const off = (await offBoardParts(design, parts)).filter((part) => place(part) >= 0);
    if (hits.length === 0 && off.length === 0)
      return text(query.trim() ? `No parts match “${query.trim()}”.` : "No parts in this design.");
    const head = ["Ref", "Value", "Footprint", "Part number", "Sheet"];
    // With no hits this is false and the table is skipped, leaving just the text about excluded
    // parts.
    const found = hits.length > 0 && listing("part", hits, limit, head, partLine);
    return text(joined([found, off.length > 0 && offBoardText(off)], "\n\n"));
  },
);

export const netsFind = tool(
  "nets_find",
  {
    title: "Find nets",
    description:
      "Nets whose name contains the query, in any case of letters, and of one kind when that is given; “single” means one pin only, which is often a mistake.",
    inputSchema: z.object({
      query: z.string().optional(),
      kind: z.enum(["power", "signal", "unnamed", "unconnected", "single"]).optional(),
      limit,
    }),
    annotations: READS,
  },
  async (chat, { query = "", kind, limit = ROWS }) => {
    // Only the netlist is needed at first; the sheets are consulted further down if the name isn't
    // known.
    const design = await netlist(chat);
    const wanted = query.trim().toLowerCase();
    // Here “single” is judged by the number of pins and not by netKind, so it can cut across the
    // other kinds.
    const ofKind = (net: NetlistNet) => !kind || (kind === "single" ? isSinglePinNet(net) : netKind(net) === kind);
    // An empty query is contained in every name, so then only the kind filters.
    const hits = design.nets.filter((net) => net.name.toLowerCase().includes(wanted) && ofKind(net));
    // what KiCad made of a pin's function is no name that somebody gave
    const isNamed = hits.some((net) => !["unnamed", "unconnected"].includes(netKind(net)));
    // The sheets are searched only when the query isn't empty, no hit has a name that somebody
    // gave, and no net in the netlist is meant by it.
    const isKnown = isNamed || wanted === "" || netsMeant(design.nets, query).length > 0;
    // The same kind filter applies here, so a net found through the sheets can't get round the
    // kind asked for.
    const drawn = isKnown ? [] : (await netsDrawn(chat, design, query)).filter(ofKind);
    const called =
      drawn.length > 0 ? `The sheets also call ${allOf(drawn.map(({ name }) => name))} “${query.trim()}”.` : "";
    // Nets known only by their name on the sheets are told in a sentence and don't enter the
    // table, so that sentence can be the whole answer.
    if (hits.length === 0) return text(called || "No nets match.");
    const found = listing("net", hits, limit, ["Net", "Kind", "Pins", "Parts"], (net) => [
      net.name,
      netKind(net),
      String(net.nodes.length),
      refsOn(net),
    ]);
    return text(called ? `${called}\n\n${found}` : found);
  },
);

/** The parts on a net, the first dozen by name. */
function refsOn({ nodes }: NetlistNet): string {
  // A part with several pins on the net is named once. With 15 parts, 12 are listed and “ +3”
  // follows.
  const refs = [...new Set(nodes.map(({ ref }) => ref))].sort(naturalOrder);
  return refs.slice(0, 12).join(", ") + (refs.length > 12 ? ` +${refs.length - 12}` : "");
}

/** The count of all hits and a table of the first. */
function listing<Hit>(
  what: string,
  hits: readonly Hit[],
  limit: number,
  head: readonly string[],
  row: (hit: Hit) => string[],
): string {
  // The count is that of all hits, taken before the cut: 120 hits with a limit of 80 still count
  // as 120, followed by “ (first 80)”. The caller must sort beforehand, as the first rows are kept
  // as they come.
  const cut = hits.length > limit ? ` (first ${limit})` : "";
  return `${plural(hits.length, what)}${cut}\n\n${table(head, hits.slice(0, limit).map(row))}`;
}

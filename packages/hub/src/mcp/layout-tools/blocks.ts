// The design's blocks as an agent reads them.

import { sum } from "@gavrovesk/protocol/lists";
import { bracketed, firstFew, plural } from "@gavrovesk/protocol/text";
import type { BoardBlock, BoardModel, SheetCopies } from "../../layout/blocks.js";
import { modelFrom } from "../../layout/checks.js";
import { unfittedRefs } from "../../layout/context.js";
import { listCell, n } from "../../layout/markdown.js";
import type { Study } from "../../layout/walk/thread.js";
import { table } from "../design.js";
import { headed, type Line } from "./format.js";

/**
 * Writes the board's block model as lines of markdown: a sentence of counts, a table of blocks,
 * the copied sheets, the heaviest links, what must stay apart, and the parts of each block. All of
 * it comes from one model built at the start; without a model the answer is null rather than an
 * empty report. Sections that go through `headed` vanish when they have no rows.
 */
const MOST_LINKS = 12;

/**
 * Cuts a long list to its first entries, and gives a dash for an empty one so that the cell is not
 * blank.
 */
const few = (entries: readonly string[], most: number) => firstFew(entries, most, ", ") || "—";

export const blocks: Study<[], Line[] | null> = (facts, layout, proposal) => {
  const model = modelFrom(facts, layout, proposal);
  if (!model) return null;
  const { links, apart, cool } = model;
  // Takes from the front, so the model's links must come heaviest first for the heading to hold.
  // With 40 links it reads "the 12 heaviest of 40".
  const heaviest = links.slice(0, MOST_LINKS);
  return [
    counts(model, [...unfittedRefs(facts)]),
    table(
      ["Block", "Name", "Kind", "Parts", "Anchor", "Area", "Current", "Rails", "Noisy", "Sensitive", "Copies"],
      model.blocks.map(blockRow),
    ),
    ...model.copies.flatMap(copiesLines),
    ...headed(
      `Links (the ${heaviest.length} heaviest of ${links.length})`,
      ["Blocks", "Kind", "Weight", "Nets"],
      heaviest.map(({ a, b, kind, weight, nets }) => [`${a} — ${b}`, kind, n(weight), few(nets, 4)]),
    ),
    ...headed(
      "Kept apart",
      ["Blocks", "At least", "Rule", "Why"],
      [
        ...apart.map(({ a, b, mm, rule, why }) => [`${a} — ${b}`, `${mm} mm`, rule, why]),
        ...cool.map(({ id, ref, from }) => [
          `${id} — ${[...from.keys()].join(", ")}`,
          "as far as there is room",
          "—",
          `${ref} measures the air, which they would warm`,
        ]),
      ],
    ),
    ...headed(
      "Parts by block",
      ["Block", "Parts", "Why"],
      model.blocks.map(({ id, refs, why }) => [id, refs.join(" "), why]),
    ),
  ];
};

function counts({ blocks, copies, loose }: BoardModel, unfitted: readonly string[]): string {
  // Counts the sheets that have copies, not the copies: one sheet drawn four times is still "one
  // sheet".
  const sheets = copies.length === 1 ? "one sheet" : `${copies.length} sheets`;
  const parts = plural(sum(blocks.map(({ refs }) => refs.length)), "part");
  const unwired = bracketed(loose.length > 0 && `${loose.length} with no net: ${few(loose, 6)}`);
  // An unfitted part that belongs to a block is already in the count of parts. Only those outside
  // every block are named here.
  const left = unfitted.filter((ref) => !blocks.some(({ refs }) => refs.includes(ref)));
  const bare = left.length > 0 ? `; not fitted, and placed with what they would serve: ${few(left, 12)}` : "";
  return `${plural(blocks.length, "block")}${copies.length > 0 ? `, ${sheets} drawn more than once` : ""}; ${parts}${unwired}${bare}.`;
}

/**
 * The eleven cells follow the order of the "Block" to "Copies" headings above; a column has to be
 * added in both places.
 */
const blockRow = (block: BoardBlock): string[] => [
  block.id,
  block.name,
  block.kind,
  n(block.refs.length),
  n(block.anchor),
  n(block.area, " mm²"),
  n(block.amps, " A"),
  listCell(block.volts.map((volts) => `${volts} V`)),
  few(block.noisy, 3),
  few(block.sensitive, 3),
  n(block.copies),
];

/**
 * Each row follows one part through the copies, with a column for each block, so a row needs as
 * many cells as `blocks`. The empty first line sets the heading off from what precedes it.
 */
const copiesLines = ({ file, blocks, anchors, rows }: SheetCopies): string[] => [
  "",
  `## Copies of ${file}: ${blocks.join(", ")}`,
  `Anchors ${anchors.map((ref) => n(ref)).join(" ↔ ")}. Each part matched by its symbol; the copies are placed and routed alike.`,
  table(
    blocks,
    rows.map((row) => row.map((ref) => n(ref))),
  ),
];

// A part that the agent made, and one that it put in another's place.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { isUncheckedPart } from "@gavrovesk/protocol/recorded";
import type { ProjectState, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { stillOpen } from "@gavrovesk/protocol/swap";
import { plural } from "@gavrovesk/protocol/text";
import type { ResultOf } from "@gavrovesk/protocol/wire";
import { Fragment, useState } from "react";
import { CardLine, RefChip, Spinner } from "../../kit.js";
import { isRealNet } from "../../lib/design-index.js";
import { libName, linesOf, svgDataUrl } from "../../lib/text.js";
import { editUndone, revertedWord, routedSince, saveUndone } from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";

/**
 * `Kind` ties `item` to a new part or a swap, so each component sees only the fields of its own
 * kind.
 */
interface PartProps<Kind extends "part" | "swap"> {
  item: ThreadItemOf<Kind>;
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

export function NewPartItem({ item, thread, project, actions }: PartProps<"part">) {
  const { partId, name, footprint, checks, summary } = item;
  const planning = thread.mode === "plan";
  // A save that was undone counts as none, which brings the Save button back.
  const saved = item.saved && saveUndone(project, thread, item.saved) ? null : item.saved;
  const { parts } = actions.drafts;
  const [open, setOpen] = useState(false);
  // Null stands for both "not asked yet" and "still waiting", and "failed" is kept apart so that
  // the figures can stop their spinner.
  const [answer, setAnswer] = useState<ResultOf<"part.preview"> | "failed" | null>(null);
  const pictures = answer === "failed" ? null : answer;
  const errors = checks.filter(({ level }) => level === "error").map(({ text }) => text);
  // Kept out of the tooltip of the card, because the Save button tells it, where it matters for
  // the decision.
  const unchecked = checks.find(isUncheckedPart);
  const shown = checks.filter((check) => check.level !== "info" && check !== unchecked).map(({ text }) => text);

  // `open` is still the value from before the click, so closing returns without a request, and so
  // does opening again once the pictures are there. After a failure the next opening asks again,
  // and clearing the answer first brings the spinner back.
  const toggle = () => {
    setOpen(!open);
    if (open || pictures) return;
    setAnswer(null);
    parts.preview(partId).then(setAnswer, () => setAnswer("failed"));
  };
  // Without a picture there are three cases: an answer that lacks it shows `lacking`, a failed
  // request "No preview", and no answer yet the spinner. The caption is also the class name and
  // the prefix that picks its lines from the summary, so rewording it affects both.
  const figure = (caption: string, svg: string | null | undefined, lacking: string) => (
    <figure className={caption.toLowerCase()}>
      {svg ? (
        <img src={svgDataUrl(svg)} alt={`${caption} of ${name}`} />
      ) : (
        <p>{pictures ? lacking : answer ? "No preview" : <Spinner />}</p>
      )}
      <figcaption title={linesOf(...summary.filter((line) => line.startsWith(caption)))}>{caption}</figcaption>
    </figure>
  );
  // Saved comes before errors, and errors take the place of the Save button; Plan mode only
  // disables it. The footprint's figure is left out only for a saved part whose footprint name has
  // a colon and for which no picture has come.
  return (
    <div className="card">
      <CardLine
        tag="New part"
        what={<span className="mono">{name}</span>}
        title={linesOf(footprint, ...summary, ...shown)}
      >
        <CardButton aria-pressed={open} onClick={toggle}>
          Preview
        </CardButton>
        {saved ? (
          <span className="badge ok" title={linesOf(saved.symbol, saved.inDraft && "In staged changes")}>
            Saved
          </span>
        ) : errors.length > 0 ? (
          <span className="badge error" title={linesOf(...errors)}>
            {plural(errors.length, "error")}
          </span>
        ) : (
          <CardButton
            look="primary"
            disabled={planning}
            title={
              planning ? "Unavailable in Plan mode" : linesOf("Add this part to the project library", unchecked?.text)
            }
            onClick={() => parts.save(partId)}
          >
            Save to library
          </CardButton>
        )}
      </CardLine>
      {open && (
        <div className="card-body part-pictures">
          {figure("Symbol", pictures?.symbolSvg, "No preview")}
          {(pictures?.footprintSvg || !footprint.includes(":") || !saved) &&
            figure("Footprint", pictures?.footprintSvg, "Library footprint")}
        </div>
      )}
    </div>
  );
}

/**
 * Shows a swap through its life: staged, discarded, replaced or reverted. The state decides the
 * tag, what Compare opens and whether connections are left to route.
 */
export function PartSwapItem({ item, thread, project, actions }: PartProps<"swap">) {
  const { drafts, layout } = actions;
  const { swap, inDraft, closed, before, at } = item;
  const discarded = inDraft && closed === "discarded";
  // A swap from a draft that closed in any way but "discarded" is neither staged nor discarded,
  // and is treated like one made directly.
  const staged = inDraft && !closed;
  // The step of this swap is found by its parent, which is the commit from before it.
  const made = thread.steps.find(({ parent }) => parent === before);
  const undone = !discarded && !staged && editUndone(project, thread, item, made);
  // A swap that is not in the design any more leaves nothing to route.
  const ends = discarded || undone ? [] : (swap.board?.unconnected ?? []);
  // Until the board is checked again, what the last replies left tells whether anything is open.
  const known = staged ? null : layout.openNets;
  // With a list of open nets, only the ends still open on it remain. Without one it is all or
  // nothing: three ends stay three until routedSince says that routing followed, then none.
  const unconnected = known ? stillOpen(ends, known) : routedSince(project, thread, item) ? [] : ends;
  const tag = discarded ? "Discarded" : staged ? "Staged" : undone ? revertedWord({}) : "Replaced";
  // Six parts show four chips and "+2"; with four or fewer this is zero or negative and nothing is
  // added.
  const more = swap.refs.length - SHOWN_PARTS;
  const what = (
    <>
      {swap.refs.slice(0, SHOWN_PARTS).map((ref) => (
        <Fragment key={ref}>
          <RefChip part={ref} />{" "}
        </Fragment>
      ))}
      {more > 0 && `+${more} `}
      {swapHeadline(swap)}
    </>
  );
  // Staged changes have their own view. Otherwise the comparison goes by a name built from the
  // swap's time, with a flag for whether the board was involved.
  const compare = () => (staged ? drafts.show() : drafts.compare(`cp:swap-${at}`, swap.board !== null, item.files));
  return (
    <div className="card">
      <CardLine tag={tag} what={what} title={swapLines(item)}>
        {(staged || (before && !undone)) && <CardButton onClick={compare}>Compare</CardButton>}
        {unconnected.length > 0 && (
          <CardButton look="primary" title={linesOf(...unconnected)} onClick={() => drafts.route(staged, unconnected)}>
            Route · {unconnected.length}
          </CardButton>
        )}
      </CardLine>
    </div>
  );
}

/** One replacement may change several parts: a sheet that stands several times has one symbol for each of its uses. */
const SHOWN_PARTS = 4;

/** The first of symbol, value and footprint that reads differently now: "R → R" would tell nothing. */
function swapHeadline({ from, to, fields, footprint }: ThreadItemOf<"swap">["swap"]): string {
  // The first pair with both sides set and different wins: with the same symbol on both sides and
  // values 10k and 22k, the line is "10k → 22k". If no pair differs, the symbols are shown after
  // all.
  const value = fields.find(({ name }) => name === "Value");
  const symbols = [libName(from), libName(to)];
  const pairs = [symbols, [value?.from, value?.to], [libName(footprint.from), libName(footprint.to)]];
  return (pairs.find(([was, now]) => was && now && was !== now) ?? symbols).join(" → ");
}

/**
 * Lists the consequences for the tooltip in a fixed order: other parts on a shared sheet, pins,
 * footprint, fields, board, ERC, notes and warnings. The field named Footprint is skipped, since
 * the footprint has its own line above, and files are counted only for a swap made outside a
 * draft.
 */
function swapLines({ swap, files, inDraft }: ThreadItemOf<"swap">): string {
  const { board, footprint } = swap;
  const others = swap.refs.filter((ref) => ref !== swap.ref);
  // An empty string gets the dash as well as null does. A pin 1 that became pins 2 and 3 reads "1
  // → 2,3", and one with no successor "1 → —", as its empty list joins to "".
  const change = (from: string | null, to: string | null) => `${from || "—"} → ${to || "—"}`;
  const onNet = (net: string | null) => (isRealNet(net) ? ` · ${unescapeNet(net)}` : "");
  return linesOf(
    others.length > 0 && `Shared sheet: ${others.join(", ")} changed too`,
    ...swap.pins.map(({ from, to, net }) => change(from, to.join(",")) + onNet(net)),
    footprint.from !== footprint.to && `Footprint: ${change(footprint.from, footprint.to)}`,
    ...swap.fields.map(
      ({ name, from, to }) => name !== "Footprint" && `${name}: ${to === null ? "removed" : change(from, to)}`,
    ),
    ...(board ? [...board.footprints, ...board.padNets, ...board.drc.map((line) => `DRC: ${line}`)] : []),
    ...(swap.erc ?? []).map((line) => `ERC: ${line}`),
    ...(board?.notes ?? []),
    ...swap.warnings,
    !inDraft && plural(files.length, "file"),
  );
}

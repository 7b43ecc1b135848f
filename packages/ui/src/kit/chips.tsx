// Chips: the parts, nets and Brief items that a text names, as small buttons. A click opens the thing; Shift-click or a
// drag attaches it to the chat.

import { netKind, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { plural } from "@gavrovesk/protocol/text";
import { createContext, type ReactNode, useContext } from "react";
import { type BriefMap, type DesignIndex, netByAlias, partPin } from "../lib/design-index.js";
import { libName } from "../lib/text.js";
import { Breakable } from "./Breakable.js";
import { classes } from "./classes.js";
import { type DragPayload, dragProps } from "./drag.js";
import { useRowTab } from "./rows.js";

export interface Design {
  /** Around what was said earlier, by the names of then; see `indexThen`. */
  index: DesignIndex | null;
  brief: BriefMap | null;
  /** The project's board as it is now. */
  board: { projectId: string; version: string } | null;
  /** With `attach`, these open nothing but toggle the thing among the chat's attachments. */
  openRef(ref: string, attach: boolean): void;
  openNet(name: string, attach: boolean): void;
  openBrief(id: string, attach: boolean): void;
}

export const DesignContext = createContext<Design>({
  index: null,
  brief: null,
  board: null,
  openRef() {},
  openNet() {},
  openBrief() {},
});

export const useDesign = (): Design => useContext(DesignContext);

const ATTACH_HINT = "Shift-click or drag to attach to chat";
const INSPECT_HINT = `Click to inspect · ${ATTACH_HINT}`;

/** The reference is `part`, since React keeps the name `ref` for itself. `note` is a further line of the tooltip. */
export function RefChip(props: { part: string; pin?: string; note?: string; children?: ReactNode }) {
  const { part, pin, note, children } = props;
  const { index, openRef } = useDesign();
  const known = index?.parts.get(part);
  const ref = known?.ref ?? part;
  const text = pin ? `${part}.${pin}` : part;
  const net = pin && index?.nets.get(index.pinNet.get(text) ?? "")?.name;
  const facts = [ref, known?.value, libName(known?.footprint), net && `pin ${pin} on ${unescapeNet(net)}`];
  const lines = [facts.filter(Boolean).join(" · "), note, INSPECT_HINT];
  return (
    <Chip look="part" text={text} lines={lines} payload={{ ref }} open={(shift) => openRef(ref, shift)}>
      {children}
    </Chip>
  );
}

/**
 * The first parts, and how many more there are: on one line, so that a table's rows keep their height when it gets
 * narrow. The cell's title names them all.
 */
export function RefChips({ refs, most }: { refs: readonly string[]; most: number }) {
  return (
    <span className="ref-chips">
      {refs.slice(0, most).map((ref) => (
        <RefChip key={ref} part={ref} />
      ))}
      {refs.length > most && <span className="small faint">+{refs.length - most}</span>}
    </span>
  );
}

/** `name` is the net's full name, and shown as such if `full`; `note` a further line of the tooltip. */
export function NetChip(props: { name: string; full?: boolean; note?: string; children?: ReactNode }) {
  const { name, full, note, children } = props;
  const { index, openNet } = useDesign();
  const net = index?.nets.get(name);
  const nameNow = net?.name ?? name;
  const netClass = net?.netClass && net.netClass !== "Default" && `class ${net.netClass} in the schematic`;
  const facts = [unescapeNet(nameNow), net && plural(net.nodes.length, "pin"), netClass];
  const text = full ? unescapeNet(name) : (index?.display.get(name) ?? name);
  return (
    <Chip
      look={`net ${net ? netKind(net) : "signal"}`}
      text={text}
      lines={[facts.filter(Boolean).join(" · "), note, INSPECT_HINT]}
      label={children ? undefined : text}
      payload={{ net: nameNow }}
      open={(shift) => openNet(nameNow, shift)}
    >
      {children ?? <Breakable text={text} />}
    </Chip>
  );
}

const GONE = new Set(["dropped", "rejected", "superseded"]);

export function BriefChip({ id, children }: { id: string; children?: ReactNode }) {
  const { brief, openBrief } = useDesign();
  const entry = brief?.get(id);
  const label = entry?.label ?? id;
  const status = entry?.status;
  return (
    <Chip
      look={classes(
        "brief",
        entry?.kind !== "diagram" && entry?.kind !== "note" && entry?.kind,
        (!entry || GONE.has(status ?? "")) && "gone",
      )}
      text={id}
      lines={[status ? `${label} · ${statusWord(status)}` : label, `Click to open in the Brief · ${ATTACH_HINT}`]}
      payload={{ brief: { id, label } }}
      open={(shift) => openBrief(id, shift)}
    >
      {children}
    </Chip>
  );
}

/** The chip of the part, pin, net or Brief item that the text names, in this order of preference. */
export function chipFor(index: DesignIndex | null, text: string, brief: BriefMap | null): ReactNode {
  const part = index && partPin(index, text);
  if (part) return <RefChip part={part.ref} pin={part.pin} />;
  const net = index && netByAlias(index, text);
  if (net) return <NetChip name={net} />;
  return brief?.has(text.trim()) ? <BriefChip id={text.trim()} /> : null;
}

const STATUS_WORDS = new Map(
  Object.entries({
    proposed: "Proposed",
    agreed: "Agreed",
    dropped: "Dropped",
    accepted: "Accepted",
    // The person dismissed it, or another decision took its place: the Brief has one status for both.
    superseded: "Dropped",
    open: "Open",
    differs: "Differs",
    answered: "Answered",
    candidate: "Candidate",
    recommended: "Recommended",
    chosen: "Chosen",
    rejected: "Rejected",
    placed: "Placed",
  }),
);

export const statusWord = (status: string): string => STATUS_WORDS.get(status) ?? status;

interface ChipProps {
  look: string;
  text: string;
  /** For a text in pieces, which would be read with blanks between them. */
  label?: string;
  /** Of the tooltip. */
  lines: (string | undefined)[];
  payload: DragPayload;
  open(shift: boolean): void;
  children?: ReactNode;
}

function Chip({ look, text, label, lines, payload, open, children }: ChipProps) {
  return (
    <button
      type="button"
      tabIndex={useRowTab()}
      className={`chip ${look}`}
      aria-label={label}
      title={lines.filter(Boolean).join("\n")}
      {...dragProps(payload, text)}
      onClick={(event) => {
        event.stopPropagation();
        open(event.shiftKey);
      }}
    >
      {children ?? text}
    </button>
  );
}

// The small pieces that the Brief's sections are made of.

import { briefLabel, isBriefId, type LabelledBriefItem } from "@gavrovesk/protocol/brief";
import type { ItemMeta } from "@gavrovesk/protocol/wire/documents";
import { type ComponentProps, Fragment, type MouseEvent, type ReactNode, useEffect, useRef, useState } from "react";
import {
  BriefChip,
  Chevron,
  chipFor,
  classes,
  DrawerContext,
  DrawerOffer,
  dragProps,
  Icon,
  IconButton,
  keyActivate,
  statusWord,
  useDesign,
  useNow,
} from "../../kit.js";
import { relativeTime } from "../../lib/text.js";
import { dayText, onClock } from "../../lib/time.js";
import { useAuthorText, useBrief } from "./context.js";
import { localTime } from "./words.js";

export interface BriefSectionProps {
  id: string;
  title: string;
  meta?: string | false;
  actions?: ReactNode;
  /** Given, the section is only its title and this button. */
  empty?: false | { add: string; onAdd(): void };
  children: ReactNode;
}

export function BriefSection({ id, title, meta, actions, empty, children }: BriefSectionProps) {
  return (
    <section id={`brief-${id}`} aria-label={title}>
      <header className="row">
        <h3 className={classes("heading", empty && "faint")}>{title}</h3>
        {!empty && meta && <span className="small faint">{meta}</span>}
        <div className="end">{empty ? <AddButton label={empty.add} onClick={empty.onAdd} /> : actions}</div>
      </header>
      {!empty && children}
    </section>
  );
}

export function AddButton({ label = "Add", onClick }: { label?: string; onClick(): void }) {
  return <SectionButton c="add" label={label} onClick={onClick} />;
}

/** Like all that changes the Brief, it shows only while the Brief can be changed. */
export function SectionButton({ c, label, onClick }: { c: "add" | "edit"; label: string; onClick(): void }) {
  if (!useBrief().editable) return null;
  return (
    <button type="button" className="button ghost" onClick={() => onClick()}>
      <Icon c={c} />
      {label}
    </button>
  );
}

export function EditButton({ id, reveal, onClick }: { id: string; reveal?: boolean; onClick(): void }) {
  if (!useBrief().editable) return null;
  const look = classes(reveal && "reveal");
  return <IconButton c="edit" sm className={look} label={`Edit ${id}`} title="Edit" onClick={ownClick(onClick)} />;
}

type RowButtonProps = Pick<ComponentProps<"button">, "title" | "disabled"> & {
  label: string;
  solid?: boolean;
  onClick(): void;
};

export function RowButton({ label, solid, onClick, ...rest }: RowButtonProps) {
  return (
    <button type="button" className={classes("button sm", !solid && "ghost")} onClick={ownClick(onClick)} {...rest}>
      {label}
    </button>
  );
}

export function FoldToggle({ label, open, onToggle }: { label: string; open: boolean; onToggle(): void }) {
  return (
    <button type="button" className="fold" aria-expanded={open} onClick={ownClick(onToggle)}>
      {label}
      <Chevron />
    </button>
  );
}

/** A click that does not reach the row below. */
const ownClick = (action: () => void) => (event: MouseEvent) => {
  event.stopPropagation();
  action();
};

/** An item's element id, and the classes that tell whether it is open or pointed at. */
export function useItemPlace(id: string, look?: string) {
  const { selected, marked } = useBrief();
  return { id: `brief-item-${id}`, className: classes(look, selected === id && "on", marked.has(id) && "marked") };
}

/** The properties of an item's row: a click opens it, Shift-click or a drag attaches it to the chat. */
export function useItemRow(kind: string, item: LabelledBriefItem & { id: string }, look: string) {
  const { open } = useBrief();
  const { openBrief } = useDesign();
  const { id } = item;
  return {
    ...useItemPlace(id, look),
    ...dragProps({ brief: { id, label: briefLabel(kind, item) } }, id),
    ...keyActivate(() => open(id)),
    title: "Click to open · Shift-click or drag to attach to chat",
    onClick: (event: MouseEvent) => (event.shiftKey ? openBrief(id, true) : open(id)),
  };
}

export function StatusPill({ status, title }: { status: string; title?: string }) {
  return (
    <span className={`pill ${status}`} title={title}>
      {statusWord(status)}
    </span>
  );
}

type Stamp = Pick<ItemMeta, "by" | "at">;

/** @param decided by the person: who has changed it since did not do that */
export function AuthorStamp({ by, at, decided = false }: Stamp & { decided?: boolean }) {
  return (
    <span className="small faint" title={`${useAuthorText(by)}, ${localTime(at)}`}>
      {decided && by.kind !== "person" && "Edited: "}
      {{ person: "You", agent: "Chat", outside: "Outside" }[by.kind]} {dayText(onClock(at))}
    </span>
  );
}

export function AuthorLine({ by, at }: Stamp) {
  const now = useNow(60_000);
  return (
    <span className="author small faint" title={localTime(at)}>
      {by.kind === "agent" && <Icon c="agent" size={11} />}
      {useAuthorText(by)} · {relativeTime(at, now)}
    </span>
  );
}

export function LinkChips({ links }: { links: readonly string[] }) {
  const { index, brief } = useDesign();
  if (links.length === 0) return null;
  return (
    <span className="wrap">
      {links.map((id) => (
        <Fragment key={id}>
          {brief?.has(id) ? (
            <BriefChip id={id} />
          ) : (
            (chipFor(index, id, null) ?? (
              <span className="mono faint" title={brief && index ? "Not in the Brief or the design" : undefined}>
                {id}
              </span>
            ))
          )}
        </Fragment>
      ))}
    </span>
  );
}

/** A text in which the ids of the Brief's items are chips. */
export function BriefIdText({ text }: { text: string }) {
  const { brief } = useDesign();
  return text.split(/\b((?:REQ|Q|DEC|CAND)-\d+)\b/).map((piece, at) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: a text may name an item twice
    isBriefId(piece) && brief?.has(piece) ? <BriefChip key={at} id={piece} /> : piece,
  );
}

export function BriefFacts({ items, numbered }: { items: readonly string[]; numbered?: boolean }) {
  const List = numbered ? "ol" : "ul";
  if (items.length === 0) return null;
  return (
    <List className="facts">
      {items.map((text, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two lines may be equal
        <li key={at}>
          <BriefIdText text={text} />
        </li>
      ))}
    </List>
  );
}

/** Three lines, and "More" where the text has more. */
export function ClampedText({ text }: { text: string }) {
  const box = useRef<HTMLParagraphElement>(null);
  const [whole, setWhole] = useState(false);
  const [overflows, setOverflows] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a longer text overflows a box of the same size
  useEffect(() => {
    const element = box.current!;
    const observer = new ResizeObserver(() => setOverflows(element.scrollHeight > element.clientHeight + 1));
    observer.observe(element);
    return () => observer.disconnect();
  }, [text]);
  return (
    <div>
      <p ref={box} className={classes("lines", !whole && "clamped")}>
        <BriefIdText text={text} />
      </p>
      {(whole || overflows) && (
        <button type="button" className="link small" onClick={ownClick(() => setWhole(!whole))}>
          {whole ? "Less" : "More"}
        </button>
      )}
    </div>
  );
}

export interface BriefAsideProps {
  title: string;
  tooltip?: string | null;
  wide?: boolean;
  onClose(): void;
  children: ReactNode;
}

export function BriefAside({ title, tooltip, wide, onClose, children }: BriefAsideProps) {
  return (
    <aside className={classes("drawer brief-aside", wide && "wide")} aria-label={title}>
      <header>
        <h2 className="mono cut" title={tooltip ?? title}>
          {title}
        </h2>
        <DrawerOffer />
        <IconButton c="close" onClick={() => onClose()} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a keyboard must be able to scroll it */}
      <div className="scroll" tabIndex={0}>
        <DrawerContext value={true}>{children}</DrawerContext>
      </div>
    </aside>
  );
}

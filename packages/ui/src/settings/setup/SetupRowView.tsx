// One row of the setup, in the settings and on the welcome screen.

import type { SetupButton, SetupMenuItem, SetupRow } from "@gavrovesk/protocol/wire/system";
import { useState } from "react";
import { useClient, useSnapshot } from "../../client.js";
import {
  classes,
  type MenuItem,
  MoreMenu,
  Select,
  useCopied,
  useKeyedState,
  useOnChange,
  webAddress,
} from "../../kit.js";
import type { SetupRowProps } from "../../shell/pieces.js";
import { Dot, Fields, onEscape, SmallButton, TextInput } from "../controls.js";

/**
 * Draws one setup row: a dot, the name, a text or a path box, and the controls at the end. The row
 * holds only passing state, namely an open path box, an open question or a text just copied, and
 * these decide what is drawn in the middle and at the end. What the person decides leaves through
 * onAct as an action name, at times with a value, and the outcome comes back in as a new `row`.
 * SetupRowButton also works without the row around it: it then copies by itself and acts without
 * the question.
 */
const TONES = { ready: "ok", missing: "warn", running: "accent", absent: false } as const;

export function SetupRowView({ row, busy, onAct, children }: SetupRowProps) {
  const { name, button, choose } = row;
  const device = useSnapshot((snapshot) => snapshot.device);
  const { copied, copy } = useCopied();
  // The menu item whose path is being asked for, or null while the box is closed. Its `act` is
  // kept because onAct needs it together with the typed text.
  const [path, setPath] = useState<{ act: string; value?: string } | null>(null);
  // The question is over when the row no longer has one.
  const [confirming, setConfirming] = useKeyedState(button?.confirm?.question, false);
  // The choice, the menu and the look of a failure show only at rest, so they don't compete with
  // an open box or question. A fresh "Copied" doesn't end the rest, but has its own test where the
  // look is chosen.
  const resting = !path && !confirming;

  // A copy stays in the browser and a path first opens the PathBox. The remaining kind goes to
  // onAct at once, with `danger` passed along for the menu to show.
  const itemOf = (item: SetupMenuItem): MenuItem => {
    if (item.kind === "copy") return { label: item.label, run: () => copy(item.text) };
    if (item.kind === "path") return { label: item.label, run: () => setPath(item) };
    return { label: item.label, danger: item.danger, run: () => onAct(item.act) };
  };
  // Filtered before the mapping, since a MenuItem no longer tells its kind or act. On a device the
  // sign-in is left out here just as SetupRowButton leaves it out; copies, paths and other actions
  // stay.
  const menu = row.menu.filter((item) => !(device && item.kind === "act" && item.act === "sign-in")).map(itemOf);

  return (
    <div className="setup-row">
      <Dot tone={TONES[row.dot]} label={row.dot} />
      <strong>{name}</strong>
      {path ? (
        <PathBox name={name} start={path.value} onUse={(text) => onAct(path.act, text)} onClose={() => setPath(null)} />
      ) : (
        <span className={row.failed && resting && !copied ? "reason" : "cut"} title={row.title}>
          {confirming ? (
            (button?.confirm?.blocked ?? button?.confirm?.question)
          ) : copied ? (
            "Copied"
          ) : (
            <Words row={row} />
          )}
        </span>
      )}
      <div className="end">
        {resting && choose && <Select quiet {...choose} onChange={(value) => onAct("choose", value)} />}
        {confirming && button ? (
          <Confirm button={button} waits={waitsFor(busy, row)} onAct={onAct} onClose={() => setConfirming(false)} />
        ) : (
          <SetupRowButton row={row} busy={busy} onAct={onAct} onCopy={copy} onConfirm={() => setConfirming(true)} />
        )}
        {children}
        {resting && menu.length > 0 && <MoreMenu label={`More for ${name}`} items={menu} />}
      </div>
    </div>
  );
}

/**
 * With detail "9.0" and state "ready" it reads "9.0 · ready"; without a state the separator goes
 * too. The title is written out only after a failure, and is otherwise just the tooltip that the
 * row sets.
 */
function Words({ row: { detail, state, failed, title } }: { row: SetupRow }) {
  return (
    <>
      {detail && <span className="faint">{state ? `${detail} · ` : detail}</span>}
      {state}
      {failed && title && <span className="faint"> · {title}</span>}
    </>
  );
}

interface SetupRowButtonProps extends Omit<SetupRowProps, "children"> {
  onCopy?(text: string): void;
  onConfirm?(): void;
}

/**
 * The first kind that fits wins: a page, a copy, a question, the sign-in, then a plain action. A
 * button with both a url and an act therefore only opens the page.
 */
export function SetupRowButton({ row, busy, onAct, onCopy, onConfirm }: SetupRowButtonProps) {
  const device = useSnapshot((snapshot) => snapshot.device);
  // Called before the early return, because React needs the same hooks in the same order on every
  // render.
  const own = useCopied();
  if (!row.button) return null;
  const { label, title, primary, url, copy, confirm, act } = row.button;
  const button = (onClick: () => void, disabled = false) => (
    <SmallButton className={classes(primary && "primary")} title={title} disabled={disabled} onClick={onClick}>
      {label}
    </SmallButton>
  );
  const page = webAddress(url);
  // With these features the opened page gets no handle on this window and no referrer.
  if (page) return button(() => window.open(page, "_blank", "noopener,noreferrer"));
  // The row's own copy is preferred, since the row then shows "Copied" in place of its words.
  if (copy) return button(() => (onCopy ?? own.copy)(copy));
  const waits = waitsFor(busy, row);
  // Waits here as well as in Confirm: another install may start while the question is already
  // open.
  if (confirm && onConfirm) return button(onConfirm, waits);
  // A sign-in shows on the hub's computer, and waits for no install.
  if (act === "sign-in") return device ? null : button(() => onAct(act));
  return act ? button(() => onAct(act), waits) : null;
}

/** Another row's install runs, and only one may. */
const waitsFor = (busy: string | null, { id }: SetupRow) => busy !== null && busy !== id;

interface ConfirmProps {
  button: SetupButton;
  waits: boolean;
  onAct(action: string): void;
  onClose(): void;
}

/**
 * The question's two buttons. While they stand, the system's status is asked for again and again,
 * so that a block shows or lifts without the person doing anything.
 */
function Confirm({ button, waits, onAct, onClose }: ConfirmProps) {
  const client = useClient();
  // What blocks it, a running KiCad, ends without the hub telling. An answer that is remembered
  // would undo what it has told.
  useOnChange(null, () => {
    const look = () =>
      client.request("system.status", {}).then(
        (system) => client.set({ system }),
        () => {}, // the next look may succeed
      );
    // Looks at once, since the interval's first look comes only after two seconds.
    void look();
    const timer = setInterval(look, 2000);
    return () => clearInterval(timer);
  });
  // Null becomes undefined, so one test covers both and the reason can serve as the tooltip. Any
  // string blocks, even an empty one.
  const blocked = button.confirm?.blocked ?? undefined;
  // Closes before it acts, so the row is back at rest when the action starts.
  const confirm = () => {
    onClose();
    if (button.act) onAct(button.act);
  };
  return (
    <span className="end" {...onEscape(onClose)}>
      <SmallButton className="primary" disabled={waits || blocked !== undefined} title={blocked} onClick={confirm}>
        {button.label}
      </SmallButton>
      <SmallButton className="ghost" autoFocus onClick={onClose}>
        Cancel
      </SmallButton>
    </span>
  );
}

/**
 * `start` is read once, when the box opens; a later value from the hub doesn't overwrite what is
 * being typed. Trimming waits until the path is used, so spaces can be typed freely meanwhile.
 */
function PathBox(props: { name: string; start?: string; onUse(path: string): void; onClose(): void }) {
  const [text, setText] = useState(props.start ?? "");
  const use = () => {
    props.onClose();
    props.onUse(text.trim());
  };
  return (
    <Fields onSubmit={use} {...onEscape(props.onClose)}>
      <TextInput label={`${props.name} path`} placeholder="Path" autoFocus value={text} onChange={setText} />
      <SmallButton type="submit">Use</SmallButton>
    </Fields>
  );
}

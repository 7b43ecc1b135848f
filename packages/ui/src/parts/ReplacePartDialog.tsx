// Replacing a part, inside its inspector: find the new one, review the hub's plan, apply it.

import type { SwapView } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { footprintNames, shortSwapMessage, tellsHeld, tellsKept } from "@gavrovesk/protocol/swap";
import { firstFew, joined, plural } from "@gavrovesk/protocol/text";
import type { PartInspection } from "@gavrovesk/protocol/wire/library";
import type { SwapOutcome } from "@gavrovesk/protocol/wire/parts";
import { runsOf } from "@gavrovesk/viewer/text/markup";
import { type Ref, useRef, useState } from "react";
import { useAsk, useClient, useFileKey, useSnapshot } from "../client.js";
import { useKept, useTyped, useWork } from "../desk.js";
import {
  Breakable,
  CheckField,
  classes,
  ErrorNotice,
  editorKeys,
  Icon,
  SearchField,
  Select,
  Spinner,
  takeFocus,
  useOnChange,
  useSettled,
} from "../kit.js";
import { isRealNet } from "../lib/design-index.js";
import { chatLabel, chatsText } from "../lib/history.js";
import { libName } from "../lib/text.js";
import { foundKey, isAmountFor, libIdOf, ofAmount } from "./hits.js";
import { DrawnText, Fact, PinNet } from "./pieces.js";
import { HitButton, HitList, NothingFound, useLibrarySearch } from "./search.js";
import {
  changesFor,
  newPinLabel,
  oldPart,
  otherFields,
  othersAlike,
  ownPick,
  type SwapChanges,
  type SwapPick,
  shownFields,
  sourcingFields,
  sourcingValue,
  swapRequest,
} from "./swap.js";

/**
 * This is the successful half of the hub's outcome. Refusals are dealt with inside the dialog and
 * never reach onDone.
 */
export type Replaced = Extract<SwapOutcome, { ok: true }>;

export interface ReplacePartDialogProps {
  projectId: string;
  info: PartInspection;
  /** The parts on its line of the bill of materials, itself included. */
  alike: readonly string[];
  onDone(replaced: Replaced): void;
  onCancel(): void;
}

/**
 * This limits the ordinary search; the larger number below is asked for in addition when the text
 * is an amount.
 */
const HITS = 10;
/** Of those that hold "100", most are 100 nF or 100 kΩ. */
const AMOUNT_HITS = 100;
/**
 * The request must stay the same for this many milliseconds before a plan is asked for, so typing
 * a word doesn't ask once per letter.
 */
const PAUSE_MS = 350;
/** While KiCad has a file open that the replacement changes, the plan is made anew so long after the last. */
const HELD_MS = 3000;
/**
 * All reviews start from this one object, so its maps must never be written to. Each change puts a
 * copied map into a new object.
 */
const UNCHANGED: SwapChanges = { pins: new Map(), fields: new Map(), all: false };

/**
 * The search text outlives the pick, so going back from the review leads to the same hits.
 */
interface Choice {
  /** What is searched for; null for the part's value. */
  search: string | null;
  pick: SwapPick | null;
}
const NO_CHOICE: Choice = { search: null, pick: null };

/**
 * There are two steps, and the pick decides which one shows: without it the search, with it the
 * review of the plan. Both the text and the pick are kept outside the component, under the part's
 * reference.
 */
export function ReplacePartDialog(props: ReplacePartDialogProps) {
  const { projectId, info } = props;
  const [{ search, pick }, setChoice] = useKept(`replace ${info.ref} choice`, NO_CHOICE);
  // Only null falls back to the part's value. A field that was emptied on purpose holds "" and
  // stays empty.
  const text = search ?? info.value;
  const setPick = (pick: SwapPick | null) => setChoice((now) => ({ ...now, pick }));
  // It ends with what was made of it: once that is undone, nobody means the same part again.
  const onDone = (replaced: Replaced) => {
    setChoice(NO_CHOICE);
    props.onDone(replaced);
  };
  // Giving up forgets the choice, while props.onCancel alone closes the dialog and leaves it to be
  // found again. The keyboard takes the second way, the Cancel button the first.
  const giveUp = () => {
    setChoice(NO_CHOICE);
    props.onCancel();
  };
  // Whether the text is an amount depends on the kind of part too, hence the reference: the same
  // digits may be a resistance or the name of a chip.
  const isAmount = isAmountFor(info.ref, text);
  // The hook must run on every render, so during a review it gets an empty text instead of being
  // skipped. The additional hits are requested only for amounts, because ofAmount then throws many
  // of them away.
  const searched = useLibrarySearch(projectId, pick ? "" : text, HITS, isAmount ? AMOUNT_HITS : 0);
  const { answer, error, busy, shown } = searched;
  if (pick) {
    return <Review {...props} pick={pick} onDone={onDone} onGiveUp={giveUp} onBack={() => setPick(null)} />;
  }

  // The search begins with the part's value. A resistor's is in the names of digital
  // transistors, an IC's is its own: "4017".
  const used = isAmount ? ofAmount(answer?.used ?? [], info.ref, text) : (answer?.used ?? []);
  const symbols = answer?.symbols ?? [];
  // Installed symbols are held back only while the untouched value of the part is an amount. Once
  // anything else is typed they appear, so the "None" message below may test the full list.
  const found = text === info.value && isAmount ? [] : symbols;
  // All three lists make their rows here, and pressing one moves the dialog on to the review.
  const row = (key: string, pick: SwapPick, line: string) => (
    <div key={key} className="item">
      <HitButton name={pick.label} onPick={() => setPick(pick)}>
        <small>{line}</small>
      </HitButton>
    </div>
  );
  return (
    <section className="group replace" aria-label={`Replace ${info.ref}`} onKeyDown={editorKeys(null, props.onCancel)}>
      <h3>Replace {info.ref}</h3>
      <ChatsAtWork projectId={projectId} />
      <SearchField
        label="Search"
        autoFocus
        value={text}
        busy={busy}
        onChange={(search) => setChoice({ search, pick })}
      />
      <ErrorNotice error={error} />
      <HitList title="Same symbol" shown={shown}>
        {info.libId === null ? [] : [row("own", ownPick(info, info.libId, text), "Another value or part number")]}
      </HitList>
      <HitList title="On earlier boards" earlier shown={shown}>
        {used.map((hit) => {
          const { libId, footprint, value, mpn, lcsc, datasheet } = hit;
          // A part from an earlier board brings its footprint and sourcing data along. An
          // installed symbol is picked with its id alone, so the remaining details come from the
          // plan or from the present part.
          const pick = { label: value || libId, symbol: libId, footprint, value, mpn, lcsc, datasheet };
          return row(foundKey({ kind: "used", hit }), pick, joined([libId, libName(footprint), mpn || lcsc], " · "));
        })}
      </HitList>
      <HitList title="Installed symbols" shown={shown}>
        {found.map((hit) =>
          row(libIdOf(hit), { label: libIdOf(hit), symbol: libIdOf(hit) }, hit.description || hit.value),
        )}
      </HitList>
      {answer && text !== info.value && used.length + symbols.length === 0 && (
        <NothingFound text="None" places="earlier boards and the installed symbols" answer={answer} />
      )}
      <div className="wrap">
        <button type="button" className="button ghost sm" onClick={giveUp}>
          Cancel
        </button>
      </div>
    </section>
  );
}

/**
 * Everything runs in a circle: what is typed makes a request, the request is settled and sent as a
 * dry run, and the plan that comes back fills the fields nobody has touched. Only Replace sends
 * the same request with apply set. An edit always goes into the typed changes and never into the
 * plan.
 */
function Review(props: ReplacePartDialogProps & { pick: SwapPick; onGiveUp(): void; onBack(): void }) {
  const { projectId, info, alike, pick, onDone, onCancel, onGiveUp, onBack } = props;
  const client = useClient();
  // Several parts may share a label.
  const subject = `replace ${info.ref} by ${pick.symbol} ${pick.label}`;
  // The edits are kept under the part and the pick together, so another candidate starts with
  // untouched fields, and returning to this one brings its edits back.
  const typed = useTyped(subject, UNCHANGED, { kind: "item", anchor: { ref: info.ref } });
  // This identifies the part that the last fresh plan replaces. A pin map is only meaningful for
  // the pins it was made for, so changesFor compares the two.
  const [old, setOld] = useState<string | null>(null);
  // When the pin map no longer fits, this is a different object from typed.value. The warning
  // about the dropped map relies on that comparison by identity.
  const changes = changesFor(typed.value, old);
  const others = othersAlike(info, pick, alike);
  const request = swapRequest(info, pick, changes, others);
  // The request is a new object on every render, so its text is what gets compared. Equal text
  // means nothing has changed that matters to the plan.
  const key = JSON.stringify(request);
  const settled = useSettled(key, PAUSE_MS);
  // An agent may change what the plan is made from.
  const version = useFileKey(projectId, info.sheet);
  // The last plan stays while the next is made.
  const [plan, setPlan] = useState<SwapView | null>(null);
  // This looks at the plan on screen and not at the running question, so the repeated asking
  // doesn't stop while the next answer is under way.
  const isHeld = plan !== null && [...plan.errors, ...plan.warnings].some(tellsHeld);
  // Nothing is asked until the key has settled. With apply: false the hub only plans.
  const asked = useAsk("part.swap", settled === key && { projectId, request, apply: false }, {
    version,
    ...(isHeld && { everyMs: HELD_MS }),
  });
  const applying = useWork(`replace ${info.ref}`);
  // An answer without a plan clears the old one, whereas no answer at all leaves it standing.
  useOnChange(asked.answer, () => asked.answer && setPlan(asked.answer.swap ?? null));
  // An earlier answer, which shows until the new one comes, may be of another part.
  const fresh = settled === key && !asked.loading ? asked.answer?.swap : undefined;
  // Only a plan for the current request may tell which part is being replaced. One left from
  // before could name another part and wrongly drop the pin map.
  useOnChange(fresh, () => fresh && setOld(oldPart(fresh)));
  // Any edit withdraws an earlier Enter, which was meant for the previous state, and removes the
  // error of the last attempt. It reads pressed, declared further down, which works because it
  // runs only after the render.
  const setChanges = (changes: SwapChanges) => {
    pressed.current = false;
    applying.setError(null);
    typed.set(changes);
  };
  // The typed changes are ended before moving on, since the next step may unmount this component.
  const leave = (then: () => void) => {
    applying.setError(null);
    typed.done();
    then();
  };

  // Three waits count as busy: the pause after typing, the plan being made, and the replacement
  // itself.
  const busy = settled !== key || asked.loading || applying.busy !== null;
  // A refusal that comes with a plan is left out here, because its reasons are in the plan's own
  // errors and would otherwise show twice.
  const planError = asked.error ?? (asked.answer?.ok === false && !asked.answer.swap ? asked.answer.error : null);
  // The project is read from the client at the moment of the call. sinceLost needs the state as it
  // is after its request, which values from the last render would not give.
  const project = () => entryOf(client.snapshot.state.projects, projectId);
  const swaps = () => project()?.swaps ?? [];
  /** What became of a replacement whose answer was lost. Planning another waits until it has ended. */
  const sinceLost = async (known: number): Promise<SwapOutcome> => {
    // The returned plan is of no interest here; the request is awaited for its timing, so that the
    // list of replacements is read only afterwards.
    await client.request("part.swap", { projectId, request, apply: false });
    // Only entries made since the attempt count. With 3 known before, the search starts at the
    // fourth, so an earlier replacement of the same part isn't mistaken for this one.
    const made = swaps()
      .slice(known)
      .find(({ ref }) => ref === info.ref);
    if (!made || !plan) throw new Error("Not replaced. The connection to the hub was lost meanwhile.");
    // The outcome is put together from the recorded entry and the plan that was on screen, as the
    // hub's own answer is gone. It has no summary for that reason.
    const { files, before, after } = made;
    return {
      ok: true,
      applied: true,
      swap: plan,
      files,
      summary: [],
      inDraft: false,
      before,
      after,
      afterTree: project()?.tree ?? null,
    };
  };
  // Both the button and Enter end up here, and both require ready, so a plan is there. Any failure
  // is thrown, which leaves the message to applying and keeps the form open.
  const apply = () =>
    applying.run("Replacing", async () => {
      // The count has to be taken before the request is sent, or a replacement that went through
      // could be among those already known.
      const known = swaps().length;
      // It is sent, and typed again only if it comes back.
      typed.open(typed.value);
      // These are the old field values as the plan showed them. They go along so that the hub
      // knows which state the replacement was decided on.
      const was = Object.fromEntries(plan!.fields.map(({ name, from }) => [name, from]));
      try {
        const answer = await client.change(
          () => client.request("part.swap", { projectId, request: { ...request, was }, apply: true }),
          () => sinceLost(known),
        );
        // The form is closed only on success, and its typed changes are ended before the inspector
        // hears of the outcome.
        if (answer.ok) return leave(() => onDone(answer));
        // A refusal may bring a newer plan. It is shown right away, so that the error and the rows
        // on screen belong together.
        if (answer.swap) setPlan(answer.swap);
        throw new Error([answer.error, ...(answer.failed ?? [])].join(" "));
      } catch (error) {
        // The contents are the same; setting them again takes back that they were sent. The error
        // then goes on to be shown.
        typed.set((now) => ({ ...now }));
        throw error;
      }
    });
  // This becomes the title of the Replace button and gives one reason at a time: waiting first,
  // then a failed plan, then the first of the plan's errors.
  const obstacle = busy
    ? "The plan is still being made"
    : planError || firstFew(plan?.errors ?? [], 1, " ") || undefined;
  // Warnings don't stand in the way, errors do. A plan from before an edit doesn't count either,
  // because busy is true until the new one is there.
  const ready = !busy && plan !== null && plan.errors.length === 0 && planError === null;
  // Enter that comes before the plan does not write what nobody has seen: it leads to the
  // button once that can be pressed.
  const replace = useRef<HTMLButtonElement>(null);
  // It is a ref since nothing on screen depends on it, and setting it needs no render.
  const pressed = useRef(false);
  const confirm = () => {
    if (ready) return apply();
    pressed.current = true;
  };
  // The early Enter only moves the focus once the plan is ready. It takes a second press to
  // replace, after the plan could be read.
  useOnChange(ready, () => {
    if (!ready || !pressed.current) return;
    pressed.current = false;
    replace.current?.focus();
  });
  // A field the plan doesn't mention keeps its present value. One that the plan removes has null
  // as its target and appears empty.
  const planned = (name: string, was: string) => {
    const field = plan?.fields.find((field) => field.name === name);
    return field ? (field.to ?? "") : was;
  };
  // The map is copied before it is changed, so the kept changes and the shared starting value
  // remain as they were.
  const fieldRow = (name: string, value: string) => (
    <FieldRow
      key={name}
      name={name}
      value={value}
      onChange={(value) => setChanges({ ...typed.value, fields: new Map(changes.fields).set(name, value) })}
    />
  );
  // What the pin map below can't mend comes before it, and what nothing here can mend before all else.
  const { errors = [], pinErrors = [], impossible = false } = plan ?? {};
  // Pin errors are also among the plan's errors. With errors A and B, of which B concerns pins, A
  // stands here and B further down by the pin map, so neither shows twice.
  const unmendable = errors.filter((text) => !pinErrors.includes(text));
  const reasons = <Lines tone="error" lines={unmendable.map((text) => ({ text }))} />;
  // Going from 0603 to 0805 shows both names with an arrow between them. When both are the same
  // the set leaves one, and no arrow appears.
  const footprints = plan && footprintNames(plan.footprint.from ?? "", plan.footprint.to ?? "");
  const footprint = footprints && [...new Set(footprints)].join(" → ");
  // A symbol from elsewhere may have a dozen fields about its part, which go with it.
  const further = plan ? otherFields(plan, changes) : [];
  // Fields that go away are gathered in one row by name, while those that stay or are new each get
  // their own with the value they will have.
  const removed = further.filter(({ to }) => to === null);
  // The disabled fieldset locks every input and button in it while the replacement runs. In the
  // value field the user's text comes first, then the plan's, then the pick's and at last the
  // part's own; an emptied field counts as the user's text.
  return (
    <fieldset
      className="group replace"
      aria-label={`Replace ${info.ref}`}
      disabled={applying.busy !== null}
      // What was typed is there again when it is opened again; Cancel gives it up.
      onKeyDown={editorKeys(confirm, onCancel)}
    >
      <h3 className="row">
        Replace {info.ref} {busy && <Spinner />}
      </h3>
      <p className="mono cut" title={pick.symbol}>
        {pick.label}
      </p>
      <ChatsAtWork projectId={projectId} />
      {impossible && reasons}
      <dl className="props">
        <FieldRow
          name="Value"
          field={takeFocus}
          value={changes.value ?? planned("Value", pick.value || info.value)}
          onChange={(value) => setChanges({ ...typed.value, value })}
        />
        {sourcingFields(info).map(({ name, value }) =>
          fieldRow(name, changes.fields.get(name) ?? sourcingValue(name, pick) ?? planned(name, value)),
        )}
      </dl>
      {others.length > 0 && (
        <CheckField
          label={`All ${alike.length} alike`}
          checked={changes.all ?? false}
          onChange={(all) => setChanges({ ...typed.value, all })}
        />
      )}
      {/* The plan takes seconds: what comes with it may not push the fields away from the mouse. */}
      <dl className="props">
        {shownFields(plan, changes).map(({ name, value }) => fieldRow(name, value))}
        <Fact name="Footprint">
          <Breakable text={footprint ?? "…"} />
        </Fact>
        {further.map(
          ({ name, to }) =>
            to !== null && (
              <Fact key={name} name={name}>
                <Breakable text={to === "~" ? "—" : to || "—"} />
              </Fact>
            ),
        )}
        <Fact name="Removed">{removed.map(({ name }) => name).join(", ")}</Fact>
      </dl>
      {!impossible && reasons}
      {plan && (!impossible || changes.pins.size > 0) && (
        <PinPlan
          plan={plan}
          changed={changes.pins}
          onChange={(pin, targets) =>
            setChanges({ ...changes, pins: new Map(changes.pins).set(pin, targets), pinsOf: oldPart(plan) })
          }
        />
      )}
      {changes !== typed.value && (
        <Lines tone="warn" lines={[{ text: `${info.ref} is another part now: your pin map is dropped` }]} />
      )}
      {plan?.board && <Lines lines={boardLines(plan.board)} />}
      <Lines tone="error" lines={[planError ?? [], applying.error ?? [], pinErrors].flat().map((text) => ({ text }))} />
      <Lines tone="warn" lines={[plan?.board?.notes ?? [], plan?.warnings ?? []].flat().map(shortened)} />
      <div className="wrap">
        <button
          type="button"
          ref={replace}
          className="button primary sm"
          title={obstacle}
          disabled={!ready}
          onClick={apply}
        >
          {applying.busy !== null && <Spinner />} Replace
        </button>
        <button type="button" className="button sm" onClick={() => leave(onBack)}>
          Back
        </button>
        <button type="button" className="button ghost sm" onClick={() => leave(onGiveUp)}>
          Cancel
        </button>
      </div>
    </fieldset>
  );
}

/** The hub replaces nothing meanwhile, which is told before the form is filled in. */
function ChatsAtWork({ projectId }: { projectId: string }) {
  const text = useSnapshot(({ state }) => {
    // Only chats of this project with a turn in progress matter. An idle one doesn't block a
    // replacement.
    const running = Object.values(state.threads).filter((chat) => chat.projectId === projectId && chat.runningTurn);
    if (running.length === 0) return null;
    // A single chat is named, several are summed up, and the second half of the sentence follows
    // in number.
    const [who, they] = running.length > 1 ? [chatsText(running), "they end"] : [chatLabel(running[0]!), "it ends"];
    return `${who} at work: replace once ${they}`;
  });
  return text && <Lines tone="warn" lines={[{ text }]} />;
}

interface PinPlanProps {
  plan: SwapView;
  changed: SwapChanges["pins"];
  /**
   * The new list for an old pin is passed whole and takes the place of the former one.
   */
  onChange(oldPin: string, targets: readonly string[]): void;
}

/**
 * Each row is an old pin with the new pins that take over its net. Rows without an old pin are new
 * pins left over, which can only be looked at here.
 */
function PinPlan({ plan: { pins, newPins }, changed, onChange }: PinPlanProps) {
  const row = ({ from, fromName, to, net, by }: SwapView["pins"][number]) => {
    if (from === null) {
      return (
        <tr key={`new ${to}`} className="added">
          <td className="faint">—</td>
          <td>
            <DrawnText text={to.map((number) => newPinLabel(newPins, number)).join(", ")} />
          </td>
          <td className="faint">Unconnected</td>
        </tr>
      );
    }
    // The user's choice goes before the plan's, so a change shows at once and not seconds later.
    // An emptied list is a choice as well and isn't refilled from the plan.
    const targets = changed.get(from) ?? to;
    // A pin without a target is flagged only if it has a real net, because only then would a
    // connection be lost.
    return (
      <tr key={from} className={classes(targets.length === 0 && isRealNet(net) && "dropped flagged")}>
        <td>
          {from}{" "}
          <span className="faint">
            <DrawnText text={fromName} />
          </span>
        </td>
        <td title={by === "given" ? "Chosen here" : by ? `Matched by ${by}` : "Not matched"}>
          <Targets
            oldPin={from}
            targets={targets}
            none={isRealNet(net) ? "Choose…" : "—"}
            newPins={newPins}
            onChange={(targets) => onChange(from, targets)}
          />
        </td>
        <td>
          <PinNet net={net} />
        </td>
      </tr>
    );
  };
  return (
    <div className="scroll">
      <table className="table dense swap-pins">
        <thead>
          <tr>
            <th>Old pin</th>
            <th>New pins</th>
            <th>Net</th>
          </tr>
        </thead>
        <tbody>{pins.map(row)}</tbody>
      </table>
    </div>
  );
}

/** A list's entries can't have a bar over a name. */
const lettersOf = (text: string) =>
  runsOf(text)
    .map((run) => run.text)
    .join("");

/**
 * One old pin may go to several new ones, so the chosen pins are tokens and the list beside them
 * adds another. Its value stays empty, which makes it ready for the next choice.
 */
function Targets(props: {
  oldPin: string;
  targets: readonly string[];
  /** What stands there while no pin is chosen. */
  none: string;
  newPins: SwapView["newPins"];
  onChange(targets: readonly string[]): void;
}) {
  const { oldPin, targets, none, newPins, onChange } = props;
  // Every row offers every pin, which for a large BGA is a million entries: a list is filled when it is reached for.
  const [reached, setReached] = useState(false);
  const reach = () => setReached(true);
  // Several entries of the new symbol may carry one number, and the list offers each number once.
  const offered = reached ? [...new Set(newPins.map(({ number }) => number))] : [];
  // Pins already chosen for this old pin are left out here, but those given to other old pins are
  // still offered.
  const others = offered.filter((number) => !targets.includes(number));
  // The capture handlers see pointer and focus before the list does, by mouse as well as by
  // keyboard, so the entries are requested as early as possible.
  return (
    <div className="wrap" onPointerDownCapture={reach} onFocusCapture={reach}>
      {targets.map((number) => (
        <span key={number} className="token">
          <DrawnText text={newPinLabel(newPins, number)} />
          <button
            type="button"
            aria-label={`Take pin ${number} off`}
            onClick={() => onChange(targets.filter((other) => other !== number))}
          >
            <Icon c="close" size={11} />
          </button>
        </span>
      ))}
      <Select
        quiet
        label={`Add a new pin to old pin ${oldPin}`}
        value=""
        options={[
          { value: "", label: targets.length > 0 ? "+" : none },
          ...others.map((value) => ({ value, label: lettersOf(newPinLabel(newPins, value)) })),
        ]}
        onChange={(number: string) => onChange([...targets, number])}
      />
    </div>
  );
}

interface FieldRowProps {
  name: string;
  value: string;
  /**
   * The review passes takeFocus here for the value, so typing can start there.
   */
  field?: Ref<HTMLInputElement>;
  onChange(value: string): void;
}

/**
 * The input holds no state of its own. Its text comes back through the changes, and for an
 * untouched field a new plan can alter it.
 */
function FieldRow({ name, value, field, onChange }: FieldRowProps) {
  return (
    <Fact name={name}>
      <input
        ref={field}
        className="input"
        aria-label={name}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Fact>
  );
}

/**
 * The title carries the full message where the text is a shortened one.
 */
interface Line {
  text: string;
  title?: string;
  mono?: boolean;
}

const shortened = (title: string): Line => ({ text: shortSwapMessage(title), title });

/**
 * Footprint messages come first, then pad nets, then a count of loose track ends. Footprints that
 * are merely kept are left out, as they need no attention. Three loose ends give "To route: 3
 * track ends".
 */
const boardLines = ({ footprints, padNets, unconnected }: NonNullable<SwapView["board"]>): Line[] => [
  ...footprints
    .filter((line) => !tellsKept(line))
    .map((title) => ({ text: `Board · ${shortSwapMessage(title)}`, title })),
  ...padNets.map((text) => ({ text, mono: true })),
  ...(unconnected.length > 0 ? [{ text: `To route: ${plural(unconnected.length, "track end")}` }] : []),
];

/** What a replacement left to do. */
export function SwapNotesList({ swap: { board, erc = [], warnings } }: { swap: SwapView }) {
  // After the replacement each message is listed singly, with a label that tells which check it
  // came from. A missing list gives no lines.
  const behind = (label: string, lines: readonly string[] = []) =>
    lines.map((line) => ({ text: label + shortSwapMessage(line), title: line }));
  const notes = [...(board?.notes ?? []), ...warnings].map(shortened);
  return (
    <Lines
      tone="warn"
      lines={[
        ...behind("To route: ", board?.unconnected),
        ...behind("DRC: ", board?.drc),
        ...behind("ERC: ", erc),
        ...notes,
      ]}
    />
  );
}

/**
 * An empty list draws nothing, so callers may pass whatever they have. Without a tone the lines
 * are muted and have no icon, which marks them as information.
 */
function Lines({ lines, tone }: { lines: readonly Line[]; tone?: "error" | "warn" }) {
  if (lines.length === 0) return null;
  return (
    <ul className="verdicts">
      {lines.map(({ text, title, mono }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two lines may be equal
        <li key={at} className={classes(mono && "mono", !tone && "muted")} title={title}>
          {tone && <Icon c={tone === "warn" ? "warning" : "error"} className={tone} />}
          <DrawnText text={text} />
        </li>
      ))}
    </ul>
  );
}

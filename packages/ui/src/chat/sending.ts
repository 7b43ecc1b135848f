// What the agent pane and a side chat have in common: the text being written, the instructions attached to it, and the
// message on its way.

import { isText } from "@gavrovesk/protocol/json";
import { entryOf, type ThreadAnchor, type ThreadState } from "@gavrovesk/protocol/state";
import { useMemo, useState, useSyncExternalStore } from "react";
import { useClient } from "../client.js";
import { type About, type Desk, useDesk, useKept, useShown, useTyped } from "../desk.js";
import { anchorKey } from "../lib/anchors.js";
import { isUserMessage } from "./timeline/entries.js";

export interface Message {
  text: string;
  /** Shown in place of the text. */
  label?: string;
}

export type Instructions = Required<Message>;

/** A text with the instructions that it was written to. */
interface Unsent {
  text: string;
  instructions: Instructions | null;
}

interface Pending extends Message {
  /** Null for a chat that this message makes. */
  threadId: string | null;
  /** How many messages of the person the chat held before it. */
  base: number;
  queueing: boolean;
}

/** Answers whether the message went. `made` is told the chat that is made for it. */
type Deliver = (message: Message, made: (threadId: string) => void) => Promise<boolean>;

export type Sending = ReturnType<typeof useSending>;

/** The agent pane's composer. */
export const COMPOSER = "composer";

export const sideComposer = (anchor: ThreadAnchor): string => `side chat ${anchorKey(anchor)}`;

const instructionsOf = (subject: string): string => `${subject} instructions`;

/** The messages that wait behind the text in a composer, until that is sent or removed. */
const asideOf = (subject: string): string => `${subject} aside`;

/** The messages that wait until a chat shows. */
const waitingFor = (threadId: string | null): string => `messages for ${threadId}`;

/**
 * @param subject the composer, whose text waits there while another project or part shows
 * @param own what a side chat's composer is about; the agent pane's is for whichever chat shows
 */
export function useSending(subject: string, thread: ThreadState | null, own: About | null = null) {
  const client = useClient();
  const { desk } = useDesk();
  // A text that came to the pane for one chat stays that chat's while it is edited.
  const about = own ?? desk.read(subject)?.about ?? null;
  const { value: text, set: setText, open } = useTyped(subject, "", about);
  const [instructions, setInstructions] = useKept<Instructions | null>(instructionsOf(subject), null);
  // The question that a view has put into the composer.
  const [offered, setOffered] = useKept<string | null>(`${subject} question`, null);
  useShown(asideOf(subject));
  const [sent, setSent] = useState<readonly Pending[]>([]);
  const [sends, setSends] = useState(0);
  const said = useMemo(() => thread?.items.filter(isUserMessage).length ?? 0, [thread?.items]);

  // Messages to other chats may be on their way, too. A side chat's first message makes the one that shows there.
  const here = sent.findLast(
    ({ threadId }) => threadId === (thread?.id ?? null) || (own !== null && threadId === null),
  );
  const settle = (pending: Pending) => setSent((all) => all.filter((each) => each !== pending));
  // The hub records the message at once, but answers only when the agent has started.
  if (here && thread && said > here.base) settle(here);

  /**
   * Answers whether it went. If not, it comes back in its own chat, and waits there behind what the person has typed
   * since. A `label` leaves the instructions out.
   */
  async function send(typed: string, label: string | undefined, deliver: Deliver) {
    const used = label ? null : instructions;
    const message = label ? { text: typed, label } : withInstructions(typed, used);
    const queueing = Boolean(thread?.runningTurn);
    let pending: Pending = { ...message, threadId: thread?.id ?? null, base: said, queueing };
    if (!label) setInstructions(null);
    setSent((all) => [...all, pending]);
    setSends(sends + 1);
    const delivered = await deliver(message, (threadId) => {
      const before = pending;
      pending = { ...before, threadId };
      setSent((all) => all.map((each) => (each === before ? pending : each)));
    });
    // The chat also keeps one whose reply could not begin, and says why.
    const went = delivered || isIn(entryOf(client.snapshot.state.threads, pending.threadId ?? ""), pending);
    settle(pending);
    if (went) {
      if (!label) bringBack();
      return true;
    }
    // The card whose message it was still offers it.
    if (label && isInUse(desk, subject)) return false;
    const unsent = { text: typed, instructions: used };
    if (own) addMessage(desk, subject, unsent, own);
    else putAside(desk, subject, unsent, { kind: "chat", threadId: pending.threadId });
    return false;
  }

  /** Puts a question into the composer. What was typed there comes back once the question is sent or removed. */
  function offer({ text: question, label }: Message): void {
    const next = label || question;
    if (text !== "" && text !== offered) putAside(desk, subject, { text, instructions }, about);
    setOffered(next);
    setInstructions(label ? { label, text: question } : null);
    open(next);
  }

  const bringBack = () => {
    setOffered(null);
    bringForward(desk, subject);
  };
  const type = (text: string) => {
    setText(text);
    if (text === "") bringBack();
  };

  const shown = here && thread && !here.queueing ? here : null;
  return { text, setText, type, instructions, setInstructions, busy: here !== undefined, shown, sends, send, offer };
}

const isIn = (thread: ThreadState | undefined, { text, base }: Pending): boolean =>
  (thread?.items.filter(isUserMessage) ?? []).slice(base).some((item) => item.kind === "message" && item.text === text);

/** Takes a text off the desk, or the messages that wait behind one. */
export function takeMessages(desk: Desk, subject: string): readonly Unsent[] {
  const value = desk.read(subject)?.value;
  const instructions = desk.read(instructionsOf(subject))?.value ?? null;
  desk.drop(subject);
  desk.drop(instructionsOf(subject));
  return isText(value) ? [{ text: value, instructions: instructions as Instructions | null }] : (value as Unsent[]);
}

/** What is typed in the composer goes first. */
export function addMessage(desk: Desk, composer: string, message: Unsent, about: About | null): void {
  if (desk.read(composer)?.value) putAside(desk, composer, message, about);
  else {
    desk.keep(composer, message.text, true, { about });
    desk.keep(instructionsOf(composer), message.instructions, false);
  }
}

/** Has a message wait: behind the composer's text, or if it is for one chat, until that shows. */
export function putAside(desk: Desk, composer: string, message: Unsent, about: About | null): void {
  const subject = about?.kind === "chat" ? waitingFor(about.threadId) : asideOf(composer);
  desk.keep(subject, [...waitingAt(desk, subject), message], true, { about });
}

/** The first message behind a composer's text takes its place, once that is gone. */
export function bringForward(desk: Desk, composer: string): void {
  const subject = asideOf(composer);
  const [first, ...rest] = waitingAt(desk, subject);
  if (!first || desk.read(composer)?.value) return;
  const { about } = desk.read(subject)!;
  addMessage(desk, composer, first, about);
  if (rest.length > 0) desk.keep(subject, rest, true, { about });
  else desk.drop(subject);
}

const isInUse = (desk: Desk, composer: string): boolean =>
  Boolean(desk.read(composer)?.value || desk.read(instructionsOf(composer))?.value);

const waitingAt = (desk: Desk, subject: string) => (desk.read(subject)?.value ?? []) as readonly Unsent[];

/** Another chat for which a message waits. */
export function useWaitingChat(thread: ThreadState | null) {
  const { desk } = useDesk();
  const shown = thread?.id ?? null;
  return useSyncExternalStore(
    desk.subscribe,
    () => desk.unseen().flatMap(({ about }) => (about.kind === "chat" && about.threadId !== shown ? about : []))[0],
  );
}

export function withInstructions(typed: string, instructions: Instructions | null): Message {
  if (!instructions) return { text: typed };
  if (typed === instructions.label.trim()) return instructions;
  return { text: `${instructions.text}\n\n${typed}`, label: typed };
}

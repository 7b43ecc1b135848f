// What the agent pane and a side chat have in common: the text being written, the instructions attached to it, and the
// message on its way.

import { isText } from "@gavrovesk/protocol/json";
import type { ThreadAnchor, ThreadState } from "@gavrovesk/protocol/state";
import { useMemo, useState } from "react";
import { type About, type Desk, useKept, useTyped } from "../desk.js";
import { useStable } from "../kit.js";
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

export type Sending = ReturnType<typeof useSending>;

/** The agent pane's composer. */
export const COMPOSER = "composer";

export const sideComposer = (anchor: ThreadAnchor): string => `side chat ${anchorKey(anchor)}`;

const instructionsOf = (subject: string): string => `${subject} instructions`;

/** The messages that wait behind the text in a composer, until that is sent or removed. */
const asideOf = (subject: string): string => `${subject} aside`;

/** @param subject the composer, whose text waits there while another project or part shows */
export function useSending(subject: string, thread: ThreadState | null, about: About | null = null) {
  const { value: text, set: setText, open } = useTyped(subject, "", about);
  const [instructions, setInstructions] = useKept<Instructions | null>(instructionsOf(subject), null);
  // The question that a view has put into the composer.
  const [offered, setOffered] = useKept<string | null>(`${subject} question`, null);
  const { value: aside, set: setAside } = useTyped<readonly Unsent[] | null>(asideOf(subject), null, about);
  const [sent, setSent] = useState<Pending | null>(null);
  const [sends, setSends] = useState(0);
  const said = useMemo(() => thread?.items.filter(isUserMessage).length ?? 0, [thread?.items]);

  // The hub records the message at once, but answers only when the agent has started.
  const ownChat = thread !== null && (sent?.threadId ?? thread.id) === thread.id;
  if (sent && ownChat && said > sent.base) setSent(null);

  /**
   * Answers whether it went. If not, what was typed comes back, or waits behind what the person has typed since. A `label`
   * leaves the instructions out.
   */
  async function send(typed: string, label: string | undefined, deliver: (message: Message) => Promise<boolean>) {
    const used = label ? null : instructions;
    const message = label ? { text: typed, label } : withInstructions(typed, used);
    const pending = { ...message, threadId: thread?.id ?? null, base: said, queueing: Boolean(thread?.runningTurn) };
    if (!label) setInstructions(null);
    setSent(pending);
    setSends(sends + 1);
    const went = await deliver(message);
    setSent((now) => (now === pending ? null : now));
    const unsent = { text: typed, instructions: used };
    if (!went && !putBack(unsent) && !label) putAside(unsent);
    if (went && !label) bringBack();
    return went;
  }

  const putAside = (message: Unsent) => setAside((now) => [...(now ?? []), message]);

  /** Answers false while something else is typed there. */
  function putBack(message: Unsent): boolean {
    let free = false;
    setText((now) => {
      free = now === "";
      return now || message.text;
    });
    if (free) setInstructions(message.instructions);
    return free;
  }

  /** Puts a question into the composer. What was typed there comes back once the question is sent or removed. */
  function offer({ text: question, label }: Message): void {
    const next = label || question;
    if (text !== "" && text !== offered) putAside({ text, instructions });
    setOffered(next);
    setInstructions(label ? { label, text: question } : null);
    open(next);
  }

  const bringBack = useStable(() => {
    setOffered(null);
    const [first, ...rest] = aside ?? [];
    if (first && putBack(first)) setAside(rest.length > 0 ? rest : null);
  });
  const type = (text: string) => {
    setText(text);
    if (text === "") bringBack();
  };

  const shown = sent && ownChat && !sent.queueing ? sent : null;
  return { text, setText, type, instructions, setInstructions, busy: sent !== null, shown, sends, send, offer };
}

/** Takes a text off the desk, or the messages that wait behind one. */
export function takeMessages(desk: Desk, subject: string): readonly Unsent[] {
  const value = desk.read(subject)?.value;
  const instructions = desk.read(instructionsOf(subject))?.value ?? null;
  desk.drop(subject);
  desk.drop(instructionsOf(subject));
  return isText(value) ? [{ text: value, instructions: instructions as Instructions | null }] : (value as Unsent[]);
}

/** What is typed in the composer goes first. */
export function addMessage(desk: Desk, composer: string, message: Unsent, about: About | null = null): void {
  if (desk.read(composer)?.value) {
    const waiting = (desk.read(asideOf(composer))?.value ?? []) as readonly Unsent[];
    desk.keep(asideOf(composer), [...waiting, message], true, { about });
  } else {
    desk.keep(composer, message.text, true, { about });
    desk.keep(instructionsOf(composer), message.instructions, false);
  }
}

export function withInstructions(typed: string, instructions: Instructions | null): Message {
  if (!instructions) return { text: typed };
  if (typed === instructions.label.trim()) return instructions;
  return { text: `${instructions.text}\n\n${typed}`, label: typed };
}

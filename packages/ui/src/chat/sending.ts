// What the agent pane and a side chat have in common: the text being written, the instructions attached to it, and the
// message on its way.

import type { ThreadState } from "@gavrovesk/protocol/state";
import { joined } from "@gavrovesk/protocol/text";
import { useMemo, useState } from "react";
import { type Desk, useKept, useTyped } from "../desk.js";
import { useStable } from "../kit.js";
import { isUserMessage } from "./timeline/entries.js";

export interface Message {
  text: string;
  /** Shown in place of the text. */
  label?: string;
}

export type Instructions = Required<Message>;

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

/** What waits behind the text in a composer, until that is sent or removed. */
const asideOf = (subject: string): string => `${subject} aside`;

/** @param subject the composer, whose text waits there while another project or part shows */
export function useSending(subject: string, thread: ThreadState | null) {
  const { value: text, set: setText, open } = useTyped(subject, "");
  const [instructions, setInstructions] = useKept<Instructions | null>(`${subject} instructions`, null);
  // The question that a view has put into the composer.
  const [offered, setOffered] = useKept<string | null>(`${subject} question`, null);
  const { value: aside, set: setAside } = useTyped(asideOf(subject), "");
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
    setInstructions(null);
    setSent(pending);
    setSends(sends + 1);
    const went = await deliver(message);
    setSent((now) => (now === pending ? null : now));
    if (went) {
      if (!label) bringBack();
      return true;
    }
    let typedOn = false;
    setText((now) => {
      typedOn = now !== "";
      return now || typed;
    });
    if (!typedOn) setInstructions((now) => now ?? used);
    else if (!label) setAside((now) => lines(now, typed));
    return false;
  }

  /** Puts a question into the composer. What was typed there comes back once the question is sent or removed. */
  function offer({ text: question, label }: Message): void {
    const next = label || question;
    if (text !== offered) setAside(lines(aside, text));
    setOffered(next);
    setInstructions(label ? { label, text: question } : null);
    open(next);
  }

  const bringBack = useStable(() => {
    setOffered(null);
    if (!aside) return;
    setAside("");
    setText((now) => lines(aside, now));
  });
  const type = (text: string) => {
    setText(text);
    if (text === "") bringBack();
  };

  const shown = sent && ownChat && !sent.queueing ? sent : null;
  return { text, setText, type, instructions, setInstructions, busy: sent !== null, shown, sends, send, offer };
}

/** For a text that has lost its place. What is typed in the composer goes first. */
export function bringToComposer(desk: Desk, text: string): void {
  const subject = desk.read(COMPOSER)?.value ? asideOf(COMPOSER) : COMPOSER;
  desk.keep(subject, lines(desk.read(subject)?.value as string | undefined, text), true);
}

const lines = (...texts: (string | undefined)[]): string => joined(texts, "\n");

export function withInstructions(typed: string, instructions: Instructions | null): Message {
  if (!instructions) return { text: typed };
  if (typed === instructions.label.trim()) return instructions;
  return { text: `${instructions.text}\n\n${typed}`, label: typed };
}

// What the agent pane and a side chat have in common: the text being written, the instructions attached to it, and the
// message on its way.

import type { ThreadState } from "@gavrovesk/protocol/state";
import { joined } from "@gavrovesk/protocol/text";
import { useMemo, useState } from "react";
import { useKept, useTyped } from "../desk.js";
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

/** @param subject the composer, whose text waits there while another project or part shows */
export function useSending(subject: string, thread: ThreadState | null) {
  const { value: text, set: setText } = useTyped(subject, "");
  const [instructions, setInstructions] = useKept<Instructions | null>(`${subject} instructions`, null);
  // The question that a view has put into the composer, and what the person was typing there.
  const [offered, setOffered] = useKept<{ text: string; aside: string } | null>(`${subject} question`, null);
  const [sent, setSent] = useState<Pending | null>(null);
  const [sends, setSends] = useState(0);
  const said = useMemo(() => thread?.items.filter(isUserMessage).length ?? 0, [thread?.items]);

  // The hub records the message at once, but answers only when the agent has started.
  const ownChat = thread !== null && (sent?.threadId ?? thread.id) === thread.id;
  if (sent && ownChat && said > sent.base) setSent(null);

  /**
   * Answers whether it went. If not, what was typed comes back, unless the person has typed on. A `label` leaves the
   * instructions out.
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
    setText((now) => now || typed);
    setInstructions((now) => now ?? used);
    return false;
  }

  /** Puts a question into the composer. What was typed there comes back once the question is sent or removed. */
  function offer({ text: question, label }: Message): void {
    const next = label || question;
    const untouched = text === offered?.text;
    setOffered({ text: next, aside: untouched ? offered.aside : lines(offered?.aside, text) });
    setInstructions(label ? { label, text: question } : null);
    setText(next);
  }

  const bringBack = useStable(() => {
    if (!offered) return;
    setOffered(null);
    setText((now) => lines(offered.aside, now));
  });
  const type = (text: string) => {
    setText(text);
    if (text === "") bringBack();
  };

  const shown = sent && ownChat && !sent.queueing ? sent : null;
  return { text, setText, type, instructions, setInstructions, busy: sent !== null, shown, sends, send, offer };
}

const lines = (...texts: (string | undefined)[]): string => joined(texts, "\n");

export function withInstructions(typed: string, instructions: Instructions | null): Message {
  if (!instructions) return { text: typed };
  if (typed === instructions.label.trim()) return instructions;
  return { text: `${instructions.text}\n\n${typed}`, label: typed };
}

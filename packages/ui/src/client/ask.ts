// The hook with which a view asks the hub for what it shows.

import type { Method } from "@gavrovesk/protocol/access";
import { type FailureCode, failureCode } from "@gavrovesk/protocol/failure";
import { messageOf } from "@gavrovesk/protocol/text";
import type { ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useClient, useSnapshot } from "./hooks.js";

export interface AskOptions {
  /** Asks again whenever this changes; the last answer stays until the next one comes. */
  version?: string | number | null;
  /** Lets a new version settle for this long. The first question is asked at once. */
  delayMs?: number;
  /** Asks again this long after each answer. */
  everyMs?: number;
}

export interface Asked<Answer> {
  /**
   * The last answer to these parameters, also one that another view was given. It keeps its identity when a repeat is
   * equal, and stays when one fails.
   */
  answer: Answer | null;
  /** Why the last question failed. */
  error: string | null;
  code: FailureCode | undefined;
  /** The current version has neither been answered nor failed yet. */
  loading: boolean;
  refresh(): void;
  /** Puts in an answer that came another way, such as with the reply to an edit. */
  setAnswer(answer: Answer): void;
}

interface Outcome<Answer> {
  /** The method and its parameters. */
  subject: string;
  /** The version and the refresh that it came for. */
  round: string;
  answer: Answer | null;
  error: string | null;
  code?: FailureCode | undefined;
}

/**
 * Asks while the page is connected and `params` are given, and again at each reconnection. Other parameters (compared
 * by value) are another subject, with its own last answer. An answer that a later question has superseded is dropped.
 */
export function useAsk<M extends Method>(
  method: M,
  params: ParamsOf<M> | null | undefined | false,
  { version, delayMs = 0, everyMs }: AskOptions = {},
): Asked<ResultOf<M>> {
  const client = useClient();
  const connection = useSnapshot((snapshot) => snapshot.connected && snapshot.hellos);
  const [outcome, setOutcome] = useState<Outcome<ResultOf<M>> | null>(null);
  const [refreshes, setRefreshes] = useState(0);
  const subject = params ? JSON.stringify([method, params]) : "";
  const round = `${refreshes} ${version}`;
  const lastAsked = useRef("");

  const remembered = useMemo((): Outcome<ResultOf<M>> | null => {
    const answer = client.answers.read(subject) as ResultOf<M> | null;
    return answer && { subject, round: "", answer, error: null };
  }, [client, subject]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `subject` stands for the method and its parameters
  useEffect(() => {
    if (!params) setOutcome(null);
    if (!params || !connection) return;
    let current = true;
    let timer: number | undefined;
    const ask = async () => {
      lastAsked.current = subject;
      const news = await client.request(method, params).then(
        (answer) => ({ answer, error: null }),
        (error) => ({ error: messageOf(error), code: failureCode(error) }),
      );
      // A lost connection is no failure of the question, which is asked again when it is back.
      if (!current || !client.snapshot.connected) return;
      if ("answer" in news) client.answers.write(subject, news.answer);
      setOutcome((was) => settle(was?.subject === subject ? was : remembered, { subject, round, ...news }));
      if (everyMs) timer = window.setTimeout(ask, everyMs);
    };
    if (delayMs && lastAsked.current === subject) timer = window.setTimeout(ask, delayMs);
    else void ask();
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [client, connection, subject, round, delayMs, everyMs]);

  const known = outcome?.subject === subject ? outcome : remembered;
  return {
    answer: known?.answer ?? null,
    error: known?.error ?? null,
    code: known?.code,
    loading: subject !== "" && known?.round !== round,
    refresh: useCallback(() => setRefreshes((count) => count + 1), []),
    setAnswer: useCallback(
      (answer) => {
        client.answers.write(subject, answer);
        setOutcome((was) =>
          was && was.subject !== subject ? was : { subject, round: was?.round ?? "", answer, error: null },
        );
      },
      [client, subject],
    ),
  };
}

/** The same outcome where nothing is new, so that a poll draws nothing. */
function settle<Answer>(
  was: Outcome<Answer> | null,
  news: Omit<Outcome<Answer>, "answer"> & { answer?: Answer },
): Outcome<Answer> {
  if (was?.subject !== news.subject) return { answer: null, ...news };
  const same = news.error !== null || JSON.stringify(was.answer) === JSON.stringify(news.answer);
  if (same && was.round === news.round && was.error === news.error) return was;
  return { ...news, answer: same ? was.answer : (news.answer ?? null) };
}

// Times in the log never go back, though the computer's clock may be set back, as where two systems share it: what was
// done later has the later time, and times tell the order. Whatever shows one of them, or compares it with a clock or a
// file's time, takes what the clock said.

/** From a time in the log on, the computer's clock was so many ms behind. */
export interface Lag {
  from: number;
  behind: number;
}

/** What the computer's clock said at a time in the log. */
export const clockTime = (at: number, lags: readonly Lag[] = []): number =>
  at - (lags.findLast(({ from }) => from <= at)?.behind ?? 0);

/** Whether the computer's clock was behind at a time in the log or later: files' times then don't tell what came after. */
export const wasBehindSince = (at: number, lags: readonly Lag[] = []): boolean =>
  lags.some(({ behind }, i) => behind > 0 && (lags[i + 1]?.from ?? Number.POSITIVE_INFINITY) > at);

/** With that of one more event. */
export function lagsWith(
  lags: readonly Lag[] | undefined,
  { at: from, behind = 0 }: { at: number; behind?: number },
): { lags?: readonly Lag[] } {
  return behind === (lags?.at(-1)?.behind ?? 0) ? {} : { lags: [...(lags ?? []), { from, behind }] };
}

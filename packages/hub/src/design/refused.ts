// The answer of a change that was not made.

import type { Refused } from "@gavrovesk/protocol/wire/design";

export const refused = (error: string, failed?: readonly string[]): Refused => ({
  ok: false,
  error,
  ...(failed && { failed }),
});

// Parts and nets that are called otherwise by now: KiCad can annotate a schematic anew, and somebody may give a net
// another name. What was said before still names them as they were called then.

import type { NewNames } from "./events.js";
import type { ProjectState } from "./state.js";

/** In a name that was put aside for a part or net that is gone. */
export const DELETED = /_deleted\d*/;

/** When the documents followed the latest ones. */
export function lastNamed(project: Pick<ProjectState, "renumbered"> | null): number {
  const latest = project?.renumbered?.at(-1);
  return latest?.at ?? latest?.savedAt ?? 0;
}

/** What was called one thing at a time and is called another now; those that are gone have a name that was put aside. */
export function namesSince({ renumbered = [] }: Pick<ProjectState, "renumbered">, since: number): NewNames {
  const later = renumbered.filter(({ savedAt, at = savedAt }) => at > since);
  const through = (kind: "parts" | "nets"): NewNames["parts"] => {
    let names: NewNames["parts"] = [];
    for (const step of later) {
      const next = new Map(step[kind]);
      const known = new Set(names.map(([, is]) => is));
      names = [
        ...names.map(([was, is]) => [was, next.get(is) ?? is] as const),
        ...step[kind].filter(([was]) => !known.has(was)),
      ];
    }
    return names.filter(([was, is]) => was !== is && !DELETED.test(was));
  };
  return { parts: through("parts"), nets: through("nets") };
}

// Choices that are being saved, laid over what the hub last said: a fab takes it more than a second, in which
// the old one would still show.

import { isRecord, recordOf } from "@gavrovesk/protocol/json";
import { useKept, type Work } from "../../desk.js";

export function useChosen<Patch extends object>(subject: string, { save }: Work) {
  const [saving, setSaving] = useKept<readonly Patch[]>(`${subject} being saved`, []);
  return {
    over: <Whole extends object>(saved: Whole): Whole => saving.reduce(patched, saved),
    /** Answers whether it went through. */
    async save(patch: Patch, action: () => Promise<unknown>): Promise<boolean> {
      setSaving((all) => [...all, patch]);
      const saved = await save(action);
      setSaving((all) => all.filter((each) => each !== patch));
      return saved;
    },
  };
}

/** Patches are two records deep at most. */
function patched<Whole extends object>(whole: Whole, patch: object): Whole {
  const was = recordOf(whole);
  const news = Object.entries(patch).map(([key, value]) => [
    key,
    isRecord(was[key]) && isRecord(value) ? { ...was[key], ...value } : value,
  ]);
  return { ...whole, ...Object.fromEntries(news) };
}

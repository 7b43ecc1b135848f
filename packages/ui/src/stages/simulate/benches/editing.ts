// The Circuit tab's one edit. It lies on the desk, so it outlives a look at another bench, tab or stage.

import { useKept, useTyped, useWork } from "../../../desk.js";
import { type BenchEditState, benchDirty, contentOf, editFor } from "../../../lib/sim/bench-edit.js";
import type { EditSetups } from "../pane.js";

export function useBenchEdit(edit: EditSetups) {
  const [opened, setOpened] = useKept<BenchEditState | null>("bench editor", null);
  const form = useTyped(`bench form ${opened?.base.id}`, opened);
  const saving = useWork("bench form");
  const begin = (state: BenchEditState | null) => {
    form.done();
    setOpened(state);
  };
  const close = () => begin(null);

  const save = async (state: BenchEditState) => {
    const { id } = state.base;
    if (!benchDirty(state)) return close();
    let { base } = state;
    const went = await edit(
      ({ benches }) => {
        const now = benches.find((bench) => bench.id === id);
        if (!now) throw new Error(`${id} was removed`);
        const made = editFor(state, now);
        if ("patch" in made) return [{ op: "set", id, patch: made.patch }];
        form.set(made.refused);
        throw new Error(made.refused.error!);
      },
      (_, { benches }) => {
        base = benches.find((bench) => bench.id === id) ?? base;
      },
      saving,
    );
    // Only the hub knows all that a text may say.
    if (!went) return form.set((now) => now && { ...now, error: now.error ?? saving.queue.state.error });
    let typedOn = false;
    form.set((now) => {
      // What an earlier save was refused for may have come since: that is nothing typed.
      typedOn = now?.mode !== state.mode || now.form !== state.form || now.text !== state.text;
      return typedOn && now ? { ...now, base, error: null } : now;
    });
    if (!typedOn) close();
  };

  /** Somebody has removed the bench. */
  const addAgain = (state: BenchEditState, then: (id: string) => void) =>
    edit(
      () => [{ op: "add", bench: contentOf(state.base) }],
      (id, { benches }) => {
        const base = benches.find((bench) => bench.id === id);
        if (base) form.set((now) => now && { ...now, base });
        then(id);
      },
    );

  return { editing: opened && form.value, changed: form.changed, set: form.set, saving, begin, close, save, addAgain };
}

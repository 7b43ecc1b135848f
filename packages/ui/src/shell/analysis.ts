// The ways from the design views and the inspectors to the analyses, as far as they need the shell.

import { hasSource } from "@gavrovesk/protocol/sim";
import { entryOf, type HubState } from "@gavrovesk/protocol/state";
import type { ParamsOf } from "@gavrovesk/protocol/wire";
import { type HubClient, useClient } from "../client.js";
import { useActions } from "../kit.js";
import { groundNet } from "../lib/design-index.js";
import { probeBenchOps } from "../lib/probe.js";
import { findRfSetup, type RfSubject, type RfTab } from "../lib/rf/setups.js";
import { capitalize, refusalText } from "../lib/text.js";
import type { Shell } from "./state.js";

export type RfApi = ReturnType<typeof useRfApi>;

export function useRfApi({ selection, restores, toasts }: Shell, projectId: string) {
  const client = useClient();
  return useActions({
    /**
     * Writes a kept result into the design. Failures go to the caller, which shows them; `left` is still to be done.
     */
    async apply(source: ParamsOf<"design.apply">["source"], left?: string) {
      const known = entryOf(client.snapshot.state.projects, projectId)?.applies?.length ?? 0;
      const answer = await client.change(
        () => client.request("design.apply", { projectId, source }),
        () => client.request("design.apply", { projectId, source, known }),
      );
      if (answer.ok && answer.files.length > 0) {
        const added = answer.drc?.added.length;
        const text = ["Applied", ...(added ? [`DRC +${added}`] : []), ...(left ? [left] : [])].join(" · ");
        const title = capitalize(answer.label);
        toasts.show({ text, title, ...restores.undoable(projectId, answer) });
      }
      if (!answer.ok) throw new Error(answer.error);
    },
    /** Opens the subject's setup in the Simulate stage, made first where there is none; of several, `setupId`. */
    simulate: (subject: RfSubject, kind: "antenna" | "feed", tab?: RfTab, setupId?: string) =>
      toasts.runToasted(async () => {
        const { rf, next } = await readSetups(client, projectId);
        const isPart = kind === "antenna" && "footprint" in subject && !findRfSetup(rf, subject, kind);
        const found = isPart && (await client.request("em.antennaAt", { projectId, ref: subject.footprint }));
        const at = found || subject;
        const known = rf.find(({ id }) => id === setupId) ?? findRfSetup(rf, at, kind);
        const add = { op: "add", rf: { name: `${capitalize(kind)} ${next.RF}`, kind, ...at } } as const;
        selection.openBench(known?.id ?? (await editSetups(client, projectId, [add])), { tab });
      }),
  });
}

/** Tells that a setup was removed, with the way back while the history has it. */
export function useRemoved({ toasts }: Shell, projectId: string) {
  const client = useClient();
  return (id: string) => {
    const removedIn = ({ projects }: HubState) =>
      entryOf(projects, projectId)?.sim?.removed?.find((setup) => setup.id === id);
    const removed = removedIn(client.snapshot.state);
    const run = () => toasts.runToasted(() => client.request("sim.restore", { projectId, id }));
    const action = removed && { label: "Undo", run };
    const holds = (state: HubState) => removedIn(state) === removed;
    toasts.show({ text: `${id} removed`, title: removed?.name, passing: true, action, holds });
  };
}

/** Plots "V(net)" or "I(ref)" in a circuit bench, and opens that bench. */
export function useProbe({ design, selection, toasts }: Shell, projectId: string) {
  const client = useClient();
  return (probe: string) =>
    toasts.runToasted(async () => {
      const { benches, next } = await readSetups(client, projectId);
      // Sources of the schematic drive a bench, too.
      const health = benches.every(hasSource)
        ? null
        : await client.request("sim.health", { projectId }).catch(() => null); // the bench says why it can't run
      const { ops, id, taken } = probeBenchOps(benches, next.SB, probe, {
        picked: selection.pickedBench,
        ground: groundNet(design.index?.nets.keys() ?? []),
        index: design.index,
        health,
      });
      const added = ops.length > 0 ? await editSetups(client, projectId, ops) : null;
      selection.openBench(id ?? added);
      if (taken.length > 0) toasts.show({ text: `${id} has ${taken.join(", ")} now, too` });
    });
}

const readSetups = async (client: HubClient, projectId: string) =>
  (await client.request("sim.read", { projectId })).doc;

/** Answers the id of the first setup that was added. */
async function editSetups(client: HubClient, projectId: string, ops: ParamsOf<"sim.edit">["ops"]) {
  const answer = await client.request("sim.edit", { projectId, ops });
  if (!answer.ok) throw new Error(refusalText(answer.error));
  return answer.added[0];
}

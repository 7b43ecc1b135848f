// The ways from the design views and the inspectors to the analyses: impedance, RF, heat and the circuit benches.

import type { ParamsOf } from "@gavrovesk/protocol/wire";
import { type HubClient, useClient } from "../client.js";
import { useActions } from "../kit.js";
import { groundNet } from "../lib/design-index.js";
import { type ProbedBench, probeBenchOps } from "../lib/probe.js";
import { capitalize } from "../lib/text.js";
import type { Shell } from "./state.js";

export type ImpedanceApi = ReturnType<typeof useImpedanceApi>;
export type RfApi = ReturnType<typeof useRfApi>;
export type HeatApi = ReturnType<typeof useHeatApi>;

type Without<Params, Field extends string> = { [Key in keyof Params as Exclude<Key, Field>]: Params[Key] };

export function useImpedanceApi(projectId: string) {
  const client = useClient();
  return useActions({
    calc: (params: ParamsOf<"impedance.calc">) => client.request("impedance.calc", { ...params, projectId }),
    templates: () => client.request("impedance.templates", { projectId }),
    board: () => client.request("design.stackup", { projectId }),
    profile: () => client.request("fab.profile", { projectId }),
    measure: (nets?: readonly string[]) => client.request("impedance.board", { projectId, nets }),
  });
}

export function useHeatApi(projectId: string) {
  const client = useClient();
  return useActions({
    latest: () => client.request("thermal.latest", { projectId }),
    overlay: (setupId: string, layer?: string | null) => client.request("sim.overlay", { projectId, setupId, layer }),
  });
}

export function useRfApi({ selection, restores, toasts }: Shell, projectId: string) {
  const client = useClient();
  return useActions({
    status: () => client.request("em.status", { projectId }),
    read: () => client.request("sim.read", { projectId }),
    plan: (request: Without<ParamsOf<"em.antennaPlan">, "projectId">) =>
      client.request("em.antennaPlan", { ...request, projectId, quick: true }),
    latest: (setupId: string) => client.request("sim.rfLatest", { projectId, setupId }),
    plots: (antenna: string) => client.request("em.plots", { projectId, antenna }),
    cancel: () => client.request("em.cancel", { projectId }),
    /** Writes a kept result into the design. Failures go to the caller, which shows them. */
    async apply(source: ParamsOf<"design.apply">["source"]) {
      const answer = await client.request("design.apply", { projectId, source });
      if (answer.ok && answer.files.length > 0) {
        const added = answer.drc?.added.length;
        const text = added ? `Applied · DRC +${added}` : "Applied";
        toasts.show({ text, title: capitalize(answer.label), action: restores.undoAction(projectId, answer) });
      }
      return answer;
    },
    /** Opens the subject's setup in the Simulate stage, made first where there is none. */
    simulate: (subject: { footprint: string } | { net: string }, kind: "antenna" | "feed", tab?: string) =>
      toasts.runToasted(async () => {
        const { rf, next } = await readSetups(client, projectId);
        const known = rf.find((setup) => {
          if (setup.kind !== kind) return false;
          if ("footprint" in subject) return setup.footprint === subject.footprint;
          return setup.net === subject.net && !(kind === "antenna" && setup.footprint);
        });
        const add = { op: "add", rf: { name: `${capitalize(kind)} ${next.RF}`, kind, ...subject } } as const;
        selection.openBench(known?.id ?? (await editSetups(client, projectId, [add])), tab);
      }),
  });
}

/** Plots "V(net)" or "I(ref)" in a circuit bench, and opens that bench. */
export function useProbe({ design, selection, toasts }: Shell, projectId: string) {
  const client = useClient();
  return (probe: string) =>
    toasts.runToasted(async () => {
      const { benches, next } = await readSetups(client, projectId);
      const ground = groundNet(design.index?.nets.keys() ?? []);
      const { ops, id } = probeBenchOps(benches, next.SB, probe, { picked: selection.pickedBench, ground });
      const added = ops.length > 0 ? await editSetups(client, projectId, ops) : null;
      selection.openBench(id ?? added);
    });
}

/** What the shell reads of the setups' document. */
interface Setups {
  benches: readonly ProbedBench[];
  rf: readonly { id: string; kind: string; footprint?: string | null; net?: string | null }[];
  next: { SB: number; RF: number };
}

async function readSetups(client: HubClient, projectId: string): Promise<Setups> {
  return ((await client.request("sim.read", { projectId })) as { doc: Setups }).doc;
}

/** Answers the id of the first setup that was added. */
async function editSetups(client: HubClient, projectId: string, ops: ParamsOf<"sim.edit">["ops"]) {
  type Answer = { ok: true; added: readonly string[] } | { ok: false; error: string };
  const answer = (await client.request("sim.edit", { projectId, ops })) as Answer;
  if (!answer.ok) throw new Error(answer.error);
  return answer.added[0];
}

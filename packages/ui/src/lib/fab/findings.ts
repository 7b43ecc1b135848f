// What is known to be wrong with a panel.

import type { FabFinding } from "@gavrovesk/protocol/wire/fab";

type Staged = Partial<Pick<FabFinding, "stage">>;

export interface Checked<F extends Staged> {
  plan: { findings: readonly F[] } | null;
  lastBuild: { findings: readonly F[] } | null;
  buildCurrent: boolean;
  drcCurrent: boolean;
}

/** The plan of a changed board can't tell what only a build finds: that stays, out of date, until the next build. */
export function panelFindings<F extends Staged>({ plan, lastBuild, buildCurrent, drcCurrent }: Checked<F>) {
  const built = lastBuild?.findings ?? [];
  if (buildCurrent && lastBuild) return built.map((finding) => ({ ...finding, outdated: false }));
  const found = built.filter(({ stage }) => stage !== "settings" && stage !== "plan");
  return [
    ...(plan?.findings ?? []).map((finding) => ({ ...finding, outdated: false })),
    ...found.map((finding) => ({ ...finding, outdated: !(drcCurrent && finding.stage === "drc") })),
  ];
}

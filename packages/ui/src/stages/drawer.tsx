// The drawer of the Parts, Nets and Fab stages: the inspector, and tools that the bar's buttons open beside it.

import type { ReactNode } from "react";
import { useKept, useRequest } from "../desk.js";
import { SideDrawer } from "../kit.js";
import type { InspectorProps } from "./inputs.js";
import type { StageId } from "./list.js";

const LABELS = { finder: "Find part", inspector: "Inspector", stackup: "Stackup", history: "History" };

export const NO_INSPECTOR: InspectorProps = { aside: null, onCloseAside() {} };

type Tab = keyof typeof LABELS;
type Tool = Exclude<Tab, "inspector">;

/** @param tools make the body of each, which happens only while its tab shows */
export function useStageDrawer(
  stage: StageId,
  { aside, onCloseAside }: InspectorProps,
  tools: Partial<Record<Tool, () => ReactNode>>,
) {
  const [opened, setOpened] = useKept<readonly Tab[]>(`${stage} drawer`, []);
  const [chosen, setChosen] = useKept<Tab>(`${stage} drawer tab`, "inspector");
  useRequest("inspector", Boolean(aside), () => setChosen("inspector"));
  const tabs = (Object.keys(LABELS) as Tab[]).filter((tab) => (tab === "inspector" ? aside : opened.includes(tab)));
  const shown = [chosen, "inspector" as const, ...tabs].find((tab) => tabs.includes(tab)) ?? null;

  const close = () => (shown === "inspector" ? onCloseAside() : setOpened(opened.filter((tab) => tab !== shown)));
  return {
    shown,
    toggle(tool: Tool) {
      if (tool === shown) return close();
      setOpened([...opened, tool]);
      setChosen(tool);
    },
    element: (
      <SideDrawer<Tab>
        tabs={tabs.map((id) => ({
          id,
          label: LABELS[id],
          body: id === "inspector" ? aside : id === shown && tools[id]?.(),
        }))}
        active={shown}
        onTab={setChosen}
        onClose={close}
      />
    ),
  };
}

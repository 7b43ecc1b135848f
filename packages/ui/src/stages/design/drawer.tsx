// Which tab of the design stage's drawer is open, and the bar's buttons that open them.

import type { ReactNode } from "react";
import { useKept, useRequest } from "../../desk.js";
import { ICONS, SideDrawer, ToolButton, useOnChange } from "../../kit.js";
import { changedView, DRAWER_TABS_WIDE, type DrawerTab } from "../../lib/view-state.js";
import type { DesignStageProps } from "../inputs.js";

/** The person is at work in these, so a new subject of the inspector does not take their place. */
const KEPT: readonly (DrawerTab | null)[] = ["rf", "impedance", "compare"];

const LABELS = { inspector: "Inspector", plan: "Plan" };

/** @param offered the tabs that exist now, in their order */
export function useDrawer(
  { kind, view, setView, aside, onCloseAside }: DesignStageProps,
  offered: readonly DrawerTab[],
) {
  const [joined, setJoined] = useKept<readonly DrawerTab[]>(`${kind} drawer`, []);
  const active = offered.find((tab) => tab === view.tool) ?? null;
  const open = (tool: DrawerTab | null) => setView((view) => changedView(view, { tool }));
  useRequest("inspector", Boolean(aside), () => {
    if (!KEPT.includes(active)) open("inspector");
  });
  useOnChange(active, () => active && !joined.includes(active) && setJoined([...joined, active]));

  const close = () => {
    if (active === "inspector") onCloseAside();
    setJoined(joined.filter((tab) => tab !== active));
    open(active === "inspector" ? active : null);
  };
  const listed = offered.filter((tab) => !DRAWER_TABS_WIDE.has(tab) || tab === active || joined.includes(tab));
  return {
    active,
    button: (tab: Exclude<DrawerTab, keyof typeof LABELS>) =>
      offered.includes(tab) && (
        <ToolButton c={tab} on={tab === active} onClick={() => (tab === active ? close() : open(tab))} />
      ),
    /** Only the open tab's body is made. */
    render: (bodies: Partial<Record<DrawerTab, () => ReactNode>>) =>
      active && (
        <SideDrawer<DrawerTab>
          tabs={listed.map((id) => ({
            id,
            label: id === "inspector" || id === "plan" ? LABELS[id] : ICONS[id].label,
            body: id === active && bodies[id]?.(),
          }))}
          active={active}
          onTab={open}
          onClose={close}
          wide={active === "rf"}
        />
      ),
  };
}

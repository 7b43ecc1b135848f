// The Simulate stage's drawer. Its Setup tab is the pane's and can't be closed; the others come and go.

import type { ReactNode } from "react";
import { useKept, useRequest } from "../../desk.js";
import { ICONS, SideDrawer, ToolButton } from "../../kit.js";
import type { SimulateStageProps } from "../inputs.js";

type Tool = "stackup" | "history";
type Tab = Tool | "setup" | "inspector";

/**
 * Which tools are open is kept apart from which tab shows. Setup appears when render is given
 * content for it and the inspector while aside is set, so neither depends on opened.
 */
export function useSimDrawer({ aside, onCloseAside, stackup, historyPanel }: SimulateStageProps) {
  const [chosen, setChosen] = useKept<Tab>("simulate drawer tab", "setup");
  const [opened, setOpened] = useKept<readonly Tab[]>("simulate drawer", []);
  useRequest("inspector", Boolean(aside), () => setChosen("inspector"));

  // A tool that is open behind another tab gets listed a second time. That is harmless, as render
  // only asks whether it is listed and close drops every copy.
  const open = (tool: Tool) => {
    setOpened([...opened, tool]);
    setChosen(tool);
  };
  const close = (tab: Tab) => {
    // The inspector is never in opened; its tab hangs on aside, which belongs to the caller and
    // has to be told.
    if (tab === "inspector") onCloseAside();
    setOpened(opened.filter((other) => other !== tab));
    setChosen("setup");
  };
  const button = (tool: Tool, disabled: boolean) => (
    <ToolButton
      c={tool}
      on={chosen === tool}
      disabled={disabled}
      onClick={() => (chosen === tool ? close : open)(tool)}
    />
  );

  const render = (setup?: ReactNode) => {
    const all = [
      { id: "setup", label: "Setup", make: setup && (() => setup) },
      { id: "stackup", label: ICONS.stackup.label, make: opened.includes("stackup") && stackup },
      { id: "inspector", label: "Inspector", make: aside && (() => aside) },
      { id: "history", label: ICONS.history.label, make: opened.includes("history") && (() => historyPanel()) },
    ] as const;
    const present = all.filter(({ make }) => make);
    // The chosen tab may have gone, such as the inspector once aside is empty. The first one
    // present then shows, while chosen itself stays as it was.
    const active = (present.find(({ id }) => id === chosen) ?? present[0])?.id;
    if (!active) return null;
    // Only the active tab's body is made; the others get false.
    const tabs = present.map(({ id, label, make }) => ({ id, label, body: id === active && make && make() }));
    return (
      <SideDrawer<Tab>
        tabs={tabs}
        active={active}
        onTab={setChosen}
        onClose={active === "setup" ? undefined : () => close(active)}
      />
    );
  };

  return {
    open,
    render,
    showSetup: () => setChosen("setup"),
    buttons: (
      <>
        {button("stackup", !stackup)}
        {button("history", false)}
      </>
    ),
  };
}

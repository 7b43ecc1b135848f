// The panes that only the desktop application has.

import type { DesktopSettings } from "@gavrovesk/protocol/desktop";
import { useState } from "react";
import { gavroveskDesktop } from "../../client.js";
import { AppIconPicker, useOnChange } from "../../kit.js";
import { Check, Section } from "../controls.js";
import { useRequests } from "../requests.js";

export function GeneralPane() {
  const { act, busy } = useRequests();
  const [settings, setSettings] = useState<DesktopSettings | null>(null);
  // An application that does not answer has nothing to set.
  useOnChange(null, () => gavroveskDesktop?.desktopSettings().then(setSettings, () => {}));
  if (!settings) return null;
  const setting = (key: "keepRunning" | "openAtLogin") => ({
    checked: settings[key],
    disabled: busy,
    onChange: (value: boolean) =>
      act(async () => setSettings((await gavroveskDesktop?.setDesktopSetting(key, value)) ?? settings)),
  });
  return (
    <>
      <Check
        label="Keep running when the window is closed"
        hint={`Gavro Vesk stays in the ${settings.place}, so your phone and browsers can reach it.`}
        {...setting("keepRunning")}
      />
      <Check
        label="Open at login"
        hint="Gavro Vesk starts in the background, without a window."
        {...setting("openAtLogin")}
      />
    </>
  );
}

export function AppearancePane() {
  return (
    <Section label="App icon">
      <AppIconPicker />
    </Section>
  );
}

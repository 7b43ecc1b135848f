// The panes that only the desktop application has.

import type { DesktopSettings } from "@gavrovesk/protocol/desktop";
import { useState } from "react";
import { gavroveskDesktop, useClient, useSnapshot } from "../../client.js";
import { AppIconPicker, useOnChange } from "../../kit.js";
import { Check, Section } from "../controls.js";
import { useRequests } from "../requests.js";

export function GeneralPane() {
  const client = useClient();
  const isClient = useSnapshot((snapshot) => snapshot.device);
  const devices = useSnapshot((snapshot) => snapshot.devices);
  const { act, busy } = useRequests();
  const { load } = useRequests();
  const [settings, setSettings] = useState<DesktopSettings | null>(null);
  // An application that does not answer has nothing to set.
  useOnChange(null, () => gavroveskDesktop?.desktopSettings().then(setSettings, () => {}));
  useOnChange(null, () => {
    if (!isClient) void load(async () => client.set({ devices: await client.request("devices.status", {}) }));
  });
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
        hint={`Gavro Vesk stays in the ${settings.place}${whyStay(isClient, Boolean(devices?.enabled))}.`}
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

/** Another computer's client has no hub of its own, and a hub is reached from elsewhere only where that is allowed. */
function whyStay(isClient: boolean, isRemote: boolean): string {
  if (isClient) return "";
  return isRemote ? ", so your phone and browsers can reach it" : ", and its agents go on working";
}

export function AppearancePane() {
  return (
    <Section label="App icon">
      <AppIconPicker />
    </Section>
  );
}

// The desktop application's icon, which the person may choose. A plain browser has the black one.

import type { AppIcons } from "@gavrovesk/protocol/desktop";
import { useEffect, useState } from "react";
import { gavroveskDesktop } from "../client/desktop.js";
import { moveFocus } from "./choices.js";
import black from "./pictures/app-icon-black.svg";
import green from "./pictures/app-icon-green.svg";
import purple from "./pictures/app-icon-purple.svg";

const PICTURES = new Map(Object.entries({ black, green, purple }));

/** A window event; its detail is the id of the icon just chosen. */
export const APP_ICON_EVENT = "gavrovesk:app-icon";

export const hasAppIcons = gavroveskDesktop?.appIcons !== undefined;

/** The address of the current icon's picture. */
export function useAppIcon(): string {
  return PICTURES.get(useAppIcons()?.current ?? "") ?? black;
}

export function AppIconPicker() {
  const icons = useAppIcons();
  if (!icons) return null;
  const choose = (id: string) => {
    void gavroveskDesktop?.setAppIcon?.(id);
    dispatchEvent(new CustomEvent(APP_ICON_EVENT, { detail: id }));
  };
  return (
    <div className="app-icons" role="radiogroup" aria-label="App icon" onKeyDown={moveFocus}>
      {icons.options.map(({ id, label, image }) => (
        // biome-ignore lint/a11y/useSemanticElements: an input cannot hold a picture
        <button key={id} type="button" role="radio" aria-checked={id === icons.current} onClick={() => choose(id)}>
          <img src={image} width={64} height={64} alt="" />
          {label}
        </button>
      ))}
    </div>
  );
}

function useAppIcons(): AppIcons | null {
  const [icons, setIcons] = useState<AppIcons | null>(null);
  useEffect(() => {
    // A shell that does not answer leaves the icon as it is.
    gavroveskDesktop?.appIcons?.().then(setIcons, () => {});
    const follow = (event: Event) => setIcons((icons) => icons && { ...icons, current: (event as CustomEvent).detail });
    addEventListener(APP_ICON_EVENT, follow);
    return () => removeEventListener(APP_ICON_EVENT, follow);
  }, []);
  return icons;
}

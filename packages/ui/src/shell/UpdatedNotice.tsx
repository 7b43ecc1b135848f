// The line above every stage while the page is older than the hub.

import { useSnapshot } from "../client.js";
import { Notice, ReloadButton } from "../kit.js";

export function UpdatedNotice() {
  if (!useSnapshot((snapshot) => snapshot.updated)) return null;
  return (
    <Notice tone="warn" text="Gavro Vesk was updated, and this page is still the old one.">
      <ReloadButton />
    </Notice>
  );
}

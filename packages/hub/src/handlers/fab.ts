// Panels and order files.

import { notBuilt } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { type Params, PERSON } from "./params.js";

/**
 * Flags count only when they are exactly `true`: the text "true" or the number 1 leaves `force`,
 * `overwrite`, `replace` and `reset` false. `PERSON` goes along with saved panels and written
 * outputs, to mark them as the person's own doing.
 */
export function fabHandlers(hub: Hub) {
  // For `panel.save`, an empty or missing `buildId` leaves the key out altogether instead of
  // passing it as undefined. For `fab.notes`, every target other than "panel" means the board.
  return {
    "panel.get": ({ projectId }: Params) => hub.panels().status(projectId),
    "panel.set": ({ projectId, patch, replace }: Params) =>
      hub.panels().set(projectId, patch, { replace: replace === true }),
    "panel.build": ({ projectId }: Params) => hub.panels().buildForPerson(projectId),
    "panel.save": ({ projectId, buildId, force, overwrite }: Params) =>
      hub.panels().save(projectId, PERSON, {
        ...(buildId && { buildId }),
        force: force === true,
        overwrite: overwrite === true,
      }),
    "fab.get": ({ projectId }: Params) => hub.fab().settings(projectId),
    "fab.set": ({ projectId, patch }: Params) => hub.fab().setSettings(projectId, patch),
    "fab.outputs": ({ projectId, request }: Params) => hub.fab().write(projectId, request, PERSON),
    "fab.rules": () => {
      throw notBuilt("The fab registry");
    },
    "fab.profile": ({ projectId }: Params) => hub.fab().profile(projectId),
    "fab.setProfile": ({ projectId, patch, reset }: Params) =>
      hub.fab().setProfile(projectId, patch, { reset: reset === true }),
    "fab.notes": ({ projectId, target }: Params) => hub.fab().notes(projectId, target === "panel" ? target : "board"),
  };
}

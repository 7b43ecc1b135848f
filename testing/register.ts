// The KiCads of the machine that runs the tests, and the one that the hub would take.

import { Kicads } from "@gavrovesk/hub/kicad/register";

export const KICADS = new Kicads();

export const KICAD = (await KICADS.current())!;

// Which nets a project holds to 50 Ω: by what they are called, by the layout plan, and by their KiCad classes.

import { isRecord, isText } from "@gavrovesk/protocol/json";
import { isUnnamed, ownName } from "../../layout/classify/names.js";
import type { ClassRow } from "../../layout/model.js";
import { netSettings } from "../../layout/walk/project.js";

/** RF_50, RF50, ANT_50R, 50OHM; not GPIO50, 50MHZ or C50. */
const FIFTY = /(?<![\dA-Z.+])(?:RF|ANT)?50(?:_?(?:R|\u03a9|\u2126|OHMS?))?(?![\dA-Z.])/i;

export const saysFifty = (name: string): boolean => !isUnnamed(name) && FIFTY.test(ownName(name));

/** `project` is the parsed project file. Of its patterns only those count that name one net. */
export function fiftyOhmNets(classes: readonly Pick<ClassRow, "nets" | "target">[], project: unknown): string[] {
  const planned = classes.flatMap(({ nets, target }) => (target?.mode === "single" && target.ohms === 50 ? nets : []));
  const { assignments, patterns } = netSettings(project);
  const classed = [
    ...assignments,
    ...patterns.flatMap((one) => (isRecord(one) && isText(one.pattern) ? [[one.pattern, one.netclass] as const] : [])),
  ];
  return [...planned, ...classed.flatMap(([net, cls]) => ([cls].flat().some(isFiftyClass) ? net : []))];
}

const isFiftyClass = (cls: unknown): boolean => isText(cls) && saysFifty(cls);

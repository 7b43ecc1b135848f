// What runs in the diagrams' thread. Mermaid parses without a page; only drawing needs one.

import { type DiagramCheck, diagramParseFault } from "@gavrovesk/protocol/brief/status";
import { listOf, recordOf } from "@gavrovesk/protocol/json";
import { messageOf } from "@gavrovesk/protocol/text";
import { MermaidError, prepare } from "mermaid";

/** Where the models of flowcharts, architecture, block, state and sequence diagrams list their nodes. */
const NODE_LISTS = ["vertices", "services", "blocks", "states", "participants"];

export async function parseDiagram(source: string): Promise<DiagramCheck> {
  try {
    const { diagramType, parse } = await prepare(source);
    const model = recordOf(parse.model);
    const ids = NODE_LISTS.flatMap((list) => idsOf(model[list]));
    // The start and the end of a state diagram are "root_start" and "root_end".
    const nodes = [...new Set(ids)].filter((id) => !id.startsWith("root_"));
    return { ok: true, type: diagramType || "unknown", nodes, functions: [] };
  } catch (error) {
    if (!(error instanceof MermaidError)) return { ok: false, error: messageOf(error), line: null, column: null };
    return { ok: false, ...diagramParseFault(error) };
  }
}

/** A block may hold blocks. */
const idsOf = (nodes: unknown): string[] =>
  listOf(nodes)
    .map(recordOf)
    .flatMap(({ id, children }) => [...(typeof id === "string" ? [id] : []), ...idsOf(children)]);

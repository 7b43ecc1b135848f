// The places that a service's tools have in the two texts for agents: the map of the tools (mcp/instructions.ts) and the
// standing instructions (kicad/instructions.ts). Each service fills them in its `<name>-tools/words.ts`, which is loaded
// with the hub and so holds nothing but text. Words name only tools that are registered.

/** Whole sentences, unless said otherwise. */
export interface Words {
  // Lines of the map, or pieces of one
  /** Ahead of the sentence on replacing a part. */
  partsMap?: string;
  datasheetsMap?: string;
  briefMap?: string;
  connectionsMap?: string;
  layoutMap?: string;
  /** These four make the line on manufacturing. */
  profileMap?: string;
  panelMap?: string;
  orderMap?: string;
  impedanceMap?: string;
  simMap?: string;
  /** RF setups and thermal cases. */
  setupsMap?: string;
  emMap?: string;
  /** What stays the project's in a Staged chat. */
  stagedMap?: string;

  // Paragraphs of the standing instructions
  brief?: string;
  sim?: string;
  em?: string;

  // Added to its other paragraphs
  /** What can be done in a folder without a design: a clause that ends in a semicolon. */
  noDesign?: string;
  /** What else a message's context block says. */
  context?: string;
  /** Where panels and order files come from. */
  exports?: string;
  layout?: string;
  /** Ahead of the last sentence on sourcing. */
  sourcing?: string;
  questions?: string;
  replies?: string;
}

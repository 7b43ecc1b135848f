// Draws a Mermaid text. Import it only with `import()`: the renderer is large. Its colours come from the variables that
// patterns.css sets on `.diagram`, so a drawing follows the theme without being drawn again.

import { diagramParseFault } from "@gavrovesk/protocol/brief/status";
import mermaid, { MermaidError, prepare } from "mermaid";

mermaid.initialize({
  securityLevel: "strict",
  linkSchemes: ["https"],
  theme: "base",
  look: "classic",
  fontFamily: getComputedStyle(document.documentElement).getPropertyValue("--sans"),
  themeVariables: { fontSize: "13px" },
  flowchart: { minNodeWidth: 0, wrappingWidth: 160, padding: 10, rankSpacing: 32, nodeSpacing: 24 },
  suppressErrorRendering: true,
});

/** A wide drawing shrinks to this share of its size; then it scrolls, since its words could no longer be read. */
const SMALLEST = 0.7;

let drawings = 0;

/** Fails for a text that does not parse, an unknown kind of diagram, and one that is too large. */
export async function drawDiagram(text: string): Promise<DocumentFragment> {
  const template = document.createElement("template");
  template.innerHTML = (await mermaid.render(`diagram-${++drawings}`, text)).svg;
  // Nothing in a template is fetched yet. The page's policy would refuse a picture from elsewhere too.
  for (const picture of template.content.querySelectorAll("image, img")) {
    if (!(picture.getAttribute("href") ?? picture.getAttribute("src"))?.startsWith("data:")) picture.remove();
  }
  const svg = template.content.querySelector("svg")!;
  // Its nodes may be links, which a picture could not hold.
  svg.setAttribute("role", "group");
  svg.style.minWidth = `${svg.viewBox.baseVal.width * SMALLEST}px`;
  return template.content;
}

/** Why a text does not parse; null when it does. */
export async function diagramFault(text: string): Promise<ReturnType<typeof diagramParseFault> | null> {
  try {
    await prepare(text);
    return null;
  } catch (error) {
    if (error instanceof MermaidError) return diagramParseFault(error);
    throw error;
  }
}

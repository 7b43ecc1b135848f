// The smallest texts that the library's code takes for symbols, footprints, sheets and boards, and a small PDF.

import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { PartSpec } from "@gavrovesk/kicad/part";

export function put(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}

export const fields = (all: Record<string, string>) =>
  Object.entries(all)
    .map(([name, value]) => `(property "${name}" "${value}")`)
    .join(" ");

export const symbol = (name: string, description = "", ...units: number[][]) =>
  `(symbol "${name}" ${fields({ Description: description, Datasheet: "~" })} ${units
    .map(
      (pins, i) => `(symbol "U_${i + 1}_1" ${pins.map((n) => `(pin input line (name "P") (number "${n}"))`).join("")})`,
    )
    .join("")})`;

export const libTable = (kind: "sym" | "fp", rows: Record<string, string>) =>
  `(${kind}_lib_table ${Object.entries(rows)
    .map(([name, file]) => `(lib (name "${name}")(type "Kicad")(uri "\${KIPRJMOD}/${file}"))`)
    .join("")})`;

export const SENSOR: PartSpec = {
  name: "TS100",
  reference: "U",
  datasheet: "https://example.com/ts100.pdf",
  fields: { MPN: "TS100AIDR" },
  pins: [
    { number: "1", name: "VDD", type: "power_in" },
    { number: "2", name: "~{EN}", type: "input" },
    { number: "3", name: "GND", type: "power_in" },
    { number: "4", name: "OUT", type: "output" },
  ],
  footprint: {
    name: "DFN-4_2x2mm_P1mm",
    body: { width: 2, height: 2 },
    pads: [
      { number: "1", at: [-1, -0.5], size: [0.8, 0.4] },
      { number: "2", at: [-1, 0.5], size: [0.8, 0.4] },
      { number: "3", at: [1, 0.5], size: [0.8, 0.4] },
      { number: "4", at: [1, -0.5], size: [0.8, 0.4] },
    ],
  },
};

/** A4 pages of texts, each at its x and y in points from the bottom left. */
export function pdf(title: string, ...pages: [x: number, y: number, text: string][][]): string {
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${5 + 2 * i} 0 R`).join(" ")}] >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    `<< /Title (${title}) >>`,
    ...pages.flatMap((texts, i) => {
      const drawn = texts.map(([x, y, text]) => `BT /F 10 Tf ${x} ${y} Td (${text}) Tj ET`).join("\n");
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595.28 841.89] /Resources << /Font << /F 3 0 R >> >> /Contents ${6 + 2 * i} 0 R >>`,
        `<< /Length ${drawn.length} >>\nstream\n${drawn}\nendstream`,
      ];
    }),
  ];
  let text = "%PDF-1.4\n";
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [i, object] of objects.entries()) {
    table += `${`${text.length}`.padStart(10, "0")} 00000 n \n`;
    text += `${i + 1} 0 obj\n${object}\nendobj\n`;
  }
  return `${text}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R /Info 4 0 R >>\nstartxref\n${text.length}\n%%EOF\n`;
}

/** The pin table is drawn column by column, as many programs do. */
export const DATASHEET = pdf(
  "\\nTS100 sensor\\nRev. B",
  [
    [50, 780, "Pin Configuration"],
    ...[
      ["No.", "1", "2"],
      ["Name", "VDD", "EN"],
      ["Function", "Supply voltage", "Enable, active low"],
    ].flatMap((column, x) => column.map((text, y): [number, number, string] => [50 + 80 * x, 740 - 14 * y, text])),
  ],
  [],
  [[50, 780, "Ordering information: TS100AIDR, supply voltage 3 V, voltage output"]],
);

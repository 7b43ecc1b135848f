// A site that would not give a datasheet, and what an agent is to do then.

export class DatasheetRefused extends Error {
  override name = "DatasheetRefused";
}

export const ASK_FOR_PDF =
  "Don’t try other links for it: ask the person to download the PDF in their browser and give you its path.";

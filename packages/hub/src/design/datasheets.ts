// Keeps datasheets in the hub's home, each PDF once under a hash of its bytes, with the text of its pages and the
// pictures of those that somebody looked at. It knows nothing of projects, and never deletes.

import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { digest, exists, readFile, replaceWith } from "../files.js";
import { giveWay } from "../giveway.js";
import { fetchPdf } from "./datasheets/fetch.js";
import { type DatasheetSection, sectionsOf } from "./datasheets/pages.js";
import { readInWorker, renderInWorker } from "./datasheets/worker.js";

export interface DatasheetInfo {
  /** 16 hexadecimal digits. */
  id: string;
  title: string | null;
  /** 0 when the PDF could not be read. */
  pages: number;
  file: string;
  /** The link or file that it was first kept from. */
  source: string;
  sections: readonly DatasheetSection[];
  /** Whether any page has text that could be read: a scanned one has none. */
  text: boolean;
}

export interface DatasheetIndex extends DatasheetInfo {
  pageText: readonly string[];
  reader?: string;
}

const READER = "pdfjs";
const DPI = 110;
const ID = /^[0-9a-f]{16}$/;

const hasText = (pageText: readonly string[]): boolean => pageText.some((text) => text.trim() !== "");

const sheetOf = ({ pageText: _, reader: __, ...info }: DatasheetIndex): DatasheetInfo => info;

const writeWhole = (file: string, data: string | Buffer) =>
  replaceWith(file, (temporary) => writeFile(temporary, data));

export class DatasheetStore {
  readonly #running = new Map<string, Promise<unknown>>();

  constructor(private readonly folder: string) {}

  /** Keeps the PDF of a link or a file. One that can't be read is kept too, without text. */
  async add(source: string): Promise<DatasheetInfo> {
    const data = await fetchPdf(source);
    const id = (await digest("sha256", data)).slice(0, 16);
    const kept = await this.get(id);
    if (kept) return kept;
    await mkdir(this.folder, { recursive: true });
    await writeWhole(this.#path(id, ".pdf"), data);
    return sheetOf(await this.#read(id, source));
  }

  async index(id: string): Promise<DatasheetIndex | null> {
    if (!ID.test(id)) return null;
    const stored: DatasheetIndex | null = await readFile(this.#path(id, ".json"), "utf8")
      .then(JSON.parse)
      .catch(() => null);
    if (!stored) return null;
    // What an earlier reader could not read, this one may.
    if (!stored.text && stored.reader === undefined) return this.#read(id, stored.source).catch(() => stored);
    // The home may have moved.
    return { ...stored, file: this.#path(id, ".pdf"), text: hasText(stored.pageText) };
  }

  async get(id: string): Promise<DatasheetInfo | null> {
    const index = await this.index(id);
    return index && sheetOf(index);
  }

  /** Null where no datasheet has the id. */
  async pageText(id: string): Promise<readonly string[] | null> {
    return (await this.index(id))?.pageText ?? null;
  }

  /** The path of a page's PNG; null when it can't be drawn. */
  async pageImage(id: string, page: number): Promise<string | null> {
    if (!ID.test(id)) return null;
    const image = this.#path(id, `-p${page}.png`);
    const draw = async () => {
      if (!(await exists(image))) await renderInWorker(this.#path(id, ".pdf"), page, DPI, image);
      return image;
    };
    return this.#once(`page:${image}`, draw).catch(() => null);
  }

  #read(id: string, source: string): Promise<DatasheetIndex> {
    return this.#once(`read:${id}`, async () => {
      const file = this.#path(id, ".pdf");
      const read = await readInWorker(file).catch(() => null);
      const { title = null, pages = 0, text: pageText = [] } = read ?? {};
      const sections = sectionsOf(pageText);
      const index = { id, title, pages, file, source, sections, text: hasText(pageText), pageText, reader: READER };
      // The text of many pages has megabytes.
      await giveWay();
      const json = JSON.stringify(index);
      await giveWay();
      await writeWhole(this.#path(id, ".json"), json);
      return index;
    });
  }

  #path(id: string, ending: string): string {
    return join(this.folder, id + ending);
  }

  /** Callers that come while the job runs share it. */
  #once<T>(key: string, job: () => Promise<T>): Promise<T> {
    if (!this.#running.has(key))
      this.#running.set(
        key,
        job().finally(() => this.#running.delete(key)),
      );
    return this.#running.get(key) as Promise<T>;
  }
}

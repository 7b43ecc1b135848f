// Projects and folders.

import type { Design } from "../kicad/reports.js";
import type { Empty } from "./empty.js";

export interface ProjectMethods {
  /** `designs`: how many KiCad designs the folder holds. */
  "project.add": { params: { root: string }; result: { projectId: string; designs: number } };
  /** The dialog begins where the project `beside` lies. Null when the person cancelled it. */
  "project.pick": {
    params: { beside?: string | null };
    result: { projectId: string; root: string; designs: number } | null;
  };
  /**
   * The schematic files and the pages are those of the first design; a file that is used
   * several times has as many pages. `unused` are the files that merely lie in its folder,
   * `unread` those that KiCad's command-line tool leaves out (`unreadText`). `loose` are the
   * files of a folder without any design (`looseText`), `oldBoard` and `oldSheets` are the
   * first design's (`oldFilesText`), and so are the text `variables`.
   */
  "project.designs": {
    params: { projectId: string };
    result: {
      designs: Design[];
      schematics: string[];
      unused: string[];
      unread: string[];
      sheets: number;
      pages: SheetPage[];
      loose: string[];
      oldBoard: string | null;
      oldSheets: string[];
      variables: [name: string, value: string][];
    };
  };
  "project.recent": { params: Empty; result: { kicad: RecentProject[] } };
  "project.remove": { params: { projectId: string }; result: null };
  /** Without a path: where the project `beside` lies, if that can be listed. */
  "fs.folders": { params: { path?: string | null; beside?: string | null }; result: FolderListing };
}

export interface SheetPage {
  file: string;
  /** "/" for the root, else the names from there down: "/Power/". */
  path: string;
  /** The uuids from the root down, by which a symbol tells its uses apart. */
  uuidPath: string;
  number: string;
}

export interface FolderEntry {
  name: string;
  path: string;
  /** Whether it holds a KiCad project. */
  project: boolean;
}

export interface FolderListing {
  path: string;
  /** The folder above; null for the home itself. */
  parent: string | null;
  project: boolean;
  folders: FolderEntry[];
}

export interface RecentProject {
  name: string;
  /** The project file, as KiCad wrote it down. */
  pro: string;
  root: string;
}

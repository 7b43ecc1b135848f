// The design stage's bar: which sheet and version shows, whether KiCad holds it, and the drawer's buttons.

import { behindInKicad } from "@gavrovesk/protocol/documents";
import { sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { joined } from "@gavrovesk/protocol/text";
import type { SheetPage } from "@gavrovesk/protocol/wire/projects";
import { type ReactNode, useMemo } from "react";
import type { DesignVersion } from "../../history/entries.js";
import { Icon, Select, StageBar, ToolButton } from "../../kit.js";
import type { DesignViewState } from "../../lib/view-state.js";
import type { DesignInfo, DesignStageProps } from "../inputs.js";
import { rowView, versionLabel } from "./versions.js";

/**
 * Stage holds the view and works out what shows. The bar reads it from these props and hands each
 * choice back through `change` or the stage's own callbacks.
 */
interface DesignBarProps {
  stage: DesignStageProps;
  file: string;
  /** The one that shows; a board has none. */
  page: SheetPage | undefined;
  /** Absent for the files on disk. */
  version: DesignVersion | undefined;
  /** What the version's picture leaves out. */
  lacks: string | null;
  change(patch: Partial<DesignViewState>): void;
  /** The drawer's buttons. */
  children: ReactNode;
}

/**
 * A file that KiCad holds in an older state outranks the plain "In KiCad" badge, as a save there
 * would undo the change. After it comes either the badge of the chosen version, which leads back
 * to the files on disk, or the one for those files.
 */
export function DesignBar({ stage, file, page, version, lacks, change, children }: DesignBarProps) {
  const { kind, project, threads, info, openInKicad, kicadLive, followKicad, onFollowKicad } = stage;
  // Also false while there is no live KiCad, since undefined equals no path.
  const linked = kicadLive?.board === file;
  // KiCad's schematic editor saves all sheets at once.
  const own = kind === "sch" ? info.schematics : [file];
  const changed = useMemo(() => behindInKicad(project, threads), [project, threads]);
  // Both must hold: the file changed after KiCad read it, and it is open there. On the schematic
  // stage a sheet that is not shown counts too: with A on screen and B behind, the warning appears
  // and names B.
  const behind = own.filter((path) => changed.includes(path) && openInKicad.includes(path));
  const sheets = sheetOptions(info);
  const end = (
    <>
      {behind.length > 0 ? (
        <span
          className="badge error"
          title={`KiCad still has as it was before a change, and its next save would take that back: ${behind.join(", ")}. Close it there without saving, then open it again`}
        >
          Don’t save in KiCad
        </span>
      ) : (
        openInKicad.includes(file) && (
          <span
            className={linked ? "badge" : "badge warn"}
            title={
              linked
                ? "Linked: KiCad reloads the board after each change"
                : "Changes wait until it is closed in KiCad; KiCad overwrites files when it saves"
            }
          >
            In KiCad
          </span>
        )
      )}
      {version ? (
        <button
          type="button"
          className="badge accent shown-version"
          title={joined([lacks, "Show your files"], "\n")}
          onClick={() => change(rowView(stage.view, null))}
        >
          <span className="cut">{versionLabel(version)}</span>
          <Icon c="close" size={12} />
        </button>
      ) : (
        <span className="badge own-files" title={`Live: ${project.root}/${file}`}>
          <span className="dot ok" />
          Your files
        </span>
      )}
      {children}
      {kicadLive?.board && (
        <ToolButton
          c="follow"
          on={followKicad}
          title={`${followKicad ? "Following" : "Follow"} KiCad ${kicadLive.version}`}
          onClick={() => onFollowKicad(!followKicad)}
        />
      )}
    </>
  );
  // The sheet list needs a schematic with at least two options. Its value is the page's path where
  // the sheet has several uses; otherwise no option has that path, and the file is the value.
  return (
    <StageBar
      title={kind === "sch" ? "Schematic" : "Layout"}
      end={end}
      primary={
        kind === "sch" &&
        sheets.length > 1 && (
          <Select
            quiet
            label="Sheet"
            value={sheets.find(({ value }) => value === page?.path)?.value ?? file}
            options={sheets}
            onChange={(value) => {
              // A value is either a page's path or a file, and the lookup tells which. A page sets
              // its file as well as itself. A file sets the sheet alone; Stage then takes that
              // file's first page unless the kept page belongs to it.
              const page = info.pages.find(({ path }) => path === value);
              change(page ? { sheet: page.file, page: value } : { sheet: value });
            }}
          />
        )
      }
    />
  );
}

/** The files; of one that is used several times its pages, each by its path, which no file is called. */
function sheetOptions({ schematics, unused, pages }: DesignInfo) {
  // Labels go by position, so `i` below must stay the index in `schematics`.
  const labels = sheetLabels(schematics);
  return schematics.flatMap((file, i) => {
    const uses = pages.filter((page) => page.file === file);
    // Tested before the number of uses, or an unused file would get a bare label from the next
    // line.
    if (unused.includes(file)) return { value: file, label: `${labels[i]} · not in the design` };
    if (uses.length < 2) return { value: file, label: labels[i]! };
    // Cuts one character at each end, the slashes of a path: `/Power/` reads `Power`.
    return uses.map(({ path }) => ({ value: path, label: `${labels[i]} · ${path.slice(1, -1)}` }));
  });
}

// The glyph and the word of every stage and action. A button that shows only the glyph is named by the word.

import { Activity, AppWindow, Archive, ArrowDown, ArrowUp, Axis3d, Bookmark, Bot, Box, Check, ChevronDown, ChevronRight, Circle, CircleCheck, CircleDot, CircleX, CircuitBoard, ClipboardCheck, Code, Copy, Cpu, Crosshair, Download, Ellipsis, ExternalLink, Eye, EyeOff, Factory, FileText, FolderOpen, FolderSearch, GitCompareArrows, GitFork, Globe, Hammer, History, Info, Layers, ListChecks, LogOut, Maximize, Megaphone, MessageSquare, MessagesSquare, MousePointer2, Network, NotebookText, Omega, PackagePlus, PanelRightClose, Pencil, Play, Plus, RadioTower, RefreshCw, RotateCcw, RotateCw, Rows3, Save, ScanEye, Search, Settings, Share, Sparkle, Square, SquarePen, SquareTerminal, Thermometer, Trash2, TriangleAlert, Undo2, Waypoints, Workflow, Wrench, X, ZoomIn, ZoomOut, type LucideIcon } from "lucide-react";

/**
 * `satisfies` checks that each entry has both a glyph and a word, while `as const` keeps the keys
 * literal, so that `IconKey` is the union of exactly these names. With a plain `Record<string, …>`
 * annotation it would widen to `string`, and a mistyped key would pass. Two keys may share a
 * glyph, as `add` and `new` do with `Plus`: the key tells the actions apart, not the picture.
 */
export const ICONS = {
  brief: { icon: NotebookText, label: "Brief" },
  parts: { icon: Cpu, label: "Parts" },
  nets: { icon: Waypoints, label: "Nets" },
  schematic: { icon: Workflow, label: "Schematic" },
  simulate: { icon: Activity, label: "Simulate" },
  layout: { icon: CircuitBoard, label: "Layout" },
  review: { icon: ClipboardCheck, label: "Review" },
  fab: { icon: Factory, label: "Fab" },
  enclosure: { icon: Box, label: "Enclosure" },
  add: { icon: Plus, label: "Add" },
  new: { icon: Plus, label: "New" },
  edit: { icon: Pencil, label: "Edit" },
  remove: { icon: Trash2, label: "Remove" },
  more: { icon: Ellipsis, label: "More" },
  close: { icon: X, label: "Close" },
  run: { icon: Play, label: "Run" },
  stop: { icon: Square, label: "Stop" },
  apply: { icon: Check, label: "Apply" },
  undo: { icon: Undo2, label: "Undo" },
  build: { icon: Hammer, label: "Build" },
  save: { icon: Save, label: "Save" },
  refresh: { icon: RefreshCw, label: "Refresh" },
  install: { icon: PackagePlus, label: "Install" },
  download: { icon: Download, label: "Download" },
  copy: { icon: Copy, label: "Copy" },
  export: { icon: Share, label: "Export" },
  find: { icon: Search, label: "Find" },
  agent: { icon: Sparkle, label: "Ask agent" },
  newChat: { icon: SquarePen, label: "New chat" },
  chats: { icon: MessagesSquare, label: "Chats" },
  send: { icon: ArrowUp, label: "Send" },
  comment: { icon: MessageSquare, label: "Comment" },
  follow: { icon: MousePointer2, label: "Follow" },
  kicad: { icon: AppWindow, label: "Open in KiCad" },
  showInKicad: { icon: ScanEye, label: "Show in KiCad" },
  locate: { icon: Crosshair, label: "Locate" },
  web: { icon: ExternalLink, label: "Open" },
  reveal: { icon: FolderSearch, label: "Show in folder" },
  openFolder: { icon: FolderOpen, label: "Open folder" },
  info: { icon: Info, label: "Project" },
  settings: { icon: Settings, label: "Settings" },
  feedback: { icon: Megaphone, label: "Feedback" },
  signOut: { icon: LogOut, label: "Sign out" },
  history: { icon: History, label: "History" },
  earlier: { icon: Archive, label: "Earlier boards" },
  restore: { icon: RotateCcw, label: "Restore" },
  checkpoint: { icon: Bookmark, label: "Name version" },
  fork: { icon: GitFork, label: "New revision" },
  compare: { icon: GitCompareArrows, label: "Compare" },
  layers: { icon: Layers, label: "Layers" },
  rf: { icon: RadioTower, label: "RF" },
  impedance: { icon: Omega, label: "Impedance" },
  stackup: { icon: Rows3, label: "Stackup" },
  heat: { icon: Thermometer, label: "Heat" },
  // Named after the state of the thing, labelled with what its button does.
  shown: { icon: Eye, label: "Hide" },
  hidden: { icon: EyeOff, label: "Show" },
  zoomIn: { icon: ZoomIn, label: "Zoom in" },
  zoomOut: { icon: ZoomOut, label: "Zoom out" },
  fit: { icon: Maximize, label: "Fit" },
  rotate: { icon: RotateCw, label: "Rotate 90°" },
  snap: { icon: Axis3d, label: "Snap view" },
} as const satisfies Record<string, { icon: LucideIcon; label: string }>;

/** Glyphs that name no action: verdicts, folds, to-dos and the verbs of tool calls. */
const MARKS = {
  error: CircleX,
  warning: TriangleAlert,
  ok: Check,
  notDone: X,
  chevron: ChevronRight,
  dropDown: ChevronDown,
  fold: PanelRightClose,
  latest: ArrowDown,
  diagram: Network,
  source: Code,
  todoDone: CircleCheck,
  todoActive: CircleDot,
  todoPending: Circle,
  verbEdit: Pencil,
  verbTodo: ListChecks,
  verbSearch: Search,
  verbRead: FileText,
  verbCommand: SquareTerminal,
  verbWeb: Globe,
  verbAgent: Bot,
  verbTool: Wrench,
} as const;

/**
 * The keys that come with a word. Code that needs `ICONS[key].label` must ask for this type, since
 * the entries of `MARKS` are bare glyphs without one.
 */
export type IconKey = keyof typeof ICONS;
/**
 * Whatever `Icon` can draw. It follows both tables by itself: a new entry in either is accepted at
 * once, and a removed one breaks the build where its key is still written out.
 */
export type GlyphKey = IconKey | keyof typeof MARKS;

export function Icon({ c, size = 13, className }: { c: GlyphKey; size?: number; className?: string }) {
  const Glyph = c in ICONS ? ICONS[c as IconKey].icon : MARKS[c as keyof typeof MARKS];
  // Hidden from screen readers, so a button that holds nothing else needs a name of its own, such
  // as an `aria-label`.
  return <Glyph size={size} className={className} aria-hidden />;
}

/**
 * Takes any string: only "error" and "warning" are told apart, by exact match, and every other
 * value, the empty string included, falls through to the info mark.
 */
export function SeverityIcon({ s }: { s: string }) {
  if (s === "error") return <Icon c="error" size={14} className="error" />;
  // The class is "warn" although the glyph's key is "warning"; the two names are separate and must
  // not be swapped.
  if (s === "warning") return <Icon c="warning" size={14} className="warn" />;
  // This glyph comes from `ICONS`, where its word is "Project". Only the picture is used here, but
  // another glyph for that entry would change this mark too.
  return <Icon c="info" size={14} className="info" />;
}

/** The mark of a button that folds: it turns while the button is `aria-expanded`. */
export function Chevron() {
  // Takes no prop for open or closed: that state stays with the button around it, as in
  // `Collapsed`, which sets `aria-expanded` from its own `open`.
  return <Icon c="chevron" size={12} className="chevron" />;
}

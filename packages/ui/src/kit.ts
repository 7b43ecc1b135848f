// The controls that every screen is made of. Their styles, and the classes that need no component, are in kit/kit.css.

export { AppIconPicker, hasAppIcons, useAppIcon } from "./kit/appicon.js";
export { useAttempt, useFailure } from "./kit/attempt.js";
export { Breakable } from "./kit/Breakable.js";
export {
  AgentButton,
  ConfirmButton,
  editorKeys,
  IconButton,
  keyActivate,
  StopButton,
  ToolButton,
} from "./kit/buttons.js";
export { CardLine } from "./kit/CardLine.js";
export {
  BriefChip,
  chipFor,
  type Design,
  DesignContext,
  NetChip,
  RefChip,
  RefChips,
  statusWord,
  useDesign,
} from "./kit/chips.js";
export { groupOptions, moveFocus, Segmented, type SegmentedOption, Select, type SelectOption } from "./kit/choices.js";
export { classes } from "./kit/classes.js";
export { Dialog } from "./kit/Dialog.js";
export { DRAG_TYPE, type DragPayload, dragProps, readDrop } from "./kit/drag.js";
export { FingerprintReveal } from "./kit/FingerprintReveal.js";
export {
  CheckField,
  Collapsed,
  Field,
  SearchField,
  SelectField,
  TextField,
  type TextFieldProps,
  takeFocus,
} from "./kit/fields.js";
export { useGrowingList } from "./kit/growing.js";
export {
  useActions,
  useCopied,
  useEnded,
  useHours,
  useKeyedState,
  useNow,
  useOnChange,
  useSettled,
  useStable,
  useSteadyJob,
  useStoredSize,
  useStoredSwitch,
} from "./kit/hooks.js";
export { Chevron, type GlyphKey, ICONS, Icon, type IconKey, SeverityIcon } from "./kit/icons.js";
export { KeptFocus } from "./kit/KeptFocus.js";
export { useLayerLabel } from "./kit/layers.js";
export { lazyView } from "./kit/lazy.js";
export { Meter } from "./kit/Meter.js";
export { type Kind, Menu, type MenuItem, MoreMenu, NewMenu, Popover } from "./kit/menus.js";
export {
  Boundary,
  ErrorNotice,
  Loading,
  Notice,
  ReloadButton,
  Spinner,
  type Tone,
  UnsentContext,
  useLeaveQuestion,
} from "./kit/notices.js";
export { RowControls, useRowStop } from "./kit/rows.js";
export { Splitter } from "./kit/Splitter.js";
export {
  CanvasCorner,
  DrawerContext,
  DrawerOffer,
  DrawerOfferContext,
  type DrawerTab,
  EmptyState,
  SideDrawer,
  StageBar,
  ZoomButtons,
} from "./kit/stage.js";
export { Tooltips } from "./kit/Tooltips.js";
export { WebLink, webAddress } from "./kit/WebLink.js";

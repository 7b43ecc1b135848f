// What a person has in hand, which outlives the views that show it.

export { type About, Desk } from "./desk/desk.js";
export {
  CommitTextField,
  FieldScope,
  FieldView,
  NumberField,
  type NumberFieldProps,
  useAddition,
  useFieldTyped,
  useRemovals,
} from "./desk/fields.js";
export {
  DeskContext,
  type DeskContextValue,
  StageContext,
  type Typed,
  useDesk,
  useKept,
  useKeptOn,
  useOwned,
  useRequest,
  useRequester,
  useShown,
  useTyped,
  useWaiting,
  useWork,
  type Work,
} from "./desk/hooks.js";
export { watchPresses } from "./desk/press.js";
export type { CameraTarget, RequestKind, Requests } from "./desk/requests.js";

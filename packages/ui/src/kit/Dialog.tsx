import { Dialog as BaseDialog } from "@base-ui/react/dialog";
import { type CSSProperties, type ReactNode, useRef } from "react";
import { IconButton } from "./buttons.js";
import { classes } from "./classes.js";

export interface DialogProps {
  title: ReactNode;
  /** Its name, where that is not the title. */
  label?: string;
  /** More of the head, between the title and the close button. */
  head?: ReactNode;
  /** Without it there is no close button, and neither Escape nor a click beside the dialog closes it. */
  onClose?(): void;
  /** Work is under way that closing would hide: the dialog stays. */
  busy?: boolean;
  alert?: boolean;
  width?: number;
  className?: string;
  /** Usually a `.stack` and a `<footer>`. */
  children: ReactNode;
}

/**
 * A modal dialog, open while it is mounted. The focus goes to the element marked `data-autofocus`, else to the dialog
 * itself, and back to the opener at the end.
 */
export function Dialog({ title, label, head, onClose, busy, alert, width, className, children }: DialogProps) {
  const popup = useRef<HTMLDivElement>(null);
  return (
    <BaseDialog.Root open onOpenChange={() => busy || onClose?.()}>
      <BaseDialog.Portal>
        <BaseDialog.Backdrop className="backdrop" forceRender />
        <BaseDialog.Popup
          ref={popup}
          className={classes("dialog", className)}
          role={alert ? "alertdialog" : "dialog"}
          aria-label={label}
          style={width ? ({ "--width": `${width}px` } as CSSProperties) : undefined}
          initialFocus={() => popup.current?.querySelector<HTMLElement>("[data-autofocus]") ?? popup.current}
        >
          <header>
            {label ? (
              <h2 className="heading cut">{title}</h2>
            ) : (
              <BaseDialog.Title className="heading cut">{title}</BaseDialog.Title>
            )}
            {head}
            {onClose && <IconButton c="close" disabled={busy} onClick={() => onClose()} />}
          </header>
          {children}
        </BaseDialog.Popup>
      </BaseDialog.Portal>
    </BaseDialog.Root>
  );
}

// What opens below a button: menus and popovers. A press outside or Escape closes them.

import { Menu as BaseMenu } from "@base-ui/react/menu";
import { Popover as BasePopover } from "@base-ui/react/popover";
import { type ReactElement, type ReactNode, useState } from "react";
import { IconButton } from "./buttons.js";
import { type GlyphKey, ICONS, Icon } from "./icons.js";

export interface MenuItem {
  /** Unique in its menu. */
  label: string;
  c?: GlyphKey;
  danger?: boolean;
  disabled?: boolean;
  title?: string;
  /** Given, the item is a checkbox in that state. */
  checked?: boolean;
  run(): void;
}

export interface MenuProps {
  items: readonly MenuItem[];
  /** Aligns the menu with the button's left edge instead of its right. */
  left?: boolean;
  /** It also closes when the mouse leaves it. */
  fleeting?: boolean;
  /** The button that opens it. */
  children: ReactElement;
}

export function Menu({ items, left, fleeting, children }: MenuProps) {
  const [open, setOpen] = useState(false);
  return (
    <BaseMenu.Root open={open} onOpenChange={setOpen} modal={false}>
      <BaseMenu.Trigger render={children} onClick={stopHere} />
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="positioner" align={left ? "start" : "end"} sideOffset={4}>
          <BaseMenu.Popup className="menu" onClick={stopHere} onMouseLeave={() => fleeting && setOpen(false)}>
            {items.map(({ label, c, danger, disabled, title, checked, run }) => (
              <BaseMenu.Item
                {...(checked !== undefined && { role: "menuitemcheckbox", "aria-checked": checked })}
                key={label}
                className={danger ? "danger" : undefined}
                disabled={disabled}
                title={title}
                onClick={() => {
                  setOpen(false);
                  run();
                }}
              >
                {c && <Icon c={c} />}
                {label}
                {checked && <Icon c="ok" className="end" />}
              </BaseMenu.Item>
            ))}
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}

export function MoreMenu({
  label,
  sm = true,
  ...menu
}: Omit<MenuProps, "children"> & { label?: string; sm?: boolean }) {
  return (
    <Menu {...menu}>
      <IconButton c="more" label={label} sm={sm} />
    </Menu>
  );
}

export interface Kind {
  id: string;
  label: string;
}

export interface KindButtonProps {
  kinds?: readonly Kind[];
  disabled?: boolean;
  onNew(kind?: string): void;
}

export function NewMenu({ primary, ...props }: KindButtonProps & { primary?: boolean }) {
  return (
    <KindButton {...props} className={primary ? "button primary" : "button"}>
      <Icon c="new" />
      {ICONS.new.label}
    </KindButton>
  );
}

/** A button that asks for the kind only where there are several. */
export function KindButton(props: KindButtonProps & { className: string; title?: string; children: ReactNode }) {
  const { kinds = [], onNew, children, ...button } = props;
  if (kinds.length <= 1) {
    return (
      <button type="button" {...button} onClick={() => onNew(kinds[0]?.id)}>
        {children}
      </button>
    );
  }
  return (
    <Menu left items={kinds.map(({ id, label }) => ({ label, run: () => onNew(id) }))}>
      <button type="button" {...button}>
        {children}
        <Icon c="dropDown" size={12} />
      </button>
    </Menu>
  );
}

export interface PopoverProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  /** The button that opens it. */
  trigger: ReactElement;
  label: string;
  left?: boolean;
  children: ReactNode;
}

/** A small form or list below its button. */
export function Popover({ open, onOpenChange, trigger, label, left, children }: PopoverProps) {
  return (
    <BasePopover.Root open={open} onOpenChange={(open) => onOpenChange(open)}>
      <BasePopover.Trigger render={trigger} onClick={stopHere} />
      <BasePopover.Portal>
        <BasePopover.Positioner className="positioner" align={left ? "start" : "end"} sideOffset={4}>
          <BasePopover.Popup className="popover stack" aria-label={label} onClick={stopHere}>
            {children}
          </BasePopover.Popup>
        </BasePopover.Positioner>
      </BasePopover.Portal>
    </BasePopover.Root>
  );
}

/** React's events bubble through portals: without this, a click in the menu would also click the row it belongs to. */
function stopHere(event: { stopPropagation(): void }): void {
  event.stopPropagation();
}

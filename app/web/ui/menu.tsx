/*
 * Wraps Radix's dropdown and context menus so that one set of item components works in both. The
 * items take their Radix parts from the `Kind` context, which defaults to the dropdown parts, and
 * `ContextMenu` replaces them for its own items. This matters because Radix parts only work inside
 * a root of their own menu type. `Menu` also records its trigger in the focus history on opening,
 * before it tells the caller.
 */
import { DropdownMenu as AtControl, ContextMenu as AtPointer } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, useContext, useRef } from "react";
import { noteFocus } from "./focus-restoration.ts";
import { Check, ChevronRight } from "./icons.ts";
import { keyLabel } from "./keys.ts";
import { Kbd } from "./status.tsx";

// Radix components of the current menu type. Dropdown and context menus share the same item components.
const Kind = createContext(AtControl as Pick<typeof AtControl, keyof typeof AtControl & keyof typeof AtPointer>);

/** Dropdown menu. `trigger` is the button that opens it, and the children are its items. */
export function Menu({
  trigger,
  align = "start",
  side,
  open,
  onOpenChange,
  onCloseAutoFocus,
  className = "",
  children,
}: {
  /**
   * Radix merges its props and ref into this element, so it must be a single element that passes
   * both on to a button.
   */
  trigger: ReactNode;
  align?: "start" | "center" | "end";
  side?: "top" | "right" | "bottom" | "left";
  /**
   * Leave this undefined to let Radix keep the state. Once it is set, the menu opens and closes
   * only if the caller updates it from `onOpenChange`.
   */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Call `preventDefault` if the selected item has moved the focus. Otherwise the focus returns to the trigger. */
  onCloseAutoFocus?: (event: Event) => void;
  className?: string;
  children: ReactNode;
}) {
  const control = useRef<HTMLButtonElement>(null);
  // Radix calls this when it wants to change the state, for example after a click on the trigger
  // or the Escape key, but not when the caller changes `open`.
  function follow(isOpen: boolean) {
    // A dialog that a menu item opens returns the focus to the trigger.
    if (isOpen && control.current) noteFocus(control.current);
    onOpenChange?.(isOpen);
  }
  // With `modal` off, the rest of the page stays scrollable and clickable while the menu is open.
  return (
    <AtControl.Root open={open} onOpenChange={follow} modal={false}>
      <AtControl.Trigger ref={control} asChild>
        {trigger}
      </AtControl.Trigger>
      <AtControl.Portal>
        <AtControl.Content
          className={`ui-menu ${className}`}
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          {children}
        </AtControl.Content>
      </AtControl.Portal>
    </AtControl.Root>
  );
}

/** Context menu on right-click. Offer the same items from a button as well: not every device has a right-click. */
export function ContextMenu({ label, items, children }: { label?: string; items: ReactNode; children: ReactNode }) {
  // Only `items` gets the context menu parts. `children`, the area to right-click, lies outside
  // the provider and keeps the surrounding ones. The cast is needed because the context is typed
  // with the dropdown's parts.
  return (
    <AtPointer.Root modal={false}>
      <AtPointer.Trigger asChild>{children}</AtPointer.Trigger>
      <AtPointer.Portal>
        <AtPointer.Content className="ui-menu" collisionPadding={8} aria-label={label}>
          <Kind value={AtPointer as unknown as typeof AtControl}>{items}</Kind>
        </AtPointer.Content>
      </AtPointer.Portal>
    </AtPointer.Root>
  );
}

type ItemProps = Omit<ComponentProps<typeof AtControl.Item>, "children"> & {
  icon?: ReactNode;
  shortcut?: string;
  danger?: boolean;
  children: ReactNode;
};

/**
 * With `asChild`, the child itself becomes the menu item, for example a link. Radix then accepts
 * only one child element, so `icon` and `shortcut` aren't rendered.
 */
export function MenuItem({ icon, shortcut, danger, children, className = "", asChild, ...props }: ItemProps) {
  const { Item } = useContext(Kind);
  // Spread after `props`, so the base class stays in place. An empty string sets the `data-danger`
  // attribute, and undefined leaves it out.
  const look = { className: `ui-menu-item ${className}`, "data-danger": danger ? "" : undefined };
  if (asChild) {
    return (
      <Item {...props} {...look} asChild>
        {children}
      </Item>
    );
  }
  return (
    <Item {...props} {...look}>
      {icon}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {shortcut && <Kbd>{keyLabel(shortcut)}</Kbd>}
    </Item>
  );
}

/** Items of which one is selected, such as a sort order. */
export function MenuRadioGroup<Value extends string>({
  value,
  options,
  onChange,
}: {
  value: Value;
  /**
   * Each `value` also serves as the React key and must be unique. If none equals the group's
   * `value`, no item has a check mark.
   */
  options: readonly { value: Value; icon?: ReactNode; label: ReactNode; description?: ReactNode; disabled?: boolean }[];
  onChange: (value: Value) => void;
}) {
  const { RadioGroup, RadioItem, ItemIndicator } = useContext(Kind);
  // Radix reports a plain string. The cast holds because the items get their values from
  // `options`.
  return (
    <RadioGroup value={value} onValueChange={(next) => onChange(next as Value)}>
      {options.map((option) => (
        <RadioItem key={option.value} value={option.value} disabled={option.disabled} className="ui-menu-item">
          {option.icon}
          <span className="min-w-0 flex-1">
            <span className="block truncate">{option.label}</span>
            {option.description && <span className="block text-small text-ink-soft">{option.description}</span>}
          </span>
          <span className="ui-menu-mark">
            <ItemIndicator>
              <Check />
            </ItemIndicator>
          </span>
        </RadioItem>
      ))}
    </RadioGroup>
  );
}

/**
 * Radix opens and closes the submenu itself. React context passes through the portal, so the
 * nested items use the same menu type as their parent.
 */
export function MenuSub({ icon, label, children }: { icon?: ReactNode; label: ReactNode; children: ReactNode }) {
  const { Sub, SubTrigger, SubContent, Portal } = useContext(Kind);
  return (
    <Sub>
      <SubTrigger className="ui-menu-item">
        {icon}
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <ChevronRight />
      </SubTrigger>
      <Portal>
        <SubContent className="ui-menu" sideOffset={6} collisionPadding={8}>
          {children}
        </SubContent>
      </Portal>
    </Sub>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  const { Label } = useContext(Kind);
  return <Label className="ui-section-label">{children}</Label>;
}

export function MenuSeparator() {
  const { Separator } = useContext(Kind);
  return <Separator className="ui-menu-rule" />;
}

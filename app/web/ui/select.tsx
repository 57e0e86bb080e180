/*
 * Wraps the Radix select so that callers work with typed options instead of plain strings. The
 * caller owns the value: a choice goes out through `onChange`, and the trigger shows it once it
 * comes back as `value`. The list is rendered in a portal, outside the parent's DOM, and is at
 * least as wide as the trigger.
 */
import { Select as Primitive } from "radix-ui";
import type { Option } from "./choices.tsx";
import { useField } from "./field.tsx";
import { Check, ChevronDown } from "./icons.ts";

/** Dropdown for choosing one of many options. Outside a `Field` it needs an `aria-label`. */
export function Select<Value extends string>({
  value,
  options,
  onChange,
  placeholder = "Choose…",
  disabled,
  className = "",
  id,
  "aria-label": label,
}: {
  /**
   * With null, nothing is chosen and the trigger shows `placeholder`.
   */
  value: Value | null;
  /**
   * Options with the same `group` are collected under one heading even if they aren't adjacent;
   * groups appear in the order of their first option.
   */
  options: readonly Option<Value>[];
  onChange: (value: Value) => void;
  placeholder?: string;
  disabled?: boolean;
  className?: string;
  /** Id for an external label. */
  id?: string;
  "aria-label"?: string;
}) {
  // The cast of `next` holds because the items take their values from `options`. On the trigger,
  // `id` is spread after the props from `useField`, so a given id wins.
  return (
    <Primitive.Root value={value ?? ""} onValueChange={(next) => onChange(next as Value)} disabled={disabled}>
      <Primitive.Trigger {...useField()} {...(id && { id })} aria-label={label} className={`ui-input ui-select ${className}`}>
        <Primitive.Value placeholder={placeholder} />
        <ChevronDown />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          className="ui-menu min-w-(--radix-select-trigger-width)"
          position="popper"
          sideOffset={4}
          collisionPadding={8}
        >
          <Primitive.Viewport>
            {[...Map.groupBy(options, ({ group }) => group)].map(([group, members], at) => (
              <Primitive.Group key={group ?? ""}>
                {at > 0 && <Primitive.Separator className="ui-menu-rule" />}
                {group && <Primitive.Label className="ui-section-label">{group}</Primitive.Label>}
                {members.map((option) => (
                  <Primitive.Item key={option.value} value={option.value} disabled={option.disabled} className="ui-menu-item">
                    {option.icon}
                    <span className="min-w-0 flex-1">
                      <Primitive.ItemText>{option.label}</Primitive.ItemText>
                      {option.description && <span className="block text-small text-ink-soft">{option.description}</span>}
                    </span>
                    <span className="ui-menu-mark">
                      <Primitive.ItemIndicator>
                        <Check />
                      </Primitive.ItemIndicator>
                    </span>
                  </Primitive.Item>
                ))}
              </Primitive.Group>
            ))}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

import { type ComponentProps, type ReactNode, useId } from "react";
import { LayoutGrid, List } from "./icons.ts";

type ToggleProps = Omit<ComponentProps<"input">, "type" | "onChange" | "role"> & {
  onCheckedChange?: (checked: boolean) => void;
  /** Without a label, the control needs an `aria-label`. */
  label?: ReactNode;
  description?: ReactNode;
};

function Toggle({ label, description, onCheckedChange, className = "", ...props }: ToggleProps & { role?: "switch" }) {
  const said = useId();
  return (
    <label className={`ui-choice ${className}`}>
      <input
        {...props}
        type="checkbox"
        aria-describedby={description ? said : props["aria-describedby"]}
        onChange={(event) => onCheckedChange?.(event.currentTarget.checked)}
      />
      {label && (
        <span className="min-w-0">
          {label}
          {description && (
            <span id={said} className="block text-small text-ink-soft">
              {description}
            </span>
          )}
        </span>
      )}
    </label>
  );
}

/** For a choice that takes effect when a form is submitted. */
export const Checkbox = (props: ToggleProps) => <Toggle {...props} />;

/** For a choice that takes effect immediately. */
export const Switch = (props: ToggleProps) => <Toggle {...props} role="switch" />;

export type Option<Value extends string> = {
  value: Value;
  label: ReactNode;
  description?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
  /** In a `Select`: heading for this option and the adjacent options with the same group. */
  group?: string;
  /** Accessible name, if `label` is only an icon. */
  name?: string;
};
type OneOf<Value extends string> = {
  /** Accessible name of the whole control. */
  label: string;
  value: Value | null;
  options: readonly Option<Value>[];
  onChange: (value: Value) => void;
  disabled?: boolean;
  className?: string;
};

/** Choice between a few options that have descriptions. */
export function RadioGroup<Value extends string>({ label, value, options, onChange, disabled, className = "" }: OneOf<Value>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={`grid gap-2.5 ${className}`}>
      {options.map((option) => (
        <label key={option.value} className="ui-choice">
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
          />
          <span className="min-w-0">
            {option.label}
            {option.description && <span className="block text-small text-ink-soft">{option.description}</span>}
          </span>
        </label>
      ))}
    </div>
  );
}

/** Choice between two to four short options, all visible. Takes effect immediately. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled,
  className = "",
}: OneOf<Value>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={`ui-segments ${className}`}>
      {options.map((option) => (
        <label key={option.value} title={option.name}>
          <input
            type="radio"
            name={name}
            aria-label={option.name}
            checked={option.value === value}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.icon}
          {option.label}
        </label>
      ))}
    </div>
  );
}

/** Switches a collection between list and grid view. */
export function ViewToggle({ view, onChange }: { view: "list" | "grid"; onChange: (view: "list" | "grid") => void }) {
  return (
    <div className="inline-flex h-8 rounded-control border border-line">
      {(["list", "grid"] as const).map((item) => (
        <button
          key={item}
          type="button"
          className="ui-button h-full"
          data-variant="quiet"
          data-square=""
          aria-label={item === "list" ? "List view" : "Grid view"}
          aria-pressed={item === view}
          onClick={() => onChange(item)}
        >
          {item === "list" ? <List /> : <LayoutGrid />}
        </button>
      ))}
    </div>
  );
}

import { type ComponentProps, createContext, type ReactNode, useContext, useId, useState } from "react";
import { Eye, EyeOff, Search } from "./icons.ts";

type FieldIds = { id: string; "aria-describedby"?: string; "aria-invalid"?: true };
const FieldContext = createContext<FieldIds | null>(null);
/** Returns the ids that connect a control to the label, hint and error of the surrounding `Field`. Null outside a `Field`. */
export const useField = (): FieldIds | null => useContext(FieldContext);

/** Form field: label, control, hint and error message. */
export function Field({
  label,
  hint,
  error,
  aside,
  id: given,
  children,
}: {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  /** Content at the end of the label's line, such as "Forgot password?". */
  aside?: ReactNode;
  /** Id of the control, if other elements refer to it. */
  id?: string;
  children: ReactNode;
}) {
  const made = useId();
  const id = given ?? made;
  const said = error || hint;
  return (
    <div className="grid grid-cols-[1fr_auto] gap-1.5">
      <label htmlFor={id} className="font-medium">
        {label}
      </label>
      <div className="col-span-full row-start-2 min-w-0">
        <FieldContext
          value={{ id, "aria-describedby": said ? `${id}-said` : undefined, "aria-invalid": error ? true : undefined }}
        >
          {children}
        </FieldContext>
      </div>
      {said && (
        <p
          id={`${id}-said`}
          className={`col-span-full row-start-3 text-small ${error ? "text-bad" : "text-ink-soft"}`}
          role={error ? "alert" : undefined}
        >
          {said}
        </p>
      )}
      {/* Last in the DOM, so that the Tab key moves directly from one control to the next. */}
      {aside && <div className="col-start-2 row-start-1">{aside}</div>}
    </div>
  );
}

/** Single-line text field. Outside a `Field` it needs an `aria-label`. */
export function TextInput({ className = "", ...props }: ComponentProps<"input">) {
  return <input {...useField()} dir="auto" spellCheck={false} {...props} className={`ui-input ${className}`} />;
}

type SearchProps = { label: string; placeholder: string; value: string; onChange: (text: string) => void; className?: string };

/** Search field for a list. Set its width with `className`. */
export function SearchInput({ label, onChange, className = "", ...props }: SearchProps) {
  return (
    <div className={`relative ${className}`}>
      <Search className="pointer-events-none absolute top-2 left-2.5 text-ink-faint" />
      <TextInput
        {...props}
        type="search"
        aria-label={label}
        className="h-8 pl-8"
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}

/** Multi-line text field. With `grows`, its height follows its content. */
export function TextArea({ className = "", grows, ...props }: ComponentProps<"textarea"> & { grows?: boolean }) {
  return (
    <textarea {...useField()} dir="auto" {...props} data-grows={grows ? "" : undefined} className={`ui-input ${className}`} />
  );
}

/** Password field with a button that shows the password. */
export function PasswordInput({ className = "", disabled, ...props }: ComponentProps<"input">) {
  const [shown, setShown] = useState(false);
  const label = shown ? "Hide password" : "Show password";
  return (
    <div className={`relative ${className}`}>
      <TextInput {...props} disabled={disabled} type={shown ? "text" : "password"} autoCapitalize="none" className="pr-10" />
      <button
        type="button"
        className="ui-button absolute inset-y-0 right-1 my-auto"
        data-variant="quiet"
        data-size="small"
        data-square=""
        data-testid="password-visibility"
        aria-label={label}
        aria-pressed={shown}
        title={label}
        disabled={disabled}
        // Preserves the focus and the cursor position of the text field.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => setShown(!shown)}
      >
        {shown ? <EyeOff className="size-4.5" /> : <Eye className="size-4.5" />}
      </button>
    </div>
  );
}

/** Hidden input for one file. Open it with `click()`. */
export const SingleFileInput = ({ onFile, ...props }: ComponentProps<"input"> & { onFile: (file: File) => void }) => (
  <input
    {...props}
    type="file"
    hidden
    onChange={({ currentTarget }) => {
      const [file] = currentTarget.files ?? [];
      // Without this, choosing the same file again fires no `change` event.
      currentTarget.value = "";
      if (file) onFile(file);
    }}
  />
);

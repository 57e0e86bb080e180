import { type ReactNode, useId } from "react";

/** A settings section: a heading and a card with rows. */
export function SettingsPanel({ title, danger, children }: { title: string; danger?: boolean; children: ReactNode }) {
  return (
    <section>
      <h2 className="mb-2.5 text-[11px] leading-4 font-semibold tracking-[0.06em] text-ink-soft uppercase">{title}</h2>
      <div className={`ui-card divide-y divide-line ${danger ? "border-bad/35" : ""}`}>{children}</div>
    </section>
  );
}

/**
 * A row with its label on the left and its controls on the right, in the same two columns in every section. On phones the controls are
 * below the label.
 */
export function SettingsRow({ label, children, className = "" }: { label: ReactNode; children: ReactNode; className?: string }) {
  return (
    <div
      className={`grid min-h-12 items-center gap-x-6 gap-y-2 px-5 py-2 @[560px]:grid-cols-[176px_minmax(0,1fr)] @[860px]:grid-cols-[248px_minmax(0,1fr)] @[860px]:gap-x-8 ${className}`}
    >
      <div className="min-w-0">{label}</div>
      <div className="flex min-w-0 items-center gap-2">{children}</div>
    </div>
  );
}

/** A row's title and explanation. */
export function SettingLabel({ title, children }: { title: ReactNode; children?: ReactNode }) {
  return (
    <>
      <h3 className="font-medium">{title}</h3>
      {children && <p className="mt-1 text-small text-ink-soft">{children}</p>}
    </>
  );
}

/** A row with one switch or button at its end. */
export function SettingsLine({ words, children }: { words: ReactNode; children: ReactNode }) {
  return (
    <div className="flex items-center justify-between gap-8 px-5 py-4">
      <div className="min-w-0 max-w-130">{words}</div>
      {children}
    </div>
  );
}

type Card<Value extends string> = { value: Value; content: ReactNode };

/** A radio group in which each option is a card. */
export function CardChoice<Value extends string>(props: {
  label: string;
  value: Value;
  cards: readonly Card<Value>[];
  onChange: (value: Value) => void;
}) {
  const { label, value, cards, onChange } = props;
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className="grid min-w-0 flex-1 auto-cols-fr grid-flow-col gap-2.5">
      {cards.map((card) => (
        <label
          key={card.value}
          className="relative overflow-hidden rounded-[10px] ring-1 ring-line-strong hover:ring-ink-faint has-checked:ring-2 has-checked:ring-accent has-focus-visible:outline-2 has-focus-visible:outline-offset-3 has-focus-visible:outline-focus"
        >
          <input
            type="radio"
            name={name}
            checked={card.value === value}
            onChange={() => onChange(card.value)}
            className="absolute inset-0 z-1 m-0 size-full opacity-0"
          />
          {card.content}
        </label>
      ))}
    </div>
  );
}

import type { ReactNode } from "react";

/** A heading and the sheet below it: what a section of the settings is made of. */
export function SettingsPanel({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <h2 className="mb-2.5 text-[11px] leading-4 font-semibold tracking-[0.06em] text-ink-soft uppercase">{title}</h2>
      <div className="ui-card divide-y divide-line">{children}</div>
    </section>
  );
}

/** A line of such a sheet: words at the left, and what they are about beside them, in the same two columns on every sheet. */
export function SettingsRow({ label, children, className = "" }: { label: ReactNode; children: ReactNode; className?: string }) {
  return (
    <div
      className={`grid min-h-12 grid-cols-[176px_minmax(0,1fr)] items-center gap-x-6 px-5 py-2 @[860px]:grid-cols-[248px_minmax(0,1fr)] @[860px]:gap-x-8 ${className}`}
    >
      <div className="min-w-0">{label}</div>
      <div className="flex min-w-0 items-center gap-2">{children}</div>
    </div>
  );
}

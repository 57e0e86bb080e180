import type { ReactNode } from "react";
import { Search, TextInput } from "../ui/index.ts";
import { useMaybeStudio } from "./studio-context.tsx";
import { StudioTopBar } from "./top-bar.tsx";

/** The head of a page that shows what a person has: its name, a line about it, then its controls. In a browser it stands under the studio's strip. */
export function PageHead({ title, about, children }: { title: string; about?: string; children?: ReactNode }) {
  const inStudio = useMaybeStudio() !== null;
  const name = (
    <>
      <h1 className="flex-none truncate text-[15px] font-semibold">{title}</h1>
      {about && <p className="truncate pl-1 text-small text-ink-soft">{about}</p>}
    </>
  );
  if (inStudio) return <StudioTopBar left={name} right={children ?? <span />} />;
  return (
    <header className="flex min-h-14 flex-none flex-wrap items-center gap-2 px-6 py-3">
      {name}
      <span className="flex-1" />
      {children}
    </header>
  );
}

type SearchProps = { label: string; placeholder: string; value: string; onChange: (text: string) => void };

/** Finds what the page shows. It stands in the page's head; on a phone it has a line of its own there. */
export function PageSearch({ onChange, label, ...props }: SearchProps) {
  return (
    <span className="relative w-[min(220px,26vw)] max-sm:order-last max-sm:w-full">
      <Search className="pointer-events-none absolute top-2 left-2.5 text-ink-faint" />
      <TextInput
        {...props}
        type="search"
        aria-label={label}
        className="h-8 w-full pl-8"
        onChange={(event) => onChange(event.target.value)}
      />
    </span>
  );
}

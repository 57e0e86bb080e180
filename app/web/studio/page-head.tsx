import type { ReactNode } from "react";
import { useMaybeStudio } from "./studio-context.tsx";
import { StudioTopBar } from "./top-bar.tsx";

/** The head of a page that shows what a person has: its name, then its controls. In a browser it stands under the studio's strip. */
export function PageHead({ title, children }: { title: string; children?: ReactNode }) {
  const inStudio = useMaybeStudio() !== null;
  const name = <h1 className="truncate text-[15px] font-semibold">{title}</h1>;
  if (inStudio) return <StudioTopBar left={name} right={children ?? <span />} />;
  return (
    <header className="flex h-14 flex-none items-center gap-2 px-6">
      {name}
      <span className="flex-1" />
      {children}
    </header>
  );
}

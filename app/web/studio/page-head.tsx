import type { ComponentProps, ReactNode } from "react";
import { SearchInput } from "../ui/index.ts";
import { useMaybeStudio } from "./studio-context.tsx";
import { StudioTopBar } from "./top-bar.tsx";

/** The head of a page that shows what a person has: its name, then its controls. In a browser it stands under the studio's strip. */
export function PageHead({ title, children }: { title: string; children?: ReactNode }) {
  const inStudio = useMaybeStudio() !== null;
  const name = <h1 className="truncate text-[15px] font-semibold">{title}</h1>;
  if (inStudio) return <StudioTopBar left={name} right={children ?? <span />} />;
  return (
    <div className="@container flex-none">
      <header className="page-head flex min-h-14 flex-wrap items-center gap-2 px-6 py-3">
        {name}
        <span className="flex-1" />
        {children}
      </header>
    </div>
  );
}

/** What a page is for, in a line under its head. */
export const PageAbout = ({ children }: { children: ReactNode }) => (
  <p className="page-about text-small text-ink-soft">{children}</p>
);

/** Scrolls under the head, or under the tabs that follow it. Where there is nothing to show, its `EmptyState` stands as high as on every page. */
export function PageBody({ about, className = "", children, ...props }: ComponentProps<"div"> & { about?: ReactNode }) {
  return (
    <div className={`page-body @container ${className}`} {...props}>
      {about && <PageAbout>{about}</PageAbout>}
      {children}
    </div>
  );
}

/** Finds what the page shows. It stands in the page's head, and has a line of its own there where the page is narrow. */
export const PageSearch = (props: Omit<ComponentProps<typeof SearchInput>, "className">) => (
  <SearchInput {...props} className="page-search" />
);

import type { ComponentProps, ReactNode } from "react";
import { SearchInput } from "../ui/index.ts";
import { useMaybeStudio } from "./studio-context.tsx";
import { StudioTopBar } from "./top-bar.tsx";

/** Header of a page with a title and controls. In a browser it appears below the studio's top bar. */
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

/** One-line description of the page, below its header. */
export const PageAbout = ({ children }: { children: ReactNode }) => (
  <p className="page-about text-small text-ink-soft">{children}</p>
);

/** Scrolling content of the page, below its header or tabs. An `EmptyState` in it has the same vertical position on every page. */
export function PageBody({ about, className = "", children, ...props }: ComponentProps<"div"> & { about?: ReactNode }) {
  return (
    <div className={`page-body @container ${className}`} {...props}>
      {about && <PageAbout>{about}</PageAbout>}
      {children}
    </div>
  );
}

/** Search field in the page header. On narrow pages it has its own line. */
export const PageSearch = (props: Omit<ComponentProps<typeof SearchInput>, "className">) => (
  <SearchInput {...props} className="page-search" />
);

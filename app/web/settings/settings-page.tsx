import { useRouterState } from "@tanstack/react-router";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { PageAbout, PageBody, PageHead } from "../studio/page-head.tsx";
import { SETTINGS_SECTIONS, type SettingsSection } from "./sections.tsx";

const idOf = (key: string) => `settings-${key}`;
const elementOf = (key: string) => document.getElementById(idOf(key));

/** The page of `/profile`. */
export function SettingsPage() {
  useDocumentTitle("Settings");
  const page = useRef<HTMLDivElement>(null);
  const present = usePresent(page);
  const { active, choose } = useActive(page, present);
  useLinkedSection(page, present, choose);
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Settings" />
      <PageBody ref={page} className="relative p-0">
        <div className="px-6 pt-1">
          <PageAbout>Your account, how Velmo looks, and how your data is used.</PageAbout>
        </div>
        <div className="mx-auto gap-7 px-6 pb-12 @[860px]:flex @[860px]:pl-3">
          <SettingsSectionNav sections={present} active={active} onChoose={choose} />
          <div className="flex min-w-0 max-w-3xl flex-1 flex-col gap-8 pt-6 @[860px]:pt-4">
            {SETTINGS_SECTIONS.map(({ key, Content }) => (
              <div key={key} id={idOf(key)} className="flex scroll-mt-16 flex-col gap-8 empty:hidden @[860px]:scroll-mt-4">
                <Content />
              </div>
            ))}
          </div>
        </div>
      </PageBody>
    </div>
  );
}

function SettingsSectionNav(props: { sections: readonly SettingsSection[]; active: string; onChoose: (key: string) => void }) {
  const { sections, active, onChoose } = props;
  const list = useRef<HTMLElement>(null);
  useEffect(() => {
    const row = list.current!;
    const entry = row.querySelector<HTMLElement>("[aria-current]");
    // `scrollIntoView` would scroll the page as well.
    if (entry) row.scrollTo({ left: entry.offsetLeft - (row.clientWidth - entry.offsetWidth) / 2, behavior: "smooth" });
  }, [active, sections]);
  return (
    <nav
      ref={list}
      aria-label="Settings sections"
      className="sticky top-0 z-1 -mx-6 flex flex-none gap-1 self-start overflow-x-auto border-b border-line bg-ground px-3 py-2 [scrollbar-width:none] @[860px]:top-4 @[860px]:mx-0 @[860px]:mt-2 @[860px]:w-52 @[860px]:flex-col @[860px]:gap-0 @[860px]:overflow-visible @[860px]:border-0 @[860px]:bg-transparent @[860px]:p-0"
    >
      {sections.map(({ key, label, icon: Sign, danger }) => (
        <button
          key={key}
          type="button"
          aria-current={key === active ? "true" : undefined}
          onClick={() => onChoose(key)}
          className={`group relative flex h-8.25 flex-none items-center gap-2.5 rounded-control px-3 font-medium hover:bg-tint focus-visible:-outline-offset-2 aria-[current]:bg-tint ${danger && key !== active ? "text-bad" : ""}`}
        >
          <span className="absolute inset-y-2 left-0 hidden w-0.75 rounded-pill bg-accent @[860px]:group-aria-[current]:block" />
          <Sign className="text-ink-soft group-aria-[current]:fill-accent/28 group-aria-[current]:text-accent-text" />
          {label}
        </button>
      ))}
    </nav>
  );
}

/** The sections that currently render something. */
function usePresent(page: RefObject<HTMLElement | null>): readonly SettingsSection[] {
  const [present, setPresent] = useState<readonly SettingsSection[]>([]);
  useLayoutEffect(() => {
    const look = () => {
      const found = SETTINGS_SECTIONS.filter(({ key }) => elementOf(key)?.childElementCount);
      setPresent((before) =>
        before.length === found.length && found.every((section) => before.includes(section)) ? before : found,
      );
    };
    const watch = new MutationObserver(look);
    for (const { key } of SETTINGS_SECTIONS) watch.observe(elementOf(key)!, { childList: true });
    look();
    return () => watch.disconnect();
  }, [page]);
  return present;
}

/** The section being read: the one at 30% of the page's height, or the one just clicked in the navigation. */
function useActive(page: RefObject<HTMLElement | null>, present: readonly SettingsSection[]) {
  const [active, setActive] = useState(SETTINGS_SECTIONS[0]!.key);
  const asked = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    const watch = new IntersectionObserver(
      (changes) => {
        const read = changes.findLast(({ isIntersecting }) => isIntersecting);
        if (read && asked.current === undefined) setActive(present.find(({ key }) => idOf(key) === read.target.id)!.key);
      },
      { root: page.current, rootMargin: "-30% 0px -69% 0px" },
    );
    for (const { key } of present) watch.observe(elementOf(key)!);
    return () => watch.disconnect();
  }, [page, present]);
  useEffect(() => () => clearTimeout(asked.current), []);

  function choose(key: string) {
    setActive(key);
    clearTimeout(asked.current);
    // Ignore the sections that are passed during smooth scrolling.
    asked.current = setTimeout(() => {
      asked.current = undefined;
    }, 700);
    elementOf(key)?.scrollIntoView({ behavior: "smooth", block: "start" });
  }
  return { active, choose };
}

/**
 * Scrolls to the section in the URL's fragment once it has rendered, and keeps it in place during layout shifts until the person scrolls,
 * clicks or types.
 */
function useLinkedSection(
  page: RefObject<HTMLElement | null>,
  present: readonly SettingsSection[],
  choose: (key: string) => void,
) {
  const hash = useRouterState({ select: ({ location }) => location.hash.replace(/^settings-/, "") });
  const isThere = present.some(({ key }) => key === hash);
  useEffect(() => {
    const scroller = page.current;
    if (!isThere || !scroller) return;
    choose(hash);
    const watch = new ResizeObserver(() => elementOf(hash)?.scrollIntoView({ block: "start" }));
    for (const part of scroller.children) watch.observe(part);
    const leave = () => watch.disconnect();
    const moves = ["wheel", "pointerdown", "keydown"];
    for (const move of moves) window.addEventListener(move, leave, true);
    return () => {
      leave();
      for (const move of moves) window.removeEventListener(move, leave, true);
    };
  }, [hash, isThere]);
}

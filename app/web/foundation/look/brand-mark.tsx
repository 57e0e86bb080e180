import { useEffect, useState } from "react";
import { DEFAULT_SITE_NAME } from "../limits.ts";
import { nextPaint } from "../next-frame.ts";
import "./brand-mark.css";

const BRAHMI = "𑀯𑁂𑀮𑁆𑀫𑁄";
const TAMIL = "வெல்மோ";
const SCRIPTS = [
  { lang: "en", text: DEFAULT_SITE_NAME },
  { lang: "und-Brah", text: BRAHMI },
  { lang: "ta", text: TAMIL },
];
const CHANGE_MS = 2_800;

let ready: Promise<unknown> | null = null;
/** The letters of the other scripts are fetched once the page is drawn. */
async function loadScripts() {
  await nextPaint();
  await Promise.all([document.fonts.load('1em "Velmo Brahmi"', BRAHMI), document.fonts.load('600 1em "Velmo Tamil"', TAMIL)]);
}

/** The deployment's name. The product's own is written in three scripts, one after the other, unless people ask for less motion. */
export function BrandMark({ name }: { name: string }) {
  const isOwn = name.trim().toLowerCase() === DEFAULT_SITE_NAME.toLowerCase();
  /** Null until there is another script to change to. */
  const [shown, setShown] = useState<number | null>(null);
  useEffect(() => {
    if (!isOwn || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    let timer: ReturnType<typeof setInterval> | undefined;
    let current = true;
    ready ??= loadScripts();
    ready.then(
      () => {
        if (!current) return;
        setShown(0);
        timer = setInterval(() => setShown((before) => ((before ?? 0) + 1) % SCRIPTS.length), CHANGE_MS);
      },
      () => {
        ready = null;
      },
    );
    return () => {
      current = false;
      clearInterval(timer);
    };
  }, [isOwn]);
  if (!isOwn || shown === null) return <span className="truncate">{name}</span>;
  return (
    <span role="img" aria-label={DEFAULT_SITE_NAME} className="brand-mark">
      {SCRIPTS.map(({ lang, text }, index) => (
        <span key={lang} lang={lang} data-shown={index === shown ? "" : undefined}>
          {text}
        </span>
      ))}
    </span>
  );
}

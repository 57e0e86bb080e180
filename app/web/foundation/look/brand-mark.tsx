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
/** Loads the fonts for the other two scripts after the first paint. */
async function loadScripts() {
  await nextPaint();
  await Promise.all([document.fonts.load('1em "Velmo Brahmi"', BRAHMI), document.fonts.load('600 1em "Velmo Tamil"', TAMIL)]);
}

/** The deployment's name. The product's default name alternates between three scripts, except with `prefers-reduced-motion`. */
export function BrandMark({ name }: { name: string }) {
  const isOwn = name.trim().toLowerCase() === DEFAULT_SITE_NAME.toLowerCase();
  /** Index of the script on screen. Null until the other fonts have loaded. */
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

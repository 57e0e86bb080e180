import { useEffect, useState } from "react";
import { DEFAULT_SITE_NAME } from "../limits.ts";
import { nextPaint } from "../next-frame.ts";
import "./brand-mark.css";

const BRAHMI = "𑀯𑁂𑀮𑁆𑀫𑁄";
const TAMIL = "வெல்மோ";

let ready: Promise<unknown> | null = null;
/** The letters of the other scripts are fetched once the page is drawn. */
async function loadScripts() {
  await nextPaint();
  await Promise.all([document.fonts.load('1em "Velmo Brahmi"', BRAHMI), document.fonts.load('600 1em "Velmo Tamil"', TAMIL)]);
}

/** The deployment's name. The product's own is written in three scripts, one after the other, unless people ask for less motion. */
export function BrandMark({ name }: { name: string }) {
  const isOwn = name.trim().toLowerCase() === DEFAULT_SITE_NAME.toLowerCase();
  const [changes, setChanges] = useState(false);
  useEffect(() => {
    if (!isOwn) return;
    let current = true;
    ready ??= loadScripts();
    ready.then(
      () => current && setChanges(true),
      () => {
        ready = null;
      },
    );
    return () => {
      current = false;
    };
  }, [isOwn]);
  if (!isOwn || !changes) return <span className="truncate">{name}</span>;
  return (
    <span role="img" aria-label={DEFAULT_SITE_NAME} className="brand-mark">
      <span lang="en">{DEFAULT_SITE_NAME}</span>
      <span lang="und-Brah">{BRAHMI}</span>
      <span lang="ta">{TAMIL}</span>
    </span>
  );
}

/** Renders PDF files with PDF.js, because the page's content security policy blocks the browser's own viewer. */
import { GlobalWorkerOptions, getDocument, type PDFDocumentProxy } from "pdfjs-dist";
import worker from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { useEffect, useRef, useState } from "react";

GlobalWorkerOptions.workerSrc = worker;
/** Maximum pixel ratio. Higher values use more memory without a visible difference. */
const MAX_DENSE = 2;

type Props = { bytes: Uint8Array; name: string; onFailed: () => void };

export function PdfPreview({ bytes, name, onFailed }: Props) {
  const [shown, setShown] = useState<PDFDocumentProxy | null>(null);
  useEffect(() => {
    // Copy the bytes: PDF.js transfers them to its worker, after which they can't be read here.
    const loading = getDocument({ data: bytes.slice() });
    let current = true;
    loading.promise.then(
      (document) => current && setShown(document),
      () => current && onFailed(),
    );
    return () => {
      current = false;
      void loading.destroy();
    };
  }, [bytes]);
  if (!shown) return <p className="p-4 text-ink-soft">Loading the preview…</p>;
  return (
    <section aria-label={`Preview of ${name}`} className="grid justify-items-center gap-4 bg-sunken p-4">
      {Array.from({ length: shown.numPages }, (_, at) => (
        <PdfPage key={at} pdf={shown} number={at + 1} />
      ))}
    </section>
  );
}

/** Page of the PDF, rendered when it first comes close to the viewport. */
function PdfPage({ pdf, number }: { pdf: PDFDocumentProxy; number: number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [text, setText] = useState("");
  useEffect(() => {
    const sheet = canvas.current!;
    let stop = () => {};
    const draw = async () => {
      const page = await pdf.getPage(number);
      const { width } = page.getViewport({ scale: 1 });
      const dense = Math.min(MAX_DENSE, devicePixelRatio || 1);
      const viewport = page.getViewport({ scale: (sheet.clientWidth / width) * dense });
      sheet.width = Math.round(viewport.width);
      sheet.height = Math.round(viewport.height);
      sheet.style.aspectRatio = `${viewport.width} / ${viewport.height}`;
      const task = page.render({ canvas: sheet, viewport });
      stop = () => task.cancel();
      await task.promise;
      const { items } = await page.getTextContent();
      setText(items.map((item) => ("str" in item ? item.str : "")).join(" "));
    };
    const near = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return;
        near.disconnect();
        // Ignore errors: the page stays blank, and the others are still shown.
        draw().catch(() => {});
      },
      { rootMargin: "600px" },
    );
    near.observe(sheet);
    return () => {
      near.disconnect();
      stop();
    };
  }, [pdf, number]);
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label={`Page ${number} of ${pdf.numPages}${text ? `: ${text}` : ""}`}
      className="w-full max-w-[900px] shadow-float"
      style={{ aspectRatio: "210 / 297", background: "#fff" }}
    />
  );
}

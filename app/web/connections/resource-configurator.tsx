/*
 * Shows a service's resource page in an iframe and connects it to a `ConfiguratorSession`. Window
 * messages go into the session, which answers through callbacks that set the heights, report
 * whether a selection is ready, forward scrolling or mark the page as closed. In the other
 * direction, the component tells the session when the frame has loaded, moved or been resized. The
 * parent asks for the selected URL through the ref. Session and scrolling are created once per
 * mount and shut down together on unmount.
 */
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import { GATEKEEPER_FRAME_URL } from "../foundation/frames/frame-documents.ts";
import { useTheme } from "../foundation/look/theme-provider.tsx";
import { oncePerFrame } from "../foundation/next-frame.ts";
import { Button } from "../ui/index.ts";
import { type ConfiguratorFrame, ConfiguratorSession, FIRST_HEIGHTS } from "./configurator-session.ts";
import { createForwardedScroll } from "./forwarded-scroll.ts";

/**
 * What the parent can call through the ref. The promise comes straight from the session.
 */
export type PickedResource = { collect: () => Promise<string> };

type Props = {
  page: ConfiguratorFrame;
  /** URL of the initially selected resource. */
  initialResourceUrl?: string;
  urlPattern: string;
  onSelectionReadyChange: (ready: boolean) => void;
  onRestart: () => void;
  ref: Ref<PickedResource>;
};

/**
 * A service's page for selecting a resource, in a sandboxed frame. The frame can overlap the fields below it, for example with an open
 * list, but it is clipped at the form's edge and can't cover the form's buttons, which prevents clickjacking. Needs a `key` per page.
 */
export function SandboxedResourceConfigurator({
  page,
  initialResourceUrl: initialUrl,
  urlPattern,
  onSelectionReadyChange: onSelection,
  onRestart,
  ref,
}: Props) {
  const { resolvedThemeMode } = useTheme();
  const place = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  const [heights, setHeights] = useState(FIRST_HEIGHTS);
  const [closed, setClosed] = useState(false);
  // The session is created only once, so its callbacks would keep the props of the first render.
  // They read this ref instead, which each render updates.
  const now = useRef({ initialUrl, urlPattern, onSelection });
  now.current = { initialUrl, urlPattern, onSelection };
  // Takes a function because the element doesn't exist yet during the first render.
  const [scrolling] = useState(() => createForwardedScroll(() => place.current));
  // Bound to the `page` of the first render. A later `page` prop wouldn't reach the session, hence
  // the need for a new key.
  const [session] = useState(
    () =>
      new ConfiguratorSession(page, {
        // Gives the resource only if both URL and pattern are non-empty, otherwise null.
        initialResource() {
          const { initialUrl: resourceUrl, urlPattern: resourceUrlPattern } = now.current;
          return resourceUrl && resourceUrlPattern ? { resourceUrl, resourceUrlPattern } : null;
        },
        resize: setHeights,
        selection: (ready) => now.current.onSelection(ready),
        scroll: scrolling.add,
        place: () => ({ top: place.current?.getBoundingClientRect().top ?? 0, height: window.innerHeight }),
        closed: () => setClosed(true),
      }),
  );
  useImperativeHandle(ref, () => ({ collect: () => session.collect() }), [session]);

  // In a layout effect, so that the listener exists before the frame sends its first message.
  useLayoutEffect(() => {
    // The window receives messages from any sender, so the frame's current window goes along with
    // each event for comparison.
    const receive = (event: MessageEvent) => session.receive(event, frame.current?.contentWindow);
    window.addEventListener("message", receive);
    // The listener goes first, so no message is delivered to a session that is already closed.
    return () => {
      window.removeEventListener("message", receive);
      session.close();
      scrolling.cancel();
    };
  }, [session, scrolling]);
  useEffect(() => {
    // NaN is unequal to everything, so the first measurement is always reported. After that, only
    // a changed position is.
    let top = Number.NaN;
    const measure = oncePerFrame(() => {
      const next = place.current?.getBoundingClientRect().top;
      if (next === undefined || next === top) return;
      top = next;
      session.moved();
    });
    const resized = () => {
      measure.ask();
      session.resized();
    };
    measure.ask();
    window.addEventListener("resize", resized);
    // Scroll events of inner elements don't bubble. Capturing them also catches scrolling inside
    // the dialog. Removing the listener needs the same flag.
    document.addEventListener("scroll", measure.ask, true);
    return () => {
      measure.cancel();
      window.removeEventListener("resize", resized);
      document.removeEventListener("scroll", measure.ask, true);
    };
  }, [session, heights]);

  if (closed) {
    return (
      <ConfiguratorNote role="alert">
        Configurator is no longer available.
        <Button size="small" className="ml-auto" onClick={onRestart}>
          Try again
        </Button>
      </ConfiguratorNote>
    );
  }
  // The outer element reserves `layout` pixels, while the iframe is positioned absolutely and
  // takes `frame` pixels. With a layout of 200 and a frame of 300, the page reaches 100 pixels
  // over the fields below. Without `allow-same-origin`, the sandbox gives the page an opaque
  // origin, so it can't access this document.
  return (
    <div ref={place} className="relative z-1" style={{ height: heights.layout }}>
      <iframe
        ref={frame}
        src={GATEKEEPER_FRAME_URL}
        title="Resource configurator"
        sandbox="allow-scripts"
        className="absolute inset-x-0 top-0 block w-full border-0 bg-transparent"
        style={{ height: heights.frame, colorScheme: resolvedThemeMode }}
        onLoad={() => session.loaded()}
      />
    </div>
  );
}

/**
 * The classes come after the spread props, so a `className` from the caller has no effect.
 */
export const ConfiguratorNote = (props: React.ComponentProps<"p">) => (
  <p {...props} className="flex min-h-12 items-center gap-3 rounded-card border border-line px-4 py-2 text-ink-soft" />
);

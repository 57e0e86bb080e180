import { useEffect, useState } from "react";
import { Button, Skeleton } from "../../ui/index.ts";

const COWORKERS_FRAME_TIMEOUT_MS = 20_000;

/**
 * Frame with a page of the coworkers service. Shows a placeholder while loading, and an error after 20 seconds. A page that loads later
 * still appears.
 */
export function CoworkersFrame({ src, title }: { src: string; title: string }) {
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<"loading" | "ready" | "late">("loading");
  const [loads, setLoads] = useState(0);
  const isAway = useIsAway(src, loads);
  useEffect(() => {
    if (isAway) return;
    setState("loading");
    const timer = setTimeout(() => setState((now) => (now === "loading" ? "late" : now)), COWORKERS_FRAME_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [src, attempt, isAway]);
  if (isAway) return <CoworkersWaiting failed />;
  return (
    <CoworkersGround>
      <iframe
        key={attempt}
        src={src}
        title={title}
        aria-busy={state === "loading"}
        allow="clipboard-read; clipboard-write"
        className={`size-full ${state === "ready" ? "" : "invisible"}`}
        onLoad={() => {
          setState("ready");
          setLoads(loads + 1);
        }}
      />
      {state === "loading" && <CoworkersSkeleton />}
      {state === "late" && (
        <CoworkersError
          message="Agents are taking too long to load. Check your connection, or sign in again from the Home page, then try again."
          onRetry={() => setAttempt(attempt + 1)}
        />
      )}
    </CoworkersGround>
  );
}

/**
 * Returns whether the service is unreachable. A frame fires `load` for the browser's error page, too, so this sends a request of its own
 * and repeats it until the service answers.
 */
function useIsAway(src: string, loads: number): boolean {
  const [isAway, setIsAway] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const over = new AbortController();
    const ask = () =>
      fetch(src, { mode: "no-cors", signal: over.signal }).then(
        () => setIsAway(false),
        () => {
          if (over.signal.aborted) return;
          setIsAway(true);
          timer = setTimeout(ask, 3_000);
        },
      );
    void ask();
    return () => {
      over.abort();
      clearTimeout(timer);
    };
  }, [src, loads]);
  return isAway;
}

/** Shown before the service's URL is known, and while the service is unreachable. */
export function CoworkersWaiting({ failed }: { failed: boolean }) {
  return (
    <CoworkersGround>
      {failed ? (
        <CoworkersError
          message="Velmo could not reach its server to load your agents."
          onRetry={() => window.location.reload()}
        />
      ) : (
        <CoworkersSkeleton />
      )}
    </CoworkersGround>
  );
}

/** The service has no dark theme, so its placeholder is always light. */
const CoworkersGround = ({ children }: { children: React.ReactNode }) => (
  <div className="relative h-full bg-[#f7f7f5] text-ink scheme-light">{children}</div>
);

function CoworkersSkeleton() {
  return (
    <div role="status" aria-label="Loading agents" className="absolute inset-0 flex">
      <span className="sr-only">Loading agents…</span>
      <div className="hidden w-65 flex-none flex-col gap-4 border-r border-line p-5 sm:flex">
        <Skeleton className="mb-2 h-6 w-28" />
        {Array.from({ length: 6 }, (_, row) => (
          <div key={row} className="flex items-center gap-3">
            <Skeleton className="size-8 flex-none rounded-full" />
            <Skeleton className="h-3.5 flex-1" />
          </div>
        ))}
      </div>
      <div className="flex flex-1 flex-col gap-4 p-8">
        <Skeleton className="h-7 w-56 max-w-full" />
        <Skeleton className="h-3.5 w-full max-w-120" />
        <Skeleton className="h-3.5 w-full max-w-90" />
        <span className="flex-1" />
        <Skeleton className="h-28 w-full" />
      </div>
    </div>
  );
}

const CoworkersError = ({ message, onRetry }: { message: string; onRetry: () => void }) => (
  <div role="alert" className="absolute inset-0 grid place-content-center justify-items-center gap-4 p-6 text-center">
    <p className="max-w-105 text-balance">{message}</p>
    <Button onClick={onRetry}>Try again</Button>
  </div>
);

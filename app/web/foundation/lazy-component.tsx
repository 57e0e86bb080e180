import { type ComponentType, type ReactNode, useLayoutEffect, useReducer, useState } from "react";

/**
 * Component whose code loads on its first render, or earlier through `fetch`. Renders `meanwhile` while loading. Replaces `React.lazy`,
 * because React delays content that follows a fallback by up to 300 ms.
 */
export function lazyComponent<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let Part: ComponentType<Props> | undefined;
  const fetch = async () => {
    Part ??= await load();
  };
  function LoadedLater({ meanwhile = null, ...props }: Props & { meanwhile?: ReactNode }) {
    const [, draw] = useReducer((times: number) => times + 1, 0);
    const [failure, setFailure] = useState<{ error: unknown } | null>(null);
    const isThere = Part !== undefined;
    useLayoutEffect(() => {
      // The code may have loaded between the render and this effect, so render again in any case.
      if (!isThere) fetch().then(draw, (error) => setFailure({ error }));
    }, []);
    if (failure) throw failure.error;
    return Part ? <Part {...(props as unknown as Props)} /> : meanwhile;
  }
  return Object.assign(LoadedLater, { fetch });
}

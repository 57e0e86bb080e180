import { type ComponentType, type ReactNode, useLayoutEffect, useReducer, useState } from "react";

/**
 * A part of a page whose code is fetched when it is first drawn, or earlier by `fetch`. Until it is there, `meanwhile` stands in its
 * place. React's own `lazy` isn't used: what comes soon after a placeholder it holds back for 300 ms.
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
      // It may have come since this was drawn, and nothing else would draw it again.
      if (!isThere) fetch().then(draw, (error) => setFailure({ error }));
    }, []);
    if (failure) throw failure.error;
    return Part ? <Part {...(props as unknown as Props)} /> : meanwhile;
  }
  return Object.assign(LoadedLater, { fetch });
}

/*
 * Shows a static start page: the studio's top bar, and below it the centred mark and wordmark with
 * the not-available message. It holds no state and fills its parent's height.
 */
import { NOT_AVAILABLE_YET_MESSAGE } from "../foundation/errors.ts";
import { VelmoMark, Wordmark } from "../ui/index.ts";
import { StudioTopBar } from "./top-bar.tsx";

/** Where every task begins. */
export function StudioHome(_given: { prompt?: string; format?: string }) {
  return (
    <div className="flex h-full flex-col">
      <StudioTopBar />
      <div className="grid flex-1 place-content-center justify-items-center gap-4 p-6 text-center">
        <h1 className="flex items-center gap-3.5">
          <VelmoMark />
          <Wordmark />
        </h1>
        <p className="text-ink-soft">{NOT_AVAILABLE_YET_MESSAGE}</p>
      </div>
    </div>
  );
}

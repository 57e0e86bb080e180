import { StudioModelPicker, StudioTopBar } from "../top-bar.tsx";
import { useRunsHere } from "./new-task-draft.ts";

/** The head of a page that starts tasks. On this computer they run with the coding engine's own model. */
export const TaskTopBar = () => <StudioTopBar left={<StudioModelPicker fixed={useRunsHere()} />} />;

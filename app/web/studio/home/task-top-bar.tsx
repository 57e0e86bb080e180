import { StudioModelPicker, StudioTopBar } from "../top-bar.tsx";
import { useRunsHere } from "./new-task-draft.ts";

/** Top bar of pages that start tasks. Tasks on this computer use the local engine's own model, so the model can't be changed then. */
export const TaskTopBar = () => <StudioTopBar left={<StudioModelPicker fixed={useRunsHere()} />} />;

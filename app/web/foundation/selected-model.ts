/** The model that answers unless a task says otherwise, as this computer remembers it. */
export const SELECTED_AGENT_KEY = "lastSelectedModel";
/** Stored when the person chose that no model answers. */
export const NO_AGENT_SENTINEL = "__brimlos_no_agent__";

export function rememberSelectedModel(modelId: string | null): void {
  window.localStorage.setItem(SELECTED_AGENT_KEY, modelId ?? NO_AGENT_SENTINEL);
}

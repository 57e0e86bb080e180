/** Display names of the AI models, and the selected model, which is stored on this computer. */
import type { AiConfig, Model } from "../../../server-api/index.ts";
import { defineQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";
import { defineSetting } from "./setting.ts";

/** Models with their original names, which the suggestions of templates refer to. */
export const modelList = defineQuery((api: AccountStub): PromiseLike<Model[]> => api.listModels(), {
  what: "AI models",
  freshFor: 0,
});
export const aiConfig = defineQuery((api: AccountStub): PromiseLike<AiConfig> => api.getAiConfig(), {
  what: "how AI runs here",
});

const lastSelected = defineSetting("lastSelectedModel", (stored) => stored);

const DISPLAY_NAMES: readonly (readonly [id: string, upstream: string, shown: string])[] = [
  ["google/gemini-2.5-flash-lite", "Gemini 2.5 Flash Lite", "Velmo Lite"],
  ["qwen/qwen-2.5-7b-instruct", "Qwen 2.5 7B", "Velmo Standard"],
  ["meta-llama/llama-3.2-3b-instruct", "Llama 3.2 3B", "Velmo Mini"],
  ["openai/gpt-5.6-terra", "GPT-5.6 Terra", "Velmo Pro"],
  ["openai/gpt-5.6-sol", "GPT-5.6 Sol", "Velmo Studio"],
  ["openai/gpt-5.6-luna", "GPT-5.6 Luna", "Velmo Pro+"],
  ["openai/gpt-4o-mini", "GPT-4o mini", "Velmo Fast"],
  ["poolside/laguna-s-2.1:free", "Laguna S (Free)", "Velmo Lite"],
  ["poolside/laguna-xs-2.1:free", "Laguna XS (Free)", "Velmo Mini"],
  ["cohere/north-mini-code:free", "North Mini Code (Free)", "Velmo Standard"],
];

/** Returns the model's name in the studio. Only built-in models of the type "agent" are renamed. */
export function agentDisplayName({ id, name, type, builtIn }: Model): string {
  if (type !== "agent" || builtIn === false || name.startsWith("Velmo")) return name;
  const known = DISPLAY_NAMES.find(([known]) => known === id) ?? DISPLAY_NAMES.find(([, upstream]) => upstream === name);
  return known?.[2] ?? "Velmo";
}
export const withAgentDisplayNames = (models: readonly Model[]): Model[] =>
  models.map((model) => ({ ...model, name: agentDisplayName(model) }));

/** Returns the stored model if the server still offers it, otherwise the first one. Returns null if the server has no models. */
export function loadSelectedAgentId(models: readonly Pick<Model, "id">[]): string | null {
  const stored = lastSelected.get();
  return (models.find(({ id }) => id === stored) ?? models[0])?.id ?? null;
}
export const saveSelectedAgentId = (id: string) => lastSelected.set(id);

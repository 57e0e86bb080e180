/** Fields, validation and request of the dialog for a new model, depending on how this deployment runs AI. */
import type { AiConfig, Model, ModelProvider, OwnModelConfig } from "../../../../server-api/index.ts";

type Suggestion = { id: string; name: string };
export const SUGGESTED_MODELS: Record<ModelProvider, readonly Suggestion[]> = {
  cloudflare: [
    { id: "@cf/moonshotai/kimi-k2.7-code", name: "Kimi K2.7 Code (Workers AI)" },
    { id: "@cf/zai-org/glm-5.2", name: "GLM 5.2 (Workers AI)" },
  ],
  anthropic: [
    { id: "claude-opus-5", name: "Claude Opus 5" },
    { id: "claude-sonnet-5", name: "Claude Sonnet 5" },
    { id: "claude-haiku-4-5", name: "Claude Haiku 4.5" },
  ],
  openai: [
    { id: "gpt-5.6-sol", name: "GPT 5.6 Sol" },
    { id: "gpt-5.6-luna", name: "GPT 5.6 Luna" },
    { id: "gpt-5.6-terra", name: "GPT 5.6 Terra" },
  ],
  google: [{ id: "gemini-3.6-flash", name: "Gemini 3.6 Flash" }],
  ollama: [],
};
const PROVIDERS = Object.keys(SUGGESTED_MODELS) as ModelProvider[];
export const PROVIDER_LABELS: Record<ModelProvider, string> = {
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google",
  cloudflare: "Cloudflare Workers AI",
  ollama: "Ollama",
};
const FALLBACK_EXAMPLE_MODEL: Suggestion = { id: "gemma4:31b", name: "Gemma 4 31B" };
export const exampleOf = (provider: ModelProvider) => SUGGESTED_MODELS[provider][0] ?? FALLBACK_EXAMPLE_MODEL;
export const LOCAL_OLLAMA = "http://localhost:11434";

/** The deployment provides built-in models and a gateway: further models need no token. */
export const isGateway = ({ enabled, hosted }: AiConfig) => enabled && !hosted;

/** Built-in models can't be deleted. Older servers don't send `builtIn`. */
export function isBuiltIn({ id, builtIn }: Model, { enabled, hosted, enabledProviders }: AiConfig): boolean {
  if (!enabled || hosted) return enabled;
  return builtIn ?? PROVIDERS.some((key) => enabledProviders.includes(key) && SUGGESTED_MODELS[key].some((one) => one.id === id));
}

const OTHER = "other-";
export function providerOptions(config: AiConfig) {
  const gateway = isGateway(config);
  return PROVIDERS.filter((provider) => !gateway || config.enabledProviders.includes(provider)).flatMap((provider) => {
    const group = PROVIDER_LABELS[provider];
    const suggested = gateway ? [] : SUGGESTED_MODELS[provider];
    return [
      ...suggested.map(({ id, name }) => ({ value: `${provider}:${id}`, label: name, group })),
      { value: `${OTHER}${provider}`, label: `Other ${group}...`, group },
    ];
  });
}
export function parseModelSelection(value: string): { provider: ModelProvider; suggested: Suggestion | null } {
  if (value.startsWith(OTHER)) return { provider: value.slice(OTHER.length) as ModelProvider, suggested: null };
  // Split at the first colon only: model ids may contain colons.
  const at = value.indexOf(":");
  const provider = value.slice(0, at) as ModelProvider;
  return { provider, suggested: SUGGESTED_MODELS[provider].find(({ id }) => id === value.slice(at + 1)) ?? null };
}

export type ModelForm = Record<"selection" | "id" | "name" | "token" | "accountId" | "apiUrl", string>;
export const EMPTY_FORM: ModelForm = { selection: "", id: "", name: "", token: "", accountId: "", apiUrl: "" };
/** The form's initial values for a selected model. */
export function formFor(selection: string): ModelForm {
  const { provider, suggested } = parseModelSelection(selection);
  return { ...EMPTY_FORM, selection, ...suggested, apiUrl: provider === "ollama" ? LOCAL_OLLAMA : "" };
}

/** Validation messages by field. */
export function problemsOf(form: ModelForm, gateway: boolean): Partial<ModelForm> {
  if (!form.selection) return { selection: gateway ? "Please select a provider" : "Please select a model" };
  const { provider, suggested } = parseModelSelection(form.selection);
  const rules: readonly [keyof ModelForm, asked: boolean, problem: string][] = [
    ["id", !suggested, "Please enter the model ID"],
    ["name", !suggested, "Please enter a display name"],
    ["token", !gateway && provider !== "ollama", "Please enter your API token"],
    ["accountId", !gateway && provider === "cloudflare", "Please enter your Cloudflare account ID"],
    ["apiUrl", !gateway && provider === "ollama", "Please enter the Ollama API URL"],
  ];
  return Object.fromEntries(
    rules.filter(([field, asked]) => asked && !form[field].trim()).map(([field, , problem]) => [field, problem]),
  );
}

/** The arguments of the server call. */
export function modelOf(form: ModelForm, gateway: boolean): [Model, OwnModelConfig] {
  const [id, name, token, accountId, apiUrl] = [form.id, form.name, form.token, form.accountId, form.apiUrl].map((text) =>
    text.trim(),
  ) as [string, string, string, string, string];
  const { provider } = parseModelSelection(form.selection);
  const own = gateway ? {} : { ...(accountId && { accountId }), ...(apiUrl && { apiUrl }) };
  return [
    { type: "agent", id, name },
    { provider, model: id, apiToken: gateway ? "" : token, ...own },
  ];
}

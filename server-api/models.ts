/** Settings for AI models, including custom models. */

export type ModelProvider = "cloudflare" | "anthropic" | "openai" | "google" | "ollama";

export type AiConfig = {
  /** The deployment provides models through its own gateway. If false, each person adds models with their own API token. */
  enabled: boolean;
  /** The person can't add custom models. */
  hosted: boolean;
  /** Providers that the gateway supports. */
  enabledProviders: string[];
};

/** How to reach a custom model. */
export type OwnModelConfig = {
  provider: ModelProvider;
  /** Model name at the provider. */
  model: string;
  /** Empty if requests go through the deployment's gateway. */
  apiToken: string;
  accountId?: string;
  apiUrl?: string;
};

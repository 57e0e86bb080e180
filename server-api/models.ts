/** Which models answer people, and how they bring their own. */

export type ModelProvider = "cloudflare" | "anthropic" | "openai" | "google" | "ollama";

export type AiConfig = {
  /** Models come with the deployment, and are asked through its gateway; else everybody brings a token for their own. */
  enabled: boolean;
  /** People use them as they are, and add none. */
  hosted: boolean;
  /** Those whose models the gateway reaches. */
  enabledProviders: string[];
};

/** How a model of the person's own is reached. */
export type OwnModelConfig = {
  provider: ModelProvider;
  /** The provider's name for the model. */
  model: string;
  /** Empty where the deployment's gateway asks it. */
  apiToken: string;
  accountId?: string;
  apiUrl?: string;
};

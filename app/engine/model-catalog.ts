/** A model in the engine's configuration. Without `attachment` and `modalities`, the engine treats it as text-only and drops images. */
export type CodeModel = {
  name: string;
  attachment: true;
  modalities: { input: ["text", "image"]; output: ["text"] };
  limit: { context: number; output: number };
};
export type CodeModels = Record<string, CodeModel>;
export type CodeCatalog = { models: CodeModels; defaultModel: string };

/**
 * Context window and output limit in tokens. Before a chat exceeds the context window, the engine summarises it and continues. Without the
 * limit, the engine notices only when the model rejects the request, and loses all of the agent's work since the last message.
 */
const LIMIT = { context: 200_000, output: 32_000 };

export const codeModelEntry = (name: string): CodeModel => ({
  name,
  attachment: true,
  modalities: { input: ["text", "image"], output: ["text"] },
  limit: LIMIT,
});

/** The model that every server offers, used when the list can't be read. */
export const FALLBACK_CODE_MODELS: CodeModels = { "velmo/pro": codeModelEntry("Velmo Pro") };
export const FALLBACK_CODE_MODEL = "velmo/velmo/pro";

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** Converts the server's list into the engine's models, with the first as the default. Returns null if the list contains none. */
export function codeModelsFromCatalog(catalog: unknown): CodeCatalog | null {
  const rows = (catalog as { data?: unknown } | null)?.data;
  if (!Array.isArray(rows)) return null;
  const models = new Map<string, CodeModel>();
  for (const row of rows) {
    const id = text(row?.id);
    if (id.startsWith("velmo/") && !models.has(id)) models.set(id, codeModelEntry(text(row.name) || id));
  }
  const [first] = models.keys();
  return first ? { models: Object.fromEntries(models), defaultModel: `velmo/${first}` } : null;
}

type Options = { fetch?: typeof fetch; timeout?: number; signal?: AbortSignal };

/** Fetches the models of the person's server. Returns null after an error or a timeout. */
export async function fetchCodeCatalog(proxyUrl: string, token: string, options: Options = {}): Promise<CodeCatalog | null> {
  const { fetch: get = fetch, timeout = 8_000, signal } = options;
  const late = AbortSignal.timeout(timeout);
  try {
    const answer = await get(`${proxyUrl.replace(/\/+$/, "")}/models`, {
      headers: { authorization: `Bearer ${token}` },
      signal: signal ? AbortSignal.any([late, signal]) : late,
    });
    return answer.ok ? codeModelsFromCatalog(await answer.json()) : null;
  } catch {
    return null;
  }
}

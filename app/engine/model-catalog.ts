/** What the engine is told of a model. Without the two fields in the middle it takes it for text-only and drops pictures. */
export type CodeModel = {
  name: string;
  attachment: true;
  modalities: { input: ["text", "image"]; output: ["text"] };
  limit: { context: number; output: number };
};
export type CodeModels = Record<string, CodeModel>;
export type CodeCatalog = { models: CodeModels; defaultModel: string };

/**
 * In tokens. Before a chat gets longer than this, the engine sums it up and goes on. Without a limit it learns of the end from the
 * model's refusal, and then forgets all that the agent did since the last message.
 */
const LIMIT = { context: 200_000, output: 32_000 };

export const codeModelEntry = (name: string): CodeModel => ({
  name,
  attachment: true,
  modalities: { input: ["text", "image"], output: ["text"] },
  limit: LIMIT,
});

/** The model that every server offers, for when the list cannot be read. */
export const FALLBACK_CODE_MODELS: CodeModels = { "velmo/pro": codeModelEntry("Velmo Pro") };
export const FALLBACK_CODE_MODEL = "velmo/velmo/pro";

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** The server's list as the engine's models; null when it names none. The first is the default. */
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

/** The models of the person's server; null when it does not say in time. Never fails. */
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

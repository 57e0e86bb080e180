import { join } from "node:path";
import { createSealingKeys } from "../../app/common/sealing-keys.ts";
import type { Model, ModelProvider, OwnModelConfig } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { StorageQuota } from "../storage-quota.ts";
import type { Store } from "../store.ts";

type Row = {
  account_id: string;
  id: string;
  name: string;
  provider: ModelProvider;
  token: Uint8Array;
  /** The person's account id at the provider. Some providers need it in their URL. */
  payer: string;
  address: string;
};
/** Base URL of each provider's chat completions API: the person's own URL, otherwise the public one. */
const ADDRESSES: Record<ModelProvider, (row: Pick<Row, "payer" | "address">) => string> = {
  anthropic: ({ address }) => address || "https://api.anthropic.com/v1",
  openai: ({ address }) => address || "https://api.openai.com/v1",
  google: ({ address }) => address || "https://generativelanguage.googleapis.com/v1beta/openai",
  cloudflare: ({ payer }) => `https://api.cloudflare.com/client/v4/accounts/${encodeURIComponent(payer)}/ai/v1`,
  ollama: ({ address }) => `${address || "http://localhost:11434"}/v1`,
};
const PROVIDERS = Object.keys(ADDRESSES) as ModelProvider[];

const clean = (text: unknown, most = 200) =>
  String(text ?? "")
    .trim()
    .slice(0, most);
function webAddress(text: unknown): string {
  const address = clean(text, 2_000).replace(/\/+$/, "");
  if (address && !/^https?:$/.test(URL.parse(address)?.protocol ?? "")) throw new PublicError("The API URL isn’t a web address.");
  return address;
}

/** Models that people added, each with an API key. The keys are encrypted; the encryption key is a file in the data folder. */
export function createOwnModels(store: Store, dataDir: string, reserve: StorageQuota["reserve"]) {
  store.define(`create table if not exists own_models (
    account_id text not null references accounts(id) on delete cascade,
    id text not null,
    name text not null,
    provider text not null,
    token blob not null,
    payer text not null,
    address text not null,
    primary key (account_id, id)
  );
  create table if not exists quick_models (
    account_id text primary key references accounts(id) on delete cascade,
    model_id text not null
  )`);
  const none = () => {
    throw new Error("This server has no secret store of the system.");
  };
  const keys = createSealingKeys({ encryptString: none, decryptString: none }, join(dataDir, "model-tokens.key"));

  return {
    list: (accountId: string): Model[] =>
      store
        .all<Row>("select * from own_models where account_id = ? order by rowid", accountId)
        .map(({ id, name }) => ({ id, name, type: "agent", builtIn: false })),
    /** The URL and API key of the account's model. Undefined if the account has no such model. */
    reach(accountId: string, id: string) {
      const row = store.get<Row>("select * from own_models where account_id = ? and id = ?", accountId, id);
      return (
        row && {
          provider: row.provider,
          url: `${ADDRESSES[row.provider](row)}/chat/completions`,
          token: () => keys.decryptString(Buffer.from(row.token)),
        }
      );
    },
    /** Adds a model. Replaces an existing one with the same id, for example to change its API key. */
    add(accountId: string, model: Partial<Model> | undefined, config: Partial<OwnModelConfig> | undefined) {
      const [id, name] = [clean(model?.id), clean(model?.name)];
      const provider = PROVIDERS.find((known) => known === config?.provider);
      if (!id || !name || !provider) throw new PublicError("A model needs an id, a name and a provider.");
      const token = keys.encryptString(clean(config?.apiToken, 10_000));
      reserve(accountId, token.length);
      store.replace("own_models", {
        account_id: accountId,
        id,
        name,
        provider,
        token,
        payer: clean(config?.accountId),
        address: webAddress(config?.apiUrl),
      });
    },
    remove(accountId: string, id: unknown) {
      if (!store.run("delete from own_models where account_id = ? and id = ?", accountId, String(id)))
        throw new PublicError("This model isn’t yours to delete.");
      store.run("delete from quick_models where account_id = ? and model_id = ?", accountId, String(id));
    },
    /** The account's model for small background tasks, or null. */
    quick: (accountId: string) =>
      store.get<{ model_id: string }>("select model_id from quick_models where account_id = ?", accountId)?.model_id ?? null,
    setQuick(accountId: string, id: unknown) {
      store.run("delete from quick_models where account_id = ?", accountId);
      if (id !== null) store.insert("quick_models", { account_id: accountId, model_id: String(id) });
    },
  };
}
export type OwnModels = ReturnType<typeof createOwnModels>;

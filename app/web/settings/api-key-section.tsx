/*
 * Lists the person's API keys, creates new ones and revokes old ones. `ApiKeySection` and
 * `CreateKey` share one query: a revoked key is filtered out of its cached value, while creating a
 * key loads the list again. A new key's secret goes up from `CreateKey` to the section, which then
 * shows it in place of the form until the person is done with it.
 */
import { type SyntheticEvent, useState } from "react";
import type { ApiKey } from "../../../server-api/index.ts";
import { API_KEY_LIMIT, API_KEY_NAME_MAX_LENGTH } from "../../common/api-keys.ts";
import { NewKey, useNewKey } from "../account/new-api-key.tsx";
import { mediumDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Button, ConfirmDialog, Plus, TextInput } from "../ui/index.ts";
import { SettingsPanel, SettingsRow } from "./panel.tsx";
import { useRequests } from "./team-requests.ts";

const apiKeys = defineQuery((api: AccountStub): PromiseLike<ApiKey[]> => api.listApiKeys(), { what: "API keys", freshFor: 0 });

/** API keys with which the person's own programs call the models. */
export function ApiKeySection() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: keys, failed, reload } = useQuery(apiKeys, api);
  // While this is set, `CreateKey` isn't rendered. Setting it back to null brings the form back
  // with an empty name, as it is mounted anew.
  const [secret, setSecret] = useNewKey("own");
  // The key and the open flag are kept apart so that closing changes only the flag. The dialog
  // stays mounted and still has the key's name for its title.
  const [revoked, setRevoked] = useState<{ key: ApiKey; open: boolean } | null>(null);

  // The dialog gets this promise from `onConfirm`, so the outcome matters to it as well as to the
  // list.
  async function revoke({ id, name }: ApiKey) {
    try {
      await api.revokeApiKey(id);
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Could not revoke the key"), variant: "error" });
      // Thrown on after the toast, so that the dialog doesn't take a failed revocation for a
      // finished one. It also keeps the key in the list below.
      throw error;
    }
    // The server has confirmed by now, so removing the one id locally is enough and no new request
    // is needed. If a reload has already dropped the key, the filter changes nothing.
    apiKeys.update([], (before) => before.filter((key) => key.id !== id));
    addToast({ title: `Revoked ${name}`, variant: "success" });
  }
  return (
    <SettingsPanel title="API keys">
      <div className="py-3">
        <p className="px-5 pt-1 pb-2 text-small text-ink-soft">
          For calling Velmo’s models from your own programs. A key spends your plan’s tokens, and can do nothing else with your
          account.
        </p>
        {secret ? (
          <div className="px-5 py-2">
            <NewKey secret={secret} onDone={() => setSecret(null)} />
          </div>
        ) : (
          <CreateKey full={(keys?.length ?? 0) >= API_KEY_LIMIT} onCreated={setSecret} />
        )}
      </div>
      {!keys && failed && (
        <div className="flex items-center justify-between gap-4 px-5 py-3">
          <p className="text-ink-soft">Couldn’t load your keys.</p>
          <Button onClick={reload}>Try again</Button>
        </div>
      )}
      {keys && keys.length > 0 && (
        <ul aria-label="API keys" className="divide-y divide-line">
          {keys.map((key) => (
            <li key={key.id} className="flex min-h-14 items-center gap-4 px-5 py-2">
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium">{key.name}</p>
                <p className="text-small text-ink-soft">
                  <code>{key.maskedKey}</code> · Created {mediumDate(key.createdAt)} ·{" "}
                  {key.lastUsedAt ? `Last used ${mediumDate(key.lastUsedAt)}` : "Not used yet"}
                </p>
              </div>
              <Button size="small" aria-label={`Revoke ${key.name}`} onClick={() => setRevoked({ key, open: true })}>
                Revoke
              </Button>
            </li>
          ))}
        </ul>
      )}
      {revoked && (
        <ConfirmDialog
          open={revoked.open}
          onOpenChange={(open) => setRevoked({ ...revoked, open })}
          title={`Revoke ${revoked.key.name}?`}
          description="Whatever uses this key stops working with its next request."
          confirmLabel="Revoke key"
          danger
          onConfirm={() => revoke(revoked.key)}
        />
      )}
    </SettingsPanel>
  );
}

/**
 * `full` comes from the number of loaded keys, and a list that hasn't arrived counts as 0. The
 * form can thus be used while the keys are loading or after they failed to load.
 */
function CreateKey({ full, onCreated }: { full: boolean; onCreated: (secret: string) => void }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { busy, run } = useRequests();
  const [name, setName] = useState("");
  // Judged on the trimmed text, the same text that is sent, so a name of spaces alone can't be
  // submitted.
  const isNamed = name.trim() !== "";
  function create(event: SyntheticEvent) {
    event.preventDefault();
    // Repeats the button's conditions, so `create` itself refuses a second request while one is
    // running, whichever way the submit came about.
    if (busy || !isNamed || full) return;
    void run("create", "Could not create a key", async () => {
      try {
        // Handing over the secret makes the section replace this form. What follows must therefore
        // not depend on the form still being mounted, and the reload uses only `api` and the query
        // at module level.
        onCreated((await api.createApiKey(name.trim())).secret);
      } finally {
        // The key may exist even if the response got lost. The list then offers to revoke it.
        void apiKeys.load(api, []);
      }
    });
  }
  return (
    <SettingsRow
      label={
        <label htmlFor="settings-new-key" className="font-medium">
          New key
        </label>
      }
    >
      <form onSubmit={create} className="flex min-w-0 flex-1 gap-2">
        <TextInput
          id="settings-new-key"
          className="h-8"
          placeholder={full ? `You have ${API_KEY_LIMIT} keys, which is the most` : "Where it will run, such as “Laptop”"}
          maxLength={API_KEY_NAME_MAX_LENGTH}
          disabled={full}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <Button type="submit" variant={isNamed ? "primary" : "secondary"} busy={busy !== null} disabled={full || !isNamed}>
          {!busy && <Plus />}
          Create key
        </Button>
      </form>
    </SettingsRow>
  );
}

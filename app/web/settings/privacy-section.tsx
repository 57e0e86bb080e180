import { useState } from "react";
import type { ConsentRecord } from "../../../server-api/index.ts";
import { isMissingMethodError } from "../foundation/errors.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { consent, useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Button, Notice, Spinner, Switch } from "../ui/index.ts";
import { SettingLabel, SettingsLine, SettingsPanel } from "./panel.tsx";

/** Consent to the use of the person's data. */
export function PrivacySection() {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value: record, failed, error, reload } = useQuery(consent, authenticatedApi);
  return (
    <SettingsPanel title="Privacy and data use">
      {record ? (
        <ConsentChoices record={record} />
      ) : !failed ? (
        <p className="p-5">
          <Spinner label="Loading your choices" />
        </p>
      ) : isMissingMethodError(error) ? (
        <p className="px-5 py-3.5 text-ink-soft">
          These choices can't be changed yet; they arrive with the next Velmo update. Until then, product analytics stays off.
        </p>
      ) : (
        <Notice tone="bad" className="m-5" action={<Button onClick={reload}>Try again</Button>}>
          Your choices could not be loaded.
        </Notice>
      )}
    </SettingsPanel>
  );
}

type Choices = Pick<ConsentRecord, "analytics" | "providerSharing">;

function ConsentChoices({ record }: { record: ConsentRecord }) {
  const { authenticatedApi } = useAuthenticatedApi();
  /** Unsaved changes. */
  const [changed, setChanged] = useState<Partial<Choices>>({});
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState("");
  const { analytics, providerSharing, answeredAt } = { ...record, ...changed };

  async function save() {
    setSaving(true);
    setError("");
    try {
      const saved = await authenticatedApi.setConsent({ analytics, providerSharing });
      consent.update([], () => saved);
      setChanged({});
    } catch (failure) {
      console.error("Failed to save what the person allows:", failure);
      setError("Could not save your choices. Try again.");
    } finally {
      setSaving(false);
    }
  }
  return (
    <>
      <ConsentRow
        title="Running the agent"
        body="Processing your chats and uploads so the agent can work. Required to use the product."
        checked={null}
      />
      <ConsentRow
        title="Product analytics"
        body="Anonymous-style usage events and page clicks sent to PostHog to improve the product. Off until you turn it on."
        checked={analytics}
        onChange={(next) => setChanged({ ...changed, analytics: next })}
      />
      <ConsentRow
        title="Extra sharing with model providers"
        body="Allow sharing content with third-party model providers beyond what a request strictly needs."
        checked={providerSharing}
        onChange={(next) => setChanged({ ...changed, providerSharing: next })}
      />
      <div className="flex items-center gap-3 px-5 py-3.5">
        <Button variant={Object.keys(changed).length ? "primary" : "secondary"} busy={saving} onClick={() => void save()}>
          Save choices
        </Button>
        {error && (
          <p role="alert" className="text-bad">
            {error}
          </p>
        )}
        {answeredAt && <p className="text-small text-ink-soft">Last answered {new Date(answeredAt).toLocaleDateString()}</p>}
      </div>
    </>
  );
}

/** One use of data with its switch; `checked` is null for a use that can't be turned off. */
function ConsentRow(props: { title: string; body: string; checked: boolean | null; onChange?: (checked: boolean) => void }) {
  const { title, body, checked, onChange } = props;
  return (
    <SettingsLine words={<SettingLabel title={title}>{body}</SettingLabel>}>
      {checked === null ? (
        <span className="text-small text-ink-soft">Required</span>
      ) : (
        <Switch aria-label={title} checked={checked} onCheckedChange={onChange} />
      )}
    </SettingsLine>
  );
}

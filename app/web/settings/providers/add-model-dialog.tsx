import { type ReactElement, type ReactNode, type SyntheticEvent, useId, useState } from "react";
import type { AiConfig, ModelProvider } from "../../../../server-api/index.ts";
import { friendlyErrorMessage } from "../../foundation/errors.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast, Button, Dialog, Disclosure, Field, OutsideLink, PasswordInput, Select, TextInput } from "../../ui/index.ts";
import {
  EMPTY_FORM,
  exampleOf,
  formFor,
  isGateway,
  LOCAL_OLLAMA,
  type ModelForm,
  modelOf,
  PROVIDER_LABELS,
  parseModelSelection,
  problemsOf,
  providerOptions,
} from "./model-form.ts";

const TOKEN_PLACEHOLDERS: Record<ModelProvider, string> = {
  anthropic: "sk-ant-…",
  openai: "sk-…",
  google: "AIza…",
  cloudflare: "Cloudflare API token",
  ollama: "(optional)",
};
const TOKEN_HINTS: Partial<Record<ModelProvider, string>> = {
  ollama: "Optional for local Ollama access",
  cloudflare:
    "An API token with Workers AI Read + Edit permissions (in the dashboard: Workers AI > Use REST API > Create a Workers AI API Token)",
};
/** Where each provider issues API tokens. */
const TOKEN_PAGES: Partial<Record<ModelProvider, string>> = {
  anthropic: "https://console.anthropic.com/settings/keys",
  openai: "https://platform.openai.com/api-keys",
  google: "https://aistudio.google.com/apikey",
  cloudflare: "https://dash.cloudflare.com/profile/api-tokens",
};

type Props = { config: AiConfig; onClose: () => void; onAdded: () => Promise<void> };

/** Adds a custom model with its provider's settings. Mount it only while it is open. */
export function AddModelDialog({ config, onClose, onAdded }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const gateway = isGateway(config);
  const [form, setForm] = useState(EMPTY_FORM);
  const [problems, setProblems] = useState<Partial<ModelForm>>({});
  const [busy, setBusy] = useState(false);
  const formId = useId();
  const chosen = form.selection ? parseModelSelection(form.selection) : null;
  const provider = chosen?.provider;
  const asksForToken = provider && !gateway;

  async function add(event: SyntheticEvent) {
    event.preventDefault();
    if (busy) return;
    const missing = problemsOf(form, gateway);
    setProblems(missing);
    if (Object.keys(missing).length) return;
    setBusy(true);
    try {
      await api.addModel(...modelOf(form, gateway));
      addToast({ title: "AI model added successfully", variant: "success" });
      onClose();
      void onAdded();
    } catch (error) {
      console.error("Failed to add model:", error);
      const description = friendlyErrorMessage(error, "Check the entries and try again.");
      addToast({ title: "Failed to add model", description, variant: "error" });
    } finally {
      setBusy(false);
    }
  }
  const input = (name: keyof ModelForm) => ({
    value: form[name],
    onChange(event: { target: { value: string } }) {
      setForm({ ...form, [name]: event.target.value });
      setProblems({ ...problems, [name]: undefined });
    },
  });
  const field = (name: keyof ModelForm, label: string, hint: ReactNode, control: ReactElement) => (
    <Field label={label} hint={hint} error={problems[name]}>
      {control}
    </Field>
  );
  return (
    <Dialog
      open
      onOpenChange={onClose}
      className="max-w-140"
      scrolls
      title="Add AI Model"
      dismissable={!busy}
      unsaved={Boolean(form.token || (chosen && !chosen.suggested && form.id))}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" form={formId} busy={busy} disabled={!chosen}>
            Add Model
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={add} className="relative grid gap-4" autoComplete="off">
        <Field label={gateway ? "Select Provider" : "Select Model"} error={problems.selection}>
          <Select
            value={form.selection || null}
            options={providerOptions(config)}
            placeholder={gateway ? "Choose a provider..." : "Choose an AI model..."}
            onChange={(selection) => {
              setForm(formFor(selection));
              setProblems({});
            }}
          />
        </Field>
        {provider && !chosen.suggested && (
          <>
            {field(
              "id",
              "Model ID",
              `The model identifier as specified by the provider (e.g., '${exampleOf(provider).id}')`,
              <TextInput {...input("id")} placeholder={`e.g., ${exampleOf(provider).id}`} />,
            )}
            {field(
              "name",
              "Display Name",
              "Human-readable name shown in the UI",
              <TextInput {...input("name")} placeholder={`e.g., ${exampleOf(provider).name}`} />,
            )}
          </>
        )}
        {asksForToken && (
          <>
            {provider === "cloudflare" &&
              field(
                "accountId",
                "Cloudflare Account ID",
                "The Cloudflare account to bill for Workers AI usage",
                <TextInput {...input("accountId")} placeholder="e.g., 0123456789abcdef0123456789abcdef" />,
              )}
            {field(
              "token",
              "API Token",
              <>
                {TOKEN_HINTS[provider] ?? `Your ${PROVIDER_LABELS[provider]} API token for billing`}
                {TOKEN_PAGES[provider] && (
                  <>
                    . <OutsideLink url={TOKEN_PAGES[provider]}>Get a token</OutsideLink>
                  </>
                )}
              </>,
              <PasswordInput {...input("token")} autoComplete="off" placeholder={TOKEN_PLACEHOLDERS[provider]} />,
            )}
            {provider === "ollama" &&
              field(
                "apiUrl",
                "API URL",
                "URL of your Ollama server",
                <TextInput {...input("apiUrl")} placeholder={LOCAL_OLLAMA} />,
              )}
            {provider !== "ollama" && provider !== "cloudflare" && (
              <Disclosure key={provider} summary="Advanced Settings">
                <div className="pt-2">
                  {field(
                    "apiUrl",
                    "API URL",
                    "Override the default API endpoint (useful for proxies like Cloudflare AI Gateway)",
                    <TextInput {...input("apiUrl")} placeholder="https://…" />,
                  )}
                </div>
              </Disclosure>
            )}
          </>
        )}
      </form>
    </Dialog>
  );
}

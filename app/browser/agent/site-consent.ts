/** Asks the person for permission when the agent first uses a site, and stores permanent permissions. */
import type { JsonFile } from "../../common/json-file.ts";
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import { currentSignal } from "../../tools/call-context.ts";
import {
  type Access,
  agentAccess,
  describeBlocked,
  isPreviewHostAllowed,
  PREVIEW_HOST,
  previewSite,
  programPort,
  readAllowedSites,
  siteOf,
  writeAllowedSites,
} from "./site-policy.ts";

export type Permit = { ok: true } | { ok: false; reason: string };
type Collaborators = {
  appUrl: string;
  /** Names of the person's saved servers. */
  servers: () => string[];
  /** File with the permanently allowed sites. */
  file: Pick<JsonFile<ReturnType<typeof writeAllowedSites>>, "load" | "save">;
  /** Shows the prompt in the visible chat. */
  ask: (question: QuestionOptions, signal: AbortSignal) => Promise<QuestionAnswer>;
};

/** An open prompt that several calls may share. It closes when the last of them is cancelled. */
type Pending = { answer: Promise<boolean>; waiting: number; over: AbortController };

export function createSiteConsent({ appUrl, servers, file, ask }: Collaborators) {
  let saved: Set<string> | null = null;
  const loadAlwaysSites = () => {
    saved ??= readAllowedSites(file.load());
    return saved;
  };
  /** Sites that are allowed until the engine stops. */
  const runSites = new Set<string>();
  const siteQuestions = new Map<string, Pending>();

  const allowed = () => new Set([...loadAlwaysSites(), ...runSites]);
  const access = (url: string): Access => agentAccess(url, { appUrl, allowed: allowed() });

  function allow(sites: readonly string[], isPermanent: boolean) {
    for (const site of sites) (isPermanent ? loadAlwaysSites() : runSites).add(site);
    if (isPermanent) file.save(writeAllowedSites(loadAlwaysSites()));
  }

  async function askAboutSite(site: string, signal: AbortSignal): Promise<boolean> {
    const { response, checkboxChecked } = await ask(
      {
        type: "question",
        buttons: ["Allow site", "Don’t allow"],
        defaultId: 1,
        cancelId: 1,
        noLink: true,
        checkboxLabel: `Always allow ${site}`,
        message: `Let Velmo Code use ${site}?`,
        detail: `Velmo Code wants to open and read pages on ${site} in the side panel’s browser. It can read pages and, when you ask it to, click and type on them (never in password or card fields, and it asks before anything that deletes, pays or publishes). If you are signed in to ${site} there, it sees your signed-in pages.`,
        view: {
          about: "site",
          where: "In the side panel’s browser, signed in as you are there",
          agreed: [
            {
              kind: "facts",
              facts: [
                ["Velmo can", "Read your pages there, click and type"],
                ["Asks first", "Before it pays, sends, publishes or deletes"],
                ["Never", "Fills in passwords or card numbers"],
              ],
            },
          ],
          wayBack: { undo: "“Clear browsing data” in the side panel’s browser ends this." },
        },
      },
      signal,
    );
    if (signal.aborted || response !== 0) return false;
    allow([site], checkboxChecked);
    return true;
  }

  /** Opens or joins the prompt about a site. Stops waiting when the tool call is cancelled. */
  async function answerAbout(site: string): Promise<boolean> {
    let question = siteQuestions.get(site);
    if (!question) {
      const over = new AbortController();
      const answer = askAboutSite(site, over.signal).finally(() => {
        if (siteQuestions.get(site) === question) siteQuestions.delete(site);
      });
      question = { answer, waiting: 0, over };
      siteQuestions.set(site, question);
    }
    const asked = question;
    asked.waiting++;
    const signal = currentSignal();
    const stopped = () => {
      if (--asked.waiting) return;
      asked.over.abort();
      // The next call opens a new prompt.
      if (siteQuestions.get(site) === asked) siteQuestions.delete(site);
    };
    if (signal?.aborted) stopped();
    signal?.addEventListener("abort", stopped, { once: true });
    try {
      return await asked.answer;
    } finally {
      signal?.removeEventListener("abort", stopped);
    }
  }

  return {
    /** Returns the stored decision, without asking. */
    access,
    /** Whether the agent may use a URL. Asks the person if the site is new. */
    async permitAgentSite(url: string): Promise<Permit> {
      const known = access(url);
      if (known === "allowed") return { ok: true };
      if (known === "blocked") return { ok: false, reason: describeBlocked(url, { appUrl, servers: servers() }) };
      const site = siteOf(url)!;
      if (await answerAbout(site)) return { ok: true };
      return {
        ok: false,
        reason: `The user did not allow Velmo Code to use ${site}. Do not try it again unless they ask; carry on without it, or ask them.`,
      };
    },
    /** Whether previewed pages may connect to a host, without asking. */
    mayPreviewReach: (host: string) => isPreviewHostAllowed(host, allowed()),
    /** Asks whether pages of this computer may connect to all these hosts. `place`: where the person sees the page. */
    async permitPreviewHosts(hosts: readonly string[], place = "the Preview"): Promise<boolean> {
      const isOne = hosts.length === 1;
      const port = programPort(hosts[0]!);
      const kinds = new Set(hosts.map((host) => (programPort(host) ? "program" : "site")));
      const what = [...kinds].map((kind) => (isOne ? kind : `${kind}s`)).join(" and ");
      const all = isOne ? (port ? `a program on this computer (port ${port})` : hosts[0]) : `${hosts.length} ${what}`;
      const { response, checkboxChecked } = await ask(
        {
          type: "question",
          buttons: ["Allow", "Don’t allow"],
          defaultId: 1,
          cancelId: 1,
          noLink: true,
          checkboxLabel: `Always allow ${isOne ? (port ? "this program" : hosts[0]) : `these ${what}`}`,
          message: `Let the page in ${place} connect to ${all}?`,
          detail: `${hosts.join("\n")}\n\nThe page can load data from there, and send its content and what you enter.`,
          view: {
            about: "site",
            agreed: [
              {
                kind: "facts",
                facts: [
                  [what[0]!.toUpperCase() + what.slice(1), hosts.join("\n")],
                  ["The page can", "Load data from there, and send its content and what you enter"],
                ],
              },
            ],
            wayBack: { undo: "“Clear browsing data” in the side panel’s browser ends this." },
          },
        },
        new AbortController().signal,
      );
      if (response !== 0) return false;
      const sites = hosts.flatMap((host) => previewSite(host) ?? []);
      allow(
        sites.map((site) => PREVIEW_HOST + site),
        checkboxChecked,
      );
      return true;
    },
    /** Revokes temporary permissions when the engine stops. */
    endRun: () => runSites.clear(),
    /** Revokes all permissions. */
    forget() {
      runSites.clear();
      loadAlwaysSites().clear();
      file.save(writeAllowedSites(loadAlwaysSites()));
    },
  };
}
export type SiteConsent = ReturnType<typeof createSiteConsent>;

/*
 * Lets a person create teams, pick one to look at, choose whose AI allowance to use, and delete
 * teams they own. The picked team is local state, while the active one comes from the server with
 * the list of teams, so the two can differ. One request runner is shared by the parts of the
 * panel, and its `busy` key disables buttons across them. After a change, the list and the
 * selected team's details are loaded again, as both show seat numbers. This also happens when the
 * person returns to the page, since payments are made elsewhere.
 */
import { type SyntheticEvent, useCallback, useEffect, useRef, useState } from "react";
import type { OrgDetail, OrgSummary } from "../../../server-api/index.ts";
import { billingStatus, usePaymentPolling } from "../billing/billing-data.ts";
import { longDate } from "../foundation/dates.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { activateTeam, teams } from "../foundation/teams.ts";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { addToast, Button, ConfirmDialog, IconButton, Plus, Spinner, TextInput, Trash2 } from "../ui/index.ts";
import { SettingsPanel, SettingsRow } from "./panel.tsx";
import { TeamDetail } from "./team-detail.tsx";
import { planLabel, type Requests, useRequests } from "./team-requests.ts";

/**
 * The details are kept apart from the list of teams and looked up by team id. `useQuery` takes the
 * id as an argument, `load` takes it in an array.
 */
const teamDetail = defineQuery((api: AccountStub, orgId: string): PromiseLike<OrgDetail> => api.getOrg(orgId), {
  what: "the team",
  freshFor: 0,
});

/** The person's teams: who pays for AI, and the details of the selected team. */
export function TeamSection() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: list, loading, error } = useQuery(teams, api);
  const [chosen, choose] = useState<string | null>(null);
  const requests = useRequests();
  const orgs = list?.orgs ?? [];
  // Worked out on each render, so it can't point to a team that is gone. If B was chosen from A
  // and B and is then deleted, A is selected. Without teams it is null, and only the form for a
  // new team shows.
  const selected = (orgs.find(({ orgId }) => orgId === chosen) ?? orgs[0])?.orgId ?? null;

  useEffect(() => {
    // Runs when the error changes, not on each render, so one failure gives one toast. Lost
    // connections aren't reported here.
    if (error && !isConnectionError(error)) addToast({ title: errorMessageOr(error, "Failed to load teams"), variant: "error" });
  }, [error]);
  // Loads the list and the details together. Without a selected team the second entry is null,
  // which `Promise.all` accepts. The callback changes only with `api` or the selection, which
  // keeps the hooks below from getting a new function on each render.
  const reload = useCallback(
    async () => void (await Promise.all([teams.load(api, []), selected && teamDetail.load(api, [selected])])),
    [api, selected],
  );
  // Seats are paid on the payment provider's page, and payments may take a while: reload on return.
  const reloadOnReturn = useCallback(() => {
    // Neither call is awaited: returning to the page shouldn't block anything, and the current
    // data stays visible.
    billingStatus.ensure(api, []);
    void reload();
  }, [api, reload]);
  useRefetchOnFocus(reloadOnReturn);
  usePaymentPolling(api, reload);

  // Only the first load shows the spinner; later reloads keep the list on screen. If the first
  // load fails, the panel still appears, with the form for a new team.
  if (!list && loading) {
    return (
      <SettingsPanel title="Team">
        <p role="status" className="flex items-center gap-2 px-5 py-4 text-ink-soft">
          <Spinner />
          Loading…
        </p>
      </SettingsPanel>
    );
  }
  return (
    <SettingsPanel title="Team">
      <div className="py-3">
        <p className="px-5 pt-1 pb-2 text-small text-ink-soft">
          Organizations are for seats and shared AI allowance. Workspace sharing still uses Share.
        </p>
        <NewTeam
          requests={requests}
          onCreated={async (orgId) => {
            // The list must contain the new team before it is chosen. Otherwise the selection
            // would fall back to the first team until the list arrived.
            await teams.load(api, []);
            choose(orgId);
          }}
        />
        {selected && (
          <OwnTeams
            orgs={orgs}
            activeOrgId={list?.activeOrgId ?? null}
            selected={selected}
            onChoose={choose}
            requests={requests}
          />
        )}
      </div>
      {selected && <ShownTeam orgId={selected} requests={requests} reload={reload} />}
    </SettingsPanel>
  );
}

function NewTeam({ requests: { busy, run }, onCreated }: { requests: Requests; onCreated: (orgId: string) => Promise<void> }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const [name, setName] = useState("");
  // Holds only the message about a missing name. Failed requests are shown as toasts by `run`.
  const [error, setError] = useState("");
  async function create(event: SyntheticEvent) {
    event.preventDefault();
    // The button isn't disabled by its own request, so this keeps a second submit from creating
    // another team.
    if (busy) return;
    if (!name.trim()) return setError("Team name is required.");
    const made = await run("create", "Could not create team", async () => {
      // `onCreated` is part of the request, so the button stays busy until the list is loaded and
      // the new team is selected.
      await onCreated((await api.createOrg(name.trim())).orgId);
    });
    // After a failure the name stays in the field for another try.
    if (!made) return;
    setName("");
    addToast({ title: "Team created", variant: "success" });
  }
  return (
    <SettingsRow
      label={
        <label htmlFor="settings-new-team" className="font-medium">
          New team name
        </label>
      }
    >
      <form onSubmit={create} className="min-w-0 flex-1">
        <div className="flex gap-2">
          <TextInput
            id="settings-new-team"
            className="h-8"
            placeholder="Acme"
            maxLength={100}
            value={name}
            aria-invalid={error ? true : undefined}
            aria-describedby={error ? "settings-new-team-said" : undefined}
            onChange={(event) => {
              setName(event.target.value);
              // Removes the message as soon as the person types, without checking the name again
              // before the next submit.
              setError("");
            }}
          />
          <Button
            type="submit"
            variant={name.trim() ? "primary" : "secondary"}
            busy={busy === "create"}
            disabled={busy !== null && busy !== "create"}
          >
            {busy !== "create" && <Plus />}
            Create team
          </Button>
        </div>
        {error && (
          <p id="settings-new-team-said" role="alert" className="mt-1.5 text-small text-bad">
            {error}
          </p>
        )}
      </form>
    </SettingsRow>
  );
}

/**
 * Text of the dialog for deleting a team. `paid` ends with a space because another sentence always
 * follows it. A team of 3 reads "All 3 members lose access…"; with a single member the text speaks
 * only of the team and its invitations.
 */
function whatGoes({ memberCount, paidUntil }: OrgSummary): string {
  const paid = paidUntil ? `Its seats are paid until ${longDate(paidUntil)}, and nothing is refunded. ` : "";
  return memberCount > 1
    ? `All ${memberCount} members lose access to this team and its AI allowance, and pending invites stop working. ${paid}This cannot be undone.`
    : `The team and its pending invites are removed. ${paid}This cannot be undone.`;
}

/**
 * `selected` is the team whose details are shown, `activeOrgId` the one whose AI allowance is
 * used. Null there means the personal allowance.
 */
type OwnTeamsProps = {
  orgs: readonly OrgSummary[];
  activeOrgId: string | null;
  selected: string;
  onChoose: (orgId: string) => void;
  requests: Requests;
};

/**
 * The list of teams with its actions. Clicking a team only selects it; the buttons below the list
 * make the selected team active or go back to the personal allowance.
 */
function OwnTeams({ orgs, activeOrgId, selected, onChoose, requests: { busy, run } }: OwnTeamsProps) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  /** The team in the "Leave team" dialog, and whether the dialog is open. */
  const [leaving, setLeaving] = useState<{ team: OrgSummary; open: boolean } | null>(null);
  // Both buttons run under the key "active", so this records which one was pressed and should show
  // progress.
  const [switching, setSwitching] = useState<"team" | "personal">("team");

  // An id activates that team; null goes back to the personal allowance.
  async function activate(orgId: string | null) {
    setSwitching(orgId ? "team" : "personal");
    const done = await run("active", "Could not switch team", () => activateTeam(api, orgId));
    if (!done) return;
    addToast({ title: orgId ? "Using team AI allowance" : "Using personal AI allowance", variant: "success" });
  }
  // Doesn't use `run`, so the shared `busy` stays as it is; the promise goes to the dialog
  // instead, which has its own busy label.
  async function remove({ orgId, name }: OrgSummary) {
    try {
      await api.deleteOrg(orgId);
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Could not delete team"), variant: "error" });
      // Thrown again after the toast, so that the dialog gets a rejected promise and not one that
      // looks like success.
      throw error;
    }
    // Not awaited, so the dialog needn't wait for the list. Once the list arrives without this
    // team, the selection moves to the first remaining one.
    void teams.load(api, []);
    addToast({ title: `Deleted ${name}`, variant: "success" });
  }
  // True only for the button that was pressed. The other one is disabled meanwhile, as `busy` is
  // set but its own `waits` is false.
  const waits = (which: typeof switching) => busy === "active" && switching === which;
  return (
    <SettingsRow className="items-start" label={<h3 className="pt-1.5 font-medium">Your teams</h3>}>
      <div className="min-w-0 flex-1">
        <ul aria-label="Your teams" className="-mx-3">
          {orgs.map((team) => (
            <li
              key={team.orgId}
              className={`flex items-center rounded-control pr-1.5 hover:bg-tint ${team.orgId === selected ? "bg-tint" : ""}`}
            >
              <button
                type="button"
                aria-pressed={team.orgId === selected}
                onClick={() => onChoose(team.orgId)}
                className="flex min-h-9 min-w-0 flex-1 items-center gap-3 rounded-control px-3 text-left focus-visible:-outline-offset-2"
              >
                <span className="min-w-0 flex-1 truncate font-medium">{team.name}</span>
                <span className="text-small text-ink-soft">
                  {planLabel(team)} · {team.memberCount}/{team.seatLimit} seats
                  {team.orgId === activeOrgId && (
                    <>
                      {" · "}
                      <span className="text-good">active</span>
                    </>
                  )}
                </span>
              </button>
              {team.role === "owner" ? (
                <IconButton label={`Delete ${team.name}`} size="small" danger onClick={() => setLeaving({ team, open: true })}>
                  <Trash2 />
                </IconButton>
              ) : (
                <span className="w-7" />
              )}
            </li>
          ))}
        </ul>
        <div className="mt-2 flex flex-wrap gap-2">
          <Button
            busy={waits("team")}
            disabled={(busy !== null && !waits("team")) || selected === activeOrgId}
            onClick={() => void activate(selected)}
          >
            Use team AI
          </Button>
          <Button
            busy={waits("personal")}
            disabled={(busy !== null && !waits("personal")) || activeOrgId === null}
            onClick={() => void activate(null)}
          >
            Use personal AI
          </Button>
        </div>
      </div>
      {leaving && (
        <ConfirmDialog
          open={leaving.open}
          onOpenChange={(open) => setLeaving({ ...leaving, open })}
          title={`Delete ${leaving.team.name || "team"}?`}
          description={whatGoes(leaving.team)}
          confirmLabel="Delete"
          busyLabel="Deleting..."
          danger
          onConfirm={() => remove(leaving.team)}
        />
      )}
    </SettingsRow>
  );
}

/** The selected team. While it loads, the previous team stays visible but inactive. */
function ShownTeam({ orgId, requests, reload }: { orgId: string; requests: Requests; reload: () => Promise<void> }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value, failed } = useQuery(teamDetail, api, orgId);
  // The last team that could be shown. A ref is enough, because it is written and read in the same
  // render.
  const before = useRef<OrgDetail>(undefined);
  // While another team loads there is no value and no failure, so the previous team stays. A
  // failure without a value clears it, so the old team isn't left standing in for one that can't
  // be loaded.
  if (value || failed) before.current = value;
  const team = before.current;
  if (!team) return null;
  // After switching from A to B, A stays in place but can't be used, as its id differs from
  // `orgId`. When B arrives, the new `key` mounts `TeamDetail` afresh, so a typed seat number,
  // address or invitation link of A doesn't carry over to B.
  return (
    <div inert={team.orgId !== orgId} className="py-3 transition-opacity inert:opacity-50">
      <TeamDetail key={team.orgId} team={team} requests={requests} reload={reload} />
    </div>
  );
}

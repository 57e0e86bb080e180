/*
 * Builds the account menu behind the avatar button from several sources at once: the session, the
 * avatar picture, the theme, the AI configuration, the teams and the detected desktop download.
 * Each source decides which items appear, so the menu fills up as their values arrive. Most items
 * simply navigate; theme and team are radio groups whose check mark follows the shared state and
 * not a local copy. Signing out goes through `signOut`, which may ask first.
 */
import { useNavigate } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { areTasksWorking } from "../../engine/task-badges.ts";
import { useAvatarUrl } from "../../foundation/avatars.ts";
import { isDesktop } from "../../foundation/desktop.ts";
import { askToConfirm } from "../../foundation/dialogs.tsx";
import { detectBrowserDownload, getSiteOrigin } from "../../foundation/downloads.ts";
import type { ThemeMode } from "../../foundation/look/theme.ts";
import { useTheme } from "../../foundation/look/theme-provider.tsx";
import { useQuery } from "../../foundation/query-cache.ts";
import { aiConfig } from "../../foundation/selected-model.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { activateTeam, useTeams } from "../../foundation/teams.ts";
import { avatarInitials } from "../../sharing/avatar-looks.ts";
import {
  Avatar,
  CircleHelp,
  Download,
  FileText,
  KeyRound,
  Lock,
  LogOut,
  Menu,
  MenuItem,
  MenuRadioGroup,
  MenuSeparator,
  MenuSub,
  Monitor,
  Moon,
  ShieldCheck,
  Sun,
  User,
  Users,
  Zap,
} from "../../ui/index.ts";

/**
 * The entries go unchanged into the radio group, and the chosen `value` goes straight to
 * `setThemeMode`.
 */
const THEMES: { value: ThemeMode; icon: ReactNode; label: string }[] = [
  { value: "system", icon: <Monitor />, label: "Same as this computer" },
  { value: "light", icon: <Sun />, label: "Light" },
  { value: "dark", icon: <Moon />, label: "Dark" },
];

/**
 * Stands for "no team" in the radio group, whose team options use organization ids as values. It
 * must differ from every `orgId`, and it is turned back into null before `activateTeam` is called.
 */
const PERSONAL = "";

/** Avatar button with the account menu. With `name`, the button also shows the person's name. */
export function ProfileMenu({ name }: { name?: string }) {
  const { authenticatedApi, currentUser, isAdmin, logout } = useAuthenticatedApi();
  // `||` also replaces an empty name. The fallback feeds only the avatar; the text beside it comes
  // from the `name` prop.
  const accountName = currentUser?.name || "U";
  const picture = useAvatarUrl(authenticatedApi, currentUser?.id);
  const { themeMode, setThemeMode } = useTheme();
  const navigate = useNavigate();
  // A falsy result leaves the download item out of the menu.
  const download = detectBrowserDownload(isDesktop());
  // Until the configuration has a value, `ai` is empty and the menu offers Providers. Upgrade plan
  // needs both flags: with `enabled` true and `hosted` false, Providers stays.
  const ai = useQuery(aiConfig, authenticatedApi).value;
  // An `activeOrgId` of null or undefined selects the personal entry. The whole team group is left
  // out when `orgs` is empty, and teams with a plan other than "team" are listed but can't be
  // chosen.
  const { orgs, activeOrgId } = useTeams(authenticatedApi);

  // Asks for confirmation only when it would interrupt something, then ends the session. Declining
  // leaves both the session and the running task alone.
  async function signOut() {
    // Signing out also stops the local coding engine, which uses the account's session.
    const stops = areTasksWorking() && {
      title: "Sign out while a task is working?",
      message: "Signing out stops the task where it is.",
      confirmLabel: "Sign out",
      icon: <LogOut />,
    };
    // `stops` is false when no task is working, so the first test is true and `askToConfirm` isn't
    // called. Otherwise `logout` runs only after a truthy answer.
    if (!stops || (await askToConfirm(stops))) await logout();
  }
  // An undefined `name` and an empty one differ here. Undefined keeps the button at the avatar's
  // width, while an empty string still lets it stretch, though no text is shown. In both cases
  // `filter(Boolean)` drops the name, so the label is "Open profile menu" without a trailing
  // colon.
  return (
    <Menu
      side="top"
      className="min-w-55"
      trigger={
        <button
          type="button"
          aria-label={["Open profile menu", name].filter(Boolean).join(": ")}
          title="Open profile menu"
          className={`flex items-center gap-2.5 rounded-full text-left ${name === undefined ? "flex-none" : "min-w-0 flex-1"}`}
        >
          <Avatar name={accountName} letters={avatarInitials(accountName)} src={picture} />
          {name && <span className="min-w-0 truncate">{name}</span>}
        </button>
      }
    >
      <MenuItem icon={<User />} onSelect={() => void navigate({ to: "/profile" })}>
        Profile
      </MenuItem>
      {ai?.enabled && ai.hosted ? (
        <MenuItem icon={<Zap />} onSelect={() => void navigate({ to: "/profile", hash: "billing" })}>
          Upgrade plan
        </MenuItem>
      ) : (
        <MenuItem icon={<KeyRound />} onSelect={() => void navigate({ to: "/providers" })}>
          Providers
        </MenuItem>
      )}
      {download && (
        <MenuItem icon={<Download />} onSelect={() => window.location.assign(download.url)}>
          {download.label}
        </MenuItem>
      )}
      {isAdmin && (
        <MenuItem icon={<ShieldCheck />} onSelect={() => void navigate({ to: "/admin" })}>
          Admin
        </MenuItem>
      )}
      <MenuSub icon={<Sun />} label="Theme">
        <MenuRadioGroup value={themeMode} options={THEMES} onChange={setThemeMode} />
      </MenuSub>
      {orgs.length > 0 && (
        <>
          <MenuSeparator />
          <MenuRadioGroup
            value={activeOrgId ?? PERSONAL}
            options={[
              { value: PERSONAL, icon: <User />, label: "Personal AI" },
              ...orgs.map(({ orgId, name, plan }) => ({
                value: orgId,
                icon: <Users />,
                label: name,
                ...(plan !== "team" && { disabled: true, description: "No paid seats" }),
              })),
            ]}
            // If the server rejects the change, the check mark stays at the current team.
            onChange={(id) =>
              void activateTeam(authenticatedApi, id === PERSONAL ? null : id).catch((error) =>
                console.error("Failed to switch the team:", error),
              )
            }
          />
        </>
      )}
      <MenuSeparator />
      <MenuItem
        icon={<CircleHelp />}
        onSelect={() => window.open(`${getSiteOrigin()}/support/`, "_blank", "noopener,noreferrer")}
      >
        Help & support
      </MenuItem>
      <MenuItem icon={<FileText />} onSelect={() => void navigate({ to: "/terms" })}>
        Terms
      </MenuItem>
      <MenuItem icon={<Lock />} onSelect={() => void navigate({ to: "/privacy" })}>
        Privacy
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={<LogOut />} danger onSelect={() => void signOut()}>
        Sign out
      </MenuItem>
    </Menu>
  );
}

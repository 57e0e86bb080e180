import type { ComponentType } from "react";
import {
  Bell,
  CreditCard,
  Hammer,
  type Icon,
  Keyboard,
  KeyRound,
  Languages,
  Lock,
  MessageCircle,
  Paintbrush,
  ShieldCheck,
  Trash2,
  User,
} from "../ui/index.ts";
import { AccountSection } from "./account-section.tsx";
import { ApiKeySection } from "./api-key-section.tsx";
import { AppearanceSettings } from "./appearance-section.tsx";
import { UsageBillingSection } from "./billing-section.tsx";
import { AppBuildSettings } from "./builds-section.tsx";
import { DeleteAccountSection } from "./delete-section.tsx";
import { PasswordSection } from "./password-section.tsx";
import { NotificationSettings, SendKeySettings, ShortcutList, VoiceLanguageSetting } from "./preference-sections.tsx";
import { PrivacySection } from "./privacy-section.tsx";

import { TeamSection } from "./team-section.tsx";

export type SettingsSection = {
  /** The URL fragment that links to the section. */
  key: string;
  label: string;
  icon: Icon;
  /** Marks the entry as dangerous: its actions can't be undone. */
  danger?: boolean;
  /** One or more `SettingsPanel`s. While it renders nothing, the navigation omits its entry. */
  Content: ComponentType;
};

const PlanAndTeam = () => (
  <>
    <UsageBillingSection />
    <TeamSection />
  </>
);

/** All sections of the settings page, in order. To add a section, add its record here. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  { key: "account", label: "Account", icon: User, Content: AccountSection },
  { key: "appearance", label: "Appearance", icon: Paintbrush, Content: AppearanceSettings },
  { key: "notifications", label: "Notifications", icon: Bell, Content: NotificationSettings },
  { key: "chat", label: "Chat", icon: MessageCircle, Content: SendKeySettings },
  { key: "shortcuts", label: "Keyboard shortcuts", icon: Keyboard, Content: ShortcutList },
  { key: "language", label: "Language", icon: Languages, Content: VoiceLanguageSetting },
  { key: "builds", label: "App builds", icon: Hammer, Content: AppBuildSettings },
  { key: "billing", label: "Plan and team", icon: CreditCard, Content: PlanAndTeam },
  { key: "api-keys", label: "API keys", icon: KeyRound, Content: ApiKeySection },
  { key: "security", label: "Password", icon: Lock, Content: PasswordSection },
  { key: "privacy", label: "Privacy and data", icon: ShieldCheck, Content: PrivacySection },
  { key: "delete", label: "Delete account", icon: Trash2, danger: true, Content: DeleteAccountSection },
];

import type { ComponentType } from "react";
import { CreditCard, type Icon, User } from "../ui/index.ts";
import { AccountSection } from "./account-section.tsx";
import { BillingSection } from "./billing-section.tsx";

export type SettingsSection = {
  /** The page's address with "#" and this leads to it. */
  key: string;
  label: string;
  icon: Icon;
  /** Its entry warns: what is done there can't be taken back. */
  danger?: boolean;
  /** One `SettingsPanel` or several. As long as it draws nothing, the list has no entry for it. */
  Content: ComponentType;
};

/** Everything on the settings page, in its order. To add a section, add its record. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  { key: "account", label: "Account", icon: User, Content: AccountSection },
  { key: "billing", label: "Plan and team", icon: CreditCard, Content: BillingSection },
];

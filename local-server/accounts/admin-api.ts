/*
 * Gives an administrator's page its calls for changing site settings, users' plans, blueprints,
 * formats, published sites and startup registrations. Each method reaches the services through one
 * getter that first asks whether the account is still an administrator, then hands the work to a
 * single service. This class adds only the input checks for site texts, the accent color and the
 * banner type. Refusals made here are thrown as PublicError, before anything is stored.
 */
import {
  AGENT_INSTRUCTIONS_MAX_LENGTH,
  ANNOUNCEMENT_MAX_LENGTH,
  BANNER_TONES,
  SITE_NAME_MAX_LENGTH,
} from "../../app/common/deployment-limits.ts";
import type { AdminApi, AdminSettings, FormatChanges, PlanChange } from "../../server-api/index.ts";
import { PageTarget } from "../page-target.ts";
import { PublicError } from "../public-error.ts";
import type { Services } from "../services.ts";

/**
 * Turns whatever the page sent into a string: null and undefined become an empty text. Length
 * counts UTF-16 units, and a text of exactly the maximum passes. With a maximum of 100, a text of
 * 103 is refused as too long by 3.
 */
function checked(text: unknown, most: number): string {
  const written = String(text ?? "");
  if (written.length > most) throw new PublicError(`That is too long by ${written.length - most} characters.`);
  return written;
}

/** The RPC object of an administrator. Works only as long as the account is an administrator. */
export class AdminTarget extends PageTarget implements AdminApi {
  static override readonly takesLongTexts = { setSiteLogo: 0 };
  #services: Services;
  /**
   * A function instead of a stored boolean, because the page keeps this object: someone who loses
   * the rights is refused on the next call, without a new connection.
   */
  #isAdmin: () => boolean;
  #name: string;
  constructor(services: Services, isAdmin: () => boolean, name: string) {
    super();
    this.#services = services;
    this.#isAdmin = isAdmin;
    this.#name = name;
  }
  /** All methods get the services here, so the administrator's rights are checked on every call. */
  get #open(): Services {
    if (!this.#isAdmin()) throw new PublicError("Only administrators can do that.");
    return this.#services;
  }

  getSettings(): AdminSettings {
    const { settings, siteLogo, connections, formats, sites } = this.#open;
    const { siteName, accentColor, banner, bannerColor, announcement, instanceInstructions } = settings();
    const logo = siteLogo.get();
    // Fields that were never set or were reset get defaults, so the page needs no null checks for
    // them. A missing logo is the exception: its key is left out.
    return {
      siteName: siteName ?? "",
      ...(logo && { siteLogo: logo }),
      accentColor: accentColor ?? "",
      banner: { text: banner ?? "", color: bannerColor ?? "info" },
      announcement: announcement ?? "",
      instanceInstructions,
      resourceVendors: connections.directory(),
      formats: formats.entries(),
      sites: sites.config(),
    };
  }
  setSiteName(name: string) {
    // The getter runs before the arguments are evaluated, so a person without rights gets the
    // rights message, not the length message.
    this.#open.settings.change({ siteName: checked(name, SITE_NAME_MAX_LENGTH) });
  }
  setSiteLogo(png: Uint8Array | null) {
    return this.#open.siteLogo.set(png);
  }
  setAccentColor(color: string) {
    // Accepts three or six hex digits in either case: "#fff" and "#A0B1C2" pass, "fff" and "#ffff"
    // don't. The empty string skips the pattern because it means a reset.
    if (color !== "" && !/^#([0-9a-f]{3}|[0-9a-f]{6})$/i.test(color)) throw new PublicError("Write the color as #rrggbb.");
    // A reset is stored as null, which getSettings turns back into an empty string.
    this.#open.settings.change({ accentColor: color || null });
  }
  setBanner(text: string, tone: string) {
    // An exact match against the known tones. Taking the found value also narrows the type from
    // string to a tone.
    const bannerColor = BANNER_TONES.find((known) => known === tone);
    if (!bannerColor) throw new PublicError("There is no such banner type.");
    // Text and color go into one change. If the text is too long, checked throws first and the old
    // color stays too.
    this.#open.settings.change({ banner: checked(text, ANNOUNCEMENT_MAX_LENGTH), bannerColor });
  }
  setAnnouncement(text: string) {
    this.#open.settings.change({ announcement: checked(text, ANNOUNCEMENT_MAX_LENGTH) });
  }
  setInstanceInstructions(text: string) {
    this.#open.settings.change({ instanceInstructions: checked(text, AGENT_INSTRUCTIONS_MAX_LENGTH) });
  }

  listUsers() {
    return this.#open.userList.list();
  }
  getBillingSettings() {
    return this.#open.billing.ownSettings();
  }
  /**
   * Throws if billing is switched off. The setting decides how plans are sold from now on: as
   * subscriptions, or once for 30 days. Subscriptions that already run keep renewing. Returns the
   * settings as read after the change.
   */
  setAutoRenewPlans(on: boolean) {
    this.#open.billing.renewByThemselves(on);
    return this.getBillingSettings();
  }
  setUserBillingPlan(email: string, plan: string, username: string, change: PlanChange) {
    return this.#open.userList.changePlan(email, plan, username, change);
  }

  setGatekeeperMode(vendorId: string, mode: string) {
    this.#open.connections.setMode(vendorId, mode);
  }
  setResourceEnabled(vendorId: string, urlPattern: string, enabled: boolean) {
    this.#open.connections.offerResource(vendorId, urlPattern, enabled);
  }

  isBlueprintFeatured(id: string) {
    return this.#open.blueprints.isFeatured(id);
  }
  setBlueprintFeatured(id: string, featured: boolean) {
    this.#open.blueprints.feature(id, featured);
  }
  promoteFormat(blueprintId: string) {
    this.#open.formats.promote(blueprintId);
  }
  updateFormat(blueprintId: string, changes: FormatChanges) {
    this.#open.formats.update(blueprintId, changes);
  }
  removeFormat(blueprintId: string) {
    this.#open.formats.remove(blueprintId);
  }
  setFormatOrder(blueprintIds: string[]) {
    this.#open.formats.order(blueprintIds);
  }

  listSites() {
    return this.#open.sites.listAll();
  }
  setSitesDisabled(disabled: boolean) {
    this.#open.sites.pause(disabled);
  }
  setSiteSuspended(slug: string, suspended: boolean, reason?: string) {
    this.#open.sites.suspend(slug, suspended, reason);
  }
  setSiteDomain(slug: string, domain: string, on: boolean) {
    return this.#open.sites.setDomain(slug, domain, on);
  }

  listStartupRegistrations(status?: string) {
    return this.#open.startups.list(status);
  }
  /**
   * The deciding administrator's name comes from this object, not from the page, so a caller can't
   * enter somebody else's.
   */
  approveStartupRegistration(username: string, updatedAt?: number) {
    return this.#open.startups.decide(username, { status: "approved", by: this.#name, updatedAt });
  }
  rejectStartupRegistration(username: string, reason: string, updatedAt?: number) {
    return this.#open.startups.decide(username, { status: "rejected", by: this.#name, reason, updatedAt });
  }
  resendStartupRegistrationEmail(username: string) {
    return this.#open.startups.writeAgain(username);
  }
}

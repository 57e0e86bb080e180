/*
 * Keeps each account's connections in a table and changes them through pages with a random key in
 * their URL. Connecting, widening and signing in again only record a pending page; the row is
 * written when the form is posted, and the account's listeners are then told. Services without a
 * sign-in skip the page and get a row directly, some of them as a side effect of listing.
 * Administrators' settings narrow what can be newly connected, while access to a URL is decided
 * from the stored row's grants and expiry.
 */
import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { RpcStub } from "capnweb";
import { readBody } from "../../app/common/loopback-server.ts";
import type {
  AddableGatekeeper,
  ConnectedAccountsListener,
  ConnectorResource,
  GatekeeperFrame,
  GatekeeperVendor,
  OpenedPage,
  ResourceVendor,
} from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { escapeHtml, sendDone, sendPage } from "../pages.ts";
import { PublicError } from "../public-error.ts";
import type { createSettings } from "../settings.ts";
import { pickerFrame } from "../simulated-services/picker.ts";
import type { OutsideService } from "../simulated-services/service.ts";
import { AMBIENT_VENDORS, patternAccepts, VENDORS } from "../simulated-services/vendors.ts";
import type { Store } from "../store.ts";

/**
 * The grants are a JSON array of URL patterns, and expired is 0 or 1.
 */
type Row = { id: string; vendor_id: string; name: string; granted: string; expired: number };
/** A pending vendor page: the account to connect or change, and the resources to request. */
type PendingPage = { accountId: string; vendor: GatekeeperVendor; wanted: string[]; row?: Row; expires: number };
type Listener = RpcStub<ConnectedAccountsListener>;

export type Connections = ReturnType<typeof createConnections>;

const PAGE_LIFETIME = 30 * 60_000;
/**
 * Lookups by id return these very objects, not copies, which the identity comparisons with the
 * ambient vendors further down depend on.
 */
const KNOWN = [...VENDORS, ...AMBIENT_VENDORS];

/** Accounts at external services that people have connected, and the simulated pages for connecting them. */
export function createConnections(
  store: Store,
  settings: ReturnType<typeof createSettings>,
  ownUrl: string,
  services: Partial<Record<string, OutsideService>>,
) {
  store.define(`create table if not exists connections (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    vendor_id text not null,
    name text not null,
    granted text not null,
    expired integer not null,
    created integer not null
  )`);
  // Listeners are grouped by account id, so a change reaches only the owner's subscriptions.
  const audiences = new ListenersByTopic<Listener>();
  // Pending pages live in memory under their key, so a restart makes their URLs useless.
  const errands = new Map<string, PendingPage>();

  const vendorOf = (id: unknown) => KNOWN.find((vendor) => vendor.id === id);
  /** Filters out services and resources that administrators have disabled. Existing connections still work. */
  function offered(vendors: GatekeeperVendor[]): GatekeeperVendor[] {
    const { connectorModes, resourcesOff } = settings();
    // A service without a stored mode counts as offered. The result holds copies with fewer
    // resources, so the shared vendor objects stay whole, and callers must compare by id rather
    // than identity.
    return vendors
      .filter(({ id }) => connectorModes[id] !== "disabled")
      .map((vendor) => {
        const off = resourcesOff[vendor.id] ?? [];
        return { ...vendor, supportedResources: vendor.supportedResources.filter(({ urlPattern }) => !off.includes(urlPattern)) };
      });
  }
  // Asks about the service and the resource together: an enabled service with this one pattern
  // switched off gives false.
  const mayConnect = (vendorId: string, pattern: string) =>
    offered(KNOWN).some(
      ({ id, supportedResources }) => id === vendorId && supportedResources.some(({ urlPattern }) => urlPattern === pattern),
    );
  const isEverybodys = (vendorId: string) => settings().connectorModes[vendorId] === "enabled";
  // The account is part of the query, so someone else's connection looks the same as one that
  // doesn't exist.
  const rowOf = (accountId: string, id: unknown) =>
    store.get<Row>("select * from connections where id = ? and account_id = ?", String(id), accountId);

  function describe(listener: Listener, row: Row) {
    const vendor = vendorOf(row.vendor_id);
    // A row whose service is no longer among the known ones is skipped, and the listener hears
    // nothing of it.
    if (!vendor) return;
    // Services without a sign-in are stored with an empty name, and the listener then gets no name
    // fields at all.
    const account = {
      ...(row.name && { displayName: row.name, uniqueName: row.name }),
      grantedResourceUrlPatterns: JSON.parse(row.granted),
    };
    releaseCall(listener.add(row.id, account, vendor.description, vendor.supportedResources, !row.expired, vendor.id));
  }
  // Call this after the row is written or deleted: it reads the row again and reports an addition
  // if it is there and a removal if not.
  function tellOf(accountId: string, id: string) {
    const row = rowOf(accountId, id);
    audiences.of(accountId).tell((listener) => (row ? describe(listener, row) : releaseCall(listener.remove(id))));
  }

  // Gives both the row and its vendor or throws, so callers need no checks of their own for a
  // foreign or deleted connection.
  function own(accountId: string, id: unknown) {
    const row = rowOf(accountId, id);
    const vendor = vendorOf(row?.vendor_id);
    if (!row || !vendor) throw new PublicError("That account is no longer connected.");
    return { row, vendor };
  }
  function openPage(errand: Omit<PendingPage, "expires">): OpenedPage {
    // Expired pages are cleared only when a new one is opened, which is why answering a page
    // checks the time again.
    for (const [old, { expires }] of errands) if (expires < Date.now()) errands.delete(old);
    // 24 random bytes become 32 URL-safe characters. The page is found by this key alone, so it
    // must not be guessable.
    const key = randomBytes(24).toString("base64url");
    errands.set(key, { ...errand, expires: Date.now() + PAGE_LIFETIME });
    return { url: `${ownUrl}/gatekeeper/connect/${key}` };
  }

  /** Adds a service that needs no sign-in. */
  function addAmbient(accountId: string, vendor: GatekeeperVendor) {
    const id = randomUUID();
    store.insert("connections", {
      id,
      account_id: accountId,
      vendor_id: vendor.id,
      name: "",
      granted: "[]",
      expired: 0,
      created: Date.now(),
    });
    tellOf(accountId, id);
  }
  /** The account's services that need no sign-in. Adds the services that the settings enable for everyone. */
  function ambient(accountId: string): { connectionId: string; vendor: GatekeeperVendor }[] {
    const find = () => store.all<Row>("select * from connections where account_id = ?", accountId);
    const has = new Set(find().map((row) => row.vendor_id));
    // Listing can therefore write rows and notify listeners. A service that is enabled for
    // everyone is added only if the account has no row for it, so repeated calls add nothing more.
    for (const vendor of AMBIENT_VENDORS) if (isEverybodys(vendor.id) && !has.has(vendor.id)) addAmbient(accountId, vendor);
    // Read again to include the rows just added. Connections made through a sign-in page have no
    // ambient vendor and drop out here.
    return find().flatMap((row) => {
      const vendor = AMBIENT_VENDORS.find(({ id }) => id === row.vendor_id);
      return vendor ? [{ connectionId: row.id, vendor }] : [];
    });
  }

  /** Stores the choices from the vendor's page. */
  function settle({ accountId, vendor, wanted, row: opened }: PendingPage, form: URLSearchParams) {
    // Read the connection again: it may have changed or been deleted while the page was open.
    const row = opened && rowOf(accountId, opened.id);
    // A page opened for an existing connection must not create it anew after it was deleted. For a
    // first connection there is no opened row, and this check doesn't apply.
    if (opened && !row) return false;
    const id = row?.id ?? randomUUID();
    // The form comes from the browser and may name any pattern, so only those this page was opened
    // for are kept.
    const allowed = form.getAll("allow").filter((pattern) => wanted.includes(pattern));
    // New grants are added to the stored ones: with ["a"] stored and "a" and "b" ticked, the
    // result is ["a","b"]. On an existing id only the grants and the expiry change, so the name
    // and the creation time stay. A new name is trimmed and cut to 100 characters, and a blank one
    // becomes "Someone".
    store.run(
      `insert into connections (id, account_id, vendor_id, name, granted, expired, created) values (?, ?, ?, ?, ?, ?, ?)
       on conflict (id) do update set granted = excluded.granted, expired = excluded.expired`,
      id,
      accountId,
      vendor.id,
      row?.name ?? (form.get("name")?.trim().slice(0, 100) || "Someone"),
      JSON.stringify([...new Set([...JSON.parse(row?.granted ?? "[]"), ...allowed])]),
      form.has("expired") ? 1 : 0,
      Date.now(),
    );
    tellOf(accountId, id);
    return true;
  }

  return {
    /** The services that people can sign in to. */
    vendors: () => offered(VENDORS),
    mayConnect,
    /** All services, with the administrators' settings. */
    directory(): ResourceVendor[] {
      const { connectorModes, resourcesOff } = settings();
      // Disabled services and resources stay in this list with their flag off, so that they can be
      // switched on again. A service without stored settings appears as enabled and "optional",
      // with its resources on.
      return KNOWN.map(({ id, description, supportedResources }) => ({
        vendorId: id,
        displayName: description.displayName,
        ...(description.logo && { logo: description.logo }),
        enabled: connectorModes[id] !== "disabled",
        autoProvisions: AMBIENT_VENDORS.some((vendor) => vendor.id === id),
        ambientMode: connectorModes[id] ?? "optional",
        resources: supportedResources.map(({ urlPattern, title, description }) => {
          return { urlPattern, title, description, enabled: !resourcesOff[id]?.includes(urlPattern) };
        }),
      }));
    },
    setMode(vendorId: unknown, mode: unknown) {
      const vendor = vendorOf(vendorId);
      // Only a service without a sign-in can be "optional", which lets people add it themselves
      // instead of having it added for everyone.
      const modes = AMBIENT_VENDORS.some(({ id }) => id === vendorId)
        ? (["disabled", "optional", "enabled"] as const)
        : (["disabled", "enabled"] as const);
      // Searching the list narrows the unknown input to a permitted mode, and anything else ends
      // in the error below.
      const known = modes.find((item) => item === mode);
      if (!vendor || !known) throw new PublicError("This service can’t be switched that way.");
      settings.change({ connectorModes: { ...settings().connectorModes, [vendor.id]: known } });
    },
    offerResource(vendorId: unknown, urlPattern: unknown, on: unknown) {
      const vendor = vendorOf(vendorId);
      const pattern = vendor?.supportedResources.find((resource) => resource.urlPattern === urlPattern)?.urlPattern;
      if (!vendor || !pattern) throw new PublicError("This service has no such resource.");
      const { resourcesOff } = settings();
      // The pattern is taken out first and added back only when it is switched off, so it can't be
      // listed twice. With ["a","b"] off, switching "b" off again leaves ["a","b"], and switching
      // it on leaves ["a"].
      const others = (resourcesOff[vendor.id] ?? []).filter((item) => item !== pattern);
      // Only a literal true switches the resource on; any other value switches it off. The other
      // services' lists are carried over unchanged.
      settings.change({ resourcesOff: { ...resourcesOff, [vendor.id]: on === true ? others : [...others, pattern] } });
    },

    subscribe({ accountId, signal }: Session, listener: Listener) {
      // Runs before the listener joins, so services added here reach the newcomer through the list
      // below and not a second time as an update.
      ambient(accountId);
      return audiences.of(accountId).add(listener, signal, (newcomer) => {
        for (const row of store.all<Row>("select * from connections where account_id = ? order by created", accountId)) {
          describe(newcomer, row);
        }
        // Sent after the existing connections, oldest first, so the listener can tell where the
        // initial list ends.
        releaseCall(newcomer.ready());
      });
    },

    connect(accountId: string, vendorId: unknown, patterns?: string[] | null): OpenedPage {
      const vendor = offered(VENDORS).find(({ id }) => id === vendorId);
      if (!vendor) throw new PublicError("This deployment doesn’t offer that service.");
      const grantable = vendor.supportedResources.filter((resource) => resource.grantable);
      // Without patterns the page asks for each grantable resource still offered. An empty list
      // isn't replaced and gives a page without checkboxes.
      return openPage({ accountId, vendor, wanted: patterns ?? grantable.map((resource) => resource.urlPattern) });
    },
    widen(accountId: string, id: unknown, patterns: string[]): OpenedPage {
      const { row, vendor } = own(accountId, id);
      // The vendor comes from the full list here, so patterns that administrators have switched
      // off are removed before the page asks for them.
      return openPage({ accountId, row, vendor, wanted: patterns.filter((pattern) => mayConnect(vendor.id, pattern)) });
    },
    // Asking for nothing new keeps the grants as they are, so posting the form only sets the
    // expiry again.
    reconnect: (accountId: string, id: unknown): OpenedPage => openPage({ accountId, ...own(accountId, id), wanted: [] }),
    disconnect(accountId: string, id: unknown) {
      const { row, vendor } = own(accountId, id);
      // Such a service would return at the next listing, so removing it is refused. The mode alone
      // isn't enough to tell, since services with a sign-in can also be set to "enabled".
      if (isEverybodys(vendor.id) && AMBIENT_VENDORS.includes(vendor))
        throw new PublicError(`${vendor.description.displayName} is on for everyone here.`);
      store.run("delete from connections where id = ?", row.id);
      // With the row gone, this tells the listeners of a removal.
      tellOf(accountId, row.id);
    },

    /** The services without a sign-in that the account hasn't added. */
    addable(accountId: string): AddableGatekeeper[] {
      // Listing first adds what is enabled for everyone, so those services count as added and
      // aren't offered again.
      const added = new Set(ambient(accountId).map(({ vendor }) => vendor.id));
      return offered(AMBIENT_VENDORS).filter(({ id }) => !added.has(id));
    },
    /** Adds a service without a sign-in, unless the account has it already. */
    provision(accountId: string, vendorId: unknown) {
      const vendor = AMBIENT_VENDORS.find(({ id }) => id === vendorId);
      // An unknown id finds no vendor and equals none of the added ones, so it goes on to the
      // error below. A service already present returns quietly, even if it has been disabled
      // since.
      if (ambient(accountId).some((added) => added.vendor === vendor)) return;
      if (!vendor || !offered([vendor]).length) throw new PublicError("This deployment doesn’t offer that service.");
      addAmbient(accountId, vendor);
    },
    ambient,
    // Undefined for a vendor that has no simulated service behind it.
    serviceOf: (vendorId: string): OutsideService | undefined => services[vendorId],
    /** Whether the settings mark the URL as private: a workspace that connects to it can't be shared. */
    isPrivate: (address: string): boolean => settings().privateAddresses.some((pattern) => patternAccepts(pattern, address)),
    /** The URL pattern of the service's resource that matches the URL. */
    patternOf: (vendorId: string, address: string): string | undefined =>
      vendorOf(vendorId)?.supportedResources.find(({ urlPattern }) => patternAccepts(urlPattern, address))?.urlPattern,
    /** Whether the URL can be read without an account. */
    isPublic: (vendorId: string, address: string): boolean =>
      vendorOf(vendorId)?.supportedResources.some(
        ({ urlPattern, auth }) => auth?.method === "none" && patternAccepts(urlPattern, address),
      ) ?? false,
    /** The frame in which the person selects one resource of the pattern. */
    configure(accountId: string, id: unknown, urlPattern: unknown): GatekeeperFrame {
      const { row, vendor } = own(accountId, id);
      const resource = vendor.supportedResources.find((item) => item.urlPattern === urlPattern);
      const granted: string[] = JSON.parse(row.granted);
      // A resource that isn't grantable needs only an account that hasn't expired, while a
      // grantable one must also be among the stored grants.
      if (!resource || row.expired || (resource.grantable && !granted.includes(resource.urlPattern)))
        throw new PublicError("This account may not reach that.");
      // The choices are fetched through a callback, and null stands for a service that can't list
      // any.
      return pickerFrame(resource, () => services[vendor.id]?.choices?.(row.id, resource.urlPattern) ?? null);
    },

    // True for an expired connection too, so this says nothing about whether it can reach a URL.
    has: (accountId: string, id: unknown): boolean => rowOf(accountId, id) !== undefined,
    /** The vendor and resource through which a connected account reaches the URL. Null if it has no access. */
    reach(accountId: string, id: unknown, address: string): { vendor: GatekeeperVendor; resource: ConnectorResource } | null {
      const row = rowOf(accountId, id);
      const vendor = vendorOf(row?.vendor_id);
      if (!row || !vendor || row.expired) return null;
      const granted: string[] = JSON.parse(row.granted);
      // A matching resource without its grant is passed over, so a later one that also matches the
      // URL can still give access.
      const resource = vendor.supportedResources.find(
        ({ urlPattern, grantable }) => patternAccepts(urlPattern, address) && (!grantable || granted.includes(urlPattern)),
      );
      return resource ? { vendor, resource } : null;
    },

    /** Serves the simulated vendor's page, where a person connects an account, signs in to it again, or grants access to more resources. */
    async answer(request: IncomingMessage, response: ServerResponse, key: string) {
      const errand = errands.get(key);
      // An unknown key and an expired one get the same answer, a page with status 410.
      if (!errand || errand.expires < Date.now()) {
        const body = "<p>This page was already used. Start again in Velmo.</p>";
        return sendPage(response, { title: "Nothing to connect", body, status: 410 });
      }
      const { vendor, wanted, row } = errand;
      const service = vendor.description.displayName;
      if (request.method === "POST") {
        const form = new URLSearchParams((await readBody(request, 10_000))?.toString("utf8"));
        // The key is deleted first, for Cancel as well as for a submitted form, so later visits to
        // the URL find nothing pending.
        if (errands.delete(key) && form.has("cancel"))
          return sendDone(response, "Nothing was changed. You can close this window.");
        // False means that the connection was deleted while its page was open, and nothing was
        // stored.
        if (!settle(errand, form)) {
          const body = "<p>This account was disconnected meanwhile. Connect it anew in Velmo.</p>";
          return sendPage(response, { title: "Nothing was changed", body, status: 410 });
        }
        return sendDone(response, `${service} is connected. You can close this window.`);
      }
      // Only the requested resources appear, ticked in advance, so the person narrows the request
      // by clearing boxes.
      const choices = vendor.supportedResources
        .filter(({ urlPattern }) => wanted.includes(urlPattern))
        .map(({ title, urlPattern }) => {
          const box = `<input type="checkbox" name="allow" value="${escapeHtml(urlPattern)}" checked>`;
          return `<label class="choice">${box} ${escapeHtml(title)} <span class="note">${escapeHtml(urlPattern)}</span></label>`;
        });
      // The form has no action and posts back to its own URL, which carries the key. The account
      // name is asked for only on a first connection, and formnovalidate lets Cancel go through
      // while that required field is empty.
      sendPage(response, {
        title: row ? `${service}: ${row.name}` : `Connect ${service}`,
        body: `<p>${escapeHtml(service)} is played by this computer, for trying out connections.</p><form method="post">
          ${row ? "" : '<label>Account<input name="name" required autofocus placeholder="ann@example.com"></label>'}
          ${choices.length ? `<fieldset><legend>Velmo may reach</legend>${choices.join("")}</fieldset>` : ""}
          <label class="choice"><input type="checkbox" name="expired"> Let this sign-in expire at once</label>
          <button>${row ? "Allow" : "Connect"}</button><button name="cancel" formnovalidate class="quiet">Cancel</button></form>`,
      });
    },
  };
}

/*
 * Runs the connection feature against a served instance, acting both as the client that receives
 * account updates and as the person who fills in the vendor's page. The long test is one sequence:
 * each step relies on the grants and the expiry left by the steps before it. The table before it
 * checks URL pattern matching by itself.
 */
import { RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import type { AccountDescription, ConnectedAccountsListener } from "../../server-api/index.ts";
import { patternAccepts } from "../simulated-services/vendors.ts";
import { serve } from "../testing.ts";

/**
 * Mirrors what the server reports, so the tests can check the pushed updates and not only the
 * results of calls.
 */
class Accounts extends RpcTarget implements ConnectedAccountsListener {
  known = new Map<string, { name?: string; granted?: string[]; valid?: boolean }>();
  isReady = false;
  add(id: string, account: AccountDescription, _vendor: unknown, _resources: unknown, valid?: boolean) {
    this.known.set(id, { name: account.uniqueName, granted: account.grantedResourceUrlPatterns, valid });
  }
  remove(id: string) {
    this.known.delete(id);
  }
  ready() {
    this.isReady = true;
  }
}

// The rows fix the matching rules: a named part covers exactly one path segment, a closing star
// covers several, the host must match up to its end and at the dot, and the scheme counts. Text
// that isn't a URL matches nothing.
test.each([
  ["https://drive.example/folders/:folder", "https://drive.example/folders/a", true],
  ["https://drive.example/folders/:folder", "https://drive.example/folders/a/b", false],
  ["https://drive.example/folders/:folder", "https://drive.example/folders", false],
  ["https://drive.example/folders/:folder", "https://drive.example.evil/folders/a", false],
  ["https://*.chat.example/c/*", "https://team.chat.example/c/1/2", true],
  ["https://*.chat.example/c/*", "https://evilchat.example/c/1", false],
  ["https://*", "http://plain.example/", false],
  ["https://*", "https://any.example/x", true],
  ["https://*", "not an address", false],
])("%s accepts %s: %s", (pattern, address, accepted) => expect(patternAccepts(pattern, address)).toBe(accepted));

test("an account is connected on the vendor's page, reaches only allowed resources, and can expire", async () => {
  const server = await serve();
  const { api } = await server.signUp();
  const page = new Accounts();
  const following = await api.subscribeConnectedAccounts(page);
  // The server calls the listener over RPC, so its state changes some time after the subscription
  // returns and has to be polled.
  await vi.waitFor(() => expect(page.isReady).toBe(true), 10_000);
  const [folder, document] = (await api.listGatekeeperVendors())[0]!.supportedResources.map(({ urlPattern }) => urlPattern);
  const submit = (url: string, form: [string, string][]) => fetch(url, { method: "POST", body: new URLSearchParams(form) });

  const connecting = await api.connectAccount("sample-drive", [folder!]);
  expect(await (await fetch(connecting.url)).text()).toContain("Connect Sample Drive");
  // A forged form can't allow more than was requested, and the page works once.
  await submit(connecting.url, [
    ["name", "ann"],
    ["allow", folder!],
    ["allow", document!],
  ]);
  expect((await submit(connecting.url, [["name", "again"]])).status).toBe(410);
  await vi.waitFor(() => expect([...page.known.values()]).toEqual([{ name: "ann", granted: [folder], valid: true }]), 10_000);
  // The server picks the id, and the client learns it only through the listener.
  const [id] = [...page.known.keys()];

  const workspace = await api.newBrimlo();
  const gatekeeper = await workspace.newGatekeeper(id!, "https://drive.example/folders/reports");
  expect(await gatekeeper!.describe()).toEqual({ title: "Folder reports", url: "https://drive.example/folders/reports" });
  expect(await gatekeeper!.getCreationSpec()).toEqual({ type: "gatekeeper", vendorId: "sample-drive" });
  // Only folders were granted so far, so the document is out of reach until the next step adds its
  // pattern.
  expect(await workspace.newGatekeeper(id!, "https://drive.example/documents/1")).toBeNull();
  await submit((await api.ensureAccountResources(id!, [document!])).url, [["allow", document!]]);
  expect(await workspace.newGatekeeper(id!, "https://drive.example/documents/1")).not.toBeNull();

  const stranger = await server.signUp("Eve");
  // Another user gets null for the same id although the URL is granted, because accounts are
  // looked up together with their owner.
  expect(await (await stranger.api.newBrimlo()).newGatekeeper(id!, "https://drive.example/folders/reports")).toBeNull();
  await expect(stranger.api.reconnectAccount(id!)).rejects.toThrow("no longer connected");

  // Signing in again with the expiry box ticked keeps the grants but marks the account invalid, so
  // a folder that worked before now gives null.
  await submit((await api.reconnectAccount(id!)).url, [["expired", "on"]]);
  await vi.waitFor(() => expect(page.known.get(id!)?.valid).toBe(false), 10_000);
  expect(await workspace.newGatekeeper(id!, "https://drive.example/folders/reports")).toBeNull();
  following[Symbol.dispose]();
  await api.disconnectAccount(id!);
  // The subscription ended before the account was disconnected, so no removal reaches the page and
  // its copy still holds one account.
  expect(page.known.size).toBe(1);
});

import { Resolver } from "node:dns/promises";
import { request } from "node:http";
import { newWebSocketRpcSession, type RpcStub, RpcTarget } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { IDEMPOTENT_CALL } from "../../app/common/idempotent-calls.ts";
import type { Workspace } from "../../server-api/index.ts";
import { connectDrive, serve, writeApp } from "../testing.ts";

// Tests start servers, some restart them, and several wait for real timers, one of them for 7
// seconds.
vi.setConfig({ testTimeout: 60_000 });
// The server's memory quota is a quarter of this, so that few messages exceed it.
vi.mock("node:v8", async (load) => ({
  ...(await load<object>()),
  // A quarter of 1,000,000,000 bytes is 250 MB. The last test sends messages estimated at 80 MB:
  // three make 240 MB and still fit, the fourth makes 320 MB and doesn't.
  getHeapStatistics: () => ({ heap_size_limit: 1_000_000_000 }),
}));

/**
 * The sum is stored and returned by each call, so an answer tells how many calls ran: `add(2)`
 * gives 2 the first time, and 4 if it runs again.
 */
const COUNTER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  add(count) {
    const sum = (this.ctx.storage.kv.get("sum") ?? 0) + count;
    this.ctx.storage.kv.put("sum", sum);
    return sum;
  }
}`;

/**
 * Tests recognize this app by its title in the page and by the word “counts” in its script.
 */
const makeApp = (workspace: RpcStub<Workspace>, title = "Counter") =>
  writeApp(workspace, title, { "server.js": COUNTER, "client.js": "document.body.append('counts');" });

/**
 * The methods depend on the app's code, so they are typed by name alone, and calls need a `!`. The
 * stub sends a call of whatever name; a wrong one fails only when the server answers.
 */
type Calls = Record<string, (...values: unknown[]) => Promise<unknown>>;

/**
 * The app is written but not published, so a test has to call `publishSite` before visitors can
 * reach it. The settings go to the server as they are.
 */
async function begin(settings = {}) {
  const server = await serve(settings);
  const { port } = new URL(server.url);
  const { api } = await server.signUp();
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  return {
    server,
    api,
    workspace,
    app: await makeApp(workspace),
    /** Requests a path as a browser does that was led here by this host name. */
    get: (name: string, path = "/") =>
      new Promise<{ status?: number; text: string }>((resolve, reject) => {
        request({ port, path, host: "127.0.0.1", headers: { host: `${name}:${port}`, accept: "text/html" } }, async (answer) => {
          let text = "";
          for await (const part of answer) text += part;
          resolve({ status: answer.statusCode, text });
        })
          .on("error", reject)
          .end();
      }),
    /** Publishes an app at plan.localhost with these methods and a connection PLAN to a document of its owner. */
    async publishPlan(methods: string) {
      // The connection is bound before the site is published, so the first visitor already meets
      // an app that has it. The app's code reaches it as `this.env.PLAN`. Each `open` starts
      // another session of the owner.
      const plan = await workspace.newGatekeeper(await connectDrive(api), "https://drive.example/documents/spring-launch-plan");
      const code = `import { DurableObject, RpcTarget } from "cloudflare:workers";\nexport class Brimlo extends DurableObject {${methods}}`;
      const app = await writeApp(workspace, "Plan", { "client.js": "", "server.js": code });
      await app.bindWithSuggestedName(await plan!.getId());
      await app.publishSite("plan");
      return { app, open: async () => (await app.connectToBrimlo()) as unknown as Calls };
    },
    /** Opens a WebSocket session with the site `name` from a page of the origin `from`. */
    visit(name: string, { from = name, path = "/.velmo/app" } = {}) {
      // Host and origin are set separately, so a test can act as a page of one site that connects
      // to another. The session is returned before the socket is open: a refused connection shows
      // up as a rejected call, not as an error here.
      const headers = { host: `${name}:${port}` };
      const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { origin: `http://${from}:${port}`, headers });
      return newWebSocketRpcSession(socket as unknown as globalThis.WebSocket) as unknown as Calls;
    },
  };
}

test("visitors of a sheet can only read it, whatever they send", async () => {
  const { api, get, visit } = await begin();
  const workspace = (await api.newBrimloFromBlueprint("spreadsheet")) as unknown as RpcStub<Workspace>;
  const sheet = workspace.getBrimlo((await workspace.getMetadata()).defaultBrimloId!);
  const own = (await sheet.connectToBrimlo()) as unknown as Calls;
  await own.change!({ "cell/1/A1": { value: "Rye" } }, 0, {});
  await sheet.publishSite("prices");
  const visitor = visit("prices.localhost");
  expect(await visitor.look!(0)).toMatchObject({ records: { "cell/1/A1": { value: "Rye" } } });
  // The refusals alone wouldn't prove that nothing happened, so the owner reads the cell again
  // afterwards.
  for (const [name, ...values] of [
    ["change", { "cell/1/A1": null }, 0],
    ["removeSheet", "Sheet1"],
  ] as const)
    await expect(visitor[name]!(...values)).rejects.toThrow("Visitors can only read this.");
  expect(await own.look!(0)).toMatchObject({ records: { "cell/1/A1": { value: "Rye" } } });
  expect((await get("prices.localhost")).text).toContain("<html data-read-only>");
});

test("a published app is served only under its own host name, and that name serves nothing else", async () => {
  // The price list has an effect below: it makes “shop” a name that no app can take.
  const { server, workspace, app, get, visit } = await begin({ domainPrices: { "shop.localhost": 99_900 } });
  expect((await app.getSite()).published).toBeUndefined();
  // One character is too short and 64 are one too many. The others have a hyphen at an end or
  // contain a dot, which would make two labels of the host name.
  for (const refused of ["a", "-ab", "ab-", "x".repeat(64), "a.b"])
    await expect(app.publishSite(refused)).rejects.toThrow("Use 2–63");
  // "shop" is reserved: sold domains end in "-shop".
  for (const kept of ["velmo-app", "shop"]) await expect(app.publishSite(kept)).rejects.toThrow("is taken");
  // Spaces around the name are dropped and capitals lowered, so the address becomes `my-site`.
  const { published } = await app.publishSite(" My-Site ");
  expect(published).toMatchObject({
    slug: "my-site",
    url: `http://my-site.localhost:${new URL(server.url).port}`,
    suspended: false,
  });

  // Paths that the app doesn't define give its page, so that it can have addresses of its own.
  // This includes paths below /api, which have no special meaning under a site's name.
  expect((await get("my-site.localhost", "/any/page")).text).toContain("<title>Counter</title>");
  expect((await get("my-site.localhost", "/.velmo/app.js")).text).toContain("counts");
  expect((await get("my-site.localhost", "/api/site-logo")).text).toContain("<title>Counter</title>");
  expect(await get("other.localhost")).toMatchObject({ status: 404 });
  expect(await visit("my-site.localhost").add!(2)).toBe(2);
  // A visitor's session ends at the app's object. A name that the app doesn't define is refused
  // there.
  await expect(visit("my-site.localhost").authenticate!("token")).rejects.toThrow("no method “authenticate”");

  const second = await makeApp(workspace, "Second");
  await expect(second.publishSite("my-site")).rejects.toThrow("Another app is published");
  await second.publishSite("second");
  // In turn: a page of one site calling another site's app, a site calling the API under its own
  // name, the same under a name without a site, and a site calling the API at the server's own
  // address.
  for (const [name, from, path] of [
    ["my-site.localhost", "second.localhost", "/.velmo/app"],
    ["my-site.localhost", "my-site.localhost", "/api"],
    ["other.localhost", "other.localhost", "/api"],
    ["127.0.0.1", "my-site.localhost", "/api"],
  ] as const) {
    await expect(Promise.resolve(visit(name, { from, path }).ping!())).rejects.toThrow();
  }

  const unbuilt = await writeApp(workspace, "Unbuilt", { "client.js": "const = 1;" });
  await expect(unbuilt.publishSite("unbuilt")).rejects.toThrow(/page can’t be built.*client\.js:1: Expected/s);
  // Broken server code doesn't prevent publishing, unlike a broken page. The owner gets file and
  // line of an error in the page, but visitors get one general sentence: the pattern is anchored
  // at both ends, so added details would fail the test.
  const broken = await writeApp(workspace, "Broken", { "server.js": "export class Brimlo {", "client.js": "" });
  await broken.publishSite("broken");
  await expect(visit("broken.localhost").add!(1)).rejects.toThrow(/^This site doesn’t work at the moment. Try again later.$/);
});

test("methods that an app restricts to its workspace fail for visitors of its site", async () => {
  const { publishPlan, visit, workspace } = await begin();
  // The static list `forMembers` names the methods that visitors can't call. `order` isn't in it
  // and stays open to them.
  const { open } = await publishPlan(`
    static forMembers = ["orders"];
    order(name) { if (!name) throw new Error("Write a name."); this.names = [...(this.names ?? []), name.trim()]; }
    orders() { return this.names; }`);
  let logged = "";
  class Logs extends RpcTarget {
    event(_chat: unknown, entries: unknown) {
      logged += JSON.stringify(entries);
    }
  }
  // Subscribed before the first visit, so that entries from all the calls below are collected.
  await workspace.subscribeToConsoleLogs(new Logs() as never);
  const visitor = visit("plan.localhost");
  await visitor.order!("Nora");
  await expect(visitor.orders!()).rejects.toThrow(/^This is only for the people who run this site.$/);
  // Only unexpected errors are logged for the app's developer.
  await expect(visitor.order!()).rejects.toThrow("Write a name.");
  // The number 5 passes the app's own check, because it isn't empty, and then fails at `trim`.
  // That is a mistake in the code, not a message meant for the visitor.
  await expect(visitor.order!(5)).rejects.toThrow();
  // This error came last. Waiting for its entry first gives the two checks below a meaning: with
  // an empty log they would pass too early.
  await vi.waitFor(() => expect(logged).toContain("name.trim is not a function"), 10_000);
  expect(logged).not.toContain("This is only for");
  expect(logged).not.toContain("Write a name.");
  // The names are kept in memory and not in storage, so this asks only for the name that the owner
  // has just added.
  await (await open()).order!("Tom");
  expect(await (await open()).orders!()).toContain("Tom");
});

test("a visitor's repeated call runs once, also after a server restart", async () => {
  const { server, workspace, app, visit } = await begin();
  await app.publishSite("tables");
  // Each call opens a new session, as a page does after a lost connection. Only the key tells the
  // server that it is the same call.
  const add = (key: string, count: number) => visit("tables.localhost")[IDEMPOTENT_CALL]!(key, "add", count);
  // Both arrive while neither has a result yet. If each of them ran, the answers would be 2 and 4.
  expect(await Promise.all([add("first", 2), add("first", 2)])).toEqual([2, 2]);
  // Many results of another app don't replace this one.
  const other = await writeApp(workspace, "Other", {
    "client.js": "",
    "server.js": `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  fill(size) { this.ctx.storage.kv.put("size", size); return "x".repeat(size); }
}`,
  });
  await other.publishSite("other");
  const visitor = visit("other.localhost");
  // The four results have different keys and take 60 MB together. Each call also stores a new
  // size, so it changes data as `add` does.
  for (let count = 1; count <= 4; count++) await visitor[IDEMPOTENT_CALL]!(`${count}`, "fill", 15_000_000 + count);
  await server.restart();
  // The first key still gives its old result after the restart, and the sum stays 2. The second
  // key adds 3 and gives 5. The first key then gives 2 again, where another run would give 7.
  expect([await add("first", 2), await add("second", 3), await add("first", 2)]).toEqual([2, 5, 2]);
});

test("a repeated call doesn't repeat the app's request to a connection", async () => {
  const { publishPlan } = await begin();
  const { open } = await publishPlan(`
    async order() { await this.env.PLAN.read(); return this.count = (this.count ?? 0) + 1; }
    look() { return this.looks = (this.looks ?? 0) + 1; }`);
  // The key stays the same while each call has a session of its own.
  const order = async () => (await open())[IDEMPOTENT_CALL]!("order", "order", "tea");
  const look = async () => (await open())[IDEMPOTENT_CALL]!("look", "look", "tea");
  // `order` asks a connection, so its result is kept and the repetition gives 1 again. `look`
  // neither asks a connection nor stores anything, so it simply runs again and counts to 2.
  expect([await order(), await look(), await order(), await look()]).toEqual([1, 1, 1, 2]);
});

test("unpublishing a site disconnects its visitors, and the address stays reserved for its owner", async () => {
  const { server, api: owner, app, get, visit } = await begin();
  await app.publishSite("known");
  // This session is open before the site is unpublished. Refusing new visitors wouldn't be enough,
  // since the old ones could go on calling.
  const visitor = visit("known.localhost");
  expect(await visitor.add!(1)).toBe(1);
  expect(await app.unpublishSite()).toMatchObject({ lastSlug: "known" });
  await expect(Promise.resolve(visitor.add!(1))).rejects.toThrow();
  expect((await get("known.localhost")).status).toBe(404);

  const { api } = await server.signUp("Eve");
  const other = await makeApp((await api.newBrimlo()) as unknown as RpcStub<Workspace>);
  await expect(other.publishSite("known")).rejects.toThrow("is taken");
  // Neither can a collaborator move it to another workspace of its owner.
  const second = (await owner.newBrimlo()) as unknown as RpcStub<Workspace>;
  const taken = await makeApp(second);
  await second.addCollaborator("Eve", "build");
  const hers = await api.openBrimlo((await second.getMetadata()).id);
  // Eve may build in the second workspace, so she reaches the app there, but the address belongs
  // to another workspace of its owner.
  await expect(hers.getBrimlo(await taken.getId()).publishSite("known")).rejects.toThrow("is taken");
  // The owner can move the address to the second workspace and back. It is unpublished in between,
  // because an address in use is refused even to its owner.
  await taken.publishSite("known");
  await taken.unpublishSite();
  await app.publishSite("known");
  // Since addresses stay reserved, an account can take only some new ones per day.
  const takeMany = async () => {
    for (let count = 1; count <= 100; count++) await other.publishSite(`name-${count}`);
  };
  // Each name taken stays reserved, so the loop uses up the account's allowance and stops with an
  // error somewhere before its end.
  await expect(takeMany()).rejects.toThrow("many new addresses today");
  // An address that the account already has isn't a new one, so it works although the limit is
  // reached.
  expect((await other.publishSite("name-1")).published).toMatchObject({ slug: "name-1" });
  // Eve's loop ended before it got this name, so it is still free. It also shows that her limit
  // doesn't count for other accounts.
  await app.publishSite("name-100");

  // The setting names the address `known`, which the app has at this moment. The suspension has to
  // stay with the app when it takes another name.
  server.set({ suspendedSites: { known: "It pretends to be a bank." } });
  // A new address doesn't end the suspension.
  expect((await app.publishSite("renamed")).published).toMatchObject({ suspended: true, reason: "It pretends to be a bank." });
  expect((await get("renamed.localhost")).status).toBe(403);
  await expect(Promise.resolve(visit("renamed.localhost").add!(1))).rejects.toThrow();
});

test("a site isn't served after its workspace gets private data, and the reason names the connection", async () => {
  // The pattern covers each folder of the drive. `publishPlan` connects a document instead, which
  // it wouldn't match.
  const { api, workspace, app, get } = await begin({ privateAddresses: ["https://drive.example/folders/:folder"] });
  await app.publishSite("wages");
  // The site is public already when the connection is added, so checking only at publishing would
  // leave it open.
  await workspace.newGatekeeper(await connectDrive(api), "https://drive.example/folders/salaries");
  expect((await get("wages.localhost")).status).toBe(403);
  expect((await app.getSite()).published).toMatchObject({ suspended: true, byConnection: true });
});

test("a domain leads to a site after its DNS records prove the ownership", async () => {
  const { app, get } = await begin({ publicUrl: "https://velmo.example" });
  await app.publishSite("store");
  // Refused are numeric addresses, a whole URL, a name without a dot, the server's own name and
  // names below localhost.
  for (const refused of ["127.0.0.1", "1.2", "https://www.shop.example/", "shop", "velmo.example", "x.localhost"]) {
    await expect(app.addSiteDomain(refused), refused).rejects.toThrow(/Type the domain alone|name of this server/);
  }
  const added = (await app.addSiteDomain("WWW.Shop.example ")).published!.domains![0]!;
  expect(added).toMatchObject({ hostname: "www.shop.example", state: "pending" });

  // ENOTFOUND is a clear answer: there is no such record. A failed lookup has another code and is
  // treated differently below.
  const none = Object.assign(new Error("none"), { code: "ENOTFOUND" });
  const texts = vi.spyOn(Resolver.prototype, "resolveTxt").mockRejectedValue(none);
  vi.spyOn(Resolver.prototype, "resolveCname").mockRejectedValue(none);
  const addresses = vi.spyOn(Resolver.prototype, "resolve4").mockResolvedValue(["127.0.0.1"] as never);
  const check = async () => (await app.checkSiteDomain(added.hostname)).published!.domains![0]!;
  // The domain already points to this server, but that alone proves no ownership. Without the TXT
  // record it stays pending, and the site isn't shown under it.
  expect(await check()).toMatchObject({ state: "pending", checked: { txt: "missing", dns: "ok" } });
  expect(await get(added.hostname)).toMatchObject({ status: 404, text: expect.stringContaining("No site here") });
  // Links in e-mails work under any host name.
  expect((await get(added.hostname, "/?auth=verify&token=x")).text).not.toContain("No site here");

  // DNS delivers a long TXT record in pieces, and Resolver returns each record as an array of
  // them. The value is split after nine characters here, so it is found only if the pieces are
  // joined.
  texts.mockResolvedValue([[added.verification!.value.slice(0, 9), added.verification!.value.slice(9)]]);
  expect(await check()).toMatchObject({ state: "attached", checked: { txt: "found", dns: "ok" } });
  expect((await get(added.hostname)).text).toContain("<title>Counter</title>");

  // Now the lookup itself fails, which says nothing about the records. The domain stays attached,
  // or a short DNS failure would take the site offline.
  addresses.mockRejectedValue(Object.assign(new Error("offline"), { code: "ECONNREFUSED" }));
  expect(await check()).toMatchObject({
    state: "attached",
    checked: { error: expect.stringContaining("couldn’t be looked up") },
  });
  expect((await app.removeSiteDomain(added.hostname)).published!.domains).toEqual([]);
  expect((await get(added.hostname)).text).toContain("No site here");
  vi.restoreAllMocks();
});

test("a domain that moved to another site stays there, although the old site's DNS record still exists", async () => {
  const { server, app, get } = await begin();
  const { api } = await server.signUp("Eve");
  const agency = await writeApp((await api.newBrimlo()) as unknown as RpcStub<Workspace>, "Agency", { "client.js": "" });
  await app.publishSite("bakery");
  await agency.publishSite("agency");
  // The mock returns this same array each time, so a record added later is seen by the next check.
  // No record is ever removed.
  const records: string[][] = [];
  vi.spyOn(Resolver.prototype, "resolveTxt").mockImplementation(async () => records);
  vi.spyOn(Resolver.prototype, "resolveCname").mockResolvedValue([]);
  vi.spyOn(Resolver.prototype, "resolve4").mockResolvedValue(["127.0.0.1"] as never);
  // Restores the lookups even if an expectation fails, because later tests use the same prototype.
  onTestFinished(() => void vi.restoreAllMocks());
  const hostname = "www.bakery.example";
  const add = async (site: typeof app) =>
    records.push([(await site.addSiteDomain(hostname)).published!.domains![0]!.verification!.value]);
  const check = async (site: typeof app) => (await site.checkSiteDomain(hostname)).published!.domains![0]!;

  await add(agency);
  await check(agency);
  await add(app);
  // A check by the current site keeps the records of the next one valid.
  expect(await check(agency)).toMatchObject({ state: "attached" });
  expect(await check(app)).toMatchObject({ state: "attached" });
  // The agency's record is still in the list, but its value no longer counts once the domain has
  // moved. Otherwise the two sites could take the domain from each other with each check.
  expect(await check(agency)).toMatchObject({ state: "pending", checked: { txt: "missing" } });
  expect((await get(hostname)).text).toContain("<title>Counter</title>");
});

test("many domain checks of one account run one after another, and those of the same domain share a result", async () => {
  const { app } = await begin();
  await app.publishSite("store");
  const domains = ["one.example", "two.example"];
  for (const domain of domains) await app.addSiteDomain(domain);
  vi.spyOn(Resolver.prototype, "resolveCname").mockResolvedValue([]);
  vi.spyOn(Resolver.prototype, "resolve4").mockResolvedValue([]);
  // Holds the lookups that have started. They end only when the test calls these functions, so it
  // can see how many run at a time.
  const waiting: (() => void)[] = [];
  const texts = vi.spyOn(Resolver.prototype, "resolveTxt");
  texts.mockImplementation(() => new Promise((resolve) => waiting.push(() => resolve([]))));
  onTestFinished(() => void vi.restoreAllMocks());
  // The domains alternate, which makes 50 checks for each.
  const checks = Promise.all(Array.from({ length: 100 }, (_, count) => app.checkSiteDomain(domains[count % 2]!)));
  // The server has received all calls when it answers a later one.
  await app.getSite();
  // In each round exactly one lookup is open, and the total equals the round. Taking it out of the
  // list lets the next one start, so a length of 1 in the second round means the other domain.
  for (const count of [1, 2]) {
    await vi.waitFor(() => expect(waiting).toHaveLength(1), 10_000);
    expect(texts).toHaveBeenCalledTimes(count);
    waiting.pop()!();
  }
  await checks;
  expect(texts).toHaveBeenCalledTimes(2);
});

test("a site's visitors use the app's stored data, but not its owner's connections", async () => {
  const { publishPlan, visit } = await begin();
  // `title` waits once before it reads, so the rights of a call must still be known after an
  // `await`. `later` goes further and reads from a timer, after the call has ended.
  const { open } = await publishPlan(`
  async keep() { this.ctx.storage.kv.put("title", await this.title()); }
  kept() { return this.ctx.storage.kv.get("title"); }
  async title() { await null; return (await this.env.PLAN.read()).title; }
  later() { setTimeout(() => this.keep().catch((error) => this.ctx.storage.kv.put("title", error.message))); }
`);
  const mine = await open();
  const visitor = visit("plan.localhost");
  const refused = "no access to its owner’s connections";
  await expect(visitor.title!()).rejects.toThrow(refused);
  // The owner's call reads the document and stores its title. Visitors may see what the app has
  // stored, although they can't read the document.
  await mine.keep!();
  expect(await visitor.kept!()).toBe("Spring launch plan");
  await expect(mine.missing!()).rejects.toThrow("The app’s server has no method “missing”.");
  // Work that a visitor starts and that runs later has no connections either.
  await visitor.later!();
  // The failed read replaces the stored title with its error message, and so the visitor can see
  // how the timer's work ended.
  await vi.waitFor(async () => expect(await visitor.kept!()).toContain(refused), 10_000);
  expect(await mine.title!()).toBe("Spring launch plan");
});

test("a visitor who sends raw RPC messages reaches only the app's own methods, and can't break its object", async () => {
  const { server, publishPlan } = await begin();
  const { open } = await publishPlan(`
  async title() { return (await this.env.PLAN.read()).title; }
  hello(name) { return "Hello " + name; }
`);
  // The owner uses the connection first, so the app is already running with it when the raw
  // messages arrive.
  const mine = await open();
  expect(await mine.title!()).toBe("Spring launch plan");

  const { port } = new URL(server.url);
  const host = `plan.localhost:${port}`;
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.velmo/app`, { origin: `http://${host}`, headers: { host } });
  const answers: unknown[][] = [];
  socket.on("message", (text) => void answers.push(JSON.parse(String(text))));
  await new Promise((resolve) => socket.once("open", resolve));
  // The protocol numbers pushed calls by their order, starting at 1, without sending the number.
  // This count has to rise once for each push, or the answers would be matched to the wrong calls.
  let pushed = 0;
  /** Calls a method of an earlier result, or of the site's main object (0). */
  async function ask(of: number, name: string, ...values: unknown[]) {
    const id = ++pushed;
    socket.send(JSON.stringify(["push", ["pipeline", of, [name], values]]));
    // A push alone returns no result; the client has to pull it. The answer is a message with the
    // same number in second place.
    socket.send(JSON.stringify(["pull", id]));
    return JSON.stringify(await vi.waitFor(() => answers.find((answer) => answer[1] === id) ?? Promise.reject(), 20_000));
  }
  expect(await ask(0, "hello", "Eve")).toContain("Hello Eve");
  // An array inside a message is wrapped in another one, so these arguments are the text “title”
  // and an empty list.
  const call = ["title", [[]]];
  // These names belong to stubs, promises or objects in general, or start with `velmo:`. None is a
  // method of the app.
  for (const name of ["dup", "catch", "finally", "map", "onRpcBroken", "constructor", "fetch", "velmo:starts", "velmo:call"]) {
    expect(await ask(0, name), name).toContain("reject");
    // The number of the refused result. Pipelining lets a client call methods of a result without
    // waiting for it, so the calls below try to get further from there.
    const got = pushed;
    for (const inner of ["velmo:ours", "velmo:call", "title"]) {
      const answer = await ask(got, inner, ...call);
      expect(answer, `${name}, ${inner}`).toContain("reject");
      expect(answer, `${name}, ${inner}`).not.toContain("Spring");
    }
  }
  expect(await ask(0, "title")).toContain("no access to its owner’s connections");
  // Responses contain no paths of this computer.
  expect(JSON.stringify(answers)).not.toMatch(/\.(js|ts):\d|node_modules/);
  // Other sessions aren't affected.
  expect(await mine.title!()).toBe("Spring launch plan");
  expect(await (await open()).title!()).toBe("Spring launch plan");
  socket.close();
});

test("data and timers that visitors create in an app never reach a connection, not even after unpublishing", async () => {
  const { publishPlan, visit } = await begin();
  const { app, open } = await publishPlan(`
  jobs = [];
  async read() { this.ctx.storage.kv.put("said", await this.env.PLAN.read().then(({ title }) => title, (error) => error.message)); }
  said() { return this.ctx.storage.kv.get("said"); }
  wait() { setInterval(() => this.read(), 20); }
`);
  const mine = await open();
  const visitor = visit("plan.localhost");
  const refused = expect.stringContaining("no access to its owner’s connections");
  await mine.read!();
  expect(await visitor.said!()).toBe("Spring launch plan");
  // From now on, the visitor's timer reads every 20 ms and replaces the stored title with the
  // refusal.
  await visitor.wait!();
  await vi.waitFor(async () => expect(await visitor.said!()).toEqual(refused), 10_000);
  await app.unpublishSite();
  // Timers started by the visitor end with the site.
  expect(await mine.said!()).toEqual(refused);
  // Time for ten more intervals. A timer that went on with the owner's rights after unpublishing
  // would have stored the title by now.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(await mine.said!()).toEqual(refused);
  // The owner's own call still reaches the document, and no timer of the visitor overwrites its
  // result.
  await mine.read!();
  expect(await mine.said!()).toBe("Spring launch plan");
});

const TITLE = "title() { return this.env.PLAN.read().then(({ title }) => title); }";
// Each app keeps something in memory that later or simultaneous calls share: a queue, a first
// answer, a document read in the constructor, or an object lent to callers. An answer fetched for
// the owner must not reach a visitor this way.
test.each([
  [
    "answers several calls with one question",
    `queue = [];
  title(who) {
    this.timer ??= setTimeout(() => this.flush(), 50);
    return new Promise((resolve, reject) => this.queue.push({ who, resolve, reject }));
  }
  async flush() {
    this.timer = null;
    const asked = this.queue.splice(0);
    const title = this.env.PLAN.read().then(({ title }) => title + asked.map(({ who }) => who ?? "").join());
    for (const { resolve } of asked) resolve(title);
  }`,
  ],
  ["keeps the first answer", "async title() { return (await (this.plan ??= this.env.PLAN.read())).title; }"],
  [
    "reads when it is made",
    `constructor(ctx, env) { super(ctx, env); ctx.blockConcurrencyWhile(async () => (this.plan = await env.PLAN.read())); }
  title() { return this.plan.title; }`,
  ],
  [
    "lends an object that reads",
    `${TITLE}
  lend() { const app = this; return { room: new (class extends RpcTarget { title() { return app.title(); } })() }; }`,
  ],
])("visitors get no connection from an app that %s, and its owner keeps it", async (_, methods) => {
  const { publishPlan, visit } = await begin();
  const { open } = await publishPlan(methods);
  const visitor = visit("plan.localhost");
  const refused = "no access to its owner’s connections";
  // The visitor comes first, so a failure that the app keeps in memory could also spoil the
  // owner's later call.
  await expect(visitor.title!("Eve")).rejects.toThrow(refused);
  const mine = await open();
  // Both calls arrive together, within the 50 ms in which the first app collects questions. In one
  // shared queue, the owner's answer would end in “planEve,” instead of “plan”.
  const [hers, his] = await Promise.allSettled([visitor.title!("Eve"), mine.title!()]);
  expect([hers.status, his]).toEqual(["rejected", { status: "fulfilled", value: "Spring launch plan" }]);
  // By now the owner's answer may be kept in memory, and the visitor still mustn't get it.
  await expect(visitor.title!("Eve")).rejects.toThrow(refused);
  expect(await mine.title!()).toBe("Spring launch plan");
});

test("visitors can't block the app's collaborators, and no code reaches a connection on their behalf", async () => {
  const { publishPlan, visit } = await begin();
  const { open } = await publishPlan(`
  ${TITLE}
  greet(name) { return name.toUpperCase(); }
  async steal() {
    const { env: given } = await import("cloudflare:workers");
    return given.connections.call("PLAN", "read", {}).then(() => "read", () => "refused");
  }`);
  const visitor = visit("plan.localhost");
  const mine = await open();
  expect(await mine.title!()).toBe("Spring launch plan");
  // `steal` takes the connections from the imported `env` instead of the one its object got, so a
  // limit on `this.env` alone wouldn't stop it.
  expect(await visitor.steal!()).toBe("refused");

  // The visitor passes an object instead of a text. The app calls back to it for `toUpperCase` and
  // waits for an answer that doesn't come.
  const never = vi.fn(() => new Promise(() => {}));
  class Name extends RpcTarget {
    toUpperCase() {
      return never();
    }
  }
  // Not awaited yet, because the owner has to call while this one hangs. Attaching the expectation
  // now also handles the rejection whenever it comes.
  const greeting = expect(visitor.greet!(new Name())).rejects.toThrow("Try again");
  // Makes sure that the app is really waiting for the visitor before the owner calls it.
  await vi.waitFor(() => expect(never).toBeCalled(), 10_000);
  expect(await mine.title!()).toBe("Spring launch plan");
  await greeting;
});

test("a collaborator's call that waits for approval continues while visitors call the app", async () => {
  const { workspace, publishPlan, visit } = await begin();
  const { open } = await publishPlan(`
  hello() { return "Hello"; }
  async rewrite() { await this.env.PLAN.replaceText({ text: "New words" }); return "Rewritten"; }`);
  const visitor = visit("plan.localhost");
  await visitor.hello!();
  const mine = await open();
  let isOver = false;
  const rewritten = mine.rewrite!().finally(() => {
    isOver = true;
  });
  // Calls one after another until the owner's call is over, so the app gets visitors during the
  // whole wait for approval.
  const visits = (async () => {
    while (!isOver) await visitor.hello!();
  })();
  // Longer than the time after which a visitor's call may interrupt other calls.
  await new Promise((resolve) => setTimeout(resolve, 7_000));
  await workspace.approveAction(1);
  expect(await rewritten).toBe("Rewritten");
  // A visitor's call that failed in the loop would make the test fail here.
  await visits;
});

test("visitors fill at most half of an app's storage, and its workspace can always clean it up", async () => {
  const { workspace, visit } = await begin({ appStorageMB: 4 });
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists entries (text)");
  }
  async write(text) { await null; this.sql.exec("insert into entries values (?)", text); }
  count() { return this.sql.exec("select count(*) as count from entries").one().count; }
  clear() { this.sql.exec("delete from entries"); this.sql.exec("insert into entries values ('cleared')"); }
}`;
  const app = await writeApp(workspace, "Guests", { "client.js": "", "server.js": code });
  await app.publishSite("guests");
  const [visitor, own] = [visit("guests.localhost"), (await app.connectToBrimlo()) as unknown as Calls];
  const fill = async ({ write }: Calls) => {
    // 20 entries of 500,000 characters make 10 MB, more than the whole limit of 4 MB, so both the
    // visitor and the owner run into their limits.
    for (let count = 0; count < 20; count++) await write!("x".repeat(500_000));
  };
  await expect(fill(visitor)).rejects.toThrow("This site can’t store any more.");
  const half = Number(await visitor.count!());
  // Half of 4 MB holds about four entries. The range from 3 to 6 leaves room for what the database
  // itself needs.
  expect([half > 2, half < 7]).toEqual([true, true]);
  await expect(fill(own)).rejects.toThrow("This app’s storage is full: 4 MB.");
  expect(await own.count!()).toBeGreaterThan(half);
  // `clear` also inserts an entry after deleting, so it needs to write while the storage is full.
  // With the visitor's entry, that makes the count of 2 below.
  await own.clear!();
  await visitor.write!("Hello");
  expect(await visitor.count!()).toBe(2);
});

test("an anonymous client that uses too much server memory is disconnected, others aren't", async () => {
  const { server, app, visit } = await begin();
  await app.publishSite("known");
  // This session and the next one are open before the others misbehave, one under each of the two
  // names, and have to outlive them.
  const visitor = visit("known.localhost");
  const reader = visit("evil.example", { path: "/api" });
  await visitor.add!(1);
  const { port } = new URL(server.url);
  // Each empty object takes three characters in the message, about 1.2 MB in all, but an estimated
  // 200 bytes in memory. A limit on the length of messages wouldn't notice this.
  const much = new Array(400_000).fill({});
  for (const [name, path] of [
    ["known.localhost", "/.velmo/app"],
    ["evil.example", "/api"],
  ]) {
    const host = `${name}:${port}`;
    const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { origin: `http://${host}`, headers: { host } });
    await new Promise((resolve) => socket.once("open", resolve));
    // The server estimates 80 MB for each.
    for (let count = 0; count < 4; count++) socket.send(JSON.stringify(["push", [much]]));
    // The calls are pushed but their results never released, so their sizes add up until the
    // server closes the socket. If it didn't, the test would run out of time here.
    await new Promise((resolve) => socket.once("close", resolve));
  }
  // A client that releases its results may send any amount.
  for (let count = 0; count < 4; count++) await reader.ping!(much);
  // The answer 2 shows that the first visitor's session still works and that its earlier call was
  // kept.
  expect(await visitor.add!(1)).toBe(2);
});

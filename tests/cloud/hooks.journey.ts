/*
 * Follows a change in a connected document to an app: the change calls a method of the app's
 * server object, which stores the text, and the app's page polls for it. One person, one app and
 * one model server are prepared before the test and shared with the helpers that connect and
 * disconnect the sample account. The test then interrupts this path in turn, by disabling the
 * hook, disconnecting the account and killing the server, and checks what still arrives. It ends
 * by switching workspaces to see that no auto-approval rule shows up in the wrong one.
 */
import { type RpcStub, RpcTarget } from "capnweb";
import { beforeAll, expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, killServerDuring, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { chooseResource } from "../resource-choice.ts";

/**
 * The hook below refers to "planChanged" by name, so both must change together. Each call appends,
 * so the list keeps the order of the changes and would also show a duplicate delivery. Before the
 * first call nothing is stored, and "list" returns an empty array.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  planChanged({ text }) { this.ctx.storage.kv.put("plans", [...this.list(), text]); }
  list() { return this.ctx.storage.kv.get("plans") ?? []; }
}`;
/**
 * Each poll replaces all items, so the list mirrors the storage and doesn't grow by itself.
 */
const PAGE = `const list = document.body.appendChild(document.createElement("ol"));
setInterval(async () => {
  const plans = await brimlo.list();
  list.replaceChildren(...plans.map((plan) => Object.assign(document.createElement("li"), { textContent: plan })));
}, 300);`;

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;
// The model server comes first because the app gets its URL through the environment. The person
// must exist before the account is connected, as the helper uses that variable.
beforeAll(async () => {
  model = await startModelServer();
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  person = await newPerson(app, "ada");
  await connectDrive();
  await signIn(app, person.token);
});

/**
 * Submits the account's form directly, without the browser. The test calls it a second time after
 * disconnecting, with the same name and the same allowed documents, so that the earlier resource
 * can be found again.
 */
async function connectDrive() {
  const { url } = await person.account.connectAccount("sample-drive");
  const allow = "https://drive.example/documents/:document";
  await fetch(url, { method: "POST", body: new URLSearchParams({ name: "ada@example.com", allow }) });
}
/**
 * The account's ID is learned from the subscription: the first "add" resolves the promise, and
 * later calls have no effect on it. This relies on the person having a single connected account.
 * The listener extends RpcTarget so that the server can call back into it; the subscription itself
 * isn't awaited, because the ID arrives through that callback.
 */
async function disconnectDrive() {
  const account = await new Promise<string>((resolve) => {
    class Listener extends RpcTarget {
      add(id: string) {
        resolve(id);
      }
      remove() {}
      ready() {}
    }
    void person.account.subscribeConnectedAccounts(new Listener() as never);
  });
  await person.account.disconnectAccount(account);
}

test("a document's changes trigger an app's hook after the person's approval, until the hook is disabled", async () => {
  const { page } = app;
  const workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  await workspace.createBrimlo("Launch board");
  const { id } = await workspace.getMetadata();
  await goTo(page, `/workspace/${id}`);
  const tab = (name: string) => page.getByRole("tab", { name }).click();
  // Only sends. It can't wait for the reply, because the first turn pauses until the hook is
  // approved.
  const say = async (text: string) => {
    await page.getByRole("combobox", { name: "Message" }).fill(text);
    await page.getByRole("combobox", { name: "Message" }).press("Enter");
  };

  await tab("Connections");
  await page.getByRole("button", { name: "Connect resource" }).first().click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: /^Sample Drive/ }).click();
  await dialog.getByRole("button", { name: /^Document/ }).click();
  await chooseResource(page, "Spring launch plan");
  await dialog.getByRole("button", { name: "Add connection" }).click();
  await page.getByRole("button", { name: "Edit name used in code" }).click();
  // Two spaces must count as an empty name.
  await page.getByLabel("Binding name").fill("  ");
  await page.getByLabel("Binding name").press("Enter");
  await page.getByText("Binding name cannot be empty").waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
  await page.getByLabel("Binding name").press("Escape");
  // The focus has to return to the edit button, also after the delete question is dismissed,
  // because the Enter key below opens the name field from there without a click.
  await until(async () => expect(await focused()).toBe("Edit name used in code"));
  await page.getByRole("button", { name: "Delete connection" }).click();
  await page.keyboard.press("Escape");
  await until(async () => expect(await focused()).toBe("Edit name used in code"));
  await page.keyboard.press("Enter");
  // The hook's "bindingName" below must equal this name.
  await page.getByLabel("Binding name").fill("PLAN");
  await page.getByRole("button", { name: "Save" }).click();
  await page.getByText("Referenced in code as: PLAN", { exact: true }).waitFor();
  // Replacing the document's text is approved in advance; otherwise each later change would stop
  // at a question that nobody here answers.
  const [kind] = await workspace.listPreApprovableActions();
  await workspace.setAutoApprovedActionKind(kind!.gatekeeperId, kind!.actionKind);

  const hook = { bindingName: "PLAN", event: "changed", entrypoint: "planChanged" };
  // The calls run in one turn, with the method that the hook refers to written before the hook is
  // set.
  model.say(
    {
      calls: [
        { name: "writeFile", args: { filename: "server.js", content: SERVER } },
        { name: "writeFile", args: { filename: "client.js", content: PAGE } },
        { name: "setBindingHook", args: hook },
      ],
    },
    { text: "The board keeps every version." },
  );
  await say("Keep every version of the plan");
  await page.getByRole("region", { name: "When the document changes" }).getByRole("button", { name: "Approve" }).click();
  const card = page.getByRole("region", { name: "Hook: When the document changes" });
  await card.getByText("Enabled").waitFor();
  await page.getByText("The board keeps every version.").waitFor();
  await page.getByRole("button", { name: "Accept changes" }).click();
  await page.getByText(/^Changes to /).waitFor({ state: "detached" });

  // The text appears in the reply, so each call needs a new one; a repeated text would be found in
  // an earlier turn at once.
  const change = async (text: string) => {
    const args = { connection: "Spring launch plan", method: "replaceText", input: { text } };
    model.say({ calls: [{ name: "useConnection", args }] }, { text: `It says “${text}” now.` });
    await say(`Let the plan say ${text}`);
    await page.getByText(`It says “${text}” now.`).waitFor();
  };
  const plans = page.frameLocator('iframe[title="App UI"]').getByRole("listitem");
  await tab("App");
  await change("March");
  await plans.getByText("March").waitFor();

  await tab("Connections");
  const hooks = page.getByRole("region", { name: "Hooks" });
  // The switch is named after what a click does: "Disable hook" means that it is enabled now.
  await hooks.getByRole("switch", { name: "Disable hook" }).click();
  await card.getByText("Disabled").waitFor();
  await change("April");
  await card.getByRole("switch", { name: "Enable hook" }).click();
  await hooks.getByRole("switch", { name: "Disable hook" }).waitFor();
  await tab("App");
  await change("May");
  await plans.getByText("May").waitFor();
  // April was made while the hook was off. The exact list shows that it was neither delivered then
  // nor made up for after enabling.
  expect(await plans.allTextContents()).toEqual(["March", "May"]);

  // A disconnected account is reported. A resource that is connected again keeps its name and its hook.
  await disconnectDrive();
  await tab("Connections");
  const lost = page.getByText("its account was disconnected");
  // The loss is reported in two places, and a count doesn't wait, hence the retry.
  await until(async () => expect(await lost.count()).toBe(2));
  await connectDrive();
  await page.getByRole("button", { name: "Connect again" }).click();
  // The previous resource is preselected.
  const picker = page.frameLocator('iframe[title="Resource configurator"]');
  await picker.getByRole("radio", { name: "Spring launch plan", checked: true }).waitFor();
  await dialog.getByRole("button", { name: "Add connection" }).click();
  // Waiting for the first match to go means waiting until no match is left, so this covers both
  // reports.
  await lost.first().waitFor({ state: "detached" });
  await page.getByText("Referenced in code as: PLAN", { exact: true }).waitFor();
  await tab("App");
  // Nobody approves the hook again: June arrives only if it outlived the reconnection.
  await change("June");
  await plans.getByText("June").waitFor();

  // Created while the server is still up; the last part switches to this workspace by its title.
  const other = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await other.setTitle("Quay");
  const { id: otherId } = await other.getMetadata();

  // A request that the server never received has no effect.
  await tab("Connections");
  await killServerDuring(app, () => hooks.getByRole("switch", { name: "Disable hook" }).click());
  await page.getByText("Failed to disable hook").waitFor();
  // The switch offers "Disable hook" again, so the page shows the hook as still enabled, and it
  // can be retried.
  await until(async () => expect(await hooks.getByRole("switch", { name: "Disable hook" }).isEnabled()).toBe(true));
  await page.getByRole("button", { name: "Close app pane" }).click();
  await page.getByRole("button", { name: "Launch board · Hooks enabled" }).waitFor();

  // Auto-approval rules of one workspace are never shown in another, not even while the rules there are loading.
  const openRules = async () => {
    await page.getByRole("button", { name: /^Activity/ }).click();
    await tab("Auto-approval");
  };
  await openRules();
  // The rule has to be visible here first, or its absence in the other workspace would prove
  // nothing.
  await page.getByRole("switch", { name: /auto-approval for Replace/ }).waitFor();
  await page.keyboard.press("Escape");
  // Switches within the running page instead of loading a URL, so that anything the page still
  // holds from the first workspace could show.
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Quay");
  await page.getByRole("option", { name: /Quay/ }).first().click();
  await page.waitForURL(`**/${otherId}*`);
  // The returned handle refers to the live array in the page, and the observer goes on adding to
  // it after this call. Each batch of added or removed nodes records the number of rule switches,
  // so one that appears only for a moment is still counted.
  const seen = await page.evaluateHandle(() => {
    const switches: number[] = [];
    const look = () => switches.push(document.querySelectorAll("[aria-label*='auto-approval for']").length);
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true });
    return switches;
  });
  await openRules();
  await page.getByText("Nothing can run automatically").waitFor();
  // Counts such as 0, 1, 0 give 1 and fail. If nothing was recorded, the maximum is -Infinity,
  // which fails as well, so the observer must have run.
  expect(await seen.evaluate((switches) => Math.max(...switches))).toBe(0);
});

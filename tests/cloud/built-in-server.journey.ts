/*
 * Embeds the server's coworkers page in the application's window and expects it to open there for
 * the signed-in person.
 */
import { beforeAll, expect, test } from "vitest";
import { newAccount } from "../accounts.ts";
import { launch, type Running } from "../launch.ts";

let app: Running;
beforeAll(async () => {
  app = await launch();
});

test("the application signs its person in to the coworkers pages", async () => {
  const token = await newAccount(app, "ann");
  await app.page.evaluate(
    ({ token, address }) => {
      window.velmoDesktop!.auth.set(token);
      document.body.append(Object.assign(document.createElement("iframe"), { src: address, title: "agents" }));
    },
    { token, address: `${app.server}/coworkers/` },
  );
  await app.page.frameLocator("iframe[title=agents]").getByRole("heading", { name: "Your agents" }).waitFor();
  // Sent from the test process, without the sign-in that the window has, so the server must refuse
  // it.
  expect((await fetch(`${app.server}/coworkers/`)).status).toBe(401);
});

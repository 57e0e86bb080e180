/*
 * Takes the app through one scenario against a local server that changes its behaviour: absent at
 * first, then busy with 503, then slow, then quick. Each request reads the variable `answer` anew,
 * so assigning another function changes the next response without a restart.
 */
import { createServer, type ServerResponse } from "node:http";
import { test } from "vitest";
import { freePort, launch, type Running, until } from "../launch.ts";

let app: Running | undefined;

test("an unreachable studio is reported and reloads automatically; a failed page of another site has a way back", async () => {
  const port = await freePort();
  const uiUrl = `http://127.0.0.1:${port}`;
  let answer: (response: ServerResponse) => unknown = (response) => response.writeHead(503).end("busy");
  const studio = createServer((_request, response) => void answer(response));
  // The port is chosen early but nobody listens on it until this runs, so the app first meets a
  // refused connection.
  const serve = () => new Promise<void>((resolve) => studio.listen(port, "127.0.0.1", resolve));

  app = await launch({ env: { VELMO_DESKTOP_UI_URL: uiUrl }, startsAt: "file:///" });
  const { page } = app;
  await page.getByRole("heading", { name: "Can't reach Velmo" }).waitFor();

  await serve();
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("heading", { name: "Velmo isn’t responding" }).waitFor();

  const studioPage = "<h1>The studio</h1><iframe src='http://127.0.0.1:1/'></iframe>";
  const serveStudio = (response: ServerResponse) => response.setHeader("content-type", "text/html").end(studioPage);
  // Slower than the page's retry interval: a retry must not restart a load that is in progress.
  answer = (response) => setTimeout(serveStudio, 17_000, response);
  await page.evaluate(() => void dispatchEvent(new Event("online")));
  await page.getByRole("heading", { name: "The studio" }).waitFor({ timeout: 40_000 });
  answer = serveStudio;

  // The timer lets `evaluate` return before the navigation destroys the page it runs in; the
  // `catch` covers the case where it does not.
  await page.evaluate(() => void setTimeout(() => location.assign("https://accounts.google.com:1/sign-in"))).catch(() => {});
  await page.getByText("accounts.google.com:1 can’t be reached right now.").waitFor();
  await page.getByRole("button", { name: "Back to Velmo" }).click();
  await until(() => page.getByRole("heading", { name: "The studio" }).waitFor({ timeout: 5_000 }));
  // Connections kept alive would otherwise hold the server open.
  studio.closeAllConnections();
  studio.close();
});

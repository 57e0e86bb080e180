/*
 * Runs a client from `createAi` against a local HTTP server whose streamed answer starts but never
 * finishes, then checks what the allowance is charged once the reader destroys it. A second call
 * overlaps with the first to show that reservations are kept apart by balance.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { createAi } from "./ai.ts";

test("an answer that the client aborts is charged too", async () => {
  const provider = createServer((_request, response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    response.write('data: {"choices":[{"delta":{"content":"Once upon"}}]}\n\n');
  });
  await new Promise<void>((resolve) => provider.listen(0, "127.0.0.1", resolve));
  const spend = vi.fn();
  const ai = createAi({
    openrouterKey: null,
    testUrl: `http://127.0.0.1:${(provider.address() as AddressInfo).port}`,
    settings: () => ({ aiGateway: true, modelNames: {} }) as never,
    allowance: { purseOf: (accountId) => accountId, mayAsk: () => {}, spend },
    own: { list: () => [], reach: () => null } as never,
  });
  // The text has 17 × 100 = 1,700 characters, about 425 tokens at 4 characters each, so the
  // question alone exceeds the 400 checked below.
  const question = { messages: [{ role: "user", content: "Tell me a story. ".repeat(100) }], stream: true };
  const answer = await ai.complete("ann", question, new AbortController().signal);
  // The reserved tokens of this call don't count against other allowances.
  const ofKey = { purseOf: () => "ann’s key", mayAsk: vi.fn(), spend: () => {} };
  (await ai.complete("ann", question, new AbortController().signal, ofKey)).destroy();
  expect(ofKey.mayAsk).toHaveBeenCalledWith("ann", 0);
  // The estimate is first set when a piece passes through, so destroying the answer before any
  // data would charge nothing.
  answer.once("data", () => answer.destroy());
  await vi.waitFor(() => expect(spend).toHaveBeenCalledOnce());
  expect(spend.mock.calls[0]![1]).toBeGreaterThan(400);
  provider.closeAllConnections();
  provider.close();
});

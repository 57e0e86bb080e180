import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { isPublicAddress } from "../public-address.ts";
import { readWebPage, textOfHtml } from "./web-page.ts";

test("addresses of this computer and of private networks aren't public", () => {
  const inside =
    "127.0.0.1 0.0.0.0 10.1.2.3 172.31.0.1 192.168.1.1 169.254.169.254 100.64.0.1 255.255.255.255 ::1 :: fe80::1 fd00::1";
  const disguised = "::ffff:127.0.0.1 ::ffff:7f00:1 64:ff9b::7f00:1 2002:7f00:1:: localhost";
  expect(`${inside} ${disguised}`.split(" ").filter(isPublicAddress)).toEqual([]);
  const outside = ["1.1.1.1", "172.32.0.1", "2606:4700::1111"];
  expect(outside.filter(isPublicAddress)).toEqual(outside);
});

test("a page is read across redirects, none of which may lead to a private network", async () => {
  const server = createServer(({ url }, response) => {
    const { port } = server.address() as AddressInfo;
    if (url === "/") return response.writeHead(302, { location: "/bread" }).end();
    if (url === "/inside") return response.writeHead(302, { location: `http://127.0.0.2:${port}/bread` }).end();
    if (url === "/picture") return response.writeHead(200, { "content-type": "image/png" }).end();
    if (url === "/packed") {
      // The header names no charset, so the one in the `meta` tag must be found. The quoted ">"
      // must not end the tag.
      const page = `<meta charset="windows-1252"><title>Caf&eacute;</title><p title="a > b" data-x='"'>Cr\xe8me br&ucirc;l\xe9e &amp; more`;
      response.writeHead(200, { "content-type": "text/html", "content-encoding": "gzip" });
      return response.end(gzipSync(Buffer.from(page, "latin1")));
    }
    response.writeHead(200, { "content-type": "text/html; charset=iso-8859-1" });
    response.end(Buffer.from("<title>Br\xf6d</title><script>if (1 < 2) x</script><h1>Rye</h1><p>4 &lt; 5&nbsp;&euro;", "latin1"));
  });
  await new Promise<void>((resolve) => server.listen(0, "0.0.0.0", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const { signal } = new AbortController();
  const read = (path: string) =>
    readWebPage(`http://127.0.0.1:${port}${path}`, { signal, isPublic: (address) => address === "127.0.0.1" });
  expect(await read("/")).toEqual({ url: `http://127.0.0.1:${port}/bread`, title: "Bröd", text: "Rye\n4 < 5 €" });
  expect(await read("/packed")).toMatchObject({ title: "Café", text: "Crème brûlée & more" });
  await expect(read("/inside")).rejects.toThrow("isn’t on the public internet");
  await expect(read("/picture")).rejects.toThrow("leads to a file (image/png)");
  // By host name and by IP address, without the exception for this test.
  for (const host of ["127.0.0.1", "localhost", "0x7f.1", "[::ffff:127.0.0.1]"])
    await expect(readWebPage(`http://${host}:${port}/`, { signal })).rejects.toThrow("isn’t on the public internet");
});

test("reading a page that is built to be slow takes linear time", () => {
  const began = Date.now();
  // Each piece opens something that is never properly closed. A parser that searched to the end of
  // the page again at every "<" would take quadratic time on 400,000 of them.
  for (const part of ["<script", "<script>", "<", "<!--", "<p ", "</", "<p a=", `<p a="`, `<p a="'>`])
    textOfHtml(part.repeat(400_000));
  expect(Date.now() - began).toBeLessThan(5_000);
});

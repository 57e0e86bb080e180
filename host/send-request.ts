import { request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import { Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { fromChromium } from "./addresses.ts";

type RequestDetails = { url: string; method: string; requestHeaders: Record<string, string>; resourceType: string };
export type BeforeSendHeaders = (
  details: RequestDetails,
  callback: (answer: { requestHeaders?: Record<string, string>; cancel?: boolean }) => void,
) => void;
/** A partition's hook for request headers, with the URL patterns that it applies to. */
export type HeaderHook = { urls: string[]; listener: BeforeSendHeaders } | null;

/** Returns the headers after the partition's hook, or null if the hook cancelled the request. */
export function hookHeaders(hook: HeaderHook, details: RequestDetails): Promise<Record<string, string> | null> {
  if (!hook || !matchesFilter(details.url, hook.urls)) return Promise.resolve(details.requestHeaders);
  const given = details.requestHeaders;
  const name = Object.keys(given).find((key) => key.toLowerCase() === "origin");
  const origin = name && given[name];
  // The hook gets the original origin of the application's pages. The request keeps Chromium's.
  const requestHeaders = name && origin ? { ...given, [name]: fromChromium(origin) } : given;
  return new Promise((resolve) =>
    hook.listener({ ...details, requestHeaders }, (answer) => {
      if (answer.cancel) return resolve(null);
      const headers = answer.requestHeaders ?? given;
      resolve(name && origin && headers[name] === fromChromium(origin) ? { ...headers, [name]: origin } : headers);
    }),
  );
}

/** Sends a request for a partition and streams both bodies. With `redirect: "manual"`, a redirect is returned. */
export async function requestThrough(hook: HeaderHook, request: Request): Promise<Response> {
  const headers = await hookHeaders(hook, {
    url: request.url,
    method: request.method,
    requestHeaders: Object.fromEntries(request.headers),
    resourceType: "xhr",
  });
  if (!headers) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
  const send = request.url.startsWith("https:") ? requestSecure : requestPlain;
  const response = await new Promise<import("node:http").IncomingMessage>((resolve, reject) => {
    const outgoing = send(request.url, {
      method: request.method,
      headers: { ...headers, "accept-encoding": "identity" },
      signal: request.signal,
    });
    outgoing.once("response", resolve).once("error", reject);
    if (request.body) Readable.fromWeb(request.body as NodeStream).pipe(outgoing);
    else outgoing.end();
  });
  const status = response.statusCode ?? 502;
  const answer = new Headers();
  for (let at = 0; at < response.rawHeaders.length; at += 2) {
    answer.append(response.rawHeaders[at]!, response.rawHeaders[at + 1]!);
  }
  const location = answer.get("location");
  if (status >= 300 && status < 400 && location && request.redirect === "follow") {
    response.resume();
    const next = new URL(location, request.url).href;
    const keepsBody = status === 307 || status === 308;
    return requestThrough(hook, new Request(next, { method: keepsBody ? request.method : "GET", headers: request.headers }));
  }
  const empty = [101, 204, 205, 304].includes(status) || request.method === "HEAD";
  if (empty) response.resume();
  return new Response(empty ? null : (Readable.toWeb(response) as unknown as ReadableStream), {
    status,
    statusText: response.statusMessage ?? "",
    headers: answer,
  });
}

/** Whether a URL matches a filter: `<all_urls>`, or a URL with `*` as a wildcard. */
export function matchesFilter(address: string, filters: string[]): boolean {
  return filters.some((filter) => {
    if (filter === "<all_urls>") return true;
    const pattern = filter
      .split("*")
      .map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, "\\$&"))
      .join(".*");
    return new RegExp(`^${pattern}$`).test(address);
  });
}

import { isRecord } from "../../common/is-record.ts";

/** Recognises by their content POST requests that only read data, and GET requests that change data. */

const TEXTS_AND_COMMENTS = /"""(?:\\"""|[\s\S])*?"""|"(?:\\.|[^"\\\n])*"|#.*/g;
const ASKS = /^\s*(?:\{\s*\w|(?:query|fragment|subscription)\b)/;
const FIELDS = /^(?:query|operationName|variables|extensions)$/;
/** Messages that open a WebSocket for GraphQL and keep it open. */
const FRAME = /^(?:id|type|payload)$/;
const KEEPS_SOCKET = /^(?:connection_init|connection_terminate|ping|pong|complete|stop)$/;

function isQuery(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0 && value.every(isQuery);
  if (!isRecord(value) || typeof value.query !== "string") return false;
  const code = value.query.replace(TEXTS_AND_COMMENTS, " ");
  return Object.keys(value).every((key) => FIELDS.test(key)) && ASKS.test(code) && !/\bmutation\b/.test(code);
}

/** Whether a request body or a WebSocket message is a GraphQL query that changes nothing. */
export function isReadOnlyQuery(body: string | undefined): boolean {
  if (!body || !/^\s*[[{]/.test(body)) return false;
  try {
    const value: unknown = JSON.parse(body);
    if (isRecord(value) && typeof value.type === "string")
      return Object.keys(value).every((key) => FRAME.test(key)) && (KEEPS_SOCKET.test(value.type) || isQuery(value.payload));
    return isQuery(value);
  } catch {
    return false;
  }
}

/** Whether a socket.io request only opens the connection or keeps it open. The app's own messages have other packet types. */
export const keepsConnection = (url: string, method: string, body = "") =>
  /[?&]EIO=\d/.test(url) &&
  (method === "GET" || body.split("\x1e").every((packet) => /^(?:[12356]|[23]probe|4[01].*)$/s.test(packet)));

const CHANGES = "(?:auto-?)?save|add|append|create|insert|update|set|replace|delete|remove|clear|reset|submit|send|upload";
const IN_PATH = new RegExp(`(?<![a-z])(?:${CHANGES})(?![a-z])`);
const IN_QUERY = new RegExp(`=(?:${CHANGES})(?![a-z])`);
/** A path with a file extension requests this file. */
const FILE = /\.(?!php|cgi)\w+$/;

/** Whether a URL says that opening it changes something, such as "/saveList?items=[]" or "/api?do=delete". */
export function namesChange(url: string): boolean {
  const { pathname, search } = new URL(url.replace(/([a-z])([A-Z])/g, "$1-$2").toLowerCase());
  return (IN_PATH.test(pathname) && !FILE.test(pathname)) || IN_QUERY.test(search);
}

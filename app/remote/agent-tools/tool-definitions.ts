/** Definitions of the agent's server tools. */
import { PRODUCTION_SERVER } from "../../flavor.ts";
import type { ToolDescriptor } from "../../tools/tool-server.ts";

/**
 * One argument's JSON Schema, kept as a loose record. The compiler checks neither the keywords nor
 * their values, so a misspelled `minimum` would compile and reach whoever reads the schema.
 */
type Property = Record<string, unknown>;
/**
 * Makes `title` and `annotations` required on top of the tool server's descriptor. Annotation
 * names are plain strings, so a typo in a hint compiles. The annotations object must stay the same
 * reference from definition to table, because `FILE_TOOLS` picks its members by comparing that
 * reference.
 */
type Table = ToolDescriptor & { title: string; annotations: Record<string, boolean> };

/**
 * The spread leaves the `description` key out altogether when there is nothing to say, instead of
 * setting it to undefined. `text()` therefore gives exactly `{ type: "string" }`, as used for
 * `old_string` and `new_string` of `edit`, whose meaning is explained in that tool's own
 * description.
 */
const text = (description?: string): Property => ({ type: "string", ...(description && { description }) });
/**
 * Limits an argument to the listed strings. A default can only be mentioned in the description,
 * since no `default` keyword is set: `action` of `tunnel` says it is "open", and the handler gets
 * there by treating whatever is not "list" or "close" as opening. A value added to that list needs
 * its own branch in the handler, or it would open a tunnel too.
 */
const oneOf = (values: string[], description?: string): Property => ({
  type: "string",
  enum: values,
  ...(description && { description }),
});
/**
 * No default is declared, so an omitted flag stays undefined and the handler settles what that
 * means. `edit` compares `replace_all` with `=== true`, which makes a missing flag and the string
 * "true" both count as off.
 */
const flag = (description?: string): Property => ({ type: "boolean", ...(description && { description }) });
/**
 * The type is `number` without bounds, so the schema alone accepts 70000 or 3000.5. For a tunnel's
 * remote port the range is enforced in code by `ensureTunnel`, which refuses whatever is not an
 * integer from 1 to 65535.
 */
const port = (description: string): Property => ({ type: "number", description });
/**
 * Both bounds are inclusive. The maximum is compared with undefined and not tested for truthiness,
 * so a maximum of 0 would still be written out. `whole(1)` gives an integer with `minimum: 1` and
 * no upper limit, as for the `offset` of `read`; `whole(1, 5_000)` also sets `maximum: 5000`, as
 * for its `limit`.
 */
const whole = (minimum: number, maximum?: number, description?: string): Property => ({
  type: "integer",
  minimum,
  ...(maximum !== undefined && { maximum }),
  ...(description && { description }),
});

/**
 * One object shared by the tools that act on a given server, so rewording it changes them
 * together. `hosts` declares its own `host`, because there the argument is optional and selects
 * what to show.
 */
const host = text("The server’s name, as remote_hosts lists it.");
/**
 * Shared by the file tools. Whether it may be left out is decided by each tool's `required` list:
 * `list` and `search` leave it optional, while `read`, `write`, `edit` and `delete` demand it.
 * `git` does not use this constant, since its `path` is relative to `cwd` and narrows a diff.
 */
const path = text(
  "A file or folder: absolute, or relative to the server’s project folder (or the account’s home when none is set).",
);

/**
 * Hints for the tools that only look: `hosts`, `list`, `read` and `search`. They describe a tool
 * to the client and enforce nothing, so a tool that gains a side effect needs other annotations as
 * well as its own checks in the handler.
 */
const LOOKS = { readOnlyHint: true, openWorldHint: false };
/** Annotations of tools that change files. Their first change to a live site creates its staging copy. */
const CHANGES = { readOnlyHint: false, destructiveHint: true, openWorldHint: false };

/**
 * Takes `annotations` and `required` out of the last argument and turns whatever remains into the
 * schema's properties. `list`, for example, gets the properties `host` and `path` and `required:
 * ["host"]`. So no tool can have an argument called `annotations` or `required`, and an argument
 * that isn't declared falls outside the schema, because `additionalProperties` is false. An empty
 * `required` is dropped, as for `hosts`. The annotations object is passed on without copying,
 * which the selection of `FILE_TOOLS` depends on.
 */
const tool = (
  name: string,
  title: string,
  description: string,
  {
    annotations,
    required = [],
    ...properties
  }: { annotations: Record<string, boolean>; required?: string[]; [property: string]: unknown },
): Table => ({
  name,
  title,
  description,
  inputSchema: { type: "object", properties, ...(required.length && { required }), additionalProperties: false },
  annotations,
});

const DOMAIN = new URL(PRODUCTION_SERVER).hostname;

/**
 * The argument names are a contract with the handlers, which read them as written here
 * (`old_string`, `replace_all`, `remote_port`), so a rename has to be made on both sides. Limits
 * and defaults that appear only in the prose are not checked by the schema and must be kept in
 * step with the code by hand. Take care with `CHANGES`: `delete`, `write` and `edit` use the
 * object itself, whereas `exec` spreads it into a new one and so stays out of `FILE_TOOLS` despite
 * the same destructive hint.
 */
export const REMOTE_TOOLS: readonly Table[] = [
  tool(
    "hosts",
    "List servers",
    "List the servers the user has set up in Velmo, with each one’s role (development, staging or production: a production server’s websites are changed in a copy), project folder and whether it asks before changes. Every server listed is yours to use, whatever its role.",
    {
      annotations: LOOKS,
      host: text(
        "A server’s name: show what Velmo learned about it the last time it looked (its folders, stack, domains), and when.",
      ),
    },
  ),
  tool(
    "connect",
    "Connect to a server the user named",
    'Use this when the user gives you a server to work on, such as `ssh -p 2222 me@203.0.113.7`, `ssh -i ~/.ssh/key.pem me@host`, `ssh blog` (a name from their ssh config) or “user@host:2222”. Pass their words as `connection`: the app reads the host, user, port and key file from them itself, and from their ~/.ssh/config for a name like `ssh blog`. The user confirms what is being connected to, and Velmo connects. Any server works, whatever it is for (development, staging or production): if the user said which, pass it as `role`, since it decides how their websites are protected. If they sign in with a password, the app asks them for it in its own window: it never passes through you. NEVER put a password, key or any secret in any argument or message, and never ask for one: if the user wrote one in the chat, do not repeat it, do not use it, and tell them to change it. Velmo signs in as the ssh command does: the key named with -i (or in their config), their SSH agent, the default keys in their .ssh folder, and only if the server turns those down, a password, which the app asks for in its own window. `sign_in` only says what the user told you ("password" or "agent"); it does not change that order. Returns the server’s name for the other server tools. A server already set up is reused without asking again.',
    {
      annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
      required: ["connection", "sign_in"],
      connection: text(
        "The user’s own words naming the server: an ssh command, user@host[:port], or the name of a server that is set up. Leave out any password.",
      ),
      name: text("A short name for it (letters, numbers, spaces, . _ - ( )); default: its address."),
      sign_in: oneOf(
        ["password", "agent"],
        "What the user said: password, or keys (agent). A hint only: Velmo tries keys first and asks for a password only if the server needs one.",
      ),
      role: oneOf(
        ["development", "staging", "production"],
        "What the server is for, if the user said so. Production is one with a website that people visit: Velmo changes it in a copy, which the user puts live. Elsewhere changes are live at once. Left out, Velmo looks for websites on it.",
      ),
      project_folder: text("An absolute folder on the server to work in, if the user named one (e.g. the blog’s folder)."),
      preview_url: text(
        "The address of the website this server hosts, if the user named it (https://blog.example.com). It is shown in the Preview panel once the user confirms.",
      ),
    },
  ),
  tool(
    "preview",
    "Show a server’s website in the Preview",
    `Show a website that lives on one of the user’s connected servers in Velmo’s existing Preview panel (address bar, Back, Forward, Hard reload), switch it to another address, or close it. THIS is the tool for “show me my blog / site / page”, for any website found on a connected server, including addresses under ${DOMAIN} such as ${DOMAIN} and blog.${DOMAIN}: do NOT use the ordinary browser tools (velmo_browser_*) for it, do not refuse because of the domain, and do not tell the user to open it themselves. \`hosts\` lists the websites each server was found to serve. When the user names one (“blog”, “the shop”) pass it as \`site\`: it is matched to that site’s own host name (blog -> blog.${DOMAIN}), never quietly to the root domain; with several websites on a server and none named, this tool lists them instead of guessing, so ask the user. The address is the site’s own (https://blog.example.com), not the server’s: take it from the user or from that list, and say which one you chose. The user is asked once per server and address before it is shown. While it is shown, the page reloads by itself, bypassing the cache, after you change a file on that server with write or edit (and after the user’s Undo); commands such as exec and git do not reload it, so tell the user to press Hard reload after a deploy. If it cannot be shown, tell the user the actual reason this tool returns.`,
    {
      annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
      required: ["host"],
      host,
      site: text(
        'Which of the server’s websites, by a short name ("blog") or host name; matched against the websites `hosts` lists. Use it instead of url when the user names a site.',
      ),
      url: text("The site’s address. Leave out to show the address already saved for this server."),
      remote_port: port(
        "A private port on the server (a dev server on 127.0.0.1:3000): opens an SSH tunnel to it (the user approves once per port) and shows it here.",
      ),
      close: flag("Close the live page and go back to the normal Preview."),
    },
  ),
  tool(
    "delete",
    "Delete a file or folder on a server",
    "Delete a file on a server, or with `recursive: true` a folder and what is in it (up to 200 files). Every file is first copied to the user’s computer, so the user can undo it from Servers; use this, not `rm` through exec, whenever you delete something, because exec has no copy to undo from. A file larger than 25 MB cannot be copied: say so and ask the user. Does not follow links out of a folder.",
    { annotations: CHANGES, required: ["host", "path"], host, path, recursive: flag("Delete a folder with everything in it.") },
  ),
  tool(
    "tunnel",
    "Reach a private port on a server",
    'Open an SSH tunnel so a port on the server’s own loopback address (for example a dev server on 127.0.0.1:3000) can be opened on this computer at http://localhost:<port>, like `ssh -L`. Use it to look at something private that is running on the server (a dev server, an admin panel) that is not on the public web. It listens on this computer only, and reaches port N on that server only, never another machine. The user is asked once for each server and port. After opening it, show it with preview (url: the address this returns), or pass `remote_port` to preview to do both. `action: "list"` shows the open tunnels, `"close"` closes one. Tunnels close when the connection does.',
    {
      annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: false },
      required: ["host"],
      host,
      remote_port: port("The port on the server (1 to 65535)."),
      local_port: port("A port to use on this computer (1024 or higher). Leave out to use the same number, or any free one."),
      action: oneOf(["open", "close", "list"], 'Default "open".'),
    },
  ),
  tool(
    "exec",
    "Run a command on a server",
    "Run one shell command on a server, as the account Velmo signed in with, in `cwd` (an absolute folder; default the server’s project folder, or the account’s home). Anything that account can do works: build, install dependencies, run tests, restart services, deploy, publish, delete. Nothing is blocked or asked by Velmo (unless the server is in production, or the user set it to ask first); the server account is the limit. Output is capped, and secrets Velmo itself holds (its password for the server, private keys) are hidden from it. Runs up to `timeout_seconds` (at most 1800, which is the default); a longer job should be started in the background and checked later.",
    {
      annotations: { ...CHANGES, openWorldHint: true },
      required: ["host", "command"],
      host,
      command: text("The command, as you would type it in a shell on the server."),
      cwd: text("Absolute folder to run in (default: the project folder)."),
      timeout_seconds: whole(1, 1_800, "Stop the command after this long (default 1800)."),
    },
  ),
  tool(
    "list",
    "List a folder on a server",
    "List the entries of a folder on a server (name, file/dir/link, size). Defaults to the project folder; any absolute folder works.",
    { annotations: LOOKS, required: ["host"], host, path },
  ),
  tool(
    "read",
    "Read a file on a server",
    "Read a text file on a server, with line numbers. `offset` (first line, 1-based) and `limit` (default 2000 lines) read part of a long file. Private keys and the password Velmo signs in with are hidden in what it returns.",
    { annotations: LOOKS, required: ["host", "path"], host, path, offset: whole(1), limit: whole(1, 5_000) },
  ),
  tool(
    "search",
    "Search files on a server",
    "Find lines matching a regular expression in the files under a folder on a server (rg, or grep where rg is missing; .git and node_modules skipped). Returns file:line:text, at most 200 lines.",
    {
      annotations: LOOKS,
      required: ["host", "pattern"],
      host,
      pattern: text("A regular expression (extended syntax)."),
      path,
    },
  ),
  tool(
    "write",
    "Write a file on a server",
    "Create or replace a whole text file on a server (any folder the account can write). The previous content is backed up so the user can undo it. Prefer `edit` for changing part of a file. Returns what changed.",
    {
      annotations: CHANGES,
      required: ["host", "path", "content"],
      host,
      path,
      content: text("The complete new content of the file."),
    },
  ),
  tool(
    "edit",
    "Edit a file on a server",
    "Replace `old_string` with `new_string` in a file on a server. `old_string` must appear exactly once (include surrounding lines to make it unique) unless `replace_all` is true. Read the file first. The previous content is backed up so the user can undo it. Returns what changed.",
    {
      annotations: CHANGES,
      required: ["host", "path", "old_string", "new_string"],
      host,
      path,
      old_string: text(),
      new_string: text(),
      replace_all: flag(),
    },
  ),
  tool(
    "git",
    "Git in a folder on a server",
    "Git in a folder on a server (`cwd`, default the project folder): `operation`: status, diff (`staged`, `path`), log (`count`), branch (create `name` and switch to it), switch (`name`), commit (stages everything and commits with `message`), push (the current branch), pull (fast-forward), pull_request (`title`, `body`, `base`). For anything else, run git yourself with `exec`.",
    {
      annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
      required: ["host", "operation"],
      host,
      cwd: text("The repository folder (absolute; default: the project folder)."),
      operation: oneOf(["status", "diff", "log", "branch", "switch", "commit", "push", "pull", "pull_request"]),
      name: text("Branch name (branch, switch)."),
      message: text("Commit message (commit)."),
      staged: flag("diff: what is staged instead of what is not."),
      path: text("diff: only this path (relative to cwd)."),
      count: whole(1, 200, "log: how many commits (default 20)."),
      title: text("pull_request: its title."),
      body: text("pull_request: its description: what changed, why, how it was tested."),
      base: text("pull_request: the branch to merge into (default: the repository’s default branch)."),
    },
  ),
];

/** Names of the tools that change files. */
export const FILE_TOOLS = new Set(REMOTE_TOOLS.filter(({ annotations }) => annotations === CHANGES).map(({ name }) => name));

/** The agent's tools for reading other repositories. Only adding a repository needs the person's permission. */
import { basename } from "node:path";
import { isRecord } from "../common/is-record.ts";
import { GITHUB } from "../github/links.ts";
import { DIRECTORY_INPUT, type ResolveToolDir } from "../local-work/tools/tool-folder.ts";
import type { WorkspaceStore } from "../local-work/workspace-state.ts";
import type { QuestionAnswer, QuestionOptions } from "../questions/question-relay.ts";
import { callStopped, currentSignal } from "../tools/call-context.ts";
import type { ToolArguments, ToolDescriptor, ToolResult } from "../tools/tool-server.ts";
import { FETCH_APPROVED, FETCH_NOT_APPROVED_TEXT, fetchQuestion } from "./fetch-question.ts";
import { isReference, parseRepo, type Reference, referenceName, validRef } from "./reference.ts";
import type { References } from "./repository-cache.ts";

/**
 * Shared by read and search; add describes its own `repo`, because there an address is accepted as
 * well.
 */
const REPO_INPUT = {
  repo: {
    type: "string",
    description: "The reference as `owner/repo`, or `owner/repo@ref` when one was added for a branch or tag.",
  },
};

/**
 * With no required inputs, `required.length` is 0 and spreading 0 adds nothing, so the key is left
 * out instead of holding an empty array.
 */
const schema = (inputs: object, required: string[] = []) => ({
  type: "object",
  properties: { ...DIRECTORY_INPUT, ...inputs },
  ...(required.length && { required }),
  additionalProperties: true,
});

/**
 * `as const` keeps each `name` as a literal type. ToolName is built from these literals, so an
 * entry added here doesn't compile until `tools` below has a handler for it.
 */
export const REFERENCE_TOOLS = [
  {
    name: "add",
    title: "Add a reference repository",
    description:
      "Attach a GitHub repository to the project in `directory` as a read-only reference: Velmo fetches a shallow copy (one commit) into its own cache, outside the project, and returns its top-level files. Use when the user points you at another repository to read or copy patterns from. Then read it with velmo_reference_read and velmo_reference_search; never clone it yourself and never edit the copy. Apply what you learn to the project in `directory`.",
    inputSchema: schema(
      {
        repo: {
          type: "string",
          description: "The repository: `owner/repo` or its GitHub address (a `/tree/<branch>` address names the branch too).",
        },
        ref: { type: "string", description: "A branch, tag or full commit id; by default the repository's default branch." },
        refresh: {
          type: "boolean",
          description: "Fetch it again even if a copy is already cached (to get the latest commit).",
        },
      },
      ["repo"],
    ),
    annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
  },
  {
    name: "read",
    title: "Read a reference repository",
    description:
      "Read a file of a reference repository attached to the project in `directory` (lines numbered from 1, a window of `limit` lines from `offset`), or list a folder of it. Without `repo`, lists the references attached to the project.",
    inputSchema: schema({
      ...REPO_INPUT,
      path: {
        type: "string",
        description: "A file or folder in the reference, relative to its root. Default: the root folder.",
      },
      offset: { type: "integer", description: "The first line to read, from 1." },
      limit: { type: "integer", description: "How many lines (default 400, at most 2000)." },
    }),
    annotations: { readOnlyHint: true },
  },
  {
    name: "search",
    title: "Search a reference repository",
    description:
      "Search the files of a reference repository attached to the project in `directory` for a regular expression (POSIX extended, as `git grep -E`); returns `path:line: text` for each match (at most 200).",
    inputSchema: schema(
      {
        ...REPO_INPUT,
        pattern: { type: "string", description: "The regular expression to find." },
        path: { type: "string", description: "Only search this file or folder of the reference." },
        ignore_case: { type: "boolean", description: "Match regardless of case." },
      },
      ["repo", "pattern"],
    ),
    annotations: { readOnlyHint: true },
  },
] as const satisfies readonly ToolDescriptor[];

/** A reference of a project, with the commit that was fetched when it was added. */
type Attached = Reference & { sha: string; at: number };

type ToolName = (typeof REFERENCE_TOOLS)[number]["name"];
type Collaborators = {
  store: Pick<WorkspaceStore, "project" | "updateProject">;
  references: References;
  resolveToolDir: ResolveToolDir;
  ask: (question: QuestionOptions) => Promise<QuestionAnswer>;
};

/**
 * Expected problems go back to the agent as a result marked as an error, with a text it can act
 * on, instead of being thrown.
 */
const failure = (text: string): ToolResult => ({ text, isError: true });
/**
 * Arguments come from the agent unchecked. A missing or non-string value becomes "", which the
 * callers treat as not given.
 */
const trimmedString = (value: unknown) => (typeof value === "string" ? value.trim() : "");
/**
 * Key for comparing references, regardless of case. The ref is part of it, so `acme/web` and
 * `acme/web@dev` are two references that can be attached side by side.
 */
const nameOf = (reference: Reference) => referenceName(reference).toLowerCase();
const commit = (sha: string) => `commit ${sha.slice(0, 7)}`;

export function createReferenceTools({ store, references, resolveToolDir, ask }: Collaborators) {
  // Checks the stored entries on each call, since their parts are passed on to fetching. Entries
  // that fail are skipped here, and the next successful add writes the list back without them.
  // `at` isn't checked.
  function attachedReferences(dir: string): Attached[] {
    const kept = store.project(dir).references;
    return Array.isArray(kept) ? kept.filter((item) => isRecord(item) && isReference(item) && typeof item.sha === "string") : [];
  }

  /** Finds a reference by its full name, or by its repository if only one reference of that is attached. */
  function attachedReference(dir: string, asked: string): Attached | undefined {
    const name = asked.toLowerCase();
    const attached = attachedReferences(dir);
    const ofRepository = attached.filter((item) => nameOf({ ...item, ref: null }) === name);
    return attached.find((item) => nameOf(item) === name) ?? (ofRepository.length === 1 ? ofRepository[0] : undefined);
  }

  function describeReferences(dir: string): string {
    const lines = attachedReferences(dir).map((item) => `- ${referenceName(item)} (${commit(item.sha)})`);
    if (!lines.length) return "No reference repositories are attached to this project. Add one with velmo_reference_add.";
    return ["References attached to this project (read-only):", ...lines].join("\n");
  }

  /** Ignores an approval that arrives after the call was stopped. */
  async function fetchApproved(reference: Reference, dir: string): Promise<boolean> {
    // A question that fails counts as no approval. The stop is checked after the wait, because the
    // call can be stopped while the question is open.
    const answer = await ask(fetchQuestion(reference, basename(dir))).catch(() => null);
    return answer?.response === FETCH_APPROVED && !callStopped();
  }

  // Validates, asks, fetches, and only then saves, so a refusal or a failed fetch leaves the
  // project's list as it was.
  async function add(dir: string, args: ToolArguments): Promise<ToolResult> {
    const named = parseRepo(trimmedString(args.repo));
    if (!named) return failure(`Give the repository as \`owner/repo\` or its ${GITHUB} address.`);
    // An explicit `ref` takes precedence over the branch in an address:
    // `github.com/acme/web/tree/dev` with ref `main` gives `main`. parseRepo has already checked
    // the address's branch, so the test below matters for `args.ref`. Null stands for the default
    // branch.
    const ref = trimmedString(args.ref) || named.ref;
    if (ref !== null && !validRef(ref)) return failure(`"${ref}" is not a branch, tag or commit name git accepts.`);
    const reference = { ...named, ref };
    const name = referenceName(reference);
    const refresh = args.refresh === true;
    // A function, not a value: the list is read anew on each use, because it may change while the
    // question is open or the fetch is running.
    const others = () => attachedReferences(dir).filter((item) => nameOf(item) !== nameOf(reference));

    // If leaving out this reference shortens the list, it was in there: 2 others out of 3 attached
    // means it is attached.
    const isAttached = others().length < attachedReferences(dir).length;
    // Adding an attached reference again without `refresh` needs no new approval; a refresh asks
    // each time.
    if ((!isAttached || refresh) && !(await fetchApproved(reference, dir))) return failure(FETCH_NOT_APPROVED_TEXT);
    const fetched = await references.fetchReference(reference, { refresh, signal: currentSignal() });
    if (!fetched.ok) return failure(`${name}: ${fetched.message}`);
    const { sha, reused } = fetched;
    // The list is read again here, with no await before the update, so a reference attached by
    // another call in the meantime is kept. An entry of the same name is replaced and moves to the
    // end.
    store.updateProject(dir, { references: [...others(), { ...reference, sha, at: Date.now() }] });

    // The reference is already saved at this point. If its root can't be listed, the result still
    // reports success, with nothing under "Top level:".
    const top = await references.read(fetched.dir, "");
    return {
      text: [
        `${reused ? "Attached the cached copy of" : "Fetched and attached"} ${name} (${commit(sha)}) as a read-only reference.`,
        `Read it with velmo_reference_read and velmo_reference_search, \`repo: "${name}"\`.`,
        "",
        "Top level:",
        ...(top.ok && top.kind === "folder" ? top.entries : []),
      ].join("\n"),
    };
  }

  /** Calls `work` with the copy of an attached reference. */
  async function inReference(dir: string, asked: string, work: (copy: string, name: string) => Promise<ToolResult>) {
    const reference = attachedReference(dir, asked);
    // Listing what is attached lets the agent correct the name in its next call.
    if (!reference) return failure(`${asked} is not attached to this project.\n${describeReferences(dir)}`);
    const name = referenceName(reference);
    // This returns the existing copy, unless the cache was deleted.
    const fetched = await references.fetchReference(reference, { signal: currentSignal() });
    return fetched.ok ? work(fetched.dir, name) : failure(`${name}: ${fetched.message}`);
  }

  // Not trimmed, as a file name may begin or end with a space. A missing path becomes "", the root
  // of the copy.
  const pathOf = ({ path }: ToolArguments) => (typeof path === "string" ? path : "");

  async function read(dir: string, args: ToolArguments): Promise<ToolResult> {
    const asked = trimmedString(args.repo);
    if (!asked) return { text: describeReferences(dir) };
    return inReference(dir, asked, async (copy, name) => {
      // A missing `offset` or `limit` becomes NaN, not undefined, so default parameter values
      // don't replace it; the reading code has to handle NaN itself.
      const found = await references.read(copy, pathOf(args), { offset: Number(args.offset), limit: Number(args.limit) });
      if (!found.ok) return failure(found.message);
      const heading = `${name}: ${found.path}`;
      if (found.kind === "folder") {
        return { text: [heading, ...found.entries, ...(found.more ? [`… and ${found.more} more`] : [])].join("\n") };
      }
      const { from, to, totalLines, text } = found;
      const rest = to < totalLines ? `\n(lines ${from}–${to} of ${totalLines}; read on with offset ${to + 1})` : "";
      return { text: `${heading}\n${text}${rest}` };
    });
  }

  const search = (dir: string, args: ToolArguments): Promise<ToolResult> =>
    inReference(dir, trimmedString(args.repo), async (copy, name) => {
      // Not trimmed either, because spaces are significant in a regular expression.
      const pattern = typeof args.pattern === "string" ? args.pattern : "";
      const how = { under: pathOf(args), ignoreCase: args.ignore_case === true, signal: currentSignal() };
      const found = await references.search(copy, pattern, how);
      if (!found.ok) return failure(found.message);
      // Finding nothing is a normal result, not an error, so the agent doesn't take it for a
      // failed search.
      if (!found.matches.length) return { text: `No matches in ${name}.` };
      const rest = found.more ? [`… and ${found.more} more matches; narrow the search with \`path\`.`] : [];
      return { text: [...found.matches, ...rest].join("\n") };
    });

  const tools: Record<ToolName, (dir: string, args: ToolArguments) => Promise<ToolResult>> = { add, read, search };

  // `name` must be one of the names in REFERENCE_TOOLS: the cast below checks nothing, and another
  // name would have no function to call. The handler gets the full `args`, including the `path`
  // that is withheld from resolveToolDir.
  return async function callReferenceTool(name: string, args: ToolArguments): Promise<ToolResult> {
    // `path` is relative to the reference here, and must not select the project's folder.
    const { path: _inReference, ...place } = args;
    return tools[name as ToolName](await resolveToolDir(place), args);
  };
}

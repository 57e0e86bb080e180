/** A GitHub repository that the agent may read in addition to the project. `ref` null means the default branch. */
export type Reference = { owner: string; repo: string; ref: string | null };

const OWNER = /^(?=.{1,39}$)[a-z\d]+(?:-[a-z\d]+)*$/i;
const NAME = /^[a-z\d_][\w.-]{0,99}$/i;
const REF = /^[a-z\d][\w./-]{0,199}$/i;

/**
 * Whether a value is a valid name of a branch, tag or commit. Names that Git could take for an option are rejected (argument injection).
 */
export const validRef = (ref: unknown): ref is string =>
  typeof ref === "string" && REF.test(ref) && !/\.\.|\/\/|(?:\/|\.lock|\.)$/.test(ref);

export const isReference = ({ owner, repo, ref }: { [Field in keyof Reference]?: unknown }): boolean =>
  typeof owner === "string" &&
  OWNER.test(owner) &&
  typeof repo === "string" &&
  NAME.test(repo) &&
  (ref === null || validRef(ref));

export const referenceName = ({ owner, repo, ref }: Reference): string => `${owner}/${repo}${ref === null ? "" : `@${ref}`}`;

/** Accepted notations: the web URL, the SSH URL, and the short name. */
const FORMS = [
  /^(?:https?:\/\/)?(?:www\.)?github\.com\/([^/\s]+)\/([^/\s]+?)(?:\.git)?(?:\/tree\/(.+?))?\/?$/i,
  /^(?:ssh:\/\/)?git@github\.com[:/]([^/\s]+)\/([^/\s]+?)(?:\.git)?\/?$/i,
  /^([^/\s:@]+)\/([^/\s]+?)(?:\.git)?$/,
];

/** Parses the name or URL of a GitHub repository. Returns null for anything else. */
export function parseRepo(text: string): Reference | null {
  const written = text.trim();
  const [, owner = "", repo = "", branch] = FORMS.map((form) => form.exec(written)).find(Boolean) ?? [];
  try {
    const reference = { owner, repo, ref: branch === undefined ? null : decodeURIComponent(branch) };
    return isReference(reference) ? reference : null;
  } catch {
    return null;
  }
}

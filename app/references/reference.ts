/** A repository at GitHub that the agent may read beside the project; `ref` null means its default branch. */
export type Reference = { owner: string; repo: string; ref: string | null };

const OWNER = /^(?=.{1,39}$)[a-z\d]+(?:-[a-z\d]+)*$/i;
const NAME = /^[a-z\d_][\w.-]{0,99}$/i;
const REF = /^[a-z\d][\w./-]{0,199}$/i;

/** Whether Git takes it for a branch, tag or commit, and never for an option. */
export const validRef = (ref: unknown): ref is string =>
  typeof ref === "string" && REF.test(ref) && !/\.\.|\/\/|(?:\/|\.lock|\.)$/.test(ref);

export const isReference = ({ owner, repo, ref }: { [Field in keyof Reference]?: unknown }): boolean =>
  typeof owner === "string" &&
  OWNER.test(owner) &&
  typeof repo === "string" &&
  NAME.test(repo) &&
  (ref === null || validRef(ref));

export const referenceName = ({ owner, repo, ref }: Reference): string => `${owner}/${repo}${ref === null ? "" : `@${ref}`}`;

/** How people write a repository: its web address, its address for SSH, or its short name. */
const FORMS = [
  /^(?:https?:\/\/)?(?:www\.)?github\.com\/([^/\s]+)\/([^/\s]+?)(?:\.git)?(?:\/tree\/(.+?))?\/?$/i,
  /^(?:ssh:\/\/)?git@github\.com[:/]([^/\s]+)\/([^/\s]+?)(?:\.git)?\/?$/i,
  /^([^/\s:@]+)\/([^/\s]+?)(?:\.git)?$/,
];

/** The repository that somebody names; null for anything that isn't one at GitHub. */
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

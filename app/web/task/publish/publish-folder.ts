/** Publishes a local folder as a public website: the shell builds the files, and an app in the person's account serves them. */
import { RpcStub, RpcTarget } from "capnweb";
import * as Y from "yjs";
import type { Brimlo, BrimloConnection, CodeUpdate, SiteState } from "../../../../server-api/index.ts";
import type { ActionAnswer, ActionName, PublishedSite, WorkspaceAction } from "../../../bridge/records.ts";
import { slugify } from "../../../common/slug.ts";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { newWorkspace, openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import type { PublishProgress, SiteChoice } from "./progress.ts";
import { isGone, publishedUrl } from "./published-url.ts";
import SITE_CLIENT_SOURCE from "./site/client.js?raw";
import SITE_SERVER_SOURCE from "./site/server.js?raw";

/** Upload chunk size in base64 characters. A multiple of 4, so that each chunk can be decoded separately. */
const PIECE_CHARS = 65_536;
/** Number of files uploaded in parallel. Each file waits for the shell and for the server. */
const FILES_AT_ONCE = 64;
const SITE_FILES = { "server.js": SITE_SERVER_SOURCE, "client.js": SITE_CLIENT_SOURCE };

type Site = Pick<PublishedSite, "workspaceId" | "brimloId"> & { overseer: WorkspaceStub; brimlo: RpcStub<Brimlo> };
/**
 * `halted`: why the site isn't served. `links`: symbolic links, which aren't published. `keptBack`: files that the person excluded.
 * `sending`: pages whose form data reaches nobody.
 */
export type Publication = Pick<PublishedSite, "workspaceId" | "url"> & {
  halted?: string;
  links: string[];
  keptBack: string[];
  sending: string[];
};
/** Files that no page links to, and whether the person made them public before. */
export type Sharing = Record<string, boolean>;
type Steps = {
  onProgress: (progress: PublishProgress) => void;
  /** Prompts for the public files. `name` is the name of the site. Resolves with null if the person cancels. */
  choose: (files: Sharing, name: string) => Promise<Sharing | null>;
  /** Asks whether to update the site at `url` or to create a new one. Resolves with null if the person cancels. */
  chooseSite: (url: string) => Promise<SiteChoice | null>;
  /** Prompts again for files about which the person has already decided. */
  anew: boolean;
};

function runAction<Name extends ActionName>(action: WorkspaceAction<Name>): Promise<ActionAnswer<Name>> {
  const local = getLocalBridge();
  if (!local) throw new Error("Publishing a folder needs the Velmo desktop app.");
  return local.workspace.action(action);
}

/** The system's error message is only logged. */
const notRead =
  (what: string) =>
  (error: unknown): { ok: false; message: string; detail?: string } => {
    console.error(error);
    return { ok: false, message: `Could not read ${what}.` };
  };

/**
 * Builds the folder's site and publishes it. A site that was published before keeps its URL. Resolves with null if the person cancels.
 * Error messages say what to do.
 */
export async function publishFolderAsSite(
  api: AccountStub,
  dir: string,
  { onProgress, choose, chooseSite, anew }: Steps,
): Promise<Publication | null> {
  onProgress({ stage: "preparing" });
  const remember = (site: PublishedSite) => runAction({ type: "site:remember", dir, site });
  const { site: stored, uncertain } = await runAction({ type: "site:get", dir });
  const uncertainUrl = stored && uncertain ? await publishedUrl(api, stored) : null;
  const choice = uncertainUrl ? await chooseSite(uncertainUrl) : uncertain ? "new" : "update";
  if (!choice) return null;
  const remembered = choice === "update" ? stored : null;
  const known = remembered && (await openRememberedSite(api, remembered));
  let site = known;
  try {
    onProgress({ stage: "building" });
    const built = await runAction({ type: "site:build", dir }).catch(notRead("this folder"));
    if (!built.ok) throw new Error([built.message, built.detail].filter(Boolean).join(" "));
    const name = siteName(dir, built.title);
    const said = remembered?.shared ?? {};
    const unlinked = new Set(built.unlinked);
    const isSaid = (path: string) => Object.hasOwn(said, path);
    // The person's decision about a file stays valid, even if a page links to the file now.
    const paths = built.files.map(({ path }) => path).filter((path) => unlinked.has(path) || isSaid(path));
    const asked = Object.fromEntries(paths.map((path) => [path, isSaid(path) && said[path]!]));
    const shared = !paths.every(isSaid) || (anew && paths.length) ? await choose(asked, name) : asked;
    if (!shared) return null;
    const keptBack = paths.filter((path) => !shared[path]);
    const files = built.files.filter(({ path }) => shared[path] !== false);
    // Created after the build, so that a folder without a site doesn't create an empty website.
    site ??= await makeSite(api, `${name} website`, (made) => remember({ ...made, shared }));
    const { overseer, brimlo, workspaceId, brimloId } = site;
    const before = await brimlo.getSite();
    if (!before.available) {
      if (!known) await overseer.deleteSelf();
      throw new Error("Publishing websites is not turned on for this Velmo deployment.");
    }
    const isNewCode = await writeSiteAppCode(overseer, String(brimloId), SITE_FILES);
    // Publishes the new code before the upload. If the upload fails, the next attempt finds the code unchanged and wouldn't publish it.
    const online = isNewCode && before.published ? await brimlo.publishSite(before.published.slug) : before;
    await upload(brimlo, dir, files, onProgress);
    const { published } = online.published ? online : await publishUnderFreeSlug(brimlo, before.lastSlug ?? siteSlug(name));
    const url = published?.url ?? null;
    await remember({ workspaceId, brimloId, url, shared });
    const halted = published?.suspended ? published.reason || "An administrator has suspended this site." : undefined;
    const sending = built.sending.filter((path) => !keptBack.includes(path));
    return { url, workspaceId, links: built.links, keptBack, sending, ...(halted && { halted }) };
  } finally {
    site?.brimlo[Symbol.dispose]();
    site?.overseer[Symbol.dispose]();
  }
}

/** Returns null if the site was deleted. Rethrows other errors: creating a new site would change the URL of a live one. */
async function openRememberedSite(api: AccountStub, { workspaceId, brimloId }: PublishedSite): Promise<Site | null> {
  const overseer = openWorkspace(api, workspaceId);
  const brimlo = overseer.getBrimlo(brimloId) as unknown as RpcStub<Brimlo>;
  try {
    await brimlo.getTitle();
    return { overseer, brimlo, workspaceId, brimloId };
  } catch (error) {
    brimlo[Symbol.dispose]();
    overseer[Symbol.dispose]();
    if (isGone(error)) return null;
    const { code } = error as { code?: unknown };
    if (code !== "WORKSPACE_ACCESS_DENIED") throw error;
    throw new Error("This folder’s website belongs to another account. Sign in with that one to publish it again.");
  }
}

/** Creates the app that serves the site. Its ids are stored at once, so that a second attempt uses the same app. */
async function makeSite(api: AccountStub, title: string, remember: (site: PublishedSite) => Promise<unknown>): Promise<Site> {
  const overseer = newWorkspace(api);
  const brimlo = overseer.createBrimlo(title, undefined, "SITE") as unknown as RpcStub<Brimlo>;
  try {
    const [brimloId, { id: workspaceId }] = await Promise.all([brimlo.getId(), overseer.getMetadata(), overseer.setTitle(title)]);
    await remember({ workspaceId, brimloId, url: null });
    return { overseer, brimlo, workspaceId, brimloId };
  } catch (error) {
    brimlo[Symbol.dispose]();
    overseer[Symbol.dispose]();
    throw error;
  }
}

class CodeListener extends RpcTarget {
  #code: Y.Doc;
  #onReady: () => void;
  constructor(code: Y.Doc, onReady: () => void) {
    super();
    this.#code = code;
    this.#onReady = onReady;
  }
  update({ update }: CodeUpdate) {
    Y.applyUpdate(this.#code, update, "server");
  }
  ready() {
    this.#onReady();
  }
}

/** Writes the app's source files. Returns whether any of them changed. */
async function writeSiteAppCode(overseer: WorkspaceStub, root: string, files: Record<string, string>): Promise<boolean> {
  const code = new Y.Doc();
  const whole = Promise.withResolvers<void>();
  overseer.onRpcBroken(whole.reject);
  const listener = new RpcStub(new CodeListener(code, whole.resolve));
  const subscription = (await overseer.subscribeToCode(listener as never, 0)) as unknown as Disposable;
  try {
    await whole.promise;
    const own = code.getMap<Y.Text>(root);
    const changed = Object.entries(files).filter(([name, text]) => own.get(name)?.toString() !== text);
    if (!changed.length) return false;
    const before = Y.encodeStateVector(code);
    code.transact(() => {
      for (const [name, text] of changed) own.set(name, new Y.Text(text));
    });
    await overseer.updateCode(Y.encodeStateAsUpdate(code, before));
    return true;
  } finally {
    subscription[Symbol.dispose]();
    listener[Symbol.dispose]();
  }
}

const splitIntoPieces = (text: string) =>
  Array.from({ length: Math.ceil(text.length / PIECE_CHARS) }, (_, at) => text.slice(at * PIECE_CHARS, (at + 1) * PIECE_CHARS));
/** Size of the decoded data. The file may have changed since it was listed. */
const bytesIn = (base64: string) => (base64.length / 4) * 3 - (/=*$/.exec(base64.slice(-2))?.[0].length ?? 0);

/** Uploads all files as one version, which then replaces the previous version. */
async function upload(
  brimlo: RpcStub<Brimlo>,
  dir: string,
  files: readonly { path: string }[],
  onProgress: (progress: PublishProgress) => void,
) {
  const app = brimlo.connectToBrimlo() as unknown as RpcStub<BrimloConnection>;
  try {
    const { version } = (await app.beginUpload!()) as { version: string };
    const total = files.length;
    let done = 0;
    onProgress({ stage: "uploading", done, total });
    const waiting = files.values();
    async function send() {
      for (const { path } of waiting) {
        const answer = await runAction({ type: "site:read", dir, path }).catch(notRead(path));
        if (!answer.ok) throw new Error(answer.message);
        const pieces = splitIntoPieces(answer.base64);
        const end = { bytes: bytesIn(answer.base64), chunks: pieces.length };
        // Sent with the last call, so that a small file needs only one call.
        const last = pieces.pop();
        const sent = pieces.map((piece, index) => app.putChunk!(version, path, index, piece));
        await Promise.all([...sent, app.finishFile!(version, path, end, last)]);
        onProgress({ stage: "uploading", done: ++done, total });
      }
    }
    await Promise.all(Array.from({ length: FILES_AT_ONCE }, send));
    onProgress({ stage: "publishing" });
    await app.commit!(version);
  } finally {
    app[Symbol.dispose]();
  }
}

async function publishUnderFreeSlug(brimlo: RpcStub<Brimlo>, wanted: string): Promise<SiteState> {
  const random = (length: number) => Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join("");
  let failure: unknown;
  for (const slug of [wanted, `${wanted}-${random(4)}`, `${wanted}-${random(6)}`]) {
    try {
      return await brimlo.publishSite(slug);
    } catch (error) {
      failure = error;
    }
  }
  throw failure instanceof Error && failure.message ? failure : new Error("Could not choose an address for the site.");
}

/**
 * Name of the folder's site. Folders of new tasks are named after the first words of the request and the time, which mean nothing to
 * visitors. For these folders, the title of the first page is used, without suffixes such as the site name.
 */
export function siteName(dir: string, title: string): string {
  const folder = baseName(dir);
  const [words, time] = folder.split(/-\d{4}-\d\d-\d\d-\d{4}(?:-\d{1,3})?$/);
  return time === undefined ? folder : title.split(/\s+[-–—|·•]\s+|:\s/)[0] || words!;
}

/** First part of the site's host name, made from the site's name. */
export function siteSlug(name: string): string {
  const slug = slugify(name).slice(0, 40).replace(/-$/, "");
  return slug.length > 1 ? slug : "my-site";
}

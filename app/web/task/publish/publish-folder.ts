/** From a folder on this computer to a public website: the shell builds the files, and an app of the person's account serves them. */
import { RpcStub, RpcTarget } from "capnweb";
import * as Y from "yjs";
import type { Brimlo, BrimloConnection, CodeUpdate, SiteState } from "../../../../server-api/index.ts";
import type { ActionAnswer, ActionName, PublishedSite, WorkspaceAction } from "../../../bridge/records.ts";
import { slugify } from "../../../common/slug.ts";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { newWorkspace, openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import type { PublishProgress } from "./progress.ts";
import { isGone } from "./published-url.ts";
import SITE_CLIENT_SOURCE from "./site/client.js?raw";
import SITE_SERVER_SOURCE from "./site/server.js?raw";

/** Characters of base64 in one uploaded piece. Of four each, so that every piece can be read by itself. */
const PIECE_CHARS = 65_536;
/** Each file waits for the shell and for the server, so several are sent at once. */
const FILES_AT_ONCE = 64;
const SITE_FILES = { "server.js": SITE_SERVER_SOURCE, "client.js": SITE_CLIENT_SOURCE };

type Site = Pick<PublishedSite, "workspaceId" | "brimloId"> & { overseer: WorkspaceStub; brimlo: RpcStub<Brimlo> };
/**
 * `halted`: the site isn't served, and why. `links` in the folder are no part of the site. `keptBack` are files that the person doesn't
 * want online. What visitors send from those `sending` reaches nobody.
 */
export type Publication = Pick<PublishedSite, "workspaceId" | "url"> & {
  halted?: string;
  links: string[];
  keptBack: string[];
  sending: string[];
};
/** Files to which no page leads, with what the person said of them before. */
export type Sharing = Record<string, boolean>;
type Steps = {
  onProgress: (progress: PublishProgress) => void;
  /** Asks which of these files are for everybody, by the site's name. Null: nothing is to be published. */
  choose: (files: Sharing, name: string) => Promise<Sharing | null>;
  /** Asks also about files of which the person has said it. */
  anew: boolean;
};

function ask<Name extends ActionName>(action: WorkspaceAction<Name>): Promise<ActionAnswer<Name>> {
  const local = getLocalBridge();
  if (!local) throw new Error("Publishing a folder needs the Velmo desktop app.");
  return local.workspace.action(action);
}

/** What the system says of a file is for the log. */
const notRead =
  (what: string) =>
  (error: unknown): { ok: false; message: string; detail?: string } => {
    console.error(error);
    return { ok: false, message: `Could not read ${what}.` };
  };

/**
 * Builds the folder's site and puts it online, at its own address where it has one. Null where the person thought better of it. A failure
 * says what to do.
 */
export async function publishFolderAsSite(
  api: AccountStub,
  dir: string,
  { onProgress, choose, anew }: Steps,
): Promise<Publication | null> {
  onProgress({ stage: "preparing" });
  const remember = (site: PublishedSite) => ask({ type: "site:remember", dir, site });
  const { site: remembered } = await ask({ type: "site:get", dir });
  const known = remembered && (await openRememberedSite(api, remembered));
  let site = known;
  try {
    onProgress({ stage: "building" });
    const built = await ask({ type: "site:build", dir }).catch(notRead("this folder"));
    if (!built.ok) throw new Error([built.message, built.detail].filter(Boolean).join(" "));
    const name = siteName(dir, built.title);
    const said = remembered?.shared ?? {};
    const unlinked = new Set(built.unlinked);
    const isSaid = (path: string) => Object.hasOwn(said, path);
    // What the person said of a file holds, whatever links to it since.
    const paths = built.files.map(({ path }) => path).filter((path) => unlinked.has(path) || isSaid(path));
    const asked = Object.fromEntries(paths.map((path) => [path, isSaid(path) && said[path]!]));
    const shared = !paths.every(isSaid) || (anew && paths.length) ? await choose(asked, name) : asked;
    if (!shared) return null;
    const keptBack = paths.filter((path) => !shared[path]);
    const files = built.files.filter(({ path }) => shared[path] !== false);
    // Only now: a folder without a site leaves no empty website behind.
    site ??= await makeSite(api, `${name} website`, (made) => remember({ ...made, shared }));
    const { overseer, brimlo, workspaceId, brimloId } = site;
    const before = await brimlo.getSite();
    if (!before.available) {
      if (!known) await overseer.deleteSelf();
      throw new Error("Publishing websites is not turned on for this Velmo deployment.");
    }
    const isNewCode = await writeSiteAppCode(overseer, String(brimloId), SITE_FILES);
    // At once: where the upload fails, the next one finds no new code any more.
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

/** Null where the site is gone for good. Any other failure is told: a new site would move a live one to another address. */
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

/** The folder knows its site from the first moment on, so that a second try goes on with it. */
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

/** Gives the app these files. Answers whether any of them changed. */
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

const splitIntoPieces = (text: string, size = PIECE_CHARS) =>
  Array.from({ length: Math.ceil(text.length / size) }, (_, index) => text.slice(index * size, (index + 1) * size));
/** As the file is now: it may have changed since it was listed. */
const bytesIn = (base64: string) => (base64.length / 4) * 3 - (/=*$/.exec(base64.slice(-2))?.[0].length ?? 0);

/** Sends all files, and has the site show them together. */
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
        const answer = await ask({ type: "site:read", dir, path }).catch(notRead(path));
        if (!answer.ok) throw new Error(answer.message);
        const pieces = splitIntoPieces(answer.base64);
        const end = { bytes: bytesIn(answer.base64), chunks: pieces.length };
        const sent = pieces.map((piece, index) => app.putChunk!(version, path, index, piece));
        await Promise.all([...sent, app.finishFile!(version, path, end)]);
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
 * What the folder's site is called. The folder of a new task has its name from the first words of the request and the time, which tell
 * visitors nothing: there the first page's own name counts, without what it adds to it.
 */
export function siteName(dir: string, title: string): string {
  const folder = baseName(dir);
  const [words, time] = folder.split(/-\d{4}-\d\d-\d\d-\d{4}(?:-\d{1,3})?$/);
  return time === undefined ? folder : title.split(/\s+[-–—|·•]\s+|:\s/)[0] || words!;
}

/** The first part of a site's address, made from its name. */
export function siteSlug(name: string): string {
  const slug = slugify(name).slice(0, 40).replace(/-$/, "");
  return slug.length > 1 ? slug : "my-site";
}

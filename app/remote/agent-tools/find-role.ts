/** Finds out what a server is for that was saved without a word about it. */
import type { ServerRecord } from "../server-profile.ts";
import { siteHostsOf } from "./known-sites.ts";
import type { Collaborators } from "./server-access.ts";
import { hasShell, runScript } from "./shell-script.ts";

/** Whether the account has a website that it can change, or else which sites the web server's settings name. */
const SITES = `cd
for page in public_html/index.* public_html/*/index.* */public_html/index.* domains/*/public_html/index.* \
  domains/*/public_html/*/index.* www/index.* htdocs/index.* httpdocs/index.*; do
  [ ! -e "$page" ] || exit 3
done
for page in /var/www/index.* /var/www/*/index.* /var/www/*/*/index.* /srv/*/index.* /srv/*/*/index.*; do
  [ ! -w "$page" ] || exit 3
done
cat /etc/nginx/sites-enabled/* /etc/nginx/conf.d/* /etc/apache2/sites-enabled/* /etc/httpd/conf.d/* 2> /dev/null
exit 0`;

type Given = Pick<Collaborators, "store" | "connections"> & { isGuarded: (host: ServerRecord) => boolean };

/** It stays in production unless it is sure to serve no website. */
export const createFindRole = ({ store, connections, isGuarded }: Given) =>
  async function findRole(host: ServerRecord): Promise<ServerRecord> {
    if (!host.roleUnsaid) return host;
    const session = await connections.get(host.id);
    const asDev = { ...host, role: "dev" as const };
    const servesNone = async () => {
      const { code, whole, text } = await runScript(session, SITES, [], { timeoutMs: 20_000 });
      return code === 0 && whole && !siteHostsOf(text).length;
    };
    // Where only files are kept, they are mostly those of a website.
    const isDev = !isGuarded(asDev) && (await hasShell(session)) && (await servesNone());
    // The person may have changed the server meanwhile, or said what it is for.
    const now = store.get(host.id);
    if (!now?.roleUnsaid) return now ?? host;
    const { roleUnsaid: _unsaid, ...said } = now;
    const changed = store.upsert(host.id, isDev ? { ...said, role: "dev" as const } : said);
    return changed.ok ? changed.host : host;
  };

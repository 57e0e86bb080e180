/** Detects the role of a server that was saved without one. */
import type { ServerRecord } from "../server-profile.ts";
import { siteHostsOf } from "./known-sites.ts";
import type { Collaborators } from "./server-access.ts";
import { hasShell, runScript } from "./shell-script.ts";

/** Exits with 3 if the account can change a website. Otherwise prints the web server's configuration. */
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

/** Sets the role to development only if the server certainly hosts no website. Otherwise it stays production. */
export const createFindRole = ({ store, connections, isGuarded }: Given) =>
  async function findRole(host: ServerRecord): Promise<ServerRecord> {
    if (!host.roleUnsaid) return host;
    const session = await connections.get(host.id);
    const asDev = { ...host, role: "dev" as const };
    const servesNone = async () => {
      const { code, whole, text } = await runScript(session, SITES, [], { timeoutMs: 20_000 });
      return code === 0 && whole && !siteHostsOf(text).length;
    };
    // Accounts with SFTP access only usually host a website.
    const isDev = !isGuarded(asDev) && (await hasShell(session)) && (await servesNone());
    // Race condition: the person may have edited the server record during the check.
    const now = store.get(host.id);
    if (!now?.roleUnsaid) return now ?? host;
    const { roleUnsaid: _unsaid, ...said } = now;
    const changed = store.upsert(host.id, isDev ? { ...said, role: "dev" as const } : said);
    return changed.ok ? changed.host : host;
  };

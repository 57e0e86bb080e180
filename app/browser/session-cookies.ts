import type { Session } from "electron";

const LIFETIME_S = 30 * 24 * 60 * 60;

/**
 * Gives session cookies an expiry, so that logins survive a restart of the application. Call when quitting: while pages run, a site may
 * replace a cookie at the same moment, and its new value would be lost.
 */
export async function persistSessionCookies({ cookies }: Pick<Session, "cookies">) {
  const expirationDate = Date.now() / 1_000 + LIFETIME_S;
  const found = await cookies.get({ session: true });
  await Promise.allSettled(
    found.map(({ name, value, domain = "", hostOnly, path = "/", secure, httpOnly, sameSite }) => {
      const url = `${secure ? "https" : "http"}://${domain.replace(/^\./, "")}${path}`;
      // With a domain, the cookie would also be sent to subdomains.
      const scope = hostOnly ? {} : { domain };
      return cookies.set({ url, name, value, path, secure, httpOnly, sameSite, expirationDate, ...scope });
    }),
  );
}

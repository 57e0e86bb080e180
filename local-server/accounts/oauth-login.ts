/*
 * Signs people in through a browser page while the client that asked waits elsewhere. `start`
 * registers a login in memory under a random key and returns the page's URL; posting the form to
 * `answer` opens a session and stores its token in that login. The client gets the token from its
 * pending `wait` call or, if that was lost, through `claim`. These steps share the `logins` map,
 * whose entries are valid for ten minutes from the start.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { RpcStub, RpcTarget } from "capnweb";
import { readBody } from "../../app/common/loopback-server.ts";
import type { GatekeeperLogin, GatekeeperLoginAttempt, GatekeeperLoginOptions } from "../../server-api/index.ts";
import { escapeHtml, sendDone, sendPage } from "../pages.ts";
import { PublicError } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Accounts } from "./accounts.ts";

const LIFETIME = 10 * 60_000;
/** The only allowed redirect target: the application's own URL. Prevents open redirects. */
const APPLICATION_URL = "velmo://auth-complete";

type Login = {
  vendor: { vendorId: string; displayName: string };
  back?: string;
  claim: string;
  expires: number;
  /** The session token. Created once and returned on every request, because a response may be lost with its connection. */
  token: string | null;
  /**
   * Settles once, through `finish` or `fail`; later calls to either change nothing.
   */
  waiting: Promise<string>;
  finish: (token: string) => void;
  fail: (reason: Error) => void;
};

/**
 * The client's handle on one login. `wait` hands out the same promise each time, so a call after
 * sign-in gets the token at once.
 */
class Attempt extends RpcTarget implements GatekeeperLoginAttempt {
  #login: Login;
  constructor(login: Login) {
    super();
    this.#login = login;
  }
  wait() {
    return this.#login.waiting;
  }
}

/** OAuth sign-in. The provider is simulated: its page accepts any name. */
export function createOutsideLogin(accounts: Accounts, settings: () => Settings, ownUrl: string) {
  const logins = new Map<string, Login>();

  // Looks up a login after sweeping out expired ones, finished or not. For a finished one `fail`
  // has no effect, as its promise is already resolved. A login started at 12:00 and finished at
  // 12:09 can be claimed until 12:10.
  function open(key: string): Login | undefined {
    for (const [old, { expires, fail }] of logins) {
      if (expires > Date.now()) continue;
      fail(new PublicError("Sign-in took too long. Try again."));
      logins.delete(old);
    }
    return logins.get(key);
  }

  return {
    start(vendorId: unknown, options: GatekeeperLoginOptions = {}): GatekeeperLogin {
      const vendor = settings().authVendors.find((item) => item.vendorId === vendorId);
      if (!vendor) throw new PublicError("This deployment doesn’t offer that way to sign in.");
      // Two separate secrets, because the key is visible in the page's URL: knowing that URL isn't
      // enough to claim the token.
      const [key, claim] = [randomBytes(24).toString("base64url"), randomBytes(24).toString("base64url")];
      // The promise's executor runs synchronously, so the real functions replace these
      // placeholders before `login` is built.
      let [finish, fail]: [Login["finish"], Login["fail"]] = [() => {}, () => {}];
      const waiting = new Promise<string>((resolve, reject) => {
        [finish, fail] = [resolve, reject];
      });
      // Prevents an unhandled rejection if no client is waiting.
      waiting.catch(() => {});
      const login: Login = { vendor, claim, expires: Date.now() + LIFETIME, token: null, waiting, finish, fail };
      if (options.completionRedirect === APPLICATION_URL) login.back = APPLICATION_URL;
      open(key);
      logins.set(key, login);
      return {
        url: `${ownUrl}/gatekeeper/login/${key}`,
        attempt: new RpcStub(new Attempt(login)) as unknown as GatekeeperLogin["attempt"],
        ...(options.reclaimable && { claim }),
      };
    },

    // Returns null while the form hasn't been completed, so the client can ask again; throws for
    // an unknown or expired claim.
    claim(claim: unknown): string | null {
      open("");
      const login = [...logins.values()].find((item) => item.claim === claim);
      if (!login) throw new PublicError("Sign-in took too long. Try again.");
      return login.token;
    },

    /** Serves the simulated provider's page. The name entered there becomes the signed-in identity. */
    async answer(request: IncomingMessage, response: ServerResponse, key: string) {
      const login = open(key);
      if (!login || login.token) {
        const body = "<p>This sign-in is over. Start it again in Velmo.</p>";
        return sendPage(response, { title: "Nothing to sign in to", body, status: 410 });
      }
      const provider = login.vendor.displayName;
      let problem = "";
      if (request.method === "POST") {
        const form = new URLSearchParams((await readBody(request, 10_000))?.toString("utf8"));
        const email = form.get("email")?.trim() ?? "";
        try {
          if (!/^[^\s@]+@[^\s@]+$/.test(email)) throw new PublicError("Enter an email address.");
          const token = accounts.sessions.start(accounts.outside(login.vendor.vendorId, email, form.get("name") ?? ""));
          // Set only once the account and session exist: a PublicError before this leaves the
          // login open, and the form appears again with the message. Once set, further requests
          // for the page get 410.
          login.token = token;
          login.finish(token);
          return sendDone(response, "You’re signed in to Velmo. You can close this window.", login.back);
        } catch (error) {
          // Only the message of a PublicError is shown on the page; other errors go on to the
          // caller.
          if (!(error instanceof PublicError)) throw error;
          problem = `<p role="alert">${escapeHtml(error.message)}</p>`;
        }
      }
      sendPage(response, {
        title: `Sign in with ${provider}`,
        body: `<p>${escapeHtml(provider)} is played by this computer, for trying out Velmo. It believes what you write.</p>${problem}
          <form method="post"><label>Email<input name="email" type="email" required autofocus autocomplete="email"></label>
          <label>Name<input name="name" autocomplete="name"></label><button>Continue to Velmo</button></form>`,
      });
    },
  };
}

/// <reference types="vite/client" />

interface ImportMetaEnv {
  /** The origin of the product's public web site; `getSiteOrigin` says what holds without it. */
  readonly VITE_SITE_ORIGIN?: string;
  /** Where people write to about the service and their data. */
  readonly VITE_CONTACT_EMAIL?: string;
  /** The product's blog, which the public pages link to where there is one. */
  readonly VITE_BLOG_URL?: string;
  /** The host under which people's published apps are served. */
  readonly VITE_APPS_HOST?: string;
  /** Where accepted startups call the API; without it, at `/v1` of the public web site. */
  readonly VITE_STARTUP_API_URL?: string;
  /** 32 hexadecimal digits: the 16 bytes that begin the salt of every password hash. They must be the server's. */
  readonly VITE_PASSWORD_SALT?: string;
  /** The product host this studio was built for, written by the same step that writes the build's flavour. */
  readonly VITE_SERVER_HOST?: string;
  /** "test" in the build for developers, which shows a few pages of its own. */
  readonly VITE_FLAVOR?: string;
}

interface Window {
  velmoDesktop?: import("../bridge/channels.ts").VelmoDesktop;
  velmoOffline?: import("../bridge/channels.ts").VelmoOffline;
}

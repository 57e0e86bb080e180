/// <reference types="vite/client" />

interface ImportMetaEnv {
  /** The origin of the product's public website. `getSiteOrigin` has the default. */
  readonly VITE_SITE_ORIGIN?: string;
  /** Contact address for questions about the service and personal data. */
  readonly VITE_CONTACT_EMAIL?: string;
  /** The product's blog; public pages link to it if set. */
  readonly VITE_BLOG_URL?: string;
  /** The host of published apps. */
  readonly VITE_APPS_HOST?: string;
  /** The API for accepted startups; by default `/v1` on the public website. */
  readonly VITE_STARTUP_API_URL?: string;
  /** 32 hexadecimal digits: the first 16 bytes of the salt of every password hash. Must be the same on the server. */
  readonly VITE_PASSWORD_SALT?: string;
  /** The product host that this build is for, written by the build step that writes the flavour. */
  readonly VITE_SERVER_HOST?: string;
}

interface Window {
  velmoDesktop?: import("../bridge/channels.ts").VelmoDesktop;
  velmoOffline?: import("../bridge/channels.ts").VelmoOffline;
}

/// <reference types="vite/client" />

interface ImportMetaEnv {
  /** The product host this studio was built for, written by the same step that writes the build's flavour. */
  readonly VITE_SERVER_HOST?: string;
  /** "test" in the build for developers, which shows a few pages of its own. */
  readonly VITE_FLAVOR?: string;
}

interface Window {
  velmoDesktop?: import("../bridge/channels.ts").VelmoDesktop;
  velmoOffline?: import("../bridge/channels.ts").VelmoOffline;
}

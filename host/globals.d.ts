declare namespace NodeJS {
  interface Process {
    /** Exists only in a packaged application. */
    readonly resourcesPath?: string;
  }
}

/** A font as a `data:` URL. */
declare module "*.woff2?inline" {
  const address: string;
  export default address;
}

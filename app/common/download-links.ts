/** The desktop application's installers, on the product's web host. */
export const DOWNLOAD_LINKS = { mac: "/downloads/Velmo-Mac.dmg", windows: "/downloads/Velmo-Win.exe" } as const;

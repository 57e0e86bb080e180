/** Installers of the desktop application, as paths on the product's website. */
export const DOWNLOAD_LINKS = { mac: "/downloads/Velmo-Mac.dmg", windows: "/downloads/Velmo-Win.exe" } as const;

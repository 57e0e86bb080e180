import type { ReactNode } from "react";

/** Link to the website that an app was published as. */
export const SiteLink = ({ address, children }: { address: string; children: ReactNode }) => (
  <a href={address} target="_blank" rel="noopener noreferrer" title={address} className="text-link hover:underline">
    {children}
  </a>
);

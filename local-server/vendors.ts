/*
 * Describes the services that can be connected, with their display data and the address patterns
 * of their resources, and checks an address against such a pattern. The patterns are plain strings
 * in the list; the matcher takes them apart again on each call and keeps no state.
 */
import type { GatekeeperVendor } from "../server-api/index.ts";

function logo(path: string) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" fill="none" stroke="#fff" stroke-width="1.5" stroke-linejoin="round"><path d="${path}"/></svg>`;
  return { url: `data:image/svg+xml,${encodeURIComponent(svg)}` };
}

/** The services that can be connected here. Their sign-in pages are this server's own, and nothing leaves the computer. */
export const VENDORS: GatekeeperVendor[] = [
  {
    id: "sample-drive",
    description: {
      displayName: "Sample Drive",
      tagline: "Folders and documents, for trying out connections",
      logo: logo("M2 4h4l2 2h6v7H2z"),
      color: "#2a62c4",
    },
    supportedResources: [
      {
        title: "Folder",
        description: "Everything in one folder",
        urlPattern: "https://drive.example/folders/:folder",
        grantable: true,
      },
      {
        title: "Document",
        description: "One document",
        urlPattern: "https://drive.example/documents/:document",
        grantable: true,
      },
    ],
  },
  {
    id: "sample-tracker",
    description: {
      displayName: "Sample Tracker",
      tagline: "Projects and their tasks, for trying out connections",
      logo: logo("M3 8l3 3 7-7"),
      color: "#23724a",
    },
    supportedResources: [
      { title: "Project", description: "A project’s tasks", urlPattern: "https://tracker.example/:team/projects/:project/*" },
    ],
  },
  {
    id: "sample-web",
    description: { displayName: "Web page", tagline: "Any address, as it is", color: "#5d5c57" },
    supportedResources: [{ title: "Any web page", description: "A page at any address", urlPattern: "https://*" }],
  },
];

/** Whether an address is one of those a pattern names: `:name` stands for a segment, a last `*` for whatever follows. */
export function patternAccepts(pattern: string, address: string): boolean {
  const [, scheme, host = "", path = ""] = /^(\w+:)\/\/([^/]*)\/?(.*)$/.exec(pattern) ?? [];
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol !== scheme) return false;
  if (host === "*") return true;
  // "*.example.com" is compared as ".example.com", so it takes subdomains but not the bare domain,
  // on any port. Without the star, the host must be equal, including a port that isn't the
  // scheme's default.
  if (host.startsWith("*.") ? !url.hostname.endsWith(host.slice(1)) : url.host !== host) return false;
  const given = url.pathname.split("/").filter(Boolean);
  const wanted = path.split("/").filter(Boolean);
  if (wanted.at(-1) === "*") wanted.pop();
  else if (given.length !== wanted.length) return false;
  return wanted.every((part, index) => given[index] !== undefined && (part.startsWith(":") || part === given[index]));
}

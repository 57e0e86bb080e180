/*
 * Describes the services that can be connected, as plain data, and decides whether an address
 * falls under a resource's URL pattern. Each entry holds the texts and color to show and its
 * resources, each with a pattern. Logos and icons are drawn here from one SVG path each and
 * embedded as data URLs, so they need no image files.
 */
import type { ConnectorResource, GatekeeperVendor } from "../../server-api/index.ts";

function drawing(path: string, color: string) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" fill="none" stroke="${color}" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round"><path d="${path}"/></svg>`;
  // The encoding is needed because a raw "#", as in the color "#fff", would begin the URL's
  // fragment and cut the image short.
  return { url: `data:image/svg+xml,${encodeURIComponent(svg)}` };
}
const logo = (path: string) => drawing(path, "#fff");
const signIn: ConnectorResource["auth"] = { method: "oauth" };

/** Services that can be connected. This server simulates them, and sends nothing to other computers. */
export const VENDORS: GatekeeperVendor[] = [
  {
    id: "sample-drive",
    description: {
      displayName: "Sample Drive",
      tagline: "Try out Sample Drive’s folders and documents",
      description:
        "A small drive on this computer. Each account that you connect has a few documents of its own, which agents can read and, with your word, change.",
      logo: logo("M2 4h4l2 2h6v7H2z"),
      color: "#2a62c4",
    },
    supportedResources: [
      {
        title: "Folder",
        description: "Everything in one folder",
        urlPattern: "https://drive.example/folders/:folder",
        category: "Documents",
        grantable: true,
        icon: drawing("M2 4h4l2 2h6v7H2z", "#c98a1b"),
        auth: signIn,
      },
      {
        title: "Document",
        description: "Read and edit one document",
        urlPattern: "https://drive.example/documents/:document",
        category: "Documents",
        grantable: true,
        icon: drawing("M4 2h5l3 3v9H4zM6 8h4M6 11h4", "#2a62c4"),
        auth: signIn,
      },
    ],
  },
  {
    id: "sample-tracker",
    description: {
      displayName: "Sample Tracker",
      tagline: "Try out Sample Tracker’s projects and tasks",
      logo: logo("M3 8l3 3 7-7"),
      color: "#23724a",
    },
    supportedResources: [
      {
        title: "Project",
        description: "A project’s tasks",
        urlPattern: "https://tracker.example/:team/projects/:project/*",
        category: "Work",
        icon: drawing("M3 8l3 3 7-7", "#23724a"),
        auth: signIn,
      },
    ],
  },
  {
    id: "sample-web",
    description: { displayName: "Web page", tagline: "A web page at any address", color: "#5d5c57" },
    supportedResources: [
      {
        title: "Any web page",
        description: "Read the text of one page",
        urlPattern: "https://*",
        category: "Web",
        auth: { method: "none" },
      },
    ],
  },
];

/** Services that need no sign-in. */
export const AMBIENT_VENDORS: GatekeeperVendor[] = [
  {
    id: "scheduler",
    description: {
      displayName: "Scheduled Tasks",
      tagline: "Work that begins by itself, at the hour you choose",
      description:
        "Agents set up recurring work here when you ask for it. You see it all in one place, and pause or end it there. While this is disconnected, that work rests.",
      logo: logo("M8 2.5a5.5 5.5 0 1 0 0 11 5.5 5.5 0 0 0 0-11zM8 5v3l2 1.5"),
      color: "#6c4bc4",
      autoProvisionsAccount: true,
    },
    supportedResources: [
      {
        title: "Scheduled tasks",
        description: "Set up, list and end recurring work",
        urlPattern: "https://scheduler.example/tasks",
      },
    ],
  },
];

/** Whether the URL matches the pattern. `:name` matches one path segment, a final `*` all remaining ones. */
export function patternAccepts(pattern: string, address: string): boolean {
  const [, scheme, host = "", path = ""] = /^(\w+:)\/\/([^/]*)\/?(.*)$/.exec(pattern) ?? [];
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol !== scheme) return false;
  if (host === "*") return true;
  // The slice keeps the dot: "*.example.com" accepts "a.example.com", but neither "example.com"
  // nor "badexample.com". Wildcards ignore the port, while exact hosts are compared with it.
  if (host.startsWith("*.") ? !url.hostname.endsWith(host.slice(1)) : url.host !== host) return false;
  // Dropping empty segments makes a trailing slash irrelevant.
  const given = url.pathname.split("/").filter(Boolean);
  const wanted = path.split("/").filter(Boolean);
  // A final "*" lifts the length check, so the other segments need to match just the beginning of
  // the path. The "*" may also stand for nothing.
  if (wanted.at(-1) === "*") wanted.pop();
  else if (given.length !== wanted.length) return false;
  // The check for undefined matters when the address is shorter than the pattern:
  // "/harbour/projects" fails because ":project" has no segment to match.
  return wanted.every((part, index) => given[index] !== undefined && (part.startsWith(":") || part === given[index]));
}

/*
 * Lets an agent see a web page as a picture: a descriptor tells the model what it can ask for, and
 * a factory builds the handler from two functions passed in. A call runs in a fixed order:
 * arguments are normalized, permission for the URL is obtained, and only then is the page
 * captured. No state is kept here between calls.
 */
import type { ToolArguments, ToolDescriptor, ToolResult } from "../../tools/tool-server.ts";
import type { CaptureResult } from "./capture.ts";
import { type CaptureRequest, normalizeCaptureRequest } from "./capture-request.ts";

/**
 * The defaults named in the descriptions are only prose for the model and set nothing here, so
 * they have to agree with what `normalizeCaptureRequest` fills in.
 */
export const CAPTURE_TOOL: ToolDescriptor = {
  name: "screenshot",
  title: "Screenshot a page",
  description:
    "Take a picture of a web page and look at it. Use it to check your own work: start the dev server, then capture http://localhost:<port> and see what you actually rendered. Pass a CSS selector to frame one element instead of the viewport, or fullPage for everything below the fold. The page is loaded in an empty browser session with no cookies, so anything behind a login shows its signed-out state.",
  inputSchema: {
    type: "object",
    required: ["url"],
    additionalProperties: false,
    properties: {
      url: { type: "string", description: "Page to open. http or https; localhost is fine." },
      selector: { type: "string", description: 'CSS selector to frame, such as "header .price".' },
      fullPage: { type: "boolean", description: "Capture the whole scrollable page (ignored with a selector)." },
      width: { type: "integer", description: "Viewport width in CSS pixels (default 1280)." },
      height: { type: "integer", description: "Viewport height in CSS pixels (default 800)." },
      scale: { type: "integer", description: "1 for normal, 2 for retina detail (default 1)." },
      padding: { type: "integer", description: "Pixels to leave around a selector (default 0)." },
      colorScheme: { type: "string", enum: ["light", "dark"], description: "Which theme to render (default light)." },
      format: { type: "string", enum: ["png", "jpeg"], description: "Image format (default png)." },
      quality: { type: "integer", description: "Quality 1-100 for jpeg (default 85)." },
      timeoutMs: { type: "integer", description: "How long to wait for the page to settle (default 20000)." },
    },
  },
  annotations: { readOnlyHint: true, openWorldHint: true, destructiveHint: false },
};

type Collaborators = {
  capture: (request: CaptureRequest) => Promise<CaptureResult>;
  /** Asks the person before a URL outside this computer is opened: a URL can leak data to its site. */
  permit: (url: string) => Promise<{ ok: true } | { ok: false; reason: string }>;
};

/**
 * A refusal becomes an error result that the agent can read, while anything thrown by normalizing,
 * `permit` or `capture` rejects the call.
 */
export const createCaptureTool =
  ({ capture, permit }: Collaborators) =>
  async (_tool: string, args: ToolArguments): Promise<ToolResult> => {
    const request = normalizeCaptureRequest(args);
    // Must come before `capture`, since loading the URL already sends it out. Both get the same
    // normalized request, so the address agreed to is the one passed on.
    const allowed = await permit(request.url);
    if (!allowed.ok) return { text: allowed.reason, isError: true };
    const { data, mediaType: mimeType, framed, url, width, height, notAllowed } = await capture(request);
    // Names at most five: with seven entries, the last two are dropped without a hint. An empty
    // list adds nothing to the text.
    const lacks = notAllowed.length
      ? `. The page can't connect to ${notAllowed.slice(0, 5).join(", ")} yet: the Preview asks the user for permission.`
      : "";
    return {
      content: [
        { type: "image", data: data.toString("base64"), mimeType },
        { type: "text", text: `${framed} of ${url} at ${width}x${height}${lacks}` },
      ],
    };
  };

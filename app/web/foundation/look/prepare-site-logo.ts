/** Converts a chosen image to the small PNG that the deployment stores as its logo. All error messages are shown to the administrator. */
import { readImageSize } from "./image-size.ts";

const LOGO_SOURCE_MAX_BYTES = 5 * 1024 * 1024;
const LOGO_MAX_SIDE = 8192;
/**
 * Stricter than the side limit for squarish images: 8192 by 8192 passes the sides but has about 67
 * million pixels.
 */
const LOGO_MAX_PIXELS = 16e6;
const LOGO_SIZE = 256;
const LOGO_UPLOAD_MAX_BYTES = 256 * 1024;

const UNSUPPORTED = "The selected file is not a supported image.";
/** SVG elements that run scripts, animate or load external content. */
const REFUSED_ELEMENTS = new Set(
  "script foreignobject image feimage iframe object embed set animate animatecolor animatetransform animatemotion mpath discard".split(
    " ",
  ),
);

type Size = { width: number; height: number };

/**
 * Runs on the size in the header and again on the decoded size. Exactly 16 million pixels still
 * pass.
 */
function checkLogoDimensions({ width, height }: Size) {
  if (width <= 0 || height <= 0 || width > LOGO_MAX_SIDE || height > LOGO_MAX_SIDE || width * height > LOGO_MAX_PIXELS)
    throw new Error("Logo source dimensions are too large.");
}

/** Returns whether CSS refers to anything outside the SVG file itself. */
function hasOutsideReference(text: string): boolean {
  // An import can name its target as a plain string, which the search for url() below would miss.
  if (/@import/i.test(text)) return true;
  // The closing bracket is not required, so an unfinished url( counts too.
  return [...text.matchAll(/url\s*\(([^)]*)/gi)].some(([, address = ""]) => {
    const named = address
      .trim()
      .replace(/^["']|["']$/g, "")
      .trim();
    // Only fragments such as url("#fade") stay inside the file. An empty address or a data URL
    // counts as outside.
    return !named.startsWith("#");
  });
}

/**
 * Parsing builds a separate document in which scripts don't run. One refused element or attribute
 * rejects the whole file; nothing is stripped.
 */
function checkSvgLogoSafety(text: string) {
  const parsed = new DOMParser().parseFromString(text, "image/svg+xml");
  const root = parsed.documentElement;
  if (root.localName !== "svg" || parsed.querySelector("parsererror")) throw new Error(UNSUPPORTED);
  // The local name drops a namespace prefix, so svg:script is refused like script.
  const isUnsafe = (element: Element) =>
    REFUSED_ELEMENTS.has(element.localName.toLowerCase()) ||
    (element.localName.toLowerCase() === "style" && hasOutsideReference(element.textContent ?? "")) ||
    [...element.attributes].some(({ name, value }) => {
      const called = name.toLowerCase();
      // The suffix covers prefixed forms such as xlink:href.
      const isAddress = called === "href" || called === "src" || called.endsWith(":href");
      return (
        called.startsWith("on") ||
        (isAddress && value.trim() !== "" && !value.trim().startsWith("#")) ||
        hasOutsideReference(value)
      );
    });
  // querySelectorAll returns descendants only, so the root is added to have its own attributes
  // checked.
  if ([root, ...root.querySelectorAll("*")].some(isUnsafe))
    throw new Error("SVG logos cannot contain embedded images or external resources.");
}

/**
 * The caller must call release once it has drawn the image, because that frees the bitmap or the
 * object URL.
 */
type Decoded = Size & { image: CanvasImageSource; release: () => void };

async function decodeLogoImage(file: Blob, isSvg: boolean): Promise<Decoded> {
  if (!isSvg) {
    try {
      const image = await createImageBitmap(file);
      return { image, width: image.width, height: image.height, release: () => image.close() };
    } catch {
      // Fall back to an image element, which supports more formats.
    }
  }
  const url = URL.createObjectURL(file);
  const image = new Image();
  image.src = url;
  try {
    await image.decode();
  } catch {
    // No result is returned on failure, so the caller has nothing to release and the URL must be
    // revoked here.
    URL.revokeObjectURL(url);
    throw new Error("The selected file could not be decoded as an image.");
  }
  return { image, width: image.naturalWidth, height: image.naturalHeight, release: () => URL.revokeObjectURL(url) };
}

/** Scales the longer side to 256 px. Smaller images are enlarged. */
function scaleLogoSize({ width, height }: Size): Size {
  if (width <= 0 || height <= 0) throw new Error("Invalid image dimensions.");
  const factor = LOGO_SIZE / Math.max(width, height);
  // 1000 by 300 becomes 256 by 77. For 8192 by 10 the height rounds to 0, and the minimum of 1
  // keeps the canvas from being empty.
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) };
}

/**
 * Checks come before decoding, cheapest first: file size, type, then content. The result is always
 * a newly drawn PNG, so the chosen file's own bytes are never returned.
 */
export async function prepareSiteLogo(file: Blob): Promise<Uint8Array> {
  if (file.size > LOGO_SOURCE_MAX_BYTES) throw new Error("Logo source image is too large (max 5 MB).");
  // A blob without a type passes, but is then treated as a bitmap, so an SVG needs its type to be
  // accepted.
  if (file.type && !file.type.startsWith("image/")) throw new Error("Choose an image file.");
  const isSvg = file.type === "image/svg+xml";
  const bytes = await file.arrayBuffer().catch((cause) => {
    throw new Error("Failed to read the selected image.", { cause });
  });
  if (isSvg) {
    checkSvgLogoSafety(new TextDecoder().decode(bytes));
  } else {
    // Reading the header first refuses huge dimensions before the decoder allocates memory for the
    // pixels.
    const size = readImageSize(new Uint8Array(bytes));
    if (!size) throw new Error(UNSUPPORTED);
    checkLogoDimensions(size);
  }

  const decoded = await decodeLogoImage(file, isSvg);
  try {
    // The decoder may report another size than the header did. SVGs skip the limits and only need
    // a size above zero for scaling.
    if (!isSvg) checkLogoDimensions(decoded);
    const canvas = Object.assign(document.createElement("canvas"), scaleLogoSize(decoded));
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Failed to prepare the logo image.");
    context.drawImage(decoded.image, 0, 0, canvas.width, canvas.height);
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
    if (!png) throw new Error("Failed to encode the logo as PNG.");
    // A 256 by 256 image has 262,144 bytes of raw RGBA pixels, which equals the limit, so only
    // pictures that hardly compress fail.
    if (png.size > LOGO_UPLOAD_MAX_BYTES) throw new Error("Logo is too complex to fit within the upload limit.");
    return new Uint8Array(await png.arrayBuffer());
  } finally {
    // Runs after errors too, and only once the drawing no longer needs the source.
    decoded.release();
  }
}

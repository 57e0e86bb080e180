// Runs in the checked page at one window size: collects possible problems of layout and content. `quality.ts` evaluates them.
(() => {
  const { body, documentElement: root } = document;
  const all = /** @type {HTMLElement[]} */ ([...body.querySelectorAll("*")]);
  const oneLine = (/** @type {string | null | undefined} */ text) => (text ?? "").replace(/\s+/g, " ").trim();

  const describe = (/** @type {any} */ element) => {
    const classes = typeof element.className === "string" ? element.className.split(/\s+/).filter(Boolean).slice(0, 2) : [];
    const mark = element.id ? `#${element.id}` : classes.map((/** @type {string} */ name) => `.${name}`).join("");
    const text = oneLine(element.innerText || element.alt).slice(0, 40);
    return `${element.tagName.toLowerCase()}${mark}${text ? ` ("${text}")` : ""}`;
  };
  const visible = (/** @type {Element} */ element) => {
    const { width, height } = element.getBoundingClientRect();
    const { visibility, display, opacity } = getComputedStyle(element);
    return width > 0 && height > 0 && visibility !== "hidden" && display !== "none" && Number(opacity) > 0.05;
  };
  /** Returns the first `most` results of `word` that aren't empty. */
  const some = (
    /** @type {Iterable<any>} */ items,
    /** @type {number} */ most,
    /** @type {(item: any) => string | null | false | undefined} */ word,
  ) => {
    const found = [];
    for (const item of items) {
      const worded = word(item);
      if (worded) found.push(worded);
      if (found.length >= most) break;
    }
    return found;
  };

  const edge = innerWidth + 2;
  const wide = some(all, 3, (element) => {
    const { right, width } = element.getBoundingClientRect();
    if (right <= edge || width <= 0 || !visible(element)) return null;
    // Report only the outermost element.
    if (element.parentElement.getBoundingClientRect().right > edge) return null;
    return `${describe(element)} ${Math.round(width)}px wide`;
  });

  const images = [...document.images];
  const brokenImages = some(images, 5, (image) => {
    const source = image.currentSrc || image.getAttribute("src");
    return image.complete && image.naturalWidth === 0 && source;
  });
  const noAlt = some(images, 5, (image) => !image.hasAttribute("alt") && visible(image) && describe(image));

  const isLogo = (/** @type {Element} */ link) =>
    ["class", "id", "aria-label"].some((name) => /logo|brand/i.test(link.getAttribute(name) ?? ""));
  const links = [...body.querySelectorAll("a")].filter((link) => !isLogo(link) && visible(link));
  const deadLinks = some(links, 5, (link) => {
    const href = (link.getAttribute("href") ?? "").trim();
    return (!href || href === "#" || /^javascript:/i.test(href)) && describe(link);
  });
  const selfLinks = some(links, 5, (link) => {
    const href = (link.getAttribute("href") ?? "").trim();
    if (!/^#./.test(href) || link.closest("nav, header")) return null;
    return document.getElementById(decodeURIComponent(href.slice(1)))?.contains(link) && `${describe(link)} -> ${href}`;
  });

  // A form without a target URL may be handled by a script.
  const mayBeTaken = [...document.scripts].some(({ src, text }) => src || /submit/i.test(text));
  const personal = "textarea, [type=email], [type=tel], [type=password], [name*=name i], [name*=mail i], [name*=phone i]";
  const ownForms = some(document.forms, 5, (form) => {
    const action = form.getAttribute("action") ?? "";
    const isOwn = URL.canParse(action, location.href) && new URL(action, location.href).origin === location.origin;
    const isSent = form.getAttribute("method")?.toLowerCase() === "post";
    const isTaken = /^(#|$)/.test(action) && (mayBeTaken || form.hasAttribute("onsubmit"));
    const isLost = isSent || (!isTaken && form.querySelector(personal));
    return isOwn && isLost && describe(form);
  });

  /** Returns red, green, blue and opacity, or null if the colour has another notation. */
  const colorOf = (/** @type {string} */ value) => {
    const parts = /^rgba?\(([^)]+)\)$/
      .exec(value)?.[1]
      ?.split(/[\s,/]+/)
      .map(Number);
    if (!parts || parts.length < 3 || parts.some(Number.isNaN)) return null;
    const [red = 0, green = 0, blue = 0, alpha = 1] = parts;
    return { rgb: [red, green, blue], alpha };
  };
  const luminance = (/** @type {number[]} */ rgb) => {
    const [red = 0, green = 0, blue = 0] = rgb.map((channel) => {
      const value = channel / 255;
      return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  const isPainted = (/** @type {CSSStyleDeclaration} */ style) =>
    style.backgroundImage !== "none" || (colorOf(style.backgroundColor)?.alpha ?? 1) > 0.05;
  const overlaps = (/** @type {DOMRect} */ one, /** @type {DOMRect} */ other) =>
    one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
  /** Returns what a node paints behind its content. Cached for each node: a list may have thousands of items. */
  const layersOf = (/** @type {Element} */ node) => ({
    isDecorated: ["::before", "::after"].some((pseudo) => {
      const style = getComputedStyle(node, pseudo);
      return style.content !== "none" && isPainted(style);
    }),
    layers: [...node.children].filter((child) => {
      const style = getComputedStyle(child);
      return /absolute|fixed/.test(style.position) && isPainted(style);
    }),
  });
  /** @type {Map<Element, ReturnType<typeof layersOf>>} */
  const known = new Map();
  const hasBackdrop = (/** @type {Element} */ node, /** @type {Element} */ element) => {
    const { isDecorated, layers } = known.get(node) ?? layersOf(node);
    known.set(node, { isDecorated, layers });
    const box = element.getBoundingClientRect();
    return isDecorated || layers.some((layer) => !layer.contains(element) && overlaps(layer.getBoundingClientRect(), box));
  };
  /** Returns the background colour of an element, or null if it can't be determined without a screenshot. */
  const behind = (/** @type {Element} */ element) => {
    for (let node = /** @type {Element | null} */ (element); node && node !== root; node = node.parentElement) {
      const style = getComputedStyle(node);
      if (style.backgroundImage !== "none" || hasBackdrop(node, element)) return null;
      const color = colorOf(style.backgroundColor);
      if (color && color.alpha > 0.9) return color.rgb;
      if (/fixed|absolute|sticky/.test(style.position)) return null;
    }
    const page = colorOf(getComputedStyle(root).backgroundColor);
    return page && page.alpha > 0.9 ? page.rgb : [255, 255, 255];
  };

  /** @type {string[]} */
  const tinyText = [];
  /** @type {string[]} */
  const lowContrast = [];
  for (const element of all) {
    if (tinyText.length >= 3 && lowContrast.length >= 3) break;
    const hasText = [...element.childNodes].some((node) => node.nodeType === 3 && (node.textContent ?? "").trim().length > 1);
    if (!hasText || !visible(element)) continue;
    const style = getComputedStyle(element);
    const size = Number.parseFloat(style.fontSize);
    if (size < 12 && tinyText.length < 3) tinyText.push(`${describe(element)} at ${Math.round(size * 10) / 10}px`);
    if (lowContrast.length >= 3) continue;
    const ink = colorOf(style.color);
    const paper = ink && ink.alpha > 0.5 ? behind(element) : null;
    if (!ink || !paper) continue;
    const [dark = 0, light = 0] = [luminance(ink.rgb), luminance(paper)].sort((one, other) => one - other);
    const ratio = (light + 0.05) / (dark + 0.05);
    const isLarge = size >= 24 || (size >= 18.66 && Number(style.fontWeight) >= 700);
    if (ratio < (isLarge ? 3 : 4.5)) lowContrast.push(`${describe(element)} (contrast ${ratio.toFixed(1)}:1)`);
  }

  const text = oneLine(body.innerText);
  const phrases = (/** @type {RegExp} */ pattern, /** @type {(found: string) => string} */ word) =>
    [...new Set([...text.matchAll(pattern)].map(([found]) => word(found)))].slice(0, 5);
  const placeholder = phrases(
    /lorem ipsum|dolor sit amet|placeholder|your (?:company|name|logo|email) here|example\.com|\[insert[^\]]*\]/gi,
    (found) => found.toLowerCase(),
  );
  // Search the source text: styles can show any word in capitals, and many apps are about things "to do".
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const left = /\b(?:TODO|TBD)\b/;
  while (left.test(text) && placeholder.length < 5 && texts.nextNode()) {
    const { data, parentElement } = /** @type {Text} */ (texts.currentNode);
    const [found] = left.exec(data) ?? [];
    if (found && !placeholder.includes(found) && parentElement && visible(parentElement)) placeholder.push(found);
  }
  const claims = phrases(
    /\b\d[\d,.]*\s*(?:k|m|lakh|crore)?\s*\+?\s*(?:(?:happy|satisfied|active)\s+)?(?:customers|subscribers|users|clients|members|reviews|downloads|businesses|companies|brands|partners)\b|\b[3-5]\.\d\s*(?:\/\s*5|out of 5|stars?|★)/gi,
    (found) => found,
  );

  return {
    width: innerWidth,
    pageWidth: Math.max(root.scrollWidth, body.scrollWidth),
    wide,
    brokenImages,
    noAlt,
    deadLinks,
    selfLinks,
    ownForms,
    claims,
    tinyText,
    lowContrast,
    placeholder,
    hasViewportMeta: document.querySelector("meta[name=viewport]") !== null,
    title: document.title.trim(),
  };
})();

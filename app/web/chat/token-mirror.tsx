import { memo, type ReactNode, type Ref, useImperativeHandle, useRef } from "react";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import type { VendorBranding } from "../foundation/vendors.ts";
import { LOGO_SPACER, type Token } from "./tokens.ts";

type ShownToken = Exclude<Token, { kind: "place" }>;

/** Access to screen positions that a textarea doesn't provide. */
export type TokenMirrorHandle = {
  /** Returns the token at a point, and the text position of its nearer edge. */
  tokenAt: (x: number, y: number) => { start: number; edge: number } | null;
  setHovered: (start: number | null) => void;
  scrollTo: (left: number, top: number) => void;
  /** Returns the top of the line that contains a character, relative to the window. */
  topOf: (position: number) => number | null;
};

/** Returns whether the URL may be used as an image source. */
const isPicture = (url: string) => /^(https?:\/\/|data:image\/)\S+$/i.test(url);

function Logo({ token, branding }: { token: ShownToken; branding: VendorBranding }): ReactNode {
  if (token.kind === "format") {
    const Icon = outputFormatIcon(token.format.output.icon);
    return <Icon className="composer-logo" />;
  }
  const { logoUrl, color } = (token.kind === "capsule" && token.vendorId && branding.get(token.vendorId)) || {};
  if (!logoUrl || !isPicture(logoUrl)) return null;
  return <img className="composer-logo" src={logoUrl} alt="" style={color ? { background: color } : {}} />;
}

/** Layer under the textarea with the same, invisible text. Draws the background and logo of tokens, and the completion after the text. */
export const TokenMirror = memo(function TokenMirror({
  ref,
  text,
  tokens,
  branding,
  disabled,
  ghost,
}: {
  ref: Ref<TokenMirrorHandle>;
  text: string;
  tokens: readonly ShownToken[];
  branding: VendorBranding;
  disabled: boolean;
  ghost: string;
}) {
  const layer = useRef<HTMLDivElement>(null);
  const chips = () => [...(layer.current?.querySelectorAll<HTMLElement>("[data-start]") ?? [])];
  const startOf = (chip: HTMLElement) => Number(chip.dataset.start);
  useImperativeHandle(ref, () => ({
    tokenAt(x, y) {
      for (const chip of chips()) {
        // A token may wrap and then has several boxes.
        for (const box of chip.getClientRects()) {
          if (x < box.left || x > box.right || y < box.top || y > box.bottom) continue;
          const start = startOf(chip);
          return { start, edge: x < box.left + box.width / 2 ? start : start + Number(chip.dataset.length) };
        }
      }
      return null;
    },
    setHovered(start) {
      for (const chip of chips()) chip.toggleAttribute("data-hovered", startOf(chip) === start);
    },
    scrollTo(left, top) {
      if (layer.current) layer.current.style.translate = `${-left}px ${-top}px`;
    },
    topOf(position) {
      if (!layer.current) return null;
      const walker = document.createTreeWalker(layer.current, NodeFilter.SHOW_TEXT);
      let left = position;
      for (let node = walker.nextNode(); node; node = walker.nextNode()) {
        const { length } = node as Text;
        if (left < length) {
          const range = document.createRange();
          range.setStart(node, left);
          range.setEnd(node, left + 1);
          return range.getBoundingClientRect().top;
        }
        left -= length;
      }
      return null;
    },
  }));

  const pieces: ReactNode[] = [];
  let at = 0;
  for (const token of [...tokens].sort((a, b) => a.start - b.start)) {
    const end = token.start + token.length;
    pieces.push(text.slice(at, token.start));
    const words = text.slice(token.start, end);
    pieces.push(
      <span
        key={token.start}
        className="composer-chip"
        data-kind={token.kind}
        data-start={token.start}
        data-length={token.length}
      >
        {words}
        {words.startsWith(LOGO_SPACER) && <Logo token={token} branding={branding} />}
      </span>,
    );
    at = end;
  }
  return (
    <div className="composer-mirror" aria-hidden="true" data-disabled={disabled ? "" : undefined}>
      <div ref={layer} dir="auto">
        {pieces}
        {text.slice(at)}
        {ghost && <span className="composer-ghost">{ghost}</span>}
        {/* A trailing line break has no height without a character after it. */}
        {"\u200b"}
      </div>
    </div>
  );
});

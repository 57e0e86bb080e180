/*
 * Renders a person's avatar and asks for the image only once the element is within 100px of the
 * viewport. An observer on the surrounding span sets `near`, which turns the id given to
 * `useAvatarUrl` from null into the real one.
 */
import { useEffect, useRef, useState } from "react";
import { useAvatarUrl } from "../foundation/avatars.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { Avatar } from "../ui/index.ts";
import { avatarColor, avatarInitials } from "./avatar-looks.ts";

/** A person's avatar, loaded when it scrolls near the viewport. Shows initials until then, or without an image. */
export function UserAvatar({ api, userId, name }: { api: AccountStub; userId: string; name: string }) {
  const place = useRef<HTMLSpanElement>(null);
  const [near, setNear] = useState(false);
  useEffect(() => {
    const watcher = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        // One sighting is enough: `near` never goes back to false, so scrolling away doesn't drop
        // the image.
        watcher.disconnect();
        setNear(true);
      },
      { rootMargin: "100px" },
    );
    // Effects run after mounting, so the ref already holds the span.
    watcher.observe(place.current!);
    return () => watcher.disconnect();
  }, []);
  const src = useAvatarUrl(api, near ? userId : null);
  return (
    <span ref={place} className="flex flex-none">
      <Avatar name={name} letters={avatarInitials(name)} src={src} size={32} background={avatarColor(userId)} />
    </span>
  );
}

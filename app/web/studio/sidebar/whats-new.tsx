/*
 * Announces new features in two steps: a small card in the sidebar, and a dialog that lists them
 * with links. The two share no state. The card reports a click through `onShow`, and its owner
 * decides when to render the dialog. Dismissing the card is stored in a setting and doesn't affect
 * the dialog, which the sparkles button in the sidebar's foot can still open.
 */
import { type NavigateOptions, useNavigate } from "@tanstack/react-router";
import { DEFAULT_BRAND_ICON_URL } from "../../foundation/look/site-logo.tsx";
import { defineSetting, oneOf, useSetting } from "../../foundation/setting.ts";
import { ArrowRight, Dialog, IconButton, X } from "../../ui/index.ts";

/**
 * This code stores only "1". No value and "0" both leave the card visible.
 */
const dismissedSetting = defineSetting("velmo:studio-whats-new-dismissed", oneOf("0", "1"));

/**
 * The titles serve as React keys, so they must differ. `link` goes to the router unchanged, which
 * means that an address with `$kind` needs a matching entry in `params`.
 */
const WHATS_NEW_ITEMS: readonly { title: string; text: string; link: NavigateOptions & { to: string } }[] = [
  {
    title: "Build anything",
    text: "Websites, apps, games, extensions and 3D buildings from one place.",
    link: { to: "/studio/$kind", params: { kind: "website" } },
  },
  {
    title: "Create documents and media",
    text: "Slides, docs, sheets, charts, diagrams, images, video and audio.",
    link: { to: "/studio/$kind", params: { kind: "slides" } },
  },
  { title: "Projects", text: "Group related tasks in the sidebar and start new ones inside them.", link: { to: "/" } },
  {
    title: "Creations and Library",
    text: "Everything Velmo has made for you, sorted by kind.",
    link: { to: "/creations" },
  },
  {
    title: "Automations",
    text: "Schedules and triggers that hand recurring work to Velmo.",
    link: { to: "/automations" },
  },
];

/**
 * The empty `alt` marks the image as decoration, since the dialog's title already says what it is.
 */
const BrandIcon = () => <img src={DEFAULT_BRAND_ICON_URL} alt="" width={20} height={20} />;

/** Card at the bottom of the sidebar. Once dismissed, it never appears again. */
export function WhatsNewCard({ onShow }: { onShow: () => void }) {
  const [dismissed, store] = useSetting(dismissedSetting);
  // Opening the news through the card doesn't store anything, so the card remains until its own
  // button is used.
  if (dismissed === "1") return null;
  return (
    // Hidden in low windows, to leave space for the tasks.
    <aside
      aria-label="What’s new"
      className="ui-card group relative mx-2 mb-2 flex-none rounded-[10px] px-3 py-2.5 [@media(max-height:700px)]:hidden"
    >
      <strong className="block">Explore Velmo Studio</strong>
      <button
        type="button"
        onClick={onShow}
        className="mt-0.5 flex items-center gap-1.5 rounded-sm text-small text-ink-soft hover:text-ink"
      >
        See what’s new <ArrowRight className="size-3.5" />
      </button>
      <IconButton
        label="Dismiss"
        size="small"
        className="absolute top-1.5 right-1.5 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
        onClick={() => store("1")}
      >
        <X />
      </IconButton>
    </aside>
  );
}

/**
 * Lists the features as buttons that lead to the matching page.
 */
export function WhatsNewDialog({ onClose }: { onClose: () => void }) {
  const navigate = useNavigate();
  // `open` is constant, so the dialog disappears only when its owner stops rendering it. `onClose`
  // has to bring that about, whether the person closes the dialog or follows a link.
  return (
    <Dialog open onOpenChange={onClose} label="What's new in Velmo Studio" title="What’s new" icon={<BrandIcon />}>
      <ul className="-mx-2 grid gap-0.5">
        {WHATS_NEW_ITEMS.map(({ title, text, link }) => (
          <li key={title}>
            <button
              type="button"
              className="w-full rounded-control px-2 py-2 text-left hover:bg-tint"
              onClick={() => {
                // Navigating doesn't close the dialog by itself. Without this call, a link such as
                // "/" would change the page underneath while the dialog stayed on top.
                onClose();
                void navigate(link);
              }}
            >
              <strong className="block">{title}</strong>
              <span className="text-ink-soft">{text}</span>
            </button>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}

import { useState } from "react";
import { AppWindow, Button, Check, Notice } from "../../ui/index.ts";
import { NoticeRow } from "../page/notice-row.tsx";
import type { SiteOffer } from "./open-intent.ts";
import type { ShowSite } from "./use-site-offers.ts";

/** A line in the transcript: either the page that was opened without the agent, or `offers`, the sites to choose from. */
export type FastOpenNote = { id: number; text: string; offers?: readonly SiteOffer[]; after: string | null };

export function FastOpenNoteRow({ note: { text, offers }, onShow }: { note: FastOpenNote; onShow: ShowSite }) {
  return (
    <div className="grid gap-2.5">
      <NoticeRow icon={<Check className="size-3.5 text-good" />}>{text}</NoticeRow>
      {offers && <SiteOfferChips offers={offers} onShow={onShow} />}
    </div>
  );
}

function SiteOfferChips({ offers, onShow }: { offers: readonly SiteOffer[]; onShow: ShowSite }) {
  const [opening, setOpening] = useState<SiteOffer | null>(null);
  const [error, setError] = useState<string | null>(null);
  async function show(offer: SiteOffer) {
    setError(null);
    setOpening(offer);
    const shown = await onShow(offer);
    setOpening(null);
    if (!shown.ok) setError(shown.error);
  }
  return (
    <>
      <div className="flex flex-wrap gap-2 pl-6">
        {offers.map((offer) => (
          <Button key={offer.url} size="small" disabled={opening !== null} onClick={() => void show(offer)}>
            <AppWindow />
            {opening === offer ? "Opening…" : `Show ${new URL(offer.url).host} in Preview`}
          </Button>
        ))}
      </div>
      {error && <Notice tone="bad">{error}</Notice>}
    </>
  );
}

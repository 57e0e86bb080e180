import { tabStore } from "../foundation/storage.ts";

export const SUPPORT_TOPICS = ["Program", "Credits", "API", "Account", "Other"] as const;
export type SupportDraft = { topic: string; subject: string; message: string };

const DRAFT = "velmo.startupSupportDraft";
/** A prefilled support request from another page. */
export const saveSupportDraft = (draft: SupportDraft) => tabStore.set(DRAFT, JSON.stringify(draft));
export const clearSupportDraft = () => tabStore.remove(DRAFT);
export function loadSupportDraft(): SupportDraft | null {
  const kept = tabStore.read(DRAFT) as Partial<SupportDraft> | null;
  if (!kept) return null;
  const { topic = "", subject = "", message = "" } = kept;
  return { topic: SUPPORT_TOPICS.find((known) => known === topic) ?? "Program", subject, message };
}

/** A `mailto:` URL with the request as subject and body. */
export function supportMail(to: string, { topic, subject, message }: SupportDraft, companyName?: string): string {
  const about = `[Velmo for Startups · ${topic}] ${subject.trim() || "Question"}`;
  const body = message.trim() + (companyName ? `\n\n— ${companyName}` : "");
  // RFC 6068: line breaks in a `mailto:` body are CRLF.
  const written = encodeURIComponent(body.replace(/\r?\n/g, "\r\n"));
  return `mailto:${to}?subject=${encodeURIComponent(about)}&body=${written}`;
}

import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { outputFormatIcon } from "../../foundation/output-format-icons.ts";
import { useMaybeAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { useVendorBranding } from "../../foundation/vendors.ts";
import { safeHttpUrl } from "./safe-http-url.ts";

/** A connection that a message mentions; leads to what is connected when that is on the web. */
export function CapsuleChip({ capsule }: { capsule: Pick<MessageCapsule, "description" | "vendorId"> }) {
  const { title, url } = capsule.description;
  const branding = useVendorBranding(useMaybeAuthenticatedApi()?.authenticatedApi);
  const { logoUrl, color } = branding.get(capsule.vendorId ?? "") ?? {};
  const address = safeHttpUrl(url);
  const label = (
    <>
      {/* Logos are drawn for their own ground: many are white. */}
      {logoUrl && <img src={logoUrl} alt="" style={color ? { background: color } : {}} />}
      {title}
    </>
  );
  return address ? (
    <a className="markdown-mention" href={address} target="_blank" rel="noopener noreferrer">
      {label}
    </a>
  ) : (
    <span className="markdown-mention">{label}</span>
  );
}

/** A kind of output that a message asks for. */
export function FormatChip({ format }: { format: Pick<MessageFormat, "noun" | "icon"> }) {
  const Sign = outputFormatIcon(format.icon);
  return (
    <span className="markdown-mention">
      <Sign size={13} />
      {format.noun}
    </span>
  );
}

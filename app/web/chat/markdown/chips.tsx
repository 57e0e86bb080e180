import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { outputFormatIcon } from "../../foundation/output-format-icons.ts";
import { useMaybeAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { useVendorBranding } from "../../foundation/vendors.ts";
import { safeHttpUrl } from "./safe-http-url.ts";

/** Chip for a connection mentioned in a message. Links to the connected resource if it has a web URL. */
export function CapsuleChip({ capsule }: { capsule: Pick<MessageCapsule, "description" | "vendorId"> }) {
  const { title, url } = capsule.description;
  const branding = useVendorBranding(useMaybeAuthenticatedApi()?.authenticatedApi);
  const { logoUrl, color } = branding.get(capsule.vendorId ?? "") ?? {};
  const address = safeHttpUrl(url);
  const label = (
    <>
      {/* Logos need the vendor's background color, because many are white. */}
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

/** Chip for an output format requested in a message. */
export function FormatChip({ format }: { format: Pick<MessageFormat, "noun" | "icon"> }) {
  const Sign = outputFormatIcon(format.icon);
  return (
    <span className="markdown-mention">
      <Sign size={13} />
      {format.noun}
    </span>
  );
}

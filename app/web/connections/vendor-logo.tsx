/** Logo of a service on its brand colour, or the first letter of its name. */
export function VendorLogo({
  vendorId,
  name,
  logoUrl,
  color,
  size = 16,
}: {
  vendorId: string;
  name?: string;
  logoUrl?: string;
  color?: string;
  size?: number;
}) {
  const box = { width: size, height: size };
  return (
    <span
      aria-hidden="true"
      className="grid flex-none place-content-center rounded-[28%] bg-tint font-medium text-ink-soft"
      style={{ ...box, ...(logoUrl && color && { background: color }), fontSize: Math.max(11, size * 0.7) }}
    >
      {logoUrl ? (
        <img src={logoUrl} alt="" className="object-contain" style={box} />
      ) : (
        (name?.trim()[0] ?? vendorId[0] ?? "?").toUpperCase()
      )}
    </span>
  );
}

/** An error of the public API. Each format has its own name for the status. */
export class ApiFailure extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export type ApiFormat = "openai" | "anthropic";

/**
 * A plain string holds for both formats. A record is needed only where their names differ, as for
 * 402.
 */
const TYPES: Record<number, string | Record<ApiFormat, string>> = {
  401: "authentication_error",
  402: { openai: "insufficient_quota", anthropic: "billing_error" },
  403: "permission_error",
  404: "not_found_error",
  429: "rate_limit_error",
};

export function failureRecord(format: ApiFormat, status: number, message: string) {
  // Statuses outside the table still get a type: 502 becomes "api_error" and 400
  // "invalid_request_error", in both formats.
  const known = TYPES[status] ?? (status >= 500 ? "api_error" : "invalid_request_error");
  const type = typeof known === "string" ? known : known[format];
  return format === "openai" ? { error: { message, type, code: null } } : { type: "error", error: { type, message } };
}

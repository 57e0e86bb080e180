type Details = { name?: string; code?: string; message?: string };

/** Returns a message for the person if the coding engine can't store its data, for example on a full disk. Null for other errors. */
export function formatSessionStorageError(error: unknown): string | null {
  const { code, name, message, data } = (error ?? {}) as Details & { data?: Details };
  const text = [code, name, message ?? (typeof error === "object" ? "" : error), data?.code, data?.message].join(" ");
  if (/SQLITE_FULL|ENOSPC|no space left|database or disk is full/i.test(text)) {
    return "Unable to save session data. Your disk may be full. Free up some space before continuing.";
  }
  if (/SQLITE_BUSY|database is locked/i.test(text)) {
    return "Unable to save session data right now because it is busy. Please continue; Velmo will try again on the next update.";
  }
  return null;
}

export const DOCX_MIME = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
export const XLSX_MIME = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";
/** Uses the file extension for Office formats, whose MIME types many browsers don't know. */
export function mimeTypeForFile(name: string, type: string): string {
  if (/\.docx$/i.test(name)) return DOCX_MIME;
  if (/\.xlsx$/i.test(name)) return XLSX_MIME;
  return type.trim() || "application/octet-stream";
}
export const isTextLikeMime = (type: string) =>
  !type.startsWith("image/") && (type.startsWith("text/") || /\b(json|javascript|typescript|xml|yaml|csv|markdown)\b/.test(type));

/** Markup that is inserted into pages without escaping. */
export class Markup {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}
type Value = Markup | string | number | false | null | undefined | Value[];

export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

function written(value: Value): string {
  if (Array.isArray(value)) return value.map(written).join("");
  if (value instanceof Markup) return value.text;
  return value === false || value == null ? "" : escapeHtml(String(value));
}

/** A tagged template for markup. Escapes text, inserts `Markup` unchanged, joins lists and omits missing values. */
export const html = (parts: TemplateStringsArray, ...values: Value[]) =>
  new Markup(parts.map((part, index) => part + written(values[index])).join(""));
